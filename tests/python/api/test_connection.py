"""The methods of `VrelStorage`, where the model in test_connection_model.py doesn't reach."""

import decimal
import math
import multiprocessing
import os
import shutil
import struct
import subprocess
import sys
import tempfile
import threading
import zlib
from operator import eq, ge, gt, le, lt
from subprocess import PIPE

import numpy as np
import pyarrow as pa
import pytest

from _core import VrelStorage

EMPTY = {"columns": [], "rows": [], "rows_affected": 0}


@pytest.fixture
def path(tmp_path):
    return str(tmp_path / "db" / "main.vrel")


@pytest.fixture
def db(path):
    db = VrelStorage(path)
    db.create_table("t", {"city": "text", "n": "int64"})
    db.store_batch([{"city": "Oslo", "n": 2}, {"city": "Rome", "n": 3}])
    return db


def count(name, value):
    return {"columns": [name], "rows": [[value]], "rows_affected": 0}


def columns(db, sql):
    return db.execute(sql)["columns_dict"]


def in_another_process(path, expression):
    program = f"import _core; db = _core.VrelStorage({path!r}); db.use_table('t'); print(repr(({expression})))"
    return eval(subprocess.check_output([sys.executable, "-c", program]))


def floats(*numbers):
    return struct.pack(f"{len(numbers)}f", *numbers)


@pytest.mark.parametrize(
    "type, given, stored",
    [
        ("bool", np.True_, True),
        ("int64", np.int16(-1), -1),
        ("int64", 2**63 - 1, 2**63 - 1),
        ("int64", -2.0, -2),
        ("int64", np.array(2**53 + 1), 2**53 + 1),
        ("double", np.array(2.5), 2.5),
        ("double", 2**70, 2.0**70),
        ("double", decimal.Decimal("1.5"), 1.5),
        ("text", "\0__NULL__\0", "\0__NULL__\0"),
        ("text", 5, "5"),
        ("date", "1970-01-03", 2),
        ("date", 19787, 19787),
        ("timestamp", "1970-01-01 00:00:01", 1_000_000),
        ("bytes", [1, 255], b"\x01\xff"),
        ("bytes", [1, 256], floats(1, 256)),
        ("bytes", bytearray(b"ab"), b"ab"),
        ("blob", memoryview(b"ab"), b"ab"),
        ("f32_vector", (1, 2), floats(1, 2)),
        ("f32_vector", np.arange(4, dtype="f4").reshape(2, 2).T, floats(0, 2, 1, 3)),
        ("f16_vector", np.array([0.5, 2]), floats(0.5, 2)),
        (None, [1, 2], floats(1, 2)),
        (None, 2**70, 2.0**70),
        (None, b"x", b"x"),
        (None, np.False_, False),
    ],
)
def test_a_value_comes_back_the_same_on_every_route(path, type, given, stored):
    db = VrelStorage(path)
    db.create_table("t", {"x": type} if type else None)
    db.store({"x": given, "_id": 77})
    db.store_one({"x": given})
    db.store_columnar({"x": [given, None]})
    db.store_batch([{"x": None}, {"x": given}])
    assert db.replace(5, {"x": given})
    expected = [stored, stored, stored, None, stored, stored]
    for cells in [
        [db.retrieve(id)["x"] for id in range(1, 7)],
        [columns(db, f"SELECT x FROM t WHERE _id = {id}")["x"][0] for id in range(1, 7)],
        [row["x"] for row in db.retrieve_all()],
        columns(db, "SELECT x FROM t")["x"],
    ]:
        assert repr(cells) == repr(expected)


def test_new_columns_take_their_type_from_their_values(db):
    db.store_columnar({"a": [1, 2.5], "b": [None, None], "c": ["x", 1], "d": [None, True]})
    assert [db.get_column_dtype(name) for name in "abcde"] == ["Float64", "String", "String", "Bool", None]
    assert db.retrieve(3) == {"_id": 3, "city": None, "n": None, "a": 1.0, "b": None, "c": "x", "d": None}
    db.store_columnar({"e": [b"a", [1, 2]]})
    assert db.retrieve(6)["e"] == b"\1\2"


