"""Random queries over random tables, with duckdb as the reference. QUORVANE_SEEDS=100:200 looks further."""

import contextlib
import datetime
import os
import random
import shutil

import duckdb
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection
from random_queries import COLUMNS, SCHEMA, Queries, Relation, random_rows, rows_of, sql

SEEDS = range(*map(int, os.environ.get("QUORVANE_SEEDS", "0:8").split(":")))
STORED_TYPES = {"int64": "Int64", "double": "Float64", "string": "String", "bool": "Bool", "date32[day]": "Date"}
STORED_TYPES["timestamp[us]"] = "Timestamp"


def plain(cell):
    return str(cell) if isinstance(cell, datetime.date) else cell


def fill(table, rng, count):
    """Spreads rows over row groups and side files, changes and deletes some, and returns what is left."""
    rows = {}
    while len(rows) < count:
        first = len(rows)
        new = random_rows(rng, range(first, min(count, first + rng.choice([1, count // 4 + 1, count // 2 + 1]))))
        rows |= zip(table.insert(pa.Table.from_pylist(new, SCHEMA)), new)
        if rng.random() < 0.5:
            table.compact()
    if rows and rng.random() < 0.7:
        for name in rng.sample(list(COLUMNS), 4):
            ids = sorted(rng.sample(list(rows), min(count // 5, 50)))
            values = [row[name] for row in random_rows(rng, ids)]
            table.set_column(ids, name, pa.array(values, SCHEMA.field(name).type))
            rows |= {id: rows[id] | {name: value} for id, value in zip(ids, values)}
        deleted = rng.sample(list(rows), count // 6)
        table.delete(deleted)
        rows = {id: rows[id] for id in rows.keys() - deleted}
    return list(rows.values())


def make_tables(directory, rng, sizes):
    """Returns a connection, a session of the probe and a duckdb, each with its own copy of the same tables."""
    database, reference = p.Database(directory / "probe"), duckdb.connect(config={"threads": 1})
    types = {field.name: STORED_TYPES[str(field.type)] for field in SCHEMA}
    rows = {name: fill(database.create(name, types), rng, count) for name, count in sizes.items()}
    connection = Connection(shutil.copytree(directory / "probe", directory / "shipped"))
    for name, count in sizes.items():
        connection.db.use_table(name)
        for row in random_rows(rng, range(count, count + rng.choice([0, 2]))) if count else []:
            cells = {column: plain(cell) for column, cell in row.items()}
            database.table(name).insert_into_memtable(cells) or database.table(name).insert([cells])
            connection.db.store_one_memtable(cells) or connection.db.store(cells)
            rows[name].append(row)
        reference.from_arrow(pa.Table.from_pylist(rows[name], SCHEMA)).create(name)
    return connection, database.session(), reference


@contextlib.contextmanager
def one_worker_and_tiny_sizes():
    p.limit_workers(1)
    p.use_tiny_work_sizes(True)
    try:
        yield
    finally:
        p.limit_workers(0)
        p.use_tiny_work_sizes(False)


def check(query, connection, session, reference):
    text = query.text.ours
    try:
        ours = connection.sql(text)
        ours.validate(full=True)
        assert [(field.name, str(field.type)) for field in ours.schema] == session.describe(text)
        with contextlib.suppress(duckdb.NotImplementedException):  # It can't flatten every correlated subquery.
            theirs = reference.sql(query.text.theirs).to_arrow_table()
            assert rows_of(ours, query.ordered) == rows_of(theirs, query.ordered)
        in_order = query.ordered or text.count(" JOIN ") < 2  # Tiny sizes make several joins run in another order.
        with one_worker_and_tiny_sizes():
            assert rows_of(session.sql(text, fast_paths=False), in_order) == rows_of(ours, in_order)
    except Exception as error:
        raise AssertionError(f"ours:   {text}\ntheirs: {query.text.theirs}") from error


@pytest.mark.parametrize("seed", [pytest.param(SEEDS[0], marks=pytest.mark.sanitize), *SEEDS[1:]])
def test_duckdb_agrees_on_the_whole_grammar(tmp_path, seed):
    engines = make_tables(tmp_path, random.Random(seed), {"a": 48, "b": 22, "c": 7, "nothing": 0})
    queries = Queries(seed, [*"aaaaaabbbbcc", "nothing"])
    for _ in range(120):
        check(queries.query(), *engines)


# Each takes a way that only many rows take. Their results are small, or summed up by the query around them.
LARGE_QUERIES = [
    "SELECT MIN(id), MAX(big), MAX(x), MIN(odd), MIN(born), MAX(flag), MAX(note), COUNT(k), SUM(x) FROM large",
    "SELECT city, k, COUNT(*), MIN(x), COUNT(DISTINCT id), COUNT(DISTINCT note) FROM large GROUP BY city, k",
    "SELECT note, big, COUNT(*), MAX(id) FROM large GROUP BY note, big",
    "SELECT COUNT(*), SUM(s), MAX(c) FROM (SELECT MAX(id) s, COUNT(*) c FROM large GROUP BY MOD(id, 50021), flag) g",
    "SELECT COUNT(*), MAX(t) FROM (SELECT DISTINCT CONCAT(note, MOD(id, 9001)) AS t FROM large) d",
    "SELECT COUNT(*), SUM(id) FROM (SELECT id FROM large WHERE k > 0 UNION SELECT id + 1 FROM large WHERE n < 9) u",
    "SELECT COUNT(*), SUM(id) FROM (SELECT id, city FROM large EXCEPT SELECT id + 1, city FROM large) e",
    "SELECT a.city, COUNT(*), SUM(b.id) FROM large a JOIN large b ON a.id = b.id + 1 AND a.k = b.k GROUP BY a.city",
    "SELECT COUNT(*), COUNT(a.id), SUM(b.id) FROM large a FULL JOIN large b ON a.id * 3 = b.id * 2 AND a.n < b.n",
    "SELECT b.note, COUNT(*), SUM(a.id) FROM small b JOIN large a ON a.k = b.k GROUP BY b.note",
    "SELECT b.id, COUNT(*) FROM large a LEFT JOIN (SELECT DISTINCT n, n * 2 id FROM large WHERE n > 0) b ON a.n = b.n"
    " GROUP BY b.id",
    "SELECT COUNT(*), MAX(c) FROM (SELECT COUNT(*) c FROM small a, large b WHERE a.id < 11 GROUP BY b.id) g",
    "SELECT COUNT(*), SUM(c.id) FROM large a LEFT JOIN (SELECT id, 1 one FROM small WHERE id < 12) b"
    " ON SIGN(a.id) = b.one JOIN small c ON c.id = b.id",
    "SELECT COUNT(*), SUM(b.id) FROM small a JOIN large b ON a.n < b.n AND a.x > b.x",
]


def test_duckdb_agrees_on_a_table_of_several_segments(tmp_path):
    engines = make_tables(tmp_path, random.Random(1), {"large": 140_000, "small": 30})
    for text in LARGE_QUERIES:
        check(Relation(sql(text), []), *engines)
    assert engines[0].sql("SELECT MAX(odd) AS top FROM large").to_pylist() == [{"top": float("inf")}]
