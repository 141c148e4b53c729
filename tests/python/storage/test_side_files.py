"""Side files, catalogs and registries as another program would write them, whole and damaged."""

import itertools
import random
import zlib

import pyarrow as pa
import pytest
import vrel_probe as p
from second_writer import Group, array, pack, schema_block, sized, table_file

COLUMNS = [("n", "Int8"), ("x", "Float64"), ("text", "String"), ("flag", "Bool")]
STORED = table_file(COLUMNS, [Group([1, 2, 3], [[1, 2, 3], [None] * 3, ["a", "b", "c"], [None] * 3])])


def summed(data):
    return data + pack("I", zlib.crc32(data))


def delta(*ids):
    groups = [
        ("n", array("q", ids)),
        ("x", array("d", ids)),
        ("text", sized("I", "d") * len(ids)),
        ("flag", b"\1" * len(ids)),
    ]
    return (
        pack("Q", len(ids))
        + array("Q", ids)
        + b"".join(pack("I", 1) + sized("H", name) + cells for name, cells in groups)
    )


def log(*records, owner=1, version=2):
    return b"VRELWAL\0" + pack("IQI", version, 4, owner) + b"".join(map(summed if version > 1 else bytes, records))


def record(kind, *payload):
    return pack("Bq", kind, 1_700_000_000) + sized("I", b"".join(payload))


def row(n):
    return pack("I", 1) + sized("H", "n") + (b"\4" + sized("I", n) if isinstance(n, str) else pack("Bq", 2, n))


def insert(id, n, transaction=0):
    return record(8, pack("QQ", id, transaction), row(n)) if transaction else record(1, pack("Q", id), row(n))


def update(id, value, transaction, column="n"):
    return record(10, pack("QQI", id, transaction, 1), sized("H", column), sized("I", value))


def begin(transaction, *tables):
    return record(
        5, pack("Q", transaction), *([pack("H", len(tables))] + [sized("H", t) for t in tables]) * bool(tables)
    )


def commit(transaction):
    return record(6, pack("Q", transaction))


def store(deleted, *cells):
    records = [pack("Q", id) + sized("Q", column) + value + pack("QQ", 1, 0) for id, column, value in cells]
    return pack("Q", len(deleted)) + array("Q", deleted) + pack("Q", len(cells)) + b"".join(records) + pack("Q", 2)


def catalog(*names, generation=1, capacity=1024):
    slots = b"".join(summed(sized("I", name).ljust(132, b"\0")) if name else bytes(136) for name in names)
    head = b"VRLTBL02" + pack("IIQII", 2, capacity, generation, sum(map(bool, names)), max(len(names) - 1, 0))
    return (head + slots).ljust(32 + 136 * capacity, b"\0")


def registry(generation=1, **schemas):
    entries = b"".join(
        summed(pack("II", len(name), len(block)) + name.encode() + block) for name, block in schemas.items()
    )
    return (b"VRLSCM01" + pack("IIII", 1, len(schemas), 24 + len(entries), generation) + entries).ljust(262168, b"\0")


def lay_out(directory, files):
    """Takes a name without "vrel" as a suffix of the table file, and None for no file."""
    directory.mkdir(exist_ok=True)
    for name, data in ({"t.vrel": STORED} | files).items():
        if data is not None:
            (directory / (name if "vrel" in name else "t.vrel" + name)).write_bytes(data)
    return p.Database(directory)


def numbers(table):
    return list(zip(*table.read(["_id", "n"]).to_pydict().values()))


BASE = {1: 1, 2: 2, 3: 3}
REPEATED = log(update(1, pack("Bq", 5, 9), 0), owner=0)
MULTI_TABLE = [begin(7, "first.vrel", "t.vrel"), insert(4, 40, 7)]
NOTED = log(insert(4, 40), begin(1), record(9, pack("QQ", 2, 1)), commit(1), owner=0)
EVERYTHING = {
    ".delta": delta(4, 7) + delta(8),
    ".deltastore": store(
        [2, 7], (1, "n", pack("Ib", 2, 5)), (3, "n", pack("Iq", 5, 6)), (1, "text", pack("I", 12) + sized("Q", "é"))
    ),
    ".wal": log(
        record(4, pack("QI", 5, 2), row(50), row(60)),
        begin(9),
        update(3, b"\0", 9),
        record(9, pack("QQ", 6, 9)),
        commit(9),
    ),
}

