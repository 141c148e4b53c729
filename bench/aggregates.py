"""Sums, groups and distinct counts over the ten million rows of queries.py, against duckdb and polars."""

import functools
import shutil

import numpy as np
import polars as pl
import pyarrow as pa
import vrel_probe as p
from polars import col, lit, when

from bench import queries
from bench.harness import connect, to_arrow
from bench.queries import FIRST_QUERY, ROWS

FOUR_AGGREGATES = "SUM, AVG, MIN, MAX of four columns"
SHARED = [
    "two filters, COUNT and SUM by 500 texts",
    "SUM by 1 million integers",
    "SUM by 1 million texts",
    "COUNT(DISTINCT user) by city",
    "UNION of two ranges",
    "SUM by two keys",
]


def make_items(random):
    """Order lines: they ascend by order, and have two flags, three amounts and a date."""
    return {
        "order_id": np.sort(random.integers(0, 1_500_000, ROWS)) * 4,
        "flag": pa.array(["A", "R"]).take(random.integers(0, 2, ROWS)),
        "status": pa.array(["F", "O"]).take(random.integers(0, 2, ROWS)),
        "qty": random.integers(1, 51, ROWS),
        "price": random.random(ROWS) * 1000,
        "discount": random.integers(0, 11, ROWS) / 100,
        "tax": random.integers(0, 9, ROWS) / 100,
        "shipped": pa.array(random.integers(8000, 10600, ROWS, dtype=np.int32)).cast(pa.date32()),
    }


def make_plain_texts(random):
    return {"town": pa.array([f"city_{i:03d}" for i in range(500)]).take(random.integers(0, 500, ROWS))}


class Engines(queries.Engines):
    MAKERS = queries.Engines.MAKERS | {"item": make_items, "plain": make_plain_texts}

    @functools.cache
    def frame(self, name):
        frame = super().frame(name)
        if name == "plain":
            # The first row group decides whether a column has dictionaries, and a small one gets none.
            table = pa.table(make_plain_texts(np.random.default_rng(7)))
            p.write(self.directory / "plain.vrel", table[:10])
            p.append(self.directory / "plain.vrel", table[10:])
        return frame


def counter(condition):
    return when(condition).then(1).otherwise(0).sum().alias(str(condition))


NET = col("price") * (1 - col("discount"))


def pricing_summary(item):
    return (
        item.filter(col("shipped") <= pl.date(1998, 9, 2))
        .group_by("flag", "status")
        .agg(
            *(pl.sum("qty"), pl.sum("price"), NET.sum().alias("net"), (NET * (1 + col("tax"))).sum().alias("gross")),
            *(pl.mean(name).alias(f"mean {name}") for name in ["qty", "price", "discount"]),
            pl.len(),
        )
    )


CASES = {name: queries.CASES[name] for name in SHARED} | {
    "SUM over half of an ordered column, repeated": (
        20,
        "SELECT SUM(price) FROM item WHERE order_id BETWEEN 1500000 AND 4500000",
        lambda item: item.filter(col("order_id").is_between(1500000, 4500000)).select(pl.sum("price")),
    ),
    "three conditional sums": (
        2,
        "SELECT SUM(CASE WHEN a BETWEEN 10 AND 500000 THEN 1 ELSE 0 END), SUM(CASE WHEN b > 3 THEN 1 ELSE 0 END), "
        "SUM(CASE WHEN x > 500 THEN 1 ELSE 0 END) FROM t",
        lambda t: t.select(*map(counter, [col("a").is_between(10, 500000), col("b") > 3, col("x") > 500])),
    ),
    "one conditional sum by 500 texts": (
        5,
        "SELECT city, SUM(CASE WHEN x > 500 THEN 1 ELSE 0 END) FROM t GROUP BY city",
        lambda t: t.group_by("city").agg(counter(col("x") > 500)),
    ),
    "GROUP BY a plain text of 500 values": (
        4,
        "SELECT town, COUNT(*) FROM plain GROUP BY town",
        lambda plain: plain.group_by("town").agg(pl.len()),
    ),
    "GROUP BY three CASE labels": (
        4,
        "SELECT size, COUNT(*), AVG(x) FROM (SELECT CASE WHEN a < 10000 THEN 'small' WHEN a < 100000 THEN 'medium' "
        "ELSE 'big' END AS size, x FROM t) s GROUP BY size",
        lambda t: t.group_by(
            when(col("a") < 10000).then(lit("small")).when(col("a") < 100000).then(lit("medium")).otherwise(lit("big"))
        ).agg(pl.len(), pl.mean("x")),
    ),
    "COUNT(DISTINCT) of 1 million integers": (
        15,
        "SELECT COUNT(DISTINCT uid) FROM t",
        lambda t: t.select(pl.n_unique("uid")),
    ),
    "two keys, eight aggregates, a date filter": (
        1.6,
        "SELECT flag, status, SUM(qty), SUM(price), SUM(price * (1 - discount)), "
        "SUM(price * (1 - discount) * (1 + tax)), AVG(qty), AVG(price), AVG(discount), COUNT(*) "
        "FROM item WHERE shipped <= '1998-09-02' GROUP BY flag, status",
        pricing_summary,
    ),
    "SUM by an ascending key, 1.5 million groups": (
        2,
        "SELECT order_id, SUM(qty) FROM item GROUP BY order_id",
        lambda item: item.group_by("order_id").agg(pl.sum("qty")),
    ),
}


