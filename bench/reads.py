"""Look-ups on a million rows against sqlite3, and top rows and pages of ten million against duckdb and polars."""

import functools
import sqlite3

import numpy as np
import pyarrow as pa
import pyarrow.compute as pc
from polars import col

from bench import python_api, queries
from bench.harness import connect

CALLS = 20_000


class LookUps:
    """Gives Quorvane and sqlite3 the same million rows when a case first needs them."""

    def __init__(self, directory):
        self.directory = directory
        self.random = np.random.default_rng(8)

    @functools.cached_property
    def columns(self):
        return python_api.make_columns()

    @functools.cache
    def ours(self, codec="none"):
        db = connect(self.directory / codec)
        db.create_table("t", python_api.TYPES)
        db.set_compression(codec)
        db.store_columnar(self.columns)
        return db

    @functools.cached_property
    def lite(self):
        lite = sqlite3.connect(self.directory / "peer.sqlite", isolation_level=None)
        lite.executescript("PRAGMA journal_mode=WAL; PRAGMA synchronous=off")
        lite.execute(f"CREATE TABLE t (_id INTEGER PRIMARY KEY, {python_api.COLUMNS})")
        lite.execute("BEGIN")
        lite.executemany("INSERT INTO t VALUES (NULL, ?, ?, ?, ?)", zip(*self.columns.values()))
        lite.execute("COMMIT")
        return lite

    def ids(self):
        return self.random.integers(1, python_api.ROWS, CALLS).tolist()


def as_tuples(result):
    return list(zip(*result["columns_dict"].values()))


def compare_retrieve(bench, tables, case):
    db, lite, ids = tables.ours(), tables.lite, tables.ids()
    peers = {"sqlite3": lambda: [lite.execute("SELECT * FROM t WHERE _id = ?", (id,)).fetchone() for id in ids]}
    bench.compare(
        case, lambda: [db.retrieve(id) for id in ids], peers, 3, same=lambda a, b: [tuple(r.values()) for r in a] == b
    )


def compare_compressed(codec, bench, tables, case):
    db, plain, ids = tables.ours(codec), tables.ours(), tables.ids()
    bench.compare(
        case, lambda: [db.retrieve(id) for id in ids], {"plain": lambda: [plain.retrieve(id) for id in ids]}, 0.7
    )


def compare_selects(condition, target, bench, tables, case):
    db, lite = tables.ours(), tables.lite
    texts = [f"SELECT * FROM t WHERE {condition.format(*ids)}" for ids in zip(*(tables.ids() for _ in range(3)))]

    def each(run):
        def ask():
            for text in texts:
                answer = run(text)
            return answer

        return ask

    peers = {"sqlite3": each(lambda text: lite.execute(text).fetchall())}
    bench.compare(case, each(lambda text: db.execute(text)), peers, target, same=lambda a, b: as_tuples(a) == b)


def compare_first_rows(bench, tables, case):
    db, lite = tables.ours(), tables.lite
    lite.execute("CREATE INDEX by_name ON t (name)")
    names = [tables.columns["name"][id] for id in tables.ids()]
    bench.compare(
        case,
        lambda: [db.retrieve_first_by_string_eq_limit1("name", name)["columns_dict"]["_id"][0] for name in names],
        {
            "sqlite3": lambda: [
                lite.execute("SELECT * FROM t WHERE name = ? LIMIT 1", (s,)).fetchone()[0] for s in names
            ]
        },
        1,
    )
    lite.execute("DROP INDEX by_name")


def compare_writes(bench, tables, case):
    rounds = [
        [f"UPDATE t SET n = {id} WHERE _id = {id}" if id % 2 else f"DELETE FROM t WHERE _id = {id}" for id in ids]
        for ids in tables.random.permutation(python_api.ROWS)[: 5 * CALLS].reshape(5, -1)
    ]

    def each_round(run):
        texts = iter(rounds)
        return lambda: sum(map(run, next(texts)))

    db, lite = tables.ours(), tables.lite
    peers = {"sqlite3": each_round(lambda text: lite.execute(text).rowcount)}
    bench.compare(case, each_round(lambda text: db.execute(text)["rows"][0][0]), peers, 1.5)


