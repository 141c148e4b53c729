"""Which path answers which aggregate, and on how many lanes."""

import os
import threading

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p

RUNNERS = ["totals", "fused_pass", "bitsets"]
ROWS = 6000


def write_tables(directory):
    i = np.arange(ROWS)
    table = pa.table(
        {
            "city": [f"c{n % 5}" for n in i],
            "kind": [f"k{n % 3}" for n in i],
            "same": ["one"] * ROWS,
            "name": [f"name {n}" for n in i],
            "gap": [None if n % 9 == 0 else f"g{n % 4}" for n in i],
            "qty": i % 7,
            "wide": i * 1000,
            "hole": pa.array(i % 4, mask=i % 5 == 0),
            "price": i % 100 / 4,
            "paid": i % 2 == 0,
            "day": pa.array(i % 30, pa.int32()).cast(pa.date32()),
        }
    )
    for name in ["t", "indexed"]:
        p.write(directory / f"{name}.vrel", table)
    p.write(directory / "u.vrel", pa.table({"town": ["c1", "c3", None, "c9"], "n": [1, 2, 3, 4]}))
    database = p.Database(directory)
    database.session().sql("CREATE INDEX by_name ON indexed (name)")
    return database


@pytest.fixture(scope="module")
def session(tmp_path_factory):
    return write_tables(tmp_path_factory.mktemp("stages")).session()


def run(session, text):
    """Returns the stage and the runner, after checking the rows against those of the generic pipeline."""
    assert session.sql(text).equals(session.sql(text, fast_paths=False), check_metadata=True)
    before = list(map(p.times_run, RUNNERS))
    stage = session.stage(text)
    return stage, "+".join(name for name, runs in zip(RUNNERS, before) if p.times_run(name) > runs)


COUNTER = "SUM(CASE WHEN {} THEN 1 ELSE 0 END)".format
TOP = "GROUP BY city ORDER BY 2 DESC LIMIT 2"

