"""Writers change tables by every route and are killed at random, while readers check every snapshot they get.

Each writer owns one table and some rows of a shared one, and keeps them in a dict. Before a change it announces the
digest that its rows will have, and afterwards that it is done. So a snapshot must show one of the digests from the last
that was done before it to the last that was announced after it.

    python tests/python/crash/storm.py --minutes 5 [--seed N]
"""

import argparse
import mmap
import os
import random
import signal
import struct
import sys
import tempfile
import time
import traceback
import zlib
from pathlib import Path

if __name__ == "__main__":
    sys.path.append(str(Path(__file__).parents[3] / "build" / "release"))

import vrel_probe as p

SHARED = "shared"
OWN = ["a", "b", "z"]  # In the order of locks they come before the shared table, and after it.
PLAIN = {"owner": "Int64", "key": "Int64", "text": "String"}
RICH = PLAIN | {"blob": "Blob", "vector": "Float32Vector"}
EXTRAS = ["extra", "renamed"]
LEVELS = ["fast", "safe", "max"]
KILLED_BY_SWITCH = 77


class Journal:
    """Is shared memory in which one writer announces its steps."""

    KEPT = 1 << 16

    def __init__(self):
        self.words = memoryview(mmap.mmap(-1, 8 * (2 + self.KEPT))).cast("Q")
        self.drops = memoryview(mmap.mmap(-1, 16)).cast("Q")  # Counts those begun, and those made good.

    announced = property(lambda self: self.words[0])
    done = property(lambda self: self.words[1])

    def announce(self, digest):
        self.words[2 + (self.announced + 1) % self.KEPT] = digest
        self.words[0] += 1

    def finish(self):
        self.words[1] = self.announced

    def allows(self, digest, since):
        return any(self.words[2 + step % self.KEPT] == digest for step in range(since, self.announced + 1))


def digest_of_row(name, row):
    digest = zlib.crc32(f"{name} {row['key']} {row.get('extra') or row.get('renamed')} {row.get('text')}".encode())
    vector = row.get("vector")
    return zlib.crc32(row.get("blob") or struct.pack("2f", *vector or [0, 0]), digest)


def digest_of(tables):
    return sum(digest_of_row(name, row) for name, rows in tables.items() for row in rows.values())


def read_rows(database, owner):
    """Returns {table: {id: row}} with the rows of one writer, and checks that no id comes twice."""
    names, tables = [SHARED, OWN[owner]], {}
    for name, batch in zip(names, database.read_together(names)):
        rows = batch.to_pylist()
        assert len({row["_id"] for row in rows}) == len(rows), f"an id comes twice in {name}"
        tables[name] = {row.pop("_id"): row for row in rows if row["owner"] == owner}
    return tables


def search(database, name):
    """Returns {id: distance} for all rows that a vector search finds. A row's distance is its first number."""
    call = "topk_distance(vector, [0, 0.5], 1000000, 'l2')"
    try:
        hits = database.session().sql(f"SELECT explode_rename({call}, 'id', 'dist') FROM {name}")
    except (OSError, RuntimeError) as error:
        assert "column 'vector' not found" in str(error) or "does not exist" in str(error)
        return {}
    return dict(zip(*hits.to_pydict().values()))


def distances_of(rows):
    return {id: row["vector"][0] for id, row in rows.items() if row.get("vector")}