def peers_for(engines, text, plan):
    return {"duckdb": lambda: engines.duckdb.sql(text).to_arrow_table(), "polars": plan.collect}


def copy_of_facts(engines, name):
    engines.frame("t")
    directory = engines.directory / name
    directory.mkdir()
    shutil.copyfile(engines.directory / "t.vrel", directory / "t.vrel")
    return connect(directory)


def compare_cold_totals(bench, engines, case):
    _, text, in_polars = queries.CASES[FOUR_AGGREGATES]
    peers = peers_for(engines, text, in_polars(engines.frame("t")))
    databases = []

    def open_anew(name):
        """Under a new name the file has no ".stats", nothing cached, and no page mapped."""
        if name == "ours":
            directory = engines.directory / f"cold {len(databases)}"
            directory.mkdir()
            (directory / "t.vrel").hardlink_to(engines.directory / "t.vrel")
            databases.append(connect(directory))

    bench.compare(case, lambda: to_arrow(databases[-1], text), peers, 1.5, before=open_anew)


def compare_repeated_totals(bench, engines, case):
    _, text, in_polars = queries.CASES[FOUR_AGGREGATES]
    peers = peers_for(engines, text, in_polars(engines.frame("t")))
    db = copy_of_facts(engines, "grown")
    bench.compare(case, lambda: to_arrow(db, text), peers, 50, rounds=9)
    db.use_table("t")
    for _ in range(100):
        db.store({"b": 1})  # The four aggregates pass over its NULLs, so the peers still agree.
    bench.compare(f"{case}, after 100 inserts", lambda: to_arrow(db, text), peers, 50, rounds=9)


def compare_changed_table(bench, engines, case):
    db = copy_of_facts(engines, "changed")
    db.execute("DELETE FROM t WHERE uid < 10000; UPDATE t SET x = 1.5 WHERE uid >= 990000")
    peers = {"clean": lambda: engines.sql(FIRST_QUERY)}
    bench.compare(case, lambda: to_arrow(db, FIRST_QUERY), peers, 0.7, rounds=9, same=lambda a, b: len(a) == len(b))


def compare_group_filter(bench, engines, case):
    """The peer groups by a SUBSTR of the whole key, which leaves all of WHERE to the scan's filter."""
    engines.frame("t")
    arms = ["x > 500", "b < 3", "a > 100000", "x < 20", "b = 7"][: 3 if "truth table" in case else 5]
    where = " OR ".join(f"(city LIKE 'city_{i}%' AND {test})" for i, test in enumerate(arms))
    text = f"SELECT city, SUM(x) FROM t WHERE {where} GROUP BY city"
    by_scan = f"SELECT SUBSTR(city, 1, 8), SUM(x) FROM t WHERE {where} GROUP BY SUBSTR(city, 1, 8)"
    bench.compare(case, lambda: engines.sql(text), {"scan": lambda: engines.sql(by_scan)}, 1, rounds=15)


OTHERS = {
    f"{FOUR_AGGREGATES}, cold": compare_cold_totals,
    "the four aggregates, repeated": compare_repeated_totals,
    "the first query with 1 % deleted and 1 % updated": compare_changed_table,
    "tests of key and numbers by truth table": compare_group_filter,
    "tests of key and numbers by general plan": compare_group_filter,
    "first query of a fresh process": queries.compare_first_queries,
}


def run(bench):
    engines = Engines(bench.directory)
    for case in filter(bench.wants, CASES):
        queries.compare_with_both(bench, engines, case, *CASES[case])
    for case in filter(bench.wants, OTHERS):
        OTHERS[case](bench, engines, case)