@pytest.mark.parametrize("store", ["store", "store_one_memtable"])
def test_a_row_meets_the_columns_as_they_are_now(db, path, store):
    store = getattr(db, store)
    for type, given in [("INT", 1), ("DOUBLE", 2.5), ("TEXT", "x")]:
        in_another_process(path, f"db.execute('DROP TABLE t; CREATE TABLE t (n {type})')")
        store({"n": given})
        assert db.retrieve_all() == [{"_id": 1, "n": given}]


def test_a_folder_that_was_made_anew_is_noticed(db, path):
    def make_anew(type):
        shutil.rmtree(os.path.dirname(path))
        program = f"import _core; _core.VrelStorage({path!r}).execute('CREATE TABLE t (n {type})')"
        subprocess.run([sys.executable, "-c", program], check=True)

    make_anew("INT")
    db.store({"n": 1})
    epoch = db._stable_table_epoch()
    make_anew("DOUBLE")
    in_another_process(path, "db.store({'n': 1.5})")
    assert db._stable_table_epoch() != epoch
    db.store({"n": 2.5})
    assert columns(db, "SELECT n FROM t") == {"n": [1.5, 2.5]}
    make_anew("DOUBLE")
    assert db.store_one_memtable({"n": 3.5}) == [1] and columns(db, "SELECT n FROM t") == {"n": [3.5]}


def test_a_reader_that_cannot_write_the_lock_file_sees_changes_and_epochs(db, path):
    folder = os.path.dirname(path)
    program = """if True:
        import _core, os, sys
        os.chdir(sys.argv[1])
        if os.getuid() == 0:
            os.setuid(65534)
        db = _core.VrelStorage("main.vrel")
        db.use_table("t")
        for _ in sys.stdin:
            print(db._stable_table_epoch(), db.row_count(), flush=True)
    """
    with tempfile.TemporaryDirectory() as public:
        os.chmod(public, 0o755)
        shutil.copytree(folder, public, dirs_exist_ok=True)
        db = VrelStorage(os.path.join(public, "main.vrel"))
        db.use_table("t")
        db.store({"n": 4})
        os.chmod(os.path.join(public, "t.vrel.lock"), 0o444)
        with subprocess.Popen([sys.executable, "-c", program, public], stdin=PIPE, stdout=PIPE, bufsize=0) as reader:

            def ask():
                reader.stdin.write(b"\n")
                return reader.stdout.readline().split()

            before, again = ask(), ask()
            db.store({"n": 5})
            after = ask()
    assert before == again and before[0] != after[0] and (before[1], after[1]) == (b"3", b"4")


@pytest.mark.parametrize("type", ["date", "timestamp"])
def test_times_are_compared_with_floats(db, type):
    db.create_table("times", {"at": type})
    db.store_columnar({"at": [-2, 2, 3, None]})
    for number in [2.0, 2.5, -1.5, 1e30, -math.inf, math.nan]:
        for op, holds in {"<": lt, "<=": le, "=": eq, ">=": ge, ">": gt}.items():
            found = db.retrieve_by_numeric_range_limit("at", op, number, 9, 0)["columns_dict"].get("at", [])
            assert found == [at for at in [-2, 2, 3] if holds(at, number)]
            count = db.execute_filtered_numeric_agg("SELECT COUNT(*) AS n FROM times", "times", "at", op, number)
            assert count["columns_dict"] == {"n": [len(found)]}


def test_booleans_are_compared_as_0_and_1_but_not_in_sql(db):
    db.create_table("flags", {"ok": "bool"})
    db.store_columnar({"ok": [True, False, None, True]})
    for number in [0, 1, 0.5, 2, -math.inf, math.nan]:
        for op, holds in {"<": lt, "<=": le, "=": eq, ">=": ge, ">": gt}.items():
            expected = [ok for ok in [True, False, True] if holds(ok, number)]
            assert db.retrieve_by_numeric_range_limit("ok", op, number, 9, 0)["columns_dict"].get("ok", []) == expected
            counted = db.execute_filtered_numeric_agg("SELECT COUNT(*) AS n FROM flags", "flags", "ok", op, number)
            assert counted["columns_dict"] == {"n": [len(expected)]}
    for text in ["SELECT * FROM flags WHERE ok = 1 LIMIT 9", "DELETE FROM flags WHERE ok = 1"]:
        with pytest.raises(RuntimeError, match="Invalid comparison operation"):
            db.execute(text)


