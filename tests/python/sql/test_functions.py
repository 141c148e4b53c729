"""What holds for all functions, and the functions whose answers another library can judge."""

import itertools
import json
import math
import random
from datetime import datetime, timedelta, timezone

import pyarrow as pa
import pytest
import vrel_probe as p

pytestmark = pytest.mark.sanitize

EXTREMES = pa.table(
    {
        "i": [0, -1, 2**63 - 1, -(2**63), None, 3],
        "f": [-0.0, math.nan, math.inf, -1e308, 5e-324, None],
        "s": ["", "é\0😀", None, '{"a":[1]}', "9999-12-31 23:59:59", "%c"],
        "k": pa.array(["(", "$.a[3]", "0000-01-01", None, "(", "$1"]).dictionary_encode(),
        "b": [True, False, None, True, False, True],
        "d": pa.array([0, 2**31 - 1, -(2**31), None, -1, 19787], pa.date32()),
        "t": pa.array([None, 2**63 - 1, -(2**63), 0, -1, 10**15], pa.timestamp("us")),
        "y": [b"", b"\xff", b"a", None, b"\0", b"b"],
        "v": pa.array([[1, 2], None, [0, math.nan], [3, 4], [5, 6], [7, 8]], pa.list_(pa.float32(), 2)),
    }
)
ARGUMENTS = [*EXTREMES.column_names, "NULL"]
SELECT_ITEMS_ONLY = {"LEFT", "RIGHT", "TRUNCATE"}


def attempt(call, picked=None):
    try:
        return p.evaluate(call, EXTREMES, picked, memory=0)
    except RuntimeError as error:
        assert "parse error" not in str(error)
        return None


def test_there_are_138_functions():
    assert len(p.functions()) == 138


@pytest.mark.parametrize("name", sorted(set(p.functions()) - SELECT_ITEMS_ONLY))
def test_binding_settles_the_type_whatever_the_rows(name):
    answered = 0
    for arguments in itertools.chain(*(itertools.product(ARGUMENTS, repeat=count) for count in range(4))):
        call = f"{name}({', '.join(arguments)})"
        if (promised := attempt(call, picked=[])) is None:
            continue
        all_rows = list(range(len(EXTREMES)))
        for rows in [all_rows] if attempt(call) is not None else zip(all_rows):  # One row's error hides no other.
            if (result := attempt(call, rows)) is not None:
                result.validate(full=True)
                assert (result.type, len(result)) == (promised.type, len(rows)), call
                answered += 1
    assert answered


def test_rand_stays_below_one_and_never_repeats():
    table = pa.table({"city": pa.array(["a"] * 100_000).dictionary_encode()})
    drawn = p.evaluate("RAND() * LENGTH(city)", table).to_pylist() + p.evaluate("RANDOM()", table).to_pylist()
    assert len(set(drawn)) == len(drawn)
    assert 0 <= min(drawn) < 0.001 and 0.999 < max(drawn) < 1


@pytest.mark.parametrize("choice", ["DECODE({}, 0, 'a', 1, 'b')", "CASE {} WHEN 0 THEN 'a' WHEN 1 THEN 'b' END"])
def test_the_subject_of_a_choice_is_drawn_once(choice):
    chosen = p.evaluate(choice.format("FLOOR(RAND() * 2)"), pa.table({"n": range(1000)}))
    assert set(chosen.to_pylist()) == {"a", "b"}


def test_now_is_the_time_in_utc():
    now = datetime.fromisoformat(p.evaluate("NOW()", EXTREMES)[0].as_py()).replace(tzinfo=timezone.utc)
    assert abs(datetime.now(timezone.utc) - now) < timedelta(minutes=10)


def test_group_concat_sees_the_rows_of_all_blocks():
    digits = [str(i % 10) for i in range(70_000)]
    lengths = p.evaluate("LENGTH(GROUP_CONCAT(s, '')) + n", pa.table({"s": digits, "n": range(70_000)}))
    assert lengths.to_pylist() == list(range(70_000, 140_000))


def test_date_format_agrees_with_strftime():
    pattern = " ".join(f"%{letter}" for letter in "YCymdejwuUWVGgHkIlMSBbhAapcDxFrRTX") + " %-d %_H %0e"
    moments = [datetime(1995, 12, 20) + timedelta(hours=29 * i, seconds=61 * i) for i in range(4000)]
    written = p.evaluate(f"DATE_FORMAT(t, '{pattern}')", pa.table({"t": moments}))
    assert written.to_pylist() == [moment.strftime(pattern) for moment in moments]


