"""Where blobs go by their size, and what a descriptor may and may not make a reader do."""

import hashlib
import zlib

import numpy as np
import pyarrow as pa
import pytest
import second_writer as second
import vrel_probe as p
from second_writer import Group, blob_descriptor, pack

INLINE, PACKED, OBJECT = 0, 1, 2


def blobs(*values):
    return pa.table({"b": pa.array(values, pa.large_binary())})


def object_name(value):
    return f"{hashlib.md5(value).hexdigest()}-{zlib.crc32(value):08x}-{len(value)}.blob"


def test_blobs_are_placed_by_their_size(path):
    small, medium, most, large = [np.random.default_rng(n).bytes(n) for n in [65_536, 65_537, 4 << 20, (4 << 20) + 1]]
    disguised = blob_descriptor(OBJECT, "../../secret")
    values = [small, medium, None, most, large, large, b"", disguised]
    p.write(path, blobs(*values[:2]), "lz4")
    p.append(path, blobs(*values[2:]))
    assert p.read(path)["b"].to_pylist() == values
    assert second.read_table(path.read_bytes()).column(0) == [
        blob_descriptor(INLINE, small, small),
        blob_descriptor(PACKED, pack("Q", 0), medium),
        None,
        blob_descriptor(PACKED, pack("Q", len(medium)), most),
        *[blob_descriptor(OBJECT, object_name(large), large)] * 2,
        blob_descriptor(INLINE, b""),
        blob_descriptor(INLINE, disguised, disguised),
    ]
    assert (path.parent / "t.blobs/packed.blob").read_bytes() == medium + most
    assert [file.name for file in (path.parent / "t.blobs/objects").iterdir()] == [object_name(large)]
    for row, value in enumerate(values, 1):
        for offset, length in [(5, 100), (len(value or "") - 4, 10), (len(value or ""), 1), (2**63, 2**63)]:
            assert p.read_blob(path, "b", row, max(offset, 0), length) == (value and value[offset : offset + length])


def test_a_half_written_object_is_not_reused(path):
    value = bytes(5 << 20)
    remains = path.parent / "t.blobs/objects" / object_name(value)
    remains.parent.mkdir(parents=True)
    remains.write_bytes(value[:1000])
    p.write(path, blobs(value))
    assert p.read(path)["b"].to_pylist() == [value]


def test_only_whole_values_are_verified(path):
    p.write(path, blobs(bytes(70_000)))
    (path.parent / "t.blobs/packed.blob").write_bytes(b"!" + bytes(69_999))
    assert p.read_blob(path, "b", 1, 0, 2) == b"!\0"
    with pytest.raises(OSError, match="Blob checksum mismatch"):
        p.read(path)


TIMED_NAME = f"{1:032x}-{2:016x}-{3:08x}-6.blob"


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "cell, outcome",
    [
        (b"no descriptor", b"no descriptor"),
        (blob_descriptor(INLINE, b"cut")[:-1], blob_descriptor(INLINE, b"cut")[:-1]),
        (blob_descriptor(OBJECT, TIMED_NAME, b"object"), b"object"),
        (blob_descriptor(PACKED, pack("Q", 2), b"cked"), b"cked"),
        (blob_descriptor(OBJECT, "../packed.blob", b"packed"), "Invalid dedicated blob object id"),
        (blob_descriptor(OBJECT, TIMED_NAME + "/../../packed.blob", b"packed"), "Invalid dedicated blob object id"),
        (blob_descriptor(OBJECT, TIMED_NAME, length=2**60), "Blob length mismatch"),
        (blob_descriptor(PACKED, pack("Q", 0), length=2**60), "Blob length mismatch"),
        (blob_descriptor(PACKED, pack("Q", 2**64 - 1), length=2), "Blob length mismatch"),
        (blob_descriptor(INLINE, b"short", length=6), "Blob length mismatch"),
        (blob_descriptor(PACKED, bytes(7)), "Invalid packed blob descriptor"),
        (blob_descriptor(3, "file:///etc/passwd"), "External blob URI descriptors are not materialized locally"),
        (blob_descriptor(4, b""), "Unknown blob descriptor mode"),
    ],
)
def test_cells_of_other_writers(path, cell, outcome):
    (path.parent / "t.blobs/objects").mkdir(parents=True)
    (path.parent / "t.blobs/objects" / TIMED_NAME).write_bytes(b"object")
    (path.parent / "t.blobs/packed.blob").write_bytes(b"packed")
    path.write_bytes(second.table_file([("b", "Blob")], [Group([1], [[cell]])]))
    for read in [lambda: p.read(path)["b"][0].as_py(), lambda: p.read_blob(path, "b", 1, 0, 100)]:
        if isinstance(outcome, bytes):
            assert read() == outcome
        else:
            with pytest.raises(OSError, match=outcome):
                read()
