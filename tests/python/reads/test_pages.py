"""Top rows, deep pages and the best rows of each partition equal slices of the full stable sort."""

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection

ROWS = 140_000


@pytest.fixture(scope="module", params=["clean", "changed"])
def sql(request, tmp_path_factory):
    random = np.random.default_rng(5)

    def with_nulls(values, share):
        return pa.array(values, mask=random.random(ROWS) < share)

    x = random.normal(size=ROWS).round(3)
    x[random.random(ROWS) < 0.2] = np.nan
    words = np.array([letter * count for letter in "aé€😀" for count in range(9)], dtype=object)
    columns = {
        "few": random.integers(0, 3, ROWS),
        "sparse": random.integers(-300, 300, ROWS) * 2**54,
        "wide": with_nulls(random.integers(0, 10**9, ROWS), 0.2),
        "x": with_nulls(x, 0.2),
        "ok": with_nulls(random.random(ROWS) < 0.5, 0.1),
        "word": with_nulls(random.choice(words, ROWS), 0.001),
        "text": with_nulls([f"{word}{i}" for i, word in enumerate(random.choice(words, ROWS))], 0.0001),
        "kind": random.choice(words[:20], ROWS),
        "ascii": [f"item {n}" for n in random.permutation(ROWS)],
        "day": pa.array(random.integers(-9000, 9000, ROWS, np.int32), pa.date32()),
    }
    directory = tmp_path_factory.mktemp("pages")
    p.write(directory / "t.vrel", pa.table(columns))
    sql = Connection(directory).sql
    if request.param == "changed":
        sql("DELETE FROM t WHERE MOD(_id, 97) = 0")
        sql(
            "UPDATE t SET few = 7, x = 0.5, text = 'the longest text of them all', ascii = '€' WHERE MOD(_id, 9001) = 5"
        )
        sql("INSERT INTO t (few, word) VALUES (-1, 'a much longer word')")
    return sql


def ids(sql, text):
    return sql(text)[0].to_numpy()


@pytest.mark.parametrize(
    "clauses",
    [
        "ORDER BY few",
        "ORDER BY few DESC, wide",
        "ORDER BY sparse, x DESC",
        "ORDER BY x, few",
        "ORDER BY x DESC NULLS FIRST, text",
        "ORDER BY ok DESC, few, x NULLS FIRST",
        "WHERE few < 2 AND MOD(_id, 3) > 0 ORDER BY wide DESC",
        "WHERE few > 50 ORDER BY few",
        "ORDER BY word DESC, ok",
        "ORDER BY text",
        "ORDER BY LENGTH(text) DESC",
        "ORDER BY LENGTH(text) NULLS FIRST, x",
        "ORDER BY LENGTH(word) DESC NULLS FIRST, wide DESC",
        "WHERE few = 1 ORDER BY LENGTH(word)",
        "ORDER BY LENGTH(ascii)",
    ],
)
def test_pages(sql, clauses):
    query = f"SELECT _id FROM t {clauses}"
    everything = ids(sql, query)
    third = int(sql("SELECT COUNT(*) FROM t WHERE few < 1")[0][0].as_py())
    pages = [(0, 1), (3, 30), (0, 500), (1001, 5), (third - 2, 4), (70_000, 20), (100_000, 30_000), (125_000, 3)]
    for offset, limit in [*pages, (max(len(everything) - 2, 0), 9), (2**63 - 1, 2**63 - 1)]:
        page = ids(sql, f"{query} LIMIT {limit} OFFSET {offset}")
        assert np.array_equal(page, everything[offset:][:limit]), (offset, limit)


@pytest.mark.parametrize("direction", ["ASC", "DESC"])
def test_a_misleading_sample(tmp_path, direction):
    """Of every two rows one is sampled, by this hash. Exactly those are made the smallest."""
    starts = np.arange(0, 60_000, 2, dtype=np.uint64)
    sampled = starts + (starts * np.uint64(0x9E3779B97F4A7C15) >> np.uint64(32)) % np.uint64(2)
    x = np.random.default_rng(6).random(60_000)
    x[sampled] -= 1
    p.write(tmp_path / "t.vrel", pa.table({"x": x}))
    page = ids(Connection(tmp_path).sql, f"SELECT x FROM t ORDER BY x {direction} LIMIT 5 OFFSET 20000")
    assert np.array_equal(page, np.sort(x)[:: 1 if direction == "ASC" else -1][20_000:20_005])