def test_json_builders_write_what_a_parser_reads_back():
    texts = [chr(code) + "x" for code in range(300)]
    written = p.evaluate("JSON_OBJECT(s, s)", pa.table({"s": texts})).to_pylist()
    assert [json.loads(text) for text in written] == [{text: text} for text in texts]


def test_garbled_json_is_no_error_and_only_whole_documents_are_read():
    def garbled(text):
        place = chance.randrange(len(text))
        return text[:place] + chance.choice(["", *'{}[]",:\\ é1.']) + text[place + chance.choice([0, 1, 1, 40]) :]

    def member(text):
        try:
            value = json.loads(text)["a"]["b"]
        except (ValueError, KeyError, TypeError):
            return None
        return value if isinstance(value, str) else NotImplemented

    chance = random.Random(7)
    documents = [garbled(garbled('{"z":[1,{"y":"]"}],"a":{"c":null,"b":"x\\"y"}} ')) for _ in range(5000)]
    table = pa.table({"j": documents, "path": [garbled("$.z[1].y") for _ in documents]})
    for call in ["JSON_EXTRACT(j, path)", "JSON_ARRAY_LENGTH(j, path)", "JSON_TYPE(j)", "JSON_VALID(j)"]:
        p.evaluate(call, table).validate(full=True)
    for call in ["JSON_SET(j, path, 1)", "JSON_INSERT(j, path, j)", "JSON_REPLACE(j, path, 1)", "JSON_REMOVE(j, path)"]:
        assert [json.loads(text) for text in p.evaluate(call, table).drop_null().to_pylist()]
    for text, found in zip(documents, p.evaluate("GET_JSON_OBJECT(j, '$.a.b')", table).to_pylist()):
        assert member(text) in (found, NotImplemented), text


@pytest.mark.parametrize(
    "call",
    ["REPEAT(s, {})", "SPACE({} + n)", "LPAD(s, {}, 'é')", "RPAD(s, {}, s)", "JSON_SET('[]', '$[{}]', n)"],
)
def test_results_are_bounded_before_memory_is_taken(call):
    table = pa.table({"s": ["x"] * 100, "n": [0] * 100})
    for size in [9_000_000_000, 2**63 - 1]:
        with pytest.raises(RuntimeError, match="a single value must stay below 2 GiB"):
            p.evaluate(call.format(size), table)
    with pytest.raises(RuntimeError, match="query memory budget exceeded"):
        p.evaluate(call.format(500_000_000 if "JSON" not in call else 50_000_000), table, memory=2**20)


@pytest.mark.parametrize("call", ["GROUP_CONCAT(s)", "REPLACE(s, 'y', CAST(n AS TEXT))", "CONCAT(s, n)"])
def test_many_large_cells_are_charged(call):
    one_entry = pa.DictionaryArray.from_arrays([0] * 100, ["x" * 2**20])
    table = pa.table({"s": one_entry, "n": range(100)})
    with pytest.raises(RuntimeError, match="query memory budget exceeded"):
        p.evaluate(call, table, memory=2**20)


def test_one_long_text_is_not_copied_for_each_entry_of_a_dictionary():
    table = pa.table({"s": pa.array(map(str, range(1000))).dictionary_encode(), "t": ["x"] * 1000})
    before = pa.default_memory_pool().total_bytes_allocated()
    assert p.mask("IF(s <> '7', SPACE(100000), 'x') = t", table).true_count == 1
    assert pa.default_memory_pool().total_bytes_allocated() - before < 10_000_000


@pytest.mark.parametrize("item", ["REPEAT('x', 1000000)", "IF(n > 0, SPACE(1000000), s)", "REPEAT(s, 1000000)"])
def test_one_long_text_in_many_rows_is_charged(item, tmp_path, monkeypatch):
    monkeypatch.setenv("VREL_QUERY_MEMORY_MB", "1")
    p.write(tmp_path / "t.vrel", pa.table({"n": range(200), "s": ["x"] * 200}))
    with pytest.raises(RuntimeError, match="query memory budget exceeded"):
        p.Session(tmp_path).sql(f"SELECT {item} FROM t")
