"""Transactions over the PostgreSQL protocol, with PostgreSQL itself as the reference."""

import random

import psycopg
import pytest
import serving
from psycopg.pq import TransactionStatus


class Script:
    """One client of a server, and an observer that sees only what is committed."""

    def __init__(self, server):
        self.dsn = server.dsn
        self.observer = psycopg.connect(self.dsn, autocommit=True)
        self.observer.execute("CREATE TABLE account (k BIGINT, n BIGINT)")
        self.client = psycopg.connect(self.dsn)

    def step(self, action, *arguments):
        try:
            result = getattr(self, action)(*arguments)
        except psycopg.DatabaseError:
            self.client.rollback()
            result = "error"
        committed = self.observer.execute("SELECT k, n FROM account ORDER BY k, n").fetchall()
        return result, self.client.info.transaction_status, committed

    def execute(self, text, values=None):
        cursor = self.client.execute(text, values)
        return cursor.fetchall() if cursor.description else cursor.statusmessage

    def commit(self):
        self.client.commit()

    def rollback(self):
        self.client.rollback()

    def nested(self, k, fails):
        with self.client.transaction(force_rollback=fails):
            self.client.execute("INSERT INTO account VALUES (%s, 0)", [k])

    def reconnect(self, autocommit):
        self.client.close()
        self.client = psycopg.connect(self.dsn, autocommit=autocommit)


def random_step(rng, in_transaction):
    k, name = rng.randrange(4), rng.choice("ab")
    steps = [
        ("execute", "INSERT INTO account VALUES (%s, %s)", [k, rng.randrange(100)]),
        ("execute", "UPDATE account SET n = %s WHERE k = %s", [rng.randrange(100), k]),
        ("execute", "DELETE FROM account WHERE k = %s", [k]),
        ("execute", "SELECT k, n FROM account ORDER BY k, n"),
        ("nested", k, rng.random() < 0.5),
    ] * 2
    steps += [("commit",), ("rollback",), ("execute", "BEGIN"), ("reconnect", rng.random() < 0.3)]
    steps += [("execute", "SELECT * FROM missing")]
    # Outside a transaction PostgreSQL refuses these, and we ignore them.
    savepoints = [("execute", f"SAVEPOINT {name}")] * 4 + [("execute", f"ROLLBACK TO SAVEPOINT {name.upper()}")] * 2
    return rng.choice(steps + savepoints * in_transaction)


def test_postgresql_agrees_on_random_scripts(pg_server, shop):
    rng = random.Random(1)
    with serving.postgresql() as reference:
        ours, theirs = Script(pg_server), Script(reference)
        history = []
        for _ in range(1200):
            history.append(random_step(rng, ours.client.info.transaction_status == TransactionStatus.INTRANS))
            assert ours.step(*history[-1]) == theirs.step(*history[-1]), history[-12:]


def count(connection):
    return connection.execute("SELECT COUNT(*) FROM t").fetchone()[0]


def test_a_block_sees_the_newest_state_until_it_changes_rows(pg, shop):
    pg.execute("BEGIN ISOLATION LEVEL SERIALIZABLE")
    assert count(pg) == 3
    shop.sql("INSERT INTO t VALUES ('a', 4)")
    assert count(pg) == 4
    pg.execute("DELETE FROM t WHERE n = 1")
    shop.sql("INSERT INTO t VALUES ('b', 5)")
    assert count(pg) == 3
    pg.execute("END")
    assert count(pg) == 4


def test_short_reads_see_the_transaction(pg):
    pg.execute("BEGIN; UPDATE t SET n = 9 WHERE n = 1")
    for text in ["SELECT n FROM t WHERE _id = 1", "SELECT n FROM t LIMIT 1"]:
        assert pg.execute(text).fetchall() == [(9,)]
    pg.execute("ROLLBACK")


def test_a_failed_statement_undoes_only_itself(pg):
    with pg.transaction():
        pg.execute("DELETE FROM t WHERE n = 1")
        with pytest.raises(psycopg.ProgrammingError):
            pg.execute("INSERT INTO t VALUES ('a', 4), ('b', 'many')")
        assert pg.info.transaction_status == TransactionStatus.INTRANS
    assert count(pg) == 2


def test_savepoint_names_are_folded_unless_they_are_quoted(pg):
    pg.execute('BEGIN; SAVEPOINT Öne; SAVEPOINT "Two"; SAVEPOINT three; RELEASE SAVEPOINT THREE; DELETE FROM t')
    for text, message in [
        ("ROLLBACK TO Two", "'two' not found"),
        ("RELEASE three", "'three' not found"),
        ("ROLLBACK TO", "Expected savepoint name"),
        ("ROLLBACK AND CHAIN", "parse error"),
    ]:
        with pytest.raises(psycopg.ProgrammingError, match=message):
            pg.execute(text)
    pg.execute('RELEASE "Two"; ROLLBACK WORK TO ÖNE; COMMIT')
    assert count(pg) == 3


def test_read_only_holds(pg):
    pg.execute("BEGIN TRANSACTION ISOLATION LEVEL READ COMMITTED, READ ONLY")
    for _ in range(2):
        with pytest.raises(psycopg.ProgrammingError, match="read-only"):
            pg.execute("DELETE FROM t")
    pg.execute("COMMIT WORK")
    assert pg.execute("DELETE FROM t").rowcount == 3


def test_a_commit_that_fails_ends_the_block(pg, shop):
    pg.execute("BEGIN; UPDATE t SET n = 7 WHERE n = 1")
    shop.sql("UPDATE t SET n = 8 WHERE n = 1")
    with pytest.raises(psycopg.ProgrammingError, match="Write-write conflict"):
        pg.execute("COMMIT")
    assert pg.info.transaction_status == TransactionStatus.IDLE
    assert pg.execute("SELECT MAX(n) FROM t").fetchone() == (8,)
