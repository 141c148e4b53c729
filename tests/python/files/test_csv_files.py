"""Queries over CSV files."""

import csv
import gzip
import io
import os
import random
from pathlib import Path

import pytest
import vrel_probe as p

MANY = "".join(f"{i},x\n" for i in range(150))

# The bytes of a file, the options of READ_CSV, and the columns of SELECT * or a part of the error.
CASES = [
    (b"", "", {}),
    (b"a,b", "", {"a": [], "b": []}),
    (b'\xef\xbb\xbf a ," b ",,"c,""d"""\r\n1,2,3,4\r', "", {"a": [1], "b": [2], "col_2": [3], 'c,"d"': [4]}),
    (b"a\n\n1\r\n\r\n+2\n-0", "", {"a": [1, 2, 0]}),
    (
        b'a,b,c,d\n1,1e3,"7", 1\n,-inf,"",\n',
        "",
        {"a": [1, None], "b": [1e3, -float("inf")], "c": [7, None], "d": [" 1", ""]},
    ),
    (b"a,b\n9223372036854775808,9223372036854775808\n1,.5\n", "", {"a": [str(2**63), "1"], "b": [2.0**63, 0.5]}),
    (b"a,b\nnull,null\n1,x\n", "", {"a": [None, 1], "b": ["null", "x"]}),
    (b'_id,b\n1,null\n2,"null"\n', "", {"_id": [1, 2], "b": [None, "null"]}),
    # Stray quotes.
    (b'a,b\n5" disk,"x"y\n"open,2\n3,4\n', "", {"a": ['5" disk', '"open', "3"], "b": ['"x"y', "2", "4"]}),
    (b'a,b\n"x,y",5" disk\n', "", {"a": ["x,y"], "b": ['5" disk']}),
    (b'a,b\n"1,2\n3,4"\n', "", {"a": ['"1', "3"], "b": ["2", '4"']}),
    (b'a,b\n"x,y"z,w\n', "", "CSV row 1 has 3 fields; expected 2"),
    (b'a,b\n"x,y"z,w\n', "on_bad_lines='skip'", {"a": ['"x'], "b": ['y"z']}),
    # Rows of the wrong width.
    (b'a,b\n"x\ny",1\n\n1,2,3\n', "", "CSV row 4 has 3 fields; expected 2"),
    (b"a,b\n1\n2,3\n4,5,6\n", "ON_BAD_LINES='SKIP'", {"a": [2], "b": [3]}),
    (b"a,b\n1\n2,3\n", "on_bad_lines='no', ignore_errors=true", {"a": [2], "b": [3]}),
    (b"a,b\n1\n", "ignore_errors=false", "CSV row 1 has 1 fields; expected 2"),
    (b"a\n", "on_bad_lines=''", "on_bad_lines must be 'error', 'skip', or 'warn'"),
    (b"," * 65_535, "", "has more than 65535 columns"),
    # Other options.
    (b"1,2\n", "header='FALSE', header='true', colour='red'", {"f0": [1], "f1": [2]}),
    (b"\n\r\n", "header=false", {}),
    (b"1,2\n", "header='no'", {"1": [], "2": []}),
    (b"a;b|c\n1;2|3\n", "sep=';x', delimiter='|'", {"a": [1], "b|c": ["2|3"]}),
    (b"a;b;c,d\n1;2;3\n", "delim='AUTO'", {"a": [1], "b": [2], "c,d": [3]}),
    (b"a;b,c\n1,2\n", "delim='auto'", {"a;b": [1], "c": [2]}),
    (b"a,b\n1,x\n7,y\n,z\n2\n", "filter='a>=7'", {"a": [7], "b": ["y"]}),
    (b"a\n0.1\n0.1000000000001\n0.2\n", "filter='a==0.1'", {"a": [0.1, 0.1000000000001]}),
    (b"a\n1\n2\nnan\n", "filter='a!1'", {"a": [2]}),
    (b"a\n1\n2\n", "filter='a >1'", {"a": [1, 2]}),
    # Bytes.
    (gzip.compress(b"a\n1\n") + gzip.compress(b"2\n"), "", {"a": [1, 2]}),
    (gzip.compress(b"a\n1\n")[:-5], "", "Cannot decompress 'f.csv'"),
    (b"a,b\n1,\xc3\n2,\xa9\n", "", "Row 1, column 'b' of 'f.csv' is not valid UTF-8"),
]


