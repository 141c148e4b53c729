"""Aggregates over encoded columns give what duckdb and the generic pipeline give: cold, warm, and after changes."""

import math
import random

import duckdb
import numpy as np
import pyarrow as pa
import pytest
import second_writer as second
import vrel_probe as p
from connections import Connection
from random_queries import SCHEMA, Queries, random_rows, rows_of

# The last values are new to their columns.
UPDATES = ["city = NULL", "k = NULL, x = NULL", "flag = true", "city = 'Lima'", "n = 77, x = 9.5", "note = 'x', k = 9"]


class Engines:
    """One table `t` in Quorvane and in duckdb."""

    def __init__(self, directory, rng, groups):
        self.rng, self.rows = rng, 0
        batches = [self.new_rows(size) for size in groups]
        p.write(directory / "t.vrel", batches[0])
        for batch in batches[1:]:
            p.append(directory / "t.vrel", batch)
        self.database = p.Database(directory)
        self.session = self.database.session()
        self.reference = duckdb.connect(config={"threads": 1})
        self.reference.from_arrow(pa.concat_tables(batches)).create("t")

    def new_rows(self, count):
        self.rows += count
        return pa.Table.from_pylist(random_rows(self.rng, range(self.rows - count, self.rows)), SCHEMA)

    def change(self):
        if self.rng.random() < 0.3:
            rows = self.new_rows(self.rng.choice([1, 30]))
            self.database.table("t").insert(rows)
            self.reference.from_arrow(rows).insert_into("t")
            return
        action = self.rng.choice(["DELETE FROM t", *(f"UPDATE t SET {cells}" for cells in UPDATES)])
        text = f"{action} WHERE MOD(id, 97) = {self.rng.randrange(97)}"
        self.session.sql(text)
        self.reference.execute(text)

    def check(self, query):
        try:
            ours = self.session.sql(query.ours)
            ours.validate(full=True)
            assert rows_of(ours, False) == rows_of(self.reference.sql(query.theirs).to_arrow_table(), False)
            for other in [self.session.sql(query.ours), self.session.sql(query.ours, fast_paths=False)]:
                assert (other.schema, rows_of(other, True)) == (ours.schema, rows_of(ours, True))
        except Exception as error:
            raise AssertionError(f"ours:   {query.ours}\ntheirs: {query.theirs}") from error


@pytest.mark.parametrize("seed", [pytest.param(0, marks=pytest.mark.sanitize), *range(1, 6)])
def test_reports_are_right_cold_warm_and_after_changes(tmp_path, seed):
    engines = Engines(tmp_path, random.Random(seed), [1500, 40, 1100])
    queries = Queries(seed, ["t"])
    filters_before = p.times_run("per_group_filter")
    for number in range(80):
        query = queries.report()
        p.reset_segment_cache(0 if number % 8 == 7 else 1 << 28)
        engines.check(query)
        if number >= 30:
            engines.change()
            engines.check(query)
    assert p.times_run("per_group_filter") > filters_before


def test_a_value_that_only_deleted_rows_have_is_gone(tmp_path):
    p.write(tmp_path / "t.vrel", pa.table({"s": ["a", "b", "c"] * 200, "n": [1, 2, 3] * 200}))
    sql = Connection(tmp_path).sql
    queries = ["SELECT s FROM t GROUP BY s", "SELECT DISTINCT n FROM t"]
    queries += ["SELECT COUNT(DISTINCT s), MAX(s), MAX(n) FROM t"]
    assert [len(sql(text)) for text in queries] == [3, 3, 1]
    sql("DELETE FROM t WHERE n = 3")
    assert [rows_of(sql(text), True) for text in queries] == [["('a',)", "('b',)"], ["(1,)", "(2,)"], ["(2, 'b', 2)"]]


@pytest.mark.sanitize
@pytest.mark.parametrize("width", [1, 4])
def test_a_file_of_another_writer(path, width):
    """It has values beneath its NULLs, a dictionary with repeated and unused entries, and deletion bits."""
    columns = [["a", "a", None, "b", "gone", None], [1, 2, 4, None, 100, 8]]
    chunks = {
        0: second.text_dictionary(["a", "unused", "a", "b", "gone"], [1, 3, 4, 4, 5, 0], width),
        1: second.packed([1, 2, 4, 50, 100, 8], 7, 0),
    }
    groups = [second.Group([1, 2, 3, 4, 5, 6], columns, chunks, deleted=(5,)), second.Group([7], [["b"]])]
    path.write_bytes(second.table_file([("s", "StringDict"), ("n", "Int64")], groups))
    sql = Connection(path.parent).sql
    for text, rows in {
        "s, COUNT(*), MAX(n) FROM t GROUP BY s": [("a", 2, 2), (None, 2, 8), ("b", 2, None)],
        "COUNT(DISTINCT s), COUNT(DISTINCT n) FROM t": [(2, 4)],
        "SUM(n), MAX(n), COUNT(s) FROM t": [(15, 8, 4)],
        "_id FROM t WHERE s = 'b' OR n > 8": [(4,), (7,)],
    }.items():
        assert rows_of(sql(f"SELECT {text}"), True) == list(map(repr, rows))