def test_a_page_by_text_needs_a_text_column(db):
    with pytest.raises(OSError, match="column 'n' is not a string column"):
        db.retrieve_projected_by_string_eq_limit("n", "2", ["city"], 9, 0)
    assert db.retrieve_projected_by_string_eq_limit("n", "2", ["city"], 0, 0)["columns_dict"] == {"city": []}
    assert db.retrieve_projected_by_string_eq_limit("town", "Oslo", ["n"], 9, 0) is None
    assert db.retrieve_projected_by_string_eq_limit("city", "Oslo", ["m"], 9, 0) is None


def test_few_distinct_values_share_their_objects(db):
    db.store_columnar({"city": ["left", "right"] * 500, "n": [1000, 2000] * 500})
    assert [len(set(map(id, cells))) for cells in columns(db, "SELECT city, n FROM t").values()] == [4, 4]
    db.delete_all()
    cities = ["sampled" if n % 100 == 0 else f"rare {n}" for n in range(25_600)]
    db.store_columnar({"city": cities})
    assert columns(db, "SELECT city FROM t") == {"city": cities}


def test_stores_meet_defaults_and_constraints(path):
    db = VrelStorage(path)
    db.execute("CREATE TABLE t (k INT PRIMARY KEY, v TEXT DEFAULT 'none', n INT CHECK (n > 0))")
    db.store_batch([{"k": 1, "v": None}, {"k": 2}])
    db.store({"k": 3})
    for refused in [lambda: db.store({"k": 1}), lambda: db.store_columnar({"n": [0]}), lambda: db.replace(2, {"k": 1})]:
        with pytest.raises(OSError, match="constraint"):
            refused()
    assert db.store_one_memtable({"k": 9, "v": "", "n": 1}) is db.store_one_delta({"k": 9, "v": "", "n": 1}) is None
    assert db.update_numeric_by_id_inplace(1, "n", 5) is None
    assert columns(db, "SELECT k, v FROM t") == {"k": [1, 2, 3], "v": [None, "none", "none"]}


