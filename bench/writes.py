"""SQL that changes data, at the durability "fast" against sqlite3 in WAL mode without syncing."""

import functools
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

    def __init__(self, directory, rows, peers, key="", columns=COLUMNS):
        directory.mkdir()
        create = f"CREATE TABLE t ({columns.format(key=key)})"
        self.db = connect(directory / "ours")
        self.ours = lambda sql: self.db.execute(sql)["rows"][0][0]
        self.ours(create)
        p.Database(directory / "ours").table("t").load(rows)
        self.db.use_table("t")
        self.peers = {}
        if "sqlite3" in peers:
            lite = self.lite = sqlite3.connect(directory / "peer.sqlite", isolation_level=None)
            lite.executescript(f"PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF; {create}; BEGIN")
            lite.executemany(
                f"INSERT INTO t VALUES ({', '.join('?' * rows.num_columns)})", zip(*rows.to_pydict().values())
            )
            lite.execute("COMMIT")
            self.peers["sqlite3"] = lambda sql: lite.execute(sql).rowcount
        if "duckdb" in peers:
            duck = duckdb.connect(directory / "peer.duckdb")
            duck.execute(f"{create}; INSERT INTO t SELECT * FROM rows; CHECKPOINT")
            self.peers["duckdb"] = lambda sql: (duck.execute(sql).fetchall() or [[None]])[0][0]

    def compare(self, bench, case, target, statements, prepare=None, rounds=3, flush=False, **options):
        """Times the list of texts that `statements(turn)` gives, and compares their counts."""
        engines = {"ours": self.ours, **self.peers}
        turns = {name: itertools.count() for name in engines}
        texts = []

        def before(name):
            texts[:] = statements(next(turns[name]))
            if prepare:
                engines[name](prepare(name))

        def run_all(name):
            counts = [engines[name](text) for text in texts]
            if flush and name == "ours":
                self.db.flush()
            return counts

        runs = {name: functools.partial(run_all, name) for name in engines}
        bench.compare(case, runs.pop("ours"), runs, target, rounds, before=before, **options)


NEW_KEYS = (np.random.default_rng(8).permutation(1_000_000) * 2 + 1).tolist()
OLD_KEYS = [key - 1 for key in NEW_KEYS]


def million_rows(bench, cases, peers, key="", index=False):
    """Returns engines with a flushed table of six columns, or None if none of the cases is wanted."""
    if not any(map(bench.wants, cases)):
        return None
    rows = make_rows(1_000_000)
    rows = rows.append_column("name", pa.array([f"customer {k}" for k in rows["k"].to_pylist()]))
    engines = Engines(bench.directory / cases[0], rows, peers, key, f"{COLUMNS}, name TEXT")
    if index:
        for sql in [engines.ours, *engines.peers.values()]:
            sql("CREATE INDEX i ON t (k)")
    engines.db.flush()
    return engines


def inserts(turn):
    return [f"INSERT INTO t VALUES {values([k])[:-1]}, 'customer {k}')" for k in NEW_KEYS[turn::100]]


def single_rows(bench):
    case = "10,000 INSERTs, with PRIMARY KEY"
    if engines := million_rows(bench, [case], ["sqlite3"], key=" PRIMARY KEY"):
        engines.compare(bench, case, 1.5, inserts, rounds=5, flush=True)

    cases = {
        "10,000 UPDATEs by key": (
            1.3,
            lambda turn: [f"UPDATE t SET price = 0.5 WHERE k = {k}" for k in OLD_KEYS[turn::100]],
        ),
        "10,000 DELETEs by key": (1.8, lambda turn: [f"DELETE FROM t WHERE k = {k}" for k in OLD_KEYS[turn::100]]),
        "10,000 INSERTs, with a secondary index": (1.5, inserts),
    }
    if engines := million_rows(bench, list(cases), ["sqlite3"], index=True):
        for case, (target, statements) in cases.items():
            engines.compare(bench, case, target, statements, rounds=5, flush=True)


def store(bench, case="10,000 times `store` of one row"):
    if not (engines := million_rows(bench, [case], ["sqlite3"], index=True)):
        return
    rows, turns = [], {name: itertools.count() for name in ["ours", "sqlite3"]}

    def before(name):
        keys = NEW_KEYS[next(turns[name]) :: 100]
        rows[:] = [dict(k=k, ts=k, city=f"city {k % 500}", price=0.5, n=1, name=f"customer {k}") for k in keys]

    def ours():
        ids = [engines.db.store(row) for row in rows]
        engines.db.flush()
        return ids

    def theirs():
        insert = "INSERT INTO t VALUES (:k, :ts, :city, :price, :n, :name)"
        return [engines.lite.execute(insert, row).lastrowid for row in rows]

    bench.compare(case, ours, {"sqlite3": theirs}, 1.5, before=before)


def many_rows(bench):
    cases = update, delete = [f"ten {verb}s of 1 % of the rows by an ordered column" for verb in ["UPDATE", "DELETE"]]
    if engines := million_rows(bench, cases, ["sqlite3", "duckdb"], index=True):
        for case, target, words in (update, 1.2, "UPDATE t SET price = 0.5"), (delete, 2.5, "DELETE FROM t"):
            starts = lambda turn: range(turn * 10_000, 1_000_000, 100_000)
            statements = lambda turn: [f"{words} WHERE ts >= {ts} AND ts < {ts + 10_000}" for ts in starts(turn)]
            engines.compare(bench, case, target, statements, rounds=5, flush=True)

    case = "one column of all 1 million rows set"
    if engines := million_rows(bench, [case], ["duckdb"], index=True):
        engines.compare(bench, case, 0.6, lambda turn: [f"UPDATE t SET n = {100 + turn}"], rounds=6, flush=True)


def upserts(bench, case="10,000 rows ON CONFLICT into 1 million"):
    if bench.wants(case):
        engines = Engines(bench.directory / "upserts", make_rows(1_000_000), ["sqlite3"], " PRIMARY KEY")
        upsert = "INSERT INTO t VALUES {} ON CONFLICT (k) DO UPDATE SET n = EXCLUDED.n, price = EXCLUDED.price"
        engines.compare(bench, case, 1, lambda turn: [upsert.format(values(range(turn, 1_990_000, 199), turn))])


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
    bench.compare(analyze, lambda: engines.db.execute("ANALYZE TABLE t"), summarize, 1, 3, **unlike)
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
    for part in single_rows, store, many_rows, upserts, long_insert, copy, large_table, many_transactions:
        part(bench)
