"""Small and large changes to a table, against sqlite3 at the level "fast" and against duckdb at "max"."""

import itertools
import multiprocessing
import sqlite3

import duckdb
import numpy as np
import pyarrow as pa
import vrel_probe as p

SMALL_CHANGES = 100_000
COLUMNS = {"n": "Int64", "x": "Float64", "city": "String"}
CITIES = pa.array([f"city {number}" for number in range(500)])


def narrow_rows(count):
    rng = np.random.default_rng(1)
    return pa.table({"n": np.arange(count), "x": rng.random(count), "city": CITIES.take(rng.integers(500, size=count))})


def wide_rows(count):
    rng = np.random.default_rng(2)
    integers = {f"i{bits}": rng.integers(1 << bits, size=count) for bits in [4, 16, 30, 60]}
    floats = {f"f{number}": rng.random(count) for number in range(3)}
    texts = {
        "city": CITIES.take(rng.integers(500, size=count)),
        "code": pa.array(rng.integers(10**9, size=count)).cast("str"),
    }
    return pa.table({"n": np.arange(count)} | integers | floats | texts)


class Stores:
    """Holds one table `t` for us and for each peer, and makes them anew on demand."""

    def __init__(self, directory):
        self.paths = (directory / str(number) for number in itertools.count())
        self.database = self.duck = None

    def ours(self, rows, level="fast"):
        if self.database:
            self.database.drop_all()
        self.directory = next(self.paths)
        self.database = p.Database(self.directory, level)
        self.table = self.database.create("t", COLUMNS if rows is None else {}, rows)
        self.table.flush()

    def sqlite3(self, rows):
        self.lite = sqlite3.connect(next(self.paths), isolation_level=None)
        self.lite.executescript("PRAGMA journal_mode=wal; PRAGMA synchronous=off; CREATE TABLE t (n, x, city); BEGIN")
        for batch in rows.to_batches(100_000) if rows else []:
            self.lite.executemany("INSERT INTO t VALUES (?, ?, ?)", zip(*batch.to_pydict().values()))
        self.lite.execute("COMMIT")

    def duckdb(self, rows):
        if self.duck:
            self.duck.close()
            self.duck_path.unlink()
        self.duck_path = next(self.paths)
        self.duck = duckdb.connect(self.duck_path)
        if rows:
            self.duck.execute("CREATE TABLE t AS SELECT * FROM rows; CHECKPOINT")

    def with_rows(self, rows, level="fast"):
        return lambda name: self.ours(rows, level) if name == "ours" else getattr(self, name)(rows)


def small_changes(bench, stores):
    numbers = range(1, SMALL_CHANGES + 1)
    bench.compare(
        "100,000 one-row inserts",
        lambda: [stores.table.insert([{"n": n, "x": 0.5, "city": "Oslo"}])[0] for n in numbers],
        {
            "sqlite3": lambda: [
                stores.lite.execute("INSERT INTO t VALUES (?, ?, ?)", (n, 0.5, "Oslo")).lastrowid for n in numbers
            ]
        },
        target=1.5,
        rounds=3,
        before=stores.with_rows(None),
    )
    ids = (np.random.default_rng(3).permutation(1_000_000)[:SMALL_CHANGES] + 1).tolist()
    for case, value in [("100,000 one-cell updates by id", -1.0), ("the same with NULL", None)]:
        bench.compare(
            case,
            lambda: [stores.table.update({id: {"x": value}}) for id in ids],
            {
                "sqlite3": lambda: [
                    stores.lite.execute("UPDATE t SET x = ? WHERE rowid = ?", (value, id)).rowcount for id in ids
                ]
            },
            target=1.5,
            rounds=3,
            before=stores.with_rows(narrow_rows(1_000_000)),
        )

    def change_many_times():
        for n in numbers:
            stores.table.change([{"n": n}], {n: {"x": 1.0}}, [n - 1])

    stores.ours(None)
    bench.memory("memory: 100,000 small changes", change_many_times, most_megabytes=20)


def insert_for_ever(directory):
    table = p.Database(directory).table("t")
    while True:
        table.insert([{"n": -1, "x": 0.0, "city": "Oslo"}])


