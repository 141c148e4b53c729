"""What EXPLAIN prints, which path EXPLAIN ANALYZE reports, and the feedback that it leaves."""

import os
import re
import struct
import textwrap

import pytest
from connections import Connection
from processes import in_other_process

from _core import VrelStorage

INDEXES = "a ON t (a) USING BTREE", "b ON t (b) USING BTREE", "h ON t (h) USING HASH", "xyz ON t (x, y, z) USING BTREE"


def explain(connection, text):
    return re.sub(r"\d+\.\d{3}ms", "…ms", connection.sql(f"EXPLAIN {text}")[0][0].as_py())


def make_database(directory):
    connection = Connection(directory)
    connection.db.create_table("t", dict.fromkeys("abhxyz", "int64") | {"s": "text"})
    columns = {name: [i % values for i in range(1000)] for name, values in zip("abhxyz", [1000, 10, 50, 2, 5, 7])}
    connection.db.store_columnar(columns | {"s": [f"s{i % 20}" for i in range(1000)]})
    for index in INDEXES:
        connection.sql(f"CREATE INDEX {index}")
    connection.sql(
        "CREATE TABLE d (k INT, s TEXT, w INT); INSERT INTO d VALUES (1, 's1', 5), (2, 's2', 5), (3, 's3', 6)"
    )
    connection.sql("CREATE VIEW v AS SELECT k FROM d")
    return connection


@pytest.fixture(scope="module")
def shared(tmp_path_factory):
    return make_database(tmp_path_factory.mktemp("shared"))


@pytest.fixture
def connection(tmp_path):
    return make_database(tmp_path)


WHOLE_TEXTS = {
    "SELECT * FROM t": """
        Query Plan:
          Scan: table=t
            Rows: ~1000
            Columns: 7
          Chosen Plan: OlapFullScan (estimated_cost=10000.000, estimated_rows=10000.0, stats=default)
            Planning Time: …ms
            Candidate: sequential-scan cost=10000.000 rows=10000.0 [chosen]
          Output: *""",
    "SELECT a AS n, s FROM t u WHERE a = 1 AND b > 5 ORDER BY s DESC, 1 LIMIT 5 OFFSET 1": """
        Query Plan:
          Scan: table=t AS u
            Rows: ~1000
            Columns: 7
          Chosen Plan: OltpIndexLookup { column: "a", lookup_type: Equality } (estimated_cost=19.166, estimated_rows=6.0, stats=default)
            Planning Time: …ms
            Index Spec: preds=[a=Eq(Int64(1)), b=Gt(Int64(5))] composite=None covering_scan=true skip_residual_filter=false
            Candidate: sequential-filtered-scan cost=4760.204 rows=6.0
            Candidate: index-scan(a) cost=19.166 rows=6.0 [chosen]
            Candidate: index-range-scan(b) cost=19.166 rows=6.0
            Candidate: index-intersection cost=19.428 rows=6.0
          Filter: WHERE <predicate>
          Sort: s DESC, 1 ASC
          Limit: 5
          Offset: 1
          Output: a AS n, s""",  # noqa: E501
    """SELECT s, COUNT(*), SUM(v) AS total, v + 1, RANK() OVER (ORDER BY s) FROM nowhere LEFT JOIN (SELECT 1) q ON a = b
       CROSS JOIN d x LATERAL VIEW EXPLODE(s) e AS part GROUP BY s, v HAVING COUNT(*) > 1""": """
        Query Plan:
          Scan: table=nowhere
          LEFT JOIN: (subquery) q
          CROSS JOIN: d
          CROSS JOIN: LATERAL VIEW EXPLODE AS e
          GroupBy: s, v
          Filter: HAVING <predicate>
          Output: s, COUNT(*), SUM(v), <expr>, RANK""",
    "SELECT * EXCLUDE (a, b) FROM 'f.csv' f": "Query Plan:\n  DirectFile: 'f.csv' AS f\n  Output: * EXCLUDE (a, b)",
    "SELECT 1 AS n FROM read_csv('f.csv')": "Query Plan:\n  Scan: READ_CSV('f.csv')\n  Output: n",
    "SELECT k FROM v JOIN v w ON v.k = w.k GROUP BY k ORDER BY count(*) DESC": """
        Query Plan:
          Scan: subquery AS v
          INNER JOIN: (subquery) w
          GroupBy: k
          Sort: COUNT(*) DESC
          Output: k""",
    """SELECT * REPLACE (1 AS a), COLUMNS('^b') FROM topk_distance(e, [1], 3, 'l2') n
       LATERAL VIEW POSEXPLODE(s) p AS i, part LATERAL VIEW STACK(1, 2) q AS x""": """
        Query Plan:
          Scan: topk_distance(e, k=3, metric='l2') AS n
          CROSS JOIN: LATERAL VIEW POSEXPLODE AS p
          CROSS JOIN: LATERAL VIEW STACK AS q
          Output: * REPLACE (a), COLUMNS('^b')""",
    "SELECT 1 UNION SELECT 2": "Query Plan:\n  Union",
    "INSERT INTO d VALUES (1), (2)": "Query Plan:\n  Insert: table=d, rows=2",
    "INSERT INTO d SELECT 1": "Query Plan:\n  InsertSelect: table=d",
    "CREATE TABLE c AS SELECT 1": "Query Plan:\n  CreateTableAs: table=c",
    "UPDATE t SET a = 1": "Query Plan:\n  Update: table=t",
    "DELETE FROM t": "Query Plan:\n  Delete: table=t",
    "WITH c AS (SELECT 1) SELECT * FROM c": "Query Plan:\n  CTE: c",
    "CREATE TABLE t (a INT)": "Query Plan: Discriminant(4)",
}