@pytest.mark.parametrize(
    "call, answer",
    [
        ("store_batch([])", []),
        ("store_one({'_id': 1})", []),
        ("store_columnar({'_id': [1], 'n': []})", []),
        ("store_one_memtable({'city': 'Bern'})", None),
        ("store_one_memtable({'city': 'Bern', 'm': 1})", None),
        ("store_one_memtable({'city': 'Bern', 'n': {}})", None),
        ("store_one_delta({'city': 'Bern', 'n': None})", None),
        ("store_one_delta_durable({'city': 'Bern', 'n': 'x'})", None),
        ("store_rows_delta([{'city': 'Bern', 'n': 1}, {'city': 'Bern'}])", None),
        ("replace(1, {'city': 'Oslo', 'n': 2})", True),
        ("replace(9, {'n': 2})", False),
        ("delete(-1)", False),
        ("delete_batch([])", True),
        ("update_numeric_by_id_inplace(1, 'n', 2.9)", 1),
        ("update_numeric_by_id_inplace(9, 'n', 1)", 0),
        ("update_numeric_by_id_inplace(1, 'n', float('nan'))", None),
        ("update_numeric_by_id_inplace(1, 'n', -2**63 - 1)", None),
        ("update_numeric_by_id_inplace(1, 'city', 1)", None),
        ("update_numeric_by_id_batch([1, -1], 'n', [7, 7])", None),
        ("retrieve_projected(1, ['n', 'm'])", None),
        ("retrieve_many([])", {"columns_dict": {}, "rows_affected": 0}),
        ("retrieve_by_numeric_range_limit('n', '!=', 1, 9, 0)", None),
        ("retrieve_by_numeric_range_limit('city', '=', 1, 9, 0)", None),
        ("retrieve_first_by_string_eq_limit1('n', '2')", None),
        ("execute_filtered_numeric_agg('SELECT MAX(n) - MIN(n) FROM t', 't', 'n', '>', 0)", None),
        ("execute_filtered_numeric_agg('SELECT SUM(n) FROM t GROUP BY city', 't', 'n', '>', 0)", None),
        ("execute_filtered_numeric_agg('SELECT SUM(m) FROM t', 't', 'n', '>', 0)", None),
        ("execute_filtered_numeric_agg('SELECT SUM(city) FROM t', 't', 'n', '>', 0)", None),
        ("execute_pk('SELECT * FROM t WHERE _id = 1')", {"row": {"_id": 1, "city": "Oslo", "n": 2}}),
        ("execute_pk('SELECT n FROM t WHERE _id IN (2, 1, 2)')", {"columns_dict": {"n": [2, 3]}}),
        ("execute_pk('SELECT n FROM t WHERE _id IN (1, 9)')", None),
        ("execute_pk('SELECT * FROM t WHERE n = 2')", None),
        ("execute_pk('DELETE FROM t')", None),
        ("query('n > 0 ORDER BY n DESC LIMIT 5', 1)", [{"_id": 2, "city": "Rome", "n": 3}]),
        ("_query_arrow_ffi('n > 9')", (0, 0)),
        ("_execute_like_ffi('SELECT * FROM t')", (0, 0)),
        ("_execute_like_ffi(\"SELECT * FROM missing WHERE city LIKE '%o%'\")", (0, 0)),
        ("_free_arrow_ffi(0, 0)", None),
        ("_query_route_family(' begin')", "transaction"),
        ("_query_route_family('SET x = 1')", "session"),
        ("_query_route_family('SELECT 1; SELECT 2')", "multi"),
        ("_query_route_family(\"INSERT INTO t VALUES (';');;\")", "write"),
        ("_query_route_family('WITH a AS (SELECT 1) SELECT * FROM a')", "read"),
        ("execute('COMMIT')", EMPTY),
        ("execute('SAVEPOINT a')", EMPTY),
        ("set_compression('lz4')", False),
        ("drop_temp_table('t')", None),
    ],
)
def test_calls_that_write_nothing(db, call, answer):
    epoch = db._table_epoch()
    assert eval("db." + call) == answer
    assert db._table_epoch() == epoch


def test_every_sql_route_joins_the_transaction_and_no_other_method_does(db):
    assert db.execute("BEGIN")["columns"] == ["txn_id"]
    assert db._stable_table_epoch() is None
    assert db.execute("INSERT INTO t VALUES ('a;b', 1)") == count("rows_buffered", 1)
    assert db._execute_pylist("UPDATE t SET n = 9 WHERE _id = 1") == {"result": [1]}
    db.execute_batch(["INSERT INTO t VALUES ('c', 1)"])
    assert [row["city"] for row in db.query("n > 0")] == ["Oslo", "Rome", "a;b", "c"]
    assert db.execute_pk("SELECT n FROM t WHERE _id = 1") == {"row": {"n": 9}}
    assert columns(db, "SELECT n FROM t WHERE _id = 1") == {"n": [9]}
    assert (db.row_count(), db.retrieve(1)["n"]) == (2, 2)
    db.store({"city": "Bern"})
    assert db.delete_where("city = 'Rome'") == 1
    assert db.execute("ROLLBACK") == EMPTY
    assert columns(db, "SELECT city FROM t") == {"city": ["Oslo", "Bern"]}

    db.execute("BEGIN")
    db.execute("DELETE FROM t")
    db.close()
    db.execute("BEGIN")
    db.execute("DELETE FROM t WHERE n = 2")
    assert db.execute("commit;") == count("rows_applied", 1)
    assert db.execute("DELETE FROM t") == count("rows_affected", 1)


