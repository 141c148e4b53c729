"""Tables change, and give the same rows wherever those lie."""

import itertools
import shutil

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from random_columns import DIMENSION, as_read, exactly, random_column, vectors
from second_writer import read_table

PLAIN_KINDS = ["Int64", "Float64", "String", "Bool", "Date", "Timestamp"]
OTHER_KINDS = ["Binary", "Blob", "Float32Vector", "Float16Vector", "Int8Vector", "TurboQuant3Vector"]


@pytest.fixture(params=["files", "memory"])
def database(request, tmp_path):
    database = p.Database(tmp_path / "d" if request.param == "files" else f"quorvane_memory:{tmp_path}")
    yield database
    database.close()


def rows_of(batch):
    """Returns {id: {column: value}}, in the order of the batch."""
    columns = {name: exactly(values) for name, values in zip(batch.schema.names, batch.columns)}
    return {
        id: {name: values[row] for name, values in columns.items() if name != "_id"}
        for row, id in enumerate(columns["_id"])
    }


def side_files(directory):
    return {path.suffix for path in directory.glob("t.vrel.*")} - {".lock", ".stats"}


class Model:
    """Makes random changes to a table and to a dict."""

    def __init__(self, database, rng):
        self.rng, self.rows, self.names = rng, {}, (f"c{number}" for number in itertools.count())
        self.choices = PLAIN_KINDS + OTHER_KINDS * int(rng.integers(2))
        self.kinds = {next(self.names): str(kind) for kind in rng.choice(self.choices, 4)}
        self.table = database.create("t", self.kinds)
        assert self.table.set_compression(str(rng.choice(["none", "lz4", "zstd"])))

    def values(self, name, count):
        given = random_column(self.rng, self.kinds[name], count)
        return given, exactly(as_read(self.kinds[name], given))

    def some_ids(self):
        return self.rng.integers(1, max(self.rows, default=0) + 3, self.rng.choice([1, 3, 400])).tolist()

    def insert(self):
        count = int(self.rng.choice([1, 1, 4, 300]))
        columns = {name: self.values(name, count) for name in self.kinds}
        for row, id in enumerate(self.table.insert(pa.table({name: given for name, (given, _) in columns.items()}))):
            assert id > max(self.rows, default=0)
            self.rows[id] = {name: read[row] for name, (_, read) in columns.items()}

    def insert_into_memtable(self):
        row = {name: 7 if kind == "Int64" else None for name, kind in self.kinds.items()}
        if id := self.table.insert_into_memtable(row):
            self.rows[id] = row

    def update(self):
        ids, name = self.some_ids(), str(self.rng.choice(list(self.kinds)))
        given, read = self.values(name, len(ids))
        assert self.table.set_column(ids, name, given) == len(self.rows.keys() & ids)
        self.rows |= {id: self.rows[id] | {name: value} for id, value in zip(ids, read) if id in self.rows}

    def delete(self):
        ids = self.some_ids()
        assert self.table.delete(ids) == len([self.rows.pop(id) for id in self.rows.keys() & ids])

    def add_column(self):
        name = next(self.names)
        self.kinds[name] = str(self.rng.choice(self.choices))
        self.table.add_column(name, self.kinds[name])
        self.rows = {id: row | {name: None} for id, row in self.rows.items()}

    def rename_column(self):
        old, new = next(iter(self.kinds)), next(self.names)
        self.table.rename_column(old, new)
        renamed = lambda cells: {new if name == old else name: cell for name, cell in cells.items()}
        self.kinds, self.rows = renamed(self.kinds), {id: renamed(row) for id, row in self.rows.items()}

    def drop_column(self):
        if len(self.kinds) > 1:
            self.table.drop_column(name := str(self.rng.choice(list(self.kinds))))
            del self.kinds[name]
            self.rows = {id: {name: row[name] for name in self.kinds} for id, row in self.rows.items()}

    def compact(self):
        self.table.compact()