@pytest.mark.parametrize("statement", WHOLE_TEXTS)
def test_the_whole_text(shared, statement):
    assert explain(shared, statement) == textwrap.dedent(WHOLE_TEXTS[statement]).strip()


# The rest of a query, and lines that its plan has.
PLANS = {
    "COUNT(*) FROM t WHERE a = 1": ["OlapAggregation (estimated_cost=0.000, estimated_rows=0.0"],
    "* FROM t WHERE _id = 42": ["OltpPrimaryKey { id_value: 42 } (estimated_cost=0.000"],
    "* FROM t WHERE 42 = _id": ["sequential-filtered-scan cost=10000.000 rows=100.0 [chosen]"],
    "_id, h FROM t WHERE h = 3": ["index-scan(h) cost=141.500 rows=100.0 [chosen]", "scan cost=4750.000"],
    "* FROM t WHERE h > 3": ["OlapFilteredScan", "rows=3000.0 [chosen]\n  Filter"],
    "* FROM t WHERE a = 1 AND a = 2": [
        "index-scan(a) cost=7.125 rows=1.0 [chosen]\n    Candidate: index-scan(a) cost=7"
    ],
    "* FROM t WHERE a = 1 OR b = 2": ["index-union(deduplicated) cost=10.625 rows=2.0 [chosen]", "preds=[] "],
    "* FROM t WHERE a = 1 OR s = 'x'": ["sequential-filtered-scan cost=10000.000 rows=2.0 [chosen]\n  Filter"],
    "* FROM t WHERE a NOT IN (1, 2)": [
        "index-scan(a) cost=629.000 rows=200.0",
        "preds=[] composite=None covering_scan=f",
    ],
    "* FROM t WHERE a IN (1, 2) AND 5 < b": ["preds=[a=In([Int64(1), Int64(2)]), b=Gt(Int64(5))]"],
    "* FROM t WHERE x = 1 AND y = 2 AND z > 3": [
        '{ column: "z", lookup_type: CompositeRange }',
        "composite-prefix-range(x,y,z) cost=4.750 rows=0.3",
        'composite=Some(["x", "y", "z"]) covering_scan=false skip_residual_filter=false',
    ],
    "* FROM t WHERE x = 1 AND y = 2 AND z = 3": [
        "composite-index-scan(x,y,z)",
        '"x", lookup_type: Equality',
        "filter=true",
    ],
    "* FROM t WHERE x = 1": ["composite-prefix-scan(x) cost=254.000", '"y", lookup_type: CompositePrefix'],
    "* FROM t WHERE a > 1 ORDER BY a": ["index-range-scan(a) cost=9379.000", "scan cost=12401.910"],
    "* FROM t WHERE a > 1 ORDER BY a DESC": ["index-range-scan(a) cost=11780.910"],
}


@pytest.mark.parametrize("query", PLANS)
def test_candidates_and_costs(shared, query):
    text = explain(shared, f"SELECT {query}")
    assert [part for part in PLANS[query] if part not in text] == [], text


def test_zone_maps_and_statistics_refine_the_estimates(connection):
    connection.db.create_table("long", {"n": "int64"})
    connection.db.store_columnar({"n": list(range(140_000))})
    connection.sql("ANALYZE long; ANALYZE t")
    assert "zone-map-scan(1/3) cost=65536.000 rows=9.0" in explain(
        connection, "SELECT * FROM long WHERE n BETWEEN 1 AND 10"
    )
    rows = {
        "b = 3": 100,
        "b <> 3": 900,
        "NOT h IN (1, 2)": 960,
        "a IS NULL": 0,
        "s LIKE 'x%' OR b = 3": 190,
        "(b = 3)": 500,
    }
    for where, expected in (rows | {"a < 250": 250, "250 > a": 250, "a BETWEEN 0 AND 333 AND x = 1": 166.7}).items():
        estimate = re.search(
            r"estimated_rows=(.*), stats=available", explain(connection, f"SELECT * FROM t WHERE {where}")
        )
        assert float(estimate[1]) == pytest.approx(expected, abs=1), where
    connection.sql("DELETE FROM t WHERE a = 1")
    assert "stats=default" in explain(connection, "SELECT * FROM t")


