"""Runs random histories, cuts the power at random instants, and opens what the disk may hold then.

                                                         fast   safe   max
    what `flush` or `close` had saved is there           yes    yes    yes
    every table opens, and shows a state that it had;
    a COMMIT is in all of its tables or in none          no     yes    yes
    every acknowledged change is there                   no     no     yes

Run it for longer with `python tests/python/crash/power_cuts.py --minutes 10 [--disk posix] [--seed N]`.
"""

import argparse
import collections
import contextlib
import dataclasses
import itertools
import random
import shutil
import subprocess
import sys
import tempfile
import time
import zlib
from pathlib import Path

if __name__ == "__main__":
    sys.path += [str(Path(__file__).parents[3] / folder) for folder in ["build/release", "tests/python/support"]]

import disk_models
import pyarrow as pa
import vrel_probe as p
from connections import Connection

LEVELS = ["fast", "safe", "max"]
TABLES = ["a", "b", "c", "sub.d"]
VIEW = "v"
Rows = collections.namedtuple("Rows", "columns by_id has_indexes")


def rows_of(sql, name):
    """Returns None if there is no such table, and the error if it cannot be read."""
    try:
        batch = sql(f"SELECT * FROM {name}")
        if name == VIEW:
            return Rows((), {}, False)
        columns = batch.to_pydict()
        indexes = "." not in name and sql(f"PRAGMA integrity_check({name})")["status"][-1].as_py() != "ok (0 indexes)"
    except (RuntimeError, OSError) as error:
        return None if str(error).endswith("does not exist") else error
    ids = columns.pop("_id")
    for long in {"s", "bl"} & columns.keys():
        columns[long] = [cell and zlib.crc32(cell.encode() if long == "s" else cell) for cell in columns[long]]
    return Rows(tuple(columns), dict(zip(ids, zip(*columns.values()))), indexes)


@contextlib.contextmanager
def recorded(recording):
    """Records the probe's file operations. Gives a function that adds the new ones and returns the number of all."""

    def take_events():
        for event in p.take_file_events():
            recording.add(*event)
        return len(recording.events)

    p.record_files(True)
    try:
        yield take_events
    finally:
        p.record_files(False)


@dataclasses.dataclass
class Step:
    name: str
    tables: list  # Those that it changes, or saves.
    end: int  # The number of events when it was acknowledged.
    state: dict