def large_table(bench, stores):
    rows = narrow_rows(10_000_000)
    stores.ours(rows)
    if bench.wants(case := "1,000 random rows by id out of 10 million"):
        stores.sqlite3(rows)
        ids = sorted(np.random.default_rng(4).choice(len(rows), 1000, replace=False).tolist())
        text = f"SELECT n, x, city FROM t WHERE rowid IN ({', '.join('?' * len(ids))})"
        bench.compare(
            case,
            lambda: stores.table.read(list(COLUMNS), ids),
            {"sqlite3": lambda: stores.lite.execute(text, ids).fetchall()},
            target=1.5,
            same=lambda ours, theirs: list(zip(*ours.to_pydict().values())) == theirs,
        )

    small = p.Database(next(stores.paths)).create("t", {}, rows[:10_000])
    insert_and_count = lambda table: (
        [(table.insert([{"n": -1, "x": 0.0, "city": "Oslo"}]), table.count()) for _ in range(2000)] and None
    )
    peers = {"10,000": lambda: insert_and_count(small)}
    bench.compare(
        "row count right after a one-row insert, 10 million", lambda: insert_and_count(stores.table), peers, target=0.5
    )

    session, writers = stores.database.session(), []
    # Cached totals would answer a condition that all rows of a group pass, and nothing would be scanned.
    scan = lambda: [session.sql("SELECT SUM(x) FROM t WHERE x > 0.5") for _ in range(20)][-1]

    def start_or_stop_writer(name):
        if name == "ours":
            writers.append(multiprocessing.Process(target=insert_for_ever, args=[stores.directory], daemon=True))
            writers[-1].start()
        else:
            writers[-1].kill()

    p.limit_workers(4)
    bench.compare(
        "scan on 4 threads while another process inserts",
        scan,
        {"alone": scan},
        target=0.8,
        before=start_or_stop_writer,
    )
    p.limit_workers(0)

    if bench.wants(case := '1,000 rows into 10 million, 100 times, "max"'):
        table, batch = p.Database(stores.directory, "max").table("t"), narrow_rows(1000)
        stores.duckdb(rows)
        stores.duck.register("batch", batch)
        bench.compare(
            case,
            lambda: sum(len(table.insert(batch)) for _ in range(100)),
            {
                "duckdb": lambda: sum(
                    stores.duck.execute("INSERT INTO t SELECT * FROM batch").fetchone()[0] for _ in range(100)
                )
            },
            target=1,
            rounds=3,
        )


def large_changes(bench, stores):
    rows = wide_rows(5_000_000)
    in_duckdb = lambda text: {"duckdb": lambda: stores.duck.register("rows", rows).execute(text).fetchone()[0]}
    bench.compare(
        'load 5 million rows by 10 columns, "max"',
        lambda: stores.table.load(rows),
        in_duckdb("CREATE TABLE t AS SELECT * FROM rows"),
        target=2,
        rounds=3,
        before=lambda name: stores.ours(rows[:0], "max") if name == "ours" else stores.duckdb(None),
    )
    ids = np.arange(1, len(rows) + 1)
    half, most = pa.array(ids[rows["i4"].to_numpy() < 8]), pa.array(ids[rows["f0"].to_numpy() < 0.8])
    for case, ours, text in [
        ("delete half of them", lambda: stores.table.delete(half), "DELETE FROM t WHERE i4 < 8"),
        (
            "set one column in 80 % of them",
            lambda: stores.table.set_column(most, "i16", 7),
            "UPDATE t SET i16 = 7 WHERE f0 < 0.8",
        ),
    ]:
        bench.compare(case, ours, in_duckdb(text), target=2, rounds=3, before=stores.with_rows(rows, "max"))

    if bench.wants(case := "memory: dropping a column of 5 GB"):
        stores.ours(pa.concat_tables([rows] * 16))
        bench.memory(case, lambda: stores.table.drop_column("i4"), most_megabytes=500)


def run(bench):
    stores = Stores(bench.directory)
    for part in [small_changes, large_table, large_changes]:
        part(bench, stores)
    stores.database.drop_all()
