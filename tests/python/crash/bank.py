"""Processes move money between two tables and are killed at random, also in the middle of COMMIT.

Every query over both tables must see the same total, every acknowledged transfer must be in the ledger once, and the
ledger must explain every balance. Between transfers they claim numbered lockers with single-row statements, and no
locker may go to two of them.
Run it for longer with `python tests/python/crash/bank.py --minutes 5`.
"""

import argparse
import collections
import dataclasses
import itertools
import os
import random
import signal
import sys
import tempfile
import time
from pathlib import Path

if __name__ == "__main__":
    sys.path.append(str(Path(__file__).parents[3] / "build" / "release"))

import vrel_probe as p

SIDES = ["checking", "savings"]
ACCOUNTS = 8
LOCKERS = 3000
OPENING_BALANCE = 100
TOTAL = len(SIDES) * ACCOUNTS * OPENING_BALANCE
FAULT_EXIT_CODE = 77


@dataclasses.dataclass
class Outcome:
    killed: int = 0
    looks: int = 0
    wrong_totals: int = 0
    transfers: int = 0


def open_bank(session):
    accounts = ", ".join(f"({number}, {OPENING_BALANCE})" for number in range(ACCOUNTS))
    for side in SIDES:
        session.sql(f"CREATE TABLE {side} (id INT PRIMARY KEY, balance INT NOT NULL CHECK (balance >= 0))")
        session.sql(f"INSERT INTO {side} VALUES {accounts}")
    session.sql(
        "CREATE TABLE ledger (number INT PRIMARY KEY AUTOINCREMENT, name TEXT, checking INT REFERENCES checking (id),"
        " savings INT REFERENCES savings (id), amount INT); CREATE UNIQUE INDEX names ON ledger (name)"
    )
    session.sql("CREATE TABLE lockers (number INT PRIMARY KEY, holder INT, uses INT)")


def transfer(session, name, rng):
    """Moves an amount, perhaps a negative one, from a checking account to a savings account. Tells whether it did."""
    accounts = [rng.randrange(ACCOUNTS) for _ in SIDES]
    amount = rng.randint(-60, 60)
    session.sql("BEGIN")
    for side, account, change in zip(SIDES, accounts, [-amount, amount]):
        balance = session.sql(f"SELECT balance FROM {side} WHERE id = {account}")[0][0].as_py()
        session.sql(f"UPDATE {side} SET balance = {balance + change} WHERE id = {account}")
    session.sql(f"INSERT INTO ledger VALUES (NULL, '{name}', {accounts[0]}, {accounts[1]}, {amount})")
    try:
        return session.sql("COMMIT") > 0
    except RuntimeError as error:
        if "not_committed" in str(error) and ("Write-write conflict" in str(error) or "CHECK" in str(error)):
            return False
        raise


def use_locker(session, holder, rng):
    number = rng.randrange(LOCKERS)
    try:
        session.sql(f"INSERT INTO lockers VALUES ({number}, {holder}, 0)")
    except RuntimeError as error:
        assert "PRIMARY KEY" in str(error)
        return
    assert session.sql(f"UPDATE lockers SET uses = 1 WHERE number = {number}") == 1, "a locker has two holders"
    if rng.random() < 0.99:
        assert session.sql(f"DELETE FROM lockers WHERE number = {number}") == 1, "a locker has two holders"


def start_teller(directory, seed, receipts):
    """Forks a process that transfers until it is killed. Half of them end themselves within some write to a file."""
    if pid := os.fork():
        return pid
    try:
        rng = random.Random(seed)
        session = p.Database(directory).session()
        if rng.random() < 0.5:
            p.arm_fault(rng.randrange(60), rng.choice(["exit", "half_then_exit"]))
        for name in (f"{seed}-{number}" for number in itertools.count()):
            use_locker(session, seed, rng)
            if transfer(session, name, rng):
                os.write(receipts, f"{name}\n".encode())
    except BaseException:
        sys.excepthook(*sys.exc_info())
    finally:
        os._exit(1)


def kill(pid):
    os.kill(pid, signal.SIGKILL)
    code = os.waitstatus_to_exitcode(os.waitpid(pid, 0)[1])
    assert code in (-signal.SIGKILL, FAULT_EXIT_CODE), f"a teller ended with {code}"


def total(session, in_transaction):
    if in_transaction:
        session.sql("BEGIN READ ONLY")
    both = "SELECT balance FROM checking UNION ALL SELECT balance FROM savings"
    money = session.sql(f"SELECT SUM(balance) FROM ({both}) AS b")[0][0].as_py()
    if in_transaction:
        session.sql("COMMIT")
    return money


def audit(session, acknowledged):
    ledger = session.sql("SELECT * FROM ledger").to_pylist()
    names = collections.Counter(entry["name"] for entry in ledger)
    assert len(names) == len({entry["number"] for entry in ledger}) == len(ledger), "a transfer is there twice"
    assert not set(acknowledged) - set(names), "an acknowledged transfer is lost"
    for side, sign in zip(SIDES, [-1, 1]):
        for account in session.sql(f"SELECT id, balance FROM {side}").to_pylist():
            moved = sum(entry["amount"] for entry in ledger if entry[side] == account["id"])
            assert 0 <= account["balance"] == OPENING_BALANCE + sign * moved, f"{side} {account} against the ledger"
    lockers = session.sql("SELECT number FROM lockers")["number"].to_pylist()
    assert len(set(lockers)) == len(lockers), "a locker has two holders"
    return len(ledger)


def run(directory, seed, goes_on):
    """Replaces one of three tellers after the other for as long as `goes_on(outcome)` holds."""
    rng, outcome = random.Random(seed), Outcome()
    session = p.Database(directory).session()
    open_bank(session)
    with open(Path(directory) / "receipts", "a+") as receipts:
        tellers = [start_teller(directory, rng.getrandbits(60), receipts.fileno()) for _ in range(3)]
        try:
            while goes_on(outcome):
                for _ in range(rng.randrange(1, 40)):
                    outcome.wrong_totals += total(session, in_transaction=rng.random() < 0.5) != TOTAL
                    outcome.looks += 1
                kill(tellers.pop(rng.randrange(len(tellers))))
                outcome.killed += 1
                tellers.append(start_teller(directory, rng.getrandbits(60), receipts.fileno()))
        finally:
            for pid in tellers:
                kill(pid)
        receipts.seek(0)
        outcome.transfers = audit(session, receipts.read().split())
    return outcome


if __name__ == "__main__":
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--minutes", type=float, default=1)
    parser.add_argument("--seed", type=int, default=random.randrange(1 << 32))
    arguments = parser.parse_args()
    print(f"seed {arguments.seed}", flush=True)
    end = time.monotonic() + 60 * arguments.minutes
    with tempfile.TemporaryDirectory() as scratch:
        result = run(scratch, arguments.seed, lambda _: time.monotonic() < end)
    print(f"{result.transfers} transfers, {result.killed} processes killed, {result.looks} looks,", end=" ")
    print(f"{result.wrong_totals} wrong totals")
    sys.exit(result.wrong_totals > 0)
