"""Queries over ten million rows, from SQL text to Arrow, against duckdb on its own file and polars in memory."""

import functools
import subprocess
import sys

import duckdb
import numpy as np
import polars as pl
import pyarrow as pa
import pyarrow.compute as pc
import vrel_probe as p
from polars import col

from bench.harness import connect, same_rows, to_arrow

ROWS = 10_000_000
KEYS = 1_000_000
FIRST_QUERY = "SELECT city, COUNT(*), SUM(x) FROM t WHERE a BETWEEN 10 AND 500000 AND b > 3 GROUP BY city"


def make_facts(random):
    cities = pa.array([f"city_{i:03d}" for i in range(500)])
    users = pa.array([f"user-{i * 2654435761 % 2**32:08x}" for i in range(KEYS)])
    uid = random.integers(0, KEYS, ROWS)
    return {
        "a": random.integers(0, KEYS, ROWS),
        "b": random.integers(0, 10, ROWS),
        "x": random.random(ROWS) * 1000,
        "city": cities.take(random.integers(0, 500, ROWS)),
        "uid": uid,
        "usr": users.take(uid),
        "wide": random.permutation(ROWS) * 7919,
    }


def make_dimension(random):
    i = np.arange(KEYS)
    return {"k": i * 7 % KEYS, "y": (i % 100).astype(float), "kind": i % 50}


def make_documents(random):
    def numbers(most):
        return pa.array(random.integers(0, most, KEYS)).cast(pa.string())

    pieces = '{"id": ', numbers(KEYS), ', "tags": ["a", "b"], "user": {"name": "n', numbers(1000), '"}, "city": "c'
    return {"doc": pc.binary_join_element_wise(*pieces, numbers(500), '"}', "")}


class Engines:
    """Gives all three engines a table when a case first needs it."""

    MAKERS = {"t": make_facts, "dim": make_dimension, "docs": make_documents}

    def __init__(self, directory):
        self.directory = directory
        self.sql = functools.partial(to_arrow, connect(directory))
        self.duckdb = duckdb.connect(directory / "peer.duckdb")

    @functools.cache
    def frame(self, name):
        table = pa.table(self.MAKERS[name](np.random.default_rng(7)))
        p.write(self.directory / f"{name}.vrel", table)
        table = table.add_column(0, "_id", pa.array(np.arange(1, len(table) + 1)))
        self.duckdb.register("source", table)
        self.duckdb.execute(f"CREATE TABLE {name} AS FROM source; CHECKPOINT")
        self.duckdb.unregister("source")
        frame = pl.from_arrow(table)
        return (frame.with_columns(col("city").cast(pl.Categorical)) if name == "t" else frame).lazy()


def same_answer(ours, theirs, ordered):
    if type(theirs) is pl.DataFrame:
        theirs = theirs.cast({pl.Categorical: pl.String})
    return same_rows(ours, theirs, ordered)


def joined(t, dim):
    return t.join(dim, left_on="uid", right_on="k")


# Each case has a target, our text, and the same for polars, as a function of the tables that it names.
CASES = {
    "two filters, COUNT and SUM by 500 texts": (
        3,
        FIRST_QUERY,
        lambda t: t.filter(col("a").is_between(10, 500000), col("b") > 3).group_by("city").agg(pl.len(), pl.sum("x")),
    ),
    "SUM by 1 million integers": (
        2.5,
        "SELECT uid, SUM(x) FROM t GROUP BY uid",
        lambda t: t.group_by("uid").agg(pl.sum("x")),
    ),
    "SUM by 1 million texts": (
        4,
        "SELECT usr, SUM(x) FROM t GROUP BY usr",
        lambda t: t.group_by("usr").agg(pl.sum("x")),
    ),
    "SUM by two keys": (
        2,
        "SELECT city, b, SUM(x) FROM t GROUP BY city, b",
        lambda t: t.group_by("city", "b").agg(pl.sum("x")),
    ),
    "COUNT(DISTINCT user) by city": (
        4,
        "SELECT city, COUNT(DISTINCT uid) FROM t GROUP BY city",
        lambda t: t.group_by("city").agg(pl.n_unique("uid")),
    ),
    "SUM, AVG, MIN, MAX of four columns": (
        1.5,
        "SELECT SUM(a), AVG(x), MIN(uid), MAX(wide) FROM t",
        lambda t: t.select(pl.sum("a"), pl.mean("x"), pl.min("uid"), pl.max("wide")),
    ),
    "SELECT * for 1 % of the rows": (
        1.2,
        "SELECT * FROM t WHERE a BETWEEN 10 AND 10009",
        lambda t: t.filter(col("a").is_between(10, 10009)),
    ),
    "ORDER BY x DESC LIMIT 10": (
        10,
        "SELECT * FROM t ORDER BY x DESC LIMIT 10",
        lambda t: t.sort("x", descending=True).head(10),
    ),
    "one column sorted": (1, "SELECT x FROM t ORDER BY x", lambda t: t.select("x").sort("x")),
    "join with 1 million keys: a sum": (
        1.7,
        "SELECT COUNT(*), SUM(t.x + dim.y) FROM t JOIN dim ON t.uid = dim.k",
        lambda t, dim: joined(t, dim).select(pl.len(), (col("x") + col("y")).sum()),
    ),
    "join with 1 million keys: the rows": (
        1.7,
        "SELECT t.wide, dim.y FROM t JOIN dim ON t.uid = dim.k",
        lambda t, dim: joined(t, dim).select("wide", "y"),
    ),
    "join with 1 million keys: groups by the small table": (
        1.7,
        "SELECT dim.kind, SUM(t.x) FROM t JOIN dim ON t.uid = dim.k GROUP BY dim.kind",
        lambda t, dim: joined(t, dim).group_by("kind").agg(pl.sum("x")),
    ),
    "SELECT DISTINCT of two columns": (2, "SELECT DISTINCT city, b FROM t", lambda t: t.select("city", "b").unique()),
    "UNION of two ranges": (
        2,
        "SELECT uid FROM t WHERE a < 300000 UNION SELECT uid FROM t WHERE a > 700000",
        lambda t: pl.concat([t.filter(col("a") < 300000), t.filter(col("a") > 700000)]).select("uid").unique(),
    ),
    "ROW_NUMBER and running SUM in 500 partitions": (
        2.5,
        "SELECT wide, ROW_NUMBER() OVER (PARTITION BY city ORDER BY wide) AS n, "
        "SUM(x) OVER (PARTITION BY city ORDER BY wide) AS s FROM t",
        lambda t: t.select(
            "wide",
            col("wide").rank("ordinal").over("city").alias("n"),
            col("x").cum_sum().over("city", order_by="wide"),
        ),
    ),
    "EXISTS, 1 million outer rows": (
        1,
        "SELECT k FROM dim WHERE EXISTS (SELECT 1 FROM t WHERE t.uid = dim.k AND t.b = 3)",
        lambda t, dim: dim.join(t.filter(col("b") == 3), left_on="k", right_on="uid", how="semi").select("k"),
    ),
    "a correlated MAX, 1 million outer rows": (
        1,
        "SELECT k, (SELECT MAX(x) FROM t WHERE t.uid = dim.k) FROM dim",
        lambda t, dim: dim.join(t.group_by("uid").agg(pl.max("x")), left_on="k", right_on="uid", how="left").select(
            "k", "x"
        ),
    ),
}