@pytest.mark.sanitize
@pytest.mark.parametrize("data, options, expected", CASES, ids=range(len(CASES)))
def test_a_file_reads_as(ask, data, options, expected):
    Path("f.csv").write_bytes(data)
    source = f"read_csv('f.csv'{options and ', '}{options})"
    if isinstance(expected, dict):
        assert ask(f"SELECT * FROM {source}") == expected
        assert ask(f"SELECT COUNT(*) FROM {source}") == {"COUNT(*)": [len(next(iter(expected.values()), []))]}
        return
    for items in ["*"] if "UTF-8" in expected else ["*", "COUNT(*)"]:
        with pytest.raises(RuntimeError, match=expected):
            ask(f"SELECT {items} FROM {source}")


def random_column(rng, rows):
    """Returns the fields of a column whose kind of value may change late, and the values that they stand for."""
    draw = {
        int: lambda: str(rng.randrange(-(10 ** rng.randrange(19)), 10 ** rng.randrange(19))),
        float: lambda: rng.choice([repr(rng.uniform(-9, 9)), f"{rng.random() * 1e3:.2f}", repr(rng.random() * 1e-9)]),
        str: lambda: (
            "w"
            + "".join(rng.choices(["é", " ", "word", ",", ";", "\t", '"', "\n", "\r\n", "1,2\n"], k=rng.randrange(9)))
        ),
    }
    early, late = sorted(rng.choices([int, float, str], k=2), key=[int, float, str].index)
    fields = ["" if rng.random() < 0.1 else draw[early]() for _ in range(rows - 1)] + [draw[late]()]
    return fields, [late(field) if field or late is str else None for field in fields]


@pytest.mark.parametrize("seed", [pytest.param(0, marks=[pytest.mark.sanitize, pytest.mark.threads]), 1, 2])
def test_the_csv_module_of_python_agrees(ask, tiny_morsels, seed):
    rng = random.Random(seed)
    for number in range(25):
        rows = rng.choice([1, 5, 130])
        columns = {f"c{i}": random_column(rng, rows) for i in range(rng.randrange(1, 6))}
        delimiter, end = rng.choice(",;\t|"), rng.choice(["\n", "\r\n"])
        text, blanks = io.StringIO(), rng.choice([0, 0, 0.1])
        writer = csv.writer(
            text, delimiter=delimiter, lineterminator=end, quoting=rng.choice([csv.QUOTE_MINIMAL, csv.QUOTE_ALL])
        )
        for row in [columns, *zip(*(fields for fields, _ in columns.values()))]:
            writer.writerow(row)
            text.write(end * (rng.random() < blanks))
        Path(f"{number}.csv").write_bytes(text.getvalue().removesuffix(rng.choice(["", end])).encode())

        source = f"read_csv('{number}.csv', sep='{delimiter}')"
        expected = repr({name: values for name, (_, values) in columns.items()})
        assert repr(ask(f"SELECT * FROM {source}")) == expected
        for workers in [0, 1]:
            p.limit_workers(workers)
            assert repr(tiny_morsels.sql(f"SELECT * FROM {source}").to_pydict()) == expected
            assert tiny_morsels.sql(f"SELECT COUNT(*) FROM {source}")[0].to_pylist() == [rows]


