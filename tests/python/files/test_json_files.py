"""Queries over JSON files."""

import json
import random
import re
from pathlib import Path

import pytest

MANY = '{"a": 1, "n": null}\n' * 120

# The text of a file, and the columns of SELECT * or a part of the error.
CASES = [
    (" \n", {}),
    ("[]", {}),
    (
        '\ufeff{"b": 1, "a": true}\r\n\n {"a": null, "c": "x", "b": 2, "b": 3}',
        {"b": [1, 3], "a": [True, None], "c": [None, "x"]},
    ),
    (
        '[{"b": 1, "a": "x"}, 5, {"a": "y", "c": true}]',
        {"a": ["x", None, "y"], "b": [1, None, None], "c": [None, None, True]},
    ),
    (
        '[{"f": 1, "t": 1.50, "m": true}, {"f": 2.5, "t": "x", "m": 0}]',
        {"f": [1.0, 2.5], "m": ["true", "0"], "t": ["1.50", "x"]},
    ),
    ('[{"h": 18446744073709551616, "n": [1, {"a": "]"}]}]', {"h": [str(2**64)], "n": ['[1, {"a": "]"}]']}),
    (r'{"\u00e9": "\"\\\/\b\f\n\r\t\ud83d\ude00"}', {"é": ['"\\/\b\f\n\r\t😀']}),
    ('{\n"b": "x",\n"a": {"0": 1}\n}', {"a": ['{"0": 1}'], "b": ["x"]}),
    ('{"columns": ["id", 7, "name"], "data": [[1, "a"], [2], 9]}', {"id": [1, 2, None], "name": ["a", None, None]}),
    ('{"q": {"10": 2.5, "9": 3}, "p": {"0": 1, "1": 7, "1": 2}}', {"q": [3.0, 2.5], "p": [1, 2]}),
    ('{"b": true}\n' * 120 + '{"b": 0}', {"b": ["true"] * 120 + ["0"]}),
    ('{"x": {"a": 1}}', "must be row numbers at line 1 column 9"),
    ('{"p": {"0": 1}, "q": {}}', "Column 'q' of 'f.json' has 0 values; expected 1"),
    ("[1, 2]", "Expected array of objects"),
    ("[{}]", "have no keys"),
    ('{"a": 1}\n[1]', "JSON schema inference: Json error: Expected JSON record to be an object, found [1] at line 2"),
    (
        '[\n{"a": 1},\n{"a": tru}]',
        "JSON schema inference: Json error: Not valid JSON: expected a value at line 3 column 7",
    ),
    (MANY + '{"a": 1,}', "Json error: Not valid JSON: expected a key in double quotes at line 121 column 9"),
    ('{"a": 1}\n{"a": "\\ud800"}', "Row 2, column 'a' of 'f.json' is not valid UTF-8"),
    ('[{"a": "x"}, {"a": "\\ud800"}]', "Row 2, column 'a' of 'f.json' is not valid UTF-8"),
    ('{"a": ' + "[" * 100_000, "nested too deeply"),
    *[
        (f'{{"a": {value}}}', "Not valid JSON")
        for value in ["01", "1.", "-", "1e", '"\\x"', '"\\u12"', '"\t"', '"x', "1 2"]
    ],
]


@pytest.mark.sanitize
@pytest.mark.parametrize("text, expected", CASES, ids=range(len(CASES)))
def test_a_file_reads_as(ask, text, expected):
    Path("f.json").write_text(text, newline="")
    if isinstance(expected, dict):
        assert repr(ask("SELECT * FROM 'f.json'")) == repr(expected)
    else:
        with pytest.raises(RuntimeError, match=re.escape(expected)):
            ask("SELECT * FROM 'f.json'")


@pytest.mark.parametrize(
    "line, query, last",
    [
        ('{"a": 2.5}', "*", {"a": 2.5, "n": None}),
        ('{"n": 7}', "*", {"a": None, "n": 7}),
        ('{"z": "new"}', "*", {"a": None, "n": None, "z": "new"}),
        ('{"z": "new"}', "z", {"z": "new"}),
    ],
)
def test_a_late_line_widens_the_table(tiny_morsels, line, query, last):
    Path("f.jsonl").write_text(MANY + line)
    assert tiny_morsels.sql("SELECT * FROM 'f.jsonl' LIMIT 120").to_pylist()[-1] == {"a": 1, "n": None}
    assert tiny_morsels.sql(f"SELECT {query} FROM 'f.jsonl'").to_pylist()[-1] == last


@pytest.mark.sanitize
def test_the_json_module_of_python_agrees(ask, tiny_morsels):
    rng = random.Random(0)
    draw = {
        "i": lambda: rng.randrange(-(2**63), 2**63) >> rng.randrange(64),
        "x": lambda: rng.uniform(-1, 1) * 10 ** rng.randrange(-30, 30),
        "b": lambda: rng.random() < 0.5,
        "t": lambda: "".join(rng.choices(['"', "\\", "\n", "\x01", "é", "😀", "some words"], k=rng.randrange(12))),
    }
    rows = [{key: draw[key]() for key in rng.sample(list(draw), rng.randrange(5))} for _ in range(300)]
    expected = {key: [row.get(key) for row in rows] for key in draw}
    Path("lines.json").write_text("\n".join(json.dumps(row, ensure_ascii=rng.random() < 0.5) for row in rows))
    Path("array.json").write_text(json.dumps(rows, indent=1))
    assert ask("SELECT * FROM 'lines.json'") == ask("SELECT * FROM 'array.json'") == expected
    assert tiny_morsels.sql("SELECT * FROM 'lines.json'").to_pydict() == expected


@pytest.mark.sanitize
def test_lines_are_counted_without_being_parsed(tiny_morsels):
    lines = [
        '{"v": 500}',
        '{"v": "200"}\r',
        '{"o": {"v": 500}, "v": 5}',
        '{"s": "\\"v\\": 900", "k": "v", "v" : 1e3}',
        "",
    ]
    Path("f.json").write_text("\n".join([*lines, '{"l": [{"v": 500}]}', '{"v": null}', 'no "JSON\\']))
    for where, count in {"": 7, "WHERE v > 100": 3, "WHERE 200 >= t.v": 2, "WHERE v != 5": 3, "WHERE w = 1": 0}.items():
        assert tiny_morsels.sql(f"SELECT COUNT(*) AS n FROM read_json('f.json') t {where}").to_pydict() == {
            "n": [count]
        }
    for text, count in {"": 0, '[\n{"v": 1}\n]': 1, '{"v": {"0": 1, "1": 2}}\n': 2}.items():
        Path("f.json").write_text(text)
        assert tiny_morsels.sql("SELECT COUNT(*) FROM read_json('f.json')").to_pydict() == {"COUNT(*)": [count]}
