"""Looks up rows, finds the best ones, and pages deep into a compressed table of a million products."""

import random
import tempfile
import time

from _core import VrelStorage

PRODUCTS = 1_000_000


def ask(db, sql):
    start = time.perf_counter()
    columns = db.execute(sql)["columns_dict"]
    print(f"{(time.perf_counter() - start) * 1000:8.3f} ms  {sql}\n{'':13}{columns}")


with tempfile.TemporaryDirectory() as directory:
    db = VrelStorage(f"{directory}/main.vrel")
    db.create_table("product", {"name": "text", "shelf": "int64", "price": "float64"})
    db.set_compression("lz4")
    random.seed(7)
    numbers = random.sample(range(PRODUCTS), PRODUCTS)
    db.store_columnar(
        {
            "name": [f"item {n}" for n in numbers],
            "shelf": [n % 3 for n in numbers],
            "price": [round(random.uniform(1, 500), 2) for _ in numbers],
        }
    )

    # The first search decompresses the table, and the second builds Bloom filters for all that follow.
    for name in ["item 777777", "item 5", "item 31415", "item 271828"]:
        ask(db, f"SELECT price FROM product WHERE name = '{name}'")

    ask(db, "SELECT name FROM product WHERE _id IN (1, 500000)")
    ask(db, "SELECT name FROM product ORDER BY LENGTH(name), price LIMIT 3")
    ask(db, "SELECT name, price FROM product ORDER BY price DESC LIMIT 2 OFFSET 500000")
    ask(
        db,
        "SELECT shelf, name FROM (SELECT shelf, name, ROW_NUMBER() OVER (PARTITION BY shelf ORDER BY price) AS place "
        "FROM product) ranked WHERE place = 1",
    )
    db.close()
