"""A table file survives a writer that stops anywhere, and no bytes can make a reader do worse than raise."""

import itertools
import os
import re
import signal
import time

import numpy as np
import pyarrow as pa
import pytest
import second_writer as second
import vrel_probe as p
from random_columns import random_column, typed_table
from second_writer import Group, pack

pytestmark = pytest.mark.filterwarnings("ignore:.*fork:DeprecationWarning")


def patched(data, position, new):
    return data[:position] + new + data[position + len(new) :]


GOOD = second.table_file([("v", "Int64")], [Group([1, 2], [[10, 20]])], index=False)
FOOTER = GOOD.index(pack("QI", 9, 1))
ENTRY = FOOTER + 21  # The group's entry in the directory.


def with_chunk(kind, chunk):
    return second.table_file([("c", kind)], [Group([1, 2], [[0, 0]], {0: chunk})])


def with_dimensions(*dimensions):
    groups = [Group([n], [[0]], {0: pack("BQI", 0, 1, n) + bytes(4 * n)}) for n in dimensions]
    return second.table_file([("v", "Float32Vector")], groups)


def with_body(codec, body):
    footer = patched(GOOD[FOOTER:], ENTRY + 8 - FOOTER, pack("Q", 32 + len(body)))
    return second.header(2, 1, 288 + len(body), 1) + patched(GOOD[256:288], 28, bytes([codec])) + body + footer


DAMAGE = [
    (b"", "Empty file"),
    (GOOD[:100], "Read past EOF: offset=0, len=256, file_size=100"),
    (patched(GOOD, 7, b"\1"), "Invalid file magic"),
    (patched(GOOD, 40, b"\1"), "Header checksum mismatch"),
    (patched(GOOD, 76, pack("Q", 0)), "Unsupported legacy file format (V3). Please re-create the table."),
    (patched(GOOD, 76, pack("Q", 100)), "Corrupt Vrel file: invalid footer offset"),
    (GOOD[: FOOTER - 1], "Corrupt Vrel file: invalid footer offset"),
    (GOOD[: FOOTER + 19], "V4 footer too small"),
    (patched(GOOD, FOOTER, pack("Q", 2**64 - 1)), "V4 footer: schema overflow"),
    (patched(GOOD, ENTRY - 4, pack("I", 2**32 - 1)), "V4 footer: RG meta overflow"),
    (second.header(2, 2, FOOTER, 1) + GOOD[256:], "Corrupt Vrel file: header/footer column counts differ"),
    (second.header(3, 1, FOOTER, 1) + GOOD[256:], "Corrupt Vrel file: header/footer row counts differ"),
    (patched(GOOD, ENTRY + 8, pack("Q", 2**64 - 1)), "Corrupt Vrel row-group bounds"),
    (patched(GOOD, ENTRY, pack("Q", 200)), "Corrupt Vrel file: row group lies outside the data region"),
    (patched(GOOD, ENTRY + 8, pack("Q", 31)), "the footer names a row group where there is none"),
    (with_body(0, bytes(15)), "RG ID section truncated"),
    (with_body(0, bytes(16)), "RG deletion vector truncated"),
    (with_body(0, bytes(18)), "read_column_encoded: empty input"),
    (with_body(7, bytes(17)), "Unknown compression flag: 7"),
    (with_body(1, bytes(3)), "LZ4 decompress failed: "),
    (with_body(1, pack("I", 2**32 - 1) + bytes(9)), "LZ4 decompress failed: the block is too short"),
    (with_body(2, second.compress(2, bytes(999))[:-1]), "Zstd decompress failed: "),
    (with_body(2, pack("IBI", 0xFD2FB528, 0xA0, 2**28 + 1)), "Zstd decompress failed: the frame holds more than"),
    (with_chunk("Int64", pack("BQ", 0, 2**61)), "Int64 column data truncated"),
    (with_chunk("Int64", pack("BQQ", 1, 2, 2**62)), "RLE Int64: truncated runs"),
    (with_chunk("Int64", pack("BQQqI", 1, 2, 1, 7, 3)), "the runs hold 3 rows instead of 2"),
    (with_chunk("Int64", pack("BQBq16x", 2, 2, 64, 0)), "bit width above 63"),
    (with_chunk("Int64", pack("BQBq", 2, 2**61, 8, 0)), "BitPack Int64: truncated packed data"),
    (with_chunk("Int64", second.runs([1, 1], tag=3)), "the column is not boolean"),
    (with_chunk("Float64", second.float_dictionary([], [0, 0])), "FloatDict: invalid dictionary"),
    (with_chunk("String", pack("BQ", 0, 2**64 - 1)), "String offsets truncated"),
    (with_chunk("String", pack("BQ3IQ2x", 0, 2, 0, 2, 1, 2)), "offsets are out of order"),
    (with_chunk("Binary", pack("BQ3IQ2x", 0, 2, 0, 1, 3, 2)), "beyond their data"),
    (with_chunk("StringDict", pack("BQQB", 4, 2, 1, 3)), "StringDict: invalid compact index width"),
    (with_chunk("StringDict", second.text_dictionary(["a", "bc"], [1, 2])[:-1]), "StringDict: data truncated"),
    (with_chunk("StringDict", pack("BQQB", 4, 2**64 - 1, 1, 1)), "StringDict: index offset overflow"),
    (with_chunk("StringDict", pack("BQQB", 4, 2**63, 2**61, 1)), "StringDict: dictionary offset overflow"),
    (with_chunk("StringDict", pack("BQQB2xIQ", 4, 2, 1, 1, 0, 2**64 - 1)), "StringDict: data size overflow"),
    (with_chunk("Float64", pack("BQIB", 5, 2**64 - 20, 1, 1)), "FloatDict: payload size overflow"),
    (with_chunk("Int8Vector", pack("BQI", 0, 2**62, 1)), "QuantizedList: data length overflow"),
    (with_chunk("Float32Vector", pack("BQI", 0, 2**62, 1)), "FixedList: data truncated"),
    (with_dimensions(1, 2), "Stored Float32Vector values cannot be read as"),
    (with_chunk("BFloat16Vector", pack("BQI2H", 0, 2, 1, 0, 0x7F80)), "decoded vector contains non-finite values"),
]


