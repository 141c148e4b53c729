"""Every value into every column, by every route: the same stored value, or the same refusal."""

import datetime as dt
import struct

import pytest
import vrel_probe as p

pytestmark = pytest.mark.sanitize

DAY = dt.date(2024, 3, 5)
MOMENT = dt.datetime(2024, 3, 5, 10, 20, 30, 123456)
VECTOR = struct.pack("<2f", 1, 2.5)


class Refused(str):
    pass


def no_integer(given):
    return Refused(f"Cannot safely assign {given} to integer column 'c'")


def no(given, wanted):
    return Refused(f"Cannot assign {given} to {wanted} column 'c'")


# The value is a literal, or a pair of a type and the literal that a column of this type turns into it.
CASES = [
    ("TINYINT", "300", 300),
    ("INT", "-2.9", -2),
    ("INT", "9007199254740993", 9007199254740993),
    ("INT", "9.3e18", no_integer("DOUBLE")),
    ("INT", "'12'", no_integer("VARCHAR")),
    ("INT", "true", no_integer("BOOLEAN")),
    ("INT", ("DATE", "'1970-01-03'"), 2),
    ("UTINYINT", "255.9", 255),
    ("UTINYINT", "256", 256),
    ("UBIGINT", "-1", -1),
    ("FLOAT", "5", 5.0),
    ("DOUBLE", "'1.5'", no("VARCHAR", "numeric")),
    ("DOUBLE", ("DATE", "1"), no("DATE", "numeric")),
    ("BOOL", "false", False),
    ("BOOL", "1.5", Refused("Column 'c' requires BOOL")),
    ("BOOL", "'true'", Refused("Column 'c' requires BOOL")),
    ("TEXT", "'007'", "007"),
    ("DECIMAL", "2.50", "2.5"),
    ("JSON", "true", "true"),
    ("TEXT", ("DATE", "'2024-03-05'"), "2024-03-05"),
    ("TEXT", ("TIMESTAMP", f"'{MOMENT}'"), str(MOMENT)),
    ("TEXT", "[1, 2.5]", no("BINARY", "VARCHAR")),
    ("DATE", "'2024-03-05T10:20'", DAY),
    ("DATE", "'19787'", DAY),
    ("DATE", "19787", DAY),
    ("DATE", ("TIMESTAMP", "-1"), dt.date(1969, 12, 31)),
    ("DATE", "'20240229'", no("VARCHAR", "DATE")),
    ("DATE", "'2024-02-30'", no("VARCHAR", "DATE")),
    ("DATE", "4294967296", no("BIGINT", "DATE")),
    ("DATE", "1.5", no("DOUBLE", "DATE")),
    ("TIMESTAMP", f"'{MOMENT}'", MOMENT),
    ("TIMESTAMP", ("DATE", "'2024-03-05'"), dt.datetime(2024, 3, 5)),
    ("TIMESTAMP", ("DATE", "2000000000"), no("DATE", "TIMESTAMP")),
    ("TIMESTAMP", "'soon'", no("VARCHAR", "TIMESTAMP")),
    ("BINARY", "'[1, 2.5]'", VECTOR),
    ("BINARY", ("FLOAT32_VECTOR", "[1, 2.5]"), VECTOR),
    ("BINARY", "'text'", no("VARCHAR", "BINARY")),
    ("BLOB", "[1, 2.5]", VECTOR),
    ("BLOB", "'[1, 2.5]'", no("VARCHAR", "BLOB")),
    ("FLOAT32_VECTOR", "[1, 2.5]", [1, 2.5]),
    ("FLOAT16_VECTOR", "'[1, 2.5]'", [1, 2.5]),
    ("FLOAT16_VECTOR", "7", no("BIGINT", "FLOAT16_VECTOR")),
    ("FLOAT32_VECTOR", "'[]'", Refused("Vector column 'c' requires non-empty float32 vectors")),
    ("BLOB", "NULL", None),
]

