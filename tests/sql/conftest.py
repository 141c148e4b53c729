"""Runs each `*.test` file of this folder as one test, on a database of its own.

A file is a list of records in the sqllogictest form, with blank lines between them; `#` starts a comment.

    statement ok                  statement count 2                statement error Table 'u' does not exist
    CREATE TABLE t (a INT)        INSERT INTO t VALUES (1), (2)    SELECT * FROM u

    query IT rowsort colnames
    SELECT a, b FROM t
    ----
    a b
    1 NULL

An error must contain the given text. `query` has a letter for the type of each column: Integer, Real, Text, Boolean,
Date, timeStamp, X for bytes, Vector. `rowsort` ignores the order of rows; `colnames` expects the names as first row.
Cells are separated by blanks, and an empty text is written (empty).
"""

import dataclasses
import itertools
import tempfile

import pyarrow as pa
import pytest
from connections import Connection

TYPE_LETTERS = {
    "I": pa.types.is_integer,
    "R": pa.types.is_floating,
    "T": pa.types.is_string,
    "B": pa.types.is_boolean,
    "D": pa.types.is_date,
    "S": pa.types.is_timestamp,
    "X": lambda type: pa.types.is_binary(type) or pa.types.is_large_binary(type),
    "V": pa.types.is_fixed_size_list,
}


@dataclasses.dataclass
class Record:
    line: int
    head: str
    sql: str
    rows: list[str]


class Mismatch(Exception):
    pass


def read_records(text):
    lines = [(number, line) for number, line in enumerate(text.splitlines(), 1) if not line.startswith("#")]
    for blank, block in itertools.groupby(lines, lambda numbered: not numbered[1].strip()):
        if not blank:
            (number, head), *body = block
            sql, _, rows = "\n".join(line for _, line in body).partition("\n----")
            yield Record(number, head, sql, rows.splitlines()[1:])


def cell_text(cell):
    if cell is None:
        return "NULL"
    if isinstance(cell, bool):
        return str(cell).lower()
    if isinstance(cell, bytes):
        return "0x" + cell.hex()
    return str(cell).replace("\0", "\\0").replace("\n", "\\n") or "(empty)"


def expect(what, expected, actual):
    if expected != actual:
        raise Mismatch(f"expected {what}:\n{expected}\nbut got:\n{actual}")


def check_query(record, batch, types, *options):
    if set(options) - {"nosort", "rowsort", "colnames"}:
        raise Mismatch(f"unknown option in: {record.head}")
    letters = [next((letter for letter, fits in TYPE_LETTERS.items() if fits(t)), str(t)) for t in batch.schema.types]
    expect("types", types, "".join(letters))
    expected = [" ".join(row.split()) for row in record.rows]
    if "colnames" in options:
        expect("names", expected.pop(0), " ".join(batch.schema.names))
    rows = zip(*(column.to_pylist() for column in batch.columns))
    actual = [" ".join(" ".join(map(cell_text, row)).split()) for row in rows]
    order = sorted if "rowsort" in options else list
    expect("rows", "\n".join(order(expected)), "\n".join(order(actual)))


def check_record(record, session):
    try:
        result = session.sql(record.sql)
    except RuntimeError as error:
        if not record.head.startswith("statement error"):
            raise Mismatch(f"failed with: {error}") from None
        if (text := record.head.removeprefix("statement error").strip()) not in str(error):
            expect("an error with", text, str(error))
        return
    match record.head.split():
        case ["statement", "ok"]:
            pass
        case ["statement", "count", count]:
            expect("the count", int(count), result)
        case ["statement", "error", *_]:
            raise Mismatch("expected an error, but the statement ran")
        case ["query", *words] if not isinstance(result, int):
            check_query(record, result, *words)
        case _:
            raise Mismatch(f"cannot check '{record.head}' against {result}")


class Script(pytest.Item):
    def runtest(self):
        failures = []
        with tempfile.TemporaryDirectory() as directory:
            session = Connection(directory)
            for record in read_records(self.path.read_text()):
                try:
                    check_record(record, session)
                except Mismatch as mismatch:
                    failures.append(f"{self.parent.nodeid}:{record.line}: {record.sql}\n{mismatch}")
            session.db.close()  # It waits for background work, which would write into the directory as it is removed.
        if failures:
            pytest.fail("\n\n".join(failures), pytrace=False)

    def reportinfo(self):
        return self.path, None, self.name


class ScriptFile(pytest.File):
    def collect(self):
        script = Script.from_parent(self, name=self.path.stem)
        script.add_marker(pytest.mark.sanitize)
        yield script


def pytest_collect_file(file_path, parent):
    if file_path.suffix == ".test":
        return ScriptFile.from_parent(parent, path=file_path)