@pytest.mark.parametrize("seed", [pytest.param(0, marks=pytest.mark.sanitize), *range(1, 10), 23, 30])
def test_random_changes_give_the_rows_of_a_model(database, tmp_path, seed):
    model = Model(database, rng := np.random.default_rng(seed))
    row_changes = [model.insert] * 4 + [model.update] * 4 + [model.insert_into_memtable] * 2
    row_changes += [model.delete, model.compact]
    for step in range(12):
        earlier, earlier_rows = model.table.snapshot(), dict(model.rows)
        for change in rng.choice(row_changes, rng.integers(1, 9)):
            change()
        snapshot, rows = model.table.snapshot(), model.rows
        assert list(rows_of(snapshot.read()).items()) == list(rows.items())
        assert rows_of(earlier.read()) == earlier_rows and model.table.count() == len(rows)
        ids = model.some_ids()
        assert snapshot.read(["_id"], ids)["_id"].to_pylist() == [id for id in ids if id in rows]
        for name in model.kinds:
            assert snapshot.count_nulls(name) == sum(row[name] is None for row in rows.values())
        updated = [id for id in rows if id in earlier_rows and rows[id] != earlier_rows[id]]
        assert snapshot.changed_since(earlier) == (
            sorted(rows.keys() - earlier_rows),
            updated,
            sorted(earlier_rows.keys() - rows),
        )

        if step % 3 == 2 and (tmp_path / "d").exists():
            model.table.flush()
            assert rows_of(p.Database(shutil.copytree(tmp_path / "d", tmp_path / str(step))).table("t").read()) == rows
        if rng.random() < 0.4:
            rng.choice([model.add_column, model.rename_column, model.drop_column])()


ROUTES = [
    ("fast", lambda t: t.insert([{"n": 1, "text": "a"}] * 2), {".delta"}),
    ("safe", lambda t: t.insert([{"n": 1, "text": "a"}]), {".delta"}),
    ("safe", lambda t: t.insert([{"n": 1, "text": "a"}] * 2), {".wal"}),
    ("fast", lambda t: t.insert([{"n": 1}]), {".wal"}),
    ("fast", lambda t: t.change(updates={1: {"n": None}}, deletes=[2]), {".wal"}),
    ("fast", lambda t: t.delete(range(1, 200_000, 2)), {".deltastore"}),
    ("fast", lambda t: t.set_column(range(1, 400_000, 12), "n", -1), {".deltastore"}),
    ("fast", lambda t: t.set_column(range(1, 40_000), "n", -1), set()),
    ("fast", lambda t: t.insert(pa.table({"n": range(200_000)})), set()),
    ("fast", lambda t: [t.insert([{"n": 1, "text": "a" * 1_000_000}]) for _ in range(11)], set()),
    ("fast", lambda t: [t.insert([{"text": "a" * 1_000_000}]) for _ in range(11)], set()),
    # The log lies over the store, so its update of row 1 would hide the later one.
    ("fast", lambda t: (t.update({1: {"n": 5}}), t.set_column(range(1, 400_000, 12), "n", -1)), {".wal"}),
    (
        "fast",
        lambda t: (
            t.insert([{"n": 1, "text": "a"}]),
            t.add_column("x", "Int64"),
            t.insert([{"n": 1, "text": "a", "x": 1}]),
        ),
        {".delta", ".wal"},
    ),
]


@pytest.mark.parametrize("level, change, files", ROUTES)
def test_a_change_goes_to_the_file_that_suits_its_size(tmp_path, level, change, files):
    rows = pa.table({"n": np.arange(400_000), "text": pa.repeat("old", 400_000)})
    tables = [p.Database(d, level).create("t", {}, rows) for d in [tmp_path / "d", f"quorvane_memory:{tmp_path}"]]
    for table in tables:
        change(table)
    assert side_files(tmp_path / "d") == files
    assert (
        p.Database(shutil.copytree(tmp_path / "d", tmp_path / "copy")).table("t").read()
        == tables[0].read()
        == tables[1].read()
    )
    p.Database(f"quorvane_memory:{tmp_path}").close()


def test_many_ids_may_come_in_any_order_and_repeat(database):
    rng, expected = np.random.default_rng(0), dict.fromkeys(range(1, 150_001), -1)
    table = database.create("t", {}, pa.table({"n": list(expected.values())}))
    deleted, updated = rng.integers(1, 160_000, (2, 200_000)).tolist()
    table.set_column(updated, "n", pa.array(range(len(updated))))
    table.delete(deleted)
    expected |= {id: n for n, id in enumerate(updated) if id in expected}
    rows = table.read()
    assert dict(zip(rows["_id"].to_pylist(), rows["n"].to_pylist())) == {
        id: expected[id] for id in expected.keys() - deleted
    }