class Writer:
    def __init__(self, database, owner, journal, rng):
        self.database, self.owner, self.journal, self.rng = database, owner, journal, rng
        self.own = OWN[owner]
        if self.own not in database.tables():
            database.create(self.own, rng.choice([PLAIN, RICH]))
        for name in [SHARED, self.own]:
            database.table(name).delete([])  # Taking the lock settles what the last writer left open.
        self.tables = read_rows(database, owner)
        assert journal.allows(digest_of(self.tables), journal.done), "the last writer's rows are not what it said"
        self.step(self.tables, lambda: None)
        journal.drops[1] = journal.drops[0]

    def step(self, tables, change):
        self.journal.announce(digest_of(tables))
        result = change()
        self.journal.finish()
        self.tables = tables
        return result

    def columns(self, name):
        return self.database.table(name).read(ids=[]).schema.names[1:]

    def new_rows(self, name, count, text_length=3):
        rng, columns = self.rng, self.columns(name)
        values = {
            "owner": lambda: self.owner,
            "key": lambda: rng.getrandbits(60),
            "text": lambda: rng.choice("abc") * text_length if rng.random() < 0.9 else None,
            "blob": lambda: rng.randbytes(rng.choice([1, 100, 100, 70_000 if count < 9 else 5])),
            "vector": lambda: [float(rng.randrange(9)), 0.5],
        }
        return [{column: values.get(column, values["key"])() for column in columns} for _ in range(count)]

    def some_ids(self, name, most):
        return self.rng.sample(list(self.tables[name]), min(most, len(self.tables[name])))

    def small_change(self, name):
        rng = self.rng
        inserts = self.new_rows(name, rng.choice([0, 1, 1, 5]))
        if rng.random() < 0.5:
            return inserts, {}, []
        column = rng.choice([column for column in self.columns(name) if column in ["key", "text", *EXTRAS]])
        cell = lambda: rng.choice([None, str(rng.random())]) if column == "text" else rng.getrandbits(60)
        updates = {id: {column: cell()} for id in self.some_ids(name, rng.randrange(3))}
        return inserts, updates, self.some_ids(name, rng.randrange(2))

    def publish(self, changes, write):
        """Takes {table: (inserts, updates, deletes)} and a function that returns the new ids of each table."""
        tables = dict(self.tables)
        for name, (inserts, updates, deletes) in changes.items():
            gone = set(deletes)
            tables[name] = {id: row | updates.get(id, {}) for id, row in tables[name].items() if id not in gone}
            tables[name] |= {-1 - number: row for number, row in enumerate(inserts)}
        for name, ids in zip(changes, self.step(tables, write)):
            tables[name] |= {id: tables[name].pop(-1 - number) for number, id in enumerate(ids)}

    def change(self, name, inserts=(), updates=None, deletes=()):
        parts = list(inserts), updates or {}, deletes
        self.publish({name: parts}, lambda: [self.database.table(name).change(*parts)])

    def change_one_row(self, name):
        """Takes the fast paths: a row that is written from its values, and SQL that finds its row by a key."""
        table, ids = self.database.table(name), self.some_ids(name, 1)
        if not ids or self.rng.random() < 0.5:
            rows = self.new_rows(name, 1)
            insert = lambda: [[table.try_insert_row(rows[0]) or table.insert(rows)[0]]]
            return self.publish({name: (rows, {}, [])}, insert)
        key, where = self.rng.getrandbits(60), f"WHERE key = {self.tables[name][ids[0]]['key']}"
        parts, text = self.rng.choice(
            [
                (([], {ids[0]: {"key": key}}, []), f"UPDATE {name} SET key = {key} {where}"),
                (([], {}, ids), f"DELETE FROM {name} {where}"),
            ]
        )
        self.publish({name: parts}, lambda: self.database.session().sql(text) and [])

    def commit(self):
        changes = {name: self.small_change(name) for name in self.tables}
        self.publish(changes, lambda: self.database.commit(changes))

    def update_in_bulk(self, name):
        self.change(name, updates=dict.fromkeys(self.some_ids(name, 20), {"text": self.rng.choice("xyz") * 60_000}))

    def change_columns(self):
        table, columns = self.database.table(self.own), self.columns(self.own)
        rows = self.tables[self.own]
        if "renamed" in columns:
            rows = {id: row | {"renamed": None} for id, row in rows.items()}
            self.step(self.tables | {self.own: rows}, lambda: table.drop_column("renamed"))
        elif "extra" in columns:
            rows = {id: row | {"renamed": row.get("extra"), "extra": None} for id, row in rows.items()}
            self.step(self.tables | {self.own: rows}, lambda: table.rename_column("extra", "renamed"))
        else:
            table.add_column("extra", "Int64")

    def start_anew(self):
        empty = self.tables | {self.own: {}}
        if self.rng.random() < 0.5:
            return self.step(empty, self.database.table(self.own).truncate)
        self.journal.drops[0] += 1
        self.step(empty, lambda: self.database.drop(self.own))
        rows = [{"owner": self.owner, "key": key, "text": "new"} for key in range(self.rng.choice([0, 3]))]
        create = lambda: self.database.create(self.own, self.rng.choice([PLAIN, RICH]), rows)
        self.step(self.tables | {self.own: dict(enumerate(rows, 1))}, create)
        self.journal.drops[1] = self.journal.drops[0]

    def compare(self):
        found = read_rows(self.database, self.owner)
        assert digest_of(found) == digest_of(self.tables), "a writer doesn't see its own changes"
        assert all(found[name].keys() == self.tables[name].keys() for name in found), "ids have changed"
        assert search(self.database, self.own) == distances_of(self.tables[self.own]), "a search misses or invents rows"

    def act(self):
        name = self.rng.choice(list(self.tables))
        if len(self.tables[name]) > 500:
            return self.change(name, deletes=self.some_ids(name, 250))
        actions = [
            (40, lambda: self.change(name, *self.small_change(name))),
            (30, lambda: self.change_one_row(name)),
            (20, self.commit),
            (2, lambda: self.change(name, self.new_rows(name, 300, self.rng.choice([3, 4000])))),
            (2, lambda: self.update_in_bulk(name)),
            (5, lambda: self.database.table(name).compact()),
            (3, self.change_columns),
            (2, self.start_anew),
            (1, lambda: self.database.table(name).flush()),
            (1, self.database.close),
            (2, self.compare),
        ]
        self.rng.choices([action for _, action in actions], [weight for weight, _ in actions])[0]()


