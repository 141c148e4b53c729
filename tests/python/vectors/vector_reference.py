"""Vector search as a plain loop over all rows, in numpy's float32 and in the engine's order of summation."""

import numpy as np
import pyarrow as pa
from numpy import float32

METRICS = ["l2", "l2_squared", "l1", "linf", "dot", "neg_inner_product", "cosine_similarity", "cosine"]


def fused(x, y, z):
    """x * y + z with one rounding. The product is exact in doubles, and rounding twice hardly ever differs."""
    return float32(np.float64(x) * y + z)


def blocks_and_rest(terms):
    whole = terms.shape[1] // 16 * 16
    return terms[:, :whole].reshape(len(terms), -1, 16).transpose(1, 0, 2), terms[:, whole:].T


def sum_of_products(x, y):
    (x_blocks, x_rest), (y_blocks, y_rest) = map(blocks_and_rest, np.broadcast_arrays(x, y))
    lanes = np.zeros((len(x), 16), float32)
    for a, b in zip(x_blocks, y_blocks):
        lanes = fused(a, b, lanes)
    g = ((lanes[:, :4] + lanes[:, 4:8]) + (lanes[:, 8:12] + lanes[:, 12:])).T
    return sum(x_rest * y_rest, (g[0] + g[1]) + (g[2] + g[3]))


def sum_of_magnitudes(x):
    blocks, rest = blocks_and_rest(abs(x))
    sums = sum((sum(block[:, i::4] for i in range(4)) for block in blocks), np.zeros((len(x), 4), float32))
    return sum(rest, sum(sums.T))


def norm_sq(query):
    return (query * query).cumsum()[-1]


def similarity(rows, query):
    squares = sum_of_products(rows, rows)
    estimate, inverse = 1 / np.sqrt(squares), 1 / np.sqrt(norm_sq(query)) if norm_sq(query) else 0
    root = estimate * (fused(-(squares * estimate), estimate, 3) / 2)
    return float32(np.where((squares == 0) | (inverse == 0), 0, inverse * (sum_of_products(rows, query) * root)))


@np.errstate(all="ignore")
def scores(rows, query, metric):
    if metric.startswith("l2"):
        return sum_of_products(rows - query, rows - query)
    if metric == "l1":
        return sum_of_magnitudes(rows - query)
    if metric == "linf":
        return np.fmax.reduce(abs(rows - query), axis=1, initial=0)
    if metric == "cosine":
        return np.clip(1 - similarity(rows, query), 0, 2)
    return -similarity(rows, query) if metric == "cosine_similarity" else -sum_of_products(rows, query)


@np.errstate(all="ignore")
def estimates_from_bytes(stored, query):
    """The squared distances to Int8 or UInt8 rows, given as a matrix of bytes, with the query rounded to 8 bits."""
    dimension, unit = len(query), abs(query).max() / float32(127)
    rounded = np.float64(query / unit if unit else 0 * query)
    q8 = np.int64(rounded + np.copysign(0.5, rounded)).clip(-127, 127)
    head, codes = stored[:, :-dimension].copy().view(float32).T, stored[:, -dimension:]
    is_signed, scale = len(head) == 1, head[-1]
    codes = np.int64(codes.view(np.int8)) if is_signed else np.int64(codes) - 128
    squares, products = scale * scale * float32((codes * codes).sum(1)), float32(codes @ q8)
    if is_signed:
        return np.maximum(norm_sq(query) + squares - unit * (scale + scale) * products, 0)
    middle = head[0] + 128 * scale
    squares += middle * (middle * dimension) + scale * (middle + middle) * float32(codes.sum(1))
    product = float32(np.float64(query).cumsum()[-1]) * middle + unit * scale * products
    return np.maximum((norm_sq(query) + squares) - (product + product), 0)


def nearest(ids, row_scores, k, metric):
    """Returns (id, distance) for the best k, in the form that `comparable` gives."""
    is_nan = np.isnan(row_scores)
    order = np.lexsort([~np.signbit(row_scores) | is_nan, np.where(is_nan, 0, row_scores), is_nan])[:k]
    best = row_scores[order]
    return comparable(ids[order], np.sqrt(best) if metric == "l2" else -best if metric == "cosine_similarity" else best)


def comparable(ids, distances):
    """Tells -0.0 from 0.0, and lets NaN equal NaN."""
    return [(int(id), float(distance).hex()) for id, distance in zip(ids, distances)]


def import_hits(db, addresses):
    if addresses == (0, 0):
        return []
    batch = pa.RecordBatch._import_from_c(addresses[1], addresses[0])
    db._free_arrow_ffi(*addresses)
    assert batch.schema == pa.schema([pa.field("_id", pa.int64(), False), pa.field("dist", pa.float64(), False)])
    return comparable(*batch.to_pydict().values())


def search(db, column, query, k, metric="l2"):
    return import_hits(db, db._topk_distance_ffi(column, float32(query).tobytes(), k, metric))


def search_batch(db, column, queries, k, metric="l2"):
    packed = db._batch_topk_ffi(column, float32(queries).tobytes(), len(queries), k, metric)
    return [comparable(*hits[hits[:, 0] >= 0].T) for hits in np.frombuffer(packed).reshape(len(queries), k, 2)]


def literal(vector):
    return "[" + ", ".join(repr(float(number)) for number in vector) + "]"
