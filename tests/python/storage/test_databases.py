"""Names, catalogs and locks, with two of everything."""

import fcntl
import os
import shutil
import struct
import threading

import pytest
import storm
import vrel_probe as p
from processes import in_other_process

COLUMNS = {"n": "Int64"}


def in_other_processes(*works):
    """Runs each function in a forked child, all at once, and waits for them."""
    children = [storm.start(lambda: (work(), os._exit(0))) for work in works]
    assert [os.waitpid(child, 0)[1] for child in children] == [0] * len(works)


def numbers(table):
    return table.read()["n"].to_pylist()


@pytest.mark.parametrize("name", ["", "../x", "a/b", "a\0b", "x" * 129])
def test_a_name_never_leaves_the_directory(tmp_path, name):
    database = p.Database(tmp_path / "d")
    for use in [lambda: database.create(name, COLUMNS), lambda: database.table(name), lambda: database.drop(name)]:
        with pytest.raises(OSError, match="Invalid table name"):
            use()
    assert os.listdir(tmp_path) == []


def test_names_become_files(tmp_path):
    database = p.Database(tmp_path)
    for name in ["my table", "..", "größe-2", "x" * 128]:
        database.create(name, COLUMNS, [{"n": 1}])
    assert {path.stem for path in tmp_path.glob("*.vrel")} == {"my_table", "__", "größe-2", "x" * 128}
    for name in ["my_table", "my.table"]:
        with pytest.raises(OSError, match="too much like that of table 'my table'"):
            database.create(name, COLUMNS)
        with pytest.raises(OSError, match="does not exist"):
            database.table(name).read()
        assert not database.drop(name)
    with pytest.raises(OSError, match="Table 'my table' already exists"):
        database.create("my table", COLUMNS)

    shutil.copy(tmp_path / "my_table.vrel", tmp_path / "as it is.vrel")
    assert numbers(database.table("as it is")) == [1]
    with pytest.raises(OSError, match="already exists"):
        database.create("as it is", COLUMNS)
    assert database.drop("my table") and numbers(database.create("my_table", COLUMNS)) == []


def test_asking_for_a_missing_table_leaves_no_trace(tmp_path):
    with pytest.raises(OSError, match="Table 'typo' does not exist"):
        p.Database(tmp_path).table("typo")
    assert not p.Database(tmp_path).drop("typo") and p.Database(tmp_path).tables() == os.listdir(tmp_path) == []


def test_a_dropped_table_leaves_only_its_lock_file(tmp_path):
    database = p.Database(tmp_path)
    table = database.create("t", {"b": "Blob"}, [{"b": bytes(70_000)}])
    table.insert([{"b": None}])
    assert database.drop("t")
    assert [name for name in os.listdir(tmp_path) if not name.startswith(".")] == ["t.vrel.lock"]


def test_two_processes_create_and_drop_the_same_names(tmp_path):
    def churn():
        database = p.Database(tmp_path)
        for turn in range(60):
            name = f"t{turn % 3}"
            try:
                assert set(numbers(database.create(name, COLUMNS, [{"n": 1}]))) == {1}
            except OSError as error:
                assert str(error) in [f"Table '{name}' already exists", f"Table '{name}' does not exist"]
                database.drop(name)
            assert set(database.tables()) <= {"t0", "t1", "t2"}

    in_other_processes(churn, churn)
    database = p.Database(tmp_path)
    assert database.tables() == sorted(path.stem for path in tmp_path.glob("*.vrel"))
    assert all(numbers(database.table(name)) == [1] for name in database.tables())


