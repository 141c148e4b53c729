"""A full disk is an error, and the failed write gives its space back. The disk is a small tmpfs in a namespace."""

import errno
import os
import shutil
import subprocess
import sys
from pathlib import Path

import pytest

from _core import VrelStorage

MEGABYTE = 1 << 20


def free_bytes():
    return shutil.disk_usage(".").free


def fill_disk(leave=0):
    with open("filler", "ab", buffering=0) as filler:
        os.posix_fallocate(filler.fileno(), filler.tell(), free_bytes() - leave)


def refused():
    return pytest.raises((OSError, RuntimeError), match=os.strerror(errno.ENOSPC))


def random_rows(count, length):
    return [{"data": os.urandom(length)} for _ in range(count)]


def create_table(db):
    db.create_table("old", {"n": "int64"})
    fill_disk()
    with refused():
        db.create_table("t", {"n": "int64"})
    assert db.list_tables() == ["old"]
    os.remove("filler")
    db.create_table("t", {"n": "int64"})


def large_write(db):
    db.create_table("t", {"data": "blob"})
    db.store_batch(random_rows(2, 100_000))
    before = free_bytes()
    for count, length in [(400, 50_000), (200, 100_000), (4, 5 * MEGABYTE)]:  # In groups, packed, and as objects.
        with refused():
            db.store_batch(random_rows(count, length))
        assert free_bytes() == before
    assert [len(row["data"]) for row in db.retrieve_all()] == [100_000] * 2
    db.execute("TRUNCATE TABLE t")


def compaction(db):
    db.create_table("t", {"data": "binary"})
    for _ in range(24):
        db.store_batch(random_rows(10, 50_000))
    assert free_bytes() > 4 * MEGABYTE and db.row_count() == 240
    with refused():
        db.close()
    assert free_bytes() > 4 * MEGABYTE and db.row_count() == 240


def drop_table(db):
    for name in ["other", "t"]:
        db.create_table(name, {"n": "int64"})
    fill_disk()
    db.drop_table("t")
    assert db.list_tables() == ["other"]
    os.remove("filler")
    db.create_table("t", {"text": "string"})
    assert db.list_fields() == ["text"]


@pytest.mark.parametrize("scenario", [create_table, large_write, compaction, drop_table])
def test_on_a_full_disk(tmp_path, scenario):
    mount = ["unshare", "-rm", "sh", "-c", 'mount -t tmpfs -o size=16m none "$0" && cd "$0" && exec "$@"', tmp_path]
    if not shutil.which("unshare") or subprocess.run([*mount, "true"]).returncode != 0:
        pytest.skip("this system does not let a process mount a file system of its own")
    subprocess.run([*mount, sys.executable, Path(__file__).absolute(), scenario.__name__], check=True)


if __name__ == "__main__":
    globals()[sys.argv[1]](VrelStorage("db/main.vrel"))