def test_arrow_answers_outlive_their_table(db):
    expected = pa.RecordBatch.from_pylist(db.retrieve_all()).to_pydict()
    stream = db._execute_arrow_ipc("SELECT * FROM t")
    pairs = [
        db._execute_arrow_ffi("SELECT * FROM t"),
        db._query_arrow_ffi(""),
        db._execute_like_ffi("SELECT * FROM t WHERE city LIKE '%o%'"),
    ]
    db._free_arrow_ffi(*db._execute_arrow_ffi("SELECT * FROM t WHERE n > 9"))
    db.drop_table("t")
    db.close()
    assert pa.ipc.open_stream(stream).read_all().to_pydict() == expected
    for schema, array in pairs:
        batch = pa.RecordBatch._import_from_c(array, schema)
        db._free_arrow_ffi(schema, array)
        assert batch.to_pydict() == expected
        with pytest.raises(ValueError):
            db._free_arrow_ffi(schema, array)


@pytest.mark.threads
def test_a_batch_runs_every_text_and_raises_the_first_failure(db):
    with pytest.raises(RuntimeError, match="'one' does not exist"):
        db.execute_batch(["SELECT 1", "SELECT * FROM one", "SELECT * FROM two", "INSERT INTO t VALUES ('x', 4)"])
    db.execute("SET VARIABLE least = 3")
    streams = db.execute_batch([f"SELECT COUNT(*) + {i} AS c FROM t WHERE n >= $least" for i in range(500)])
    assert [pa.ipc.open_stream(stream).read_all()["c"][0].as_py() for stream in streams] == list(range(2, 502))


def test_which_table_and_database_are_current(db, path):
    db._execute_pylist("CREATE TABLE a (x INT)")
    assert db.current_table() == "t"
    db.execute("CREATE TEMP TABLE b (x INT)")
    assert (db.current_table(), db.store({"x": 1}), db.list_tables()) == ("b", 1, ["a", "t"])
    db.drop_temp_table("b")
    assert db.current_table() == ""
    db._execute_arrow_ipc("CREATE TABLE c (x INT)")
    VrelStorage(path).execute("DROP TABLE c")
    with pytest.raises(ValueError, match="Table not found: c"):
        db.store({"x": 1})

    db.execute("CREATE INDEX by_n ON t (n)")
    db.use_database_("sales")
    assert (db.current_database_(), db.current_table(), db.list_tables()) == ("sales", "", [])
    db.create_table("t")
    assert db.resolve_table_path_for_count('"t"') == os.path.join(os.path.dirname(path), "sales", "t.vrel")
    assert columns(db, "SELECT COUNT(*) AS c FROM default.t") == {"c": [2]}
    db.use_database_("DEFAULT")
    assert (db.list_databases_(), db.fast_row_count_for("t")) == (["default", "sales"], 2)
    assert db.fast_row_count_for("sales.t") == 0


def test_the_durability_is_reported_in_lower_case(path):
    levels = [VrelStorage(path, durability=given).get_durability() for given in ["fast", "SAFE", "Max"]]
    assert levels == ["fast", "safe", "max"]


