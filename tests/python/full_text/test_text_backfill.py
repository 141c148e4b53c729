"""A backfill on its own thread, and searches beside writers."""

import subprocess
import sys
import threading

import pytest
import vrel_probe
from connections import Connection
from processes import in_other_process
from serving import wait_until

from _core import VrelStorage

ROWS = 100_001
COUNT = "SELECT COUNT(*) AS n FROM t WHERE MATCH('common')"


@pytest.fixture
def large(tmp_path):
    connection = Connection(tmp_path)
    connection.db.create_table("t", {"s": "text"})
    connection.db.store_columnar({"s": [f"common word{id}" for id in range(1, ROWS + 1)]})
    yield connection
    connection.db.close()


def count(session):
    return session.sql(COUNT)[0][0].as_py()


@pytest.mark.threads
def test_searches_wait_for_the_backfill_and_see_what_was_written_meanwhile(large):
    status = large.sql("CREATE FTS INDEX ON t")[0][0].as_py()
    assert status == f"FTS index created on 't' (fields: all string cols, {ROWS} rows indexed)"
    large.sql("DELETE FROM t WHERE _id <= 10; INSERT INTO t VALUES ('common')")
    assert large.sql("UPDATE t SET s = 'rare' WHERE MATCH('word77')") == 1
    assert count(large) == ROWS - 10


@pytest.mark.threads
@pytest.mark.parametrize("statement", ["DROP FTS INDEX ON t", "DROP TABLE t"])
def test_dropping_cancels_the_backfill(tmp_path, large, statement):
    large.sql(f"CREATE FTS INDEX ON t; {statement}")
    large.db.close()
    assert {path.name for path in tmp_path.glob("fts_indexes/*")} <= {"t.afts.lock"}


@pytest.mark.threads
def test_close_waits_for_backfill_and_flush(tmp_path, large):
    large.sql("CREATE FTS INDEX ON t")
    large.db.close()
    vrel_probe.check_index_file((tmp_path / "fts_indexes/t.afts").read_bytes())


def test_a_forked_child_builds_its_own_index_of_the_same_columns(large):
    large.sql("ALTER TABLE t ADD COLUMN other TEXT; INSERT INTO t VALUES ('', 'word5')")
    large.db._init_fts(["s"])
    assert [id for id, _ in in_other_process(lambda: large.db.search_text("word5"))] == [5]


def test_the_process_may_end_during_a_backfill(tmp_path, large):
    program = f"import _core; _core.VrelStorage('{tmp_path}/main.vrel').execute('CREATE FTS INDEX ON t')"
    subprocess.run([sys.executable, "-c", program], check=True)
    assert count(large) == ROWS


def test_the_error_of_a_backfill_goes_to_the_next_search_once(tmp_path, large):
    session = vrel_probe.Session(tmp_path)
    vrel_probe.arm_fault(8, site="cancel_check")
    session.sql("CREATE FTS INDEX ON t")
    index = vrel_probe.TextIndex(tmp_path, "t")
    wait_until(index.is_idle)
    assert vrel_probe.disarm_fault()
    session.sql("INSERT INTO t VALUES ('common')")
    with pytest.raises(RuntimeError, match="query cancelled"):
        count(session)
    assert count(session) == ROWS + 1
    assert index.search_count() == 2
    index.flush()


def test_a_backfill_whose_folder_has_gone_leaves_no_error_for_the_next_table(tmp_path, tmp_path_factory, large):
    vrel_probe.Session(tmp_path).sql("CREATE FTS INDEX ON t")
    index = vrel_probe.TextIndex(tmp_path, "t")
    tmp_path.rename(tmp_path_factory.mktemp("moved"))
    wait_until(index.is_idle)
    session = vrel_probe.Session(tmp_path)
    session.sql("CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('common'); CREATE FTS INDEX ON t")
    assert count(session) == 1
    index.flush()


@pytest.mark.threads
def test_threads_that_write_search_and_flush_find_their_own_rows(tmp_path):
    Connection(tmp_path).sql("CREATE TABLE t (s TEXT); CREATE FTS INDEX ON t WITH (lazy_load = true)")
    finished = []

    def work(number):
        db = VrelStorage(f"{tmp_path}/main.vrel")
        db.use_table("t")
        db._init_fts(lazy_load=True)
        for turn in range(1, 41):
            db.execute(f"INSERT INTO t VALUES ('row{number}')") if turn % 2 else db.store({"s": f"row{number}"})
            db._fts_index(1000 * number + turn, f"explicit{number}")
            assert len(db.search_text(f"row{number}")) == len(db.search_text(f"explicit{number}")) == turn
            if turn % 10 == number:
                db._fts_compact() if turn % 20 < 10 else db.close()
        db.close()
        finished.append(number)

    threads = [threading.Thread(target=work, args=[number]) for number in (1, 2, 3)]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert sorted(finished) == [1, 2, 3]