CASES = {
    "rows by id, the log over the store": (EVERYTHING, {1: 5, 3: None, 4: 4, 5: 50, 8: 8}),
    "delta cut short": ({".delta": delta(4) + delta(5)[:-1]}, BASE | {4: 4}),
    "delta with zeros behind": ({".delta": delta(4) + bytes(100)}, BASE | {4: 4}),
    "delta with the id 0": ({".delta": delta(4) + delta(5, 0) + delta(6)}, BASE | {4: 4}),
    "stale note of the highest id": ({".delta": delta(4, 5), ".delta.meta": pack("Q", 4)}, BASE | {4: 4, 5: 5}),
    "log header cut short": ({".wal": log()[:10]}, BASE),
    "bad checksum at the end": ({".wal": log(insert(4, 40)) + insert(5, 50) + b"crc!"}, BASE | {4: 40}),
    "bad record type at the end": ({".wal": log(insert(4, 40), record(11, bytes(16)))}, BASE | {4: 40}),
    "no checksums, longer payloads": (
        {".wal": log(record(3, bytes(8)), record(2, pack("QI", 1, 0)), version=1)},
        {2: 2, 3: 3},
    ),
    "no Commit": ({".wal": log(insert(4, 40), begin(7), insert(5, 50, 7))}, BASE | {4: 40}),
    "a number that starts again": (
        {".wal": log(begin(1), insert(4, 40, 1), begin(1), insert(5, 50, 1), commit(1), owner=0)},
        BASE | {5: 50},
    ),
    "Abort": ({".wal": log(begin(1), insert(4, 40, 1), record(7, pack("Q", 1)), commit(1))}, BASE),
    "a small integer as text": (
        {".wal": log(insert(4, '{"Int8":-5}'), insert(5, "many"), owner=0)},
        BASE | {4: -5, 5: None},
    ),
    "rows that are stored elsewhere too": (
        {".delta": delta(4), ".wal": log(insert(3, 30), insert(4, 40), insert(5, 50), owner=0)},
        BASE | {4: 4, 5: 50},
    ),
    "late rows in a log of ours": (
        {"t.vrel": table_file(COLUMNS, [Group([5], [[5]])]), ".wal": log(insert(4, 40))},
        {5: 5, 4: 40},
    ),
    "the note skips records": (
        {".wal": REPEATED + summed(insert(4, 40)), ".wal.meta": pack("Q", len(REPEATED))},
        BASE | {4: 40},
    ),
    "the note skips no insert and no deletion": (
        {".wal": NOTED + summed(insert(5, 50)), ".wal.meta": pack("Q", len(NOTED))},
        {1: 1, 3: 3, 4: 40, 5: 50},
    ),
    "the note skips the whole log": ({".wal": NOTED, ".wal.meta": pack("Q", len(NOTED))}, BASE),
    "uncommitted rows at the end of the delta": (
        {
            ".delta": delta(4) + delta(5, 6) + delta(7) + delta(8),
            ".wal": log(begin(1), *(insert(id, 0, 1) for id in [4, 6, 7, 8]), owner=0),
        },
        BASE | {4: 4, 5: 5, 6: 6},
    ),
    "the note names no record": ({".wal": REPEATED, ".wal.meta": pack("Q", 30)}, BASE | {1: 9}),
    "the store deletes an id to come": ({".deltastore": store([1, 4, 99])}, {2: 2, 3: 3}),
    "decided in another log": (
        {".wal": log(*MULTI_TABLE), "first.vrel.wal": log(MULTI_TABLE[0], commit(7))},
        BASE | {4: 40},
    ),
    "not decided there": ({".wal": log(*MULTI_TABLE), "first.vrel.wal": log(MULTI_TABLE[0])}, BASE),
    "compacted, but not yet removed": (
        EVERYTHING | {"t.vrel": table_file(COLUMNS, [Group([1], [[1]])], flags=0x300)},
        {1: 1},
    ),
    "no table file": (
        EVERYTHING | {"t.vrel": None, ".vrel_tables": catalog("t"), ".vrel_schemas": registry(t=schema_block(COLUMNS))},
        {},
    ),
}


