"""Damage is reported and never silently cut away. What a power cut tore off the end of a file is no damage."""

import os
import shutil

import pytest
from connections import Connection

PAGE = 4096


def copy_with(folder, name, change):
    """Opens a copy of the database, in which one file has other bytes."""
    copy = shutil.copytree(folder, folder.with_name(str(len(os.listdir(folder.parent)))))
    (copy / name).write_bytes(change(bytearray((folder / name).read_bytes())))
    return Connection(copy), copy / name


def numbers(connection):
    return connection.sql("SELECT n FROM t")["n"].to_pylist()


def complaints(connection):
    report = connection.sql("PRAGMA integrity_check(t)").to_pylist()
    return {row["check"]: row["status"] for row in report if not row["status"].startswith("ok")}


@pytest.fixture
def logged(tmp_path):
    """A table with 12 rows in its log, which has four pages. Returns the folder and where each change ends."""
    connection, ends = Connection(tmp_path / "db"), []
    connection.sql("CREATE TABLE t (n BIGINT, s TEXT, nothing BIGINT)")
    for n in range(12):
        connection.sql(f"BEGIN; INSERT INTO t VALUES ({n}, '{'x' * 1100}', NULL); COMMIT")
        ends.append(os.path.getsize(tmp_path / "db/t.vrel.wal"))
    return tmp_path / "db", ends


@pytest.mark.sanitize
def test_a_flipped_bit_in_the_log_is_reported_and_the_log_stays(logged):
    folder, ends = logged
    for position in [*range(ends[2], ends[2] + 80), *range(ends[3] - 30, ends[3])]:

        def flip(log):
            log[position] ^= 1 << position % 8
            return log

        connection, log = copy_with(folder, "t.vrel.wal", flip)
        for statement in ["SELECT n FROM t", "DELETE FROM t WHERE n = 0"]:
            with pytest.raises(RuntimeError, match=r"at byte \d+ of .*t\.vrel\.wal.* damaged") as error:
                connection.sql(statement)
        connection.db.close()
        assert complaints(connection).keys() == {"storage_open", "wal_valid"} and log.stat().st_size == ends[-1]

    os.truncate(log, int(error.value.args[0].split("truncate it to ")[1].split()[0]))
    assert numbers(connection) == [0, 1, 2]


@pytest.mark.parametrize("lost", ["first page", "middle page", "rest of a page", "everything"])
def test_a_lost_page_of_the_log_is_a_torn_tail(logged, lost):
    folder, ends = logged
    start, end = {
        "first page": (0, PAGE),
        "middle page": (PAGE, 2 * PAGE),
        "rest of a page": (ends[4], 2 * PAGE),
        "everything": (0, ends[-1]),
    }[lost]
    connection, _ = copy_with(folder, "t.vrel.wal", lambda log: log[:start] + bytes(end - start) + log[end:])
    whole = [n for n in range(12) if ends[n] <= start]
    assert numbers(connection) == whole
    connection.sql("INSERT INTO t VALUES (99, NULL, NULL)")
    assert numbers(connection) == [*whole, 99] and not complaints(connection)


def test_a_torn_record_that_holds_a_piece_of_a_log_is_no_damage(logged):
    folder, _ = logged
    db = Connection(folder).db
    db.create_table("u", {"log": "binary"})
    db.store({"log": (folder / "t.vrel.wal").read_bytes()})
    connection, _ = copy_with(folder, "u.vrel.wal", lambda log: log[: 2 * PAGE])
    assert len(connection.sql("SELECT * FROM u")) == 0


def test_a_table_file_that_lost_its_end_is_reported_until_it_is_written(tmp_path):
    db = Connection(tmp_path / "db").db
    db.create_table("t", {"n": "int64", "s": "string"})
    for count in [3500, 3000]:
        db.store_columnar({"n": list(range(count)), "s": [os.urandom(200).hex() for _ in range(count)]})
    connection, _ = copy_with(tmp_path / "db", "t.vrel", lambda file: file[: len(file) * 3 // 4])
    for _ in range(2):
        assert len(numbers(connection)) == 3500
        assert "6500 rows" in complaints(connection)["data_readable"]
        connection.db.close()
    connection.sql("INSERT INTO t VALUES (1, '')")
    assert len(numbers(connection)) == 3501 and not complaints(connection)


def test_a_header_may_get_ahead_of_a_footer_that_has_no_rows(tmp_path):
    db = Connection(tmp_path / "db").db
    db.create_table("t", {"n": "int64"})
    db.store({"n": 7})
    db.flush()
    size = os.path.getsize(tmp_path / "db/t.vrel")
    db.add_column("later", "int64")
    assert numbers(copy_with(tmp_path / "db", "t.vrel", lambda file: file[:size])[0]) == [7]
