"""What holds for all queries: one answer whichever way they run, a clean end wherever they stop, a bounded stack."""

import contextlib
import itertools
import json
import threading

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from stacks import on_a_small_stack

ROWS = 140_000

# Between them they pass through every step of the generic pipeline and every fast path.
QUERIES = [
    "SELECT COUNT(*) FROM t",
    "SELECT k, x FROM t WHERE _id = 70001",
    "SELECT city, x * 2 AS twice FROM t WHERE k < 40 AND LENGTH(note) > 3",
    "SELECT k, note FROM t WHERE x > 900 LIMIT 50 OFFSET 7000",
    "SELECT k, city FROM t ORDER BY x DESC, note LIMIT 20 OFFSET 3",
    "SELECT note FROM t WHERE k < 300 ORDER BY ABS(k - 150), city NULLS FIRST",
    "SELECT COUNT(x), SUM(k), SUM(x / 3), MIN(note), COUNT(DISTINCT k) FROM t WHERE city <> 'c3'",
    "SELECT city, note, AVG(x), COLLECT_LIST(k) FROM t WHERE k < 900 GROUP BY city HAVING COUNT(*) > 9",
    "SELECT k, city, SUM(x) AS s FROM t GROUP BY k, city",
    "SELECT DISTINCT city, k / 100 FROM t LIMIT 3000",
    "SELECT DISTINCT ON (city) city, k FROM t ORDER BY x",
    "SELECT k, RANK() OVER (PARTITION BY city ORDER BY k), SUM(x) OVER (PARTITION BY k ORDER BY x) FROM t",
    "SELECT d.name, COUNT(*), SUM(x) FROM d JOIN t ON t.k = d.k GROUP BY d.name",
    "SELECT t.k, d.k, name FROM t FULL JOIN d ON t.k = d.k AND x < d.k WHERE city IS NULL",
    "SELECT a.k, b.k FROM d a LEFT JOIN d b ON a.k * 200 < b.k WHERE a.k < 900",
    "SELECT name FROM d LEFT ANTI JOIN t ON t.k = d.k AND x > 800",
    "SELECT k FROM t WHERE x < 50 UNION SELECT k FROM d EXCEPT SELECT k + 1 FROM t WHERE x > 990",
    "SELECT k, (SELECT MAX(x) FROM t WHERE t.k = d.k) FROM d WHERE k NOT IN (SELECT k FROM t WHERE x < 20)",
    "SELECT k, (SELECT COUNT(*) FROM t WHERE t.k < d.k) FROM d WHERE k < 60",
    "WITH s AS (SELECT city, SUM(k) AS n FROM t GROUP BY city) SELECT a.city, b.city FROM s a JOIN s b ON a.n < b.n",
    "WITH RECURSIVE r(k) AS (SELECT 700 UNION SELECT t.k / 2 FROM t JOIN r ON t.k = r.k) SELECT k FROM r",
    "SELECT k, part FROM t LATERAL VIEW OUTER EXPLODE(SPLIT(note, '1')) v AS part WHERE x < 100",
]


def make_rows():
    random = np.random.default_rng(8)

    def with_nulls(values):
        return pa.array(values, mask=random.random(ROWS) < 0.03)

    return pa.table(
        {
            "k": with_nulls(random.integers(0, 20_000, ROWS)),
            "x": with_nulls(random.random(ROWS).round(3) * 1000),
            "city": with_nulls(np.char.add("c", random.integers(0, 30, ROWS).astype(str))),
            "note": with_nulls(random.integers(0, 2**60, ROWS).astype(str)),
        }
    )


def open_with(directory, **tables):
    dimension = pa.table({"k": range(0, 21_000, 7), "name": [f"n{i % 11}" for i in range(3000)]})
    for name, rows in {"d": dimension, **tables}.items():
        p.write(directory / f"{name}.vrel", rows)
    return p.Session(directory)


@pytest.fixture(scope="module")
def session(tmp_path_factory):
    return open_with(tmp_path_factory.mktemp("whole"), t=make_rows())


@pytest.fixture(scope="module")
def scattered(tmp_path_factory):
    """Holds the same rows in many segments and side files, some of them by way of updates, among deleted ones."""
    session = open_with(tmp_path_factory.mktemp("scattered"), source=make_rows())
    session.sql("CREATE TABLE t (k INT, x DOUBLE, city TEXT, note TEXT)")
    disguised = "k, x, CASE WHEN city = 'c7' AND k < 2000 THEN 'soon c7' ELSE city END, note"
    for first, end in itertools.pairwise([0, 70_001, 100_000, 125_000, 139_000, 139_900, 139_990, 139_999, ROWS]):
        session.sql(f"INSERT INTO t SELECT {disguised} FROM source LIMIT {end - first} OFFSET {first}")
        session.sql("INSERT INTO t VALUES (7, 999, 'gone', '1111')")
    session.sql("UPDATE t SET city = 'c7' WHERE city = 'soon c7'; DELETE FROM t WHERE city = 'gone'")
    return session


