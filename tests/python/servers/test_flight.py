"""The calls of the Arrow Flight server."""

import pyarrow as pa
import pytest
from connections import COUNT
from pyarrow import flight

command = flight.FlightDescriptor.for_command


def get(client, text):
    return client.do_get(flight.Ticket(text)).read_all()


def act(client, text, type="sql"):
    return [result.body.to_pybytes() for result in client.do_action(flight.Action(type, text))]


def test_the_ticket_is_the_command(flight_client):
    descriptor = command(b" SELECT city FROM t WHERE n > 1\n")
    info = flight_client.get_flight_info(descriptor)
    (endpoint,) = info.endpoints
    assert (endpoint.ticket.ticket, endpoint.locations) == (descriptor.command, [])
    assert (info.descriptor, info.total_records, info.total_bytes, info.ordered) == (descriptor, -1, -1, False)
    rows = flight_client.do_get(endpoint.ticket).read_all()
    assert rows.to_pydict() == {"city": ["Rome", "Oslo"]}
    assert rows.schema == info.schema == flight_client.get_schema(descriptor).schema


@pytest.mark.parametrize("text", [b"SELECT city FROM t WHERE n > 9", b"SELECT city FROM t WHERE n > 9 ORDER BY n"])
def test_a_result_without_rows_has_its_schema(flight_client, text):
    assert get(flight_client, text) == pa.table({"city": pa.array([], pa.string())})


@pytest.mark.parametrize(
    "text",
    [
        b"DELETE FROM t",
        b"DELETE FROM t; SELECT n FROM t",
        b"EXPLAIN ANALYZE DELETE FROM t",
        b"ANALYZE t",
        b"CREATE FTS INDEX ON t",
        b"DESCRIBE t",
        b"PRAGMA version",
        b'WITH "a/b" AS (SELECT n FROM t) SELECT n FROM "a/b"',
    ],
)
def test_a_schema_is_that_of_the_result_but_asking_for_it_changes_nothing(flight_client, shop, text):
    schema = flight_client.get_flight_info(command(text)).schema
    assert shop.sql("SELECT * FROM t").num_rows == 3
    assert shop.sql("PRAGMA stats(t)") == 0
    assert get(flight_client, text).schema == schema


def test_a_schema_follows_its_table(flight_client, shop):
    assert flight_client.get_schema(command(b"SELECT * FROM t")).schema.names == ["_id", "city", "n"]
    shop.sql("ALTER TABLE t DROP COLUMN city")
    assert flight_client.get_schema(command(b"SELECT * FROM t")).schema.names == ["_id", "n"]


def test_writes(flight_client):
    assert act(flight_client, b"INSERT INTO t VALUES ('a', 4)", type="any") == [b'{"affected_rows":1}']
    assert act(flight_client, b"SELECT * FROM t") == [b'{"affected_rows":4}']
    assert get(flight_client, b"DELETE FROM t WHERE n < 3") == pa.table([[2]], schema=COUNT)


def test_nothing_outlives_a_call(flight_client, shop):
    for call in [act, get]:
        with pytest.raises(flight.FlightInternalError, match="left a transaction open"):
            call(flight_client, b"BEGIN; DELETE FROM t")
    assert get(flight_client, b"BEGIN; SELECT * FROM t").num_rows == 3
    for _ in range(20):  # Enough to meet a thread again.
        text = b"CREATE TEMP TABLE mine AS SELECT n FROM t WHERE n = $v; SET VARIABLE v = 1; SELECT * FROM mine"
        assert act(flight_client, text) == [b'{"affected_rows":0}']


def test_the_calls_without_sql(flight_client):
    class Anybody(flight.ClientAuthHandler):
        def authenticate(self, outgoing, incoming):
            pass

        def get_token(self):
            return b""

    flight_client.authenticate(Anybody())
    assert list(flight_client.list_flights()) == []
    assert flight_client.list_actions() == [("sql", "Execute DML/DDL. Body = UTF-8 SQL. Returns {affected_rows:N}.")]
    with pytest.raises(pa.ArrowNotImplementedError, match="do_put not yet implemented"):
        flight_client.do_put(command(b"t"), COUNT)[0].close()
    with pytest.raises(pa.ArrowNotImplementedError, match="do_exchange not implemented"):
        flight_client.do_exchange(command(b"t"))[1].read_all()


def get_info(client, text):
    return client.get_flight_info(command(text))


def get_schema(client, text):
    return client.get_schema(command(text))


@pytest.mark.sanitize
@pytest.mark.parametrize(
    ("call", "text", "error", "message"),
    [
        (get_info, b"\xff", pa.ArrowInvalid, "FlightDescriptor.cmd must be valid UTF-8 SQL"),
        (get_info, b" \n", pa.ArrowInvalid, "Empty SQL"),
        (get_info, b"SELECT * FROM u", flight.FlightInternalError, "^[^\"]*Table 'u' does not exist"),
        (get_schema, b"\xff", pa.ArrowInvalid, "cmd must be valid UTF-8 SQL"),
        (get_schema, b" ", OSError, "No statement to execute. Detail: Internal"),
        (act, b"\xff", pa.ArrowInvalid, "Action body must be valid UTF-8 SQL"),
        (act, b"", flight.FlightInternalError, "No statement to execute"),
        (get, b"\xff", pa.ArrowInvalid, "Ticket must be valid UTF-8 SQL"),
        (get, b" ", pa.ArrowInvalid, "Empty SQL in ticket"),
        (get, b"SELECT * FROM u", flight.FlightInternalError, "Internal error: \"Table 'u' does not exist\""),
        (get, b"SELECT n / (n - 2) FROM t", flight.FlightInternalError, 'Internal error: ".*zero'),
    ],
)
def test_errors(flight_client, call, text, error, message):
    with pytest.raises(error, match=message):
        call(flight_client, text)
