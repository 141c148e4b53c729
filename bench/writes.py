"""SQL that changes data, at the durability "fast" against sqlite3 in WAL mode without syncing."""

import itertools
import sqlite3

import duckdb
import numpy as np
import pyarrow as pa
import vrel_probe as p

from bench.harness import connect

COLUMNS = "k BIGINT{key}, ts BIGINT, city TEXT, price DOUBLE, n BIGINT"


def make_rows(count):
    rng = np.random.default_rng(7)
    cities = pa.array([f"city {number}" for number in range(500)])
    return pa.table(
        {
            "k": rng.permutation(count) * 2,
            "ts": np.arange(count),
            "city": cities.take(rng.integers(0, 500, count)),
            "price": rng.integers(0, 100_000, count) / 100,
            "n": rng.integers(0, 100, count),
        }
    )


def values(keys, n=1):
    return ", ".join(f"({k}, {k}, 'city {k % 500}', {k % 1000}.5, {n})" for k in keys)


class Engines:
    """Holds the same table `t` in Quorvane and in the named peers. Each answers a statement with its count."""

    def __init__(self, directory, rows, peers, key=""):
        directory.mkdir()
        create = f"CREATE TABLE t ({COLUMNS.format(key=key)})"
        self.db = connect(directory / "ours")
        self.ours = lambda sql: self.db.execute(sql)["rows"][0][0]
        self.ours(create)
        p.Database(directory / "ours").table("t").load(rows)
        self.peers = {}
        if "sqlite3" in peers:
            lite = sqlite3.connect(directory / "peer.sqlite", isolation_level=None)
            lite.executescript(f"PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF; {create}; BEGIN")
            lite.executemany("INSERT INTO t VALUES (?, ?, ?, ?, ?)", zip(*rows.to_pydict().values()))
            lite.execute("COMMIT")
            self.peers["sqlite3"] = lambda sql: lite.execute(sql).rowcount
        if "duckdb" in peers:
            duck = duckdb.connect(directory / "peer.duckdb")
            duck.execute(f"{create}; INSERT INTO t SELECT * FROM rows; CHECKPOINT")
            self.peers["duckdb"] = lambda sql: (duck.execute(sql).fetchall() or [[None]])[0][0]

    def compare(self, bench, case, target, statements, prepare=None, rounds=3, **options):
        """Times the list of texts that `statements(turn)` gives, and compares their counts."""
        engines = {"ours": self.ours, **self.peers}
        turns = {name: itertools.count() for name in engines}
        texts = []

        def before(name):
            texts[:] = statements(next(turns[name]))
            if prepare:
                engines[name](prepare(name))

        runs = {name: lambda run=run: [run(text) for text in texts] for name, run in engines.items()}
        bench.compare(case, runs.pop("ours"), runs, target, rounds, before=before, **options)


def small_changes(bench):
    rows = make_rows(1_000_000)
    new_keys = (np.random.default_rng(8).permutation(1_000_000) * 2 + 1).tolist()
    for name, key in ("plain", ""), ("keyed", " PRIMARY KEY"):
        inserts, upserts = f"10,000 one-row INSERTs into 1 million, {name}", "10,000 rows ON CONFLICT into 1 million"
        if not (bench.wants(inserts) or key and bench.wants(upserts)):
            continue
        engines = Engines(bench.directory / name, rows, ["sqlite3"], key)
        engines.compare(
            bench, inserts, 1, lambda turn: [f"INSERT INTO t VALUES {values([k])}" for k in new_keys[turn::100]]
        )
        if key:
            upsert = "INSERT INTO t VALUES {} ON CONFLICT (k) DO UPDATE SET n = EXCLUDED.n, price = EXCLUDED.price"
            engines.compare(bench, upserts, 1, lambda turn: [upsert.format(values(range(turn, 1_990_000, 199), turn))])


def long_insert(bench, case="one INSERT with 100,000 rows of VALUES"):
    if bench.wants(case):
        engines = Engines(bench.directory / "values", make_rows(1), ["sqlite3", "duckdb"])
        engines.compare(bench, case, 1.5, lambda turn: [f"INSERT INTO t VALUES {values(range(100_000), turn)}"])


def copy(bench, case="INSERT SELECT of 5 million rows"):
    if bench.wants(case):
        engines = Engines(bench.directory / "copy", make_rows(5_000_000), ["duckdb"])
        empty = f"DROP TABLE IF EXISTS copy; CREATE TABLE copy ({COLUMNS.format(key='')})"
        engines.compare(bench, case, 1.5, lambda _: ["INSERT INTO copy SELECT * FROM t"], lambda _: empty)


def large_table(bench):
    cases = update, delete, index, analyze = [
        "UPDATE 1 % of 10 million rows by a time range",
        "DELETE 1 % of 10 million rows by a time range",
        "CREATE INDEX on 10 million integers",
        "ANALYZE 10 million rows by 5 columns",
    ]
    if not any(map(bench.wants, cases)):
        return
    engines = Engines(bench.directory / "large", make_rows(10_000_000), ["duckdb"])
    unlike = {"same": lambda ours, theirs: True}
    engines.compare(
        bench,
        index,
        1,
        lambda _: ["CREATE INDEX i ON t (k)"],
        lambda name: "DROP INDEX IF EXISTS i" + " ON t" * (name == "ours"),
        **unlike,
    )
    engines.ours("DROP INDEX IF EXISTS i ON t")
    engines.peers["duckdb"]("DROP INDEX IF EXISTS i")
    summarize = {"duckdb": lambda: engines.peers["duckdb"]("SUMMARIZE t")}
    bench.compare(analyze, lambda: engines.ours("ANALYZE TABLE t"), summarize, 1, 3, **unlike)
    for case, words in (update, "UPDATE t SET price = 0.5"), (delete, "DELETE FROM t"):
        where = "WHERE ts >= {0}000000 AND ts < {0}100000"
        engines.compare(bench, case, 1.5, lambda turn: [f"{words} {where.format(turn + 1)}"], rounds=5)


def many_transactions(bench, case="the last 1,000 of 10,000 small transactions"):
    if not bench.wants(case):
        return
    sessions, numbers = {}, itertools.count()

    def transact(session, count):
        for k in itertools.islice(numbers, count):
            session.execute(f"BEGIN; INSERT INTO t VALUES {values([k])}; UPDATE total SET n = {k} WHERE k = 1; COMMIT")

    def before(name):
        session = sessions[name] = connect(bench.directory / f"transactions {next(numbers)}")
        session.execute(f"CREATE TABLE t ({COLUMNS.format(key=' PRIMARY KEY')}); CREATE TABLE total (k INT, n INT)")
        session.execute("INSERT INTO total VALUES (1, 0)")
        transact(session, 9_000 if name == "ours" else 0)

    first = {"the first": lambda: transact(sessions["the first"], 1_000)}
    bench.compare(case, lambda: transact(sessions["ours"], 1_000), first, 0.9, 3, before=before)


def run(bench):
    for part in small_changes, long_insert, copy, large_table, many_transactions:
        part(bench)
