"""A change that fails or is killed at any step leaves the table as it was, or as it was meant to become."""

import contextlib
import itertools
import os
import shutil

import pyarrow as pa
import pytest
import storm
import vrel_probe as p

WIDE = "w" * 60_000
MANY = pa.table({"n": range(40), "text": [WIDE] * 40})

CHANGES = {
    "first row": lambda d: d.table("empty").insert([{"n": 1}]),
    "first rows, many": lambda d: d.table("empty").insert(MANY),
    "plain row": lambda d: d.table("t").insert([{"n": 1, "text": "a"}]),
    "plain rows": lambda d: d.table("t").insert([{"n": 1, "text": "a"}] * 3),
    "all in one": lambda d: d.table("t").change([{"n": None}], {1: {"text": "b"}}, [2]),
    "many rows": lambda d: d.table("t").insert(MANY),
    "thin updates": lambda d: d.table("t").set_column(range(10, 30), "text", WIDE),
    "large blob": lambda d: d.table("u").insert([{"blob": b"b" * 70_000}]),
    "new column with rows": lambda d: d.table("t").insert([{"fresh": 1.5}]),
    "compact": lambda d: d.table("t").compact(),
    "add column": lambda d: d.table("t").add_column("fresh", "Int64"),
    "rename column": lambda d: d.table("t").rename_column("n", "m"),
    "drop column": lambda d: d.table("t").drop_column("n"),
    "overwrite": lambda d: d.table("t").load(pa.table({"n": [7]}), overwrite=True),
    "commit": lambda d: d.commit(
        {"t": ([{"n": 5}], {}, [1]), "u": ([{"n": 6}], {}, []), "empty": ([{"n": 7}], {}, [])}
    ),
    "create": lambda d: d.create("new", {"n": "Int64"}, [{"n": 1}]),
    "drop": lambda d: d.drop("t"),
}


def contents(database):
    names = database.tables()
    return dict(zip(names, (batch.to_pydict() for batch in database.read_together(names))))


class Copies:
    """Makes copies of a database that has rows in every kind of file."""

    def __init__(self, folder):
        self.names = (folder / str(number) for number in itertools.count())
        self.original = next(self.names)
        database = p.Database(self.original)
        database.create("empty", {"n": "Int64"})
        database.create("u", {"n": "Int64", "blob": "Blob"}).insert([{"n": 1}])
        table = database.create("t", {"n": "Int64", "text": "String"}, [{"n": n, "text": "old"} for n in range(300)])
        table.insert([{"n": 1, "text": "plain"}])
        table.change([{"n": None}], deletes=[3])

    def make(self, of=None):
        return shutil.copytree(of or self.original, next(self.names))

    def seen_afresh(self, directory):
        return contents(p.Database(self.make(directory)))


def check_that_life_goes_on(database, directory, copies, state):
    """The next writer of each table recovers it without changing an answer, and its own change holds."""
    for name in state:
        table = database.table(name)
        table.delete(table.insert([{column: None for column in state[name]}]))
        table.compact()
        assert contents(database) == state
    assert copies.seen_afresh(directory) == state
    database.drop_all()
    assert database.create("t", {}).count() == 0


def before_and_after(copies, change):
    database = p.Database(copies.make())
    before = contents(database)
    change(database)
    return before, contents(database)


@pytest.mark.parametrize("fault, level", [("half", "fast"), ("fail", "max")])
@pytest.mark.parametrize("change", CHANGES)
def test_every_write_fails_once(tmp_path, change, fault, level):
    copies = Copies(tmp_path)
    before, after = before_and_after(copies, CHANGES[change])
    for step in itertools.count():
        database = p.Database(directory := copies.make(), level)
        assert contents(database) == before
        p.arm_fault(step, fault)
        try:
            CHANGES[change](database)
            allowed = [after]
        except OSError as error:
            may_stand = (
                change == "drop" or str(error).startswith("Cannot sync") or "commit_outcome=unknown" in str(error)
            )
            allowed = (
                [after] if "commit_outcome=committed" in str(error) else [before, after] if may_stand else [before]
            )
        if not p.disarm_fault():
            break
        state = contents(database)
        assert state in allowed and copies.seen_afresh(directory) == state, step
        check_that_life_goes_on(database, directory, copies, state)
    assert step > 0


@pytest.mark.parametrize("change", CHANGES)
def test_a_writer_is_killed_at_every_step(tmp_path, change):
    copies = Copies(tmp_path)
    before, after = before_and_after(copies, CHANGES[change])
    for step in itertools.count():
        witness = p.Database(directory := copies.make())
        assert contents(witness) == before

        def die():
            p.arm_fault(step, "half_then_exit")
            CHANGES[change](p.Database(directory, "safe"))
            os._exit(0)

        code = os.waitstatus_to_exitcode(os.waitpid(storm.start(die), 0)[1])
        state = copies.seen_afresh(directory)
        assert (code, state) in [(0, after), (77, before), (77, after)] and contents(witness) == state, step
        check_that_life_goes_on(witness, directory, copies, state)
        if code == 0:
            break


def test_an_interrupted_overwrite_and_an_open_transaction_share_no_id(tmp_path):
    for step in itertools.count():
        database = p.Database(tmp_path / str(step))
        table, session = database.create("t", {"n": "Int64"}, [{"n": 0}]), database.session()
        session.sql("BEGIN")
        session.sql("INSERT INTO t VALUES (9)")
        p.arm_fault(step, "fail")
        with contextlib.suppress(OSError):
            table.load(pa.table({"n": [1, 2, 3]}), overwrite=True)
        struck = p.disarm_fault()
        session.sql("COMMIT")
        assert table.read()["_id"].to_pylist() in [[1, 2], [1, 2, 3, 4]], step
        if not struck:
            break


@pytest.mark.parametrize("level", storm.LEVELS)
def test_storm(tmp_path, level):
    assert storm.storm(tmp_path, level, 1, lambda killed, snapshots: killed < 25 or snapshots < 25)[2] == 0
