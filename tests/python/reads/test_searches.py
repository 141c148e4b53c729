"""Searches give the rows of a plain filter, whatever the segments have learnt from earlier ones."""

import operator
import re
from concurrent.futures import ThreadPoolExecutor

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection

ROWS = 70_000
OPERATORS = {"=": operator.eq, "<": operator.lt, "<=": operator.le, ">": operator.gt, ">=": operator.ge}


@pytest.fixture(autouse=True)
def default_caches():
    yield
    p.reset_read_caches()


def make_columns():
    random = np.random.default_rng(3)
    keys = random.permutation(ROWS)
    edges = ["", "a", "ab", "ab\0", "abcdefgh", "abcdefghi", "é", "ka", "bk", None]
    return {
        "mixed": [edges[i // 50 % 10] if i % 50 < 2 else f"k{key}" for i, key in enumerate(keys)],
        "ordered": [f"item {i * 3 // 4:06d}" for i in range(ROWS)],  # A dictionary wouldn't be bisected.
        "key": [None if key == 7 else int(key) for key in keys],
        "rising": [i // 3 for i in range(ROWS)],
        "price": [float("nan") if key % 1000 == 0 else key % 300 / 4 for key in keys],
    }


def compare(column, sign, constant):
    return f"{column} {sign} {constant!r}", column, lambda value: OPERATORS[sign](value, constant)


def like(column, pattern):
    return f"{column} LIKE '{pattern}'", column, re.compile(pattern.replace("%", ".*").replace("_", ".")).fullmatch


def listed(column, *values):
    return f"{column} IN {values}", column, values.__contains__


CONDITIONS = [
    *(compare("mixed", "=", text) for text in ["k123", "k69999", "absent", "", "ab", "new"]),
    *(compare("mixed", sign, text) for sign, text in [("<", "ab"), ("<=", "ab"), ("<=", "abcdefgh"), (">", "k9998")]),
    *(like("mixed", pattern) for pattern in ["ab%", "abcdefghi%", "%ak%", "%6999%", "%12_45", "k_2%345"]),
    listed("mixed", "k5", "k65", "new", "absent"),
    (
        "NOT mixed = 'k123' AND mixed < 'k124' AND mixed > 'k122'",
        "mixed",
        lambda s: s != "k123" and "k122" < s < "k124",
    ),
    *(
        compare("ordered", sign, text)
        for sign, text in [("=", "item 049152"), ("<", "item 000003"), ("<=", "item 000003"), (">", "item 052494")]
    ),
    like("ordered", "item 04915%"),
    *(compare("key", "=", number) for number in [0, 1, 7, 123, 70_000]),
    listed("key", 5, 65, 70_000),
    ("rising BETWEEN 21844 AND 21846", "rising", lambda n: 21844 <= n <= 21846),
    ("rising NOT BETWEEN 2 AND 23331", "rising", lambda n: not 2 <= n <= 23331),
    compare("price", ">", 74.5),
    listed("price", 0.0, 3.25),
]


@pytest.mark.sanitize
@pytest.mark.parametrize("codec", ["none", "lz4"])
def test_cold_warm_and_changed(tmp_path, codec):
    columns = make_columns()
    db = Connection(tmp_path).db
    db.create_table("t", {"mixed": "text", "ordered": "text", "key": "int64", "rising": "int64", "price": "float64"})
    db.set_compression(codec)
    ids = db.store_columnar(columns)
    db.flush()
    table = {name: dict(zip(ids, values)) for name, values in columns.items()}
    session = p.Session(tmp_path)

    def check(rounds):
        for condition, column, accepts in CONDITIONS:
            expected = [id for id, value in table[column].items() if value is not None and accepts(value)]
            for _ in range(rounds):
                assert session.sql(f"SELECT _id FROM t WHERE {condition}")[0].tolist() == expected, condition

    check(3)
    first_match = next(id for id, text in table["mixed"].items() if text == "k123")
    changes = [(first_match, "mixed", "new"), (9, "mixed", "k123"), (65_535, "ordered", "a"), (3, "key", 70_000)]
    for id, column, value in [*changes, (4, "rising", 21845)]:
        session.sql(f"UPDATE t SET {column} = {value!r} WHERE _id = {id}")
        table[column][id] = value
    session.sql("DELETE FROM t WHERE _id IN (1, 101, 65536)")
    session.sql("INSERT INTO t VALUES ('k123', 'item 049152', 123, 0, 75)")
    for values, added in zip(table.values(), ["k123", "item 049152", 123, 0, 75.0]):
        values[ROWS + 1] = added
        del values[1], values[101], values[65_536]
    check(1)
    p.reset_read_caches(0)
    check(2)


def test_first_row_by_text_skips_rows_that_are_gone(tmp_path):
    db = Connection(tmp_path).db
    db.create_table("t", {"s": "text"})
    db.store_columnar({"s": [f"k{i * 7919 % 60_000}" for i in range(ROWS)]})
    db.flush()
    for change, expected in [
        *[("SELECT 1", [2])] * 3,
        ("DELETE FROM t WHERE _id = 2", [60_002]),
        ("UPDATE t SET s = 'k7919' WHERE _id = 9", [9]),
    ]:
        db.execute(change)
        assert db.retrieve_first_by_string_eq_limit1("s", "k7919")["columns_dict"]["_id"] == expected
    assert db.retrieve_first_by_string_eq_limit1("s", "k60000") is None


@pytest.mark.parametrize("sign", ["<", "<=", ">", ">="])
def test_long_comparisons_of_wide_integers(tmp_path, sign):
    """They are compiled on the way: for plain and packed chunks, and outside the scan."""
    random = np.random.default_rng(4)
    columns = {"plain": random.integers(-(2**63), 2**63, 200_001), "packed": random.integers(0, 2**40, 200_001)}
    p.write(tmp_path / "t.vrel", pa.table(columns))
    sql = Connection(tmp_path).sql
    for name, values in columns.items():
        constant = values[-2]
        expected = OPERATORS[sign](values, constant)
        assert np.array_equal(sql(f"SELECT _id FROM t WHERE {name} {sign} {constant}")[0], np.flatnonzero(expected) + 1)
        marks = sql(f"SELECT CASE WHEN {name} {sign} {constant} THEN 1 ELSE 0 END FROM t")[0]
        assert np.array_equal(marks, expected)


def test_scans_leave_the_working_set_in_the_page_cache(tmp_path):
    db = Connection(tmp_path).db
    db.create_table("t", {"x": "float64"})
    db.set_compression("zstd")
    db.store_columnar({"x": [float(i) for i in range(6 * 65_536)]})
    db.flush()
    capacity = 2_500_000  # Two groups fit.
    p.reset_read_caches(capacity)
    session = p.Session(tmp_path)

    def decompressions_of_reading(*groups):
        before = p.page_cache_statistics()["decompressions"]
        for id in [group * 65_536 + row for row in (1, 500) for group in groups]:
            assert session.sql(f"SELECT x FROM t WHERE _id = {id}")[0].tolist() == [id - 1]
        assert p.page_cache_statistics()["bytes"] <= capacity
        return p.page_cache_statistics()["decompressions"] - before

    assert decompressions_of_reading(4) == 1
    session.sql("SELECT * FROM t")
    assert decompressions_of_reading(5) > 0  # It takes the place of what the scan has left.
    session.sql("SELECT * FROM t")
    assert decompressions_of_reading(4, 5) == 0
    session.sql("DROP TABLE t")
    assert p.page_cache_statistics()["bytes"] == 0


@pytest.mark.threads
def test_threads_share_caches_that_are_too_small(tmp_path):
    keys = np.random.default_rng(8).permutation(3 * 65_536).tolist()
    db = Connection(tmp_path).db
    db.create_table("t", {"s": "text", "n": "int64"})
    db.set_compression("lz4")
    db.store_columnar({"s": [f"k{key}" for key in keys], "n": keys})
    db.flush()
    p.reset_read_caches(2_000_000)
    session = p.Session(tmp_path)

    def find(row):
        condition = [f"s = 'k{keys[row]}'", f"n = {keys[row]}", f"s = 'k{keys[row]}' LIMIT 1"][row % 3]
        return session.sql(f"SELECT _id FROM t WHERE {condition}")[0].tolist()

    rows = range(0, len(keys), 2003)
    with ThreadPoolExecutor(4) as pool:
        assert list(pool.map(find, rows)) == [[row + 1] for row in rows]
