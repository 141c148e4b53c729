"""Runs the files of `expression_cases/` over the table below, with its texts in every encoding.

A line is `expression  ->  outcome`. The outcome is a Python list with a value for each row, one value for all rows, or
`!` and the whole text of an error.
"""

import math
from datetime import date, datetime
from pathlib import Path

import pyarrow as pa
import pytest
import vrel_probe as p

TABLE = pa.table(
    {
        "n": [3, 0, 7],
        "big": [2**63 - 1, None, -(2**63)],
        "x": [1.5, math.nan, None],
        "flag": [True, None, False],
        "city": ["Oslo", None, "Rome"],
        "path": ["C:\\x", "a_b", "é%b"],
        "day": [date(2024, 3, 5), None, date(1970, 1, 1)],
        "at": [datetime(2024, 3, 5, 10, 20, 30, 500000), None, datetime(1970, 1, 1)],
        "written": ["2024-03-05", "2024-03-05", "never"],
    }
)
NAMES = {"nan": math.nan, "inf": math.inf, "date": date, "datetime": datetime}


def with_texts_as(type):
    return pa.table({name: c.cast(type) if c.type == pa.string() else c for name, c in zip(TABLE.column_names, TABLE)})


def outcome(expression, table):
    try:
        return repr(p.evaluate(expression, table).to_pylist())
    except RuntimeError as error:
        return f"! {error}"


def expected_outcome(text):
    if text.startswith("!"):
        return text
    value = eval(text, NAMES)
    return repr(value if isinstance(value, list) else [value] * len(TABLE))


@pytest.mark.sanitize
@pytest.mark.parametrize("text_type", [pa.string(), pa.large_string(), pa.dictionary(pa.int8(), pa.string())], ids=str)
@pytest.mark.parametrize("file", sorted(Path(__file__).with_name("expression_cases").iterdir()), ids=lambda f: f.stem)
def test_cases(file, text_type):
    table = with_texts_as(text_type)
    lines = [line for line in file.read_text().split("\n") if line and not line.startswith("#")]
    wrong = []
    for expression, expected in (line.split("  ->  ") for line in lines):
        if (seen := outcome(expression, table)) != expected_outcome(expected):
            wrong.append(f"{expression} gives {seen}, not {expected}")
    assert not wrong, "\n".join(wrong)