@contextlib.contextmanager
def setting(switch, value, back):
    switch(value)
    try:
        yield
    finally:
        switch(back)


def rounded(batch):
    """Returns the columns without the last digits of floats, which depend on where segments end."""
    columns = [column.cast(pa.float32()) if pa.types.is_floating(column.type) else column for column in batch.columns]
    return pa.record_batch(columns, batch.schema.names)


@pytest.mark.parametrize("query", QUERIES)
@pytest.mark.threads
def test_one_query_many_ways(session, scattered, query):
    answer = session.sql(query)
    answer.validate(full=True)
    assert answer.num_rows > 0
    assert session.describe(query) == [(field.name, str(field.type)) for field in answer.schema]
    assert session.sql(query, fast_paths=False) == answer
    with setting(p.limit_workers, 1, 0):
        assert session.sql(query) == answer
    with setting(p.use_tiny_work_sizes, True, False):
        assert session.sql(query) == answer
    assert rounded(scattered.sql(query)) == rounded(answer)


@pytest.mark.sanitize
@pytest.mark.parametrize("query", QUERIES)
@pytest.mark.parametrize(
    "site, message", [("memory_charge", "query memory budget exceeded"), ("cancel_check", "query cancelled")]
)
def test_stopped_anywhere(tmp_path, query, site, message):
    session = open_with(tmp_path, t=make_rows().slice(0, 3000))
    answer = session.sql(query)
    skip = 0
    while True:
        p.arm_fault(skip, site=site)
        try:
            outcome = session.sql(query)
        except RuntimeError as error:
            outcome = error
        if not p.disarm_fault():
            break
        assert message in str(outcome)
        skip += 1 + skip // 4
    assert outcome == answer
    assert p.bytes_left_charged() == 0


@pytest.mark.parametrize(
    "limit, query, refused",
    [
        ("1", "SELECT k, city FROM t GROUP BY k, city", True),
        ("1", "SELECT city FROM t GROUP BY city", False),
        ("1", "SELECT a.k FROM d a, d b", True),
        ("1", "SELECT COUNT(*) FROM d a, d b", False),
        ("1", "SELECT a.k FROM d a, d b ORDER BY 1 LIMIT 5", False),
        ("1", "SELECT a.k FROM d a, d b ORDER BY 1 LIMIT 5000000", True),
        ("1", "SELECT 1 WHERE EXISTS (SELECT note FROM t GROUP BY note OFFSET 1)", True),
        ("1", "SELECT DISTINCT note FROM t", False),
        ("1", "SELECT 'x' EXCEPT SELECT note FROM t", False),
        ("1", "WITH RECURSIVE r(k) AS (SELECT k FROM d UNION ALL SELECT k FROM r) SELECT 1 FROM r", True),
        (" +1 ", "SELECT note FROM t GROUP BY note", True),
        *(
            (junk, "SELECT note FROM t GROUP BY note", False)
            for junk in ["0", "", "-1", "1 MB", str(2**44), str(2**64 + 1)]
        ),
    ],
)
def test_memory_limit(session, monkeypatch, limit, query, refused):
    monkeypatch.setenv("VREL_QUERY_MEMORY_MB", limit)
    with pytest.raises(RuntimeError, match="query memory budget exceeded: ") if refused else contextlib.nullcontext():
        session.sql(query)


@pytest.mark.parametrize(
    "condition, runs_once",
    [
        ("EXISTS (SELECT 1 FROM t WHERE x > 5 AND t.k = d.k LIMIT 1)", True),
        ("name NOT IN (SELECT city FROM t WHERE d.k + 1 = k)", True),
        ("k IN (SELECT COUNT(*) FROM t JOIN d e ON e.k = t.k WHERE e.k = d.k)", True),
        ("k < (SELECT MAX(x) FROM t WHERE k = d.k ORDER BY 1)", True),
        ("k < (SELECT x FROM t WHERE k = d.k LIMIT 1)", False),
    ],
)
def test_a_subquery_that_hangs_on_one_equality_runs_once(session, condition, runs_once):
    p.arm_fault(1000, site="cancel_check")  # Every run looks at the flag, and d has 3,000 keys.
    with contextlib.nullcontext() if runs_once else pytest.raises(RuntimeError, match="query cancelled"):
        session.sql(f"SELECT 1 FROM d WHERE {condition}")
    p.disarm_fault()