@pytest.mark.sanitize
@pytest.mark.parametrize("case", CASES)
def test_side_files_are_read_and_carried_on(tmp_path, case):
    files, expected = CASES[case]
    table = lay_out(tmp_path / "d", files).table("t")
    assert numbers(table) == list(expected.items())

    plain, with_nulls = table.insert([{"n": 0, "x": 0, "text": "", "flag": True}]) + table.insert([{"n": 1}])
    assert plain > max(expected, default=0) and not list(tmp_path.glob("d/*.meta"))
    written = {"t.vrel": None} | {path.name: path.read_bytes() for path in tmp_path.glob("d/t.vrel*")}
    for each in [table, lay_out(tmp_path / "copy", written).table("t")]:
        assert numbers(each) == list((expected | {plain: 0, with_nulls: 1}).items())


def test_what_we_write_has_the_same_bytes(tmp_path):
    table = lay_out(tmp_path, {}).table("t")
    table.insert([{"n": n, "x": n, "text": "d", "flag": True} for n in [4, 5]])
    assert (tmp_path / "t.vrel.delta").read_bytes() == delta(4, 5)

    table.change(updates={1: {"n": 9}}, deletes=[2])
    written = (tmp_path / "t.vrel.wal").read_bytes()
    seconds, number = written[25:33], int.from_bytes(written[37:45], "little")
    records = [begin(number), update(1, pack("Bq", 5, 9), number), record(9, pack("QQ", 2, number)), commit(number)]
    assert number != 0 and written[20:] == log(*(each[:1] + seconds + each[9:] for each in records))[20:]


def test_bulk_changes_keep_what_the_store_holds(tmp_path):
    ids = range(1, 400_001)
    p.write(tmp_path / "t.vrel", pa.table({"n": ids, "text": pa.nulls(len(ids), "string")}))
    unchanged = (tmp_path / "t.vrel").read_bytes()
    float32, document = pack("If", 10, 0.1), pack("I", 16) + sized("Q", '{"a":1}')
    both = pack("IQ", 19, 2) + float32 + document
    earlier = store([4], (1, "text", float32), (2, "text", document), (3, "text", both), (5, "n", pack("Iq", 5, 7)))
    table = lay_out(tmp_path, {"t.vrel": None, ".deltastore": earlier}).table("t")
    table.delete(ids[9::10])
    table.set_column(ids[4::12], "n", -1)
    table.delete(ids[7::10])

    written = {path.name: path.read_bytes() for path in tmp_path.glob("t.vrel*")}
    assert written["t.vrel"] == unchanged and "t.vrel.wal" not in written
    rows = lay_out(tmp_path / "copy", written).table("t").read()
    assert rows["n"].to_pylist() == [-1 if id % 12 == 5 else id for id in ids if id != 4 and id % 10 not in (0, 8)]
    assert rows["text"][:4].to_pylist() == ["0.1", '{"a":1}', '[0.1, {"a":1}]', None]


def test_columns_that_only_the_delta_has_join_the_table(tmp_path):
    files = {
        "t.vrel": table_file([("stored", "Int64")], [Group([1], [[7]])]),
        ".delta": delta(2, 3),
        ".wal": log(update(3, pack("Bq", 5, 9), 0)),
    }
    expected = {"n": [None, 2, 9], "x": [None, 2.0, 3.0], "text": [None, "d", "d"], "flag": [None, True, True]}
    table = lay_out(tmp_path, files).table("t")
    assert table.read(list(expected)).to_pydict() == expected
    table.compact()
    assert p.read(tmp_path / "t.vrel").to_pydict() == {"_id": [1, 2, 3], "stored": [7, None, None], **expected}


