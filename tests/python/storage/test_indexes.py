"""Indexes answer what a scan answers, whatever happened to the table and to their files."""

import datetime as dt
import math
import random
import struct

import pyarrow as pa
import pytest
import vrel_probe as p
from processes import in_other_process

VALUES = {
    "n": [None, -(2**63), -257, -256, -1, 0, 1, 255, 256, 2**53 + 1, 2**63 - 1],
    "x": [None, -math.inf, -2.5, -0.0, 0.0, 5e-324, 5.0, math.inf, math.nan],
    "s": [None, "", "a", "a\0", "a\0b", "ab", "longer than eight", "longer than eighty", "é"],
    "ok": [None, False, True],
    "raw": [None, b"", b"\0", b"\0\xff", b"\xff"],
}
TYPES = {"n": pa.int64(), "x": pa.float64(), "s": pa.string(), "ok": pa.bool_(), "raw": pa.binary()}


def rank(value):
    """Orders as an index does: NULL first, NaN last."""
    if value is None:
        return (-1,)
    return (1,) if value != value else (0, value.encode() if isinstance(value, str) else value)


def within(value, low, high, open=False):
    if value is None or (open and rank(value) in (rank(low), rank(high))):
        return False
    return rank(low) <= rank(value) and (high is None or rank(value) <= rank(high))


def change(database, rng):
    table = database.table("t")
    ids = table.read(["_id"])[0].to_pylist()
    some = rng.sample(ids, min(len(ids), rng.randint(1, 4)))
    column = rng.choice(list(VALUES))
    rows = [{name: rng.choice(values) for name, values in VALUES.items()} for _ in range(rng.randint(1, 9))]
    steps = [
        *[lambda: table.insert(rows)] * 5,
        *[lambda: table.update({id: {column: rng.choice(VALUES[column])} for id in some})] * 4,
        *[lambda: table.delete(some)] * 3,
        *[table.flush] * 3,
        table.compact,
        lambda: rng.random() < 0.2 and table.truncate(),
    ]
    rng.choice(steps)()


def compare_with_scan(database, rng):
    rows = database.table("t").read().to_pylist()

    def scan(passes, *order):
        found = sorted(filter(passes, rows), key=lambda row: [rank(row[column]) for column in [*order, "_id"]])
        return [row["_id"] for row in found]

    for column, values in VALUES.items():
        wanted = rng.choices(values[1:], k=2)
        assert database.find_values("t", column, pa.array(wanted, TYPES[column])) == [
            id for value in wanted for id in scan(lambda row: rank(row[column]) == rank(value))
        ]
        bounds, open = rng.choices(values, k=2), rng.random() < 0.5
        assert database.find_range("t", column, pa.array(bounds, TYPES[column]), open) == scan(
            lambda row: within(row[column], *bounds, open), column
        )

    s, n, bounds = rng.choice(VALUES["s"][1:]), rng.choice(VALUES["n"][1:]), rng.choices(VALUES["n"], k=2)
    assert database.find_key("t", ["s", "n"], pa.table({"s": [s]})) == scan(lambda row: row["s"] == s, "n")
    assert database.find_key("t", ["n", "s"], pa.table({"n": [n]})) == scan(lambda row: row["n"] == n)
    assert database.find_key("t", ["n", "s"], pa.table({"s": [s], "n": [n]})) == scan(
        lambda row: (row["s"], row["n"]) == (s, n)
    )
    next_column = pa.table({"n": pa.array(bounds, pa.int64())})
    assert database.find_key("t", ["s", "n"], pa.table({"s": [s]}), next_column) == scan(
        lambda row: row["s"] == s and within(row["n"], *bounds), "n"
    )


def die_while_changing(database, rng):
    p.arm_fault(rng.randrange(12), rng.choice(["exit", "half_then_exit"]))
    for _ in range(4):
        change(database, rng)


