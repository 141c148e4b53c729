"""Bound values are data: they are never read as SQL, and never altered."""

import datetime
import decimal
import struct

import psycopg
import pytest
from pg_wire import EXECUTE_ONE_ROW, SYNC, bind, parse

DAY, MOMENT = datetime.date(1999, 12, 31), datetime.datetime(2024, 3, 5, 10, 20, 30, 500000)
TEXTS = ["", "O'Brien", '"', "\\", "\\'; --", "$1", "'; DROP TABLE t; --", "007", "+1", "1e3", "nan", "TRUE", "Ürümqi"]
VALUES = {
    "TEXT": [*TEXTS, "9" * 30],
    "BIGINT": [0, -1, 40_000, 2**63 - 1, -(2**63)],
    "DOUBLE": [0.1, -2.0, 1.7976931348623157e308, 5e-324, float("inf")],
    "BOOL": [True, False],
    "BYTEA": [b"", b"\0\x01\xab'\\"],
    "DATE": [DAY, datetime.date(1, 1, 1)],
    "TIMESTAMP": [MOMENT],
}


@pytest.mark.parametrize("placeholder", ["%t", "%b"])
@pytest.mark.parametrize("type", VALUES)
def test_a_value_of_the_columns_type_comes_back_equal(pg, type, placeholder):
    pg.execute(f"CREATE TABLE u (k INT, v {type})")
    for k, value in enumerate([*VALUES[type], None]):
        pg.execute(f"INSERT INTO u VALUES (%s, {placeholder}), (%s, NULL)", [k, value, k])
        pg.execute(f"UPDATE u SET v = {placeholder} WHERE k = %s AND v IS NULL", [value, k])
        for binary in [False, True]:
            assert pg.execute("SELECT v FROM u WHERE k = %s", [k], binary=binary).fetchall() == [(value,)] * 2
        for test in [f"v = {placeholder}", f"v IN ({placeholder})"] if value is not None else []:
            assert pg.execute(f"SELECT k FROM u WHERE {test}", [value]).fetchall() == [(k,)] * 2, value


@pytest.mark.sanitize
def test_any_other_value_is_stored_once_or_refused(pg):
    pg.execute(f"CREATE TABLE u ({', '.join(f'c_{type} {type}' for type in VALUES)})")
    stored = 0
    for type in VALUES:
        for value in [*(value for values in VALUES.values() for value in values), 2**63, datetime.time(1), [1]]:
            try:
                stored += pg.execute(f"INSERT INTO u (c_{type}) VALUES (%s)", [value]).rowcount
            except psycopg.Error as error:
                assert error.sqlstate in ("42000", "22021") and "parse error" not in str(error)
    assert pg.execute("SELECT COUNT(*) FROM u").fetchone() == (stored,)
    assert pg.execute("SELECT COUNT(*) FROM t").fetchone() == (3,)


@pytest.mark.parametrize(
    ("text", "values", "row"),
    [
        ("SELECT %s + 1, %s", ["007", "true"], (8, True)),
        ("SELECT n FROM t WHERE n = %s LIMIT %s", ["02", "1"], (2,)),
        ("SELECT '$1', %s", ["x"], ("$1", "x")),
        ("SELECT LENGTH(%s), CONCAT(%s, 'x'), CAST(%s AS TEXT)", ["007", "1.50", "TRUE"], (3, "1.50x", "TRUE")),
        ("SELECT COUNT(*) FROM t WHERE city LIKE %s OR city BETWEEN %s AND %s", ["007", "01", "P"], (2,)),
        ("SELECT COUNT(*) FROM t WHERE %s < city", ["01"], (3,)),
        ("SELECT CAST(%t AS TEXT)", [decimal.Decimal("1.10")], ("1.10",)),
        ("SELECT %b", [datetime.datetime.fromisoformat(f"{MOMENT}+02:00")], (MOMENT.replace(hour=8),)),
    ],
)
def test_a_text_that_reads_as_a_number_is_text_only_where_its_place_takes_text(pg, text, values, row):
    assert pg.execute(text, values).fetchall() == [row]


@pytest.mark.parametrize(
    "source",
    [
        "VALUES (%(v)s, %(v)s)",
        "SELECT %(v)s, %(v)s",
        "SELECT %(v)s, %(v)s FROM t UNION SELECT 7, %(v)s",
        "WITH one AS (SELECT 1 AS x) SELECT %(v)s, %(v)s FROM one",
    ],
)
def test_an_inserted_text_keeps_its_spelling_in_a_text_column(pg, source):
    pg.execute(f"INSERT INTO t (n, city) {source}", {"v": "007"})
    assert pg.execute("SELECT city FROM t WHERE n = 7").fetchall() == [("007",)]


def test_a_partition_is_named_by_the_text_that_was_sent(pg):
    pg.execute("CREATE TABLE u (n INT, code TEXT, v INT); INSERT INTO u VALUES (7, '7', 1), (7, '007', 2)")
    pg.execute("INSERT OVERWRITE u PARTITION (n = %(v)s, code = %(v)s) SELECT 3 AS v", {"v": "007"})
    assert pg.execute("SELECT n, code, v FROM u").fetchall() == [(7, "7", 1), (7, "007", 3)]


@pytest.mark.sanitize
@pytest.mark.parametrize(
    ("type", "format", "sent", "answer"),
    [
        (16, 0, b"yes", [b"t"]),
        (16, 0, b"OFF", [b"f"]),
        (16, 0, b"maybe", '22021 Cannot read parameter $1 as type bool: "maybe"'),
        (23, 0, b"1; DELETE FROM t", '22021 Cannot read parameter $1 as type int4: "1; DELETE FROM t"'),
        (1700, 0, b"", '22021 Cannot read parameter $1 as type numeric: ""'),
        (17, 0, b"\\x1", '22021 Cannot read parameter $1 as type bytea: "\\\\x1"'),
        (0, 0, b"a\xff\xfe", "22021 Invalid UTF-8 in parameter $1: invalid sequence at byte 1"),
        (700, 1, struct.pack("!f", 0.1), [b"0.1"]),
        (25, 1, b"007", [b"007"]),
        (20, 1, b"\0\0\1\0", "22021 Cannot decode binary parameter of type int8"),
        (0, 1, b"\xff", "22021 Cannot decode binary parameter of type unknown"),
        (1700, 1, b"\0" * 8, "22021 Cannot decode binary parameter of type numeric"),
        (1082, 1, b"\x7f\xff\xff\xff", "22021 Cannot decode binary parameter of type date"),
    ],
)
def test_a_declared_type_decides_how_a_value_is_read(wire, type, format, sent, answer):
    assert wire.send(parse("SELECT $1", [type]), bind([sent], [format]), EXECUTE_ONE_ROW, SYNC)[2][1] == answer
