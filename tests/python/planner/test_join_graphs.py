"""Random joins and correlated subqueries give the rows that duckdb gives, however they are written and planned.

QUORVANE_SEEDS=100:200 looks further.
"""

import contextlib
import os
import random

import duckdb
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection

SEEDS = range(*map(int, os.environ.get("QUORVANE_SEEDS", "0:4").split(":")))
SIZES = {"blank": 0, "tiny": 3, "keyed": 12, "small": 14, "medium": 40, "large": 250}
KEYS = ["k", "j", "wide", "s"]  # Dense, denser, too far apart for a bitmap, text.
OUTER_JOINS = ["LEFT JOIN", "RIGHT JOIN", "FULL JOIN"]


@contextlib.contextmanager
def tiny_work_sizes():
    """Makes key filters, join ordering and decorrelation into joins apply to tables of any size, in the probe."""
    p.use_tiny_work_sizes(True)
    try:
        yield
    finally:
        p.use_tiny_work_sizes(False)


def make_tables(directory, rng):
    connection, reference = Connection(directory), duckdb.connect(config={"threads": 1})
    for name, count in SIZES.items():

        def column(values, scale=lambda value: value):
            drawn = rng.sample(range(values), count) if name == "keyed" and values > count else None
            drawn = drawn or [rng.randrange(values) for _ in range(count)]
            return [None if rng.random() < 0.1 else scale(value) for value in drawn]

        columns = {
            "k": column(30),
            "j": column(8),
            "wide": column(25, lambda value: (value - 9) * 10**15),
            "s": column(20, "text {}".format),
            "v": column(10),
        }
        rows = pa.table(columns, pa.schema({key: pa.string() if key == "s" else pa.int64() for key in columns}))
        p.write(directory / f"{name}.vrel", rows)
        reference.from_arrow(rows).create(f"t_{name}")
        connection.sql(f"CREATE VIEW t_{name} AS SELECT * FROM {name}")
        reference.sql(f"CREATE VIEW {name} AS FROM t_{name}")
        if rng.random() < 0.4:
            for change in "DELETE FROM {} WHERE v = 3", "UPDATE {} SET k = 29 WHERE v = 4":
                connection.sql(change.format(name))
                reference.sql(change.format(f"t_{name}"))
    return connection, reference


