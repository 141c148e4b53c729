"""A statement that is answered from its signature gives what the parsed statement gives."""

import random
import re

import pytest
import vrel_probe as p
from connections import Connection

OTHER = 26
KINDS = {
    "select count ( * ) from t;": 0,
    "SELECT *\nFROM t WHERE _id = 42 -- why": 1,
    'SELECT t.a, "b c" FROM t WHERE "_id"=1': 2,
    "SELECT * FROM t WHERE _id IN (5, 3, 5)": 3,
    "SELECT a FROM t WHERE _id IN (1)": 4,
    "SELECT * FROM t;;": 5,
    "SELECT union_id FROM t": 6,
    "SELECT * FROM t LIMIT 1 OFFSET 2": 7,
    "SELECT a FROM t LIMIT 0": 8,
    "SELECT * FROM t WHERE s = 'a;b UNION ''c'''": 9,
    "SELECT * FROM t WHERE s = 'x' LIMIT 1": 10,
    "SELECT a FROM t WHERE s = 'x'": 11,
    "SELECT a FROM t WHERE s = 'x' LIMIT 1 OFFSET 1": 12,
    "SELECT * FROM t WHERE _id = 1 LIMIT 5": 13,
    "SELECT a FROM t WHERE x <= -1e3 LIMIT 5": 14,
    "SELECT * FROM t WHERE s LIKE ''": 15,
    "SELECT a FROM read_csv('a') WHERE a > 1": 16,
    "SELECT * FROM 'a.CSV.gz'": 17,
    "PRAGMA version": 18,
    "INSERT INTO t VALUES (';')": 19,
    "COMMIT TRANSACTION": 20,
    "SELECT * FROM t; SELECT 1": 21,
    "RESET x": 22,
    "EXPLAIN SELECT * FROM t": 23,
    "WITH a AS (SELECT 1) SELECT * FROM a": 24,
    "SELECT COUNT(*), SUM(a) FROM t WHERE s = 'x'": 25,
    "SELECT * FROM t OFFSET 5": OTHER,
    "SELECT a, a FROM t": OTHER,
    "SELECT * FROM t WHERE _id = 1 AND a = 1": OTHER,
    "SELECT * FROM t WHERE _id IN (1, -2)": OTHER,
    "SELECT * FROM t WHERE s = ''": OTHER,
    "SELECT * FROM t WHERE a > 1": OTHER,
    "SELECT a FROM t WHERE s LIKE 'x'": OTHER,
    "SELECT * FROM 'a.csv' UNION SELECT * FROM t": OTHER,
    "SELECT 'unterminated": OTHER,
    "": OTHER,
}


def test_kinds():
    assert {text: p.query_signature(text)["kind"] for text in KINDS} == KINDS


@pytest.mark.parametrize(
    "text, table, is_early_write",
    [
        ("SELECT COUNT(*) FROM users", "users", False),
        ('CREATE TEMP TABLE IF NOT EXISTS "Users"(a INT)', "Users", False),
        ("DROP TABLE IF EXISTS shop.users;", "shop.users", False),
        ("CREATE INDEX i ON t (a)", "", False),
        ("DELETE FROM t WHERE a BETWEEN -1 AND 2.5", "t", True),
        ("UPDATE t SET price = 1.5 WHERE id = 3", "t", True),
        ("DELETE FROM t WHERE a > 5 AND b < 2", "", False),
        ("DELETE FROM t WHERE name = 'x'", "", False),
        ("UPDATE t SET _id = 1 WHERE a = 1", "", False),
    ],
)
def test_captured_tables(text, table, is_early_write):
    signature = p.query_signature(text)
    assert (signature["table"], signature["is_early_write"]) == (table, is_early_write)


SETUP = """
    CREATE TABLE t (n INT, x DOUBLE, s TEXT, d DATE, at TIMESTAMP, ok BOOLEAN, raw BLOB,
        "limit" INT CHECK ("limit" < 9));
    INSERT INTO t (n, x, s, d, at, ok, "limit") VALUES
        (1, 1.5, 'a', '1970-01-02', '1970-01-01 00:00:00', TRUE, 1), (2, -0.0, 'a''b', NULL, NULL, FALSE, 2),
        (9007199254740992, 9007199254740992.0, '1', '1970-01-03', '1970-01-02 00:00:00', NULL, NULL),
        (9007199254740993, 9007199254740994.0, 'a;b', NULL, NULL, TRUE, 3), (NULL, NULL, NULL, NULL, NULL, NULL, NULL),
        (-1, 1e300, 'ab', '1969-12-31', NULL, TRUE, 4), (1, 1, 'a', NULL, NULL, TRUE, 5);
    CREATE VIEW v AS SELECT n, s FROM t; CREATE TABLE T2 (n INT); CREATE TEMP TABLE tmp AS SELECT n, s FROM t;
    DELETE FROM t WHERE "limit" = 4 AND n < 0; UPDATE t SET s = 'b' WHERE "limit" = 2"""