LOOK_UPS = {
    "20,000 times retrieve": compare_retrieve,
    "20,000 times retrieve, lz4": functools.partial(compare_compressed, "lz4"),
    "20,000 times retrieve, zstd": functools.partial(compare_compressed, "zstd"),
    "20,000 times _id = …": functools.partial(compare_selects, "_id = {}", 4),
    "20,000 times _id IN (three ids)": functools.partial(compare_selects, "_id IN ({}, {}, {})", 2.5),
    "20,000 times n > … LIMIT 10": functools.partial(compare_selects, "n > {} LIMIT 10", 3),
    "20,000 times the first row by a unique text": compare_first_rows,
    "20,000 times UPDATE or DELETE by _id": compare_writes,
}


def make_facts(random):
    """Adds a timestamp, and a text whose length is rarely above 50."""
    facts = queries.make_facts(random)
    lengths = np.minimum(random.geometric(0.15, queries.ROWS), 200)
    notes = pc.binary_join_element_wise(
        pa.array(facts["a"]).cast(pa.string()), pa.array(["n" * n for n in range(201)]).take(lengths), ""
    )
    return facts | {"note": notes, "stamp": pa.array(random.integers(0, 2**50, queries.ROWS), pa.timestamp("us"))}


class Engines(queries.Engines):
    MAKERS = {"t": make_facts}


SCANS = {
    "COUNT(*) for one of 1 million texts": (
        15,
        "SELECT COUNT(*) FROM t WHERE usr = 'user-9e3779b1'",
        lambda t: t.select((col("usr") == "user-9e3779b1").sum()),
    ),
    "ORDER BY x DESC LIMIT 10": queries.CASES["ORDER BY x DESC LIMIT 10"],
    "ORDER BY a text of 500 values, x LIMIT 10": (
        10,
        "SELECT * FROM t ORDER BY city, x LIMIT 10",
        lambda t: t.sort("city", "x").head(10),
    ),
    "the 10 longest texts": (
        10,
        "SELECT * FROM t ORDER BY LENGTH(note) DESC, x LIMIT 10",
        lambda t: t.sort(col("note").str.len_chars(), "x", descending=[True, False]).head(10),
    ),
    "the 2 best rows in each of 500 partitions": (
        10,
        "SELECT city, x FROM (SELECT city, x, ROW_NUMBER() OVER (PARTITION BY city ORDER BY x DESC) AS n FROM t) q "
        "WHERE n <= 2",
        lambda t: t.group_by("city").agg(col("x").top_k(2)).explode("x"),
    ),
    "ROW_NUMBER and running SUM in 500 partitions": queries.CASES["ROW_NUMBER and running SUM in 500 partitions"],
    "all columns under LIKE 'x%' with few matches": (
        8,
        "SELECT * FROM t WHERE usr LIKE 'user-9e37%'",
        lambda t: t.filter(col("usr").str.starts_with("user-9e37")),
    ),
}

PAGES = {
    "20 rows at OFFSET 5,000,000, by a float": "SELECT x, wide FROM t ORDER BY x LIMIT 20 OFFSET 5000000",
    "20 rows at OFFSET 5,000,000, by 10 integers": "SELECT b, x FROM t ORDER BY b, x LIMIT 20 OFFSET 5000000",
}


def compare_compiled_filter(bench, engines, case):
    """A range with two bounds is never compiled, and the loop tests both with one comparison."""
    engines.frame("t")
    text = f"SELECT COUNT(*) FROM t WHERE stamp < {2**44}"
    peers = {"our loop": lambda: engines.sql(text.replace("WHERE", "WHERE stamp >= 0 AND"))}
    bench.compare(case, lambda: engines.sql(text), peers, 1, rounds=25)


def measure_page_memory(bench, engines, case):
    engines.frame("t")
    bench.memory(case, lambda: engines.sql(PAGES["20 rows at OFFSET 5,000,000, by a float"]), 40)


OTHERS = {
    "a filter on 64-bit integers, compiled": compare_compiled_filter,
    "memory of a deep page": measure_page_memory,
    "LIMIT 100 as the first query of a process": functools.partial(
        queries.compare_first_queries, text="SELECT * FROM t LIMIT 100"
    ),
}


def run(bench):
    tables, engines = LookUps(bench.directory), Engines(bench.directory)
    for case in filter(bench.wants, LOOK_UPS):
        LOOK_UPS[case](bench, tables, case)
    for case in filter(bench.wants, SCANS):
        queries.compare_with_both(bench, engines, case, *SCANS[case])
    for case in filter(bench.wants, PAGES):
        engines.frame("t")
        text = PAGES[case]
        bench.compare(
            case, lambda: engines.sql(text), {"duckdb": lambda: engines.duckdb.sql(text).to_arrow_table()}, 15
        )
    for case in filter(bench.wants, OTHERS):
        OTHERS[case](bench, engines, case)