def test_a_database_in_memory_leaves_no_file_and_ends_with_close(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    db, same, other = (VrelStorage("quorvane_memory:" + name) for name in ["one", "one", "two"])
    db.create_table("t")
    db.use_database_("sales")
    db.create_table("u")
    db.store_columnar({"n": list(range(1000))})
    assert 8_000 <= db.estimate_memory_bytes() <= 32_000
    assert (same.list_tables(), other.list_tables(), db.list_databases_()) == (["t"], [], ["default", "sales"])
    db.close()
    assert (same.list_tables(), db.list_tables(), os.listdir()) == ([], [], [])


def test_drop_if_exists_leaves_nothing_to_inherit(db, path):
    db.execute("CREATE UNIQUE INDEX by_n ON t (n); CREATE VIEW v AS SELECT n FROM t")
    db.delete(1)
    db = VrelStorage(path, drop_if_exists=True)
    db.execute("CREATE TABLE t (n INT)")
    db.execute("CREATE VIEW v AS SELECT n FROM t")
    assert (db.store_batch([{"n": 1}, {"n": 1}]), db.has_secondary_indexes()) == ([1, 2], False)
    assert in_another_process(path, "db.row_count()") == 2


def test_a_finished_statement_leaves_nothing_pending(db):
    db.execute("CREATE TABLE u (x INT)")
    db.use_table("t")
    both_tables = "BEGIN; INSERT INTO u VALUES (1); DELETE FROM t WHERE _id = 2; COMMIT"
    for text in "UPDATE t SET n = 7", "DELETE FROM t WHERE _id = 1", both_tables:
        db.execute(text)
        assert (db._stable_table_epoch(), db.has_pending_overlay_writes()) == (db._table_epoch(), False), text


def test_memtable_rows_show_here_at_once_and_elsewhere_once_saved(db, path):
    epoch = db._table_epoch()
    assert db._stable_table_epoch() is not None
    assert db.store_one_memtable({"city": None, "n": 4}) == [3]
    db.execute("CREATE TABLE u (x INT); TRUNCATE TABLE u; DROP TABLE u")
    assert db.has_pending_memtable_rows() and db._stable_table_epoch() is None and db._table_epoch() != epoch
    assert (db.row_count(), in_another_process(path, "db.row_count()")) == (3, 2)
    db.flush()
    assert in_another_process(path, "db.retrieve(3)") == {"_id": 3, "city": None, "n": 4}

    db.delete(3)
    assert db.has_pending_overlay_writes() and not db.has_pending_memtable_rows() and db._stable_table_epoch() is None
    db.set_auto_flush(rows=2)
    for n in range(3):
        db.store_one_memtable({"city": "", "n": n})
    assert (db.get_auto_flush(), in_another_process(path, "db.row_count()")) == ((2, 0), 4)
    db.close()
    assert in_another_process(path, "db.row_count()") == 5


def test_close_reports_what_it_cannot_save_and_keeps_it(db, path):
    db.store_one_memtable({"city": None, "n": 4})
    log = os.path.join(os.path.dirname(path), "t.vrel.wal")
    os.mkdir(log)
    with pytest.raises(OSError, match="^Failed to flush buffered row: "):
        db.store({"city": "Bern", "n": 5})
    with pytest.raises(OSError):
        db.close()
    os.rmdir(log)
    db.close()
    assert in_another_process(path, "db.row_count()") == 3


def test_compression_is_chosen_while_a_table_is_empty(path):
    db = VrelStorage(path)
    db.create_table("t", {"s": "text"})
    assert (db.get_compression(), db.set_compression("ZStandard")) == ("none", True)
    db.store_columnar({"s": [f"a text that repeats itself {i}" for i in range(100_000)]})
    assert db.estimate_memory_bytes() < 1_000_000
    seen = in_another_process(path, "db.get_compression(), db.retrieve(8)['s']")
    assert seen == ("zstd", "a text that repeats itself 7")


def test_blobs_of_every_size(path):
    db = VrelStorage(path)
    db.create_table("t", {"b": "blob", "n": "int"})
    blobs = [b"VBLB small", os.urandom(100_000), os.urandom(5_000_000), None]
    for blob in blobs:
        db.store({"b": blob})
    assert db.read_blobs("b", [3, -1, 1, 2, 4, 9]) == [blobs[2], None, blobs[0], blobs[1], None, None]
    assert db.read_blob_ranges("b", [1, 2, 3], [5, 99_999, 10**9], 3) == [b"sma", blobs[1][-1:], b""]
    modes = [info and info["mode"] for info in db.read_blob_infos("b", [1, 2, 3, 4])]
    assert modes == ["inline", "packed", "dedicated", None]
    assert db.read_blob_info("b", 1) == dict(mode="inline", length=10, checksum=zlib.crc32(blobs[0]), locator_length=10)
    assert db.read_blob_descriptor("b", 1) == b"VBLB\1\0" + struct.pack("<QII", 10, zlib.crc32(blobs[0]), 10) + blobs[0]
    db.replace(2, {"b": b"new"})
    assert (db.read_blob("b", 2), db.read_blob_range("b", 2, 1), db.read_blob("n", 2)) == (b"new", b"ew", None)


def store_by_every_route(path, worker):
    db = VrelStorage(path)
    db.use_table("t")
    routes = [db.store_one, db.store_one_memtable, db.store_one_delta, lambda row: db.store_batch([row])]
    stored = {}

    def store(name):
        for n in range(300):
            [id] = routes[n % len(routes)]({"city": name, "n": n})
            stored[id] = {"_id": id, "city": name, "n": n}

    threads = [threading.Thread(target=store, args=[f"{worker}.{thread}"]) for thread in range(3)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    db.close()
    return list(stored.values())


def test_processes_and_threads_share_a_table(db, path):
    db.delete_all()
    with multiprocessing.get_context("spawn").Pool(2) as pool:
        stored = sum(pool.starmap(store_by_every_route, [(path, "a"), (path, "b")]), [])
    assert len(stored) == 1800
    assert sorted(db.retrieve_all(), key=lambda row: row["_id"]) == sorted(stored, key=lambda row: row["_id"])


def test_other_threads_run_while_one_waits_for_a_table(db, path):
    hold = "import fcntl, sys; f = open(sys.argv[1], 'r+'); fcntl.flock(f, fcntl.LOCK_EX); print(flush=True); input()"
    lock_file = os.path.join(os.path.dirname(path), "t.vrel.lock")
    with subprocess.Popen([sys.executable, "-c", hold, lock_file], stdin=PIPE, stdout=PIPE) as holder:
        holder.stdout.readline()
        writer = threading.Thread(target=db.store, args=[{"n": 4}])
        writer.start()
        writer.join(0.2)
        assert writer.is_alive() and db.row_count() == 2
        holder.communicate(b"\n")
    writer.join()
    assert db.row_count() == 3


def test_a_forked_child_leaves_the_temporary_tables_of_its_parent(path):
    program = f"""if True:
        import _core, os
        db = _core.VrelStorage({path!r})
        db.execute("CREATE TEMP TABLE b (x INT); INSERT INTO b VALUES (1)")
        if os.fork() == 0:
            db.close()
        else:
            assert os.wait()[1] == 0 and db.fast_row_count_for("b") == 1
            db.close()
    """
    subprocess.run([sys.executable, "-c", program], check=True)
    assert os.listdir(os.path.join(os.path.dirname(path), ".vrel_tmp")) == []


BUSY_THREADS = """if True:
    import _core, os, signal, sys, threading
    sys.setswitchinterval(1e-4)
    db = _core.VrelStorage("quorvane_memory:")
    db.create_table("t")
    db.store_columnar({"n": list(range(1000))})

    def keep_busy(call):
        begun = threading.Event()
        def repeat():
            while True:
                begun.set()
                call()
        threading.Thread(target=repeat, daemon=True).start()
        begun.wait()
"""


def test_a_child_forked_among_busy_threads_has_the_tables_in_memory():
    program = f"""{BUSY_THREADS}
    keep_busy(lambda: db.store({{"n": 1}}))
    keep_busy(lambda: (db.store_one_memtable({{"n": 1}}), db.row_count()))
    for _ in range(100):
        if os.fork() == 0:
            signal.alarm(30)
            os._exit(db.store({{"n": 1}}) <= 1000)
        assert os.wait()[1] == 0
    """
    subprocess.run([sys.executable, "-c", program], check=True)


@pytest.mark.parametrize("statements", [1, 20_000])
def test_the_process_ends_in_order_while_daemon_threads_work(statements):
    linger_after_destructors = "import ctypes; c = ctypes.CDLL(None); c.__cxa_atexit(c.usleep, 200_000, None)"
    program = f"""{linger_after_destructors}\n{BUSY_THREADS}
    text = "SELECT UPPER(CAST(n AS TEXT)) FROM t;"
    db.execute(text)
    keep_busy(lambda: db.execute(text * {statements}))
    print("done", end="")
    sys.exit(7)
    """
    ended = subprocess.run([sys.executable, "-c", program], capture_output=True, text=True)
    assert (ended.returncode, ended.stdout, ended.stderr) == (7, "done", "")


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "mischief", ["raise KeyError()", "empty(argument)", "db.close()", "db.execute('DROP TABLE IF EXISTS t')"]
)
@pytest.mark.parametrize(
    "call",
    [
        "store_batch, [{'n': Hostile(), 'city': 'a' * n} for n in range(50, 60)]",
        "store_rows_delta, [{'n': Hostile(), 'city': 'a' * n} for n in range(50, 60)]",
        "store_columnar, {'n': [Hostile() for _ in range(9)], 'city': ['a' * n for n in range(50, 59)]}",
        "store, {'v': [Hostile(), Hostile(), float('1e3')]}",
        "store_one_memtable, {'n': Hostile(), 'city': str(10**50)}",
        "retrieve_many, [Hostile(), Hostile(), int('1000')]",
    ],
)
def test_hostile_objects(db, call, mischief):
    def empty(container):
        for item in list(container.values() if isinstance(container, dict) else container):
            if isinstance(item, (dict, list)):
                empty(item)
        container.clear()

    class Hostile:
        def __index__(self):
            exec(mischief, {"db": db, "empty": empty, "argument": argument})
            return 1

    method, argument = eval("db." + call, {"db": db, "Hostile": Hostile})
    try:
        method(argument)
    except KeyError:
        assert mischief.startswith("raise") and db.row_count() == 2
    except ValueError as error:
        assert any(text in str(error) for text in ["Table not found", "No table selected", "changed its length"])
    else:
        assert not mischief.startswith("raise")


def test_columns_of_one_name_all_reach_a_dict(db):
    result = db.execute("SELECT 1 AS a, 2 AS a, 3 AS a_1, 4 AS a")["columns_dict"]
    assert list(result.items()) == [("a", [1]), ("a_2", [2]), ("a_1", [3]), ("a_3", [4])]


@pytest.mark.parametrize(
    "type, given, stored",
    [
        ("int", 1_700_000_000_000, 1_700_000_000_000),
        ("int64", 3.0, 3),
        ("int64", decimal.Decimal(2**53 + 1), 2**53 + 1),
        ("text", decimal.Decimal("1234567890123456.78"), "1234567890123456.78"),
        ("text", math.nan, None),
        ("binary", np.array([1, 0, 2, 0], np.uint8)[::2], b"\1\2"),
        (None, [1, 2, 3], b"\1\2\3"),
    ],
)
def test_a_value_keeps_its_meaning(path, type, given, stored):
    db = VrelStorage(path)
    db.create_table("kept", {"c": type} if type else None)
    assert db.retrieve(*db.store_one({"c": given}))["c"] == stored


def test_a_wide_overwrite_adds_the_missing_columns(db):
    db.execute("CREATE TABLE wide (c0 INT)")
    db.execute("INSERT OVERWRITE wide SELECT " + ", ".join(f"{i} AS c{i}" for i in range(64)))
    assert db.execute("SELECT c0, c63 FROM wide")["columns_dict"] == {"c0": [0], "c63": [63]}


@pytest.mark.threads
def test_a_text_of_a_batch_may_be_a_whole_transaction(db):
    db.execute("CREATE TEMP TABLE log (n INT)")
    db.execute_batch([f"BEGIN; INSERT INTO log VALUES ({n}); {'ROLLBACK' if n % 2 else 'COMMIT'}" for n in range(20)])
    assert columns(db, "SELECT n FROM log ORDER BY n") == {"n": list(range(0, 20, 2))}


def test_dropping_everything_keeps_the_views(db, path):
    db.execute("CREATE VIEW v AS SELECT t.* FROM t")
    db = VrelStorage(path, drop_if_exists=True)
    db.execute("CREATE TABLE t (a INT); INSERT INTO t VALUES (1)")
    assert columns(db, "SELECT a FROM v") == {"a": [1]}
    with open(os.path.join(os.path.dirname(path), ".vrel_views.json")) as views:
        assert '"columns":["All"]' in views.read()
