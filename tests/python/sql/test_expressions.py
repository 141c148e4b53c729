"""Random expressions over random rows: one answer in every shape of the data, and the answer of sqlite3."""

import math
import random
import sqlite3

import pyarrow as pa
import pytest
import vrel_probe as p
from stacks import on_a_small_stack

ROWS = 150
TEXTS = ["", "a", "ab", "Oslo", "rome", " b ", "12", "7"]

# Capitals in braces stand for an Integer, Float, Text or Condition. The first form of each kind is a leaf.
SHARED_WITH_SQLITE = {
    "I": [
        "{integer}",
        *["({I} + {I})", "({I} - {I} - {I})", "({I} * {I})", "(- {I})", "ABS({I})", "LENGTH({T})", "NULLIF({I}, {I})"],
        *["COALESCE({I}, {I}, {I})", "IFNULL({I}, {I})", "CAST({F} AS INTEGER)", "CASE WHEN j <> 0 THEN {I} / j END"],
        *["CASE WHEN {C} THEN {I} WHEN {C} THEN {I} ELSE {I} END", "CASE {I} WHEN {I} THEN {I} WHEN 1 THEN {I} END"],
    ],
    "F": ["{float}", "({F} + {I})", "({F} * {F})", "({I} - {F})", "ABS({F})", "COALESCE({F}, {F})"],
    "T": [
        "{text}",
        *["UPPER({T})", "LOWER({T})", "TRIM({T})", "SUBSTR({T}, 2, 2)", "REPLACE({T}, 'a', 'xy')", "CAST({I} AS TEXT)"],
        *["COALESCE({T}, {T})", "NULLIF({T}, {T})", "CASE WHEN {C} THEN {T} ELSE {T} END"],
    ],
    "C": [
        "{test}",
        *["{I} {op} {I}", "{F} {op} {I}", "{I} {op} {F}", "{F} {op} {F}", "{T} {op} {T}", "NOT ({C})"],
        *["({C} AND {C})", "({C} OR {C})", "({C} AND {C} AND {C})", "({C} OR {C} OR {C})", "(j <> 0 AND 10 / j > 1)"],
    ],
    "integer": ["i", "j", "i", "j", "0", "1", "-3"],
    "float": ["f", "f", "0.5", "2.0"],
    "text": ["s", "s", "s", "u", "'a'", "'Oslo'"],
    "op": ["=", "<>", "<", "<=", ">", ">="],
    "test": [
        *["i {op} 2", "1.5 {op} i", "f {op} 1", "s {op} 'ab'", "i {op} NULL", "s IS NULL", "f IS NOT NULL"],
        *["i IN (1, 2.0, 3.5, 40000000)", "j NOT IN (0, NULL)", "f IN (0, 1.5)", "i BETWEEN -1 AND 2.5"],
        *["f NOT BETWEEN 0 AND 1", "(i = 1 OR i = 2 OR j = 0 OR i = 3 OR i = 0)"],
    ],
}
OUR_OWN = {
    "I": ["SIZE(SPLIT({T}, 'o'))", "IF(s REGEXP '^\\d+$', CAST(s AS INT), {I})", "DECODE({T}, {T}, {I}, 'a', 1, 2)"],
    "F": ["g", "GREATEST({F}, {I})", "IF({C}, {I}, {F})", "ROUND({F}, {I})"],
    "T": ["CONCAT({T}, {F})", "CONCAT_WS({T}, u, {I})", "IF({C}, {I}, {T})", "NVL2({T}, {T}, {F})", "JSON_ARRAY({T})"],
    "C": ["REGEXP_LIKE({T}, 'a|o$')", "i BETWEEN {I} AND {F}", "IF({C}, {C}, b)"],
    "test": [
        *["s LIKE '%o%'", "s NOT LIKE 'a%'", "u LIKE '_b'", "s LIKE 'a'", "s NOT REGEXP 'a'", "s NOT IN ('a', '7')"],
        *["u IN ('a', NULL)", "g {op} 0", "g NOT IN (1)", "b {op} TRUE", "i {op} 1e30", "f {op} 9007199254740993"],
        *["d {op} '1970-01-02'", "d {op} '1970-01-02 10:00'", "d IN ('1970-01-01', 2)", "i IN ()"],
    ],
}
EVERYTHING = {kind: forms + OUR_OWN.get(kind, []) for kind, forms in SHARED_WITH_SQLITE.items()}


