"""Every write to a file goes wrong once, in each kind of statement: all is old or all new, and the next one works."""

import itertools

import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection
from processes import in_other_process

SETUP = """
    CREATE TABLE t (k INT PRIMARY KEY, v TEXT CHECK (v <> 'no'), w INT); CREATE TABLE u (k INT REFERENCES t (k));
    INSERT INTO t VALUES (1, 'a', 1), (2, NULL, 2), (3, 'c', 3); INSERT INTO u VALUES (1);
    CREATE UNIQUE INDEX by_v ON t (v) USING BTREE; CREATE INDEX by_w ON t (w); CREATE VIEW seen AS SELECT k FROM t
"""

STATEMENTS = [
    "INSERT INTO t VALUES (4, 'd', 4), (5, 'e', 5)",
    "INSERT INTO t VALUES (3, 'x', 3), (4, 'd', 4) ON CONFLICT (k) DO UPDATE SET v = EXCLUDED.v",
    "INSERT INTO u SELECT k FROM t",
    "INSERT OVERWRITE t SELECT k, w, 'x' AS v FROM t WHERE k = 1",
    "INSERT OVERWRITE t PARTITION (w = 3) SELECT 9 AS k, 'x' AS v",
    "UPDATE t SET v = k, w = 0",
    "DELETE FROM t WHERE k > 1",
    "TRUNCATE TABLE u",
    "CREATE TABLE made (a INT)",
    "CREATE TABLE made AS SELECT * FROM t",
    "ALTER TABLE t ADD COLUMN n INT",
    "ALTER TABLE t RENAME COLUMN v TO x",
    "ALTER TABLE t DROP COLUMN w",
    "CREATE INDEX by_k ON t (k)",
    "DROP INDEX by_w ON t",
    "REINDEX t",
    "DROP TABLE t",
    "CREATE VIEW seen AS SELECT v FROM t",
    "DROP VIEW seen",
    "BEGIN; INSERT INTO t VALUES (4, 'd', 4); DELETE FROM t WHERE k = 2; COMMIT",
    "BEGIN; INSERT INTO t VALUES (4, 'd', 4); UPDATE u SET k = 4; DELETE FROM t WHERE k = 1; COMMIT",
]


def state_of(database):
    """Returns all rows, and what each index knows of them."""
    session, state = database.session(), {}
    for name in [*database.tables(), "seen"]:
        try:
            state[name] = session.sql(f"SELECT * FROM {name}").to_pydict()
        except RuntimeError as error:
            state[name] = str(error)
    if "t" in state:
        for name, column in zip(state["t"], session.sql("SELECT * FROM t").columns):
            state[f"index {name}"] = database.find_values("t", name, column.drop_null())
    return state


def attempt(database, sql, skip, fault):
    """Returns whether the fault struck, and the statement's error."""
    p.arm_fault(skip, fault)
    try:
        database.session().sql(sql)
    except RuntimeError as error:
        return p.disarm_fault(), str(error)
    return p.disarm_fault(), None


def prepared(directory):
    database = p.Database(directory)
    database.session().sql(SETUP)
    return database


@pytest.mark.parametrize("fault", ["fail", "half", "half_then_exit"])
@pytest.mark.parametrize("sql", STATEMENTS)
def test_a_statement_is_whole_or_absent(tmp_path, sql, fault):
    model = prepared(tmp_path / "model")
    old = state_of(model)
    model.session().sql(sql)
    new = state_of(model)

    for skip in itertools.count():
        database = prepared(tmp_path / str(skip))
        if fault == "half_then_exit":
            struck, error = in_other_process(lambda: attempt(database, sql, skip, fault)) or (True, "killed")
        else:
            struck, error = attempt(database, sql, skip, fault)
        if not struck:
            break
        state = state_of(database)
        if error is None or "outcome=committed" in error:
            assert state == new, (skip, error)
        else:
            assert state in ([old] if "not_committed" in error else [old, new]), (skip, error)
        if state != new:
            database.session().sql(sql)
            assert without_ids(state_of(database)) == without_ids(new), (skip, error)
    assert skip > 0


def test_a_commit_stays_whole_when_the_temporary_table_of_its_killed_process_is_swept(tmp_path):
    def commit(directory, skip):
        session = p.Database(directory).session()
        session.sql("CREATE TABLE a (n INT); CREATE TABLE b (n INT); CREATE TEMP TABLE scratch (n INT); BEGIN")
        session.sql("; ".join(f"INSERT INTO {table} VALUES (1)" for table in ["scratch", "a", "b"]))
        p.arm_fault(skip, "half_then_exit")
        return session.sql("COMMIT"), p.disarm_fault()

    for skip in itertools.count():
        directory = tmp_path / str(skip)
        has_ended = in_other_process(lambda: commit(directory, skip))
        sweeper = Connection(directory)
        assert len(sweeper.sql("SELECT n FROM a")) == len(sweeper.sql("SELECT n FROM b")), skip
        if has_ended:
            break
    assert skip > 0


@pytest.mark.parametrize(("change", "name"), [("RENAME COLUMN v TO x", "x"), ("DROP COLUMN v", "v")])
def test_a_column_that_a_row_brings_gets_no_index_from_a_failed_alter(tmp_path, change, name):
    for skip in itertools.count():
        database = prepared(tmp_path / str(skip))
        if not attempt(database, f"ALTER TABLE t {change}", skip, "fail")[0]:
            break
        table = database.table("t")
        if name not in table.read().schema.names:
            table.insert([{"k": 4, name: "d"} | ({"v": "d"} if name == "x" else {})])
            assert database.find_values("t", name, pa.array(["d"])) is None, skip
    assert skip > 0


def without_ids(state):
    """A failed statement may have used up ids."""
    tables = {name: rows | {"_id": None} for name, rows in state.items() if isinstance(rows, dict)}
    return tables, [name for name, found in state.items() if isinstance(found, list)]
