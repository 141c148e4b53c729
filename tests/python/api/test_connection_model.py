"""Random writes by every method, mirrored in plain dicts; every way of reading must agree with them."""

import operator
import shutil
import tempfile

import pyarrow as pa
import pytest
from hypothesis import settings
from hypothesis import strategies as st
from hypothesis.stateful import RuleBasedStateMachine, initialize, invariant, rule

from _core import VrelStorage

pytestmark = pytest.mark.sanitize

OPERATORS = {"<": operator.lt, "<=": operator.le, "=": operator.eq, ">=": operator.ge, ">": operator.gt}
NULLS = {"n": None, "x": None, "s": None}

ids = st.integers(0, 12)
texts = st.sampled_from(["", "a", "b;", "ü"])
integers = st.integers(-2, 2) | st.integers(2**53, 2**53 + 2)
cells = {"n": integers, "x": st.sampled_from([-1.5, 0.0, 2.0]), "s": texts}
full_rows = st.fixed_dictionaries(cells)
rows = st.fixed_dictionaries({"n": st.none() | integers}, optional={name: st.none() | cells[name] for name in "xs"})


def literal(cell):
    return "NULL" if cell is None else repr(cell)


def by_column(rows, names=("_id", *NULLS)):
    return {name: [row[name] for row in rows] for name in names}


