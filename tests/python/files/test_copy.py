"""COPY in both directions, and register_temp_table."""

import datetime
import itertools
import os
import random
import re
import stat
import threading
from decimal import Decimal
from pathlib import Path

import pyarrow as pa
import pyarrow.parquet as pq
import pytest
import vrel_probe as p
from processes import in_other_process

MANY = "".join(f"{i},x\n" for i in range(150))


def random_table(rng, rows, finite):
    """Returns the SQL type and the values of each column."""

    def text():
        return "".join(
            rng.choices(["null", "\\x", "00", " ", ",", "\t", '"', "\n", "\r", "\x01", "é"], k=rng.randrange(4))
        )

    def number():
        odd = [-0.0, 5e-324, 1e300] + ([] if finite else [float("nan"), -float("inf")])
        return rng.choice([rng.random(), round(rng.uniform(-1e6, 1e6), rng.randrange(6)), rng.choice(odd)])

    def some_bytes():
        return rng.choice([text().encode(), rng.randbytes(rng.randrange(9))])

    kinds = {
        "i": ("BIGINT", pa.int64(), lambda: rng.randrange(-(2**63), 2**63) >> rng.randrange(64)),
        "u": ("UTINYINT", pa.int64(), lambda: rng.randrange(256)),
        "x": ("DOUBLE", pa.float64(), number),
        "b": ("BOOLEAN", pa.bool_(), lambda: rng.random() < 0.5),
        "t, too": ("TEXT", pa.string(), text),
        "d": ("DATE", pa.date32(), lambda: rng.randrange(-700_000, 2_000_000)),
        "s": ("TIMESTAMP", pa.timestamp("us"), lambda: rng.randrange(-(10**16), 10**17)),
        "raw": ("BINARY", pa.binary(), some_bytes),
        "large": ("BLOB", pa.large_binary(), some_bytes),
        "v": ("FLOAT32_VECTOR", pa.list_(pa.float32(), 2), lambda: [rng.random(), rng.randrange(9)]),
        "never": ("FLOAT32_VECTOR", pa.list_(pa.float32(), 2), lambda: None),
    }
    return {
        name: (sql, pa.array([draw() if rng.random() < 0.8 else None for _ in range(rows)], type))
        for name, (sql, type, draw) in kinds.items()
    }


@pytest.mark.sanitize
@pytest.mark.parametrize("rows", [1, 400])
@pytest.mark.parametrize(
    "file", ["'f.csv'", "'f.tsv'", "'f' (FORMAT TSV)", "'f.csv' (sep '.')", "'f.json'", "'f.parquet'", "'f' (any 1)"]
)
def test_an_export_loads_back_as_the_same_rows(ask, file, rows):
    columns = random_table(random.Random(file), rows, finite="json" in file)
    pq.write_table(pa.table({name: values for name, (_, values) in columns.items()}), "source.parquet")
    definition = ", ".join(f'"{name}" {sql}' for name, (sql, _) in columns.items())
    ask(f"CREATE TABLE t ({definition}); CREATE TABLE u ({definition})")
    ask("COPY t FROM 'source.parquet'; COPY t FROM 'source.parquet'")
    ask(f"DELETE FROM t WHERE _id <= {rows}")
    assert ask(f"COPY t TO {file}") == ask(f"COPY u FROM {file}") == rows
    loaded = ask("SELECT * FROM u")
    assert repr(list(loaded.values())[1:]) == repr([values.to_pylist() for _, values in columns.values()])


def test_the_text_of_exports(ask):
    ask('CREATE TABLE t (s TEXT, x DOUBLE, d DATE, "a|" BOOLEAN)')
    ask("INSERT INTO t VALUES ('a\"b', 2, '1970-01-03', NULL)")
    for file, text in {
        "'f.tsv'": '_id,s,x,d,a|\n1,"a""b",2,2,null\n',
        "'f.tsv' (FORMAT TSV, header 0)": '1\t"a""b"\t2\t2\tnull\n',
        "'f.tsv' (delimiter '|x')": '_id|s|x|d|"a|"\n1|"a""b"|2|2|null\n',
        "'f.tsv' (FORMAT NDJSON)": '{"_id":1,"a|":null,"d":2,"s":"a\\"b","x":2.0}\n',
    }.items():
        ask(f"COPY t TO {file}")
        assert Path("f.tsv").read_text() == text


