"""Conditions and functions over Arrow arrays in memory, on all cores."""

import duckdb
import numpy as np
import polars as pl
import pyarrow as pa
import vrel_probe as p

ROWS = 10_000_000
DOCUMENTS = 1_000_000


def random_names(chance):
    offsets = np.concatenate([[0], np.cumsum(chance.integers(6, 19, ROWS))]).astype("int32")
    letters = chance.integers(ord("a"), ord("z") + 1, offsets[-1], dtype="uint8")
    return pa.Array.from_buffers(pa.string(), ROWS, [None, pa.py_buffer(offsets), pa.py_buffer(letters)])


def make_rows():
    chance = np.random.default_rng(7)
    cities = ["Oslo", *(f"City {i:03d}x{'abcdefghij'[i % 10]}" for i in range(499))]
    return pa.record_batch(
        {
            "a": chance.integers(0, 1_000_000, ROWS),
            "b": chance.random(ROWS) * 1000,
            "x": chance.integers(0, 100, ROWS),
            "city": pa.DictionaryArray.from_arrays(chance.integers(0, 500, ROWS, dtype="int32"), cities),
            "name": random_names(chance),
            "day": pa.array(chance.integers(0, 20_000, ROWS, dtype="int32")).cast(pa.date32()).cast(pa.string()),
        }
    )


def make_documents():
    form = '{"id":%d,"user":{"name":"n%d","tags":["a","b%d"]},"ok":true}'
    return pa.record_batch({"doc": [form % (i, i % 977, i % 13) for i in range(DOCUMENTS)]})


class Contest:
    """Holds one batch three times: for us, in a file of duckdb, and in a frame of polars."""

    def __init__(self, bench, name, batch):
        self.bench, self.batch = bench, batch
        self.frame = pl.from_arrow(batch)
        self.duck = duckdb.connect(str(bench.directory / f"{name}.duckdb"))
        self.duck.register("source", pa.table(batch))
        self.duck.execute("CREATE TABLE t AS SELECT * FROM source; CHECKPOINT")

    def count(self, condition, polars, target, duck=None, case=None):
        peers = {
            "duckdb": lambda: self.duck.execute(f"SELECT COUNT(*) FROM t WHERE {duck or condition}").fetchall()[0][0],
            "polars": lambda: self.frame.lazy().filter(polars).select(pl.len()).collect().item(),
        }
        self.bench.compare(case or condition, lambda: p.mask(condition, self.batch).true_count, peers, target, 9)

    def compute(self, expression, polars, target):
        peers = {
            "duckdb": lambda: self.duck.sql(f"SELECT {expression} FROM t").to_arrow_table(),
            "polars": lambda: self.frame.lazy().select(polars).collect(),
        }
        self.bench.compare(
            f"{expression} as a result",
            lambda: p.evaluate(expression, self.batch),
            peers,
            target,
            same=lambda ours, theirs: pa.chunked_array([ours]) == pa.table(theirs)[0].cast(ours.type),
        )


def run(bench):
    a, b, x, city, name, day, doc = map(pl.col, ["a", "b", "x", "city", "name", "day", "doc"])
    listed = list(range(0, 1_000_000, 1000))
    rows = Contest(bench, "rows", make_rows())
    rows.count("a * 2 + b > 1000500.0", a * 2 + b > 1000500.0, 1.5)
    rows.count("x <> 0 AND a / x > 50000", (x != 0) & (a // x > 50000), 1.3, duck="x <> 0 AND a // x > 50000")
    rows.count(f"a IN {tuple(listed)}", a.is_in(listed), 2, case="a IN (…), 1,000 numbers")
    rows.count("name LIKE '%ab%'", name.str.contains("ab", literal=True), 8)
    rows.count("REGEXP_LIKE(name, 'a[bc]+d')", name.str.contains("a[bc]+d"), 3, duck="regexp_matches(name, 'a[bc]+d')")
    rows.count("UPPER(city) = 'OSLO'", city.cast(pl.String).str.to_uppercase() == "OSLO", 3)
    rows.compute("UPPER(name)", name.str.to_uppercase(), 3)
    rows.count("YEAR(day) = 1999", day.str.to_date("%Y-%m-%d").dt.year() == 1999, 8, duck="year(day::DATE) = 1999")
    computing = "LENGTH(CONCAT(UPPER(name), a * 2 + b)) > 30"
    bench.memory("a condition that builds 10 million texts", lambda: p.mask(computing, rows.batch), 100)
    Contest(bench, "documents", make_documents()).count(
        "JSON_EXTRACT(doc, '$.user.name') = 'n5'",
        doc.str.json_path_match("$.user.name") == "n5",
        1.5,
        duck="json_extract_string(doc, '$.user.name') = 'n5'",
    )
