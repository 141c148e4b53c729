"""Opens a database, loads a million sales, and asks it a few questions."""

import random
import tempfile
import time

import pyarrow as pa
from _core import VrelStorage

SALES = 1_000_000


def load(db):
    db.execute("CREATE TABLE item (id INT PRIMARY KEY, name TEXT NOT NULL, price DOUBLE CHECK (price > 0))")
    db.execute("INSERT INTO item VALUES (1, 'pen', 2), (2, 'cup', 7.5), (3, 'ink', 12)")

    random.seed(7)
    db.create_table("sale", {"city": "text", "item": "int64", "n": "int64"})
    db.store_columnar(
        {
            "city": random.choices(["Oslo", "Rome", "Bern", "Lima"], weights=[4, 3, 2, 1], k=SALES),
            "item": random.choices([1, 2, 3], k=SALES),
            "n": random.choices(range(1, 10), k=SALES),
        }
    )


def ask(db, title, sql):
    start = time.perf_counter()
    columns = db.execute(sql)["columns_dict"]
    print(f"\n{title} ({(time.perf_counter() - start) * 1000:.1f} ms)")
    for row in [columns, *zip(*columns.values())]:
        print("".join(f"{cell:>14}" for cell in row))


with tempfile.TemporaryDirectory() as directory:
    db = VrelStorage(f"{directory}/main.vrel")
    load(db)
    print(f"Stored {db.row_count():,} sales. The first is {db.retrieve(1)}")

    ask(
        db,
        "Revenue by city",
        """SELECT s.city, COUNT(*) AS sales, SUM(s.n * i.price) AS revenue
           FROM sale s JOIN item i ON i.id = s.item GROUP BY s.city ORDER BY revenue DESC""",
    )
    ask(
        db,
        "Items by pieces sold",
        """WITH sold AS (SELECT item, SUM(n) AS pieces FROM sale GROUP BY item)
           SELECT name, pieces, RANK() OVER (ORDER BY pieces DESC) AS place
           FROM sold JOIN item ON item.id = sold.item ORDER BY place""",
    )

    db.execute("BEGIN")
    db.execute("DELETE FROM sale WHERE city <> 'Lima'")
    ask(db, "Inside a transaction that keeps only Lima", "SELECT COUNT(*) AS sales FROM sale")
    db.execute("ROLLBACK")
    ask(db, "After ROLLBACK", "SELECT COUNT(*) AS sales FROM sale")

    stream = db._execute_arrow_ipc("SELECT * FROM item WHERE price > 5")
    print("\nAs Arrow data, for pyarrow or polars:", pa.ipc.open_stream(stream).read_all(), sep="\n")
    db.close()
