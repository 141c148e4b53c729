"""The methods of `VrelStorage` on a million rows."""

import functools
import itertools
import sqlite3
import threading
from concurrent.futures import ThreadPoolExecutor

import duckdb
import numpy as np
import pyarrow as pa

from _core import VrelStorage
from bench.harness import same_rows, to_arrow

ROWS = 1_000_000
TYPES = {"city": "text", "price": "double", "n": "int64", "name": "text"}
COLUMNS = "city TEXT, price DOUBLE, n BIGINT, name TEXT"


def make_columns():
    random = np.random.default_rng(7)
    return {
        "city": [f"city_{i:03d}" for i in random.integers(0, 500, ROWS)],
        "price": (random.random(ROWS) * 1000).tolist(),
        "n": random.integers(0, 1_000_000, ROWS).tolist(),
        "name": [f"user-{i:08x}" for i in random.integers(0, 2**32, ROWS)],
    }


def measure_reads(bench, db, lite, duck):
    random = np.random.default_rng(8)
    ids = random.integers(1, ROWS, 100_000).tolist()
    bench.compare(
        "100,000 rows by id, one at a time",
        lambda: [db.retrieve(id) for id in ids],
        {"sqlite3": lambda: [lite.execute("SELECT * FROM t WHERE _id = ?", (id,)).fetchone() for id in ids]},
        target=3,
        same=lambda ours, theirs: [tuple(row.values()) for row in ours] == theirs,
    )
    texts = [f"SELECT * FROM t WHERE _id = {id}" for id in ids]
    bench.compare(
        "100,000 SELECTs by _id, each text new",
        lambda: [db.execute(text)["columns_dict"]["n"][0] for text in texts],
        {"sqlite3": lambda: [lite.execute(text).fetchone()[3] for text in texts]},
        target=1.5,
    )
    two = "SELECT city, price FROM t"
    bench.compare(
        "two columns as lists, against fetchall",
        lambda: db.execute(two)["columns_dict"],
        {"duckdb": lambda: duck.execute(two).fetchall()},
        target=5,
        same=lambda ours, theirs: list(zip(*ours.values())) == theirs,
    )
    bench.compare(
        "two columns as lists, against to_pydict",
        lambda: db.execute(two)["columns_dict"],
        {"duckdb": lambda: pa.table(duck.sql(two)).to_pydict()},
        target=1.5,
    )

    everything = "SELECT * FROM t"
    peers = {"duckdb": lambda: pa.table(duck.sql(everything))}
    bench.compare("all rows as Arrow data", lambda: to_arrow(db, everything), peers, target=1.5)

    small = [f"SELECT city, price FROM t WHERE _id BETWEEN {id} AND {id + 9}" for id in ids[:1000]]
    local = threading.local()
    with ThreadPoolExecutor(initializer=lambda: setattr(local, "cursor", duck.cursor())) as pool:
        bench.compare(
            "1,000 small SELECTs in one batch",
            lambda: db.execute_batch(small),
            {"duckdb": lambda: list(pool.map(lambda text: pa.table(local.cursor.sql(text)), small))},
            target=3,
            same=lambda ours, theirs: all(map(same_rows, map(pa.ipc.open_stream, ours), theirs)),
        )


def measure_writes(bench, db, lite, duck, columns):
    rows = [dict(zip(columns, row)) for row in itertools.islice(zip(*columns.values()), 200_000)]
    insert = "INSERT INTO w VALUES (:city, :price, :n, :name)"
    insert_row = functools.partial(lite.execute, insert)
    peers = {"sqlite3": lite, "duckdb": duck}

    def start_empty(name):
        if name == "ours":
            db.execute("DROP TABLE IF EXISTS w")
            db.create_table("w", TYPES)
        else:
            peers[name].execute("DROP TABLE IF EXISTS w")
            peers[name].execute(f"CREATE TABLE w ({COLUMNS})")

    def same_totals(peer, table):
        total = f"SELECT COUNT(*), SUM(n) FROM {table}"
        return lambda *_: list(zip(*db._execute_pylist(total).values())) == peers[peer].execute(total).fetchall()

    def compare(case, ours, peer, theirs, target):
        bench.compare(case, ours, {peer: theirs}, target, same=same_totals(peer, "w"), before=start_empty)

    def in_transaction(work):
        lite.execute("BEGIN")
        work()
        lite.execute("COMMIT")

    def each(call, count):
        for row in rows[:count]:
            call(row)

    compare(
        "store_columnar, 4 columns",
        lambda: db.store_columnar(columns),
        "duckdb",
        lambda: duck.from_arrow(pa.table(columns)).insert_into("w"),
        target=2,
    )
    compare(
        "store_batch, 200,000 dicts",
        lambda: db.store_batch(rows),
        "sqlite3",
        lambda: in_transaction(lambda: lite.executemany(insert, rows)),
        target=5,
    )
    compare(
        "100,000 x store_one_memtable",
        lambda: each(db.store_one_memtable, 100_000),
        "sqlite3",
        lambda: in_transaction(lambda: each(insert_row, 100_000)),
        target=2,
    )
    compare(
        "10,000 x store",
        lambda: each(db.store, 10_000),
        "sqlite3",
        lambda: each(insert_row, 10_000),
        target=2,
    )

    db.use_table("t")
    ids = np.random.default_rng(9).permutation(ROWS)[:100_000].tolist()
    update = "UPDATE t SET n = ? WHERE _id = ?"
    numbers = []
    turns = {"ours": itertools.count(), "sqlite3": itertools.count()}

    def choose_new_numbers(name):
        numbers[:] = [next(turns[name])] * len(ids)

    bench.compare(
        "update_numeric_by_id_batch, 100,000 ids",
        lambda: db.update_numeric_by_id_batch(ids, "n", numbers),
        {"sqlite3": lambda: in_transaction(lambda: lite.executemany(update, zip(numbers, ids)))},
        target=5,
        same=same_totals("sqlite3", "t"),
        before=choose_new_numbers,
    )


def run(bench):
    columns = make_columns()
    db = VrelStorage(str(bench.directory / "ours" / "main.vrel"))
    db.create_table("t", TYPES)
    ids = db.store_columnar(columns)

    lite = sqlite3.connect(bench.directory / "peer.sqlite", isolation_level=None)
    lite.executescript("PRAGMA journal_mode=WAL; PRAGMA synchronous=off")
    lite.execute(f"CREATE TABLE t (_id INTEGER PRIMARY KEY, {COLUMNS})")
    lite.execute("BEGIN")
    lite.executemany("INSERT INTO t VALUES (?, ?, ?, ?, ?)", zip(ids, *columns.values()))
    lite.execute("COMMIT")
    duck = duckdb.connect(str(bench.directory / "peer.duckdb"))
    duck.from_arrow(pa.table({"_id": ids} | columns)).create("t")

    measure_reads(bench, db, lite, duck)
    measure_writes(bench, db, lite, duck, columns)