def test_a_column_of_the_type_null_takes_nothing_else(tmp_path):
    table = lay_out(tmp_path, {"t.vrel": table_file([("z", "Null")], [Group([1], [[None]])])}).table("t")
    for change in [lambda: table.insert([{"z": 4}, {"z": 5}]), lambda: table.update({1: {"z": 4}})]:
        with pytest.raises((OSError, ValueError), match="Column 'z' has the type Null and holds no values"):
            change()
    table.insert([{"z": None}])
    table.compact()
    assert table.read().to_pydict() == {"_id": [1, 2], "z": [None, None]}


def test_the_catalog_is_seeded_once_and_reuses_its_slots(tmp_path):
    database = lay_out(tmp_path, {"a.vrel": STORED, "upper.vrel.VREL": b""})
    assert database.tables() == ["a", "t"] and not (tmp_path / ".vrel_tables").exists()
    steps = [
        (lambda: database.create("c", dict(COLUMNS)), catalog("a", "t", "c", generation=2)),
        (lambda: database.drop("a"), catalog("", "t", "c", generation=3)),
        (lambda: database.create("d", dict(COLUMNS)), catalog("d", "t", "c", generation=4)),
        (lambda: database.drop("c"), catalog("d", "t", generation=5)),
    ]
    for step, expected in steps:
        step()
        assert (tmp_path / ".vrel_tables").read_bytes() == expected
    assert (tmp_path / ".vrel_schemas").read_bytes() == registry(3, d=schema_block(COLUMNS))


def test_a_footer_without_constraints_takes_the_declared_ones(tmp_path):
    files = {".vrel_schemas": registry(t=schema_block(COLUMNS, constraints=b"\0\0\1\0"))}
    table = lay_out(tmp_path, files).table("t")
    assert table.constrained_columns() == ["text"]
    table.drop_column("text")
    table.add_column("text", "String")
    assert table.constrained_columns() == []


def test_a_stored_check_that_cannot_be_computed_lets_every_row_pass(tmp_path):
    checks = bytes(4) + b"\xce" + b"".join(sized("H", text) for text in ["n > 0", "x >", "missing = 1", ""])
    sql = lay_out(tmp_path, {".vrel_schemas": registry(t=schema_block(COLUMNS, checks))}).session().sql
    sql("INSERT INTO t (n) VALUES (4); ALTER TABLE t DROP COLUMN flag")
    with pytest.raises(RuntimeError, match="CHECK constraint violated: n > 0"):
        sql("INSERT INTO t (n) VALUES (0)")


def test_a_damaged_table_does_not_stop_the_writers_of_another(tmp_path):
    assert lay_out(tmp_path, {"broken.vrel": STORED[:300]}).table("t").delete([1]) == 1


def test_a_header_that_got_ahead_of_its_footer_falls_back_to_the_last(tmp_path):
    lay_out(tmp_path / "d", {}).table("t").add_column("later", "Int64")
    data = (tmp_path / "d/t.vrel").read_bytes()[:256] + STORED[256:]
    table = lay_out(tmp_path / "cut", {"t.vrel": data, ".delta": delta(4)}).table("t")
    assert numbers(table) == list((BASE | {4: 4}).items())
    table.insert([{"n": 5}])
    assert len(p.read(tmp_path / "cut/t.vrel")) == 4


def flipped(data, position):
    return data[:position] + bytes([data[position] ^ 1]) + data[position + 1 :]


