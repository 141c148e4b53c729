"""Queries over Parquet files."""

import datetime
import random
import subprocess
import sys
from decimal import Decimal
from pathlib import Path

import pyarrow as pa
import pyarrow.parquet as pq
import pytest
from random_queries import SCHEMA, Queries, random_rows

MOMENT = datetime.datetime(1969, 12, 31, 23, 59, 58)

# A type, a value of it, and what a query gives.
TYPES = [
    (pa.int8(), -9, -9),
    (pa.uint32(), 2**32 - 1, 2**32 - 1),
    (pa.uint64(), 2**63 - 1, 2**63 - 1),
    (pa.uint64(), 2**63, str(2**63)),
    (pa.float16(), 1.5, 1.5),
    (pa.float32(), 0.25, 0.25),
    (pa.decimal128(15, 2), Decimal("-0.07"), -0.07),
    (pa.decimal128(30, 12), Decimal("-1e-12"), "-0.000000000001"),
    (pa.date64(), MOMENT.date(), MOMENT.date()),
    (pa.timestamp("ns", "Europe/Oslo"), MOMENT, MOMENT),
    (pa.time32("ms"), datetime.time(1, 2, 3), "01:02:03.000"),
    (pa.large_string(), "é", "é"),
    (pa.string_view(), "é", "é"),
    (pa.dictionary(pa.int8(), pa.string()), "é", "é"),
    (pa.binary(2), b"\xff\0", b"\xff\0"),
    (pa.json_(), "[1]", "[1]"),
    (pa.list_(pa.float64(), 2), [1, 2.5], [1.0, 2.5]),
    (pa.list_(pa.int32()), [1, 2], "[1, 2]"),
    (pa.struct({"a": pa.int64()}), {"a": 1}, "{a:int64 = 1}"),
    (pa.null(), None, None),
]


@pytest.mark.sanitize
@pytest.mark.parametrize("statistics", [True, False])
def test_columns_get_the_types_that_tables_have(ask, statistics):
    table = pa.table({f"c{i}": pa.array([None, value], type) for i, (type, value, _) in enumerate(TYPES)})
    pq.write_table(table, "f.parquet", write_statistics=statistics)
    assert repr(list(ask("SELECT * FROM 'f.parquet'").values())) == repr([[None, value] for _, _, value in TYPES])
    pq.write_table(table.slice(0, 0), "f.parquet")
    assert ask("SELECT * FROM 'f.parquet'") == {name: [] for name in table.column_names}


def test_random_queries_give_the_same_over_a_table_and_its_file(connection, tmp_path):
    rng, files = random.Random(0), type(connection)(tmp_path / "files")
    for name, count in {"a": 48, "b": 22, "c": 7}.items():
        rows = sorted(random_rows(rng, range(count)), key=lambda row: row["n"] or 0)
        pq.write_table(pa.Table.from_pylist(rows, SCHEMA), f"{name}.parquet", row_group_size=5)
        connection.sql(f"CREATE TABLE {name} AS SELECT * FROM '{name}.parquet'")
        assert repr(connection.sql(f"SELECT {', '.join(SCHEMA.names)} FROM {name}").to_pylist()) == repr(rows)
    queries = Queries(0, [f"@{name}@" for name in "aaabbc"])
    for _ in range(300):
        query = queries.query()
        answers = []
        for engine, source in [(connection, "{}"), (files, "'{}.parquet'")]:
            parts = query.text.ours.split("@")
            parts[1::2] = map(source.format, parts[1::2])
            rows = list(map(repr, zip(*(column.to_pylist() for column in engine.sql("".join(parts)).columns))))
            answers.append(rows if query.ordered else sorted(rows))
        assert answers[0] == answers[1], query.text.ours


