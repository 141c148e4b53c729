"""The ".stats" file answers sums over a whole table, and never makes one wrong."""

import random
import struct
import threading

import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection

QUERY = "SELECT SUM(n), MIN(n), COUNT(x), SUM(x), MAX(x) FROM t"
SUM_OF_N = 12 + 2 + len("n") + 8  # Where the sum of the first entry lies.


def ask(connection, text=QUERY):
    return tuple(column[0].as_py() for column in connection.sql(text).columns)


@pytest.fixture
def stats(path):
    p.write(path, pa.table({"n": [1, 2, None, 4], "x": [0.5, None, 1.5, 2.0]}))
    return path.with_name("t.vrel.stats")


def with_sum(stats, total):
    content = bytearray(stats.read_bytes())
    struct.pack_into("d", content, SUM_OF_N, total)
    return bytes(content)


def test_the_file_stands_for_the_row_groups_until_a_row_changes(stats):
    stats.write_bytes(with_sum(stats, 1000))
    connection = Connection(stats.parent)
    connection.sql("INSERT INTO t VALUES (-3, 9.0)")
    assert ask(connection) == (997, -3, 4, 13.0, 9.0)
    connection.sql("DELETE FROM t WHERE n = 2")
    assert ask(connection) == (2, -3, 4, 13.0, 9.0)


@pytest.mark.sanitize
def test_a_torn_foreign_or_stale_file_is_replaced(stats):
    whole, lying = stats.read_bytes(), with_sum(stats, 1000)
    connection = Connection(stats.parent)
    for content in [*(lying[:size] for size in range(len(lying))), b"X" + lying[1:], lying[:-16] + bytes(16)]:
        stats.write_bytes(content)
        assert ask(connection) == (7, 1, 3, 4.0, 2.0)
        assert stats.read_bytes() == whole


def test_columns_are_merged_into_the_file_and_a_failed_write_is_ignored(stats):
    whole = stats.read_bytes()
    stats.unlink()
    connection = Connection(stats.parent)
    assert [ask(connection, f"SELECT SUM({column}) FROM t") for column in "xn"] == [(4.0,), (7,)]
    assert stats.read_bytes() == whole
    stats.unlink()
    stats.mkdir()
    assert ask(connection) == (7, 1, 3, 4.0, 2.0)


@pytest.mark.parametrize(
    "values", [[2**53 + 1, 0], [2**52 + 1, 2**52, 2**52], [2**52] * 4096 + [3], [-(2**53) - 1, 2**53]]
)
def test_integers_that_the_file_has_rounded_or_wrapped_are_computed_again(path, values):
    p.write(path, pa.table({"n": values}))
    connection = Connection(path.parent)
    assert ask(connection, "SELECT AVG(n), MIN(n), MAX(n) FROM t") == (
        float(sum(values)) / len(values),
        min(values),
        max(values),
    )


@pytest.mark.parametrize("nulls", [0, 0.001])
def test_a_float_sum_has_the_same_bits_from_the_file_and_from_the_rows(path, nulls):
    rng = random.Random(1)
    values = [None if rng.random() < nulls else rng.uniform(-1, 1) * 10 ** rng.randrange(12) for _ in range(140_001)]
    p.write(path, pa.Table.from_batches(pa.table({"x": values}).to_batches(max_chunksize=50_001)))
    session = p.Session(path.parent)
    session.sql("INSERT INTO t VALUES (0.1), (0.7)")
    from_file = session.sql("SELECT SUM(x) FROM t")
    path.with_name("t.vrel.stats").unlink()
    assert from_file == session.sql("SELECT SUM(x) FROM t") == session.sql("SELECT SUM(x) FROM t", fast_paths=False)


@pytest.mark.threads
def test_sums_stay_right_while_the_file_is_replaced(tmp_path):
    writer, reader = Connection(tmp_path), Connection(tmp_path)
    writer.sql("CREATE TABLE t (n BIGINT)")

    def grow():
        for _ in range(8):
            writer.db.use_table("t")
            writer.db.store_columnar({"n": [2] * 70_000})

    thread = threading.Thread(target=grow)
    thread.start()
    while thread.is_alive():
        rows, total = ask(reader, "SELECT COUNT(*), SUM(n) FROM t")
        assert total == 2 * rows
    assert ask(reader, "SELECT SUM(n) FROM t") == (2 * 8 * 70_000,)