# Each route leaves the value in the row with k = 2; `source` holds it in that row's column v.
COPYING_ROUTES = [
    "INSERT INTO t (k, c) SELECT k, v FROM source",
    "INSERT OVERWRITE t SELECT k, v AS c FROM source",
    "INSERT INTO t (k, v) SELECT k, v FROM source; UPDATE t SET c = v",
    "BEGIN; INSERT INTO t (k, c) SELECT k, v FROM source; COMMIT",
]
LITERAL_ROUTES = [
    "INSERT INTO t (k, c) VALUES (1, NULL), (2, {0})",
    "INSERT INTO t (k) VALUES (2); UPDATE t SET c = {0}",
    "INSERT INTO t (k) VALUES (2), (2) ON CONFLICT (k) DO UPDATE SET c = {0}",
    "INSERT INTO t (k) VALUES (2); BEGIN; UPDATE t SET c = {0}; COMMIT",
]


def type_of(literal):
    by_start = {"'": "TEXT", "[": "BINARY", "t": "BOOL", "f": "BOOL"}
    return by_start.get(literal[0], "DOUBLE" if "." in literal else "INT")


@pytest.mark.parametrize("column, value, expected", CASES)
def test_all_routes_agree(tmp_path, column, value, expected):
    given, literal = value if isinstance(value, tuple) else (type_of(value), value)
    routes = COPYING_ROUTES + ([] if isinstance(value, tuple) else LITERAL_ROUTES)
    if isinstance(value, str) and "VECTOR" not in column:
        routes.append("INSERT OVERWRITE t PARTITION (k = 2, c = {0}) SELECT NULL AS v")
    if isinstance(value, str) and given != "BINARY":
        routes.append(f"DROP TABLE t; CREATE TABLE t (k INT, c {column} DEFAULT {{0}}); INSERT INTO t (k) VALUES (2)")
    session = p.Database(tmp_path).session()
    session.sql(f"CREATE TABLE source (k INT, v {given}); INSERT INTO source VALUES (2, {literal})")
    for route in routes:
        session.sql(f"DROP TABLE IF EXISTS t; CREATE TABLE t (k INT, v {given}, c {column})")
        try:
            stored = session.sql(route.format(literal) + "; SELECT c FROM t WHERE k = 2")["c"][0].as_py()
        except RuntimeError as error:
            stored = Refused(error)
        assert stored == expected and isinstance(stored, Refused) == isinstance(expected, Refused), route


def test_a_transaction_quantizes_a_vector_once(tmp_path):
    session = p.Database(tmp_path).session()
    insert = "INSERT INTO t VALUES ([0.1, 2.7, -1.1, 5])"
    session.sql(f"CREATE TABLE t (v TQ2_VECTOR); {insert}; INSERT INTO t VALUES (NULL); BEGIN; {insert}")
    session.sql("UPDATE t SET v = [0.1, 2.7, -1.1, 5] WHERE _id = 2; SAVEPOINT s; UPDATE t SET v = NULL")
    direct, *others = session.sql("ROLLBACK TO SAVEPOINT s; COMMIT; SELECT v FROM t")["v"].to_pylist()
    assert others == [direct, direct]


def test_vectors_keep_to_the_first_dimension(tmp_path):
    session = p.Database(tmp_path).session()
    session.sql("CREATE TABLE t (v FLOAT32_VECTOR)")
    with pytest.raises(RuntimeError, match="Vector column 'v' dimension mismatch: expected 1, got 2 at row 2"):
        session.sql("INSERT INTO t VALUES (NULL), ([1]), ([1, 2])")
    session.sql("BEGIN; INSERT INTO t VALUES (NULL), ([1, 2, 3]); COMMIT")
    with pytest.raises(RuntimeError, match="expected 3, got 1 at row 0"):
        session.sql("UPDATE t SET v = [1]")
    assert session.sql("SELECT v FROM t")["v"].to_pylist() == [None, [1, 2, 3]]
