"""A damaged file gives rows or an error, never a crash or a hang."""

import itertools
import random
from pathlib import Path

import pyarrow as pa
import pyarrow.parquet as pq
import pytest
import vrel_probe as p

pytestmark = pytest.mark.sanitize

TABLE = "CREATE TABLE {} (n INT, x DOUBLE, s TEXT, d DATE, b BLOB, v FLOAT32_VECTOR)"
ROWS = ", ".join(f"({i}, {i / 8}, 'a \"{i % 3}\",\né', '2024-01-02', NULL, '[1, {i}]')" for i in range(20))


@pytest.mark.parametrize("kind, function", [("csv", "read_csv"), ("json", "read_json"), ("parquet", "read_parquet")])
def test_cut_and_garbled_files(tiny_morsels, kind, function):
    tiny_morsels.sql(f"{TABLE.format('t')}; {TABLE.format('u')}; INSERT INTO t VALUES {ROWS}; COPY t TO 'f.{kind}'")
    whole, rng, failures = Path(f"f.{kind}").read_bytes(), random.Random(0), 0
    for number in range(250):
        data = bytearray(whole[: rng.randrange(len(whole))] if number % 8 == 0 else whole)
        for _ in range(rng.randrange(1, 4) if data else 0):
            data[rng.randrange(len(data))] = rng.choice([rng.randrange(256), *b'"\\\n,[{\0\x7f'])
        Path(name := f"{number}.{kind}").write_bytes(data)
        for text in [
            f"SELECT * FROM '{name}'",
            f"SELECT COUNT(*) FROM {function}('{name}') WHERE x > 1",
            f"BEGIN; COPY u FROM '{name}'; ROLLBACK",
        ]:
            try:
                result = tiny_morsels.sql(text)
            except RuntimeError:
                failures += 1
            else:
                isinstance(result, int) or result.validate(full=True)
    assert failures > 100


def test_parquet_sizes_that_are_merely_claimed_are_not_allocated(tiny_morsels):
    pq.write_table(pa.table({"s": ["x" * 40_000_000]}), "f.parquet", compression="zstd")
    assert tiny_morsels.sql("SELECT LENGTH(s) FROM 'f.parquet'")[0].to_pylist() == [40_000_000]

    pq.write_table(pa.table({"n": [1]}), "f.parquet")
    data = Path("f.parquet").read_bytes()
    gibibyte = b"\x80\x80\x80\x80\x08"  # Takes the place of the first page's compressed size.
    Path("page.parquet").write_bytes(data[:9] + gibibyte + data[10:])
    with pytest.raises(RuntimeError, match="cap exceeded"):
        tiny_morsels.sql("SELECT n FROM 'page.parquet'")

    footer = b"\x49\xfc\xbf\x84\x3d"  # A list of 999,999 row groups.
    Path("list.parquet").write_bytes(b"PAR1" + footer + len(footer).to_bytes(4, "little") + b"PAR1")
    with pytest.raises(RuntimeError, match="Exceeded size limit"):
        tiny_morsels.sql("SELECT * FROM 'list.parquet'")


@pytest.mark.parametrize("kind", ["csv", "json", "parquet"])
def test_every_step_can_be_cancelled(tiny_morsels, kind):
    tiny_morsels.sql(f"{TABLE.format('t')}; INSERT INTO t VALUES {ROWS}")
    for text in [f"COPY t TO 'f.{kind}'", f"SELECT * FROM 'f.{kind}'", f"COPY t FROM 'f.{kind}'"]:
        for skip in itertools.count():
            p.arm_fault(skip, site="cancel_check")
            try:
                tiny_morsels.sql(text)
                break
            except RuntimeError as error:
                assert str(error) == "query cancelled"
            finally:
                p.disarm_fault()
        assert skip > 1
    assert tiny_morsels.sql("SELECT COUNT(*) FROM t")[0].to_pylist() == [40]