@pytest.mark.sanitize
@pytest.mark.parametrize("data, text", DAMAGE, ids=[text for _, text in DAMAGE])
def test_damage_is_named(path, data, text):
    path.write_bytes(data)
    with pytest.raises(OSError, match=re.escape(text)):
        p.read(path)


def test_a_file_of_another_version_is_read_but_not_changed(path):
    path.write_bytes(second.with_header_checksum(patched(GOOD, 8, b"\5")))
    with pytest.raises(OSError, match="requires V4 format file"):
        p.append(path, pa.table({"v": [30]}))
    assert p.read(path)["v"].to_pylist() == [10, 20]


def test_a_footer_cut_behind_its_directory_gives_no_group_the_zones_of_another(path):
    p.write(path, pa.Table.from_batches([], pa.schema({"v": pa.int64()})))
    for value in [1, 2]:
        p.append(path, pa.table({"v": [value]}))
    data, description = path.read_bytes(), p.describe(path)
    for end in range(data.rindex(b"ZMAP") + 8, len(data)):
        path.write_bytes(data[:end])
        assert p.describe(path) == description


def damaged(rng, data):
    """Overwrites a few places with numbers of the kind that breaks sizes."""
    for _ in range(rng.integers(1, 4)):
        numbers = [pack("B", rng.integers(256)), pack("B", rng.integers(6)), pack("I", 2**32 - 1), pack("Q", 2**61 + 1)]
        data = patched(data, rng.integers(len(data)), numbers[rng.integers(4)])[: len(data)]
    return data


# The writer chooses these encodings only for many rows.
RARE_CHUNKS = {
    "Bool": second.runs([1] * 15 + [0] * 5, tag=3),
    "Float64": second.float_dictionary([1.5, 2.5], [1, 0] * 10),
    "StringDict": second.text_dictionary(["é", "", "text"], [1, 3, 2, 2] * 5),
}


def hostile_files(rng, path, kind):
    for compression in ["none", "none", "lz4", "zstd"]:
        columns = {"before": ("Int64", random_column(rng, "Int64", 20)), "c": (kind, random_column(rng, kind, 20))}
        p.write(path, typed_table(columns), compression)
        data = path.read_bytes()
        yield from (second.with_header_checksum(damaged(rng, data)) for _ in range(60))

        # The sanitizer sees where a decompressed body ends; in a mapped file it doesn't.
        (group,) = second.read_table(data).groups
        for _ in range(60):
            chunks = {0: group.chunks[0], 1: damaged(rng, RARE_CHUNKS.get(kind, group.chunks[1]))}
            hostile = Group(group.ids, group.columns, chunks, codec=1)
            yield second.table_file([("before", "Int64"), ("c", kind)], [hostile], index=rng.integers(2))