def test_sums_are_exact_and_rows_that_fail_add_nothing(tmp_path):
    big = [2**63 - 1, 2**63 - 1, -(2**63), -(2**63), 5]
    columns = {"s": ["a"] * 5, "big": big, "x": [math.nan, math.inf, 1, 2, 3], "n": [0, 0, 1, 1, 1]}
    # A row comes often enough to reach every copy of its accumulator.
    p.write(tmp_path / "t.vrel", pa.table(columns).take([0, 1, 2, 3, 4] * 8))
    sql = Connection(tmp_path).sql
    for grouping in ["", "GROUP BY s"]:
        assert rows_of(sql(f"SELECT SUM(big), SUM(IF(n > 0, x, 0)) FROM t {grouping}"), True) == ["(24, 48.0)"]
        assert rows_of(sql(f"SELECT SUM((6 / n)), SUM(x) FROM t WHERE n > 0 {grouping}"), True) == ["(144.0, 48.0)"]
        with pytest.raises(RuntimeError, match="Integer overflow in SUM"):
            sql(f"SELECT SUM(big) FROM t WHERE n = 0 {grouping}")


@pytest.fixture(scope="module")
def large(tmp_path_factory):
    rng, rows = np.random.default_rng(1), 400_000
    directory = tmp_path_factory.mktemp("large")
    words = pa.array([f"word {i}" for i in range(2000)])
    columns = {
        "x": rng.normal(size=rows) * 10.0 ** rng.integers(0, 9, rows),
        "y": pa.array(rng.normal(size=rows), mask=rng.random(rows) < 0.001),
        "k": rng.integers(-5, 60, rows),
        "uid": rng.integers(0, 300_000, rows),
        "sparse": rng.integers(0, 900, rows) * 10**12,
        "rising": np.sort(rng.integers(0, 10**6, rows)),
        "word": words.take(rng.integers(0, 2000, rows)),
        "gappy": pa.array(rng.integers(-9, 300_000, rows), mask=rng.random(rows) < 0.01),
    }
    # After a small first row group, texts are stored without dictionaries.
    p.write(directory / "t.vrel", pa.table(columns)[:10])
    p.append(directory / "t.vrel", pa.table(columns)[10:])
    return directory


@pytest.mark.threads
@pytest.mark.parametrize(
    "text",
    [
        "SELECT SUM(x), AVG(y), MIN(x) FROM t",
        "SELECT SUM(x), SUM(y), SUM(x * 2), SUM(IF(k > 3, x, 0)), SUM(IF(k > 3, x, NULL)) FROM t WHERE uid > 999",
        "SELECT SUM(y) FROM t WHERE y > 0 AND rising BETWEEN 1000 AND 900000",
        "SELECT k, COUNT(DISTINCT uid), COUNT(DISTINCT sparse), MAX(word), SUM(uid) FROM t GROUP BY k",
        "SELECT word, k, COUNT(y), MIN(x), SUM(uid), SUM(k), SUM(rising), AVG(_id) FROM t GROUP BY word, k",
        "SELECT sparse, COUNT(*) FROM t GROUP BY sparse",
        "SELECT rising, COUNT(*), MAX(word), SUM(k) FROM t WHERE k <> 7 GROUP BY rising",
        "SELECT uid, COUNT(*), SUM(k), MIN(y) FROM t GROUP BY uid",
        "SELECT gappy, COUNT(*), SUM(k), MIN(y) FROM t GROUP BY gappy",
        "SELECT DISTINCT uid FROM t WHERE k > 0",
        "SELECT DISTINCT uid FROM t LIMIT 100000 OFFSET 5",
        "SELECT uid FROM t WHERE k < 9 UNION SELECT uid FROM t WHERE k > 50",
        "SELECT k FROM t WHERE uid < 9 UNION ALL SELECT uid FROM t WHERE k > 50 EXCEPT SELECT k FROM t WHERE k > 3",
        "SELECT word, COUNT(*) FROM t WHERE (word < 'word 2' AND rising < 9999) OR (word = 'word 7' AND k = 1) "
        "GROUP BY word",
    ],
)
def test_many_row_groups_give_exactly_what_the_generic_pipeline_gives(large, text):
    session = p.Session(large)
    assert session.sql(text).equals(session.sql(text, fast_paths=False))


@pytest.mark.threads
def test_float_sums_have_the_same_bits_on_any_number_of_workers(large):
    session = p.Session(large)
    text = "SELECT k, MOD(uid, 9), SUM(x), AVG(y), SUM(x + 1), SUM(x * 3), SUM(y * 3) FROM t GROUP BY k, MOD(uid, 9)"
    results = []
    for workers in [1, 2, 0]:
        p.limit_workers(workers)
        p.reset_segment_cache(1 << 28)
        results += [session.sql(text), session.sql(text)]
    assert all(result.equals(results[0]) for result in results)
    for ours, generic in zip(results[0].columns, session.sql(text, fast_paths=False).columns):
        np.testing.assert_allclose(ours, generic, rtol=1e-9)


@pytest.mark.parametrize("text", ["SELECT word, k FROM t GROUP BY word, k", "SELECT COUNT(DISTINCT uid) FROM t"])
def test_groups_and_distinct_values_are_charged(large, monkeypatch, text):
    monkeypatch.setenv("VREL_QUERY_MEMORY_MB", "1")
    with pytest.raises(RuntimeError, match="query memory budget exceeded"):
        p.Session(large).sql(text)
    assert p.bytes_left_charged() == 0
