"""The messages with which the PostgreSQL server answers, also those of clients that break the rules."""

import contextlib
import random
import socket
import struct

import pg_wire as w
import pytest
from pg_wire import DESCRIBE_PORTAL, DESCRIBE_STATEMENT, EXECUTE_ONE_ROW, FLUSH, SYNC, bind, parse, query

INT8, VARCHAR, UNKNOWN = 20, 1043, 705


def tags(answers):
    return [answer[1] for answer in answers if answer[0] in "CE"]


def test_the_start_up_declines_encryption_and_reports_the_settings(pg_server):
    client = w.Client(pg_server.port, first=None)
    client.socket.sendall(struct.pack("!II", 8, 80877103))
    assert client.stream.read(1) == b"N"
    statuses = {
        "server_version": "15.0.0", "server_encoding": "UTF8", "client_encoding": "UTF8", "DateStyle": "ISO YMD",
        "integer_datetimes": "on", "standard_conforming_strings": "on",
    }  # fmt: skip
    assert client.send(w.startup()) == ["R", *(("S", status) for status in statuses.items()), "K"]
    assert w.Client(pg_server.port, w.startup(version=3 << 16 | 2)).greeting[:2] == ["v", "R"]


def test_tags_go_by_the_first_word(wire):
    for text, tag in [
        ("-- note\n insert INTO t VALUES ('a', 4), ('b', 5)", "INSERT 0 2"),
        ("UPDATE t SET n = 0 WHERE n > 9", "UPDATE 0"),
        ("DELETE FROM t WHERE n > 3", "DELETE 2"),
        ("CREATE INDEX i ON t (n)", "CREATE INDEX"),
        ("CREATE VIEW v AS SELECT n FROM t", "CREATE TABLE"),
        ("DROP VIEW v", "DROP TABLE"),
        ("ALTER TABLE t ADD COLUMN x INT", "ALTER TABLE"),
        ("WITH c AS (SELECT n FROM t) SELECT * FROM c", "SELECT 3"),
        ("TRUNCATE TABLE t", "TRUNCATE TABLE"),
        ("SET application_name = 'x'", "SELECT 0"),
        ("SAVEPOINT s", "SAVEPOINT"),
        ("RELEASE nothing", "RELEASE"),
        ("ROLLBACK", "ROLLBACK"),
        ("END", "SELECT 0"),
        ("DEALLOCATE ALL", "DEALLOCATE"),
    ]:
        assert tags(wire.send(query(text))) == [tag], text
    assert wire.send(query(" ; ;\u00a0-- nothing")) == ["I"]


def test_words_in_strings_and_comments_do_not_count(wire):
    two_statements = "SELECT 1 -- old; DROP TABLE t\n; /* ; */ SELECT 'a;''b' AS \"c;\""
    assert tags(wire.send(query(two_statements))) == ["SELECT 1"] * 2
    assert tags(wire.send(query("INSERT INTO t VALUES ('select version() from pg_class', 4)"))) == ["INSERT 0 1"]
    assert ("D", [b"4"]) in wire.send(query("SELECT n FROM t WHERE city = 'select version() from pg_class'"))
    assert "Unterminated" in tags(wire.send(query("SELECT 1 /* ; DROP TABLE t")))[0]


def test_the_error_of_one_statement_is_the_only_answer_of_its_string(wire, shop):
    many_rows = "SELECT REPEAT(city, 30000) FROM t"
    answers = wire.send(query(f"INSERT INTO t VALUES ('a', 4); {many_rows}; SELECT * FROM missing; DELETE FROM t"))
    assert answers == [("E", "42000 Table 'missing' does not exist")]
    assert shop.sql("SELECT * FROM t").num_rows == 4


def test_use_works_in_simple_queries_only(wire, shop):
    assert tags(wire.send(query('USE "Sales/Db"; CREATE TABLE u (k INT); INSERT INTO u VALUES (7)')))[0] == "USE"
    assert shop.sql("SELECT k FROM Sales_Db.u").to_pydict() == {"k": [7]}
    assert tags(wire.send(parse("USE default"), bind(), EXECUTE_ONE_ROW, SYNC))[0].startswith("42000 Query parse error")
    assert tags(wire.send(query("SELECT k FROM u; \\c DEFAULT; SELECT n FROM t"))) == ["SELECT 1", "USE", "SELECT 3"]
    wire.send(query("CREATE TABLE quorvane (k INT); INSERT INTO quorvane VALUES (8)"))
    assert ("D", [b"8"]) in wire.send(query("SELECT k FROM default"))


def test_variables_and_temporary_tables_belong_to_their_connection(wire, pg_server):
    wire.send(query("SET VARIABLE v = 2; CREATE TEMP TABLE mine (k INT)"))
    asking = query("SELECT city FROM t WHERE n = $v")
    assert ("D", [b"Rome"]) in wire.send(asking)
    other = w.Client(pg_server.port)
    assert tags(other.send(asking)) == ["SELECT 0"]
    assert tags(other.send(query("SELECT * FROM mine"))) == ["42000 Table 'mine' does not exist"]


