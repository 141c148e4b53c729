"""What is written to a table file comes back, and its bytes are those that other programs expect."""

import math
import struct

import numpy as np
import pyarrow as pa
import pytest
import second_writer as second
import vrel_probe as p
from random_columns import DIMENSION, as_read, exactly, random_column, typed_table, vectors
from second_writer import Group


def stored(path):
    return second.read_table(path.read_bytes())


def group_rows(path):
    return [int(line.split()[2]) for line in p.describe(path).splitlines() if line.startswith("group")]


def assert_reads_as(path, expected, positions=None):
    batch = p.read(path, positions=positions)
    batch.validate(full=True)
    for name, values in expected.items():
        assert exactly(batch[name]) == (values if positions is None else [values[i] for i in positions]), name


@pytest.mark.sanitize
@pytest.mark.parametrize("compression", ["none", "lz4", "zstd"])
@pytest.mark.parametrize("seed", range(6))
def test_every_type_comes_back(path, seed, compression):
    rng = np.random.default_rng([seed, len(compression)])
    expected = {kind: [] for kind in second.TYPES}
    for rows, write in zip(rng.choice([1, 15, 17, 200, 1500], 3), [p.write, p.append, p.append]):
        skipped = rng.integers(12)
        columns = {kind: (kind, random_column(rng, kind, skipped + rows)[skipped:]) for kind in second.TYPES}
        table = pa.Table.from_batches(typed_table(columns).to_batches(max_chunksize=700))
        write(path, table, *[compression] * (write is p.write))
        for kind, values in columns.values():
            expected[kind] += exactly(as_read(kind, values))

    count = len(expected["Bool"])
    assert_reads_as(path, {"_id": list(range(1, count + 1)), **expected})
    start = rng.integers(count)
    for positions in [range(start, count), [start], np.flatnonzero(rng.random(count) < 0.3), []]:
        assert_reads_as(path, expected, [int(position) for position in positions])

    theirs = stored(path)
    for position, kind in enumerate(second.TYPES):
        if kind.startswith("Float") and not kind.endswith("Vector"):
            assert exactly(pa.array(theirs.column(position), pa.float64())) == expected[kind]
        elif not kind.endswith(("Vector", "Blob")):
            assert theirs.column(position) == expected[kind]


@pytest.mark.parametrize("seed", range(3))
def test_large_groups_come_back(path, seed):
    rng = np.random.default_rng(seed)
    kinds = ["Bool", "Int64", "Timestamp", "Float32", "Float64", "String", "StringDict", "Binary"]
    columns = {kind: (kind, random_column(rng, kind, 100_000)) for kind in kinds}
    p.write(path, typed_table(columns), ["none", "lz4", "zstd"][seed])
    expected = {kind: exactly(as_read(kind, values)) for kind, values in columns.values()}
    assert_reads_as(path, expected)
    assert_reads_as(path, expected, list(range(5, 100_000, 77)))


