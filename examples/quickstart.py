"""Opens a database, loads a million sales, and shows SQL, a CSV file, vector search and text search."""

import random
import tempfile
import time
from pathlib import Path

import pyarrow as pa

from _core import VrelStorage

SALES = 1_000_000


def load(db):
    db.execute("""CREATE TABLE item (id INT PRIMARY KEY, name TEXT NOT NULL, price DOUBLE CHECK (price > 0),
                                     about TEXT, embedding FLOAT32_VECTOR)""")
    db.execute("""INSERT INTO item VALUES (1, 'pen', 2, 'A steel pen that writes with any ink', [0.9, 0.1, 0.2]),
                                          (2, 'cup', 7.5, 'A blue cup for tea or coffee', [0.1, 0.9, 0.1]),
                                          (3, 'ink', 12, 'Blue ink, the ink that lasts', [0.7, 0.1, 0.6])""")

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

    countries = Path(directory, "countries.csv")
    countries.write_text("city,country\nOslo,Norway\nRome,Italy\nBern,Switzerland\nLima,Peru\n")
    ask(
        db,
        "Sales by country, joined with a CSV file",
        f"""SELECT c.country, COUNT(*) AS sales
            FROM sale s JOIN '{countries}' c ON c.city = s.city GROUP BY c.country ORDER BY sales DESC""",
    )

    db.use_table("item")  # A vector search reads the current table.
    ask(
        db,
        "Vector search: the two items nearest to [1, 0, 0]",
        "SELECT name, ROUND(dist, 3) AS distance FROM topk_distance(embedding, [1, 0, 0], 2, 'cosine')",
    )

    db.execute("CREATE FTS INDEX ON item (about)")
    ask(
        db,
        "Text search for 'ink', the best first",
        "SELECT name, ROUND(FTS_SCORE(), 3) AS score FROM item WHERE MATCH('ink') ORDER BY score DESC",
    )
    ask(db, "Text search for 'cofee', with its typo", "SELECT name FROM item WHERE FUZZY_MATCH('cofee')")

    stream = db._execute_arrow_ipc("SELECT name, price FROM item WHERE price > 5")
    print("\nAs Arrow data, for pyarrow or polars:", pa.ipc.open_stream(stream).read_all(), sep="\n")
    db.close()