def test_each_column_has_the_format_that_bind_asks_for(wire):
    text = "SELECT n, n AS m, city FROM t WHERE n < $1"
    assert wire.send(parse(text), bind([b"3"], result_formats=[1, 0, 1]), DESCRIBE_PORTAL, EXECUTE_ONE_ROW, SYNC) == [
        "1", "2", ("T", [("n", INT8, 1), ("m", INT8, 0), ("city", VARCHAR, 1)]),
        ("D", [struct.pack("!q", 1), b"1", b"Oslo"]), ("D", [struct.pack("!q", 2), b"2", b"Rome"]), ("C", "SELECT 2"),
    ]  # fmt: skip


def test_text_forms(wire):
    wire.send(query("CREATE TABLE u (b BOOL, x DOUBLE, d DATE, s TIMESTAMP, y BYTEA, v FLOAT32_VECTOR, e TEXT)"))
    insert = parse("INSERT INTO u VALUES (true, 1e20, '2024-03-05', '2024-03-05 10:20:30.5', $1, [1, 2.5], NULL)", [17])
    wire.send(insert, bind([b"\\001\\\\a"]), EXECUTE_ONE_ROW, SYNC)
    description, row, _ = wire.send(query("SELECT * EXCLUDE (_id) FROM u"))
    assert [type for _, type, _ in description[1]] == [16, 701, 1082, 1114, 17, VARCHAR, VARCHAR]
    assert row[1] == [b"t", b"1" + b"0" * 20, b"2024-03-05", b"2024-03-05 10:20:30.5", b"\\x015c61", b"[1,2.5]", None]


def test_describe_changes_nothing_and_reports_no_error(wire, shop):
    for text, types, expected in [
        ("SELECT n FROM t WHERE city LIKE $3 AND n = $1 LIMIT $2", [23, 0], [[23, UNKNOWN, UNKNOWN], ["n"]]),
        ("INSERT INTO t VALUES ('$2', $1)", [], [[UNKNOWN]]),
        ("WITH c AS (SELECT city, n FROM t) INSERT INTO t SELECT * FROM c", [], [[], ["result"]]),
        ("SHOW TABLES", [], [[], ["table_name"]]),
        ("SELECT * FROM missing", [], [[]]),
        ("", [], [[]]),
    ]:
        _, (_, parameters), rows = wire.send(parse(text, types), DESCRIBE_STATEMENT, SYNC)
        assert [parameters, *([] if rows == "n" else [[name for name, _, _ in rows[1]]])] == expected, text
    assert shop.sql("SELECT * FROM t").num_rows == 3


def test_searches_are_described_before_their_parameters_are_bound(wire, shop):
    shop.sql("CREATE TABLE e (v FLOAT16_VECTOR); INSERT INTO e VALUES ([1, 0]); CREATE FTS INDEX ON t")
    for text, expected in [
        ("SELECT city, FTS_SCORE() AS s FROM t WHERE MATCH($1)", ["city", "s"]),
        ("SELECT FTS_SCORE($1) AS s FROM t WHERE FUZZY_MATCH($2)", ["s"]),
        ("SELECT L2_DISTANCE(v, [$1, -$2]) AS d FROM e", ["d"]),
        ("SELECT explode_rename(topk_distance(v, [$1, $2], $3, $4), 'id', 'd') FROM e", ["id", "d"]),
    ]:
        rows = wire.send(parse(text), DESCRIBE_STATEMENT, SYNC)[2]
        assert rows != "n" and [name for name, _, _ in rows[1]] == expected, text


def test_a_description_never_goes_stale(wire, shop):
    def described(text, *values):
        return [column[:2] for column in wire.send(parse(text), bind(values), DESCRIBE_PORTAL, SYNC)[2][1]]

    star = "SELECT * EXCLUDE (_id, city) FROM t"
    assert described(star) == [("n", INT8)]
    shop.sql("ALTER TABLE t RENAME COLUMN n TO m")  # By another process.
    assert described(star) == [("m", INT8)]
    wire.send(query("CREATE TEMP TABLE t (city TEXT, hides TEXT)"))
    assert described(star) == [("hides", VARCHAR)]
    for view in ["1 AS a", "2 AS b"]:
        shop.sql(f"CREATE VIEW v AS SELECT {view}")
        assert described("SELECT * EXCLUDE (_id) FROM v") == [(view[-1], INT8)]
    for value, type in [("1", INT8), ("'x'", VARCHAR)]:
        wire.send(query(f"SET VARIABLE v = {value}"))
        assert described("SELECT ($v) AS v FROM t") == [("v", type)]
    for name in ["city", "hides"]:
        assert described("SELECT COLUMNS($1) FROM t", name.encode()) == [(name, VARCHAR)]


