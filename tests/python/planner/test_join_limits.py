"""Joins and subqueries on tables large enough for their plans to matter: the order of rows, memory, and effort."""

import contextlib

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection

ROWS = 100_000


@pytest.fixture(scope="module")
def directory(tmp_path_factory):
    directory = tmp_path_factory.mktemp("joins")
    numbers = np.arange(ROWS)
    tables = {
        "big": {"id": numbers, "few": numbers % 10, "x": numbers / 2},
        "down": {"id": numbers[::-1].copy()},
        "doc": {"id": numbers[:3000], "body": [f"{i:01000}" for i in range(3000)]},
    }
    for name, columns in tables.items():
        p.write(directory / f"{name}.vrel", pa.table(columns))
    return directory


@pytest.fixture(scope="module")
def connection(directory):
    return Connection(directory)


@pytest.mark.parametrize(
    ("sources", "ascends"),
    [
        ("big a JOIN down b ON a.id = b.id WHERE a.id < 5000 AND b.id < 10000", True),
        ("big a JOIN down b ON a.id = b.id WHERE a.id < 5000 AND b.id < 10001", False),
        ("big a JOIN down b ON a.id = b.id WHERE a.id < 50", False),  # A key filter leaves b 50 rows too.
        ("big a JOIN (SELECT DISTINCT id FROM down) b ON a.id = b.id WHERE a.id < 50", False),
        ("big a, down b WHERE a.id = b.id AND a.id < 50", True),
        ("big a LEFT JOIN down b ON a.id = b.id WHERE a.id < 50 AND b.id >= 0", True),
        ("big a RIGHT JOIN down b ON a.id = b.id WHERE a.id >= 0 AND b.id < 50", False),
    ],
)
def test_two_tables_give_their_rows_in_the_order_of_the_probe_side(connection, sources, ascends):
    ids = connection.sql(f"SELECT a.id FROM {sources}")[0].to_pylist()
    assert len(ids) >= 50 and ids == sorted(ids, reverse=not ascends)


@pytest.mark.parametrize(
    ("query", "refused"),
    [
        ("SELECT a.body, b.body FROM doc a, doc b", True),
        ("SELECT a.body FROM doc a, doc b WHERE b.id < 20 ORDER BY a.id", True),
        ("SELECT a.body, RANK() OVER (ORDER BY b.id) FROM doc a, doc b WHERE b.id < 20", True),
        ("SELECT a.body FROM doc a FULL JOIN big ON a.id = few", True),
        ("SELECT a.body, b.body FROM doc a, doc b LIMIT 5", False),
        ("SELECT a.body, b.body FROM doc a JOIN doc b ON a.id = b.id ORDER BY a.id", False),
        ("SELECT * FROM big a FULL JOIN big b ON a.id = b.id", False),
        ("SELECT (SELECT COUNT(*) FROM big b WHERE b.id = a.id) FROM big a", False),
        ("SELECT (SELECT COUNT(*) FROM big b WHERE b.id = a.id) FROM big a WHERE id = 7", False),
        ("SELECT COUNT(b.x) FROM doc LEFT JOIN big b ON doc.id = b.id", False),
    ],
)
def test_a_join_is_charged_for_what_it_holds_beyond_its_tables(connection, monkeypatch, query, refused):
    monkeypatch.setenv("VREL_QUERY_MEMORY_MB", "1")
    with pytest.raises(RuntimeError, match="query memory budget exceeded") if refused else contextlib.nullcontext():
        connection.sql(query)


def test_group_keys_that_determine_each_other_are_not_all_dropped(connection):
    """The key of `doc` determines that of `d` in the first join, and the reverse holds in the last."""
    found = connection.sql(
        """SELECT doc.id, COUNT(*) FROM doc JOIN (SELECT id FROM down WHERE id < 5) d ON doc.id = d.id
        LEFT SEMI JOIN doc other ON other.id = doc.id JOIN big ON big.few = d.id GROUP BY doc.id ORDER BY doc.id"""
    )
    assert [column.to_pylist() for column in found.columns] == [[0, 1, 2, 3, 4], [ROWS // 10] * 5]


SHUFFLED = [i * 7 % 25 for i in range(25)]


@pytest.mark.parametrize(
    ("rest", "count"),
    [
        ("big a WHERE 0 < (SELECT COUNT(*) FROM big b WHERE b.id = a.id AND b.few = a.few)", ROWS),
        ("big a WHERE a.x = (SELECT MAX(x) FROM big b WHERE b.x = a.x)", ROWS),
        ("big a WHERE EXISTS (SELECT 1 FROM big b WHERE b.few = a.few AND b.id <> a.id)", ROWS),
        ("big a WHERE EXISTS (SELECT 1 FROM big b WHERE b.few = a.few AND b.id < a.few)", 0),
        ("big a, big b WHERE a.id = b.id AND a.few = 1 OR a.id = b.id AND b.few = 2", ROWS // 5),
        ("big a, big b, big c WHERE a.few = b.few AND a.id = c.id AND b.id = c.id", ROWS),
        (
            ", ".join(f"doc t{i}" for i in SHUFFLED)
            + " WHERE "
            + " AND ".join(f"t{i}.id = t{i + 1}.id" for i in range(24)),
            3000,
        ),
    ],
)
def test_no_plan_is_quadratic(directory, rest, count):
    session = p.Session(directory)
    p.arm_fault(3000, site="cancel_check")  # Every block of pairs and every run of a subquery looks at the flag.
    try:
        assert session.sql(f"SELECT COUNT(*) FROM {rest}")[0][0].as_py() == count
    finally:
        p.disarm_fault()


def test_a_build_side_that_is_indexed_in_slices_keeps_the_order_of_its_rows(tmp_path):
    keys = 300_000
    p.write(tmp_path / "a.vrel", pa.table({"k": np.arange(keys)}))
    k = np.random.default_rng(1).permutation(2 * keys) // 2
    p.write(tmp_path / "b.vrel", pa.table({"k": k, "n": np.arange(len(k))}))
    found = p.Session(tmp_path).sql("SELECT n FROM a LEFT JOIN b ON a.k = b.k")
    assert np.array_equal(found["n"], np.argsort(k, kind="stable"))
