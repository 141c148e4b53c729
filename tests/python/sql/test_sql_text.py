"""SQL text becomes trees, and trees become JSON and come back."""

import bisect
import json
import random
import re
import sqlite3

import pytest
import vrel_probe as p
from random_statements import Generator
from sql_text_cases import ERRORS, SYNONYMS, TREES, where
from stacks import on_a_small_stack


def compact(tree):
    return json.dumps(tree, separators=(",", ":"), ensure_ascii=False)


def error_of(function, text):
    with pytest.raises(RuntimeError) as raised:
        function(text)
    return str(raised.value)


@pytest.mark.parametrize("text, piece", TREES)
def test_a_text_gives_its_tree(text, piece):
    (tree,) = p.parse(text)
    assert piece in tree
    assert '{"Float64":null}' in tree or p.reads_back(text)


@pytest.mark.parametrize("text, synonym", SYNONYMS)
def test_synonyms_give_one_tree(text, synonym):
    assert p.parse(text) == p.parse(synonym)


@pytest.mark.parametrize("marked, message", ERRORS)
def test_a_mistake_gives_its_message(marked, message):
    text, at = marked.replace("▸", ""), marked.find("▸")
    if at >= 0:
        near = text[max(at - 16, 0) : at + 16].replace("\n", " ")
        message = f"Syntax error at 1:{at + 1} (pos {at}): {message} (near: {near})"
    assert error_of(p.parse, text) == f"Query parse error: {message}"


@pytest.mark.sanitize
def test_random_statements_of_every_kind_give_their_trees_and_read_back():
    kinds = set()
    for seed in range(2500):
        text, tree = Generator(seed).statement()
        assert p.parse(text) == [compact(tree)], text
        assert p.reads_back(text), text
        kinds.add(tree if isinstance(tree, str) else next(iter(tree)))
    assert len(kinds) == 44


def evaluate(expr):
    """Computes the JSON of a constant expression over integers as sqlite3 does. None is NULL."""
    ((kind, node),) = expr.items()
    if kind == "Literal":
        return node["Int64"]
    if kind == "UnaryOp":
        value = evaluate(node["expr"])
        return None if value is None else -value if node["op"] == "Minus" else int(not value)
    a, op, b = evaluate(node["left"]), node["op"], evaluate(node["right"])
    if op == "And" and 0 in (a, b) or op == "Or" and (a or b):
        return int(op == "Or")
    if None in (a, b) or op in ("Div", "Mod") and b == 0:
        return None
    quotient = int(a / (b or 1))
    logic = {"And": 1, "Or": 0, "Eq": a == b, "NotEq": a != b, "Lt": a < b, "Le": a <= b, "Gt": a > b, "Ge": a >= b}
    return int({"Add": a + b, "Sub": a - b, "Mul": a * b, "Div": quotient, "Mod": a - quotient * b, **logic}[op])


def test_operators_group_as_in_sqlite():
    rng, reference = random.Random(1), sqlite3.connect(":memory:")

    def chain(make, operators):
        return " ".join(f"{rng.choice(operators)} {make()}" if place else make() for place in range(rng.randint(1, 4)))

    def arithmetic():
        return chain(lambda: rng.choice(["", "", "- ", "- - "]) + str(rng.randrange(10)), "+-*/%")

    def predicate():
        test = rng.choice(
            ["", "= {}", "<> {}", "< {}", "<= {}", "> {}", ">= {}", "BETWEEN {} AND {}", "NOT BETWEEN {} AND {}"]
        )
        return f"{'NOT ' * rng.randrange(3)}{arithmetic()} {test.format(arithmetic(), arithmetic())}"

    for _ in range(2000):
        text = rng.choice([arithmetic, predicate, lambda: chain(predicate, ["AND", "OR"])])()
        tree = json.loads(p.parse(where(text))[0])["Select"]["where_clause"]
        assert evaluate(tree) == reference.execute(f"SELECT {text}").fetchone()[0], text


def test_debug_text_names_every_field():
    assert p.debug_text("COMMIT") == "Commit"
    assert p.debug_text('UPDATE t SET `a"b` = 1.0 - 2 - [0.1]') == (
        r'Update { table: "t", assignments: [("a\"b", BinaryOp { left: BinaryOp { left: Literal(Float64(1.0)), '
        "op: Sub, right: Literal(Int64(2)) }, op: Sub, right: ArrayLiteral([0.1]) })], where_clause: None }"
    )
    assert p.debug_text("SELECT * FROM t LIMIT 3") == (
        'Select(SelectStatement { distinct: false, distinct_on: None, columns: [All], from: Some(Table { table: "t", '
        "alias: None }), joins: [], where_clause: None, group_by: [], group_by_exprs: [], having: None, order_by: [], "
        "limit: Some(3), offset: None, window_row_number_limit: None })"
    )


