"""ORDER BY and window functions over enough rows to be shared out among tasks, with duckdb as the reference."""

import duckdb
import numpy as np
import pyarrow as pa
import pytest
import vrel_probe

ROWS = 200_000
CUMULATIVE = "ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW"
WHOLE = "ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING"


@pytest.fixture(scope="module")
def agree(tmp_path_factory):
    """Asks both. The column `k` has the order of the rows, which decides among equals only for us."""
    rng = np.random.default_rng(5)

    def with_nulls(values):
        return pa.array(values, mask=rng.random(ROWS) < 0.1)

    t = pa.table({
        "k": np.arange(ROWS),
        "n": with_nulls(rng.integers(-500, 500, ROWS)),
        "x": with_nulls(rng.integers(0, 10**6, ROWS) / 8),
        "city": with_nulls(np.char.add("city number ", rng.geometric(0.4, ROWS).astype(str))),
        "name": with_nulls(rng.integers(0, 10**5, ROWS).astype(str)),
    })  # fmt: skip
    database = vrel_probe.Database(tmp_path_factory.mktemp("sorting"))
    database.create("t", {"k": "Int64", "n": "Int64", "x": "Float64", "city": "String", "name": "String"}).insert(t)
    session, reference = database.session(), duckdb.connect()
    reference.register("t", t)
    reference.execute("SET default_null_order = 'nulls_last_on_asc_first_on_desc'")

    def agree(ours, theirs):
        answer, expected = session.sql(ours), reference.sql(theirs).to_arrow_table()
        for column, wanted in zip(answer.columns, expected.columns, strict=True):
            assert column.equals(wanted.combine_chunks().cast(column.type))

    return agree


@pytest.mark.parametrize("cut", ["", "LIMIT 7", "LIMIT 20000 OFFSET 3"])
@pytest.mark.parametrize("keys", ["x DESC NULLS LAST", "city, n DESC", "name NULLS FIRST", "ABS(n), city DESC"])
def test_order_by(agree, keys, cut):
    query = f"SELECT k, city, name FROM t WHERE k <> 5 ORDER BY {keys}"
    agree(f"{query} {cut}", f"{query}, k {cut}")


@pytest.mark.parametrize("partition", ["", "PARTITION BY city", "PARTITION BY name, city"])
def test_windows(agree, partition):
    ours = f"{partition} ORDER BY n DESC"
    stable = f"{ours}, k"
    calls = {f"{name}() OVER ({ours})": None for name in ("RANK", "DENSE_RANK", "PERCENT_RANK", "CUME_DIST")}
    for call in ("ROW_NUMBER()", "LAG(name, 2, 'none')", "LEAD(x)", "FIRST_VALUE(k)"):
        calls[f"{call} OVER ({ours})"] = f"{call} OVER ({stable})"
    for call in ("COUNT(x)", "MIN(name)", "MAX(x)", "LAST_VALUE(city)", "NTH_VALUE(x, 3)"):
        calls[f"{call} OVER ({ours})"] = f"{call} OVER ({stable} {WHOLE})"
        calls[f"{call} OVER ({ours} {CUMULATIVE})"] = f"{call} OVER ({stable} {CUMULATIVE})"
    calls[f"SUM(x) OVER ({ours})"] = f"COALESCE(SUM(x) OVER ({stable} {CUMULATIVE}), 0)"
    calls[f"SUM(k) OVER ({partition})"] = None
    theirs = (same or call for call, same in calls.items())
    agree(f"SELECT {', '.join(calls)} FROM t", f"SELECT {', '.join(theirs)} FROM t ORDER BY k")