class Writer:
    def __init__(self, grammar, chance, depth):
        self.grammar, self.chance, self.depth = grammar, chance, depth

    def __getitem__(self, kind):
        forms = self.grammar[kind]
        form = forms[0] if kind.isupper() and self.chance.randrange(4) >= self.depth else self.chance.choice(forms)
        return form.format_map(Writer(self.grammar, self.chance, self.depth - 1))


def random_expressions(grammar, kinds, count):
    chance = random.Random(1)
    return [(kind, Writer(grammar, chance, 4)[kind]) for kind in chance.choices(kinds, k=count)]


@pytest.fixture(scope="module")
def table():
    chance = random.Random(2)

    def column(values, type=None):
        return pa.array(chance.choices([*values, None], k=ROWS), type)

    integers, floats = range(-3, 5), [-1.5, -0.0, 0.0, 1.0, 1.5, 2.25]
    return pa.table(
        {
            **{"i": column(integers), "j": column(integers), "f": column(floats), "g": column([1.0, -2.0, math.nan])},
            **{"s": column(TEXTS), "u": column(TEXTS), "b": column([True, False]), "d": column(range(3), pa.date32())},
        }
    )


def with_texts(table, encode):
    return pa.table({name: encode(c.to_pylist()) if name in "su" else c for name, c in zip(table.column_names, table)})


def untidy_dictionary(texts, unused):
    """Holds every text twice, NULL both as a key and as an entry, and entries that no row names."""
    entries = [*TEXTS, None] * 2 + ["unused"] * unused
    keys = [entries.index(text, row % 2 * (len(TEXTS) + 1)) for row, text in enumerate(texts)]
    keys = [None if texts[row] is None and row % 3 else key for row, key in enumerate(keys)]
    return pa.DictionaryArray.from_arrays(pa.array(keys, pa.int16()), entries)


def listed(array):
    return [repr(value) for value in array.to_pylist()]


@pytest.mark.sanitize
def test_the_shape_of_the_data_changes_no_answer(table):
    shapes = {
        "large": with_texts(table, lambda texts: pa.array(texts, pa.large_string())),
        "few combinations": with_texts(table, lambda texts: pa.array(texts).dictionary_encode()),
        "small dictionary": with_texts(table, lambda texts: untidy_dictionary(texts, 1)),
        "large dictionary": with_texts(table, lambda texts: untidy_dictionary(texts, 500)),
        "slice": pa.concat_tables([table.slice(0, 5), table]).combine_chunks().slice(5),
    }
    picked = sorted(random.Random(3).sample(range(ROWS), 70))
    for kind, expression in random_expressions(EVERYTHING, "IFTCC", 500):
        expected = listed(p.evaluate(expression, table))
        for shape, data in shapes.items():
            for rows in [None, picked, picked[:1], picked[-1:]]:
                wanted = [expected[row] for row in rows or range(ROWS)]
                assert listed(p.evaluate(expression, data, rows)) == wanted, (shape, expression)
                if kind == "C":
                    passing = [value == "True" for value in wanted]
                    assert p.mask(expression, data, rows).to_pylist() == passing, (shape, expression)


def test_many_blocks_give_what_one_does(table):
    encoded = with_texts(table, lambda texts: untidy_dictionary(texts, 20_000))
    for data in [table, encoded]:
        large = pa.concat_tables([data] * 450).combine_chunks()
        for kind, expression in random_expressions(SHARED_WITH_SQLITE, "IFTC", 60):
            assert p.evaluate(expression, large) == pa.concat_arrays([p.evaluate(expression, table)] * 450), expression
            if kind == "C":
                assert p.mask(expression, large) == pa.concat_arrays([p.mask(expression, table)] * 450)


def test_sqlite_agrees(table):
    peer = sqlite3.connect(":memory:")
    peer.execute("CREATE TABLE t (i, j, f, s, u)")
    peer.executemany("INSERT INTO t VALUES (:i, :j, :f, :s, :u)", table.to_pylist())
    for _, expression in random_expressions(SHARED_WITH_SQLITE, "IFTCC", 1500):
        expected = [value for (value,) in peer.execute(f"SELECT {expression} FROM t")]
        assert p.evaluate(expression, table).to_pylist() == expected, expression


