"""A query gives the same rows through `execute`, PostgreSQL's two formats and Flight, and a large one streams."""

import itertools
import random
import time

import pg_wire
import psycopg
import pyarrow as pa
import pytest
from connections import Connection
from pyarrow import flight
from random_queries import SCHEMA, Queries, random_rows

SQL_TYPES = {"int64": "INT", "double": "DOUBLE", "string": "TEXT", "bool": "BOOL", "date32[day]": "DATE"}
SQL_TYPES["timestamp[us]"] = "TIMESTAMP"
OIDS = {"int64": 20, "double": 701, "string": 1043, "bool": 16, "date32[day]": 1082, "timestamp[us]": 1114}


def rows_of(table):
    return list(zip(*(column.to_pylist() for column in table.columns)))


def test_random_queries(shop, pg, flight_client):
    rng = random.Random(1)
    for name, count in {"a": 48, "b": 22, "nothing": 0}.items():
        pg.execute(f"CREATE TABLE {name} ({', '.join(f'{f.name} {SQL_TYPES[str(f.type)]}' for f in SCHEMA)})")
        insert = f"INSERT INTO {name} VALUES ({', '.join(['%s'] * len(SCHEMA))})"
        pg.cursor().executemany(insert, [list(row.values()) for row in random_rows(rng, range(count))])

    queries = Queries(1, [*"aaaabbb", "nothing"])
    for _ in range(250):
        text = queries.query().text.ours
        expected = shop.sql(text)
        table = flight_client.do_get(flight.Ticket(text)).read_all()
        assert table.schema == expected.schema, text
        assert flight_client.get_schema(flight.FlightDescriptor.for_command(text)).schema == expected.schema, text
        assert repr(rows_of(table)) == repr(rows_of(expected)), text
        for binary in [False, True]:
            cursor = pg.execute(text, binary=binary)
            described = [(column.name, column.type_code) for column in cursor.description]
            assert described == [(field.name, OIDS[str(field.type)]) for field in expected.schema], text
            assert repr(cursor.fetchall()) == repr(rows_of(expected)), text


@pytest.mark.parametrize("prologue", ["SELECT 1", "BEGIN; DELETE FROM k WHERE n = 7; UPDATE k SET id = 2 WHERE n = 0"])
def test_lookups_equal_parsed_statements(pg, prologue):
    """A condition in parentheses has no signature."""
    pg.execute(
        "CREATE TABLE k (id BIGINT PRIMARY KEY, s TEXT UNIQUE, d DATE UNIQUE, n INT);"
        "INSERT INTO k VALUES (7, '007', '1970-01-02', 1), (1, 'a', NULL, 1), (-1, '7', NULL, 7), (0, '', NULL, 0);"
        "CREATE VIEW by_k AS SELECT * FROM k"
    )
    pg.execute(prologue)

    def outcome(text, parameters):
        try:
            cursor = pg.execute(text, parameters)
        except psycopg.Error as error:
            return str(error)
        return [(column.name, column.type_code) for column in cursor.description], cursor.fetchall()

    heads = ["SELECT * FROM k", "SELECT s, _id FROM k", "SELECT nope FROM k", "SELECT id FROM by_k"]
    literals = [(text, None) for text in ["7", "-1", "2", "1.0", "'7'", "'a'", "''", "NULL"]]
    values = [1, -1, -(2**63), 1.0, float("nan"), "007", "a", "1970-01-02", True, None]
    constants = [*literals, *(("%s", [value]) for value in values), ("-%s", [1])]
    for head, column, (constant, parameters) in itertools.product(heads, ["id", "s", "d", "n", "_id"], constants):
        text, parsed = f"{head} WHERE {column} = {constant}", f"{head} WHERE ({column} = {constant})"
        assert outcome(text, parameters) == outcome(parsed, parameters), (text, parameters)
    assert outcome("SELECT s FROM k WHERE id = %s", [7])[1] == [("007",)]


@pytest.fixture(scope="module")
def large(directory):
    """Makes `big.t`, whose rows are small on disk and 250 MB when they are read."""
    connection = Connection(directory / "big")
    connection.db.create_table("seed", {"k": "int64"})
    connection.db.store_columnar({"k": list(range(1000))})
    padding = "REPEAT(CAST(MOD(b.k, 3) AS TEXT), 64)"
    connection.sql(
        f"CREATE TABLE t AS SELECT a.k * 1000 + b.k + c.k * 1000000 AS k, {padding} AS padding"
        " FROM seed a, seed b, (SELECT k FROM seed WHERE k < 3) c"
    )
    return connection


def test_a_large_result_arrives_in_order_in_small_batches(large, pg, flight_client):
    for text in ["SELECT k, padding FROM big.t WHERE k < 300000", "SELECT k FROM big.t ORDER BY k DESC LIMIT 65537"]:
        expected = large.sql(text.replace("big.", ""))
        batches = list(flight_client.do_get(flight.Ticket(text)).to_reader())
        assert pa.Table.from_batches(batches) == pa.table(expected)
        assert all(batch.nbytes < 2.2e6 and batch.num_rows <= 65536 for batch in batches)
        assert [row[0] for row in pg.execute(text)] == expected["k"].to_pylist()


def growth_while_client_sleeps(server, read_first_rows):
    before = server.megabytes()
    client = read_first_rows()  # noqa: F841 (it must stay open)
    time.sleep(1)
    return server.megabytes() - before


def test_a_client_that_stops_reading_holds_little_memory(large, wire, pg_server, flight_client, flight_server):
    def through_pg():
        wire.socket.sendall(pg_wire.query("SELECT * FROM big.t"))
        assert [wire.read()[0], wire.read()[0]] == ["T", "D"]

    def through_flight():
        reader = flight_client.do_get(flight.Ticket("SELECT * FROM big.t"))
        reader.read_chunk()
        return reader

    assert growth_while_client_sleeps(pg_server, through_pg) < 64
    assert growth_while_client_sleeps(flight_server, through_flight) < 64
