"""Parsing alone, called from Python."""

import random
import sqlite3

import duckdb
import vrel_probe as p

SHORT_SELECT = "SELECT id, name FROM t WHERE price > 10.5 AND age <= 100 ORDER BY city"


def long_select():
    items = ", ".join(
        f"CASE WHEN t.c{n} > {n} THEN upper(t.name) ELSE 'none' END AS label{n}, SUM(u.v{n}) total{n}"
        for n in range(14)
    )
    conditions = " AND ".join(f"(t.c{n} BETWEEN 1 AND {n}.5 OR u.k{n} IN (1, 2, 3))" for n in range(15))
    return (
        f"SELECT {items} FROM t LEFT JOIN u ON t.id = u.id WHERE {conditions} GROUP BY t.name ORDER BY total1 LIMIT 9"
    )


def long_insert():
    rng = random.Random(7)
    rows = (
        f"({n}, 'name {rng.randrange(10**6)}', {rng.random() * 1000:.2f}, {rng.randrange(100)}, 'city {n % 50}')"
        for n in range(100_000)
    )
    return "INSERT INTO t VALUES " + ", ".join(rows)


def repeat(times, function, text):
    def ask():
        for _ in range(times):
            function(text)

    return ask


def run(bench):
    lite = sqlite3.connect(":memory:", cached_statements=0)
    lite.execute("CREATE TABLE t (id INT, name TEXT, price DOUBLE, age INT, city TEXT)")
    insert, select = long_insert(), long_select()
    bench.memory("parsing the INSERT", lambda: p.count_statements(insert), most_megabytes=len(insert) * 10 / 1e6)
    for case, text, times, peer, ask, prefix, target in [
        ("an INSERT with 100,000 rows of 5 values", insert, 1, "sqlite3", lite.execute, "EXPLAIN ", 4),
        (
            f"a SELECT of {len(select):,} bytes, 200 times",
            select,
            200,
            "duckdb",
            duckdb.connect().extract_statements,
            "",
            20,
        ),
        (
            f"a SELECT of {len(SHORT_SELECT)} bytes, 10,000 times",
            SHORT_SELECT,
            10_000,
            "sqlite3",
            lite.execute,
            "EXPLAIN ",
            5,
        ),
    ]:
        bench.compare(
            case, repeat(times, p.count_statements, text), {peer: repeat(times, ask, prefix + text)}, target
        )