def test_a_scan_passes_the_rows_for_which_the_condition_is_true(table, tmp_path):
    p.write(tmp_path / "t.vrel", table)
    session = p.Session(tmp_path)
    only_column_tests = {**EVERYTHING, "C": ["{test}", "NOT ({C})", "({C} AND {C})", "({C} OR {C})", "{I} {op} {F}"]}
    for _, condition in random_expressions(only_column_tests, "C", 1500):
        expected = [row + 1 for row, value in enumerate(p.evaluate(condition, table).to_pylist()) if value]
        assert session.sql(f"SELECT _id FROM t WHERE {condition}")["_id"].to_pylist() == expected, condition


@pytest.mark.sanitize
@pytest.mark.parametrize("bits", [8, 52, 53, 63])
def test_integer_division_is_exact(bits):
    chance = random.Random(bits)
    divisors = [chance.randrange(1, 2 ** chance.randint(1, bits)) for _ in range(5000)]
    pairs = [(max(chance.randrange(2**bits) // b * b - chance.randrange(2), 0), b) for b in divisors]
    for sign_a, sign_b in [(1, 1), (1, -1), (-1, 1), (-1, -1)]:
        table = pa.table({"a": [sign_a * a for a, _ in pairs], "b": [sign_b * b for _, b in pairs]})
        assert p.evaluate("a / b", table).to_pylist() == [sign_a * sign_b * (a // b) for a, b in pairs]


def test_an_entry_that_no_row_needs_cannot_fail():
    table = pa.table({"s": pa.array(["1", "junk", "3"] * 10).dictionary_encode(), "n": [1, 0, 1] * 10})
    assert p.evaluate("IF(n = 1, CAST(s AS INT), 0)", table).to_pylist() == [1, 0, 3] * 10
    assert p.mask("NULLIF(s, 'junk') <> '' AND CAST(s AS INT) > 1", table).true_count == 10
    with pytest.raises(RuntimeError, match="Invalid cast to INT32 for value 'junk'"):
        p.evaluate("CAST(s AS INT)", table)


def test_combinations_of_several_dictionaries():
    rows = [("a", "1", "x"), ("b", None, "y"), (None, "2", "z"), ("a", "junk", None), ("b", "1", "w")] * 40
    table = pa.table({name: pa.array(texts).dictionary_encode() for name, texts in zip("stu", zip(*rows))})
    joined = ["".join(filter(None, row)) for row in rows]
    assert p.evaluate("CONCAT(s, t, u)", table).to_pylist() == joined
    # No row has the combination ('b', 'junk'), which fails.
    assert p.evaluate("IF(s = 'b', CAST(t AS INT), 0)", table).to_pylist() == [0, None, 0, 0, 1] * 40


def nested(form, core, levels):
    before, after = form.split("{}")
    return before * levels + core + after * levels


LONG_AND_DEEP = {
    "equalities": (" OR ".join(f"n = {2 * i}" for i in range(100_000)), [False, True]),
    "ranges": (" OR ".join(f"n > {100_000 - i}" for i in range(100_000)), [False, True]),
    "conjuncts": (" AND ".join(f"n <> {2 * i}" for i in range(100_000)), [True, False]),
    "terms": (" + ".join(["n"] * 100_000), [100_000, 200_000]),
    "parentheses": (nested("(1 + 1 * {})", "n", 498), [499, 500]),
    "negations": (nested("NOT {}", "n = 1", 498), [True, False]),
    "calls": (nested("IF(n < 0 OR n > 0 AND 0 < 1 + 1 * {}, n, 0)", "n", 498), [1, 2]),
    "branches": (nested("CASE WHEN n < 0 OR n > 0 AND 0 < 1 + 1 * {} THEN n END", "n", 498), [1, 2]),
    "texts": (nested("CONCAT(n < 0 OR s > '' AND 0 < 1 + 1 * LENGTH({}))", "s", 249), ["true", "true"]),
    "json": (nested("JSON_ARRAY(n < 0 OR n > 0 AND '' < {})", "s", 498), ["[true]", "[true]"]),
    "aggregates": (nested("GROUP_CONCAT(IF(n < 0 OR n > 0 AND '' < {}, 'a', 'b'))", "s", 249), ["a,a", "a,a"]),
    "subjects": (nested("DECODE(1 + 1 * {} - 1, 1, 1, 2, 2)", "n", 498), [1, 2]),
}


@pytest.mark.parametrize("name", LONG_AND_DEEP)
def test_what_the_parser_accepts_runs_in_a_small_stack(name):
    expression, expected = LONG_AND_DEEP[name]
    table = pa.table({"n": [1, 2], "s": pa.array(["a", "a"]).dictionary_encode()})
    assert on_a_small_stack(p.evaluate, expression, table).to_pylist() == expected