@pytest.mark.sanitize
@pytest.mark.parametrize("kind", second.TYPES)
def test_hostile_bytes_give_an_error_or_a_batch(path, kind):
    rng = np.random.default_rng(second.TYPES.index(kind))
    outcomes = set()
    for data in hostile_files(rng, path, kind):
        path.unlink()  # Overwriting would make the file system write it out.
        path.write_bytes(data)
        try:
            batch = p.read(path, positions=[None, [0, 2, 19]][rng.integers(2)])
            p.describe(path)
        except OSError:
            outcomes.add("error")
        else:
            batch.validate(full=True)
            outcomes.add("batch")
    assert outcomes == {"error", "batch"}


def in_child(work):
    """Starts a process that does the work and ends, and returns its id."""
    if child := os.fork():
        return child
    try:
        work()
        os._exit(0)
    finally:
        os._exit(1)


@pytest.mark.parametrize("fault, sync", [("fail", True), ("half", False), ("exit", False), ("half_then_exit", False)])
@pytest.mark.parametrize("writer", [p.write, p.append])
def test_a_writer_stopped_anywhere_leaves_the_old_rows_or_the_new(tmp_path, writer, sync, fault):
    old = pa.table({"v": [1], "b": pa.array([b"small"], pa.large_binary())})
    new = pa.table({"v": [2, 3], "b": pa.array([b"p" * 70_000, b"o" * (4 << 20) + b"!"], pa.large_binary())})
    whole = new if writer is p.write else pa.concat_tables([old, new])
    for step in itertools.count():
        path = tmp_path / f"{step}.vrel"
        p.write(path, old)

        def write():
            p.arm_fault(step, fault)
            writer(path, new, sync=sync)
            os._exit(2 if p.disarm_fault() else 0)

        outcome = {0: "done", 1: "raised", 2: "went on", 77: "died"}[os.waitpid(in_child(write), 0)[1] >> 8]
        # Only the sync of the directory can fail when the new file has its name already.
        may_have = {"raised": [old, whole] if sync and writer is p.write else [old], "died": [old, whole]}
        found = pa.table(p.read(path, ["v", "b"]))
        assert found in may_have.get(outcome, [whole])
        p.append(path, new)
        assert pa.table(p.read(path, ["v", "b"])) == pa.concat_tables([found, new])
        if outcome == "done":
            break
    assert step >= 10
    assert "exit" in fault or not list(tmp_path.rglob("*.tmp"))


def test_a_killed_appender_loses_no_finished_append_and_leaves_no_half_one(path):
    rows = pa.table({"v": np.arange(1000)})
    p.write(path, rows)
    for pause in np.random.default_rng(0).random(20) / 100:
        before = len(p.read(path)) // len(rows)
        reports, report = os.pipe()

        def append_forever():
            while True:
                p.append(path, rows)
                os.write(report, b".")

        child = in_child(append_forever)
        os.close(report)
        time.sleep(pause)
        os.kill(child, signal.SIGKILL)
        os.waitpid(child, 0)
        with open(reports, "rb") as pipe:
            finished = before + len(pipe.read())
        values = p.read(path)["v"].to_numpy().reshape(-1, len(rows))
        assert len(values) in (finished, finished + 1) and (values == np.arange(1000)).all()


def test_after_a_power_cut_the_last_whole_footer_is_found(path):
    p.write(path, pa.table({"v": [1]}))
    ends = [path.stat().st_size]
    for value in [2, 3]:
        p.append(path, pa.table({"v": [value]}))
        ends.append(path.stat().st_size)
    data = path.read_bytes()
    lost_group = patched(data, ends[1], bytes(32))
    for rest, values in [(data, [1, 2, 3]), (data[:-17], [1, 2]), (lost_group, [1, 2]), (data[: ends[1] - 17], [1])]:
        path.write_bytes(rest)
        assert p.read(path, after_power_cut=True)["v"].to_pylist() == values
    path.write_bytes(data[: ends[0] - 1])
    with pytest.raises(OSError, match="No whole footer"):
        p.read(path, after_power_cut=True)