def test_processes_and_threads_share_ids_whichever_path_they_take(tmp_path, monkeypatch):
    table = p.Database(tmp_path / "d").create("t", COLUMNS)
    (tmp_path / "link").symlink_to("d")
    monkeypatch.chdir(tmp_path)

    def insert(directory):
        table = p.Database(directory).table("t")
        for n in range(300):
            # The row is declined if another writer has just made the table's file.
            if n % 3 != 0 or table.insert_into_memtable({"n": n}) is None:
                table.insert([{"n": n if n % 2 else None}])
            assert table.count() > n
        table.flush()

    def in_threads():
        threads = [threading.Thread(target=insert, args=[directory]) for directory in ["d", "link/", "./d/../d"]]
        for step in [threading.Thread.start, threading.Thread.join]:
            for thread in threads:
                step(thread)

    in_other_processes(in_threads, lambda: insert(tmp_path / "link"))
    assert table.read()["_id"].to_pylist() == list(range(1, 1201))


def test_a_writer_gives_up_at_its_deadline_and_readers_never_wait(tmp_path):
    table = p.Database(tmp_path).create("t", COLUMNS, [{"n": 1}])
    with open(tmp_path / "t.vrel.lock") as lock:
        fcntl.flock(lock, fcntl.LOCK_EX)
        with pytest.raises(OSError, match=r"Database is locked \(waited \d+ms\): .*t\.vrel\.lock"):
            table.insert([{"n": 2}], wait=0.05)
        assert numbers(table) == [1]
    assert table.insert([{"n": 2}]) == [2]


def test_memtable_rows_belong_to_their_process(tmp_path):
    table = p.Database(tmp_path).create("t", COLUMNS)
    assert table.insert_into_memtable({"n": 1}) == 1

    def child():
        assert numbers(table) == [] and table.insert([{"n": 2}]) == [2]
        table.add_column("other", "String")
        table.rename_column("n", "m")

    in_other_processes(child)
    assert table.read().to_pydict() == {"_id": [2, 1], "m": [2, 1], "other": [None, None]}
    p.Database(tmp_path).close()
    assert in_other_process(table.count) == 2

    table.insert_into_memtable({"m": 3})
    in_other_processes(table.truncate)
    table.flush()
    assert table.count() == 0


@pytest.mark.parametrize(
    "steps, row",
    [
        ("drop c, add d", {"a": 1, "b": 2, "d": None}),
        ("rename a x, rename b a, rename x b", {"b": 1, "a": 2, "c": 3}),
        ("rename c d, add c", {"a": 1, "b": 2, "d": 3, "c": None}),
        ("rename a x, drop c", {"x": 1, "b": 2}),
    ],
)
def test_memtable_values_stay_with_their_columns(tmp_path, steps, row):
    table = p.Database(tmp_path).create("t", dict.fromkeys("abc", "Int64"), [{"a": 0}])
    table.insert_into_memtable({"a": 1, "b": 2, "c": 3})

    def alter():
        for verb, *names in map(str.split, steps.split(",")):
            getattr(table, f"{verb}_column")(*names, *["Int64"] * (verb == "add"))

    in_other_processes(alter)
    assert table.read(ids=[2]).to_pylist() == [{"_id": 2} | row]


def test_a_transaction_does_not_see_rows_put_into_the_memtable_after_its_begin(tmp_path):
    table, session = p.Database(tmp_path).create("t", COLUMNS), p.Database(tmp_path).session()
    table.insert_into_memtable({"n": 1})
    session.sql("BEGIN")
    table.insert_into_memtable({"n": 2})
    assert session.sql("UPDATE t SET n = 3") == 1 and session.sql("COMMIT") == 1
    assert numbers(table) == [3, 2]


def test_a_child_forked_in_the_middle_of_a_change_takes_no_lock_with_it(tmp_path):
    table, done = p.Database(tmp_path).create("t", COLUMNS), threading.Event()

    def keep_writing():
        while not done.is_set():
            table.delete(table.insert([{"n": 0}] * 100))

    writer = threading.Thread(target=keep_writing)
    writer.start()
    try:
        for n in range(1, 21):
            in_other_processes(lambda: table.insert([{"n": n}], wait=30))
    finally:
        done.set(), writer.join()
    assert numbers(table) == list(range(1, 21))


