"""Queries a CSV file in place, loads it into a table, and exports the table as Parquet."""

import csv
import random
import tempfile

from _core import VrelStorage

with tempfile.TemporaryDirectory() as folder:
    random.seed(7)
    with open(f"{folder}/sales.csv", "w", newline="") as file:
        writer = csv.writer(file)
        writer.writerow(["city", "sold", "price"])
        for _ in range(100_000):
            city = random.choice(["Oslo", "Rome", "Washington, D.C."])
            writer.writerow([city, f"2024-03-{random.randint(1, 31):02}", random.randint(100, 9999) / 100])

    db = VrelStorage(f"{folder}/shop/main.vrel")
    by_city = "SELECT city, COUNT(*) AS sales, MAX(price) AS dearest FROM {} GROUP BY city ORDER BY city"
    print("From the CSV file:    ", db.execute(by_city.format(f"'{folder}/sales.csv'"))["columns_dict"])

    # The table decides how fields are read, and its constraints hold for every row.
    db.execute("CREATE TABLE sale (city TEXT NOT NULL, sold DATE, price DOUBLE CHECK (price > 0))")
    print("Rows loaded:          ", db.execute(f"COPY sale FROM '{folder}/sales.csv'")["rows"][0][0])

    db.execute(f"COPY sale TO '{folder}/sales.parquet'")
    print("From the Parquet file:", db.execute(by_city.format(f"'{folder}/sales.parquet'"))["columns_dict"])