# Each gate has a statement that fits, and below it those that just don't.
CASES = f"""
DISTINCT city, qty FROM t ORDER BY qty DESC LIMIT 9 | fast_distinct_projection | bitsets
DISTINCT city, hole FROM t | generic_executor | bitsets
DISTINCT name FROM t | generic_executor |
COUNT(DISTINCT city), COUNT(DISTINCT hole) FROM t | fast_count_distinct_scalars | bitsets
COUNT(DISTINCT wide) FROM t | generic_executor |
{COUNTER("price > 5")}, {COUNTER("qty BETWEEN 1 AND 2")} FROM t | fast_numeric_case_aggregation | fused_pass
{COUNTER("qty <> 5")} FROM t | generic_executor | fused_pass
{COUNTER("gap IS NULL")}, {COUNTER("hole IS NOT NULL")} FROM t | fast_null_count_aggregation | fused_pass
{COUNTER("gap IS NULL")}, {COUNTER("qty > 1")} FROM t | generic_executor | fused_pass
COUNT(*), SUM(qty), AVG(hole), MIN(day), MAX(paid) FROM t | mmap_aggregation | totals
COUNT(DISTINCT gap) FROM t | mmap_aggregation | bitsets
SUM(qty) + 1 FROM t | generic_executor | totals
COUNT(*) FROM t WHERE gap NOT LIKE 'g1%' AND qty NOT BETWEEN 1 AND 3 | fast_not_filter_count | fused_pass
COUNT(qty) FROM t WHERE gap NOT LIKE 'g1%' AND qty NOT BETWEEN 1 AND 3 | generic_executor | fused_pass
COUNT(*), MAX(price) FROM t WHERE city = 'c1' | fast_filtered_string_agg | fused_pass
SUM(qty) FROM t WHERE gap LIKE 'g%' | fast_filtered_string_agg | fused_pass
SUM(qty) FROM t WHERE gap LIKE '%1' | generic_executor | fused_pass
SUM(qty) FROM t WHERE gap LIKE 'x%' | generic_executor | fused_pass
COUNT(*) FROM t WHERE city = 'none' | filtered_aggregation | fused_pass
COUNT(*) FROM indexed WHERE city = 'c1' | filtered_aggregation | fused_pass
COLLECT_SET(qty) FROM t WHERE city = 'c1' | filtered_aggregation |
COUNT(*) FROM t WHERE city = 'c1' LIMIT 1 | generic_executor | fused_pass
SUM(hole) FROM t WHERE qty BETWEEN 1 AND 5 AND 3 < price | fast_filtered_numeric_agg | fused_pass
SUM(hole) FROM t WHERE qty = 1 OR price > 3 | generic_executor | fused_pass
COUNT(*) FROM t WHERE city IN (SELECT town FROM u) | fast_in_subquery_count | fused_pass
COUNT(*) FROM t WHERE qty IN (SELECT n FROM u) | generic_executor | fused_pass
COUNT(*) FROM t WHERE UPPER(city) > 'C2' | fast_dict_scalar_count | fused_pass
COUNT(*) FROM t WHERE UPPER(gap) > 'G2' | generic_executor | fused_pass
COUNT(*) FROM t WHERE EXISTS (SELECT 1 FROM u WHERE u.town = t.city AND n > 1) | fast_exists_count | fused_pass
city, COUNT(*), AVG(qty) FROM t WHERE price > 3 GROUP BY city | fast_numeric_filter_group_by | fused_pass
city, MIN(qty) FROM t WHERE price > 3 GROUP BY city | fast_fused_group_by | fused_pass
city, SUM(wide) FROM t WHERE (city = 'c1' AND qty > 3) OR NOT price > 3 GROUP BY city | fast_fused_group_by | fused_pass
city, MIN(qty) FROM t WHERE city IN ('c1', 'c2') OR qty NOT IN (1, 2) GROUP BY city | fast_fused_group_by | fused_pass
city, MIN(qty) FROM t WHERE qty IN (1, 2.5) GROUP BY city | batched_scan_pipeline(batches=1) | fused_pass
city, MIN(qty) FROM t WHERE hole > 1 GROUP BY city | batched_scan_pipeline(batches=1) | fused_pass
city, COUNT(DISTINCT kind) FROM t WHERE same = 'one' GROUP BY city | fast_native_string_group_by | bitsets
city, SUM(qty) FROM t WHERE same = 'one' GROUP BY city | generic_executor | fused_pass
city, SUM(qty) FROM t WHERE kind = 'k1' GROUP BY city | storage_string_eq_group_by | fused_pass
SUBSTR(name, 6, 1), AVG(qty) FROM t GROUP BY SUBSTR(name, 6, 1) | fast_transform_group_by | fused_pass
SUBSTR(name, 6, 1), MAX(qty) FROM t GROUP BY SUBSTR(name, 6, 1) | generic_executor | fused_pass
qty, AVG(wide / (qty + 1)) FROM t GROUP BY qty | fast_ratio_group_by | fused_pass
qty, AVG(wide / (qty - 9)) FROM t GROUP BY qty | generic_executor | fused_pass
day, MAX(price) FROM t GROUP BY day HAVING COUNT(*) > 1 | fast_numeric_group_by | fused_pass
MOD(wide, 7), COUNT(*) FROM t GROUP BY MOD(wide, 7) | fast_numeric_group_by | fused_pass
wide, COUNT(*) FROM t GROUP BY wide | fast_numeric_group_by |
hole, COUNT(*) FROM t GROUP BY hole | generic_executor | fused_pass
city, MAX(gap), {COUNTER("kind IN ('k1', 'k2')")} AS n FROM t GROUP BY city | fast_native_string_group_by | bitsets
city, MAX(gap), {COUNTER("kind = 'k1'")} AS n FROM t GROUP BY city | fast_native_string_group_by | bitsets
city, COUNT(DISTINCT qty) FROM t GROUP BY city | generic_executor | bitsets
city, COUNT(*), {COUNTER("hole > 1")} FROM t GROUP BY city | fast_numeric_case_group_by | fused_pass
city, MIN(qty), {COUNTER("hole > 1")} FROM t GROUP BY city | generic_executor | fused_pass
city, COUNT(*), SUM(hole) FROM t GROUP BY city | fast_cached_group_by | fused_pass
city, qty, MAX(price) FROM t GROUP BY city, qty | fast_cached_group_by | fused_pass
gap, COUNT(*) FROM t GROUP BY gap | generic_executor | fused_pass
city, kind, qty, COUNT(*) FROM t GROUP BY city, kind, qty | generic_executor | fused_pass
city, COUNT(CASE WHEN price > 3 THEN 1 END) FROM t GROUP BY city | fast_cached_case_count | fused_pass
city, COUNT(CASE WHEN price > 3 THEN 1 ELSE 0 END) FROM t GROUP BY city | generic_executor | fused_pass
city, SUM(qty) FROM t WHERE kind = 'k1' {TOP} | fused_filter_group_order | fused_pass
city, AVG(qty) FROM t WHERE kind = 'k1' {TOP} | batched_scan_pipeline(batches=1) | fused_pass
city, AVG(qty) FROM t WHERE hole BETWEEN 1 AND 2 {TOP} | fused_between_group_agg | fused_pass
city, AVG(qty) FROM t WHERE hole BETWEEN 7 AND 8 {TOP} | batched_scan_pipeline(batches=0) | fused_pass
name, gap, SUM(qty) FROM t WHERE hole IS NULL OR qty > -1 GROUP BY name, gap | batched_scan_pipeline(batches=1) |
gap, SUM(qty), MAX(price) FROM t WHERE qty > 1 GROUP BY gap | scan_group_pipeline | fused_pass
city, MIN(qty) FROM t WHERE qty > 1 GROUP BY city HAVING MAX(qty) > COUNT(*) | fast_fused_group_by | fused_pass
city, MIN(qty) FROM t WHERE qty > 1 GROUP BY city HAVING MAX(price) > 1 | scan_group_pipeline | fused_pass
gap, SUM(qty) FROM t WHERE name LIKE '%1' GROUP BY gap | generic_executor | fused_pass
b, AVG(qty) FROM (SELECT IF(price < 9, 'low', 'high') AS b, qty FROM t) s GROUP BY b | generic_executor | fused_pass
b, COUNT(*) FROM (SELECT DECODE(hole, 1, 'one', 2, 'two') AS b FROM t) s GROUP BY b | generic_executor | fused_pass
SUM(DECODE(gap, 'g1', qty, 0)), SUM(DECODE(qty + 1, 2, 5)) FROM t | generic_executor | fused_pass
COUNT(CASE WHEN qty > 1 THEN 'x' END) FROM t | generic_executor | fused_pass
"""