@pytest.mark.sanitize
def test_morsels_give_the_rows_of_one_serial_pass_through_any_bytes(ask, tiny_morsels):
    rng = random.Random(0)
    for number in range(150):
        pieces = rng.choices(
            ["a,b\n", '"x\n",y\n', "c", ",", '"', "\n", "\r"], [30, 10, 1, 1, rng.choice([1, 9]), 1, 1], k=80
        )
        Path(f"{number}.csv").write_text("p,q\nt,t\n" + "".join(pieces), newline="")
        source = f"read_csv('{number}.csv', on_bad_lines='skip')"
        whole = ask(f"SELECT * FROM {source}")
        assert tiny_morsels.sql(f"SELECT * FROM {source}").to_pydict() == whole
        assert tiny_morsels.sql(f"SELECT COUNT(*) FROM {source}")[0].to_pylist() == [len(whole["p"])]


def test_floats_are_rounded_correctly(ask):
    rng = random.Random(0)
    fields = [
        f"{digits[:point]}.{digits[point:]}"
        for _ in range(30_000)
        for digits in [str(rng.randrange(10 ** rng.randrange(15, 21)))]
        for point in [rng.randrange(20)]
    ]
    Path("f.csv").write_text("\n".join(["x", *fields]))
    assert ask("SELECT * FROM 'f.csv'")["x"] == list(map(float, fields))


def test_types_are_those_of_the_whole_file_however_little_a_query_reads(tiny_morsels):
    for number, (query, expected) in enumerate(
        [
            ("SELECT n FROM {} WHERE s = 'x' LIMIT 1", ["0"]),
            ("SELECT COUNT(*) FROM {} WHERE n = 'many'", [1]),
            ("SELECT (SELECT n FROM {} WHERE s = 'x' LIMIT 1)", ["0"]),
            ("SELECT n FROM {} LIMIT 2 OFFSET 148", [148, 149]),  # A plain LIMIT doesn't look further.
            ("SELECT n FROM {} LIMIT 2 OFFSET 149", ["149", "many"]),
        ]
    ):
        Path(f"{number}.csv").write_text(f"n,s\n{MANY}many,x\n")
        text = query.format(f"'{number}.csv'")
        result = tiny_morsels.sql(text)
        assert result[0].to_pylist() == expected
        assert tiny_morsels.describe(text)[0][1] == str(result[0].type)


def test_cached_types_end_with_their_file(tiny_morsels):
    for last, expected in [("many", "many"), ("2.5", 2.5), ("15", 15), (f"{2**64}", str(2**64))]:
        Path("f.csv").write_text(f"n,s\n{MANY}{last},x\n")
        assert [tiny_morsels.sql("SELECT n FROM 'f.csv'")[0][-1].as_py() for _ in range(2)] == [expected] * 2
    Path("f.csv").write_text(f"n,s\n{2**64},x\n{MANY}2.5,x\n")
    assert tiny_morsels.sql("SELECT n FROM 'f.csv'")[0][0].as_py() == 2.0**64


def test_a_bad_row_behind_a_plain_limit_is_no_error(ask):
    Path("f.csv").write_text("a,b\n1,2\n3,4\nbad\n")
    assert ask("SELECT a FROM 'f.csv' LIMIT 2") == {"a": [1, 3]}
    assert ask("SELECT a FROM 'f.csv' LIMIT 0") == {"a": []}
    with pytest.raises(RuntimeError, match="CSV row 3 has 1 fields"):
        ask("SELECT a FROM 'f.csv' LIMIT 3")


def test_each_skipped_row_is_reported_once_and_by_its_line(tiny_morsels, capfd):
    Path("f.csv").write_text(f"n,s\n1,2,3\n{MANY}\n4\nmany,x\n")
    source = "read_csv('f.csv', on_bad_lines='warn')"
    tiny_morsels.sql(f"SELECT COUNT(*) FROM {source}")
    assert capfd.readouterr().err == ""
    assert tiny_morsels.sql(f"SELECT n FROM {source}").num_rows == 151
    assert sorted(capfd.readouterr().err.splitlines()) == [
        "Quorvane CSV warning: skipped row 1 with 3 fields; expected 2",
        "Quorvane CSV warning: skipped row 153 with 1 fields; expected 2",
    ]