def test_a_large_table_keeps_its_order_through_every_format(ask):
    pq.write_table(pa.table({"n": range(900_000)}), "source.parquet")
    ask("COPY t FROM 'source.parquet'; DELETE FROM t WHERE MOD(n, 1000) = 7")
    for kind in ["csv", "json", "parquet"]:
        assert ask(f"COPY t TO 'f.{kind}'") == ask(f"COPY {kind}_copy FROM 'f.{kind}'") == 899_100
        assert ask(f"SELECT COUNT(*) AS c FROM {kind}_copy WHERE n - FLOOR((n + 992) / 1000) + 1 <> _id") == {"c": [0]}


@pytest.mark.parametrize(
    "type, field, value",
    [
        ("TEXT", " 007", " 007"),
        ("DECIMAL", "1.10", "1.10"),
        ("INT", " 7 ", 7),
        ("INT", "2.5", ValueError),
        ("DOUBLE", " ", None),
        ("BOOLEAN", "TRUE", True),
        ("BOOLEAN", "0", False),
        ("BOOLEAN", "2", ValueError),
        ("DATE", "2024-02-29", datetime.date(2024, 2, 29)),
        ("DATE", "2023-02-29", ValueError),
        ("TIMESTAMP", "2024-02-29 10:00", datetime.datetime(2024, 2, 29, 10)),
        ("BINARY", "\\x01aB", b"\x01\xab"),
        ("BINARY", "\\x0", b"\\x0"),
        ("FLOAT32_VECTOR", '"[1, 2.5]"', [1, 2.5]),
        ("FLOAT32_VECTOR", "7", ValueError),
    ],
)
def test_a_csv_field_is_read_as_its_column(ask, type, field, value):
    Path("f.csv").write_text(f"k,c\n\n1,{field}\n")
    ask(f"CREATE TABLE t (c {type})")
    if value is ValueError:
        with pytest.raises(RuntimeError, match="CSV row 2, column 'c': cannot read"):
            ask("COPY t FROM 'f.csv'")
    ask("COPY t FROM 'f.csv'" + " (on_bad_lines 'skip')" * (value is ValueError))
    assert ask("SELECT k, c FROM t") == {"k": [1], "c": [None if value is ValueError else value]}


def test_json_and_parquet_values_are_coerced(ask):
    ask("CREATE TABLE t (d DATE, i INT, s TEXT, b BLOB, v FLOAT32_VECTOR)")
    Path("f.json").write_text('[{"d": "2024-01-02", "i": 2.9, "s": 1.10, "b": [0, 255], "v": [1, 2]}]')
    pq.write_table(
        pa.table({"d": ["2024-01-02"], "i": [2.9], "s": [Decimal("1.10")], "b": [[0, 255]], "v": [[1, 2]]}), "f.parquet"
    )
    ask("COPY t FROM 'f.json'; COPY t FROM 'f.parquet'")
    assert list(ask("SELECT * FROM t").values())[1:] == [
        [value] * 2 for value in [datetime.date(2024, 1, 2), 2, "1.10", b"\0\xff", [1, 2]]
    ]
    pq.write_table(pa.table({"i": [Decimal(f"{2**53 + 1}.0")]}), "f.parquet")
    assert ask("COPY t FROM 'f.parquet'; SELECT i FROM t WHERE i > 2") == {"i": [2**53 + 1]}
    for text, message in {
        '{"i": 1}\n\n{"i": "x"}\n': "JSON row 3: Cannot safely assign VARCHAR to integer column 'i'",
        '[{"b": [255]}, {"b": [256]}]': "JSON row 2: .* column 'b'",
    }.items():
        Path("f.json").write_text(text)
        with pytest.raises(RuntimeError, match=message):
            ask("COPY t FROM 'f.json'")


def test_the_columns_of_an_import(ask):
    Path("f.csv").write_text(f"n,_id\n{MANY}many,x\n")
    assert ask("COPY t FROM 'f.csv'") == 151
    assert ask("SELECT * FROM t WHERE _id > 149") == {"_id": [150, 151], "n": ["149", "many"]}
    ask("CREATE TABLE u (f1 TEXT, w INT DEFAULT 4); COPY u FROM 'f.csv' (header false)")
    assert ask("SELECT f0, f1, w FROM u LIMIT 1") == {"f0": ["n"], "f1": ["_id"], "w": [4]}

    columns = {
        "a b": pa.array([9], pa.int32()),
        "select": pa.array([0.5], pa.float32()),
        "d": [datetime.date(2024, 1, 2)],
    }
    pq.write_table(pa.table(columns | {"u": pa.array([2**63], pa.uint64())}), "f.parquet")
    ask("COPY w FROM 'f.parquet'")
    assert ask("SELECT * FROM w") == {"_id": [1], "a b": [9], "select": [0.5], "d": ["2024-01-02"], "u": [str(2**63)]}
    with pytest.raises(RuntimeError, match="INSERT target column 'a b' does not exist"):
        ask("COPY t FROM 'f.parquet'")
    assert ask("COPY t FROM 'f.parquet' (any 1)") == 1

    Path("f.json").write_text('{"a": 1}\n' * 150 + '{"late": true}\n')
    assert ask("COPY lines FROM 'f.json'") == 151
    assert ask("SELECT * FROM lines WHERE late = TRUE") == {"_id": [151], "a": [None], "late": [True]}

    Path("f.csv").write_text("a,a\n1,2\n")
    with pytest.raises(RuntimeError, match="more than one column named 'a'"):
        ask("COPY t FROM 'f.csv'")
    Path("f.csv").write_text("a,b\n")
    assert ask("COPY none FROM 'f.csv'") == 0
    assert "none" not in ask("SHOW TABLES").popitem()[1]