STAGES = {
    "SELECT s FROM t WHERE a = 5": "index_accelerated_read",
    "SELECT s FROM t WHERE a = 5 OR h = 6": "index_accelerated_read",
    "SELECT s FROM t WHERE a < 398 AND a >= 0": "index_accelerated_read",
    "SELECT s FROM t WHERE a < 399 AND a >= 0": "generic_executor\n  Plan Divergence: plan chose index access",
    "SELECT s FROM t WHERE s = 's1'": "generic_executor\n  Actual Rows: 50",
    "SELECT COUNT(*) FROM t JOIN d ON b = k": "join_count_fast_path",
    "SELECT COUNT(1) FROM t RIGHT JOIN d ON b = k WHERE w = 5": "join_count_fast_path",
    "SELECT COUNT(*) FROM t CROSS JOIN d WHERE w = 5 AND b < 3": "join_count_fast_path",
    "SELECT COUNT(*) FROM t CROSS JOIN d": "hash_join",
    "SELECT COUNT(*) FROM t LEFT JOIN d ON b = k WHERE w IS NULL": "hash_join",
    "SELECT COUNT(*) FROM t JOIN d ON b = k WHERE a < w": "hash_join",
    "SELECT d.s, COUNT(*), AVG(a) FROM t JOIN d ON b = k GROUP BY d.s ORDER BY 1": "join_preaggregated_dimension",
    "SELECT d.s, COUNT(*) FROM t JOIN d ON b = w GROUP BY d.s": "hash_join",
    "SELECT d.s, SUM(w) FROM t JOIN d ON b = k GROUP BY d.s": "hash_join",
    "SELECT t.s, COUNT(*) FROM t JOIN d ON t.s = d.s GROUP BY t.s": "join_groupby_count_pushdown",
    "SELECT t.s, COUNT(*) AS n FROM t JOIN d ON t.s = d.s GROUP BY t.s ORDER BY n, t.s": "join_groupby_count_pushdown",
    "SELECT t.s, SUM(a) FROM t JOIN d ON t.s = d.s GROUP BY t.s": "hash_join",
    "SELECT a, w FROM t FULL JOIN d ON b = k WHERE a BETWEEN 5 AND 50 AND w = 5 LIMIT 5": "join_bounded_full_outer",
    "SELECT a, w FROM t FULL JOIN d ON b = k WHERE a > 5 AND h < 3 LIMIT 5": "hash_join",
    "SELECT k FROM d WHERE EXISTS (SELECT 1 FROM t WHERE t.b = d.k AND t.a <> d.w)": "generic_executor",
}


@pytest.mark.parametrize("query", STAGES)
def test_the_path_that_answered(connection, query):
    assert f"  Actual Path: {STAGES[query]}" in explain(connection, f"ANALYZE {query}")


@pytest.mark.parametrize(
    "first, operator, rest, is_counted",
    [
        ("a BETWEEN 0 AND 14", "EXCEPT", "", True),
        ("a BETWEEN 0 AND 14", "INTERSECT", "", True),
        ("a BETWEEN 0 AND 44", "UNION ALL", "ORDER BY s DESC LIMIT 9 OFFSET 2", True),
        ("3 = a", "UNION", "ORDER BY s", True),
        ("a BETWEEN 0 AND 14", "EXCEPT ALL", "", False),
        ("a NOT BETWEEN 0 AND 14", "EXCEPT", "", False),
        ("b BETWEEN 0 AND 4", "INTERSECT", "", False),
        ("a BETWEEN 0 AND 44", "UNION ALL", "ORDER BY s", False),
    ],
)
def test_set_operations_over_two_ranges_are_answered_from_counts(shared, first, operator, rest, is_counted):
    query = f"SELECT s FROM t WHERE {first} {operator} SELECT s FROM t WHERE a BETWEEN 8 AND 21 {rest}"
    # Counting records no stage, since it runs no SELECT. A condition in parentheses is never counted.
    uncounted = query.replace(first, f"({first})")
    assert ("Actual Path: \n" in explain(shared, f"ANALYZE {query}")) == is_counted
    assert "Actual Path: \n" not in explain(shared, f"ANALYZE {uncounted}")
    texts, expected = (shared.sql(text)["s"].to_pylist() for text in (query, uncounted))
    assert texts == (sorted(expected) if is_counted and not rest else expected) != []


