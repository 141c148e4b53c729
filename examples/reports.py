"""Reports over a million sales: the first run of each numbers keys and adds up totals, the second reuses them."""

import random
import tempfile
import time

from _core import VrelStorage

SALES = 1_000_000
REPORTS = [
    "SELECT SUM(price) AS revenue, MAX(price) AS dearest FROM sale",
    "SELECT city, SUM(qty * price) AS revenue FROM sale WHERE qty > 2 GROUP BY city ORDER BY revenue DESC LIMIT 2",
    "SELECT IF(price < 0.5, 'cheap', 'dear') AS class, COUNT(DISTINCT city) AS cities FROM sale GROUP BY class",
]


def milliseconds(db, sql):
    start = time.perf_counter()
    db.execute(sql)
    return (time.perf_counter() - start) * 1000


with tempfile.TemporaryDirectory() as directory:
    db = VrelStorage(f"{directory}/main.vrel")
    db.create_table("sale", {"city": "text", "qty": "int64", "price": "float64"})
    random.seed(7)
    db.store_columnar(
        {
            "city": random.choices([f"city {i}" for i in range(500)], k=SALES),
            "qty": random.choices(range(1, 8), k=SALES),
            "price": [random.random() for _ in range(SALES)],
        }
    )
    for sql in REPORTS:
        first, again = milliseconds(db, sql), milliseconds(db, sql)
        print(f"{sql}\n  {db.execute(sql)['columns_dict']}\n  {first:.2f} ms, then {again:.2f} ms\n")
    db.close()