def test_a_write_that_changes_nothing_writes_nothing(tmp_path):
    table = p.Database(tmp_path).create(
        "t", {"n": "Float64", "b": "Blob"}, [{"n": float("nan"), "b": b"x"}, {"n": 0.0}]
    )
    epoch = table.epoch()
    assert table.update({1: {"n": float("nan"), "b": b"x"}, 2: {"b": None}, 9: {"n": 1.0}}) == 2
    assert (table.delete([0, 9]), table.insert([]), table.epoch(), side_files(tmp_path)) == (0, [], epoch, set())
    assert table.change([{"n": 1.0}], {2: {"n": -0.0}}, [1, 1]) == [3] and table.epoch() == epoch + 1


def test_blocks_and_groups_stay_few(tmp_path):
    table = p.Database(tmp_path).create("t", {"n": "Int64"})
    for n in range(2000):
        table.insert([{"n": n}])
        assert table.snapshot().segments()[1] <= 20
        if n >= 1900:
            table.compact()
    assert table.snapshot().segments()[0] <= 8 and table.read()["n"].to_pylist() == list(range(2000))


def test_a_compaction_gives_updated_columns_new_bounds_and_keeps_the_others(tmp_path):
    database = p.Database(tmp_path)
    rows = pa.table({"text": ["a", "b"] * 1000, "n": range(2000), "x": np.arange(2000) / 2, "tail": ["z"] * 2000})
    table = database.create("t", {}, rows)
    table.update({1: {"text": "long" * 50, "x": -1.0}, 2: {"x": None}})
    patched = table.read()
    table.compact()
    assert table.read() == patched == p.read(tmp_path / "t.vrel")
    for test, count in [("x < 0", 1), (f"text = '{'long' * 50}'", 1), ("n > 1997", 2), ("tail = 'z'", 2000)]:
        assert database.session().sql(f"SELECT COUNT(*) FROM t WHERE {test}")[0].to_pylist() == [count]


def test_a_file_that_is_mostly_dead_is_written_anew(tmp_path):
    table = p.Database(tmp_path).create("t", {}, pa.table({"v": vectors(np.ones((130_000, 256), np.float32))}))
    before, size = table.snapshot(), (tmp_path / "t.vrel").stat().st_size
    table.delete(range(1, 130_001, 3))
    assert side_files(tmp_path) == {".deltastore"}
    table.delete(range(130_000 - 1, 0, -3))
    assert (tmp_path / "t.vrel").stat().st_size < size / 2 and side_files(tmp_path) == set()
    assert table.insert([{"v": None}]) == [130_001] and len(before.read(["v"], [1, 130_000])) == 2


@pytest.mark.parametrize("creating", [False, True])
def test_a_long_load_appears_whole_or_not_at_all(tmp_path, creating):
    database = p.Database(tmp_path)
    good = pa.record_batch({"v": vectors(np.ones((70_000, 256))), "n": np.zeros(70_000)})
    bad = pa.record_batch({"v": good["v"][:1], "n": [1e30]})
    columns = {"v": "Float32Vector", "n": "Int8"}
    load = lambda rows: database.create("t", columns, rows) if creating else database.table("t").load(rows)
    if not creating:
        database.create("t", columns).insert([{"n": 1}])
    with pytest.raises(OSError, match="column 'n'"):
        load(pa.Table.from_batches([good, bad]))
    assert database.tables() == [] if creating else database.table("t").count() == 1
    load(pa.Table.from_batches([good, good[:5]]))
    assert database.table("t").read(["n"])["n"].to_pylist() == [1] * (not creating) + [0] * 70_005
    assert side_files(tmp_path) == set()


def test_new_columns_join_in_the_order_of_their_kinds(database):
    table = database.create("t", {"old": "Float64"}, [{"old": 1}])
    row = {"flag": True, "bytes": b"x", "text": "a", "_id": 77, "float": 0.5, "integer": 1}
    assert table.insert(pa.Table.from_pylist([row])) == [2]
    assert table.read().schema.names == ["_id", "old", "integer", "float", "text", "bytes", "flag"]
    assert table.read().to_pylist()[0] == dict.fromkeys(row) | {"_id": 1, "old": 1.0}