@pytest.mark.parametrize("case", CASES.strip().splitlines())
def test_stage_and_runner(session, case):
    text, stage, runner = map(str.strip, case.split("|"))
    assert run(session, f"SELECT {text}") == (stage, runner)


def test_a_function_of_a_coded_text_reports_its_error(session):
    with pytest.raises(RuntimeError, match="Invalid cast to INT32 for value 'c0'"):
        session.sql("SELECT COUNT(*) FROM t WHERE CAST(city AS INT) > 1")


@pytest.mark.parametrize(
    "change, stages",
    [
        (lambda table: table.insert([{"city": "new", "qty": 1}]), ["fast_cached_group_by", "batched_scan_pipeline"]),
        (lambda table: table.delete([1]), ["generic_executor", "batched_scan_pipeline"]),
        (lambda table: table.update({2: {"qty": 9}}), ["generic_executor", "batched_scan_pipeline"]),
        (lambda table: table.insert_into_memtable({"city": "new"}), ["generic_executor", "generic_executor"]),
    ],
    ids=["appended", "deleted", "updated", "memtable"],
)
def test_the_state_of_a_table_changes_the_stage_but_not_the_runner(tmp_path, change, stages):
    database = write_tables(tmp_path)
    change(database.table("t"))
    for text, stage in zip(["GROUP BY city", "WHERE hole > 0 GROUP BY city"], stages):
        actual, runner = run(database.session(), f"SELECT city, COUNT(*) FROM t {text}")
        assert (actual.split("(")[0], runner) == (stage, "fused_pass")