def test_after_an_error_everything_up_to_sync_is_skipped(wire, shop):
    delete = parse("DELETE FROM t") + bind() + EXECUTE_ONE_ROW
    answers = wire.send(parse("SELECT * FROM missing"), bind(), DESCRIBE_PORTAL, EXECUTE_ONE_ROW, delete, SYNC)
    assert answers == ["1", "2", "n", ("E", "42000 Table 'missing' does not exist")]
    assert shop.sql("SELECT * FROM t").num_rows == 3

    wire.socket.sendall(parse("INSERT INTO t VALUES ('a', 4)", name="add") + FLUSH)
    assert wire.read() == "1"
    once, twice = tags(wire.send(bind(name="add"), EXECUTE_ONE_ROW, EXECUTE_ONE_ROW, SYNC))
    assert (once, twice) == ("INSERT 0 1", '42000 Portal "" does not exist')
    wire.send(query("DEALLOCATE add"))
    assert wire.send(bind(name="add"), SYNC) == [("E", '42000 Prepared statement "add" does not exist')]


def test_a_portal_answers_with_its_last_statement_unless_it_is_closed(wire):
    prepared = parse("SELECT * FROM t; DELETE FROM t WHERE n = $1; SELECT COUNT(*) FROM t")
    closed = wire.send(prepared, bind([b"1"]), w.message("C", b"P\0"), EXECUTE_ONE_ROW, SYNC)
    assert closed == ["1", "2", "3", ("E", '42000 Portal "" does not exist')]
    assert wire.send(bind([b"2"]), EXECUTE_ONE_ROW, SYNC) == ["2", ("D", [b"2"]), ("C", "SELECT 1")]


def test_an_error_that_quotes_the_client_is_valid_utf8(wire):
    assert wire.send(w.message("D", b"Sa\xff\0"), SYNC) == [("E", '42000 Prepared statement "a?" does not exist')]


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "bytes_sent",
    [
        b"GET / HTTP/1.1\r\n\r\n",
        struct.pack("!IIII", 16, 80877102, 1, 2),  # A CancelRequest.
        struct.pack("!I", 10_001),
        w.startup(version=2 << 16),
        w.startup() + b"Q" + struct.pack("!I", 2**30 + 1),
        w.startup() + b"Q" + struct.pack("!I", 3),
        w.startup() + w.message("Q", b"SELECT 1"),
        w.startup() + w.message("B", b"\0\0\0\0\0\1\x7f\xff\xff\xff"),
        w.startup() + w.message("?"),
    ],
)
def test_a_malformed_message_ends_its_connection_without_an_answer(pg_server, bytes_sent):
    client = w.Client(pg_server.port, first=None)
    client.socket.sendall(bytes_sent)
    if bytes_sent.startswith(w.startup()):
        client.send()
    assert client.stream.read() == b""


def test_a_claimed_length_takes_no_memory(pg_server):
    liar = w.Client(pg_server.port)
    before = pg_server.megabytes("VmHWM")
    liar.socket.sendall(b"Q" + struct.pack("!I", 2**30) + b"x" * 100_000)
    liar.socket.shutdown(socket.SHUT_WR)
    assert liar.stream.read() == b""
    assert pg_server.megabytes("VmHWM") < before + 100


@pytest.mark.sanitize
@pytest.mark.threads
def test_garbled_conversations_disturb_nobody_else(wire, pg_server):
    conversation = b"".join([
        w.startup(),
        query("BEGIN; CREATE TEMP TABLE mine (a TEXT, d DATE, y BYTEA); SAVEPOINT s; SHOW search_path"),
        parse("INSERT INTO mine VALUES ($1, $2, $3)", [0, 1082, 17], name="add"),
        bind([b"007", b"\0\0\1\0", b"\\x01ab"], [0, 1, 0], name="add"), EXECUTE_ONE_ROW,
        parse("SELECT a, d, y FROM mine WHERE a LIKE $1 LIMIT $2"), DESCRIBE_STATEMENT,
        bind([b"0%", b"5"], result_formats=[1]), DESCRIBE_PORTAL, EXECUTE_ONE_ROW, w.message("C", b"Sadd\0"), SYNC,
        query("SELECT c.relname, version() FROM pg_catalog.pg_class AS c WHERE relname !~ 'x'; ROLLBACK TO s"),
    ])  # fmt: skip
    rng = random.Random(1)
    for _ in range(400):
        garbled = bytearray(conversation[: rng.choice([None, rng.randrange(1, len(conversation))])])
        for _ in range(rng.choice([0, 1, 1, 4])):
            garbled[rng.randrange(len(garbled))] = rng.choice([0, 1, 0xFF, *b"'$(;", rng.randrange(256)])
        with contextlib.closing(w.Client(pg_server.port, first=None)) as client, contextlib.suppress(OSError):
            client.socket.sendall(garbled)
            client.socket.shutdown(socket.SHUT_WR)
            client.stream.read()
        assert ("D", [b"6"]) in wire.send(query("SELECT SUM(n) FROM t"))
