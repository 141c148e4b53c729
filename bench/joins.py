"""Joins, correlated subqueries and index reads on a sales schema, from SQL text to Arrow."""

import functools
import itertools
import sqlite3

import duckdb
import numpy as np
import polars as pl
import pyarrow as pa
import pyarrow.compute as pc
import vrel_probe as p
from polars import col

from bench.harness import connect, same_rows, to_arrow

LINES, ORDERS, PRODUCTS, CUSTOMERS, SUPPLIERS, COUNTRIES = 6_000_000, 1_500_000, 200_000, 150_000, 10_000, 25
FACTS, KEYS = 10_000_000, 1_000_000
COLORS = "red green blue black white yellow pink brown grey olive navy coral ivory khaki lime mint peach plum rose tan"


def texts(prefix, numbers):
    return pc.binary_join_element_wise(prefix, pa.array(numbers).cast(pa.string()), "")


def order_key(number):
    return number // 8 * 32 + number % 8 + 1


def supplier_of(product, choice):
    return (product + choice * (SUPPLIERS // 4)) % SUPPLIERS


def make_line(random):
    product = random.integers(0, PRODUCTS, LINES)
    return {
        "l_order": order_key(np.sort(random.integers(0, ORDERS, LINES))),
        "l_product": product,
        "l_supplier": supplier_of(product, random.integers(0, 4, LINES)),
        "l_quantity": random.integers(1, 51, LINES),
        "l_price": random.integers(100, 10_000_000, LINES) / 100,
        "l_day": random.integers(0, 2500, LINES),
        "l_delay": random.integers(-30, 50, LINES),
        "l_mode": texts("mode ", range(7)).take(random.integers(0, 7, LINES)),
    }


def make_orders(random):
    return {
        "o_key": order_key(np.arange(ORDERS)),
        "o_customer": random.integers(0, CUSTOMERS * 2 // 3, ORDERS) * 3 // 2,
        "o_day": random.integers(0, 2500, ORDERS),
        "o_priority": random.integers(0, 50, ORDERS),
    }


def make_product(random):
    colors = pa.array(COLORS.split()).take(random.integers(0, 20, PRODUCTS))
    return {
        "p_key": np.arange(PRODUCTS),
        "p_name": pc.binary_join_element_wise(texts("item ", random.integers(0, 10**9, PRODUCTS)), colors, "box", " "),
        "p_brand": texts("brand ", random.integers(0, 25, PRODUCTS)),
        "p_size": random.integers(0, 40, PRODUCTS),
    }


def make_offer(random):
    product = np.repeat(np.arange(PRODUCTS), 4)
    return {
        "f_product": product,
        "f_supplier": supplier_of(product, np.tile(np.arange(4), PRODUCTS)),
        "f_cost": random.integers(100, 100_000, 4 * PRODUCTS) / 100,
        "f_stock": random.integers(1, 1000, 4 * PRODUCTS),
    }


def make_customer(random):
    wide = {
        f"c_{name}": texts(f"{name} ", random.integers(0, 10**15, CUSTOMERS)) for name in ["name", "address", "phone"]
    }
    return {
        "c_key": np.arange(CUSTOMERS),
        "c_country": random.integers(0, COUNTRIES, CUSTOMERS),
        "c_balance": random.integers(0, 1_000_000, CUSTOMERS) / 100,
        "c_note": texts("a rather long remark about this customer, number ", np.arange(CUSTOMERS)),
        **wide,
    }


def make_fact(random):
    return {"k": random.integers(0, KEYS, FACTS), "x": random.random(FACTS)}


MAKERS = {
    "line": make_line,
    "orders": make_orders,
    "product": make_product,
    "offer": make_offer,
    "customer": make_customer,
    "supplier": lambda random: {"s_key": np.arange(SUPPLIERS), "s_country": random.integers(0, COUNTRIES, SUPPLIERS)},
    "country": lambda random: {
        "n_key": np.arange(COUNTRIES),
        "n_name": texts("country ", range(COUNTRIES)),
        "n_region": np.arange(COUNTRIES) % 5,
    },
    "region": lambda random: {"r_key": np.arange(5), "r_name": texts("region ", range(5))},
    "mode": lambda random: {"m_name": texts("mode ", range(7)), "m_kind": texts("kind ", np.arange(7) % 3)},
    "fact": make_fact,
    "chosen": lambda random: {"k": random.choice(KEYS, KEYS // 100, replace=False), "y": random.random(KEYS // 100)},
    "dimension": lambda random: {"k": random.permutation(KEYS), "kind": texts("kind ", np.arange(KEYS) % 50)},
}


class Engines:
    """Gives all three engines a table when a case first needs it. As attributes, tables are lazy frames of polars."""

    def __init__(self, directory):
        self.directory = directory
        self.sql = functools.partial(to_arrow, connect(directory))
        self.duckdb = duckdb.connect(directory / "peer.duckdb")

    def __getattr__(self, name):
        table = pa.table(MAKERS[name](np.random.default_rng(list(MAKERS).index(name))))
        p.write(self.directory / f"{name}.vrel", table)
        self.duckdb.from_arrow(table).create(name)
        self.duckdb.execute("CHECKPOINT")
        setattr(self, name, pl.from_arrow(table).lazy())
        return getattr(self, name)


def on(left, right):
    return {"left_on": left, "right_on": right}


def chain(t):
    countries = t.region.filter(col("r_name") == "region 2").join(t.country, **on("r_key", "n_region"))
    orders = countries.join(t.customer, **on("n_key", "c_country")).join(t.orders, **on("c_key", "o_customer"))
    lines = t.line.join(orders, **on("l_order", "o_key")).join(t.supplier, **on("l_supplier", "s_key"))
    return lines.group_by("n_name").agg(col("l_price").sum(), col("s_country").max())


def trade(t):
    def between(a, b):
        return (col("n_name") == f"country {a}") & (col("n_name_right") == f"country {b}")

    two = t.country.filter(col("n_name").is_in(["country 3", "country 7"]))
    sold = t.line.join(t.supplier.join(two, **on("s_country", "n_key")), **on("l_supplier", "s_key"))
    bought = t.orders.join(t.customer.join(two, **on("c_country", "n_key")), **on("o_customer", "c_key"))
    both = sold.join(bought, **on("l_order", "o_key")).filter(between(3, 7) | between(7, 3))
    return both.group_by("n_name", "n_name_right").agg(col("l_price").sum())


def below_average(t):
    few = t.product.filter(col("p_brand") == "brand 3", col("p_size") == 7)
    lines = t.line.join(few, **on("l_product", "p_key"))
    return lines.filter(col("l_quantity") < 0.2 * col("l_quantity").mean().over("l_product")).select(
        col("l_price").sum()
    )


def well_stocked(t):
    offers = t.offer.filter(col("f_product") % 100 == 0)
    keys = on(["l_product", "l_supplier"], ["f_product", "f_supplier"])
    sold = t.line.join(offers, **keys).group_by("l_product", "l_supplier", "f_stock").agg(col("l_quantity").sum())
    return sold.filter(col("f_stock") > 2 * col("l_quantity")).select(pl.len())


def only_one_late(t):
    own = t.line.filter(col("l_delay") > 0).join(t.supplier.filter(col("s_country") == 3), **on("l_supplier", "s_key"))
    own = own.select("l_order", "l_supplier").with_row_index()
    others = own.join(t.line, on="l_order").filter(col("l_supplier") != col("l_supplier_right"))
    alone = others.group_by("index", "l_supplier").agg(col("l_delay").max()).filter(col("l_delay") <= 0)
    return alone.group_by("l_supplier").agg(pl.len())


CHAIN_SELECT = "SELECT n_name, SUM(l_price), MAX(s_country) FROM"
CHAIN = f"""{CHAIN_SELECT} line JOIN supplier ON l_supplier = s_key JOIN orders ON l_order = o_key
    JOIN customer ON o_customer = c_key JOIN country ON c_country = n_key JOIN region ON n_region = r_key
    WHERE r_name = 'region 2' GROUP BY n_name"""
WORST_CHAIN = f"""{CHAIN_SELECT} supplier, customer, region, line, country, orders WHERE l_supplier = s_key
    AND l_order = o_key AND o_customer = c_key AND c_country = n_key AND n_region = r_key AND r_name = 'region 2'
    GROUP BY n_name"""
CUSTOMER_COLUMNS = ["c_name", "c_address", "c_phone", "c_note", "c_balance", "c_country"]

# Each case has its target, its SQL, and the same query for polars.
CASES = {
    "10 million rows to 10,000 sparse keys, 1 % match": (
        3,
        "SELECT SUM(x * y) FROM fact JOIN chosen ON fact.k = chosen.k",
        lambda t: t.fact.join(t.chosen, on="k").select((col("x") * col("y")).sum()),
    ),
    "a star of two dimensions, one by a text key": (
        2.5,
        """SELECT m_kind, p_brand, SUM(l_price) FROM line JOIN mode ON l_mode = m_name JOIN product ON l_product = p_key
        GROUP BY m_kind, p_brand""",
        lambda t: (
            t.line.join(t.mode, **on("l_mode", "m_name"))
            .join(t.product, **on("l_product", "p_key"))
            .group_by("m_kind", "p_brand")
            .agg(col("l_price").sum())
        ),
    ),
    "a chain of six tables, filtered at its far end": (2.5, CHAIN, chain),
    "5 % of the products by LIKE, a two-column key": (
        2,
        """SELECT l_mode, SUM(l_price - f_cost * l_quantity) FROM product, line, offer WHERE p_name LIKE '%green%'
        AND p_key = l_product AND f_product = l_product AND f_supplier = l_supplier GROUP BY l_mode""",
        lambda t: (
            t.line.join(t.product.filter(col("p_name").str.contains("green")), **on("l_product", "p_key"))
            .join(t.offer, **on(["l_product", "l_supplier"], ["f_product", "f_supplier"]))
            .group_by("l_mode")
            .agg((col("l_price") - col("f_cost") * col("l_quantity")).sum())
        ),
    ),
    "an OR of two pairs of countries": (
        3,
        """SELECT a.n_name, b.n_name, SUM(l_price) FROM supplier, line, orders, customer, country a, country b
        WHERE s_key = l_supplier AND o_key = l_order AND c_key = o_customer AND s_country = a.n_key
        AND c_country = b.n_key AND ((a.n_name = 'country 3' AND b.n_name = 'country 7')
        OR (a.n_name = 'country 7' AND b.n_name = 'country 3')) GROUP BY a.n_name, b.n_name""",
        trade,
    ),
    "orders per customer by LEFT JOIN, grouped by count": (
        1.3,
        """SELECT n, COUNT(*) FROM (SELECT c_key, COUNT(o_key) AS n FROM customer
        LEFT JOIN orders ON c_key = o_customer AND o_priority <> 7 GROUP BY c_key) counts GROUP BY n""",
        lambda t: (
            t.customer.join(t.orders.filter(col("o_priority") != 7), how="left", **on("c_key", "o_customer"))
            .group_by("c_key")
            .agg(n=col("o_key").count())
            .group_by("n")
            .agg(pl.len())
        ),
    ),
    "revenue by a customer's key and six columns": (
        1.5,
        f"""SELECT c_key, {", ".join(CUSTOMER_COLUMNS)}, SUM(l_price) AS revenue FROM customer, orders, line
        WHERE c_key = o_customer AND l_order = o_key AND o_day BETWEEN 600 AND 690 AND l_delay > 20
        GROUP BY c_key, {", ".join(CUSTOMER_COLUMNS)} ORDER BY revenue DESC LIMIT 20""",
        lambda t: (
            t.line.filter(col("l_delay") > 20)
            .join(t.orders.filter(col("o_day").is_between(600, 690)), **on("l_order", "o_key"))
            .join(t.customer, **on("o_customer", "c_key"))
            .group_by("o_customer", *CUSTOMER_COLUMNS)
            .agg(col("l_price").sum())
            .top_k(20, by="l_price")
        ),
    ),
    "lines below their product's average, 0.1 %": (
        4,
        """SELECT SUM(l_price) FROM line, product WHERE p_key = l_product AND p_brand = 'brand 3' AND p_size = 7
        AND l_quantity < (SELECT 0.2 * AVG(l_quantity) FROM line other WHERE other.l_product = product.p_key)""",
        below_average,
    ),
    "a subquery correlated by two equalities": (
        2.5,
        """SELECT COUNT(*) FROM offer WHERE MOD(f_product, 100) = 0 AND f_stock > (SELECT 2 * SUM(l_quantity) FROM line
        WHERE l_product = offer.f_product AND l_supplier = offer.f_supplier)""",
        well_stocked,
    ),
    "EXISTS and NOT EXISTS with = and <>": (
        1.8,
        """SELECT s_key, COUNT(*) FROM supplier, line a WHERE s_key = a.l_supplier AND s_country = 3 AND a.l_delay > 0
        AND EXISTS (SELECT 1 FROM line b WHERE b.l_order = a.l_order AND b.l_supplier <> a.l_supplier)
        AND NOT EXISTS (SELECT 1 FROM line c WHERE c.l_order = a.l_order AND c.l_supplier <> a.l_supplier
        AND c.l_delay > 0) GROUP BY s_key""",
        only_one_late,
    ),
    "COUNT(*) of a join on 1 million keys": (
        4,
        "SELECT COUNT(*) FROM fact JOIN dimension ON fact.k = dimension.k",
        lambda t: t.fact.join(t.dimension, on="k").select(pl.len()),
    ),
    "AVG by a text of the joined table": (
        8,
        "SELECT kind, AVG(x) FROM fact JOIN dimension ON fact.k = dimension.k GROUP BY kind",
        lambda t: t.fact.join(t.dimension, on="k").group_by("kind").agg(col("x").mean()),
    ),
}


def compare_sales(bench):
    t = Engines(bench.directory)

    def duck(text):
        return lambda: t.duckdb.sql(text).to_arrow_table()

    for case, (target, text, in_polars) in CASES.items():
        if bench.wants(case):
            frame = in_polars(t)
            bench.compare(case, functools.partial(t.sql, text), {"duckdb": duck(text), "polars": frame.collect}, target)

    if bench.wants(case := "the chain in its worst written order"):
        chain(t)
        bench.compare(case, lambda: t.sql(WORST_CHAIN), {"our best": lambda: t.sql(CHAIN)}, 0.8, rounds=9)
    if bench.wants(case := "FULL JOIN with a range and LIMIT 50"):
        _ = t.line, t.orders
        text = (
            "SELECT l_price, o_day FROM line FULL JOIN orders ON l_order = o_key WHERE l_day BETWEEN 5 AND 50 LIMIT 50"
        )
        bench.compare(case, lambda: t.sql(text), {"duckdb": duck(text)}, 2, same=lambda a, b: len(a) == len(b))


def same_as_tuples(ours, theirs):
    return sorted(zip(*(column.to_pylist() for column in ours.columns))) == sorted(theirs)


def compare_many_tables(bench):
    if not bench.wants(case := "a comma join of 60 tables in shuffled order"):
        return
    db, lite, random = connect(bench.directory / "many"), sqlite3.connect(":memory:"), np.random.default_rng(1)
    for i in range(60):
        rows = ", ".join(f"({a}, {b})" for a, b in enumerate(random.permutation(10)))
        for run in db.execute, lite.execute:
            run(f"CREATE TABLE t{i} (a{i} INT, b{i} INT)")
            run(f"INSERT INTO t{i} VALUES {rows}")
    tables = ", ".join(f"t{i}" for i in random.permutation(60))
    keys = " AND ".join(f"b{i} = a{i + 1}" for i in random.permutation(59))
    text = f"SELECT a0, b59 FROM {tables} WHERE {keys}"
    fresh = (text + " " * n for n in itertools.count())  # Neither engine may find the text in its cache.
    peers = {"sqlite3": lambda: lite.execute(next(fresh)).fetchall()}
    bench.compare(case, lambda: to_arrow(db, next(fresh)), peers, 0.5, rounds=21, same=same_as_tuples)


def compare_indexes(bench):
    lookup, ranged = "WHERE email = … through an index, each text new", "0.1 % of the rows by an indexed range"
    if not (bench.wants(lookup) or bench.wants(ranged)):
        return
    random = np.random.default_rng(2)
    users = pa.table(
        {
            "email": pc.binary_join_element_wise(texts("user", random.permutation(KEYS)), "example.org", "@"),
            "score": random.permutation(KEYS),
            "city": texts("city ", random.integers(0, 500, KEYS)),
            "balance": random.random(KEYS),
        }
    )
    p.write(bench.directory / "users.vrel", users)
    db, lite = connect(bench.directory), sqlite3.connect(bench.directory / "peer.sqlite")
    duck = duckdb.connect(bench.directory / "indexed.duckdb")
    duck.from_arrow(users).create("users")
    lite.execute("CREATE TABLE users (email TEXT, score INT, city TEXT, balance DOUBLE)")
    lite.executemany("INSERT INTO users VALUES (?, ?, ?, ?)", zip(*(column.to_pylist() for column in users.columns)))
    db.execute("CREATE INDEX by_email ON users (email); CREATE INDEX by_score ON users (score) USING BTREE")
    lite.executescript("CREATE INDEX by_email ON users (email); CREATE INDEX by_score ON users (score)")
    duck.execute("CREATE INDEX by_score ON users (score); CHECKPOINT")

    def lookups(run):
        numbers = itertools.count(step=37)
        text = "SELECT score, city FROM users WHERE email = 'user{}@example.org'"
        return lambda: sum(run(text.format(next(numbers))) for _ in range(1000))

    ours = lookups(lambda text: db.execute(text)["columns_dict"]["score"][0])
    bench.compare(lookup, ours, {"sqlite3": lookups(lambda text: lite.execute(text).fetchall()[0][0])}, 1.5)

    text = "SELECT email, score, city, balance FROM users WHERE score BETWEEN 500000 AND 500999"
    peers = {"sqlite3": lambda: lite.execute(text).fetchall(), "duckdb": lambda: duck.sql(text).to_arrow_table()}

    def same(ours, theirs):
        return (same_as_tuples if type(theirs) is list else same_rows)(ours, theirs)

    bench.compare(ranged, lambda: to_arrow(db, text), peers, 8, rounds=21, same=same)


def run(bench):
    compare_sales(bench)
    compare_many_tables(bench)
    compare_indexes(bench)
