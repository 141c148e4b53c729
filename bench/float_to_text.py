"""Floats to text."""

import numpy as np
import pyarrow as pa
import vrel_probe as p


def run(bench):
    numbers = pa.array(np.random.default_rng(7).random(1_000_000) * 1000)
    bench.compare(
        "a million floats to text",
        lambda: p.numbers_to_text(numbers),
        {"pyarrow": lambda: numbers.cast(pa.string())},
        same=lambda ours, theirs: ours.cast(pa.float64()) == theirs.cast(pa.float64()) == numbers,
    )