def write(directory, level, owner, journal, seed):
    rng = random.Random(seed)
    if rng.random() < 0.7:
        p.arm_fault(rng.randrange(60), rng.choice(["exit", "half_then_exit"]))
    writer = Writer(p.Database(directory, level), owner, journal, rng)
    while True:
        writer.act()


def read(directory, journals, snapshots, seed):
    database, rng = p.Database(directory), random.Random(seed)
    while True:
        owner = rng.randrange(len(OWN))
        since, drops = journals[owner].done, journals[owner].drops[1]
        try:
            tables = read_rows(database, owner)
            if distances_of(before := tables[OWN[owner]]):
                hits, after = search(database, OWN[owner]), read_rows(database, owner)[OWN[owner]]
                stayed = {id: row for id, row in before.items() if after.get(id) == row}
                assert distances_of(stayed).items() <= hits.items(), "a search misses a row that was there all along"
        except OSError as error:
            # Large blobs go with their table, even for a snapshot that was taken before.
            was_dropped = journals[owner].drops[0] > drops
            assert was_dropped and (
                "blob" in str(error).lower() or str(error) == f"Table '{OWN[owner]}' does not exist"
            )
            continue
        assert journals[owner].allows(digest_of(tables), since), "a snapshot shows what no writer announced"
        snapshots[0] += 1


def start(work, *arguments):
    if child := os.fork():
        return child
    try:
        p.limit_workers(2)
        work(*arguments)
    except BaseException:
        traceback.print_exc()
    finally:
        os._exit(1)


def ended_well(child):
    os.kill(child, signal.SIGKILL)
    return os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]) in (-signal.SIGKILL, KILLED_BY_SWITCH)


def has_ended(child):
    return os.waitid(os.P_PID, child, os.WEXITED | os.WNOHANG | os.WNOWAIT) is not None


def storm(directory, level, seed, goes_on):
    """Returns how many writers were killed, how many snapshots were right, and how many were wrong."""
    rng = random.Random(seed)
    for name in [SHARED, *OWN]:
        p.Database(directory).create(name, PLAIN)
    journals, snapshots = [Journal() for _ in OWN], memoryview(mmap.mmap(-1, 8)).cast("Q")
    starters = [lambda i=i: start(write, directory, level, i, journals[i], rng.random()) for i in range(len(OWN))]
    starters += [lambda: start(read, directory, journals, snapshots, rng.random())] * 2
    children = [starter() for starter in starters]
    killed = wrong = 0
    try:
        while not wrong and goes_on(killed, snapshots[0]):
            time.sleep(0.005)
            for number, child in enumerate(children):
                is_writer = number < len(OWN)
                if has_ended(child) or rng.random() < (0.02 if is_writer else 0.002):
                    wrong += not ended_well(child)
                    killed += is_writer
                    children[number] = starters[number]()
    finally:
        wrong += sum(not ended_well(child) for child in children)
    if wrong:
        print(f"Something is wrong at the level {level!r} with the seed {seed}.")
    return killed, snapshots[0], wrong


def main():
    parser = argparse.ArgumentParser(description=__doc__.splitlines()[0])
    parser.add_argument("--minutes", type=float, default=1)
    parser.add_argument("--seed", type=int, default=random.randrange(10**6))
    options = parser.parse_args()
    results = []
    for level in LEVELS:
        end = time.monotonic() + options.minutes * 60 / len(LEVELS)
        with tempfile.TemporaryDirectory() as directory:
            results.append(storm(directory, level, options.seed, lambda *_: time.monotonic() < end))
    killed, right, wrong = map(sum, zip(*results))
    print(f"{killed} writers killed, {right} snapshots checked, {wrong} wrong snapshots")
    return wrong > 0


if __name__ == "__main__":
    sys.exit(main())
