"""Transactions beside other sessions, threads and processes. What one session alone can show is in tests/sql."""

import re
from concurrent.futures import ThreadPoolExecutor

import bank
import pytest
import vrel_probe as p
from processes import in_other_process


@pytest.fixture
def database(tmp_path):
    database = p.Database(tmp_path)
    database.session().sql("CREATE TABLE t (k INT PRIMARY KEY AUTOINCREMENT, v INT); INSERT INTO t (v) VALUES (0), (0)")
    return database


def rows(session, query="SELECT _id, k, v FROM t"):
    return [tuple(row.values()) for row in session.sql(query).to_pylist()]


def elsewhere(database, sql):
    assert in_other_process(lambda: database.session().sql(sql)) is not None


def test_a_transaction_sees_the_state_at_begin_and_shows_nothing_before_commit(database):
    ours, other = database.session(), database.session()
    ours.sql("BEGIN")
    other.sql("UPDATE t SET v = 1 WHERE k = 1")
    ours.sql("UPDATE t SET v = 2 WHERE k = 2")
    elsewhere(database, "INSERT INTO t (v) VALUES (3)")
    assert rows(ours) == [(1, 1, 0), (2, 2, 2)]
    assert rows(other) == in_other_process(lambda: rows(ours)) == [(1, 1, 1), (2, 2, 0), (3, 3, 3)]
    assert ours.sql("COMMIT") == 1
    assert rows(other) == [(1, 1, 1), (2, 2, 2), (3, 3, 3)]


@pytest.mark.parametrize("ours", ["UPDATE t SET k = 7 WHERE k = 2", "DELETE FROM t WHERE k = 2"])
@pytest.mark.parametrize("theirs", ["UPDATE t SET v = 5", "DELETE FROM t WHERE k = 2"])
@pytest.mark.parametrize("rival", ["transaction", "statement", "process"])
def test_the_second_writer_of_a_row_does_not_commit(database, ours, theirs, rival):
    session, other = database.session(), database.session()
    our_id, their_id = session.sql("BEGIN"), 0
    session.sql(f"{ours}; INSERT INTO t (v) VALUES (9)")
    if rival == "transaction":
        their_id = other.sql("BEGIN")
        other.sql(f"{theirs}; COMMIT")
    else:
        other.sql(theirs) if rival == "statement" else elsewhere(database, theirs)
    before = rows(other)
    with pytest.raises(RuntimeError) as failure:
        session.sql("COMMIT")
    assert str(failure.value) == (
        f"commit_outcome=not_committed txn_id={our_id}: Write-write conflict: row 2 in table 't' was also written by"
        f" txn {their_id}; retry requires a new transaction and resolving the cause"
    )
    assert rows(session) == before


def test_transactions_that_only_insert_never_conflict(database):
    first, second = database.session(), database.session()
    first.sql("BEGIN; INSERT INTO t (v) VALUES (1)")
    second.sql("BEGIN; INSERT INTO t (v) VALUES (2)")
    elsewhere(database, "BEGIN; INSERT INTO t (v) VALUES (3); COMMIT; INSERT INTO t (v) VALUES (4)")
    first.sql("INSERT INTO t (v) VALUES (5)")
    assert (second.sql("COMMIT"), first.sql("COMMIT")) == (1, 2)
    assert rows(first, "SELECT _id, k, v FROM t WHERE v > 0 ORDER BY v") == [(v + 2, v + 2, v) for v in range(1, 6)]


@pytest.mark.parametrize(
    "meanwhile, failure",
    [
        ("DROP TABLE t", "Table 't' does not exist"),
        ("DROP TABLE t; CREATE TABLE t (k INT, v INT)", "Table 't' was dropped and created anew"),
        ("ALTER TABLE t RENAME COLUMN v TO w", "The columns of table 't' were changed"),
        ("INSERT INTO t VALUES (9, 0)", "PRIMARY KEY constraint violated"),
        ("INSERT INTO t VALUES (8, 1); CREATE UNIQUE INDEX j ON t (v)", "Duplicate key"),
    ],
)
def test_commit_meets_the_table_as_it_has_become(database, meanwhile, failure):
    session = database.session()
    session.sql("DELETE FROM t; BEGIN; INSERT INTO t VALUES (9, 1)")
    database.session().sql(meanwhile)
    with pytest.raises(RuntimeError, match="not_committed.*" + re.escape(failure)):
        session.sql("COMMIT")


def test_a_table_that_was_truncated_or_widened_takes_the_inserted_rows(database):
    session = database.session()
    session.sql("BEGIN; INSERT INTO t VALUES (8, 1)")
    elsewhere(database, "TRUNCATE TABLE t; ALTER TABLE t ADD COLUMN w TEXT")
    session.sql("INSERT INTO t VALUES (9, 1); UPDATE t SET v = 2 WHERE k = 9")
    assert rows(session, "SELECT k FROM t") == [(1,), (2,), (8,), (9,)]
    session.sql("COMMIT")
    assert rows(session, "SELECT k, v, w FROM t") == [(8, 1, None), (9, 2, None)]


@pytest.mark.parametrize("rival", ["", "BEGIN; "])
def test_truncate_lets_no_number_be_stored_twice(database, rival):
    first, second = database.session(), database.session()
    first.sql("CREATE TABLE log (n INT AUTOINCREMENT); BEGIN; INSERT INTO log DEFAULT VALUES")
    second.sql("TRUNCATE TABLE log")
    first.sql("INSERT INTO log DEFAULT VALUES; COMMIT")
    assert rows(first, "SELECT n FROM log") == [(1,), (2,)]

    first.sql("TRUNCATE TABLE log; BEGIN; INSERT INTO log DEFAULT VALUES")
    second.sql(f"TRUNCATE TABLE log; {rival}INSERT INTO log DEFAULT VALUES")
    with pytest.raises(RuntimeError, match="not_committed.*numbers were given out again"):
        first.sql("COMMIT")
    first.sql("INSERT INTO log DEFAULT VALUES")
    assert rows(first, "SELECT MAX(n) FROM log") == [(2,)]


def test_a_session_that_ends_rolls_back(database):
    database.session().sql("BEGIN; INSERT INTO t (v) VALUES (1)")
    assert rows(database.session(), "INSERT INTO t (v) VALUES (2); SELECT * FROM t WHERE v > 0") == [(3, 3, 2)]


@pytest.mark.parametrize(
    "claim",
    [
        "UPDATE t SET v = {worker} WHERE v = 0 AND k = {job}",
        "INSERT INTO t SELECT {job} + 1000, {worker} WHERE NOT EXISTS (SELECT 1 FROM t WHERE k = {job} + 1000)",
    ],
)
@pytest.mark.threads
def test_no_two_workers_claim_the_same_job(database, claim):
    database.session().sql("INSERT INTO t (v) VALUES " + ", ".join(["(0)"] * 198))

    def work(worker):
        session = database.session()
        return sum(session.sql(claim.format(worker=worker, job=job)) for job in range(1, 201))

    with ThreadPoolExecutor(4) as pool:
        assert sum(pool.map(work, range(1, 5))) == 200


def test_the_bank(tmp_path):
    outcome = bank.run(tmp_path, seed=1, goes_on=lambda outcome: outcome.killed < 150)
    assert outcome.wrong_totals == 0 and outcome.transfers > 0