class OneTable(RuleBasedStateMachine):
    def __init__(self):
        super().__init__()
        self.directory = tempfile.mkdtemp()
        self.rows = {}
        self.db = None

    @initialize(in_memory=st.booleans(), durability=st.sampled_from(["fast", "safe"]))
    def open(self, in_memory, durability):
        self.in_memory = in_memory
        self.db = VrelStorage(f"{'quorvane_memory:' * in_memory}{self.directory}/main.vrel", durability=durability)
        self.db.create_table("t", {"n": "int64", "x": "double", "s": "text"})
        self.next_id = 1

    def teardown(self):
        if self.db:
            self.db.close()
        shutil.rmtree(self.directory)

    def stored(self, ids, rows):
        assert ids == list(range(self.next_id, self.next_id + len(rows)))
        self.next_id += len(rows)
        self.rows |= {id: {"_id": id} | NULLS | row for id, row in zip(ids, rows)}

    def where(self, test):
        return [row for row in self.rows.values() if test(row)]

    @rule(row=rows)
    def store(self, row):
        self.stored([self.db.store(row)], [row])

    @rule(batch=st.lists(rows, max_size=3))
    def store_batch(self, batch):
        self.stored(self.db.store_batch(batch), batch)

    @rule(batch=st.lists(rows, max_size=3))
    def store_columnar(self, batch):
        self.stored(self.db.store_columnar(by_column([NULLS | row for row in batch], NULLS)), batch)

    @rule(row=full_rows, route=st.sampled_from(["", "_memtable", "_delta", "_delta_durable"]))
    def store_one(self, row, route):
        self.stored(getattr(self.db, "store_one" + route)(row), [row])

    @rule(row=rows)
    def insert(self, row):
        self.db.execute(f"INSERT INTO t ({', '.join(row)}) VALUES ({', '.join(map(literal, row.values()))})")
        self.stored([self.next_id], [row])

    @rule(id=ids, row=rows)
    def replace(self, id, row):
        assert self.db.replace(id, row) == (id in self.rows)
        if id in self.rows:
            self.rows[id] |= NULLS | row

    @rule(changes=st.lists(st.tuples(ids, integers), min_size=1, max_size=3))
    def update_numbers(self, changes):
        ids, numbers = zip(*changes)
        assert self.db.update_numeric_by_id_batch(ids, "n", numbers) == [int(id in self.rows) for id in ids]
        for id, number in changes:
            self.rows.get(id, {})["n"] = number

    @rule(text=texts, number=integers)
    def update(self, text, number):
        self.db.execute(f"UPDATE t SET s = '{text}' WHERE n < {number}")
        for row in self.where(lambda row: row["n"] is not None and row["n"] < number):
            row["s"] = text

    @rule(ids=st.lists(ids, min_size=1, max_size=3))
    def delete(self, ids):
        assert self.db.delete_batch(ids) == any([self.rows.pop(id, None) for id in ids])

    @rule(text=texts)
    def delete_where(self, text):
        gone = [self.rows.pop(row["_id"]) for row in self.where(lambda row: row["s"] == text)]
        assert self.db.delete_where(f"s = '{text}'") == len(gone)

    @rule(how=st.sampled_from(["flush", "close", "save", "rewrite"]))
    def settle(self, how):
        if how == "rewrite":
            self.db.add_column("spare", "int")
            self.db.rename_column("spare", "gone")
            self.db.drop_column("gone")
        elif how == "flush" or not self.in_memory:
            getattr(self.db, how)()

    @invariant()
    def all_rows_agree(self):
        rows = list(self.rows.values())
        assert (self.db.retrieve_all(), self.db.row_count()) == (rows, len(rows))
        assert self.db.execute("SELECT * FROM t")["columns_dict"] == by_column(rows)

    @rule(ids=st.lists(ids, min_size=1, max_size=4))
    def read_by_id(self, ids):
        found = [self.rows[id] for id in ids if id in self.rows]
        assert [self.db.retrieve(id) for id in ids] == [self.rows.get(id) for id in ids]
        assert self.db.retrieve_many(ids) == {"columns_dict": by_column(found), "rows_affected": len(found)}
        answer = self.db.retrieve_many_projected(ids, ["s", "_id"])
        if len(found) < len(ids):
            assert answer is None
        else:
            assert answer["columns_dict"] == by_column(self.where(lambda row: row in found), ["s", "_id"])
            assert self.db.retrieve_projected(ids[0], ["n"])["columns_dict"] == by_column(found[:1], "n")
            assert self.db.execute_pk(f"SELECT * FROM t WHERE _id = {ids[0]}") == {"row": found[0]}
            assert self.db.execute(f"SELECT * FROM t WHERE _id = {ids[0]}")["columns_dict"] == by_column(found[:1])

    @rule(
        column=st.sampled_from("nx"),
        op=st.sampled_from(list(OPERATORS)),
        number=integers | cells["x"],
        skip=st.integers(0, 1),
    )
    def read_by_number(self, column, op, number, skip):
        found = self.where(lambda row: row[column] is not None and OPERATORS[op](row[column], number))
        page = found[skip : skip + 2]
        answer = self.db.retrieve_by_numeric_range_limit(column, op, number, 2, skip)
        assert answer["columns_dict"] == (by_column(page) if page else {})
        assert self.db.query(f"{column} {op} {number}") == found
        totals = self.db.execute_filtered_numeric_agg("SELECT COUNT(*), SUM(n) AS n FROM t", "t", column, op, number)
        assert totals["columns_dict"] == {"COUNT(*)": [len(found)], "n": [sum(row["n"] or 0 for row in found)]}

    @rule(text=texts)
    def read_by_text(self, text):
        found = self.where(lambda row: row["s"] == text)
        first = {"columns_dict": by_column(found[:1]), "rows_affected": 0} if found else None
        assert self.db.retrieve_first_by_string_eq_limit1("s", text) == first
        number = self.db.retrieve_projected_first_by_string_eq_limit1("s", text, ["n"])
        assert number == (first and first | {"columns_dict": by_column(found[:1], "n")})
        later = self.db.retrieve_projected_by_string_eq_limit("s", text, ["n"], 9, 1)
        assert later["columns_dict"] == by_column(found[1:10], "n")
        stream = self.db._execute_arrow_ipc(f"SELECT * FROM t WHERE s = '{text}'")
        assert pa.ipc.open_stream(stream).read_all().to_pylist() == found


OneTable.TestCase.settings = settings(max_examples=60, stateful_step_count=40)
TestOneTable = OneTable.TestCase
