"""What a process sees and saves while another one changes the same tables. The probe is that other process."""

import fcntl
import os
import threading

import pytest
import vrel_probe as p
from connections import Connection


@pytest.fixture
def ours(tmp_path):
    return Connection(tmp_path)


@pytest.fixture
def theirs(tmp_path):
    return p.Database(tmp_path).session()


def test_a_reader_starts_again_if_a_writer_compacts_between_its_two_checks(tmp_path, ours):
    ours.sql("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1), (2); DELETE FROM t WHERE n = 1")
    # The reader has the old header and is reading ".delta". The log with the deletion is gone before it gets there.
    p.at_next_open(tmp_path / "t.vrel.delta", ours.db.close)
    assert p.Database(tmp_path).table("t").read()["n"].to_pylist() == [2]
    assert not (tmp_path / "t.vrel.wal").exists()


def test_a_reader_of_two_tables_that_keep_changing_takes_their_locks(tmp_path, ours):
    ours.sql("CREATE TABLE a (n INT); CREATE TABLE b (n INT); INSERT INTO a VALUES (0); INSERT INTO b VALUES (0)")
    writes = []

    def write(table, other):
        """Changes one table whenever the reader loads the other, until the reader locks it."""
        with open(tmp_path / f"{table}.vrel.lock") as lock:
            try:
                fcntl.flock(lock, fcntl.LOCK_EX | fcntl.LOCK_NB)
            except BlockingIOError:
                return
        writes.append(ours.sql(f"INSERT INTO {table} VALUES (1)"))
        if len(writes) < 100:
            p.at_next_open(tmp_path / f"{table}.vrel.delta", lambda: write(other, table))

    p.at_next_open(tmp_path / "a.vrel.delta", lambda: write("b", "a"))
    a, b = p.Database(tmp_path).read_together(["a", "b"])
    assert 8 <= len(writes) < 100 and len(a) + len(b) == len(writes) + 2


TRANSFER = "BEGIN; UPDATE x SET v = 0; UPDATE y SET v = 100; COMMIT"
TOTAL = "SELECT x.v + y.v AS total FROM x CROSS JOIN y"


@pytest.mark.parametrize(
    "before, elsewhere, after, total",
    [
        ("SELECT v FROM x", TRANSFER, "", None),
        ("SELECT v FROM x", TRANSFER, "SELECT v FROM y", None),
        ("INSERT INTO x VALUES (NULL)", TRANSFER, "", None),
        (TOTAL, TRANSFER, "", 100),
        ("SELECT v FROM x; SELECT v FROM y", TRANSFER, "", 100),
        ("SELECT v FROM x", "UPDATE y SET v = 1", "", 101),
        ("SELECT v FROM x", "UPDATE x SET v = 1", "", 100),
    ],
)
def test_a_statement_in_a_transaction_sees_one_moment_or_a_conflict(ours, theirs, before, elsewhere, after, total):
    ours.sql(
        "CREATE TABLE x (v BIGINT); CREATE TABLE y (v BIGINT); INSERT INTO x VALUES (100); INSERT INTO y VALUES (0)"
    )
    ours.sql(f"BEGIN; {before}")
    theirs.sql(elsewhere)
    if after:
        ours.sql(after)
    if total is None:
        with pytest.raises(RuntimeError, match="Read conflict"):
            ours.sql(TOTAL)
    else:
        assert ours.sql(TOTAL)["total"].to_pylist() == [total]


def test_a_buffered_row_that_follows_a_visible_truncate_is_kept(tmp_path, ours, theirs):
    db = ours.db
    db.create_table("t", {"n": "int64"})
    for n in range(40):
        db.store({"n": -1})
        truncation = threading.Thread(target=theirs.sql, args=["TRUNCATE TABLE t"])
        truncation.start()
        while db.row_count() > 0:
            pass
        accepted = db.store_one_memtable({"n": n})
        truncation.join()
        db.flush()
        assert [row["n"] for row in db.retrieve_all()] == [n] * bool(accepted)