def in_thread(function):
    """Starts the function, and returns another that waits for what it returns or raises."""
    outcome = []

    def run():
        try:
            outcome.append(function())
        except RuntimeError as error:
            outcome.append(error)

    thread = threading.Thread(target=run)
    thread.start()
    return lambda seconds=None: thread.join(seconds) or next(iter(outcome), None)


@pytest.mark.threads
def test_another_thread_cancels(session):
    wait = in_thread(lambda: session.sql("SELECT COUNT(*) FROM t a, t b, t c WHERE a.x + b.x < c.x"))
    while not (outcome := wait(0.01)):
        session.cancel()
    assert str(outcome) == "query cancelled"
    assert session.sql("SELECT COUNT(*) AS n FROM d").to_pylist() == [{"n": 3000}]


@pytest.mark.threads
def test_a_query_that_is_slow_to_bind_sees_one_moment_of_tables_that_never_rest(tmp_path):
    session, writer = open_with(tmp_path), p.Session(tmp_path)
    session.sql("CREATE TABLE a (k INT); CREATE TABLE b (k INT)")
    padding = ", ".join(f"(SELECT {i} + k FROM d LIMIT 1)" for i in range(2000))
    wait = in_thread(lambda: session.sql(f"SELECT (SELECT COUNT(*) FROM a), {padding}, (SELECT COUNT(*) FROM b)"))
    while (row := wait(0)) is None:
        writer.sql("BEGIN; INSERT INTO a VALUES (1); INSERT INTO b VALUES (1); COMMIT")
    assert row.columns[0] == row.columns[-1]


@pytest.mark.threads
def test_variables_belong_to_their_thread(session):
    session.sql("SET VARIABLE mine = 1")
    assert in_thread(lambda: session.sql("SELECT GETVARIABLE('mine') AS v"))().to_pylist() == [{"v": None}]


@pytest.mark.parametrize(
    "query, stage",
    [
        ("SELECT COUNT(1) AS n FROM t", "count_star_metadata"),
        ("SELECT COUNT(k) FROM t", "mmap_aggregation"),
        ("SELECT * FROM (SELECT COUNT(*) FROM t) s", "count_star_metadata"),
        ("SELECT k FROM d WHERE k = (SELECT COUNT(*) FROM t)", "count_star_metadata"),
        ("SELECT COUNT(*) FROM (SELECT k FROM d) s", "generic_executor"),
        ("SELECT k FROM t WHERE _id = 5", "id_point_lookup"),
        ("SELECT k FROM t WHERE _id = 0", "generic_executor"),
        ("SELECT 1 FROM (SELECT k FROM t WHERE _id = 5) s JOIN d ON s.k = d.k", "hash_join"),
        ("SELECT 1 FROM (SELECT COUNT(*) AS n FROM t) s JOIN d ON n = k", "hash_join"),
        ("SELECT 1 FROM d LATERAL VIEW EXPLODE(name) v AS part", "hash_join"),
        ("WITH c AS (SELECT COUNT(*) FROM t) SELECT * FROM C", "cte_inline"),
        ("WITH c AS (SHOW TABLES) SELECT * FROM c", "cte_materialize"),
        ("WITH c(n) AS (SELECT 1) SELECT * FROM c", "cte_materialize"),
        ("WITH c AS (SELECT 1 AS n) SELECT * FROM c WHERE n IN (SELECT n FROM c)", "cte_materialize"),
        ("WITH c AS (SELECT 1) SELECT COUNT(*) FROM t", "count_star_metadata"),
        ("WITH RECURSIVE c AS (SELECT 1) SELECT * FROM c", "cte_recursive"),
    ],
)
def test_stage(session, query, stage):
    assert session.stage(query, parsed=True) == stage


def test_describing_runs_nothing(session):
    failing = "SELECT k / 0, (SELECT note FROM t) AS many FROM d"
    assert session.describe(failing) == [("expr", "int64"), ("many", "string")]
    with pytest.raises(RuntimeError):
        session.describe("DROP TABLE d")
    assert session.sql("SELECT k FROM d LIMIT 1").num_rows == 1


def test_without_from_counts_and_joins_start_from_the_current_table(tmp_path):
    session = open_with(tmp_path)
    session.use_table("d")
    queries = ["SELECT COUNT(*) AS n", 'SELECT COUNT(k) AS n FROM "default"', "SELECT COUNT(*) AS n JOIN d e ON k = k"]
    for query in queries:
        assert session.sql(query).to_pylist() == [{"n": 3000}]


def test_a_stored_view_may_limit_its_row_numbers(tmp_path):
    session = open_with(tmp_path)
    session.sql("CREATE VIEW v AS SELECT k, ROW_NUMBER() OVER (PARTITION BY name ORDER BY k) AS Place FROM d")
    [file] = tmp_path.glob("*view*")
    file.write_text(file.read_text().replace('_limit":null', '_limit":["place",2]'))
    assert session.sql("SELECT k FROM v")["k"].to_pylist() == list(range(0, 22 * 7, 7))