def test_analyze_runs_the_statement_in_the_open_transaction(connection):
    connection.sql("BEGIN")
    assert explain(connection, "ANALYZE DELETE FROM d").endswith("Actual Rows: 1")
    assert connection.sql("SELECT k FROM d").num_rows == 0
    connection.sql("ROLLBACK")
    assert connection.sql("SELECT k FROM d").num_rows == 3
    with pytest.raises(RuntimeError, match="Table 'nowhere' does not exist"):
        explain(connection, "ANALYZE SELECT nmae FROM nowhere")


QUERY = "SELECT * FROM t WHERE a = 7"


def text(value):
    return struct.pack("<Q", len(value)) + value


def feedback_file(host, fingerprint, version=3, route=0):
    """Says that the lookup finds twice the rows that were expected, and that a scan takes 1 µs for 100 of its cost."""
    means = b"".join(struct.pack("<ddQ", *group) for group in [(100, 200, 1), (100, 1, 1), (0, 0, 0), (0, 0, 0)])
    entry = fingerprint + struct.pack("<I", route) + text(b"a") + struct.pack("<I", 0) + means
    return struct.pack("<I", version) + text(host) + struct.pack("<Q", 1) + entry


@pytest.mark.sanitize
def test_feedback_is_recorded_and_read_back_or_ignored(tmp_path):
    def in_new_process(statement):
        return in_other_process(lambda: explain(Connection(tmp_path), statement))

    in_other_process(lambda: make_database(tmp_path).db.close())
    assert in_new_process(f"ANALYZE {QUERY}").endswith("Actual Rows: 1\n  Feedback Recorded: yes")
    path = tmp_path / "t.vrel.plan_feedback"
    host = f"linux/{os.uname().machine}/{len(os.sched_getaffinity(0))}".encode()
    head = struct.pack("<I", 3) + text(host) + struct.pack("<Q", 1)
    recorded = path.read_bytes()
    assert recorded.startswith(head)
    fingerprint = recorded[len(head) :][:8]
    rows, scans, lookups, _ = struct.iter_unpack("<ddQ", recorded[-96:])
    assert (rows, scans[2], lookups[::2]) == ((100, 1, 1), 0, (316.5, 1))

    whole = feedback_file(host, fingerprint)
    path.write_bytes(whole)
    plan = in_new_process(QUERY)
    assert "Feedback: applied" in plan and "cost=100.000 rows=100.0 [chosen]" in plan and "(a) cost=633.000" in plan
    assert "Actual Path: generic_executor\n  Actual Rows" in in_new_process(f"ANALYZE {QUERY}")
    assert "Feedback" not in in_new_process(QUERY + "0")

    unreadable = [whole[:length] for length in (0, 7, 40, len(whole) - 1)] + [whole.replace(text(b"a"), text(b"\xff"))]
    unreadable += [head[:-8] + b"\xff" * 8 + whole[len(head) :], feedback_file(b"other/host/1", fingerprint)]
    for damaged in [
        *unreadable,
        feedback_file(host, fingerprint, version=2),
        feedback_file(host, fingerprint, route=7),
    ]:
        path.write_bytes(damaged)
        assert "Feedback" not in in_new_process(QUERY)


@pytest.mark.parametrize("change", ["ALTER TABLE t ADD COLUMN more INT", "DROP TABLE t; CREATE TABLE t (a INT)"])
def test_feedback_goes_with_the_shape_of_its_table(connection, tmp_path, change):
    explain(connection, f"ANALYZE {QUERY}")
    assert "Feedback: applied" in explain(connection, QUERY)
    connection.sql(change)
    assert "Feedback" not in explain(connection, QUERY) and not list(tmp_path.glob("*feedback"))


def test_a_table_keeps_the_feedback_of_256_statements_with_the_most_samples(connection):
    for key in [7, *range(300)]:
        explain(connection, f"ANALYZE SELECT * FROM t WHERE a = {key}")
    assert sum("Feedback" in explain(connection, f"SELECT * FROM t WHERE a = {key}") for key in range(300)) == 256
    assert "Feedback" in explain(connection, QUERY)


def test_a_table_in_memory_keeps_its_feedback_there(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    db = VrelStorage("quorvane_memory:planner/main.vrel")
    db.execute(f"CREATE TABLE t (a INT); EXPLAIN ANALYZE {QUERY}")
    assert "Feedback: applied" in db.execute(f"EXPLAIN {QUERY}")["columns_dict"]["plan"][0]
    assert not list(tmp_path.iterdir())
