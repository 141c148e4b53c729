"""Same rows, any place: however a table's rows are spread over groups, side files and memory, and however their
columns are encoded, every way of reading gives what a list of Python dicts gives."""

import dataclasses
import math
import random

import pyarrow as pa
import pytest
import second_writer
import vrel_probe

ODD_INTEGERS = [-(2**63), -(2**63) + 1, -1, 0, 2**53, 2**53 + 1, 2**63 - 2, 2**63 - 1]
ODD_FLOATS = [math.nan, -math.inf, -1.5, -5e-324, -0.0, 0.0, 5e-324, 1.5, math.inf]


@dataclasses.dataclass
class Kind:
    """Is a column's type, and what it holds in the n-th row, in the form in which filters take it."""

    stored: str
    arrow: pa.DataType
    value: callable


# Between them they lead to every encoding, and to zones that decide and that don't.
COLUMNS = {
    "rising": Kind("Int64", pa.int64(), lambda rng, n: n - 1000),
    "runs": Kind("Int64", pa.int64(), lambda rng, n: n // 700 % 5),
    "narrow": Kind("Int64", pa.int64(), lambda rng, n: 2**60 + rng.randrange(300)),
    "wide": Kind("Int64", pa.int64(), lambda rng, n: rng.randrange(2**40)),
    "odd": Kind("Int64", pa.int64(), lambda rng, n: rng.choice(ODD_INTEGERS)),
    "x": Kind("Float64", pa.float64(), lambda rng, n: math.nan if n % 4001 == 0 else n + rng.random()),
    "few": Kind("Float64", pa.float64(), lambda rng, n: rng.choice(ODD_FLOATS)),
    "flag": Kind("Bool", pa.bool_(), lambda rng, n: rng.random() < 0.3),
    "day": Kind("Date", pa.date32(), lambda rng, n: rng.randrange(-50, 50)),
    "time": Kind("Timestamp", pa.timestamp("us"), lambda rng, n: -n * 10**6),
    "city": Kind("String", pa.string(), lambda rng, n: rng.choice(["", "Oslo", "Os", "Århus", f"town {n // 900}"])),
    "name": Kind("String", pa.string(), lambda rng, n: f"a long name, {rng.randrange(10**6)}"),
    "raw": Kind("Binary", pa.binary(), lambda rng, n: rng.randbytes(rng.randrange(3))),
    "blob": Kind("Blob", pa.large_binary(), lambda rng, n: rng.randbytes(5)),
    "vector": Kind("Float32Vector", pa.list_(pa.float32(), 2), lambda rng, n: [n % 3 - 1.0, n % 7]),
}
PLAIN_COLUMNS = [name for name in COLUMNS if name not in ("raw", "blob", "vector")]


def to_arrow(name, values):
    return pa.array(values, pa.int64() if name == "_id" else COLUMNS[name].arrow)


def comparable(batch):
    """Makes NaN equal to itself, and tells the two zeros apart."""
    return [column.view(pa.int64()) if column.type == pa.float64() else column for column in batch.columns]


class Model:
    """Changes a table and a dict of rows by id alike."""

    def __init__(self, seed, names):
        self.rng, self.names, self.rows, self.made = random.Random(seed), names, {}, 0

    def create(self, directory, compression):
        self.table = vrel_probe.Database(directory).create("t", {name: COLUMNS[name].stored for name in self.names})
        self.table.set_compression(compression)

    def adopt_foreign_file(self, directory, count):
        """Starts from one group that has no zones, no encodings, gaps between its ids and deletion bits of its own."""
        ids = [id for id in range(1, count) if id % 1000]
        columns = [self.cells(name, len(ids), 0.1) for name in self.names]
        group = second_writer.Group(ids, columns, deleted=set(self.rng.sample(ids, 100)))
        types = [(name, COLUMNS[name].stored) for name in self.names]
        (directory / "t.vrel").write_bytes(second_writer.table_file(types, [group]))
        self.table, self.made = vrel_probe.Database(directory).table("t"), count
        rows = (dict(zip(["_id", *self.names], cells)) for cells in zip(ids, *columns))
        self.rows = {row["_id"]: row for row in rows if row["_id"] not in group.deleted}

    def cells(self, name, count, nulls):
        values = (COLUMNS[name].value(self.rng, self.made + i) for i in range(count))
        return [None if self.rng.random() < nulls else value for value in values]

    def insert(self, count, nulls=(0, 0, 0.2, 1), in_memtable=False):
        columns = {name: self.cells(name, count, self.rng.choice(nulls)) for name in self.names}
        rows = [dict(zip(columns, cells)) for cells in zip(*columns.values())]
        if in_memtable:
            ids = [self.table.insert_into_memtable(row) for row in rows]
        else:
            ids = self.table.insert(pa.table({name: to_arrow(name, cells) for name, cells in columns.items()}))
        self.rows.update((id, {"_id": id, **row}) for id, row in zip(ids, rows))
        self.made += count

    def update(self, count):
        name, ids = self.rng.choice(self.names), self.rng.sample(list(self.rows), min(count, len(self.rows)))
        cells = self.cells(name, len(ids), 0.2)
        self.table.set_column(ids, name, to_arrow(name, cells))
        for id, cell in zip(ids, cells):
            self.rows[id][name] = cell

    def delete(self, count):
        ids, start = list(self.rows), self.rng.randrange(len(self.rows))
        gone = self.rng.choice([ids[start : start + count], self.rng.sample(ids, count)])
        self.table.delete(gone)
        for id in gone:
            del self.rows[id]

    def add_column(self, name):
        self.table.add_column(name, COLUMNS[name].stored)
        self.names = [*self.names, name]
        for row in self.rows.values():
            row[name] = None

    def store_groups(self, group_sizes):
        for size in group_sizes:
            self.insert(size)
            self.table.compact()
        for name in ("city", "few"):
            self.add_column(name)
            self.insert(group_sizes[0])
            self.table.compact()

    def stage_changes(self):
        for _ in range(6):
            self.insert(self.rng.choice([1, 30, 200]), nulls=self.rng.choice([(0,), (0, 0.2)]))
            for _ in range(4):
                self.update(self.rng.choice([1, 50, 400]))
            self.delete(self.rng.choice([1, 40, 150]))
        self.insert(50, in_memtable="blob" not in self.names)


def random_test(rng, rows, names):
    """Returns a column test as the probe takes it, and as a function of a row."""
    name = rng.choice(["_id", *names])
    known = [value for row in rng.sample(rows, 40) if (value := row[name]) is not None]
    testable = known and name not in ("blob", "vector")
    match rng.choice(["any", "range", "range", "equal", "one_of"]) if testable else "any":
        case "any":
            accepted, accepts = None, lambda value: True
        case "one_of":
            accepted = known[: rng.choice([1, 2, 30])]
            accepts = lambda value: any(value == listed for listed in accepted)
        case shape:
            ends = [known[0]] * 2 if shape == "equal" else sorted([known[0], known[-1]])
            low, high = accepted = tuple(None if rng.random() < 0.25 else (end, rng.random() < 0.3) for end in ends)
            accepts = lambda value: (
                value == value
                and (not low or (value > low[0] if low[1] else value >= low[0]))
                and (not high or (value < high[0] if high[1] else value <= high[0]))
            )
            if not (low or high):
                accepted, accepts = None, lambda value: True
    negated, null_passes = rng.random() < 0.3, rng.random() < 0.3
    test = {"column": name, "accepted": accepted, "negated": negated, "null_passes": null_passes}
    return test, lambda row: null_passes if row[name] is None else accepts(row[name]) != negated


def random_filter(rng, rows, names, depth=2):
    needs = rng.choice([all, all, any])
    tests = [random_test(rng, rows, names) for _ in range(rng.choice([0, 1, 1, 1, 2, 3]))]
    parts = [random_filter(rng, rows, names, depth - 1) for _ in range(rng.choice([0, 0, 1]) if depth else 0)]
    filter = {"needs": needs.__name__, "tests": [test for test, _ in tests], "parts": [part for part, _ in parts]}
    return filter, lambda row: needs(passes(row) for _, passes in tests + parts)


def random_keys(rng, names):
    columns = rng.choices(["_id", *names], k=rng.choice([1, 1, 2]))
    return [{"column": name, "descending": rng.random() < 0.5, "nulls_first": rng.random() < 0.5} for name in columns]


def first_in_order(rows, keys, limit):
    """Returns the rows that a stable sort puts first, in the order of the table."""
    ordered = rows
    for name, descending, nulls_first in (key.values() for key in reversed(keys)):
        nulls = [row for row in ordered if row[name] is None]
        values = [row for row in ordered if row[name] is not None]
        values.sort(key=lambda row: (0, row[name]) if row[name] == row[name] else (1,), reverse=descending)
        ordered = nulls + values if nulls_first else values + nulls
    ids = {row["_id"] for row in ordered[:limit]}
    return [row for row in rows if row["_id"] in ids]


def check_reads(model, rounds):
    rng, snapshot = model.rng, model.table.snapshot()
    order = snapshot.scan(["_id"]).column(0).to_pylist()
    assert sorted(order) == sorted(model.rows)
    rows = [model.rows[id] for id in order]

    def check(expected, columns, **how):
        batch = snapshot.scan(columns, **how)
        batch.validate(full=True)
        assert batch.num_rows == len(expected), how
        for name, column in zip(columns, comparable(batch), strict=True):
            wanted = comparable(pa.record_batch({name: to_arrow(name, [row[name] for row in expected])}))[0]
            assert column.equals(wanted.cast(column.type) if name == "vector" else wanted), (name, how)

    check(rows, ["_id", *model.names])
    check(rows, ["_id", *model.names], streamed=True)
    check(rows, ["_id"], positions=range(model.made + 10))
    for _ in range(rounds):
        columns = rng.choices(["_id", *model.names], k=rng.randrange(4))
        where, passes = random_filter(rng, rows, model.names) if rng.random() < 0.85 else (None, lambda row: True)
        passing = [row for row in rows if passes(row)]
        offset = rng.choice([0, 0, 3, rng.randrange(len(passing) + 2)])
        limit = rng.choice([0, 1, 10, 1500, 10**9])
        check(passing, ["_id", *columns], where=where)
        check(passing[offset:][:limit], columns, where=where, offset=offset, limit=limit)
        check(passing[offset:][:limit], columns, where=where, offset=offset, limit=limit, streamed=True)

        keys = random_keys(rng, model.names)
        check(first_in_order(passing, keys, limit), ["_id"], where=where, top_by=keys, limit=limit)

        ids = rng.choices(range(model.made + 5), k=rng.choice([0, 1, 20, 3000]))
        listed = [row for id in ids if (row := model.rows.get(id)) and passes(row)]
        check(listed[offset % 5 :][:limit], columns, ids=ids, where=where, offset=offset % 5, limit=limit)

    positions = rng.choices(range(model.made + 5), k=50) * 2
    one_by_one = [row for position in positions for row in snapshot.scan(["_id"], positions=[position]).to_pylist()]
    check([model.rows[row["_id"]] for row in one_by_one], model.names, positions=positions)


@pytest.mark.sanitize
@pytest.mark.parametrize("seed", range(6))
def test_same_rows_in_any_place(tmp_path, seed):
    names = [name for name in (PLAIN_COLUMNS if seed % 2 else COLUMNS) if name not in ("city", "few")]
    model = Model(seed, names)
    model.create(tmp_path, ["none", "lz4", "zstd"][seed % 3])
    model.store_groups([1500, 1100, 300, 20])
    model.stage_changes()
    check_reads(model, rounds=60)


def test_same_rows_in_full_groups(tmp_path):
    model = Model(7, ["rising", "narrow", "x"])
    model.create(tmp_path, "none")
    model.store_groups([70_000])
    model.stage_changes()
    check_reads(model, rounds=8)


@pytest.mark.sanitize
def test_same_rows_in_a_group_larger_than_ours(tmp_path):
    model = Model(8, ["rising", "few", "city"])
    model.adopt_foreign_file(tmp_path, 70_000)
    model.stage_changes()
    check_reads(model, rounds=12)