@pytest.mark.parametrize(
    "text, names",
    [
        (f"{COUNTER('qty > 1')} AS a, {COUNTER('price > 1')} FROM t", ["a", "expr2"]),
        (f"{COUNTER('gap IS NULL')} FROM t", ["expr1"]),
        (f"{COUNTER('qty > 1')} FROM t WHERE qty > 0", ["expr"]),
        (f"COUNT(*), {COUNTER('qty > 1')}, city AS c FROM t GROUP BY city", ["COUNT(*)", "expr1", "c"]),
        ("city, AVG(price / (1 + qty)) FROM t GROUP BY city", ["city", "AVG"]),
        ("MOD(qty, 2), COUNT(*) FROM t GROUP BY MOD(qty, 2)", ["MOD(qty, Int64(2))", "COUNT(*)"]),
    ],
)
def test_shapes_name_their_items_in_every_state(tmp_path, text, names):
    session = write_tables(tmp_path).session()
    assert session.sql(f"SELECT {text}").schema.names == names
    session.sql("DELETE FROM t WHERE _id = 1")
    assert session.sql(f"SELECT {text}").schema.names == names


WORKERS = len(os.sched_getaffinity(0))
BATCHED = "SELECT k, COUNT(*) FROM t WHERE {} GROUP BY k".format


def batched_stage(batches, lanes):
    lanes = min(lanes, WORKERS)
    return f"batched_scan_pipeline(batches={batches}{f', parallel={lanes}' if lanes > 1 else ''})"


@pytest.fixture(scope="module")
def ten_groups(tmp_path_factory):
    directory = tmp_path_factory.mktemp("lanes")
    i = np.arange(10 * 65536)
    p.write(directory / "t.vrel", pa.table({"k": i % 10, "i": i, "big": np.full(len(i), 2**62)}))
    return p.Session(directory)


@pytest.mark.parametrize(
    "variables, where, stage",
    [
        ({}, "i >= 0", batched_stage(10, 8)),
        ({}, "i < 200000", batched_stage(4, 1)),
        ({"VREL_PARALLEL_SCAN": "+3"}, "i < 200000", batched_stage(4, 3)),
        *(({"VREL_PARALLEL_SCAN": junk}, "i >= 0", batched_stage(10, 1)) for junk in ["1", "0", "-2", " 3", "x", ""]),
        ({"VREL_BATCH_SCAN": "00", "VREL_PARALLEL_SCAN": "2"}, "i >= 0", batched_stage(10, 2)),
    ],
)
def test_lanes(ten_groups, monkeypatch, variables, where, stage):
    for variable in variables.items():
        monkeypatch.setenv(*variable)
    assert ten_groups.stage(BATCHED(where)) == stage


def test_a_measured_run_decides_on_the_lanes(ten_groups):
    slow = "SELECT i, k, COUNT(*) FROM t WHERE i < 400000 GROUP BY i, k"
    assert ten_groups.stage(slow) == batched_stage(7, 1)
    ten_groups.sql(f"EXPLAIN ANALYZE {slow}")
    assert ten_groups.stage(slow) == batched_stage(7, 8)


def test_the_batched_scan_can_be_switched_off(ten_groups, monkeypatch):
    monkeypatch.setenv("VREL_BATCH_SCAN", "0")
    assert run(ten_groups, BATCHED("i > 5")) == ("scan_group_pipeline", "")


@pytest.mark.threads
def test_lanes_come_back_after_an_error_and_after_cancelling(ten_groups, monkeypatch):
    monkeypatch.setenv("VREL_PARALLEL_SCAN", "64")
    with pytest.raises(RuntimeError, match="Integer overflow in SUM"):
        ten_groups.sql("SELECT k, SUM(big) FROM t WHERE i > 5 GROUP BY k")

    done = threading.Event()

    def cancel():
        while not done.wait(0.001):
            ten_groups.cancel()

    canceller = threading.Thread(target=cancel)
    canceller.start()
    try:
        with pytest.raises(Exception, match="query cancelled"):
            for _ in range(1000):
                ten_groups.sql("SELECT i, k, COUNT(*) FROM t WHERE i > 5 GROUP BY i, k")
    finally:
        done.set()
        canceller.join()
    monkeypatch.delenv("VREL_PARALLEL_SCAN")
    assert ten_groups.stage(BATCHED("i > 5")) == batched_stage(10, 8)
