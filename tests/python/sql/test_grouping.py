"""Grouping, joins and set operations against plain Python, on keys of every type, encoding and size."""

import datetime
import itertools
import random
import struct

import pyarrow as pa
import pytest
import vrel_probe as p

pytestmark = pytest.mark.sanitize

NAN = float("nan")
TEXTS = ["", "a", "a\0", "eight by", "fifteen bytes !", "sixteen bytes !!", "sixteen bytes !?", "x" * 40, "x" * 41]
VALUES = {
    "narrow": (pa.int64(), list(range(-2, 9))),
    "wide": (pa.int64(), [0, 1, -1, 2**53, 2**53 + 1, 2**63 - 1, -(2**63), 0xA0761D6478BD642F - 2**64]),
    "many": (pa.int64(), list(range(0, 7919 * 3000, 7919))),
    "unsigned": (pa.uint64(), [0, 1, 2, 2**53 + 1, 2**63, 2**64 - 1]),
    "small": (pa.int16(), [-3, 0, 1, 300]),
    "float": (pa.float64(), [0.0, -0.0, 1.0, 1.5, -1.0, 2.0**53, 2.0**63, 2.0**64, float("inf"), NAN]),
    "boolean": (pa.bool_(), [False, True]),
    "date": (pa.date32(), [datetime.date(1969, 12, 31), datetime.date(1970, 1, 1), datetime.date(2024, 2, 29)]),
    "text": (pa.string(), TEXTS),
    "names": (pa.string(), [f"{'long ' * (i % 5)}{i}" for i in range(3000)]),
    "coded": (pa.dictionary(pa.int16(), pa.string()), TEXTS),
    "bytes": (pa.large_binary(), [text.encode() for text in TEXTS]),
    "vector": (pa.list_(pa.float32(), 4), [[0.0] * 4, [1.0, 2.0, 3.0, 4.0], [1.0, 2.0, 3.0, 5.0]]),
    "null": (pa.null(), [None]),
}


@pytest.fixture(autouse=True, params=[False, True], ids=["usual", "tiny"])
def work_sizes(request):
    p.use_tiny_work_sizes(request.param)
    yield
    p.use_tiny_work_sizes(False)


def column(rng, kind, rows):
    """Draws a slice of an array that has NULLs or not; a dictionary holds its texts twice, and a NULL."""
    type, values = VALUES[kind]
    choices = values + [None] * rng.choice([0, 0, 1])
    if pa.types.is_dictionary(type):
        entries = rng.sample(choices * 2, 2 * len(choices))
        keys = rng.choices([*range(len(entries)), *choices[len(values) :]], k=rows + 3)
        return pa.DictionaryArray.from_arrays(pa.array(keys, pa.int16()), pa.array(entries, pa.string()))[3:]
    return pa.array(rng.choices(choices, k=rows + 3), type)[3:]


def table(rng, kinds, sizes):
    """Returns batches of the sizes, and their rows."""
    batches = [pa.record_batch([column(rng, kind, rows) for kind in kinds], names=kinds) for rows in sizes]
    return pa.Table.from_batches(batches), [row for batch in batches for row in rows_of(batch)]


def rows_of(batch):
    batch.validate(full=True)
    return list(zip(*(column.to_pylist() for column in batch.columns)))


def aggregate(data, keys, calls):
    return p.aggregate_rows(data, keys, *zip(*calls))


def bits(row):
    """Makes a row equal to another exactly if all their bits are."""
    return tuple(struct.pack("d", cell) if isinstance(cell, float) else repr(cell) for cell in row)


def assert_same(batch, expected):
    assert list(map(bits, rows_of(batch))) == list(map(bits, expected))


def as_key(row):
    """Turns -0.0 into 0.0."""
    return tuple(cell + 0.0 if isinstance(cell, float) else cell for cell in row)


def first_appearances(rows):
    return list({bits(row): row for row in map(as_key, rows)}.values())


KEYS = [[], *([kind] for kind in VALUES), ["coded", "narrow"], ["boolean", "date", "small"], ["text", "wide", "text"]]
KEYS += [["many", "names"], ["boolean"] * 70]