def set_variable(value):
    return '{"SetVariable":{"name":"v","value":%s}}' % value


@pytest.mark.parametrize(
    "given, written",
    [
        (' {"Commit" : null} ', '"Commit"'),
        ('{"DropTable":["t",true]}', '{"DropTable":{"table":"t","if_exists":true}}'),
        ('{"Pragma":{"x":[1],"x":2,"name":"\\ud83d\\ude00\\/"}}', '{"Pragma":{"name":"😀/","arg":null}}'),
        ('{"Select":[false,null,[{"All":null}],null,[],null,[],[],null,[],null,null,null]}', p.parse("SELECT *")[0]),
        (set_variable('{"Float64":5}'), set_variable('{"Float64":5.0}')),
        (set_variable('{"Json":{"b":1,"a":[null]}}'), set_variable('{"Json":{"a":[null],"b":1}}')),
        *(
            (set_variable(value),) * 2
            for value in [
                '{"Array":[{"Array":["Null"]},{"Int8":-128},{"UInt32":4294967295},{"Date":-1},{"Timestamp":1}]}',
                '{"Array":[{"UInt64":18446744073709551615},{"Int64":-9223372036854775808},{"Float32":0.1}]}',
                '{"Array":[{"Blob":[]},{"FixedList":[0,0,128,63]},{"String":"\\b\\f\\u001f\x7f"}]}',
            ]
        ),
    ],
)
def test_json_is_read_in_all_its_forms(given, written):
    assert p.rewrite_json(given) == written


@pytest.mark.parametrize(
    "given, complaint",
    [
        ('"Commit" x', "JSON"),
        ('"commit"', "a known kind"),
        ('"DropView"', "the content of DropView"),
        ('{"Commit":{}}', "no content for Commit"),
        ('{"Commit":null,"Rollback":null}', "one member"),
        ('{"DropTable":["t"]}', "2 elements at /DropTable"),
        ('{"DropTable":{"table":"t"}}', "the field if_exists"),
        ('{"DropView":{"name":"a","name":"b"}}', "only one field name"),
        ('{"Explain":{"stmt":{"DropView":{"name":null}},"analyze":true}}', "a string at /Explain/stmt/DropView/name"),
        ('{"CreateFtsIndex":["t",null,true,-1]}', "unsigned"),
        ('{"CopyExport":["t","f","CSV",[["a"]]]}', "2 elements"),
        ('{"DropView":{"name":"v","x":%s}}' % ("[" * 126 + "]" * 126), "127 levels"),
        *(
            (set_variable(value), "at /SetVariable/value")
            for value in ['{"Int8":128}', '{"Int32":5.0}', '{"Float64":null}', '{"Binary":[256]}', '"Int64"']
        ),
    ],
)
def test_wrong_json_is_refused(given, complaint):
    assert complaint in error_of(p.rewrite_json, given)


def test_a_view_is_stored_only_if_it_reads_back():
    def conditions(count, operator="AND"):
        return where(f" {operator} ".join(f"a{number}" for number in range(count)))

    assert (
        p.store_view("SELECT * FROM t") == '{"views":{"v":%s}}' % p.parse("SELECT * FROM t")[0][len('{"Select":') : -1]
    )
    balanced = '"right":{"BinaryOp"'
    assert balanced not in p.store_view(conditions(62))
    assert balanced in p.store_view(conditions(63))
    assert balanced in p.store_view(conditions(20_000, "OR"))
    assert "nested too deeply" in error_of(p.store_view, conditions(63, "+"))
    assert "infinite number" in error_of(p.store_view, "SELECT 1e999")