EXPLODED = {"expr": {"Column": "name"}, "table_alias": "x", "column_alias": "e", "outer": False}
UNKNOWN_READER = {"func": "NOPE", "file": "f", "options": [], "alias": None}


@pytest.mark.parametrize(
    ("clause", "stored", "message"),
    [
        ("columns", [], "The select list leaves no column to show"),
        ("from", {"LateralExplode": EXPLODED}, "LATERAL VIEW requires a base FROM source"),
        ("from", {"Subquery": {"stmt": "ShowTables", "alias": "s"}}, "Subquery must be SELECT or set operation"),
        ("from", {"TableFunction": UNKNOWN_READER}, "Unknown table function: NOPE"),
    ],
)
def test_a_stored_view_that_no_text_parses_to_is_refused(tmp_path, clause, stored, message):
    session = open_with(tmp_path)
    session.sql("CREATE VIEW v AS SELECT k FROM d")
    [file] = tmp_path.glob("*view*")
    catalog = json.loads(file.read_text())
    catalog["views"]["v"][clause] = stored
    file.write_text(json.dumps(catalog))
    with pytest.raises(RuntimeError, match=message):
        session.sql("SELECT * FROM v")


def nested(depth, around):
    query = "SELECT k FROM one"
    for level in range(depth):
        query = around.format(query, level, level + 1)
    return query


def with_list(length, body):
    names = ", ".join(f"c{i + 1} AS ({body.format(f'c{i}')})" for i in range(length))
    return f"WITH c0 AS (SELECT k FROM one), {names} SELECT k FROM c{length}"


LARGE_QUERIES = {
    "derived tables": nested(495, "SELECT k + 0 AS k FROM ({}) s WHERE k * 1 > 0"),
    "grouped tables": nested(495, "SELECT MAX(k) AS k FROM ({}) s GROUP BY k"),
    "joined tables": nested(495, "SELECT s.k FROM one JOIN ({}) s ON s.k = one.k"),
    "set operations": nested(495, "SELECT k FROM ({} INTERSECT ALL SELECT 1) s"),
    "scalar subqueries": nested(495, "SELECT ({}) AS k"),
    "IN": nested(495, "SELECT k FROM one WHERE k IN ({})"),
    "keyed EXISTS": nested(495, "SELECT k FROM one t{1} WHERE EXISTS ({0}) AND k = t{2}.k"),
    "repeated EXISTS": nested(495, "SELECT k FROM one t{1} WHERE EXISTS ({0}) AND k <= t{2}.k"),
    "WITH": with_list(490, "SELECT k FROM {} WHERE k > 0"),
    "WITH, each read twice": with_list(490, "SELECT a.k FROM {0} a, {0} b"),
    "joins": "SELECT one.k FROM one" + "".join(f" JOIN one t{i} ON t{i}.k = one.k" for i in range(2000)),
    "unions": " UNION ".join(["SELECT k FROM one"] * 5000) + " INTERSECT ALL SELECT 1" * 2000,
}


@pytest.mark.parametrize("name", LARGE_QUERIES)
def test_whatever_parses_runs_on_a_small_stack(tmp_path, name):
    session = open_with(tmp_path, one=pa.table({"k": [1]}))
    assert on_a_small_stack(session.sql, LARGE_QUERIES[name]).to_pylist() == [{"k": 1}]


def test_depths_that_add_up_are_refused(tmp_path):
    session = open_with(tmp_path, one=pa.table({"k": [1]}))
    query = with_list(200, nested(200, "SELECT k FROM ({}) s").replace("one", "{}"))
    with pytest.raises(RuntimeError, match="^Statement is nested too deeply$"):
        on_a_small_stack(session.sql, query)


@pytest.mark.parametrize(
    "query",
    [
        "SELECT body FROM file GROUP BY body",
        "SELECT body FROM file GROUP BY name",
        "SELECT MAX(body) FROM file",
        "SELECT MAX(body) OVER () FROM file",
        "SELECT head FROM file UNION SELECT body FROM file",
    ],
)
def test_blobs_keep_their_type(tmp_path, query):
    database = p.Database(str(tmp_path))
    table = database.create("file", {"name": "String", "head": "Binary", "body": "Blob"})
    table.insert([{"name": "a", "head": b"bytes", "body": b"bytes"}])
    session = database.session()
    assert session.sql(query).column(0) == pa.array([b"bytes"], pa.large_binary())
    assert session.describe(query)[0][1] == "large_binary"
