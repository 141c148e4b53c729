"""A writer is killed in the middle of its transfers. No money is lost, and no acknowledged transfer."""

import multiprocessing
import tempfile

from _core import VrelStorage


def balance(db, table):
    return db.execute(f"SELECT amount FROM {table}")["columns_dict"]["amount"][0]


def transfer_forever(path, acknowledged):
    db = VrelStorage(path, durability="max")  # At "max" the same would hold after a power cut.
    while True:
        db.execute("BEGIN")
        db.execute(f"UPDATE checking SET amount = {balance(db, 'checking') - 1}")
        db.execute(f"UPDATE savings SET amount = {balance(db, 'savings') + 1}")
        db.execute("COMMIT")
        acknowledged.release()


if __name__ == "__main__":
    with tempfile.TemporaryDirectory() as folder:
        db = VrelStorage(f"{folder}/main.vrel")
        db.execute("CREATE TABLE checking AS SELECT 1000 AS amount; CREATE TABLE savings AS SELECT 0 AS amount")

        acknowledged = multiprocessing.Semaphore(0)
        writer = multiprocessing.Process(target=transfer_forever, args=(f"{folder}/main.vrel", acknowledged))
        writer.start()
        for _ in range(50):
            acknowledged.acquire()
        writer.kill()
        writer.join()

        checking, savings = balance(db, "checking"), balance(db, "savings")
        print(f"checking {checking} + savings {savings} = {checking + savings}")
        assert checking + savings == 1000 and savings >= 50
        db.close()