@pytest.mark.parametrize("seed", [pytest.param(0, marks=pytest.mark.sanitize), 1, 2, 3])
def test_an_index_gives_what_a_scan_gives(tmp_path, seed):
    rng = random.Random(seed)
    in_memory = seed == 3
    database = p.Database(f"quorvane_memory:{tmp_path}" if in_memory else tmp_path)
    session = database.session()
    session.sql("CREATE TABLE t (n INT, x DOUBLE, s TEXT, ok BOOLEAN, raw BINARY); CREATE INDEX n_s ON t (n, s)")
    for columns in *VALUES, "s, n":
        session.sql(f"CREATE INDEX by_{columns.replace(', ', '_')} ON t ({columns}) USING BTREE")
    for _ in range(120):
        change(database, rng)
        if not in_memory and rng.random() < 0.15:
            in_other_process(lambda: die_while_changing(database, rng))
        if not in_memory and rng.random() < 0.2:
            database.close()
        compare_with_scan(database, rng)


@pytest.mark.parametrize(
    "column, value, found",
    [
        ("price", 5, [1]),
        ("price", 2**53 + 1, None),
        ("n", 7.0, [1]),
        ("n", 7.5, None),
        ("n", "7", None),
        ("n", None, None),
        ("day", "2024-03-05", [1]),
        ("day", dt.datetime(2024, 3, 5), [1]),
        ("day", dt.datetime(2024, 3, 5, 10), None),
        ("plain", 1, None),
    ],
)
def test_a_value_is_brought_to_the_type_of_the_column_or_declined(tmp_path, column, value, found):
    database = p.Database(tmp_path)
    database.session().sql(
        "CREATE TABLE t (price DOUBLE, n INT, day DATE, plain INT); INSERT INTO t VALUES (5, 7, '2024-03-05', 1);"
        "CREATE INDEX a ON t (price); CREATE INDEX b ON t (n); CREATE INDEX c ON t (day)"
    )
    assert database.find_values("t", column, pa.array([value])) == found
    assert database.find_range("t", column, pa.array([value, value])) is None


def text(value):
    return struct.pack("<Q", len(value)) + value.encode()


def catalog(created_at, composite_keys=1):
    head = struct.pack("<Q", 1) + text("i") + text("i") + text("s") + struct.pack("<IBIq", 0, 0, 12, created_at)
    return head + struct.pack("<Q", 2) + text("s") + text("n") + bytes([composite_keys])


def index_file(*entries):
    keys = b"".join(
        struct.pack("<IBQI", 7, 1, 2, 5)
        + text(s)
        + (struct.pack("<I", 0) if n is None else struct.pack("<Iq", 2, n))
        + struct.pack(f"<Q{len(ids)}Q", len(ids), *ids)
        for s, n, ids in entries
    )
    return text("s") + struct.pack("<BQ", 0, len(entries)) + keys + struct.pack("<Q", sum(len(e[2]) for e in entries))


