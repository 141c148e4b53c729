"""The analyzer, the query language, and the edges of ranking and fuzzy search."""

import itertools
import random
from pathlib import Path

import pytest
import vrel_probe
from text_model import Model

from _core import VrelStorage

pytestmark = pytest.mark.sanitize


@pytest.fixture
def indexed(tmp_path):
    def make(*texts):
        db = VrelStorage(f"quorvane_memory:{tmp_path.name}/main.vrel", drop_if_exists=True)
        db.create_table("t", {"s": "text"})
        db.store_batch([{"s": text} for text in texts])
        db._init_fts()
        return db

    return make


def ids(hits):
    return [id for id, _ in hits]


def test_word_boundaries_are_those_of_the_unicode_standard():
    lines = Path("/usr/share/unicode/auxiliary/WordBreakTest.txt").read_text().splitlines()
    cases = [case for line in lines if (case := line.split("#")[0].strip("÷ \t"))]
    assert len(cases) > 1000
    for case in cases:
        words = ["".join(chr(int(point, 16)) for point in word.split("×")) for word in case.split("÷")]
        assert vrel_probe.word_segments("".join(words)) == words, case


@pytest.mark.parametrize(
    ("text", "tokens", "ngrams"),
    [
        (" ,!? ", "", ""),
        ("Hello, WORLD! a hello\0x", "hello world hello", ""),
        ("Z9 a1 b snake_case don't 3.14 node.js", "z9 a1 snake_case don 14 node js", ""),
        ("Ｈｅｌｌｏ ｎｏｄｅ．ｊｓ", "hello node js", ""),
        ("é snake_case don't 3.14 node.js __ a:b a@bc", "snake_case don't 3.14 node.js a:b bc", ""),
        ("Cafe\u0301 au LAIT", "café au lait", ""),
        ("ΟΔΟΣ İz", "οδοσ i\u0307z", ""),
        ("東京タワー", "東 京 タ ワ ー", "東京 京タ タワ ワー 東京タ 京タワ タワー"),
        ("ﾀﾜ、ab한국cd", "タ ワ ab 한 국 cd", "タワ 한국"),
        ("한.ab", "한 ab", ""),
        ("ภาษาไทย 😀😀", "", ""),
        pytest.param(f"{'x' * 2**20} {'y' * (2**20 + 1)} zz", f"{'x' * 2**20} zz", "", id="longest"),
    ],
)
def test_analysis(text, tokens, ngrams):
    terms, references = vrel_probe.analyze_text(text)
    assert [terms[reference - 1] for reference in references] == tokens.split()
    assert terms == sorted({*tokens.split(), *ngrams.split()})


@pytest.mark.parametrize(
    ("query", "expected"),
    [
        ("QUICK brown", [1, 3]),
        ('\u3000"quick brown" ', [1]),
        ('"quick brown" or fox', [1, 3, 4]),
        ("quick\u00a0Or\u2003fox", [1, 2, 3, 4]),
        ("quick -brown", [2]),
        ("+quick not not brown", [2]),
        ("quick -a", [1, 2, 3]),
        ("-brown", []),
        ("a or b quick", []),
        ("quick and not brown or fox", [2, 4]),
        ("lazy not or fox", [2, 4]),
        ("qu*ck", [4]),
        ('"', []),
        (" ", []),
        ("or quick", "FTS query has OR without a left operand"),
        ("quick or or fox", "FTS query has OR without a left operand"),
        ("quick or", "FTS query ends with an operator"),
        ("quick not", "FTS query ends with an operator"),
        ("and", "FTS query ends with an operator"),
        ("quick - brown", "Empty FTS query term"),
        ("-qu*ck or x", "Unsupported FTS query operator in '-qu*ck'"),
    ],
)
def test_the_query_language(indexed, query, expected):
    db = indexed("quick brown", "quick lazy", "brown quick", "fox qu ck")
    try:
        assert db.execute(f"SELECT _id FROM t WHERE MATCH('{query}')")["columns_dict"].get("_id", []) == expected
    except RuntimeError as error:
        assert str(error) == f"VrelFTS index error: {expected}"


def test_scores_of_long_documents_and_frequent_terms(indexed):
    shapes = [*itertools.product([1, 3, 4, 300], [0, 251, 252, 253, 254, 255]), (70_000, 0), (64_511, 1)]
    texts = ["aa " * frequency + "bb " * others for frequency, others in shapes]
    db, model = indexed(*texts), Model({id: [text] for id, text in enumerate(texts, 1)})
    for query in ["aa", "bb aa"]:
        assert db.search_text(query) == model.search(query)


def test_limits_and_ties(indexed):
    db = indexed(*["same words"] * 150, "words words")
    assert ids(db.search_text("words")) == [151, *range(1, 100)]
    assert db.search_text("words", 0) == db.fuzzy_search_text("words", 0) == []
    assert ids(db.fuzzy_search_text("wrds")) == list(range(1, 101))
    assert db.search_and_retrieve("words", 2) == db.retrieve_many([151, 1])
    assert db.search_and_retrieve("words", 2**64 - 1, 149) == db.retrieve_many([149, 150])
    assert db.search_and_retrieve("words", None, 151) == {"columns_dict": {}, "rows_affected": 0}


def test_edit_distances_across_machine_words(indexed):
    rng = random.Random(1)

    def mutated(word):
        for _ in range(rng.randrange(5)):
            at = rng.choice([0, 62, 63, 64, 127, len(word) - 1])
            word = word[:at] + rng.choice(["", "é", "ab"]) + word[at + rng.randrange(2) :]
        return word

    words = ["".join(rng.choices("abé", k=length)) for length in [5, 63, 64, 65, 130]]
    texts = [mutated(word) for word in words for _ in range(12)]
    db, model = indexed(*texts), Model({id: [text] for id, text in enumerate(texts, 1)})
    for word, most in itertools.product(words, range(4)):
        assert ids(db.fuzzy_search_text(word, None, 99, most)) == model.fuzzy(word, 99, max_distance=most)


def test_fuzzy_settings(indexed):
    db = indexed("hello", "hallo", "hallo", "hullo", "helper")
    assert db.fuzzy_search_text("hello") == [(1, 1.0)]
    assert ids(db.fuzzy_search_text("hello", min_results=2)) == [1, 2, 3, 4]
    assert ids(db.fuzzy_search_text("hellp")) == [1]
    assert ids(db.fuzzy_search_text("hellp", min_results=2)) == [1, 2, 3, 4]
    assert db.fuzzy_search_text("help", max_distance=1) == db.fuzzy_search_text("help") == []
    db._fts_set_fuzzy_config(float("inf"), 2, 0)
    assert ids(db.fuzzy_search_text("hxllo")) == [2, 3]
    db._fts_set_fuzzy_config(float("nan"), 2**64 - 1, 2**64 - 1)
    assert ids(db.fuzzy_search_text("zz")) == [1, 2, 3, 4, 5]