@pytest.mark.parametrize(
    "window",
    [
        "PARTITION BY kind ORDER BY wide DESC",
        "PARTITION BY kind ORDER BY few, x",
        "PARTITION BY word ORDER BY x DESC",
        "PARTITION BY word ORDER BY few, wide",
        "PARTITION BY sparse, few ORDER BY x NULLS FIRST",
        "PARTITION BY x ORDER BY text DESC",
        "PARTITION BY wide ORDER BY few",
        "PARTITION BY few ORDER BY day",
        "PARTITION BY ok ORDER BY x",
        "ORDER BY wide DESC NULLS FIRST",
    ],
)
@pytest.mark.parametrize("others", ["", ", COUNT(*) OVER (PARTITION BY few) AS total"])
def test_best_rows_of_each_partition(sql, window, others):
    numbered = f"SELECT _id AS id, ROW_NUMBER() OVER ({window}) AS n{others} FROM t"
    everything = sql(numbered)
    for condition, wanted in [("n < 4", [1, 2, 3]), ("n = 2", [2])]:
        assert sql(f"SELECT * FROM ({numbered}) q WHERE {condition}") == everything.filter(
            np.isin(everything["n"], wanted)
        )


GENERIC = "generic_executor"


@pytest.mark.parametrize(
    "change, query, stage",
    [
        ("DELETE FROM t WHERE n = 1", "SELECT few, x FROM t ORDER BY few, x LIMIT 2 OFFSET 9", "fast_deep_offset"),
        ("", "SELECT n FROM t ORDER BY n, x LIMIT 2 OFFSET 9", "fast_deep_offset"),
        ("UPDATE t SET n = 4096 WHERE n = 1", "SELECT n FROM t ORDER BY n, x LIMIT 2 OFFSET 9", GENERIC),
        ("", "SELECT few, s FROM t ORDER BY few, x LIMIT 2 OFFSET 9", GENERIC),
        ("", "SELECT few FROM t ORDER BY few, x DESC LIMIT 2 OFFSET 9", GENERIC),
        ("", "SELECT few FROM t ORDER BY few, x LIMIT 2 OFFSET 1998", GENERIC),
        ("", "SELECT gap FROM t ORDER BY gap, x LIMIT 2", GENERIC),
        (
            "",
            "SELECT * FROM t WHERE n BETWEEN 5 AND 90 AND few > 1 ORDER BY x DESC LIMIT 5",
            "fast_numeric_filter_topk",
        ),
        ("", "SELECT * FROM t WHERE n >= 0 ORDER BY x LIMIT 5", GENERIC),
        ("", "SELECT * FROM t WHERE gap > 5 ORDER BY n LIMIT 5", GENERIC),
        ("", "SELECT * FROM t WHERE n > 5 ORDER BY ABS(n) LIMIT 5", GENERIC),
        ("DELETE FROM t WHERE n = 1", "SELECT * FROM t WHERE n > 5 ORDER BY x LIMIT 5", GENERIC),
        ("", "SELECT * FROM t WHERE gap IS NOT NULL ORDER BY gap LIMIT 3 OFFSET 2", "fast_not_null_topk"),
        ("", "SELECT * FROM t WHERE few IS NOT NULL ORDER BY few LIMIT 3", GENERIC),
        ("", "SELECT * FROM t WHERE gap IS NOT NULL ORDER BY n LIMIT 3", GENERIC),
        ("", "SELECT n FROM t WHERE _id = 7", "id_point_lookup"),
        ("", "SELECT n FROM t WHERE _id = 7000", GENERIC),
        ("DELETE FROM t WHERE n = 1", "SELECT s FROM t ORDER BY length(t.s) DESC, n LIMIT 1", "fast_order_by_length"),
        ("", "SELECT s FROM t ORDER BY LENGTH(s), gap LIMIT 1", GENERIC),
        ("", "SELECT s FROM t ORDER BY LENGTH(s) LIMIT 1 OFFSET 1", GENERIC),
        ("", "SELECT LENGTH(s) FROM t ORDER BY LENGTH(s) LIMIT 1", GENERIC),
    ],
)
def test_stages(tmp_path, change, query, stage):
    n = np.arange(2000)
    columns = {"n": n, "few": n % 10, "x": np.where(n == 0, np.inf, -n), "gap": pa.array(n, mask=n == 3)}
    p.write(tmp_path / "t.vrel", pa.table(columns | {"s": [f"item {i}" for i in n]}))
    session = p.Session(tmp_path)
    session.sql(change or "SELECT 1")
    assert session.stage(query, parsed=True) == stage
    assert session.sql(query) == session.sql(query, False)