class History:
    """Runs random statements and records their file operations."""

    def __init__(self, root, level, rng, length):
        self.rng, self.level, self.keys = rng, level, itertools.count(1)
        self.recording = disk_models.Recording(root)
        self.steps = [Step("open", [], 0, dict.fromkeys([*TABLES, VIEW]))]
        self.root = root / "db"
        self.database = p.Database(self.root, level)
        self.sql = self.database.session().sql
        self.tables = rng.sample(TABLES, rng.choice([2, 2, 3]))
        with recorded(self.recording) as self.take_events:
            for _ in range(length):
                self.take_step()

    def take_step(self):
        name, state = self.rng.choice(self.tables), dict(self.steps[-1].state)
        action = self.rng.choices(list(ACTIONS), ACTIONS.values())[0] if state[name] else History.create
        self.live = [table for table in self.tables if state[table]]
        self.columns = state[name] and state[name].columns
        tables = action(self, name) or [name]
        state |= {table: rows_of(self.sql, table) for table in tables}
        assert not any(isinstance(rows, Exception) for rows in state.values()), state
        self.steps.append(Step(action.__name__, tables, self.take_events(), state))

    def table(self, name):
        *folder, name = name.split(".")
        return p.Database(self.root.joinpath(*folder), self.level).table(name)

    def text(self, length):
        return self.rng.randbytes(length // 2).hex()

    def load(self, name, rows, length):
        keys = list(itertools.islice(self.keys, rows))
        self.table(name).insert(pa.table({"k": keys, "n": [0] * rows, "s": [self.text(length) for _ in keys]}))

    # The actions return the tables that they concern, unless that is just the given one.

    def create(self, name):
        if self.rng.random() < 0.2:
            return self.sql(f"CREATE TABLE {name} AS SELECT {next(self.keys)} AS k, 0 AS n, 'made' AS s") and None
        key = self.rng.choice(["", "", " PRIMARY KEY"])
        self.sql(f"CREATE TABLE {name} (k BIGINT{key}, n BIGINT, s TEXT{', bl BLOB' * (name == 'c')})")

    def insert(self, name):
        number, length = self.rng.choice([0, 0, 0, "NULL"]), self.rng.choice([8, 8, 1500, 10_000])
        self.sql(f"INSERT INTO {name} (k, n, s) VALUES ({next(self.keys)}, {number}, '{self.text(length)}')")

    def insert_some(self, name):
        self.load(name, self.rng.choice([3, 200]), 30)

    def insert_many(self, name):
        self.load(name, 120, 10_000)

    def insert_blob(self, name):
        if "bl" in self.columns:
            blob = self.rng.randbytes(self.rng.choice([100, 70_000, 70_000, 4_300_000]))
            self.table(name).insert([{"k": next(self.keys), "n": 0, "s": "", "bl": blob}])

    def update(self, name):
        column = self.rng.choice("nnk")
        rows = f"MOD(k, 5) = {self.rng.randrange(5)}" if column == "n" else f"_id = {self.rng.randint(1, 4)}"
        self.sql(f"UPDATE {name} SET {column} = {next(self.keys)} WHERE {rows}")

    def update_thinly(self, name):
        """Goes to the delta store, if the table has enough rows."""
        self.sql(f"UPDATE {name} SET s = '{self.text(120_000)}' WHERE MOD(_id, 12) = 0 AND _id <= 120")

    def delete(self, name):
        self.sql(
            f"DELETE FROM {name} WHERE MOD(k, {self.rng.choice([2, 5, 11])}) {self.rng.choice(['=', '=', '<>'])} 1"
        )

    def commit(self, name):
        tables = self.rng.choice([[name], self.live, self.live])
        self.sql("BEGIN")
        for table in tables:
            self.insert(table)
            self.sql(f"UPDATE {table} SET n = {next(self.keys)} WHERE MOD(k, 7) = {self.rng.randrange(7)}")
        self.sql("COMMIT")
        return tables

    def alter(self, name):
        new, added = f"x{next(self.keys)}", [column for column in self.columns if column.startswith("x")]
        changes = [f"ADD COLUMN {new} BIGINT"]
        changes += [change for old in added for change in [f"RENAME COLUMN {old} TO {new}", f"DROP COLUMN {old}"]]
        self.sql(f"ALTER TABLE {name} {self.rng.choice(changes)}")

    def index(self, name):
        if "." not in name:
            self.sql(f"CREATE UNIQUE INDEX i{next(self.keys)} ON {name} (k)")

    def truncate(self, name):
        self.sql(f"TRUNCATE TABLE {name}")

    def drop(self, name):
        self.sql(f"DROP TABLE {name}")

    def view(self, name):
        self.sql(f"DROP VIEW {VIEW}" if self.steps[-1].state[VIEW] else f"CREATE VIEW {VIEW} AS SELECT 1 AS one")
        return [VIEW]

    def flush(self, name):
        self.table(name).flush()

    def close(self, name):
        self.database.close()
        return self.live


ACTIONS = {
    History.insert: 12,
    History.insert_some: 3,
    History.insert_many: 2,
    History.insert_blob: 3,
    History.update: 4,
    History.update_thinly: 3,
    History.delete: 3,
    History.commit: 6,
    History.alter: 2.5,
    History.index: 1.5,
    History.truncate: 0.7,
    History.drop: 1.2,
    History.view: 0.7,
    History.flush: 3,
    History.close: 1.5,
}


def has_saved_rows(found, states):
    """At "fast", later changes may be there in part. Saved rows that none of them touched must be intact."""
    if None in states:
        return True
    if not isinstance(found, Rows):
        return False
    kept = [
        id for id, row in states[0].by_id.items() if all(later.by_id.get(id, ())[:3] == row[:3] for later in states)
    ]
    return all(found.by_id.get(id, ())[:3] == states[0].by_id[id][:3] for id in kept)


def last_save(name, steps):
    return max(
        (i for i, step in enumerate(steps) if step.name in ("flush", "close") and name in step.tables), default=0
    )


def check_promises(found, steps, acknowledged, level):
    """`steps` are those that had begun. The first `acknowledged` + 1 of them had returned."""
    possible = {}
    for name, rows in found.items():
        oldest = acknowledged if level == "max" else last_save(name, steps[: acknowledged + 1])
        states = [step.state[name] for step in steps[oldest:]]
        if level == "fast":
            assert has_saved_rows(rows, states), f"{name} has lost saved rows: {rows!s:.200}"
            continue
        possible[name] = [oldest + i for i, state in enumerate(states) if state == rows]
        assert possible[name], f"{name} is in no state that it had from step {oldest} on: {rows!s:.200}"
    for i, step in enumerate(steps):
        if step.name == "commit" and possible:
            has_it = [name for name in step.tables if min(possible[name]) >= i]
            lacks_it = [name for name in step.tables if max(possible[name]) < i]
            assert not (has_it and lacks_it), f"the COMMIT of step {i} is in {has_it} but not in {lacks_it}"


def check_index(sql, name, rows):
    """A unique index refuses exactly the keys that the table has. An outdated checkpoint would not."""
    keys = [row[0] for row in rows.by_id.values()]
    if keys and rows.has_indexes:
        for key in {*keys[:4], max(keys)}:
            try:
                sql(f"INSERT INTO {name} (k, n, s) VALUES ({key}, 0, ''), (-2, 0, '')")
            except RuntimeError:
                continue
            raise AssertionError(f"the index of {name} lacks the key {key}")


def check_next_write(sql, name, rows, used_ids):
    sql(f"INSERT INTO {name} (k, n, s) VALUES (-1, NULL, 'after')")
    after = rows_of(sql, name)
    others = {id: row for id, row in after.by_id.items() if row[0] != -1}
    assert others == rows.by_id and len(after.by_id) == len(others) + 1, f"the next write to {name} goes wrong"
    assert not (after.by_id.keys() - others.keys()) & used_ids, f"an id of {name} is given out again"


def used_ids(name, steps):
    """Returns the ids that the table's rows have had since it was last created or truncated."""
    ids = set()
    for step in steps:
        is_anew = step.name in ("drop", "truncate") and name in step.tables
        ids = set() if is_anew or not step.state[name] else ids | step.state[name].by_id.keys()
    return ids


def examine(folder, steps, acknowledged, level):
    connection = Connection(folder / "db")
    found = {name: rows_of(connection.sql, name) for name in [*TABLES, VIEW]}
    check_promises(found, steps, acknowledged, level)
    for name in TABLES:
        if level != "fast" and found[name]:
            check_index(connection.sql, name, found[name])
            used = used_ids(name, steps) & used_ids(name, steps[: acknowledged + 1]) if level == "max" else set()
            check_next_write(connection.sql, name, found[name], used)
        elif level == "fast" and all(step.state[name] for step in steps[last_save(name, steps[: acknowledged + 1]) :]):
            check_next_write(connection.sql, name, found[name], set())


def find_violations(scratch, level, seed, disks=disk_models.DISKS, cuts=30, length=30, ignores_sync=lambda *_: False):
    """Yields a description for each cut of one history that breaks a promise, and None for each that does not."""
    root = scratch / f"{level}-{seed}"
    root.mkdir()
    history = History(root, level, random.Random(seed), length)
    recording, ends = history.recording, [step.end for step in history.steps]
    disk_models.write_disk(recording, len(recording.events), None, random.Random(0), copy := scratch / "copy")
    assert subprocess.run(["diff", "-rq", root, copy]).returncode == 0, "the recording is incomplete"
    shutil.rmtree(copy)
    shutil.rmtree(root)
    for trial in range(cuts):
        rng, disk = random.Random(f"{seed} {trial}"), disks[trial % len(disks)]
        cut = rng.choice([rng.choice(ends), *rng.choices(range(ends[-1] + 1), k=2)])
        acknowledged = sum(end <= cut for end in ends) - 1
        begun = history.steps[: acknowledged + 1 + (cut > ends[acknowledged])]
        folder = Path(tempfile.mkdtemp(dir=scratch)) / "disk"
        disk_models.write_disk(recording, cut, disk, rng, folder, lambda event: ignores_sync(recording, event))
        try:
            examine(folder, begun, acknowledged, level)
            yield None
        except (AssertionError, RuntimeError) as error:
            last = ", ".join(f"{step.name} {'+'.join(step.tables)}" for step in begun[-3:])
            yield f"{level}, {disk}, seed {seed}, trial {trial}, step {len(begun) - 1} (… {last}): {error}"
        finally:
            shutil.rmtree(folder.parent)


def main():
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("--minutes", type=float, default=1)
    parser.add_argument("--seed", type=int, default=random.randrange(10**6))
    parser.add_argument("--disk", choices=disk_models.DISKS, action="append")
    options = parser.parse_args()
    end, states, wrong = time.monotonic() + 60 * options.minutes, 0, 0
    with tempfile.TemporaryDirectory() as scratch:
        for seed in itertools.takewhile(lambda _: time.monotonic() < end, itertools.count(options.seed)):
            for violation in find_violations(Path(scratch), LEVELS[seed % 3], seed, options.disk or disk_models.DISKS):
                states += 1
                if violation:
                    wrong += 1
                    print(violation, flush=True)
    print(f"{states} power cuts, {wrong} broken promises")
    return wrong > 0


if __name__ == "__main__":
    sys.exit(main())