def test_row_groups_that_cannot_match_are_not_read(ask):
    pq.write_table(pa.table({"n": range(6)}), "f.parquet", row_group_size=2)
    damaged = bytearray(Path("f.parquet").read_bytes())
    start = pq.read_metadata("f.parquet").row_group(1).column(0).dictionary_page_offset
    damaged[start : start + 20] = b"\xff" * 20
    Path("f.parquet").write_bytes(damaged)
    assert ask("SELECT n FROM 'f.parquet' WHERE n < 2 OR n IN (4, 9)") == {"n": [0, 1, 4]}
    assert ask("SELECT COUNT(*) FROM 'f.parquet'") == {"COUNT(*)": [6]}
    with pytest.raises(RuntimeError, match="Parquet error: "):
        ask("SELECT n FROM 'f.parquet' WHERE n <= 2")


@pytest.mark.parametrize("dictionary", [True, False])
def test_text_that_is_not_utf8_is_named(ask, dictionary):
    pq.write_table(pa.table({"s": pa.array([b"a", b"\xff"]).view(pa.string())}), "f.parquet", use_dictionary=dictionary)
    assert ask("SELECT s FROM 'f.parquet' LIMIT 1") == {"s": ["a"]}
    with pytest.raises(RuntimeError, match="Row 2, column 's' of 'f.parquet' is not valid UTF-8"):
        ask("SELECT s FROM 'f.parquet'")


def test_comparisons_and_options(ask):
    values = [0.1, 5, float("nan"), None]
    nested = [{"u": 1, "v": 2}] * 4
    pq.write_table(
        pa.table({"n": range(4), "d": values, "f": pa.array(values, pa.float32()), "s": nested}), "f.parquet"
    )
    for where, count in {"d > 0.1": 1, "0.1 = d": 1, "f = 0.1": 0, "f <= 5": 2, "d != 5": 2, "n > 0": 3}.items():
        assert ask(f"SELECT COUNT(*) AS c FROM read_parquet('f.parquet') WHERE {where}") == {"c": [count]}
        assert len(ask(f"SELECT n FROM read_parquet('f.parquet') WHERE {where}")["n"]) == count
    for text, rows in {"d=0.1": [0], "d>1": [1, 2], "f<=5": [0, 1], "f!5": [0], "n>2": [0, 1, 2, 3]}.items():
        assert ask(f"SELECT n FROM read_parquet('f.parquet', filter='{text}')") == {"n": rows}
    chosen = ask("SELECT * FROM read_parquet('f.parquet', \"columns\"='s.v\x1fno\x1fn', filter='d<1')")
    assert chosen == {"n": [0], "s": ["{v:int64 = 2}"]}


@pytest.mark.parametrize(
    "data, message",
    [
        (b"abc", "EOF: Parquet file too small. Size is 3 but need 8"),
        (b"\x10\0\0\0PAR1", "EOF: Parquet file too small. Size is 8 but need 24"),
        (b"\0\0\0\0PARE", "Parquet error: Files with an encrypted footer are not supported"),
        (b"some other file", "Parquet error: Invalid Parquet file. Corrupt footer"),
    ],
)
def test_the_footer_is_checked(ask, data, message):
    Path("f.parquet").write_bytes(data)
    for statement, prefix in [("SELECT * FROM", ""), ("COPY t FROM", "Parquet reader error: ")]:
        with pytest.raises(RuntimeError) as error:
            ask(f"{statement} 'f.parquet'")
        assert str(error.value) == prefix + message


@pytest.mark.parametrize("imports", ["pyarrow.parquet, pyarrow.compute, _core", "_core"])
def test_the_libraries_of_pyarrow_and_of_the_system_do_not_mix(imports):
    program = f"""
import {imports}
db = _core.VrelStorage("db/main.vrel")
db.execute("CREATE TABLE t AS SELECT 'abc' AS s; COPY t TO 't.parquet'")
import pyarrow.compute, pyarrow.parquet
db.execute("CREATE VIEW v AS SELECT MD5(s) AS m FROM 't.parquet' WHERE s REGEXP '^a'")
assert db.execute("SELECT m FROM v")["columns_dict"] == {{"m": ["900150983cd24fb0d6963f7d28e17f72"]}}
assert pyarrow.compute.match_substring_regex(pyarrow.parquet.read_table("t.parquet")["s"], "^a").to_pylist() == [True]
"""
    subprocess.run([sys.executable, "-c", program], check=True)
