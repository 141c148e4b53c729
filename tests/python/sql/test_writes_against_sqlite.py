"""Random schemas and statements go to Quorvane and to sqlite3. Rows, counts and refusals must agree."""

import random
import sqlite3
from collections import Counter

import pytest
from connections import Connection

LITERALS = {"INT": [*map(str, range(-1, 12))], "TEXT": [f"'{c}'" for c in "abcdefgh"], "DOUBLE": ["0.5", "2", "-7.25"]}


class Script:
    """Makes statements over the tables `parent` and `child`, whose columns are k, a, b and c."""

    def __init__(self, seed):
        self.random = random.Random(seed)
        self.types = {"k": "INT", "a": "INT"} | {name: self.random.choice(list(LITERALS)) for name in "bc"}

    def maybe(self, chance, text):
        return text if self.random.random() < chance else ""

    def literal(self, column, nulls=0.15):
        return self.maybe(nulls, "NULL") or self.random.choice(LITERALS[self.types[column]])

    def create(self, table):
        columns = ["k INT PRIMARY KEY"]
        for name in "abc":
            columns.append(
                f"{name} {self.types[name]}"
                + self.maybe(0.15, " NOT NULL")
                + self.maybe(0.1, " UNIQUE")
                + self.maybe(0.3, f" DEFAULT {self.literal(name)}")
                + self.maybe(0.3, f" CHECK ({name} <> {self.literal(name, 0)} OR k > 5)")
                + self.maybe(0.8 if (table, name) == ("child", "a") else 0, " REFERENCES parent (k)")
            )
        return f"CREATE TABLE {table} ({', '.join(columns)})"

    def condition(self):
        column = self.random.choice("kkabc")
        return f"{column} {self.random.choice(['=', '=', '<', '>='])} {self.literal(column, 0)}"

    def assignments(self):
        """sqlite3 checks UNIQUE row by row, and so refuses some orders of copies; literals fail in every order."""
        columns = self.random.sample("kabc", self.random.randint(1, 2))
        return ", ".join(f"{column} = {self.literal(column)}" for column in columns)

    def insert(self, table, most_rows):
        columns = ["k", *self.random.sample("abc", self.random.randint(1, 3))]
        rows = [", ".join(map(self.literal, columns)) for _ in range(self.random.randint(1, most_rows))]
        return f"INSERT INTO {table} ({', '.join(columns)}) VALUES ({'), ('.join(rows)})"

    def upsert(self, table):
        """sqlite3 checks even the rows that it then doesn't insert, so they are made to pass."""
        rows = [", ".join([str(self.random.randint(6, 11)), *(self.literal(c, 0) for c in "abc")]) for _ in range(3)]
        action = self.random.choice(["NOTHING", "UPDATE SET b = excluded.b", "UPDATE SET c = excluded.c, a = k"])
        return f"INSERT INTO {table} VALUES ({'), ('.join(rows)}) ON CONFLICT (k) DO {action}"

    def change(self):
        table = self.random.choice(["parent", "child"])
        makers = [
            lambda: self.insert(table, 1),
            lambda: self.insert(table, 3),
            lambda: self.upsert(table),
            lambda: f"INSERT INTO child SELECT k + 3, a, b, c FROM parent WHERE {self.condition()}",
            lambda: f"UPDATE {table} SET {self.assignments()} WHERE {self.condition()}",
            lambda: f"DELETE FROM {table} WHERE {self.condition()} AND {self.condition()}",
        ]
        return self.random.choice(makers)()


def may_repair_itself(sql):
    """A later row of an upsert can repair what an earlier one broke. sqlite3 doesn't wait for that."""
    return "DO UPDATE" in sql


class Pair:
    def __init__(self, directory):
        self.ours = Connection(directory)
        self.model = sqlite3.connect(":memory:", isolation_level=None)
        self.model.execute("PRAGMA foreign_keys = ON")

    def ours_counts(self, sql):
        try:
            return self.ours.sql(sql)
        except RuntimeError as error:
            assert "constraint violated" in str(error), sql
            return None

    def model_counts(self, sql):
        try:
            return max(self.model.execute(sql).rowcount, 0)
        except sqlite3.IntegrityError:
            return None

    def both(self, sql):
        self.model.execute(sql)
        self.ours.sql(sql)

    def compare_rows(self, after):
        for table in "parent", "child":
            rows = [tuple(row.values()) for row in self.ours.sql(f"SELECT k, a, b, c FROM {table}").to_pylist()]
            assert Counter(rows) == Counter(self.model.execute(f"SELECT * FROM {table}")), after

    def statement(self, sql):
        count = self.model_counts(sql)
        if count is not None or not may_repair_itself(sql):
            assert self.ours_counts(sql) == count, sql
        self.compare_rows(sql)

    def transaction(self, script):
        self.both("BEGIN")
        self.both("SAVEPOINT s")
        for _ in range(script.random.randint(1, 6)):
            if step := script.maybe(0.25, script.random.choice(["SAVEPOINT s", "ROLLBACK TO SAVEPOINT s"])):
                self.both(step)
                continue
            sql = script.change()
            count = self.model_counts(sql)
            if count is None and may_repair_itself(sql):
                continue
            if count is None:
                self.ours.sql(sql)
                assert self.ours_counts("COMMIT") is None, sql
                self.model.execute("ROLLBACK")
                return
            assert self.ours.sql(sql) == count, sql
            self.compare_rows(sql)
        self.both(script.random.choice(["COMMIT", "COMMIT", "ROLLBACK"]))


@pytest.mark.parametrize("seed", [pytest.param(0, marks=pytest.mark.sanitize), *range(1, 40)])
def test_random_statements(tmp_path, seed):
    script = Script(seed)
    pair = Pair(f"quorvane_memory:{tmp_path}" if seed % 4 == 3 else tmp_path)
    pair.both(script.create("parent"))
    pair.both(script.create("child"))
    for _ in range(150):
        if script.maybe(0.25, "transaction"):
            pair.transaction(script)
            pair.compare_rows("the end of a transaction")
        else:
            pair.statement(script.change())
