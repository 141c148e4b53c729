"""What `flush` and `close` leave on disk, and what becomes of dead space and leftovers."""

import os
import shutil
import subprocess
import sys
import tempfile
import time
from pathlib import Path

import pytest
import vrel_probe as p
from connections import Connection
from processes import in_other_process


def table_bytes(folder):
    return sum(file.stat().st_size for file in folder.glob("t.vrel*"))


@pytest.mark.parametrize("other_tables", [0, 70], ids=["open", "evicted"])
def test_a_closed_table_is_whole_without_its_log(tmp_path, other_tables):
    connection = Connection(tmp_path)
    connection.sql("CREATE TABLE t (n BIGINT); INSERT INTO t VALUES (1), (2), (3); INSERT INTO t VALUES (NULL)")
    connection.sql("DELETE FROM t WHERE n = 1; UPDATE t SET n = 20 WHERE n = 2")
    for number in range(other_tables):
        connection.sql(f"CREATE TABLE other{number} (n BIGINT)")
    connection.db.close()
    assert not (tmp_path / "t.vrel.wal").exists() and p.read(tmp_path / "t.vrel")["n"].to_pylist() == [20, 3, None]


@pytest.mark.parametrize("save", ["flush", "close"])
@pytest.mark.parametrize(
    "rows, changes, shrinks",
    [
        (2000, "DELETE FROM t", True),
        (2000, "DELETE FROM t WHERE n <= 1000", True),
        (200, "DELETE FROM t WHERE n > 0", True),  # These rows are in ".delta".
        (2000, f"UPDATE t SET s = '{'a' * 1000}'; UPDATE t SET s = '{'b' * 1000}'", True),
        (2000, "DELETE FROM t WHERE n < 10", False),
    ],
    ids=["all", "over half", "appended", "updated", "few"],
)
def test_a_table_that_is_mostly_dead_is_rewritten(tmp_path, save, rows, changes, shrinks):
    connection = Connection(tmp_path)
    connection.db.create_table("t", {"n": "int64", "s": "string"})
    connection.db.store_columnar({"n": list(range(rows)), "s": [os.urandom(500).hex() for _ in range(rows)]})
    connection.sql(changes)
    before, size, inode = connection.sql("SELECT * FROM t"), table_bytes(tmp_path), (tmp_path / "t.vrel").stat().st_ino
    getattr(connection.db, save)()
    assert table_bytes(tmp_path) < size * 0.55 if shrinks else (tmp_path / "t.vrel").stat().st_ino == inode
    assert connection.sql("SELECT * FROM t") == before


def test_memory_does_not_follow_a_table_of_wide_rows(tmp_path):
    program = """if True:
        import _core, os, re
        db = _core.VrelStorage("main.vrel")
        db.create_table("t", {"n": "int64", "data": "blob"})
        for n in range(7000):
            db.store({"n": n, "data": os.urandom(60) * 1000})
        db.drop_column("n")
        assert db.row_count() == 7000
        print(re.search(r"VmHWM:\\s*(\\d+)", open("/proc/self/status").read())[1])
    """
    peak = subprocess.run([sys.executable, "-c", program], cwd=tmp_path, check=True, capture_output=True).stdout
    os.remove(tmp_path / "t.vrel")
    assert int(peak) < 500_000  # In kB. The table has 420 MB, and a rewrite would hold it more than once.


def test_the_columns_of_a_wide_table_are_found_after_every_change(tmp_path):
    db = Connection(tmp_path).db
    db.create_table("t", {f"c{i}": "int64" for i in range(100)})
    row = {f"c{i}": i for i in reversed(range(100))}
    db.store(row)
    db.drop_column("c0")
    db.rename_column("c50", "c0")
    del row["c50"]
    assert db.retrieve(db.store(row | {"new": 1})) == row | {"_id": 2, "new": 1} and db.retrieve(1)["c0"] == 50


def test_blob_folders_and_databases_are_told_apart(tmp_path):
    db = Connection(tmp_path).db
    db.use_database_("media.blobs")
    db.create_table("kept", {"n": "int64"})
    db.use_database_("default")
    for name in ["t", "media"]:
        db.create_table(name, {"data": "blob"})
        db.store({"data": bytes(100_000)})
    assert db.list_databases_() == ["default", "media.blobs"]
    for name in ["t", "media"]:
        db.drop_table(name)
    db.use_database_("media.blobs")
    assert db.list_tables() == ["kept"] and not [*tmp_path.glob("t.blobs"), *tmp_path.glob("*/packed.blob")]


def test_the_leftovers_of_a_killed_process_are_removed(tmp_path):
    def create_and_die():
        (connection := Connection(tmp_path)).sql("CREATE TABLE t (n BIGINT); CREATE TEMP TABLE scratch (n BIGINT)")
        connection.sql("INSERT INTO scratch VALUES (1)")
        os._exit(0)

    in_other_process(create_and_die)
    abandoned, young = [*tmp_path.glob(".vrel_tmp/*")], tmp_path / "t.vrel.99.8.tmp"
    for old in [tmp_path / "t.vrel.99.7.tmp", tmp_path / ".vrel_schemas.99.7.tmp"]:
        old.touch()
        os.utime(old, (time.time() - 61,) * 2)
        abandoned.append(old)
    young.touch()
    first = Connection(tmp_path)
    first.sql("SELECT * FROM t; CREATE TEMP TABLE mine (n BIGINT); INSERT INTO mine VALUES (1)")
    in_other_process(lambda: Connection(tmp_path) and None)
    assert len(abandoned) == 3 and not any(map(Path.exists, abandoned))
    assert young.exists() and len(first.sql("SELECT * FROM mine")) == 1


def test_only_close_writes_the_index_file_and_only_indexed_columns_outdate_it(tmp_path):
    connection, marker = Connection(tmp_path), tmp_path / "t.vrel.index.stale"
    connection.sql("CREATE TABLE t (k BIGINT, n BIGINT); INSERT INTO t VALUES (1, 1); CREATE INDEX i ON t (k)")
    connection.db.use_table("t")
    for change in ["UPDATE t SET k = 2", "INSERT INTO t VALUES (3, 3)", "DELETE FROM t WHERE k = 3"]:
        connection.sql(f"UPDATE t SET n = {len(change)}")
        assert not marker.exists()
        connection.sql(change)
        connection.db.flush()
        assert marker.exists()
        in_other_process(lambda: connection.sql("SELECT * FROM t") and connection.db.close())
        assert not marker.exists()


def test_a_read_only_database_with_a_log_and_a_stale_index_can_be_closed(tmp_path):
    Connection(tmp_path).sql("CREATE TABLE t (k BIGINT); CREATE INDEX i ON t (k); INSERT INTO t VALUES (1), (NULL)")

    def read_and_close():
        if os.getuid() == 0:
            os.setuid(65534)
        connection = Connection(public)
        return len(connection.sql("SELECT * FROM t")), connection.db.close()

    with tempfile.TemporaryDirectory() as public:
        shutil.copytree(tmp_path, public, dirs_exist_ok=True)
        subprocess.run(["chmod", "-R", "a=rX", public], check=True)
        assert in_other_process(read_and_close) == (2, None)
