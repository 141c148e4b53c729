"""Statements in the background. Each test runs on a thread of its own, since a scheduler belongs to its thread."""

import functools
import os
import subprocess
import sys
import threading
from concurrent.futures import ThreadPoolExecutor

import pytest
from connections import Connection
from processes import in_other_process
from serving import wait_until

from _core import (
    execute_scheduled,
    execute_scheduled_batch,
    get_scheduler_status,
    init_query_scheduler,
    submit_scheduled,
)

pytestmark = pytest.mark.sanitize

ENDLESS = "SELECT COUNT(*) FROM big a, big b, big c WHERE a.x + b.x < c.x"
DONE, CANCELLED = (True, ""), (False, "query cancelled")
REFUSED, CLOSED = (False, "Scheduler not initialized or queue full"), (False, "Scheduler channel closed")


def on_own_thread(test):
    @functools.wraps(test)
    def run(**fixtures):
        with ThreadPoolExecutor(1) as thread:
            thread.submit(test, **fixtures).result()

    return run


@pytest.fixture
def db(tmp_path):
    db = Connection(tmp_path / "shop")
    db.sql("CREATE TABLE t (n INT)")
    db.db.create_table("big", {"x": "int64"})
    db.db.store_columnar({"x": list(range(5000))})
    return db


@pytest.fixture
def t(db, tmp_path):
    return str(tmp_path / "shop" / "t.vrel")


def occupy_worker(t):
    handle = submit_scheduled(ENDLESS, t)
    wait_until(lambda: get_scheduler_status() == (True, 1))
    return handle


@on_own_thread
def test_without_a_scheduler_jobs_are_refused(t):
    on_own_thread(init_query_scheduler)()
    with pytest.raises(ValueError, match="num_threads"):
        init_query_scheduler(0)
    assert get_scheduler_status() == (False, -1)
    assert execute_scheduled("SELECT 1", t) == REFUSED
    for submit, sql in [(submit_scheduled, "SELECT 1"), (execute_scheduled_batch, ["SELECT 1"])]:
        with pytest.raises(RuntimeError, match=REFUSED[1]):
            submit(sql, t)


@on_own_thread
def test_outcomes_come_in_the_order_of_their_jobs(db, t):
    init_query_scheduler()
    assert execute_scheduled_batch([], t) == []
    first, failed, last = execute_scheduled_batch(["INSERT INTO default VALUES (1)", "SELEC 1", "SELECT * FROM t"], t)
    assert first == last == DONE and not failed[0] and failed[1].startswith("Query parse error: ")
    assert db.sql("SELECT n FROM t").to_pydict() == {"n": [1]}
    assert get_scheduler_status() == (True, 0)


@on_own_thread
def test_a_job_finds_its_tables_by_its_paths(db, t, tmp_path):
    init_query_scheduler(1)
    assert execute_scheduled("INSERT INTO shop.t VALUES (1)", t) == DONE
    assert execute_scheduled("CREATE TABLE inside.u (n INT)", t, root_dir=str(tmp_path / "shop")) == DONE
    assert db.sql("SELECT * FROM inside.u").num_rows == 0

    temporary = {"temp_dir": str(tmp_path / "temporary")}
    assert execute_scheduled("CREATE TEMP TABLE t (hides INT)", t, **temporary) == DONE
    assert execute_scheduled("INSERT INTO t (hides) VALUES (2)", t, **temporary) == DONE
    assert Connection(tmp_path / "temporary").sql("SELECT hides FROM t").to_pydict() == {"hides": [2]}
    assert db.sql("SELECT n FROM t").to_pydict() == {"n": [1]}


@on_own_thread
def test_nothing_else_outlives_a_job(db, t):
    init_query_scheduler(1)
    success, message = execute_scheduled("BEGIN; INSERT INTO t VALUES (1)", t)
    assert not success and "left a transaction open" in message
    assert execute_scheduled("SET VARIABLE v = 1; CREATE TEMP TABLE t (hides INT); BEGIN", t) == DONE
    assert execute_scheduled("INSERT INTO t (n) SELECT x FROM big WHERE x = $v OR x = 2", t) == DONE
    assert db.sql("SELECT n FROM t").to_pydict() == {"n": [2]}


