"""LIKE and regular expressions against Python's `re`."""

import random
import re
import subprocess
import sys

import pyarrow as pa
import pytest
import vrel_probe as p

pytestmark = pytest.mark.sanitize


def random_text(chance, letters, longest):
    return "".join(chance.choices(letters, k=chance.randrange(longest + 1)))


def like_as_regex(pattern):
    inner = pattern.removeprefix("%").removesuffix("%")
    tokens = re.compile(r"\\[%_\\]|.", re.DOTALL)
    if not set(inner) & set("%_"):
        pieces = list(pattern)
    elif "%" not in pattern[:-1]:
        pieces = tokens.findall(inner) + list(pattern[len(inner) :])
    else:
        pieces = tokens.findall(pattern)
    return re.compile("".join({"%": ".*", "_": "."}.get(piece) or re.escape(piece[-1]) for piece in pieces), re.DOTALL)


def test_like_agrees_with_a_model():
    chance = random.Random(3)
    texts = [random_text(chance, "aaabbé\n\\%_", chance.choice([3, 6, 50])) for _ in range(300)]
    table = pa.table({"s": ["cut off", *texts, None]}).slice(1)
    for _ in range(1500):
        pattern = random_text(chance, "aabé\\%%%_", 6)
        model = like_as_regex(pattern)
        expected = [bool(model.fullmatch(text)) for text in texts] + [False]
        assert p.evaluate(f"s LIKE '{pattern}'", table).to_pylist() == expected, pattern


def test_like_does_not_try_everything():
    table = pa.table({"s": ["a" * 1_000_000]})
    for pattern in ["%a%a%a%a%a%a%a%b", "%a%a%a%a%a%a%a%b%", "%_%_%_%_%_%_%_%b_"]:
        assert p.evaluate(f"s LIKE '{pattern}'", table).to_pylist() == [False]


@pytest.mark.parametrize("letters", ["aabc é1", "aabc é1\n"], ids=["as lines", "row by row"])
def test_regular_expressions_agree_with_python(letters):
    atoms = [*"abcé .", "^", "$", "|", "[^a]", r"\w", r"\W", r"\s", r"\d", r"[\s\S]", "a*", "b+", "c?", "(a|b)", r"\A"]
    chance = random.Random(4)
    texts = [random_text(chance, letters, 6) for _ in range(200)]
    table = pa.table({"s": ["cut off", *texts, None]}).slice(1)
    for _ in range(200):
        pattern = random_text(chance, atoms, 4)
        model = re.compile(pattern.replace("$", r"\Z"))
        expected = [bool(model.search(text)) for text in texts] + [None]
        assert p.evaluate(f"REGEXP_LIKE(s, '{pattern}')", table).to_pylist() == expected, pattern


def test_garbled_patterns_give_whole_characters():
    chance = random.Random(5)
    pieces = [*"()[]\\^$*+?|{}<>:-1aé", "(?", "[:", ":]", r"\Q", r"\E", r"\d", r"\B", r"\C", "(?P<n>", "${", "${n}"]
    table = pa.table({name: [random_text(chance, pieces, 5) for _ in range(3000)] for name in "abc"})
    for call in ["REGEXP_LIKE(a, b)", "REGEXP_REPLACE(a, b, c)", "REGEXP_EXTRACT(a, b)"]:
        p.evaluate(call, table).validate(full=True)


@pytest.mark.parametrize("modules", ["vrel_probe, pyarrow.compute", "pyarrow.compute, vrel_probe"])
def test_our_regular_expressions_and_those_of_pyarrow_stay_apart(modules):
    script = f"""import {modules}
table = pyarrow.table({{"s": ["ab"]}})
assert vrel_probe.evaluate("s REGEXP 'b+'", table) == pyarrow.compute.match_substring_regex(table["s"].chunk(0), "b+")
"""
    subprocess.run([sys.executable, "-c", script], check=True)