@pytest.mark.parametrize("limits", [{"rows": 3}, {"bytes": 40}])
def test_memtable_rows_are_saved_at_a_limit(tmp_path, limits):
    table = p.Database(tmp_path).create("t", COLUMNS)
    table.set_auto_flush(**limits)
    for n in range(5):
        table.insert_into_memtable({"n": n})
    assert in_other_process(lambda: numbers(table)) == [0, 1, 2]


def test_a_failed_save_at_the_limit_is_reported_by_the_next_row(tmp_path):
    table = p.Database(tmp_path).create("t", COLUMNS)
    table.set_auto_flush(rows=1)
    p.arm_fault(0, "fail")
    table.insert_into_memtable({"n": 0})
    p.arm_fault(0, "fail")
    with pytest.raises(OSError):
        table.insert_into_memtable({"n": 1})
    assert p.disarm_fault()
    table.flush()
    assert in_other_process(lambda: numbers(table)) == [0]


def test_few_idle_tables_stay_open_and_none_with_memtable_rows_is_closed(tmp_path):
    database = p.Database(tmp_path)
    database.create("first", COLUMNS).insert_into_memtable({"n": 1})
    for number in range(100):
        database.create(f"t{number}", COLUMNS).insert([{"n": 1}])
    locks = [fd for fd in os.scandir("/proc/self/fd") if os.path.realpath(fd).endswith(".vrel.lock")]
    assert len([fd for fd in locks if str(tmp_path) in os.path.realpath(fd)]) <= 65
    assert numbers(database.table("first")) == [1]


@pytest.mark.parametrize("rows", [None, [{"n": 1}]])
def test_a_directory_that_is_made_anew_is_noticed(tmp_path, rows):
    table = p.Database(tmp_path / "d").create("t", COLUMNS, rows)
    table.insert_into_memtable({"n": 2})
    shutil.rmtree(tmp_path / "d")
    in_other_processes(lambda: p.Database(tmp_path / "d").create("t", {"m": "Int64"}))
    assert table.read().to_pydict() == {"_id": [], "m": []}
    assert table.insert([{"m": 5}]) == [1]


def test_a_table_without_a_usable_lock_file_can_be_read(tmp_path):
    p.Database(tmp_path / "d").create("t", COLUMNS).insert([{"n": 1}])
    copy = shutil.copytree(tmp_path / "d", tmp_path / "copy", ignore=shutil.ignore_patterns("*.lock"))
    (copy / "t.vrel.lock").symlink_to("nowhere/lock")
    assert numbers(table := p.Database(copy).table("t")) == [1]
    with pytest.raises(OSError, match="t.vrel.lock"):
        table.insert([{"n": 2}])


def test_a_lock_file_of_eight_bytes_keeps_its_epoch(tmp_path):
    p.Database(tmp_path / "d").create("t", COLUMNS, [{"n": 1}])
    copy = shutil.copytree(tmp_path / "d", tmp_path / "copy")
    (copy / "t.vrel.lock").write_bytes(struct.pack("<Q", 41))
    assert p.Database(copy).table("t").insert([{"n": 2}]) == [2]
    assert struct.unpack_from("<4Q", (copy / "t.vrel.lock").read_bytes()) == (42, 2, 0, 0)


def test_closing_a_database_in_memory_drops_its_tables(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    for directory in ["quorvane_memory:a", "quorvane_memory:a/inner", "quorvane_memory:ab"]:
        p.Database(directory).create("t", COLUMNS, [{"n": 1}])
    p.Database("quorvane_memory:a").close()
    assert p.Database("quorvane_memory:a").tables() == p.Database("quorvane_memory:a/inner").tables() == []
    assert numbers(p.Database("quorvane_memory:ab").table("t")) == [1] and os.listdir(tmp_path) == []