def compare_with_both(bench, engines, case, target, text, in_polars):
    plan = in_polars(*map(engines.frame, in_polars.__code__.co_varnames))
    bench.compare(
        case,
        lambda: engines.sql(text),
        {"duckdb": lambda: engines.duckdb.sql(text).to_arrow_table(), "polars": plan.collect},
        target,
        same=functools.partial(same_answer, ordered="FROM t ORDER BY" in text),
    )


def compare_json(bench, engines, case):
    engines.frame("docs")
    text = "SELECT GET_JSON_OBJECT(doc, '$.user.name') AS name, GET_JSON_OBJECT(doc, '$.city') AS city FROM docs"
    theirs = text.replace("GET_JSON_OBJECT", "json_extract_string")
    peers = {"duckdb": lambda: engines.duckdb.sql(theirs).to_arrow_table()}
    bench.compare(case, lambda: engines.sql(text), peers, 1.5)


def compare_look_ups(bench, engines, case):
    engines.frame("t")
    ids = np.random.default_rng(7).integers(1, ROWS, (5, 1000))

    def each_text_new(run):
        rounds = iter(ids)
        return lambda: [run(f"SELECT * FROM t WHERE _id = {id}") for id in next(rounds)]

    peers = {"duckdb": each_text_new(lambda text: engines.duckdb.sql(text).to_arrow_table())}
    bench.compare(
        case, each_text_new(engines.sql), peers, 10, same=lambda a, b: all(map(same_rows, a[:20], b))
    )


def compare_first_queries(bench, engines, case, text=FIRST_QUERY):
    """Times opening and asking in a process that has started, and imported its modules, beforehand."""
    engines.frame("t")
    engines.duckdb.close()
    our_file, peer_file = str(engines.directory / "main.vrel"), str(engines.directory / "peer.duckdb")
    steps = {
        "ours": ("_core", f"_core.VrelStorage({our_file!r}).execute({text!r})['columns_dict']['city']"),
        "duckdb": ("duckdb", f"duckdb.connect({peer_file!r}, True).execute({text!r}).fetchall()"),
    }
    processes = []

    def start(name):
        module, ask = steps[name]
        code = f"import pyarrow, {module}\nprint(flush=True)\ninput()\nprint(len({ask}), flush=True)"
        processes.append(subprocess.Popen([sys.executable, "-c", code], stdin=subprocess.PIPE, stdout=subprocess.PIPE))
        processes[-1].stdout.readline()

    def ask():
        processes[-1].stdin.write(b"\n")
        processes[-1].stdin.flush()
        return int(processes[-1].stdout.readline())

    bench.compare(case, ask, {"duckdb": ask}, 10, before=start)
    for process in processes:
        process.communicate()


def measure_memory(bench, engines, case):
    engines.frame("t")
    bench.memory(case, lambda: engines.sql("SELECT city, SUM(x), MAX(usr) FROM t GROUP BY city"), 500)


OTHERS = {
    "two JSON paths of one column, 1 million rows": compare_json,
    "1,000 times _id = …, each text new": compare_look_ups,
    "memory of grouping by city": measure_memory,
    "first query of a fresh process": compare_first_queries,
}


def run(bench):
    engines = Engines(bench.directory)
    for case in filter(bench.wants, CASES):
        compare_with_both(bench, engines, case, *CASES[case])
    for case in filter(bench.wants, OTHERS):
        OTHERS[case](bench, engines, case)