@pytest.mark.parametrize(
    "changes, row",
    [
        (["DROP COLUMN x", "RENAME COLUMN y TO x"], {"x": 2}),
        (["DROP COLUMN y"], {"x": 1}),
        (["DROP COLUMN y", "ADD COLUMN y BIGINT"], {"x": 1, "y": None}),
        (["RENAME COLUMN x TO z", "RENAME COLUMN y TO x", "ADD COLUMN y BIGINT", "DROP COLUMN z"], {"x": 2, "y": None}),
    ],
)
def test_a_buffered_row_keeps_its_values_through_changes_of_columns(ours, theirs, changes, row):
    ours.db.create_table("t", {"x": "int64", "y": "int64"})
    assert ours.db.store_one_memtable({"x": 1, "y": 2})
    for change in changes:
        theirs.sql(f"ALTER TABLE t {change}")
    ours.db.flush()
    assert theirs.sql("SELECT * FROM t").to_pylist() == [{"_id": 1} | row]


def test_a_drop_of_a_column_that_fails_moves_no_buffered_value(ours, theirs):
    ours.db.create_table("t", {"x": "int64", "y": "int64"})
    ours.db.store({"x": 1, "y": 2})
    assert ours.db.store_one_memtable({"x": 1, "y": 2})
    p.arm_fault(3, "fail")
    with pytest.raises(RuntimeError):
        theirs.sql("ALTER TABLE t DROP COLUMN x")
    p.disarm_fault()
    theirs.sql("ALTER TABLE t DROP COLUMN y")
    ours.db.flush()
    assert theirs.sql("SELECT x FROM t")["x"].to_pylist() == [1, 1]


@pytest.mark.parametrize(
    "elsewhere, error, saved",
    [
        ("INSERT INTO t VALUES (2); CREATE UNIQUE INDEX i ON t (n)", "2 buffered rows .* Duplicate key", [1, 2, 3]),
        ("ALTER TABLE t ADD COLUMN c BIGINT; ALTER TABLE t DROP COLUMN c;" * 240, "4 buffered rows .* columns", []),
    ],
    ids=["unique index", "too many drops"],
)
def test_flush_raises_once_for_buffered_rows_that_cannot_be_saved(ours, theirs, elsewhere, error, saved):
    ours.db.create_table("t", {"n": "int64"})
    for n in [1, 2, 3, 3]:
        assert ours.db.store_one_memtable({"n": n})
    theirs.sql(elsewhere)
    with pytest.raises(OSError, match=error):
        ours.db.flush()
    ours.db.flush()
    assert theirs.sql("SELECT n FROM t ORDER BY n")["n"].to_pylist() == saved


def test_single_rows_meet_the_keys_of_every_kind_of_segment(ours, theirs):
    ours.sql("CREATE TABLE t (k BIGINT PRIMARY KEY, name TEXT UNIQUE, day DATE); CREATE UNIQUE INDEX i ON t (day)")

    def insert(sql, k, name=None, day=None):
        sql(f"INSERT INTO t VALUES ({k}, 'row {name or k}', {day or k})")

    for k in range(1, 1500):  # They end up in a row group, in sealed blocks, and in the buffer.
        insert(theirs.sql if k == 700 else ours.sql, k)
        if k == 200:
            ours.sql("DELETE FROM t WHERE k = 1")
            ours.db.close()
    ours.sql("DELETE FROM t WHERE k = 2")
    insert(ours.sql, 2)
    for k in [2, 3, 300, 700, 1499]:
        for row in [(k, 5000, 5000), (5000, k, 5000), (5000, 5000, k)]:
            with pytest.raises(RuntimeError, match="[Dd]uplicate"):
                insert(ours.sql, *row)
    ours.sql("UPDATE t SET k = 5000 WHERE k = 3")
    with pytest.raises(RuntimeError, match="PRIMARY KEY"):
        insert(ours.sql, 5000)


def test_a_folder_that_is_made_anew_leaks_no_mapping(tmp_path):
    for _ in range(5):
        db = Connection(tmp_path / "db").db
        db.create_table("t", {"n": "int64"})
        db.store({"n": 1})
        os.rename(tmp_path / "db", tmp_path / f"old {len(os.listdir(tmp_path))}")
    with open("/proc/self/maps") as maps:
        assert sum(str(tmp_path) in line and "t.vrel.lock" in line for line in maps) == 1