@pytest.mark.parametrize("kinds", KEYS, ids=lambda kinds: "-".join(kinds[:3]))
def test_groups_come_in_the_order_of_their_first_rows_with_all_their_values(kinds):
    rng = random.Random(1)
    data, rows = table(rng, [*kinds, "many", "coded"], [3, 0, 2500, 1, 40, 700, 9, 300])
    groups = {}
    for row in rows:
        groups.setdefault(bits(as_key(row[:-2])), []).append(row)

    def expected(members):
        numbers, texts = ([row[i] for row in members if row[i] is not None] for i in (-2, -1))
        return (
            *as_key(members[0][:-2]),
            *(len(members), len(texts), len(set(numbers)), len(set(texts)), sum(numbers)),
            *(sum(numbers) / len(numbers) if numbers else 0.0, min(numbers, default=None), max(texts, default=None)),
            float(sorted(numbers)[len(numbers) // 2]) if numbers else None,
            *("\0".join(map(str, numbers)), "\0".join(dict.fromkeys(texts)), ",".join(texts), members[0][-1]),
        )

    n, t = len(kinds), len(kinds) + 1
    calls = [("count_rows", 0), ("count", t), ("count_distinct", n), ("count_distinct", t), ("sum", n), ("average", n)]
    calls += [("minimum", n), ("maximum", t), ("percentile", n), ("collect_list", n), ("collect_set", t)]
    calls += [("group_concat", t), ("first", t)]
    assert_same(aggregate(data, list(range(n)), calls), map(expected, groups.values()))


@pytest.mark.parametrize("kind", [kind for kind in VALUES if kind != "vector"])
@pytest.mark.parametrize("keys", [[], [1]])
def test_extremes_and_distinct_counts_take_every_type(kind, keys):
    data, rows = table(random.Random(2), [kind, "null"], [1, 100, 37, 70])
    values = [row[0] for row in rows if row[0] is not None]
    ordered = [value for value in values if value == value]
    result = aggregate(data, keys, [("minimum", 0), ("maximum", 0), ("count_distinct", 0)])
    expected = min(ordered, default=None), max(ordered, default=None), len(set(bits(as_key(values))))
    assert [row[-3:] for row in rows_of(result)] == [expected]


@pytest.mark.threads
def test_doubles_add_up_to_the_same_bits_on_any_number_of_workers():
    rng = random.Random(3)
    keys = [rng.randrange(50 if row // 2000 % 2 else 5000) for row in range(40_000)]
    data = pa.table({"key": keys, "x": [rng.uniform(-1, 1) * 10 ** rng.randrange(12) for _ in keys]})
    data = pa.Table.from_batches(data.to_batches(max_chunksize=2000))
    together = aggregate(data, [0], [("sum", 1)])
    p.limit_workers(1)
    p.use_tiny_work_sizes(False)
    try:
        assert aggregate(data, [0], [("sum", 1)]) == together
    finally:
        p.limit_workers(0)


def test_doubles_without_keys_are_added_in_four_partial_sums():
    # Row by row, each 1 would be lost beside 1e16.
    data = pa.table({"x": [1e16, 1.0, 1.0, 1.0, -1e16, 1.0, 1.0, 1.0, 1.0]})
    assert rows_of(aggregate(data, [], [("sum", 0)])) == [(7.0,)]


NUMBERS = ["narrow", "wide", "unsigned", "float"]
KEY_PAIRS = [([a], [b]) for a, b in itertools.product(NUMBERS, repeat=2)]
KEY_PAIRS += [([kind], [kind]) for kind in ["many", "names", "boolean", "date", "bytes", "null"]]
KEY_PAIRS += [(["coded"], ["text"]), (["text", "small"], ["coded", "float"]), (["text"], ["narrow"]), ([], [])]
SIDES = [([20, 0, 5], [30, 20]), ([20, 5], [30, 20, 1]), ([40], [3]), ([0], [4]), ([4], [0])]


@pytest.mark.parametrize(("left_kinds", "right_kinds"), KEY_PAIRS, ids="-".join)
def test_joins_match_as_equality_does_and_keep_the_order_of_rows(left_kinds, right_kinds):
    rng = random.Random(4)
    keys = range(len(left_kinds))

    def match(a, b):
        return all(a[i] is not None and a[i] == b[i] for i in keys)

    for left_sizes, right_sizes in SIDES:
        left, lefts = table(rng, [*left_kinds, "many"], left_sizes)
        right, rights = table(rng, [*right_kinds, "names"], right_sizes)
        nulls = (None,) * (len(keys) + 1)
        by_left = [(a, [b for b in rights if match(a, b)]) for a in lefts]
        by_right = [(b, [a for a in lefts if match(a, b)]) for b in rights]
        expected = {
            "inner": [a + b for a, found in by_left for b in found],
            "left": [a + b for a, found in by_left for b in found or [nulls]],
            "semi": [a for a, found in by_left if found],
            "anti": [a for a, found in by_left if not found],
        }
        expected["full"] = expected["left"] + [nulls + b for b, found in by_right if not found]
        for kind, rows in expected.items():
            assert_same(p.join_rows(kind, left, right, list(keys)), rows)


@pytest.mark.parametrize("kinds", [["wide"], ["float"], ["many"], ["coded", "narrow"], ["vector", "boolean"]], ids=str)
@pytest.mark.parametrize("seed", range(4))
def test_set_operations_take_null_for_a_value(kinds, seed):
    rng = random.Random(seed)
    left, lefts = table(rng, kinds, [60, 0, 7, 200])
    right, rights = table(rng, kinds, [5, 12])
    known = {bits(as_key(row)) for row in rights}
    expected = {
        "unite": lefts + rights,
        "intersect": [row for row in lefts if bits(as_key(row)) in known],
        "except": [row for row in lefts if bits(as_key(row)) not in known],
    }
    for op, rows in expected.items():
        assert_same(p.set_operation(op, True, left, right), rows)
        assert_same(p.set_operation(op, False, left, right), first_appearances(rows))