@pytest.mark.parametrize(
    "query, expected",
    [
        ("SELECT k, SUM(n), AVG(n) FROM {} GROUP BY k", [("a", 2**53 + 1, 2.0**52), (None, None, None)]),
        ("SELECT k, SUM(n) FROM {} WHERE id BETWEEN 1 AND 9 GROUP BY k HAVING SUM(n) > 0", [("a", 2**53 + 1)]),
        ("SELECT k, MAX(id) FROM {} WHERE id > 2 AND id < 9 GROUP BY k ORDER BY k LIMIT 1", [(None, 3)]),
        ("SELECT COUNT(DISTINCT k), COUNT(DISTINCT n) FROM {}", [(1, 2)]),
        # All other shapes behave as over a table.
        ("SELECT k, SUM(n) FROM {} WHERE id <> 1 GROUP BY k", [("a", 1), ("", 0)]),
        ("SELECT k, SUM(n) FROM {} GROUP BY k HAVING COUNT(*) = 1", [("", 0)]),
        ("SELECT k, COUNT(*) FROM {} GROUP BY k", [("a", 2), ("", 1)]),
        ("SELECT k, COUNT(DISTINCT id) FROM {} GROUP BY k", [("a", 2), ("", 1)]),
        ("SELECT COUNT(DISTINCT k), COUNT(*) FROM {}", [(2, 3)]),
        ("SELECT COUNT(*), SUM(n), AVG(n), MIN(n) FROM {} WHERE id = 3", [(1, 0, 0.0, None)]),
    ],
)
def test_empty_fields_in_aggregates(ask, query, expected):
    for quote in ["", '"']:
        Path("f.csv").write_text(f"id,k,n\n1,{quote}a{quote},{2**53}\n2,a,1\n3,,\n")
        assert list(zip(*ask(query.format("'f.csv'")).values())) == expected


def test_the_extension_chooses_the_reader(ask):
    for name, data in {
        "F.TSV": b"a\tb,c\n1\t2\n",
        "f.txt": b"a|b\n1|2\n",
        "f.csv.gz": gzip.compress(b"a,b\n1,2\n"),
    }.items():
        Path(name).write_bytes(data)
        assert list(ask(f"SELECT * FROM '{name}'").values()) == [[1], [2]]
    os.mkfifo("pipe.csv")
    for name, message in {
        "f.json.gz": "Unsupported file format for 'f.json.gz'. Supported: .csv, .tsv,",
        "no.csv": "Cannot open CSV file 'no.csv': No such file",
        "no.jsonl": "Cannot open JSON file 'no.jsonl': No such file",
        "no.parquet": "Cannot open Parquet file 'no.parquet': No such file",
        "pipe.csv": "Cannot open CSV file 'pipe.csv': not a regular file",
    }.items():
        with pytest.raises(RuntimeError, match=message):
            ask(f"SELECT * FROM '{name}'")


def test_a_file_is_a_source_like_any_other(ask, tiny_morsels):
    Path("f.csv").write_text("k,v\n1,a\n2,b\n")
    Path("empty.csv").touch()
    assert list(ask("SELECT * FROM 'f.csv' x CROSS JOIN 'f.csv'")) == ["k", "v", "f.csv.k", "f.csv.v"]
    assert list(ask("SELECT * FROM 'f.csv' x CROSS JOIN read_csv('f.csv')"))[-1] == "READ_CSV.v"
    ask("CREATE TABLE t AS SELECT * FROM 'f.csv'; CREATE VIEW w AS SELECT v FROM 'f.csv' WHERE k > 1")
    assert ask("SELECT * FROM w") == {"v": ["b"]}
    assert ask("SELECT (SELECT COUNT(*) FROM read_csv('f.csv') f WHERE t.k > 1) AS n FROM t") == {"n": [0, 2]}
    assert ask("SELECT * FROM 'empty.csv' UNION SELECT * FROM 'empty.csv'") == {}
    with pytest.raises(RuntimeError, match="no column"):
        ask("SELECT (SELECT * FROM 'empty.csv')")
    assert tiny_morsels.stage("SELECT COUNT(*) FROM 'f.csv'") == "direct_file"
    assert tiny_morsels.stage("SELECT v FROM read_csv('f.csv')") == "table_function"
