"""The emulated catalog and settings, and the real clients that depend on them."""

import subprocess

import pandas
import psycopg
import pytest
import serving
import sqlalchemy

VERSION = "PostgreSQL 15.0 (Quorvane)"


def answer(pg, text, values=None):
    cursor = pg.execute(text, values)
    return [column.name for column in cursor.description], cursor.fetchall()


@pytest.mark.parametrize(
    ("text", "names", "rows"),
    [
        ("select pg_catalog.VERSION()", ["version"], [(VERSION,)]),
        ("SELECT current_database(), current_schema", ["current_database", "current_schema"], [("quorvane", "public")]),
        ("SELECT version()::text", ["version"], [(VERSION,)]),
        ("SELECT n AS version, n AS current_schema FROM t WHERE n = 1", ["version", "current_schema"], [(1, 1)]),
        ("SHOW TRANSACTION ISOLATION LEVEL", ["transaction_isolation"], [("read committed",)]),
        ("show search_path", ["search_path"], [("public",)]),
        ("SHOW DateStyle", ["setting"], [("",)]),
        ("SHOW TABLES", ["table_name"], [("t",)]),
        ("SELECT setting FROM pg_settings WHERE name = 'server_version'", ["setting"], [("15.0",)]),
        ("SELECT n AS pg_class FROM t pg_type WHERE n <= 1", ["pg_class"], [(1,)]),
        ("SELECT tablename FROM pg_catalog.pg_tables WHERE schemaname = current_schema()", ["tablename"], [("t",)]),
        ("SELECT relid, relname FROM pg_stat_user_tables", ["relid", "relname"], [(16384, "t")]),
        ("SELECT COUNT(*) AS n FROM pg_index", ["n"], [(0,)]),
        (
            "SELECT a.attname, a.atttypid FROM pg_class AS c JOIN pg_attribute a ON a.attrelid = c.oid"
            " WHERE c.relname = 't' AND a.attnum >= 2 ORDER BY a.attnum",
            ["attname", "atttypid"],
            [("city", 25), ("n", 20)],
        ),
        # Our SQL cannot bind these.
        (
            "SELECT (SELECT 1 FROM pg_am), nspname FROM pg_namespace, pg_type WHERE nspname !~ 'x'",
            ["oid", "nspname", "nspowner"],
            [(11, "pg_catalog", 10), (2200, "public", 10)],
        ),
        (
            "SELECT oid, typarray FROM pg_type WHERE typname = 'date'",
            ["oid", "typname", "typnamespace", "typlen"],
            [(1082, "date", 11, 4)],
        ),
    ],
)
def test_catalog_queries(pg, text, names, rows):
    assert answer(pg, text) == (names, rows)


def test_the_catalog_lists_the_tables_of_all_databases_with_their_columns(pg, shop):
    shop.sql("CREATE TABLE sales.a (day DATE)")  # It has no file yet.
    text = "SELECT column_name, data_type, is_nullable FROM information_schema.columns WHERE table_name = %s"
    assert answer(pg, text, ["a"])[1] == [("_id", "bigint", "NO"), ("day", "date", "YES")]
    cursor = pg.execute("SELECT * FROM pg_class", binary=True)
    assert [row[:2] for row in cursor] == [(16384, "a"), (16385, "t")]
    assert (len(cursor.description), cursor.description[0].type_code) == (27, 23)
    shop.sql("DROP TABLE sales.a; DROP TABLE t")
    assert answer(pg, "SELECT * FROM information_schema.tables")[1] == [("quorvane", "public", "default", "BASE TABLE")]


def test_drivers_get_no_rows_that_they_would_misread(pg):
    assert answer(pg, "SELECT t.oid::text FROM pg_type t WHERE t.oid = to_regtype(%s)", ["hstore"])[1] == []
    assert len(answer(pg, "SELECT oid::text FROM pg_type WHERE typtype = 'b'")[1]) == 9  # This is no lookup by name.
    with pytest.raises(psycopg.ProgrammingError):
        pg.execute("SELECT c.oid, c.relname FROM pg_class c WHERE pg_table_is_visible(c.oid)")


def test_psql(pg_server, shop):
    def psql(command):
        arguments = [serving.postgresql_program("psql"), "-XAt", pg_server.dsn, "-c", command]
        return subprocess.run(arguments, capture_output=True, text=True)

    assert psql("BEGIN; DELETE FROM t; ROLLBACK").returncode == 0
    assert psql("SELECT city, SUM(n) AS n FROM t GROUP BY city ORDER BY city").stdout == "Oslo|4\nRome|2\n"
    assert psql("\\dt").stdout.startswith("16384|t|")
    assert "quorvane" in psql("\\l").stdout
    assert "public" in psql("\\dn").stdout
    assert psql("\\d t").stderr.startswith("ERROR")


@pytest.mark.parametrize("driver", ["psycopg", "psycopg2"])
def test_sqlalchemy_and_pandas(pg_server, shop, driver):
    engine = sqlalchemy.create_engine(f"postgresql+{driver}://me@{serving.HOST}:{pg_server.port}/any")
    with engine.begin() as connection:
        connection.execute(sqlalchemy.text("INSERT INTO t VALUES (:city, :n)"), {"city": "a\\b", "n": 4})
    frame = pandas.read_sql("SELECT city, n FROM t WHERE n > 2", engine)
    assert frame.to_dict("list") == {"city": ["Oslo", "a\\b"], "n": [3, 4]}
    engine.dispose()
