"""Random columns of every stored type, shaped so that each encoding comes up."""

import numpy as np
import pyarrow as pa
import vrel_probe as p

WORDS = ["", "a", "Oslo", "naïve", "日本語", "a text that is longer than thirty-two bytes, and then some", "\0"]
FLOATS = [0.0, -0.0, np.nan, np.inf, -np.inf, 1.5, 5e-324]
DIMENSION = 5


def typed_table(columns):
    """Takes (type name, array) pairs by column name, and tells the probe those types."""
    fields = [pa.field(name, values.type, metadata={"type": kind}) for name, (kind, values) in columns.items()]
    return pa.table([values for _, values in columns.values()], schema=pa.schema(fields))


def vectors(matrix, mask=None):
    matrix = np.asarray(matrix, np.float32)
    mask = None if mask is None else pa.array(mask)
    return pa.FixedSizeListArray.from_arrays(pa.array(matrix.ravel()), matrix.shape[1], mask=mask)


def random_numbers(rng, rows):
    spread, base = (1 << int(bits) for bits in rng.integers(65, size=2))
    numbers = rng.integers(spread, size=rows, dtype=np.uint64) + rng.integers(base, dtype=np.uint64)
    return np.repeat(numbers, rng.choice([1, 1, 3, 200]))[:rows]


def random_column(rng, kind, rows):
    mask = rng.random(rows) < rng.choice([0, 0, 0.1, 0.9, 1])
    numbers = random_numbers(rng, rows)
    if kind == "Null":
        return pa.nulls(rows, pa.int64())
    if kind == "Bool":
        return pa.array(numbers % 2 == 0, mask=mask)
    if kind == "Date":
        return pa.array(numbers.astype(np.int32), pa.date32(), mask=mask)
    if kind.endswith("Vector"):
        return vectors(rng.normal(size=(rows, DIMENSION)), mask)
    if kind.startswith("Float"):
        return pa.array(rng.choice(FLOATS, rows) if rng.integers(2) else numbers / 8, mask=mask)
    if kind not in ("String", "StringDict", "Binary", "Blob"):
        return pa.array(numbers.view(np.int64), pa.timestamp("us") if kind == "Timestamp" else pa.int64(), mask=mask)
    texts = pa.array(WORDS).take(pa.array(numbers % len(WORDS), mask=mask))
    if rng.integers(2):
        texts = pa.array(numbers, mask=mask).cast(pa.string())
    if kind in ("Binary", "Blob"):
        return texts.cast(pa.large_binary() if kind == "Blob" else pa.binary())
    return [texts, texts.cast(pa.large_string()), texts.dictionary_encode()][rng.integers(3)]


def as_read(kind, values):
    """Returns what a column of this type gives back for the values."""
    if kind.endswith("Vector") and kind != "Float32Vector" and values.null_count < len(values):
        return p.decode_vectors(p.encode_vectors(values, kind), kind, DIMENSION)
    return values.cast(pa.string()) if kind.startswith("String") else values


def exactly(values):
    """Returns a list in which NaN equals NaN and -0.0 differs from 0.0."""
    fixed_width = pa.types.is_floating(values.type) or pa.types.is_temporal(values.type)
    return (values.view(f"int{values.type.bit_width}") if fixed_width else values).to_pylist()