@pytest.mark.parametrize(
    "text, file, rows",
    [
        ("a\tb\n1\t2\n", "'f.tsv'", [1]),
        ("a,b\n1,2\n", "'f.tsv'", [1]),
        ("a;b\n1;2\n", "'f.tsv' (delimiter 'auto')", [1]),
        ("a,b\n1,2\n3,4\n", "'f.tsv' (filter 'a>1')", [1, 3]),
        ("a,b\n1,2\n3,4\n5\n", "'f.tsv' (filter 'a>1', ignore_errors)", [3]),
    ],
)
def test_the_options_of_an_import(ask, text, file, rows):
    Path("f.tsv").write_text(text)
    ask(f"COPY t FROM {file}")
    assert ask("SELECT a FROM t") == {"a": rows}


def test_a_quantized_copy_follows_its_source_instead_of_the_file(connection, ask):
    connection.db.create_table("t", {"v": "float32_vector"})
    ask("INSERT INTO t VALUES ('[1, 127]')")
    connection.db.create_quantized_column("v", "q", "int8")
    Path("f.csv").write_text('v,q\n"[2, 127]",junk\n')
    ask("COPY t FROM 'f.csv'")
    assert ask("SELECT q FROM t") == {"q": [[1, 127], [2, 127]]}


def test_indexes_follow_an_import(ask):
    Path("f.csv").write_text("n,s\n1,red pen\n2,blue ink\n")
    ask("CREATE TABLE t (n INT, s TEXT); CREATE UNIQUE INDEX by_n ON t (n); CREATE FTS INDEX ON t (s)")
    ask("COPY t FROM 'f.csv'")
    assert ask("SELECT n FROM t WHERE MATCH('ink')") == {"n": [2]}
    with pytest.raises(RuntimeError, match="(?i)unique"):
        ask("COPY t FROM 'f.csv'")


def test_a_refused_row_leaves_nothing_of_an_import(tiny_morsels):
    tiny_morsels.sql("CREATE TABLE t (n INT PRIMARY KEY, s TEXT CHECK (s <> 'no')); INSERT INTO t VALUES (-1, 'old')")
    for last, message in {
        "3,x": "PRIMARY KEY|UNIQUE",
        "-1,x": "PRIMARY KEY|UNIQUE",
        "-2,no": "CHECK",
        "bad": "row 901",
    }.items():
        Path("f.csv").write_text("n,s\n" + "".join(f"{i},x\n" for i in range(900)) + last)
        with pytest.raises(RuntimeError, match=message):
            tiny_morsels.sql("COPY t FROM 'f.csv'")
    with pytest.raises(RuntimeError, match="row 901"):
        tiny_morsels.sql("COPY new FROM 'f.csv'")
    assert tiny_morsels.sql("SELECT s FROM t").to_pydict() == {"s": ["old"]}
    assert tiny_morsels.sql("SHOW TABLES")[0].to_pylist() == ["t"]


def test_copy_takes_part_in_a_transaction(ask):
    Path("f.csv").write_text("n\n1\n2\n")
    ask("CREATE TABLE t (other INT); BEGIN; INSERT INTO t VALUES (7); COPY t FROM 'f.csv'")
    assert ask("SELECT other, n FROM t") == {"other": [7, None, None], "n": [None, 1, 2]}
    ask("ROLLBACK")
    for end, count in [("ROLLBACK", 0), ("COMMIT", 2)]:
        ask("BEGIN; COPY t FROM 'f.csv'; COPY new FROM 'f.csv'")
        assert ask("COPY t TO 'out.csv'") == 2
        ask(end)
        assert ask("SELECT COUNT(n) AS c FROM t") == ask("SELECT COUNT(n) AS c FROM new") == {"c": [count]}


