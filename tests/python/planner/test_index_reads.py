"""A query gives the same rows through indexes as without them."""

import datetime
import random

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection
from processes import in_other_process

# Each column's type, and the literal of its n-th value.
COLUMNS = {
    "a": ("INT", lambda n: str(n)),
    "b": ("INT", lambda n: str(n % 4)),
    "f": ("DOUBLE", lambda n: ["0.0", "-0.0", "2.5"][n] if n < 3 else str(n / 2)),
    "s": ("TEXT", lambda n: f"'{'x' * (n % 3)}{n}'"),
    "d": ("DATE", lambda n: f"'{datetime.date(2024, 1, 1) + datetime.timedelta(n)}'"),
    "yes": ("BOOLEAN", lambda n: str(n == 0).lower()),
}
SELECTS = [
    "SELECT * FROM {t} WHERE {where}",
    "SELECT a, _id, s AS text FROM {t} WHERE {where}",
    "SELECT DISTINCT b FROM {t} WHERE {where}",
    "SELECT f, d FROM {t} x WHERE {where} ORDER BY s DESC, _id LIMIT 3 OFFSET 1",
    "SELECT SUM(a) + 1, COUNT(*) FROM {t} WHERE {where}",
    "SELECT a, ROW_NUMBER() OVER (ORDER BY _id) FROM {t} WHERE {where}",
]


def literal(rng, column):
    return COLUMNS[column][1](rng.randrange(40))


def random_row(rng):
    return f"({', '.join('NULL' if rng.random() < 0.05 else literal(rng, column) for column in COLUMNS)})"


def predicate(rng, columns):
    column = rng.choice(columns)
    x, y = (literal(rng, column).lstrip("-") for _ in range(2))
    forms = ["{c} = {x}", "{x} = {c}", "{c} < {x}", "{c} >= {x}", "{c} BETWEEN {x} AND {y}", "{c} IN ({x}, {y})"]
    forms += ["{c} NOT IN ({x})", "{c} <> {x}", "{c} IS NULL", "a > 7.5", "a = 2.0", "s LIKE 'x1%'", "a + b = 9"]
    return rng.choices(forms, [12, 3, 3, 3, 3, 3] + [1] * 7)[0].format(c=column, x=x, y=y)


def condition(rng, columns):
    parts = [predicate(rng, columns) for _ in range(rng.randint(1, 3))]
    if rng.random() < 0.2:
        parts.append(f"({predicate(rng, columns)} OR {predicate(rng, columns)})")
    return rng.choices([" AND ", " OR "], [4, 1])[0].join(parts)


def change_both(connection, rng):
    rows, column = ", ".join(random_row(rng) for _ in range(5)), rng.choice(list(COLUMNS))
    update = f"UPDATE {{}} SET {column} = {literal(rng, column)} WHERE a = {literal(rng, 'a')}"
    for change in f"INSERT INTO {{}} VALUES {rows}", update, f"DELETE FROM {{}} WHERE s = {literal(rng, 's')}":
        for table in "indexed", "plain":
            connection.sql(change.format(table))


@pytest.mark.sanitize
@pytest.mark.parametrize("seed", range(6))
def test_index_equals_scan(tmp_path, seed):
    rng, connection = random.Random(seed), Connection(tmp_path)
    rows = ", ".join(random_row(rng) for _ in range(1500))
    for table in "indexed", "plain":
        connection.sql(f"CREATE TABLE {table} ({', '.join(f'{name} {kind}' for name, (kind, _) in COLUMNS.items())})")
        connection.sql(f"INSERT INTO {table} VALUES {rows}")
    columns = rng.sample(list(COLUMNS), 3)
    for i, keys in enumerate([columns[:1], columns[1:2], columns[1:], columns[::-1]]):
        connection.sql(
            f"CREATE INDEX i{i} ON indexed ({', '.join(keys)}) USING {rng.choice(['BTREE', 'BTREE', 'HASH'])}"
        )

    through_index = 0

    def check():
        nonlocal through_index
        for _ in range(60):
            where, select = condition(rng, columns + ["a"]), rng.choice(SELECTS)
            text = select.format(t="indexed", where=where)
            assert connection.sql(text) == connection.sql(select.format(t="plain", where=where)), text
            through_index += "index_accelerated_read" in connection.sql(f"EXPLAIN ANALYZE {text}")[0][0].as_py()

    check()
    connection.sql("BEGIN")
    change_both(connection, rng)
    check()
    connection.sql("ROLLBACK")
    assert in_other_process(lambda: change_both(Connection(tmp_path), rng) or True)
    check()
    assert through_index >= 15


@pytest.fixture(scope="module")
def large(tmp_path_factory):
    directory = tmp_path_factory.mktemp("large")
    k = np.random.default_rng(1).permutation(80_000)
    p.write(directory / "t.vrel", pa.table({"k": k, "x": np.where(k == 7, np.nan, k / 2), "s": k.astype(str)}))
    connection = Connection(directory)
    connection.sql("CREATE INDEX by_k ON t (k) USING BTREE; CREATE INDEX by_x ON t (x) USING BTREE")
    connection.sql("CREATE INDEX by_s ON t (s)")
    return connection


@pytest.mark.parametrize(("matches", "is_worth_it"), [(5000, True), (5001, False)])
def test_a_large_table_is_scanned_when_over_a_sixteenth_of_it_matches(large, matches, is_worth_it):
    plan = large.sql(f"EXPLAIN ANALYZE SELECT * FROM t WHERE k BETWEEN 1 AND {matches}")[0][0].as_py()
    assert ("Actual Path: index_accelerated_read" in plan) == is_worth_it == ("Plan Divergence" not in plan)
    assert f"Actual Rows: {matches}\n" in plan


@pytest.mark.parametrize(
    ("query", "count"),
    [
        ("SELECT COUNT(*) FROM t WHERE k < 1000 OR k IN (5, 70000)", 1001),
        ("SELECT COUNT(*) FROM t WHERE x > 39990", 19),  # An index has NaN above all numbers.
        ("SELECT COUNT(*) FROM t a JOIN t b ON a.k + 1 = b.k WHERE a.k BETWEEN 10 AND 19 AND b.x < 9", 7),
        ("SELECT SUM(n) FROM (SELECT (SELECT k FROM t WHERE k = o.k + 1 LIMIT 1) AS n FROM t o WHERE k < 4) s", 10),
    ],
)
def test_aggregates_joins_and_subqueries_start_from_indexes_too(large, query, count):
    assert large.sql(query)[0][0].as_py() == count


def test_short_statements_start_from_indexes_and_see_the_transaction(large):
    large.sql("BEGIN; INSERT INTO t VALUES (-1, 0, '9'), (-2, 0, '9')")
    large.sql("DELETE FROM t WHERE k = -1")
    large.sql("UPDATE t SET k = -9 WHERE k = 9")
    assert large.sql("SELECT k FROM t WHERE s = '9'")[0].to_pylist() == [-9, -2]
    large.sql("ROLLBACK")
    assert large.sql("SELECT k FROM t WHERE s = '9' LIMIT 2")[0].to_pylist() == [9]