LISTED = {"t.vrel": None, ".vrel_tables": catalog("t")}
ERRORS = [
    ({".wal": b"VRELWAX\0" + log()[8:]}, "Invalid WAL header"),
    ({".wal": log(insert(4, 40)) + insert(5, 50) + b"crc!" + summed(insert(6, 60))}, "WAL record CRC mismatch"),
    ({".wal": log(record(11, bytes(16)), insert(5, 50), owner=0)}, "Invalid record type"),
    *(
        ({".wal": log(bad, insert(5, 50))}, message)
        for bad, message in [
            (record(10, pack("QQ", 1, 0)), "Truncated UPDATE record"),
            (update(1, b"", 0), "Empty UPDATE value"),
            (update(1, b"\x14", 0), "Invalid UPDATE value tag"),
            (update(1, b"\5", 0), "Truncated UPDATE value"),
            (update(1, pack("Bqx", 5, 9), 0), "UPDATE value has trailing bytes"),
        ]
    ),
    ({".deltastore": b""}, "t.vrel.deltastore"),
    ({".deltastore": store([], (1, "n", pack("I", 20)))}, "t.vrel.deltastore"),
    ({".deltastore": store([], (1, "n", pack("IQ", 19, 1) * 100_000))}, "t.vrel.deltastore"),
    ({"t.vrel": STORED[: len(STORED) * 3 // 4]}, "Corrupt|runcated"),
    ({".vrel_tables": catalog()[:20]}, r"table catalog .*\.vrel_tables is truncated"),
    ({".vrel_tables": flipped(catalog(), 0)}, "has an invalid magic header"),
    ({".vrel_tables": flipped(catalog("t"), 40)}, r"failed its checksum \(corrupt or tampered\)"),
    ({".vrel_tables": catalog(b"\xff")}, "table catalog name is not UTF-8"),
    (LISTED | {".vrel_schemas": registry()[:23]}, r"table schema .*\.vrel_schemas is truncated"),
    (LISTED | {".vrel_schemas": flipped(registry(), 8)}, "has an unsupported version"),
    (LISTED | {".vrel_schemas": flipped(registry(t=schema_block(COLUMNS)), 40)}, "failed its checksum"),
]


@pytest.mark.sanitize
@pytest.mark.parametrize("files, message", ERRORS, ids=itertools.count())
def test_a_file_that_cannot_be_understood_is_an_error_and_stays(tmp_path, files, message):
    database = lay_out(tmp_path, files)
    before = {path: path.read_bytes() for path in tmp_path.iterdir()}
    for use in [lambda table: table.read(), lambda table: table.delete([1])]:
        with pytest.raises(OSError, match=message):
            use(database.table("t"))
    assert all(path.read_bytes() == data for path, data in before.items())
    database.drop_all()
    assert database.tables() == [] and database.create("t", {}).count() == 0


@pytest.mark.parametrize(
    "files, message",
    [
        ({".vrel_tables": catalog("t", "u", capacity=2)}, r"table catalog .* is full \(2 tables\)"),
        ({".vrel_schemas": registry(u=bytes(262144 - 13))}, "table schema registry .* is full"),
    ],
    ids=["catalog", "registry"],
)
def test_a_full_list_refuses_another_table(tmp_path, files, message):
    database = lay_out(tmp_path, files)
    before = database.tables()
    with pytest.raises(OSError, match=message):
        database.create("v", dict(COLUMNS), [{"n": 1}])
    assert database.tables() == before and not (tmp_path / "v.vrel").exists()


@pytest.mark.sanitize
def test_random_damage_gives_an_error_or_a_table_that_works(tmp_path):
    rng = random.Random(1)
    unsummed_log = log(
        *MULTI_TABLE, commit(7), update(1, b"\x13\1\0\0\0\x10\2\0\0\0{}", 0, "text"), insert(9, "x"), version=1
    )
    whole = EVERYTHING | {
        ".wal": unsummed_log,
        ".vrel_tables": catalog("t", capacity=2),
        ".vrel_schemas": registry(t=schema_block(COLUMNS))[:99],
    }
    for turn in range(300):
        data = bytearray(whole[name := rng.choice(list(whole))])
        for _ in range(rng.randint(1, 3)):
            data[rng.randrange(len(data))] = rng.choice([0, 1, 0xFF, rng.randrange(256)])
        try:
            table = lay_out(tmp_path / str(turn), whole | {name: bytes(data)}).table("t")
            rows = table.read()
        except OSError:
            continue
        rows.validate(full=True)
        table.compact()
        assert table.read(["_id", "n", "text"]) == rows.select(["_id", "n", "text"]) and table.count() == len(rows)


def test_changes_find_their_rows_in_a_group_whose_ids_are_out_of_order(tmp_path):
    (tmp_path / "t.vrel").write_bytes(table_file([("n", "Int64")], [Group([1, 4, 3, 2], [[10, 40, 30, 20]])]))
    table = p.Database(tmp_path).table("t")
    table.set_column([1, 4], "n", 0)
    table.delete([1, 2])
    assert table.read().to_pydict() == {"_id": [4, 3], "n": [0, 30]}