TABLES = ["t"] * 12 + ['"t"', "v", "tmp", "default", "default.t", "T2", "t2", "missing", "t u", "t /* ; */"]
COLUMNS = ["n", "n", "x", "x", "s", "s", "_id", "d", "at", "ok", "raw", '"limit"', "limit", "N", "t.n", "u.s", "nope"]
NUMBERS = ["0", "1", "2", "-1", "1.5", "-0.0", "9007199254740993", "9223372036854775807", "1e19", "-1e999", "1_0"]
CONSTANTS = [*NUMBERS, "9223372036854775808", "'a'", "'a'", "'a''b'", "'a;b'", "'1'", "''", "'1970-01-02'", "NULL"]
TAILS = [""] * 12 + [";", " -- LIMIT 1", " OFFSET 1", " ORDER BY n DESC", " AND n = 1", " oops (", "; SELECT 1", ")"]


def random_condition(pick, constants):
    return pick(
        [
            f"{pick(COLUMNS)} {pick(['=', '=', '<', '<=', '>', '>=', '<>'])} {pick(constants)}",
            f"{pick(COLUMNS)} {pick(['=', '<', '>='])} {pick(NUMBERS)}",
            f"{pick(COLUMNS)} BETWEEN {pick(NUMBERS)} AND {pick(constants)}",
            f"_id = {pick(NUMBERS)}",
        ]
    )


def random_read(rng):
    pick = rng.choice
    items = pick(["*", "*", "COUNT(*)", ", ".join(rng.choices(COLUMNS, k=2)), pick(COLUMNS)])
    like = f"{pick(['s', 's', 'n', 'raw'])} LIKE '{pick(['a%', '%b', '%;%', '_', '%', '', 'a'])}'"
    ids = f"_id IN ({', '.join(rng.choices('1234689', k=3))})"
    where = pick(["", *(f" WHERE {c}" for c in [like, ids, "s = 'a'", *[random_condition(pick, CONSTANTS)] * 3])])
    limit = pick(["", "", " LIMIT 9", " LIMIT 0", " LIMIT 1 OFFSET 1", " LIMIT 9223372036854775807 OFFSET 2"])
    return f"SELECT {items} FROM {pick(TABLES)}{where}{limit}{pick(TAILS)}"


def random_write(rng):
    pick = rng.choice
    head = pick([f"DELETE FROM {pick(TABLES)}", f"UPDATE {pick(TABLES)} SET {pick(COLUMNS)} = {pick(NUMBERS)}"])
    return f"{head} WHERE {random_condition(pick, NUMBERS)}{pick(TAILS)}"


def outcome(session, text, paths):
    try:
        result = session.sql(text, paths)
    except RuntimeError as error:
        return re.sub(r"txn_id=\d+", "", str(error))
    return result if isinstance(result, int) else (result.schema, repr([column.tolist() for column in result.columns]))


def open_session(directory):
    session = p.Session(directory)
    session.sql(SETUP)
    session.use_table("t")
    return session


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "prologue", ["SELECT 1", "BEGIN; INSERT INTO t (n, s) VALUES (1, 'a'); DELETE FROM t WHERE _id = 1"]
)
def test_reads_equal_parsed_statements(tmp_path, prologue):
    session, rng, stages = open_session(tmp_path), random.Random(1), set()
    session.sql(prologue)
    for _ in range(3000):
        text = random_read(rng)
        expected = outcome(session, text, False)
        assert outcome(session, text, True) == expected, text
        if not isinstance(expected, str):
            stages.add(session.stage(text))
    shapes = ["id_point_lookup", "id_set_lookup", "scan", "string_filter_scan", "numeric_range_scan", "like_scan"]
    assert stages >= {"count_star_metadata", *(f"preparse_{shape}" for shape in shapes)}


@pytest.mark.parametrize("in_transaction", [False, True])
def test_early_writes_equal_parsed_statements(tmp_path, in_transaction):
    early, parsed, rng = open_session(tmp_path / "early"), open_session(tmp_path / "parsed"), random.Random(2)
    refill = SETUP.split(";\n")[1]
    for turn in range(500):
        texts = ["BEGIN"] * in_transaction + [random_write(rng), "SELECT * FROM t"] + ["COMMIT"] * in_transaction
        for text in texts + [refill] * (turn % 20 == 0):
            ours, expected = outcome(early, text, True), outcome(parsed, text, False)
            assert text == "BEGIN" or ours == expected, texts


def test_few_rows_reach_python_as_many_do(tmp_path):
    db = Connection(tmp_path).db
    db.execute(SETUP)
    for where in ["_id = 1", "_id IN (5, 3)", "_id = 99", "s = 'a'"]:
        ours = db.execute(f"SELECT * FROM t WHERE {where}")
        assert repr(ours) == repr(db.execute(f"SELECT * FROM t WHERE ({where})"))
    with pytest.raises(RuntimeError, match="Projected column 'nmae' does not exist"):
        db.execute("SELECT nmae FROM t WHERE _id = 1")
