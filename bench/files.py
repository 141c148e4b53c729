"""Queries over CSV, JSON and Parquet files, and COPY, against duckdb and polars. Times run from SQL text to Arrow."""

import functools
import os

import duckdb
import numpy as np
import polars as pl
import pyarrow as pa
import pyarrow.csv
import pyarrow.parquet as pq

from bench.harness import connect, same_rows, to_arrow

ROWS = 10_000_000


def sales():
    rng = np.random.default_rng(7)
    cities = pa.array([f"city_{i:03d}" for i in range(500)])
    users = pa.array([f"user-{i * 2654435761 % 2**32:08x}" for i in range(1_000_000)])
    days = pa.array(np.datetime64("2015-01-01") + np.arange(3650)).cast(pa.string())
    return pa.table(
        {
            "id": np.arange(ROWS),
            "city": cities.take(rng.integers(0, len(cities), ROWS)),
            "price": np.round(rng.random(ROWS) * 1000, 2),
            "qty": rng.integers(0, 20, ROWS),
            "buyer": users.take(rng.integers(0, len(users), ROWS)),
            "sold": days.take(rng.integers(0, len(days), ROWS)),
            "ratio": rng.random(ROWS),
        }
    )


def notes():
    rng, ids = np.random.default_rng(7), np.arange(ROWS // 5)
    texts = ["plain text", 'He said "no", twice', "a, b and c", "first line\nsecond line", "x" * 60, "short"]
    return pa.table(
        {"id": ids, "note": pa.array(texts).take(rng.integers(0, len(texts), len(ids))), "score": ids % 977}
    )


WRITERS = {
    "sales.csv": lambda path: pyarrow.csv.write_csv(sales(), path, pyarrow.csv.WriteOptions(quoting_style="none")),
    "notes.csv": lambda path: pyarrow.csv.write_csv(notes(), path),
    "sales.ndjson": lambda path: pl.from_arrow(sales().slice(0, ROWS // 5)).write_ndjson(path),
    "sales.parquet": lambda path: pq.write_table(sales(), path, row_group_size=1_000_000),
}
SCANS = {"csv": pl.scan_csv, "ndjson": pl.scan_ndjson, "parquet": pl.scan_parquet}

BY_CITY = "SELECT city, AVG(price) FROM {} GROUP BY city", lambda rows: rows.group_by("city").agg(pl.mean("price"))
EVERYTHING = "SELECT * FROM {}", lambda rows: rows

# The name, the file, the query in SQL and for polars, and the target.
QUERIES = [
    (
        "CSV: COUNT, SUM, MAX with a filter",
        "sales.csv",
        "SELECT COUNT(*), SUM(price), MAX(qty) FROM {} WHERE qty >= 10",
        lambda rows: rows.filter(pl.col("qty") >= 10).select(pl.len(), pl.sum("price"), pl.max("qty")),
        2.5,
    ),
    ("CSV: AVG by city", "sales.csv", *BY_CITY, 2),
    ("CSV: SELECT *", "sales.csv", *EVERYTHING, 1.3),
    ("CSV: SELECT * with quotes and line breaks", "notes.csv", *EVERYTHING, 1.7),
    ("CSV: COUNT(*)", "sales.csv", "SELECT COUNT(*) FROM {}", lambda rows: rows.select(pl.len()), 0.8),
    ("CSV: LIMIT 10", "sales.csv", "SELECT * FROM {} LIMIT 10", lambda rows: rows.head(10), 20),
    ("JSON lines: SELECT *", "sales.ndjson", *EVERYTHING, 2),
    (
        "JSON lines: COUNT(*) with a comparison",
        "sales.ndjson",
        "SELECT COUNT(*) FROM read_json({}) WHERE price > 100",
        lambda rows: rows.filter(pl.col("price") > 100).select(pl.len()),
        4,
    ),
    ("Parquet: AVG by city", "sales.parquet", *BY_CITY, 1.2),
    (
        "Parquet: two columns of 1 % of the rows",
        "sales.parquet",
        "SELECT id, price FROM {} WHERE price > 990",
        lambda rows: rows.filter(pl.col("price") > 990).select("id", "price"),
        0.7,
    ),
    ("Parquet: SELECT *", "sales.parquet", *EVERYTHING, 1),
]


def same_sample(ours, theirs):
    """Compares small results whole, and large ones, which come in the order of the file, by every thousandth row."""
    if len(ours) < 1000 or len(ours) != len(theirs):
        return same_rows(ours, theirs)
    rows = np.arange(0, len(ours), 1000)
    return same_rows(ours.take(rows), pa.table(theirs[rows] if isinstance(theirs, pl.DataFrame) else theirs.take(rows)))


def queries(bench, file):
    db, peer = connect(bench.directory / "db"), duckdb.connect()
    for name, file_name, query, plan, target in QUERIES:
        if not bench.wants(name):
            continue
        path = file(file_name)
        text = query.format(f"'{path}'")

        def with_polars():
            rows = plan(SCANS[path.suffix[1:]](path)).collect()
            return rows.to_arrow(compat_level=pl.CompatLevel.oldest()) if name == "Parquet: SELECT *" else rows

        peers = {"duckdb": lambda: peer.sql(text).to_arrow_table(), "polars": with_polars}
        bench.compare(name, lambda: to_arrow(db, text), peers, target, rounds=3, same=same_sample)


def copies(bench, file):
    names = ["COPY FROM the CSV, durability max", "COPY TO CSV", "COPY TO Parquet", "COPY and GROUP BY: memory"]
    if not any(map(bench.wants, names)):
        return
    source = file("sales.csv")
    durable, peer = connect(bench.directory / "db", durability="max"), duckdb.connect(bench.directory / "peer.db")

    def start_empty(name):
        columns = "id BIGINT, city TEXT, price DOUBLE, qty BIGINT, buyer TEXT, sold TEXT, ratio DOUBLE"
        (durable if name == "ours" else peer).execute(f"DROP TABLE IF EXISTS t; CREATE TABLE t ({columns})")

    load = f"COPY t FROM '{source}'"
    ours, theirs = lambda: durable.execute(load)["rows"][0][0], lambda: peer.execute(load).fetchone()[0]
    bench.compare(names[0], ours, {"duckdb": theirs}, target=2, rounds=2, before=start_empty)
    if not bench.wants(names[0]):
        for name, run in {"ours": ours, "duckdb": theirs}.items():
            start_empty(name)
            run()

    db = connect(bench.directory / "db")
    frame = pl.from_arrow(to_arrow(db, "SELECT * FROM t"))
    for name, kind, target in [(names[1], "csv", 0.9), (names[2], "parquet", 0.5)]:
        out = bench.directory / f"out.{kind}"
        peers = {
            "duckdb": lambda: peer.execute(f"COPY (SELECT rowid + 1 AS _id, * FROM t) TO '{out}'") and ROWS,
            "polars": lambda: getattr(frame, f"write_{kind}")(out) or ROWS,
        }
        export = f"COPY t TO '{out}'"
        bench.compare(
            name,
            lambda: db.execute(export)["rows"][0][0],
            peers,
            target,
            rounds=3,
            before=lambda _: out.unlink(missing_ok=True),
        )
    work = f"{load}; COPY t TO '{bench.directory}/out.csv'; COPY t TO '{out}'; {BY_CITY[0].format(repr(str(source)))}"
    bench.memory(names[3], lambda: db.execute(work), most_megabytes=500)


def run(bench):
    @functools.cache
    def file(name):
        WRITERS[name](bench.directory / name)
        with open(bench.directory / name) as written:
            os.fsync(written.fileno())
        return bench.directory / name

    queries(bench, file)
    copies(bench, file)