class Generator:
    def __init__(self, rng):
        self.rng = rng

    def source(self, alias, sizes=(1, 4, 6, 6, 6, 2)):
        table = self.rng.choices(list(SIZES), sizes)[0]
        derived = f"(SELECT k, j, wide, s, COALESCE(v, 2) AS v FROM {table} WHERE j <> 1)"
        forms = [table, f"t_{table}", derived, f"(SELECT DISTINCT k, j, wide, s, v FROM {table})"]
        return f"{self.rng.choices(forms, [9, 1, 1, 1])[0]} {alias}"

    def equality(self, a, b):
        key = self.rng.choice(KEYS)
        return self.rng.choices([f"{a}.{key} = {b}.{key}", f"{a}.k = {b}.j", f"{a}.k + 1 = {b}.k"], [8, 1, 1])[0]

    def test_of(self, a):
        n = self.rng.randrange(10)
        forms = ["{a}.v < {n}", "{a}.v <> {n}", "{a}.k > {n}", "{a}.j IS NULL", "{a}.s IS NOT NULL", "{a}.v + 1 > {n}"]
        forms += ["COALESCE({a}.v, 0) < {n}", "{a}.j IN (1, 2, {n})", "({a}.v = {n} OR {a}.k IS NULL)"]
        return self.rng.choice(forms).format(a=a, n=n)

    def condition(self, aliases):
        a, b = self.rng.choice(aliases), self.rng.choice(aliases)
        both = [f"{self.test_of(a)} AND {self.test_of(b)}" for _ in range(2)]
        shared = self.equality(a, b)
        forms = [self.test_of(a), f"{a}.v <= {b}.v", shared, f"({self.test_of(a)} OR {self.test_of(b)})"]
        forms += [f"({both[0]} OR {both[1]})", f"({shared} AND {both[0]} OR {both[1]} AND {shared})"]
        return self.rng.choices(forms, [8, 2, 2, 2, 2, 1])[0]

    def conditions(self, aliases, most):
        return [self.condition(aliases) for _ in range(self.rng.randint(0, most))]

    def select(self, aliases, sources, where):
        """Returns a query of plain rows, of a count, or of groups. Sums stand in expressions, where none is NULL."""
        a, b = self.rng.choice(aliases), self.rng.choice(aliases)
        rest = f"FROM {sources}" + (f" WHERE {' AND '.join(where)}" if where else "")
        keys = ", ".join(
            self.rng.choice([[f"{b}.s"], [f"{b}.k"], [f"{b}.k", f"{b}.s", f"{b}.j"], [f"{a}.j", f"{b}.v"]])
        )
        calls = ["COUNT(*)", f"COUNT({a}.v)", f"SUM({a}.v) * 1.0", f"AVG({a}.v) * 1.0", f"MAX({a}.s)", f"MIN({a}.k)"]
        calls += [f"SUM(COALESCE({a}.v, 5)) * 1.0", f"COUNT(DISTINCT {a}.j)"]
        calls = ", ".join(self.rng.sample(calls, self.rng.randint(1, 3)))
        rows = ", ".join(f"{alias}.{self.rng.choice([*KEYS, 'v'])} AS {alias}_value" for alias in aliases)
        forms = [f"SELECT {rows} {rest}", f"SELECT COUNT(*) {rest}", f"SELECT {keys}, {calls} {rest} GROUP BY {keys}"]
        return self.rng.choices(forms, [2, 1, 3])[0]

    def inner_graph(self):
        """Returns one query, written in several orders."""
        aliases = [f"a{i}" for i in range(self.rng.randint(2, 6))]
        sources = [self.source(alias, (0, 4, 6, 6, 4, 1)) for alias in aliases]
        where = [self.equality(self.rng.choice(aliases[:i]), aliases[i]) for i in range(1, len(aliases))]
        query = self.select(aliases, "{}", where + self.conditions(aliases, 2))
        return [query.format(", ".join(self.rng.sample(sources, len(sources)))) for _ in range(3)]

    def any_joins(self):
        aliases, sources = ["a0"], self.source("a0")
        for i in range(1, self.rng.choice([2, 2, 3, 3, 4, 6])):
            kind = self.rng.choice(["JOIN", "JOIN", "LEFT JOIN", *OUTER_JOINS, "LEFT SEMI JOIN", "LEFT ANTI JOIN"])
            on = [self.equality(self.rng.choice(aliases), f"a{i}"), *self.conditions([*aliases, f"a{i}"], 1)]
            sources += f" {kind} {self.source(f'a{i}')} ON {' AND '.join(self.rng.sample(on, len(on)))}"
            aliases += [] if kind in ("LEFT SEMI JOIN", "LEFT ANTI JOIN") else [f"a{i}"]
        return [self.select(aliases, sources, self.conditions(aliases, 2))]

    def correlated(self):
        inner = self.source("i", (1, 1, 2, 2, 6, 9))
        if self.rng.random() < 0.3:
            inner += f" {self.rng.choice(['JOIN', 'LEFT JOIN'])} {self.source('m')} ON {self.equality('i', 'm')}"
        where = [self.equality("o", "i") for _ in range(self.rng.randint(1, 2))] + self.conditions(["o", "i"], 2)
        rest = f"FROM {inner} WHERE {' AND '.join(self.rng.sample(where, len(where)))}"
        value = f"(SELECT {self.rng.choice(['COUNT(*)', 'MAX(i.v)', 'AVG(i.v) * 1.0', 'COUNT(i.s) + 1'])} {rest})"
        tests = [f"EXISTS (SELECT 1 {rest})", f"NOT EXISTS (SELECT 1 {rest})", f"o.v IN (SELECT i.v {rest})"]
        test = self.rng.choice([*tests, f"o.v < {value}", f"(o.v = 1 OR {tests[0]})"])
        outer = self.source("o")
        if self.rng.random() < 0.3:
            outer += f" {self.rng.choice(['JOIN', *OUTER_JOINS])} {self.source('n')} ON {self.equality('o', 'n')}"
        return [
            f"SELECT o.k, o.s, {value} FROM {outer}"
            if self.rng.random() < 0.3
            else f"SELECT o.k FROM {outer} WHERE {test}"
        ]


def sorted_rows(table):
    def cell(value):
        return value if value is None or type(value) is str else round(float(value), 9)

    return sorted((tuple(map(cell, row)) for row in zip(*(column.to_pylist() for column in table.columns))), key=repr)


@pytest.mark.sanitize
@pytest.mark.parametrize("seed", SEEDS)
@pytest.mark.parametrize("family", ["inner_graph", "any_joins", "correlated"])
def test_every_plan_gives_the_same_rows(tmp_path, family, seed):
    rng = random.Random(seed)
    connection, reference = make_tables(tmp_path, rng)
    session = p.Session(tmp_path)
    for _ in range(60):
        texts = getattr(Generator(rng), family)()
        theirs = texts[0].replace("LEFT SEMI", "SEMI").replace("LEFT ANTI", "ANTI")
        expected = sorted_rows(reference.sql(theirs).to_arrow_table())
        assert sorted_rows(connection.sql(texts[0])) == expected, texts[0]
        with tiny_work_sizes():
            for text in texts:
                assert sorted_rows(session.sql(text)) == expected, text