@pytest.mark.parametrize(
    "start, opening, core, closing",
    [
        ("SELECT ", "(", "1", ")"),
        ("SELECT ", "(a OR b AND c = d + e * ", "1", ")"),
        ("SELECT ", "f(a OR b AND c BETWEEN 0 AND d + e * ", "1", ")"),
        ("SELECT ", "CAST(", "1", " AS INT)"),
        ("SELECT ", "CASE WHEN ", "1", " THEN 1 END"),
        ("SELECT ", "NOT ", "1", ""),
        ("SELECT ", "- ", "1", ""),
        ("SELECT ", "", "f(a)", "[1]"),
        ("SELECT ", "f(", "a", ")[1][2][3]"),
        ("SELECT ", "(SELECT ", "1", ")"),
        ("SELECT ", "(SELECT 1 OR b AND c BETWEEN 0 AND d + e * ", "1", ")"),
        ("", "SELECT * FROM (", "SELECT 1", ") t"),
        ("", "SELECT 1 UNION SELECT * FROM (", "SELECT 1", ") t"),
        ("", "SELECT * FROM t JOIN (", "SELECT 1", ") u ON a"),
        ("", "SELECT stack(1, 1) AS (x) JOIN u ON a OR b AND c = d + e * (", "SELECT 1", ")"),
        ("", "SELECT * WHERE a IN (", "SELECT 1", ")"),
        ("", "SELECT * WHERE EXISTS (", "SELECT 1", ")"),
        ("", "EXPLAIN ", "COMMIT", ""),
        ("", "CREATE TABLE t AS ", "COMMIT", ""),
        ("", "WITH a AS (", "COMMIT", ") COMMIT"),
        ("WITH ", "a AS (COMMIT), ", "b AS (COMMIT) COMMIT", ""),
        ("CREATE TABLE t (a INT DEFAULT ", "1 + 1 * ABS(", "1", ")"),
    ],
)
def test_the_deepest_text_fits_the_stack_of_a_worker(start, opening, core, closing):
    def nested(depth):
        return start + opening * depth + core + closing * depth + ")" * start.count("(")

    def is_too_deep(depth):
        try:
            p.count_statements(nested(depth))
        except RuntimeError as error:
            assert "Statement is nested too deeply" in str(error)
            return True
        return False

    refused = bisect.bisect(range(502), False, key=is_too_deep)
    assert 500 // max(1, closing.count("[") + closing.count(")")) - 1 < refused <= 501
    assert on_a_small_stack(p.exercise_trees, nested(refused - 1))
    assert on_a_small_stack(is_too_deep, 100_000)
    assert on_a_small_stack(is_too_deep, 100_000, size=256 << 10)


@pytest.mark.parametrize(
    "start, separator", [("SELECT * WHERE ", " OR "), ("SELECT ", " + 1 - "), ("SELECT ", " UNION ALL SELECT ")]
)
def test_long_runs_are_no_nesting(start, separator):
    assert on_a_small_stack(p.exercise_trees, start + separator.join(["f(a)[1]"] * 30_000))


@pytest.mark.parametrize(
    "opening, closing",
    [
        ("(", " BETWEEN 1 AND 2)"),
        ("CASE ", " WHEN 1 THEN 1 WHEN 2 THEN 2 END"),
        ("(SELECT 1 ORDER BY ", ")"),
        ("(SELECT stack(2, 1, 2) AS (x) WHERE ", ")"),
        ("(SELECT * LATERAL VIEW json_tuple(", ", 'a', 'b') v AS a, b)"),
    ],
)
def test_parts_that_double_at_every_level_are_refused(opening, closing):
    assert p.exercise_trees("SELECT " + opening * 5 + "(1)" + closing * 5)
    assert "too complex" in error_of(p.parse, "SELECT " + opening * 60 + "(1)" + closing * 60)


def garbled(texts, pattern, count):
    """Cuts the texts into pieces and yields them with some pieces dropped, repeated or taken from others."""
    rng = random.Random(2)
    pieces = [re.findall(pattern, text) for text in texts if text]
    for _ in range(count):
        result = list(rng.choice(pieces))
        for _ in range(rng.randint(1, 2)):
            donor = rng.choice([result or [""], rng.choice(pieces)])
            to, start = rng.randint(0, len(result)), rng.randrange(len(donor))
            result[to : to + rng.choice([0, 1, 1, 2, 999])] = donor[start : start + rng.choice([0, 1, 1, 3, 999])]
        yield "".join(result)


@pytest.mark.sanitize
def test_garbled_text_gives_trees_that_read_back_or_an_error():
    texts = [text.replace("▸", "") for text, _ in TREES + SYNONYMS + ERRORS if "e999" not in text]
    texts += [Generator(seed).statement().sql for seed in range(100)]
    for text in garbled(texts, r"(?s)\w+\s*|.", 30_000):
        try:
            trees = p.parse(text)
        except RuntimeError as error:
            assert str(error).startswith("Query parse error: "), text
        else:
            assert p.exercise_trees(text), text
            assert [p.rewrite_json(tree) for tree in trees] == trees, text


@pytest.mark.sanitize
def test_garbled_json_gives_a_tree_or_an_error():
    texts = [compact(Generator(seed).statement().tree) for seed in range(200)]
    for text in garbled(texts, r'"(?:\\.|[^"])*"|\w+|.', 10_000):
        try:
            p.rewrite_json(text)
        except RuntimeError as error:
            assert str(error).startswith("Invalid stored statement: "), text