def test_a_dictionary_tells_apart_texts_that_differ_in_one_byte(path):
    def texts(size):
        return [("x" * (row // 128 % size) + chr(row % 128)).ljust(size, "x") for row in range(20_000)]

    columns = {str(size): texts(size) for size in range(1, 21)}
    p.write(path, pa.table(columns))
    assert_reads_as(path, columns)


def test_types_in_which_columns_are_read(path):
    rng = np.random.default_rng(0)
    p.write(path, typed_table({kind: (kind, random_column(rng, kind, 3)) for kind in second.TYPES}))
    schema = p.read(path).schema
    vector = pa.list_(pa.field("item", pa.float32(), nullable=False), DIMENSION)
    assert schema.field(0) == pa.field("_id", pa.int64(), nullable=False)
    assert schema.types[1:] == [
        *[pa.int64(), pa.bool_(), *[pa.int64()] * 8, pa.float64(), pa.float64(), pa.string(), pa.binary(), pa.string()],
        *[pa.timestamp("us"), pa.date32(), vector, vector, pa.large_binary(), *[vector] * 7],
    ]


def floats_with(distinct, rows=40_000):
    """Starts with zeros, so that the first values don't give the dictionary away."""
    return [0.0] * 4096 + [float(i % distinct) for i in range(rows - 4096)]


@pytest.mark.parametrize(
    "values, tag, size",
    [
        ([7] * 15, 0, 129),
        ([7] * 16, 1, 29),
        (list(range(1000)), 2, 1268),
        ([5, 7] * 10, 2, 23),
        ([0, 2**43 - 1] * 500, 2, 5393),
        ([0, 2**45 - 1] * 500, 0, 8009),  # Packed, it would be just above 70 %.
        ([-(2**63), 2**63 - 1] * 8, 0, 137),
        ([0] * 92 + [1] * 92, 1, 41),  # Packed, it would be just as large.
        ([0] * 88 + [1] * 88, 2, 40),
        ([None, 10**18, 10**18 + 1, None] * 8, 2, 22),
        ([True] * 16, 0, 11),
        ([True] * 10_000, 3, 22),
        ([1.5] * 32_767, 0, 262_145),
        ([0.0, -0.0, math.nan, 1.0] * 8192, 5, 32_814),
        (floats_with(256), 5, 42_062),
        (floats_with(257), 5, 82_070),
        (floats_with(18_000), 0, 320_009),
        ([float(i) for i in range(2048)] + [0.0] * 40_000, 5, 100_494),
        ([float(i) for i in range(2049)] + [0.0] * 40_000, 0, 336_401),
        (["abc"] * 999, 0, 7014),
        (["abc"] * 1000, 4, 1037),
        ([f"{i:04}" for i in range(1000)], 0, 8021),
        ([f"{i % 255:04}" for i in range(2000)], 4, 4070),
        ([f"{i % 256:04}" for i in range(2000)], 4, 6078),
    ],
    ids=lambda value: f"{len(value)} from {value[0]}" if isinstance(value, list) else None,
)
def test_choice_of_encoding(path, values, tag, size):
    p.write(path, pa.table({"c": values}))
    table = stored(path)
    assert (table.groups[0].chunks[0][0], len(table.groups[0].chunks[0])) == (tag, size)
    assert repr(table.column(0)) == repr(values) == repr(p.read(path)["c"].to_pylist())


def test_files_are_those_of_the_second_writer_byte_for_byte(path):
    columns = [("t", "String"), ("n", "Int64")]
    table = pa.table({"t": ["a", "", "bc"], "n": [1, None, -3]})
    group = Group([1, 2, 3], [["a", "", "bc"], [1, None, -3]], zones={0: (0, 2, False), 1: (-3, 1, True)})
    for rows, groups, trailers in [(table, [group], 1), (pa.Table.from_batches([], table.schema), [Group()], 2)]:
        p.write(path, rows)
        (created,) = struct.unpack_from("<Q", path.read_bytes(), 56)
        assert path.read_bytes() == second.table_file(columns, groups, trailers=trailers, created=created)


def test_appending_leaves_every_byte_behind_the_header_alone(path):
    path.write_bytes(second.table_file([("x", "Float64")], [Group()], trailers=2) + b"left by a dead writer")
    before = path.read_bytes()
    p.append(path, pa.table({"x": [1.5, math.nan, None, -2.0]}))
    p.append(path, pa.table({"x": [math.nan], "added": ["text"]}))
    assert path.read_bytes()[256:].startswith(before[256:]) and path.read_bytes()[56:72] == before[56:72]
    table = stored(path)
    assert table.trailers == 2
    assert [group.zones for group in table.groups] == [
        {},
        {0: (-2.0, 1.5, True)},
        {0: (math.inf, -math.inf, False), 1: (4, 4, False)},
    ]
    assert p.read(path)["added"].to_pylist() == [None] * 4 + ["text"]


def test_a_group_is_replaced_in_its_place(path):
    def rows(*ids):
        return pa.table({"_id": pa.array(ids, pa.int64()), "v": pa.array([-i for i in ids], pa.int64())})

    p.write(path, rows(5, 3, 9))
    p.append(path, rows(10, 11))
    p.append(path, rows(4), replaces=0)
    assert p.read(path).to_pydict() == rows(4, 10, 11).to_pydict()
    p.append(path, rows(), replaces=1)
    p.append(path, rows(), replaces=0)
    assert group_rows(path) == [0]


def test_ids_ascend_within_every_group(path):
    p.write(path, pa.concat_tables(pa.table({"_id": ids, "v": ids}) for ids in [[5, 3, 9], [10], [1, 2]]))
    assert [(group.ids, group.columns[0]) for group in stored(path).groups] == [([3, 5, 9, 10],) * 2, ([1, 2],) * 2]


@pytest.mark.parametrize(
    "folder, ids, implicit",
    [(".vrel_tmp", [10, 11, 12], True), (".vrel_tmp", [10, 12, 13], False), (".vrel_tmp2", [10, 11, 12], False)],
)
def test_ids_are_implicit_only_in_temporary_tables(tmp_path, folder, ids, implicit):
    path = tmp_path / folder / "t.vrel"
    path.parent.mkdir()
    p.write(path, pa.table({"_id": ids, "v": ids}))
    assert stored(path).groups[0].implicit_ids == implicit
    assert p.read(path, positions=[0, 2])["_id"].to_pylist() == [ids[0], ids[2]]


@pytest.mark.parametrize(
    "rows, text_length, groups",
    [(70_000, 96, [65_536, 4464]), (70_000, 97, [32_768, 32_768, 4464]), (65_535, 120, [65_535])],
)
def test_wide_rows_get_smaller_groups(path, rows, text_length, groups):
    table = pa.table({"t": pa.repeat("x" * text_length, rows)})
    p.write(path, table)
    p.append(path, table)
    assert group_rows(path) == groups * 2


def test_only_a_single_row_passes_32_mib_and_none_above_256_mib_is_compressed(path):
    offsets = pa.py_buffer(np.array([0, 12, 24, 36, 37, 296, 297], np.int32) << 20)
    cells = pa.Array.from_buffers(pa.binary(), 6, [None, offsets, pa.py_buffer(bytes(297 << 20))])
    p.write(path, pa.table({"b": cells}), "zstd")
    assert group_rows(path) == [2, 2, 1, 1]
    assert 259 << 20 < path.stat().st_size < 260 << 20
    assert p.read(path)["b"] == cells


def test_a_value_of_4_gib_is_refused(path):
    buffers = [None, pa.py_buffer(np.array([0, 1 << 32])), pa.py_buffer(np.zeros(1 << 32, np.uint8))]
    with pytest.raises(OSError, match="4 GiB"):
        p.write(path, pa.table({"t": pa.Array.from_buffers(pa.large_string(), 1, buffers)}))
    assert not list(path.parent.iterdir())


def test_dictionaries_are_decided_anew_when_no_older_group_stays(path):
    repeated, distinct = pa.table({"t": ["same"] * 1000}), pa.table({"t": pa.array(range(65_536)).cast(pa.string())})
    p.write(path, repeated[:10])
    p.append(path, repeated)
    assert stored(path).columns == [("t", "String")]
    p.append(path, repeated[:0], replaces=1)
    p.append(path, repeated, replaces=0)
    p.append(path, distinct)
    table = stored(path)
    assert table.columns == [("t", "StringDict")]
    assert [group.chunks[0][0] for group in table.groups] == [4, 0]
    assert table.column(0) == p.read(path)["t"].to_pylist() == ["same"] * 1000 + distinct["t"].to_pylist()


def test_a_vector_column_takes_the_dimension_of_its_first_vectors(path):
    p.write(path, typed_table({"v": ("Float16Vector", pa.nulls(2))}))
    assert p.read(path)["v"] == pa.nulls(2, pa.string())
    p.append(path, pa.table({"v": vectors([[9, 9], [1, 2]], [True, False])}))
    assert p.read(path)["v"].to_pylist() == [None, None, None, [1, 2]]
    assert stored(path).groups[1].chunks[0] == b"\0" + second.plain("Float16Vector", [None, b"\0\x3c\0\x40"], 2)


@pytest.mark.parametrize(
    "rows, text",
    [
        ({"v": vectors([[1, 2, 3]])}, "dimension mismatch in column 'v': expected 2, got 3"),
        ({"v": vectors([[1, math.nan]])}, "vector values must be finite"),
        ({"v": ["text"]}, "Column 'v' of the type Int8Vector cannot store string"),
        ({"v": vectors([[1, 2]]), "n" * 65_536: [1]}, "column name of 65536 bytes is too long"),
    ],
)
def test_what_cannot_be_stored_is_refused(path, rows, text):
    p.write(path, typed_table({"v": ("Int8Vector", vectors([[1, 2]]))}))
    with pytest.raises(OSError, match=text):
        p.append(path, pa.table(rows))
    assert len(p.read(path)) == 1


def test_statistics_describe_exactly_one_state_of_the_file(path):
    columns = {"a": [1, None, 3], "b": [0.5, math.nan, None], "t": list("xyz"), "n": pa.nulls(3, "int64")}
    p.write(path, pa.table(columns))
    statistics = path.with_name("t.vrel.stats")
    entries = [("a", 2, 4, 1, 3, 1), ("b", 2, math.nan, 0.5, 0.5, 0)]
    assert statistics.read_bytes() == (
        b"VRELSTAT\2\0\0\0"
        + b"".join(second.sized("H", name) + second.pack("QdddB", *numbers) for name, *numbers in entries)
        + path.read_bytes()[76:84]
        + second.pack("Q", path.stat().st_ino)
    )
    p.append(path, pa.table({"a": [5]}))
    assert not statistics.exists()
    p.write(path, pa.table({"a": [5]}))
    p.write(path, pa.table({"a": ["no number"]}))
    assert not statistics.exists()


@pytest.mark.parametrize("codec", [0, 1, 2])
@pytest.mark.parametrize("index, tagged, trailers", [(True, True, 2), (False, True, 1), (False, False, 1)])
def test_files_of_the_second_writer_are_read_and_continued(path, codec, index, tagged, trailers):
    columns = [("n", "Int32"), ("t", "StringDict"), ("b", "Binary"), ("f", "Bool")]
    first = [[1, None, 3], ["x", "", None], [None, b"", b"\xff"], [True, None, False]]
    groups = [
        Group(),
        Group([7, 5, 6], first, deleted=(6,), tagged=tagged, codec=codec, zones={0: (-50, 50, False)}),
        Group([8, 9], [[4, 5], ["longer", "y"]], tagged=tagged, codec=codec, implicit_ids=True),
    ]
    path.write_bytes(second.table_file(columns, groups, index, trailers))
    expected = {
        "_id": [7, 5, 8, 9],
        "n": [1, None, 4, 5],
        "t": ["x", "", "longer", "y"],
        "b": [None, b"", None, None],
        "f": [True, None, None, None],
    }
    assert_reads_as(path, expected)
    p.append(path, pa.table({"n": [6]}))
    assert_reads_as(path, {name: values + [{"_id": 10, "n": 6}.get(name)] for name, values in expected.items()})
    bounds = [line.split("from ")[1] for line in p.describe(path).splitlines() if line.startswith("  n:")]
    assert bounds == ["-50 to 50, NULLs", "4 to 5", "6 to 6"]


ONE, TWO = second.pack("f", 1), second.pack("f", 2)


def plain(*arguments):
    return b"\0" + second.plain(*arguments)


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "kind, chunk, null_bits, expected",
    [
        ("Int64", b"\x09" + second.plain("Int64", [1, 2]), "00", [1, 2]),
        ("String", b"\x01" + second.plain("String", ["a"]), "0", ["a"]),
        ("String", b"\x04" + second.plain("String", ["a"]), "0", ["a"]),
        ("Int64", second.packed([-5] * 3, 0, -5), "000", [-5] * 3),
        ("Int64", second.packed([-1, 2**63 - 2, 7], 63, -1), "000", [-1, 2**63 - 2, 7]),
        ("Date", plain("Date", [2**32 + 5]), "0", [5]),
        ("Null", plain("Null", [7, 7, 7])[:-9], "001", [0, 0, None]),
        ("Float64", second.float_dictionary([1.5, 2.5], [1, 2, 0], 2), "000", [2.5, 0.0, 1.5]),
        ("StringDict", second.text_dictionary(["a", ""], [2, 0, 1, 3], 4), "0000", ["", None, "a", None]),
        ("StringDict", second.text_dictionary(["a"], [1, 0, 1]), "001", ["a", None, None]),
        ("StringDict", second.text_dictionary([b"\xff", "é"], [1, 2]), "00", ["", "é"]),
        ("String", plain("String", [b"\xc3", b"\xa9", "é"]), "000", ["", "", "é"]),
        ("String", plain("String", ["a", b"\0__NULL__\0"]), "01", ["a", None]),
        # A chunk with too many or too few rows.
        ("Int64", second.runs([1, 1, 2, 2, 3]), "000", [1, 1, 2]),
        ("Int64", second.runs([1, 1]), "000", [1, 1, None]),
        ("Int64", second.packed([4, 5], 1, 4), "000", [4, 5, None]),
        ("Bool", second.runs([True, 2, True, True], tag=3), "000", [True, False, True]),
        ("Bool", plain("Bool", [True]), "0" * 9, [True] + [None] * 8),
        ("Float64", second.float_dictionary([1.5], [0]), "00", [1.5, None]),
        ("String", plain("String", ["a"]), "00", ["a", None]),
        ("StringDict", second.text_dictionary(["a"], [1]), "00", ["a", None]),
        ("Float32Vector", plain("Float32Vector", [ONE, None, TWO], 1), "11010", [None, None, [1], None, [2]]),
        ("Float32Vector", plain("Float32Vector", [ONE, TWO], 1), "000", [[1], [2], None]),
        ("Float16Vector", plain("Float16Vector", [b"\0\x7c\1\0"], 2), "0", [[math.inf, 2**-24]]),
    ],
)
def test_odd_chunks(path, kind, chunk, null_bits, expected):
    cells = [None if bit == "1" else 0 for bit in null_bits]
    path.write_bytes(second.table_file([("c", kind)], [Group(list(range(1, len(cells) + 1)), [cells], {0: chunk})]))
    for positions in [None, [len(cells) - 1]]:
        column = p.read(path, positions=positions)["c"]
        column.validate(full=True)
        assert (column.view("int32") if kind == "Date" else column).to_pylist() == expected[-len(column) :]
        assert len(column) == len(positions or cells)


@pytest.mark.sanitize
def test_every_bit_width_is_unpacked(path):
    rng = np.random.default_rng(0)
    expected = {str(bits): [int(n) - 9 for n in rng.integers(0, 1 << bits, 1100)] for bits in range(64)}
    chunks = {bits: second.packed(values, bits, -9) for bits, values in enumerate(expected.values())}
    group = Group(list(range(1, 1101)), list(expected.values()), chunks, codec=1)
    path.write_bytes(second.table_file([(name, "Int64") for name in expected], [group]))
    assert_reads_as(path, expected)
    assert_reads_as(path, expected, list(range(3, 1100, 7)))