@pytest.mark.parametrize("fault", ["fail", "half", "half_then_exit"])
@pytest.mark.parametrize("copy", ["t FROM 'in.csv'", "new FROM 'in.csv'", "t TO 'out' (FORMAT CSV)", "t TO 'out'"])
def test_a_failed_write_leaves_all_or_nothing(tmp_path, copy, fault):
    Path("in.csv").write_text(f"n,s\n{MANY}")

    def prepared(name):
        Path("out").write_text("older")
        session = p.Session(tmp_path / name)
        session.sql("CREATE TABLE t (n INT); INSERT INTO t VALUES (1)")
        return session

    def state(session):
        tables = session.sql("SHOW TABLES")[0].to_pylist()
        return Path("out").read_bytes(), {name: session.sql(f"SELECT n FROM {name}").to_pydict() for name in tables}

    def attempt(session, skip):
        p.arm_fault(skip, fault)
        try:
            session.sql(f"COPY {copy}")
        except RuntimeError:
            return p.disarm_fault(), True
        return p.disarm_fault(), False

    model = prepared("model")
    old = state(model)
    model.sql(f"COPY {copy}")
    new = state(model)
    for skip in itertools.count():
        session = prepared(str(skip))
        exits = fault == "half_then_exit"
        struck, failed = (
            (in_other_process(lambda: attempt(session, skip)) or (True, True)) if exits else attempt(session, skip)
        )
        assert state(session) in ([old, new] if failed else [new])
        assert exits or not list(Path().glob("*.tmp"))
        if not struck:
            break
    assert skip > 1


def test_the_target_of_an_export(ask):
    ask("CREATE TABLE t AS SELECT 7 AS n")
    Path("real.csv").touch(0o600)
    Path("link.csv").symlink_to("real.csv")
    ask("COPY t TO 'link.csv'")
    assert Path("real.csv").read_text() == "_id,n\n1,7\n" and stat.S_IMODE(os.stat("real.csv").st_mode) == 0o600

    os.mkfifo("pipe.csv")
    ask("CREATE TABLE more_than_a_pipe AS SELECT REPEAT('x', 1000000) AS s")
    writer = threading.Thread(target=ask, args=["COPY more_than_a_pipe TO 'pipe.csv'"])
    writer.start()
    assert Path("pipe.csv").read_text() == f"_id,s\n1,{'x' * 1_000_000}\n"
    writer.join()

    Path("trap.csv").symlink_to("db/t.vrel")
    for target, message in {
        **dict.fromkeys(
            ["'db/t.vrel'", "'db/t.vrel.wal'", "'db/.vrel_tables'", "'db/t.blobs/x'", "'trap.csv'"],
            "a database's own files",
        ),
        "'no/f.parquet'": "Cannot create parquet file 'no/f.parquet': No such file",
        "'/dev/full' (FORMAT CSV)": "No space left",
        "'f.xml' (FORMAT XML)": "Unsupported COPY TO format: XML",
    }.items():
        with pytest.raises(RuntimeError, match=re.escape(message)):
            ask(f"COPY t TO {target}")
    assert ask("COPY t TO 'db/t.csv'") == 1
    with pytest.raises(RuntimeError, match="Table 'no' does not exist"):
        ask("COPY no TO 'f.xml'")
    assert not Path("f.xml").exists()


def test_a_file_becomes_a_temporary_table(connection, ask):
    db = connection.db
    Path("s.csv").write_text("a,b\n1,2\n3\n")
    for policy, message in {"error": "CSV row 2 has 1 fields", "ignore": "on_bad_lines must be"}.items():
        with pytest.raises(OSError, match=f"^Failed to register temp table: {message}"):
            db.register_temp_table("s", "s.csv", policy)
    db.register_temp_table("s", "s.csv", on_bad_lines="skip")
    assert ask("SELECT a, b FROM s") == {"a": [1], "b": [2]} and db.list_tables() == []
    with pytest.raises(ValueError, match=re.escape("Temp table 's' already exists. Use drop_temp_table() first.")):
        db.register_temp_table("s", "s.csv")
    ask("COPY s TO 's.data'")
    db.drop_temp_table("s")
    db.register_temp_table("s", "s.data")
    assert ask("SELECT a FROM s") == {"a": [1]} and Path("s.csv").exists()
    Path("s.csv").write_text("a,b\n")
    db.register_temp_table("empty", "s.csv")
    assert ask("SELECT a, b FROM empty") == {"a": [], "b": []}
