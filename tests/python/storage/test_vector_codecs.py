"""The stored bytes of vectors, bit for bit against the same arithmetic done with numpy's float32."""

import itertools

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from numpy import float32
from random_columns import vectors
from second_writer import bits

UPPER_LEVELS = {
    2: [0.45278, 1.510418],
    3: [0.245094, 0.756005, 1.343909, 2.151946],
    4: [0.128396, 0.388049, 0.656759, 0.942341, 1.256231, 1.618046, 2.069017, 2.732589],
}


def rounded(x):
    return np.trunc(x.astype(float) + np.copysign(0.5, x))


def half(x):
    nearest = np.clip(x, -65504, 65504).astype(np.float16)
    cut = np.where(abs(nearest) > abs(x), np.nextafter(nearest, np.float16(0)), nearest)
    return cut.tobytes(), cut


def brain_float(x):
    whole = x.view(np.uint32)
    upper = (whole + (whole >> 16 & 1) + 0x7FFF) >> 16
    return upper.astype(np.uint16).tobytes(), (upper << 16).view(float32)


def signed_bytes(x):
    scale = abs(x).max() / float32(127)
    codes = rounded(x / scale if scale else 0 * x).astype(np.int8)
    return scale.tobytes() + codes.tobytes(), scale * codes


def unsigned_bytes(x):
    scale = (x.max() - x.min()) / float32(255)
    codes = rounded((x - x.min()) / scale if scale else 0 * x).astype(np.uint8)
    return x.min().tobytes() + scale.tobytes() + codes.tobytes(), x.min() + scale * codes


def signs(x):
    scale = abs(x).cumsum()[-1] / float32(len(x))
    return scale.tobytes() + bits(x >= 0), np.where(x >= 0, scale, -scale)


def hadamard(x):
    for step in range(len(x).bit_length() - 1):
        a, b = x.reshape(-1, 2, 1 << step).transpose(1, 0, 2)
        x = np.stack([a + b, a - b], axis=1).ravel()
    return x * (1 / np.sqrt(float32(len(x))))


def turbo_quant(width):
    levels = float32([-level for level in reversed(UPPER_LEVELS[width])] + UPPER_LEVELS[width])

    def codec(x):
        z = 0x5652454C54510001 + np.arange(len(x), dtype=np.uint64) * 0x9E3779B97F4A7C15
        z = (z ^ z >> 30) * 0xBF58476D1CE4E5B9
        z = (z ^ z >> 27) * 0x94D049BB133111EB
        flips = float32(np.where((z ^ z >> 31) & 1, -1, 1))
        norm, unit = np.sqrt((x * x).cumsum()[-1]), np.zeros(1 << (len(x) - 1).bit_length(), float32)
        unit[: len(x)] = x / norm * flips if norm else 0
        spread = np.sqrt(float32(len(unit)))
        codes = abs(spread * hadamard(unit)[:, None] - levels).argmin(axis=1)
        return norm.tobytes() + bits(codes, width), hadamard(norm / spread * levels[codes])[: len(x)] * flips

    return codec


CODECS = {"Float16": half, "BFloat16": brain_float, "Int8": signed_bytes, "UInt8": unsigned_bytes, "Bit1": signs}
CODECS |= {f"TurboQuant{width}": turbo_quant(width) for width in UPPER_LEVELS}


@pytest.mark.sanitize
@pytest.mark.parametrize("codec, dimension", [*itertools.product(CODECS, [1, 3, 8, 37, 128]), ("TurboQuant2", 4100)])
def test_rows_are_exact(codec, dimension):
    rng = np.random.default_rng(dimension)
    edges = [[0], [7], [1, -2], [0.5, -0.25, 0, -0.0], [65519, 1e-8, -(2**-24), 2**-25, 1.00390625, 2**-14, 6e-5]]
    matrix = [*rng.normal(size=(40, dimension)) * np.logspace(-9, 3, 40)[:, None]]
    matrix = float32(matrix + [np.resize(edge, dimension) for edge in edges])
    rows, decoded = zip(*map(CODECS[codec], matrix))
    ours = p.encode_vectors(vectors(matrix), codec + "Vector")
    assert ours.to_pylist() == list(rows)
    assert p.decode_vectors(ours, codec + "Vector", dimension).values.to_numpy().tobytes() == float32(decoded).tobytes()


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "codec, vector, text",
    [
        *[(codec, [1, bad], "vector values must be finite") for codec in CODECS for bad in [np.nan, -np.inf]],
        ("Float16", [1, -65536], "too large"),
        *[(codec, [3.4e38, -3.4e38], "too large") for codec in ["BFloat16", "UInt8", "Bit1", "TurboQuant3"]],
    ],
)
def test_what_would_not_come_back_finite_is_refused(codec, vector, text):
    with pytest.raises(OSError, match=text):
        p.encode_vectors(vectors([vector]), codec + "Vector")


def test_float32_columns_take_any_bits(tmp_path):
    matrix = np.array([[0x7FA00001, 0xFF800000, 0x80000000, 1]], np.uint32).view(float32)
    p.write(tmp_path / "t.vrel", pa.table({"v": vectors(matrix)}))
    assert p.read(tmp_path / "t.vrel")["v"].values.to_numpy().tobytes() == matrix.tobytes()