@pytest.mark.threads
@on_own_thread
def test_only_waiting_jobs_count_against_the_bound_and_any_job_can_be_cancelled(db, t):
    init_query_scheduler(num_threads=1, max_queue=2)
    running = occupy_worker(t)
    waiting = submit_scheduled("INSERT INTO t VALUES (1)", t)
    with pytest.raises(RuntimeError, match=REFUSED[1]):
        execute_scheduled_batch(["INSERT INTO t VALUES (2)", "INSERT INTO t VALUES (3)"], t)
    assert execute_scheduled("SELECT 1", t) == REFUSED

    waiting.cancel()
    threading.Timer(0.05, running.cancel).start()
    assert running.wait() == waiting.wait() == CANCELLED
    with pytest.raises(RuntimeError, match="already waited"):
        running.wait()
    assert running.cancel() is None
    assert execute_scheduled("SELECT 1", t) == DONE
    assert db.sql("SELECT n FROM t").to_pydict() == {"n": [2]}


@pytest.mark.threads
@on_own_thread
def test_a_new_scheduler_waits_for_running_jobs_and_drops_the_others(t):
    init_query_scheduler(1)
    running, waiting = occupy_worker(t), submit_scheduled("SELECT 1", t)
    dropped = []
    threading.Thread(target=lambda: (dropped.append(waiting.wait()), running.cancel())).start()
    init_query_scheduler(1)
    assert dropped == [CLOSED] and running.wait() == CANCELLED
    assert execute_scheduled("SELECT 1", t) == DONE


@on_own_thread
@pytest.mark.skipif("san.so" in os.environ.get("LD_PRELOAD", ""), reason="a fork may copy a lock of the sanitizer")
def test_a_forked_child_has_no_scheduler(t):
    def child():
        inherited = get_scheduler_status(), waiting.wait()
        init_query_scheduler(1)
        return *inherited, execute_scheduled("SELECT * FROM big", t)

    init_query_scheduler(1)
    running, waiting = occupy_worker(t), submit_scheduled("SELECT 1", t)
    try:
        assert in_other_process(child) == ((False, -1), CLOSED, DONE)
    finally:
        running.cancel()
    assert waiting.wait() == DONE


@pytest.mark.threads
def test_many_threads_lose_no_job(db, t):
    def work(number):
        stored = []
        for first in range(number * 1000, number * 1000 + 100, 20):
            init_query_scheduler(2)
            handles = {n: submit_scheduled(f"INSERT INTO t VALUES ({n})", t) for n in range(first, first + 20)}
            handles[first + 9].cancel()
            stored += [n for n in range(first, first + 10) if handles.pop(n).wait() == DONE]
            init_query_scheduler(1)
            stored += [n for n, handle in handles.items() if handle.wait() == DONE]
        return stored

    with ThreadPoolExecutor(4) as threads:
        stored = [n for numbers in threads.map(work, range(4)) for n in numbers]
    assert len(stored) >= 4 * 5 * 9
    assert db.sql("SELECT n FROM t ORDER BY n")["n"].to_pylist() == stored


def test_the_end_of_the_process_lets_a_running_job_finish(db, t):
    slow = "INSERT INTO t SELECT COUNT(*) FROM big a, big b WHERE a.x < b.x"
    program = (
        f"import _core, os; _core.init_query_scheduler(1); _core.submit_scheduled({slow!r}, {t!r})\n"
        f"while _core.get_scheduler_status()[1] == 0 and not os.path.exists({t!r} + '.delta'): pass"
    )
    subprocess.run([sys.executable, "-c", program], check=True)
    assert db.sql("SELECT n FROM t")["n"].to_pylist() == [5000 * 4999 // 2]