class TestFiles:
    @pytest.fixture(autouse=True)
    def indexed_table(self, tmp_path):
        self.database = p.Database(tmp_path)
        self.sql = self.database.session().sql
        self.sql("CREATE TABLE t (s TEXT, n INT); INSERT INTO t VALUES ('b', -1), ('a', NULL), ('b', -1)")
        self.sql("CREATE INDEX i ON t (s, n) USING BTREE")
        self.catalog, self.file = tmp_path / "indexes" / "t.idxcat", tmp_path / "indexes" / "t_i.btidx"
        self.marker = tmp_path / "t.vrel.index.stale"

    def find_after_reopening(self):
        self.database.close()
        return self.database.find_key("t", ["s", "n"], pa.table({"s": ["b"]}))

    def test_they_lag_behind_a_marker_until_the_table_is_closed_or_reindexed(self):
        assert self.catalog.read_bytes() == catalog(*struct.unpack_from("<q", self.catalog.read_bytes(), 44))
        assert self.file.read_bytes() == index_file(("a", None, [2]), ("b", -1, [1, 3]))
        for id, checkpoint in (1, lambda: self.sql("REINDEX t")), (3, self.database.close):
            assert not self.marker.exists()
            self.sql(f"DELETE FROM t WHERE _id = {id}")
            assert self.marker.read_text() == "index maintenance incomplete\n"
            checkpoint()
        assert self.file.read_bytes() == index_file(("a", None, [2]))
        self.sql("DELETE FROM t; DROP INDEX i ON t")
        assert self.catalog.read_bytes() == bytes(8) and not self.file.exists() and not self.marker.exists()

    def test_a_whole_file_is_believed(self):
        self.file.write_bytes(index_file(("b", 0, [2]), ("a", 0, [3, 1])))
        assert self.find_after_reopening() == [2]

    @pytest.mark.sanitize
    def test_any_other_is_built_anew(self):
        whole = self.file.read_bytes()
        for damaged in [index_file(("b", -1, [1])), *(whole[:length] for length in range(len(whole)))]:
            self.file.write_bytes(damaged)
            assert self.find_after_reopening() == [1, 3]
        self.file.unlink()
        assert self.find_after_reopening() == [1, 3]

    def test_legacy_keys_are_refused_until_the_index_is_rebuilt(self):
        self.catalog.write_bytes(catalog(0, composite_keys=0))
        with pytest.raises(RuntimeError, match="composite index 'i' uses a legacy key format; rebuild the index"):
            self.find_after_reopening()
        self.sql("REINDEX t")
        assert self.find_after_reopening() == [1, 3]

    def test_a_damaged_catalog_stops_writers_but_not_readers_or_drop_table(self):
        self.database.table("t").insert(pa.table({"n": range(100_000)}))  # A small table is read without a plan.
        self.catalog.write_bytes(catalog(0)[:-1])
        self.database.close()
        with pytest.raises(RuntimeError, match="t.idxcat is damaged"):
            self.sql("INSERT INTO t VALUES ('c', 1)")
        assert self.sql("SELECT n FROM t WHERE s = 'b'")["n"].to_pylist() == [-1, -1]
        self.sql("DROP TABLE t")
        assert not self.catalog.exists()


def test_keys_are_found_in_large_tables(tmp_path):
    """Few keys go through the filters of the segments, and many are looked for row by row."""
    rows = 150_000
    database = p.Database(tmp_path)
    database.create("source", {"k": "Int64"}, pa.table({"k": random.Random(1).sample(range(rows), rows)}))
    sql = database.session().sql
    sql("CREATE TABLE t (k INT PRIMARY KEY, s TEXT UNIQUE); INSERT INTO t SELECT k, k FROM source")
    sql("CREATE TABLE child (k INT REFERENCES t (k)); INSERT INTO child SELECT k FROM source WHERE k > 10")
    assert sql("CREATE UNIQUE INDEX i ON child (k) USING BTREE") == rows - 11
    sql(f"DELETE FROM t WHERE k = 1; UPDATE t SET k = {rows} WHERE k = 2; INSERT INTO t VALUES (1, '1'), (2, 'two')")
    for refused in [
        f"INSERT INTO t VALUES ({rows}, 'patched')",
        "INSERT INTO t VALUES (-1, '77777')",
        f"INSERT INTO t (k) SELECT k + {rows} FROM source",
        f"INSERT INTO child SELECT k + {rows} FROM source",
        "INSERT INTO child VALUES (77777)",
        "DELETE FROM t WHERE k <= 11",
    ]:
        with pytest.raises(RuntimeError, match="constraint violated|Duplicate key"):
            sql(refused)
    ids = sql("SELECT _id FROM child WHERE k >= 20 ORDER BY k")[0].to_pylist()
    database.close()
    assert database.find_range("child", "k", pa.array([20, None])) == ids