def test_quantized_copies_follow_their_source(database):
    given = vectors(np.random.default_rng(1).normal(size=(4, DIMENSION)), [False, False, False, True])
    table = database.create("t", {"v": "Float32Vector"}, pa.table({"v": given[:1]}))
    table.add_column("q", "Int8Vector", source="v")
    table.rename_column("v", "w")
    table.insert(pa.table({"w": given[:3]}))
    table.set_column([2, 3, 4], "w", given[1:])
    for _ in range(2):
        assert table.read()["q"] == as_read("Int8Vector", given)
        table.compact()
    table.drop_column("q")
    table.drop_column("w")
    assert table.read().to_pydict() == {"_id": [1, 2, 3, 4]}


REFUSALS = [
    (lambda t: t.insert(pa.table({"v": [None], "n": ["many"], "fresh": [1]})), "column 'n'"),
    (lambda t: t.insert([{"n": 1}]), "write must include source vector column 'v' required by 'q'"),
    (lambda t: t.insert([{"v": None, "q": None}]), "quantized vector column 'q' is system-maintained and cannot be"),
    (lambda t: t.update({1: {"q": [1.0, 2.0]}}), "quantized vector column 'q' is system-maintained and cannot be"),
    (lambda t: t.insert(pa.table({"v": [1.5]})), "source vector column 'v' is not a vector"),
    (lambda t: t.insert(pa.table({"v": vectors([[1, 2, 3]])})), "dimension mismatch: expected 2, got 3 at row 0"),
    (lambda t: t.insert(pa.table({"v": vectors([[1, np.nan]])})), "vector values must be finite"),
    (lambda t: t.set_column([1], "v", vectors([[1, np.inf]])), "vector values must be finite"),
    (lambda t: t.set_column([1, 2], "n", pa.array([1])), "Column 'n' got 1 values for 2 rows"),
    (lambda t: t.drop_column("v"), "Cannot drop source vector column 'v'; quantized columns depend on it: q, h"),
    (lambda t: t.drop_column("_id"), "Column '_id' not found"),
    (lambda t: t.rename_column("n", "v"), "Column 'v' already exists"),
    (lambda t: t.add_column("_id", "Int64"), "Column '_id' already exists"),
    (lambda t: t.add_column("x" * 70_000, "Int64"), "65535|64 KiB"),
    (lambda t: t.load(pa.table({"v": [None], "n": ["many"]}), overwrite=True), "column 'n'"),
]


@pytest.mark.parametrize("change, message", REFUSALS)
def test_a_refused_change_leaves_the_table_alone(database, change, message):
    table = database.create("t", {"n": "Int64", "v": "Float32Vector"}, [{"n": 1, "v": [1.0, 2.0]}])
    table.add_column("q", "Int8Vector", source="v")
    table.add_column("h", "Float16Vector", source="v")
    before = table.read(), table.epoch()
    with pytest.raises(OSError, match=message):
        change(table)
    assert (table.read(), table.epoch()) == before


def test_ids_start_again_only_with_a_new_life(database):
    table = database.create("t", {"n": "Int64"})
    table.delete(table.insert([{"n": 1}] * 3))
    table.compact()
    assert table.insert([{"n": 1}]) == [4] and not table.set_compression("lz4")
    table.truncate()
    assert table.insert([{"n": 1}]) == [1]
    table.load(pa.table({"n": [5, 6]}), overwrite=True)
    assert table.insert([{"n": 7}]) == [3] and table.read().to_pydict() == {"_id": [1, 2, 3], "n": [5, 6, 7]}
    assert database.drop("t") and not database.drop("t")
    with pytest.raises(OSError, match="Table 't' does not exist"):
        table.insert([{"n": 1}])
    assert database.create("t", {"m": "Int64"}, [{"m": 1}]).insert([{"m": 2}]) == [2]


def test_compression_outlives_compaction_rewriting_and_truncation(tmp_path):
    table = p.Database(tmp_path).create("t", {"text": "Binary", "n": "Int64"})
    assert table.set_compression("zstd")
    for change in [table.compact, lambda: table.drop_column("n"), table.truncate]:
        change()
        table.insert([{"text": b"abc" * 1000}])
        table.compact()
        assert {group.codec for group in read_table((tmp_path / "t.vrel").read_bytes()).groups if group.ids} == {2}
