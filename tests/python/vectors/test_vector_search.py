"""Every way of searching gives the rows and the bits of a plain loop."""

import numpy as np
import pyarrow as pa
import pytest
import vrel_probe as p
from connections import Connection
from numpy import float32
from random_columns import vectors
from vector_reference import (
    METRICS,
    comparable,
    estimates_from_bytes,
    import_hits,
    literal,
    nearest,
    scores,
    search,
    search_batch,
)

QUANTIZED = ["Float16", "BFloat16", "Int8", "UInt8", "Bit1", "TurboQuant2", "TurboQuant3", "TurboQuant4"]


def hard_vectors(rng, count, dimension, spread, offset, takes_any):
    """Rows of very different lengths, with copies, near ties, spikes and zeros."""
    rows = rng.normal(size=(count, dimension)) * spread + offset
    kinds = rng.integers(40, size=count)
    rows[kinds < 4] = rows[0]
    rows[kinds == 4] = rows[0] * (1 + 1e-7 * rng.normal(size=((kinds == 4).sum(), dimension)))
    rows[kinds == 5] = 0
    rows[kinds == 6] *= 1e-22
    rows[kinds == 7, 0] += 30 * spread
    if takes_any:
        rows[kinds == 8, -1] = rng.choice([np.nan, -np.nan, np.inf, -np.inf, 1e30], (kinds == 8).sum())
    return float32(rows)


def as_column(rng, matrix, codec):
    is_null = rng.random(len(matrix)) < 0.05
    if codec != "Binary":
        return vectors(matrix, is_null)
    # Values of another length are left out. Each also moves the later ones off their alignment.
    values = [None if null else row.tobytes() for row, null in zip(matrix, is_null)]
    return pa.array([b"odd" if i % 97 == 96 else value for i, value in enumerate(values)], pa.binary())


class RandomTable:
    """Has rows in a row group, in a side file and in patches, and has lost some."""

    def __init__(self, directory, codec, dimension, spread, offset, rng):
        self.codec, self.dimension = codec, dimension
        database = p.Database(str(directory))
        database.create("t", {"n": "Int64", "v": codec if codec == "Binary" else codec + "Vector"})
        table = database.table("t")
        table.set_compression(rng.choice(["none", "lz4"]))
        matrix = hard_vectors(rng, 900, dimension, spread, offset, codec in ["Float32", "Binary"])
        column = as_column(rng, matrix, codec)
        rows = pa.table({"n": rng.integers(10, size=830), "v": column[:830]})
        table.insert(rows[:800])
        table.compact()
        table.insert(rows[800:])
        patched = [int(id) for id in np.sort(rng.choice(np.arange(20, 831), 40, replace=False))]
        table.set_column(patched, "v", column[860:])
        table.delete([int(id) for id in rng.choice(np.arange(20, 831), 40, replace=False)])

        self.queries = [*matrix[830:833], matrix[0], np.zeros(dimension, float32), matrix[833] * float32(1e-20)]
        self.queries = [query for query in self.queries if np.isfinite(query).all()]
        self.session, self.db = database.session(), Connection(directory).db
        self.session.use_table("t")
        self.db.use_table("t")
        self.read(table, dict(zip(range(1, 831), column)) | dict(zip(patched, column[860:])))

    def read(self, table, written):
        rows = table.read().to_pylist()
        if self.codec == "Binary":
            rows = [row | {"v": np.frombuffer(row["v"], float32)} for row in rows if row["v"] not in [None, b"odd"]]
        rows = [row for row in rows if row["v"] is not None]
        self.ids, self.n = np.array([[row["_id"], row["n"]] for row in rows]).T
        self.decoded = float32([row["v"] for row in rows])
        if self.codec in ["Int8", "UInt8"]:
            stored = p.encode_vectors(vectors([written[id].as_py() for id in self.ids]), self.codec + "Vector")
            self.stored = np.frombuffer(b"".join(stored.to_pylist()), np.uint8).reshape(len(rows), -1)

    def sql(self, text):
        return comparable(*self.session.sql(text).to_pydict().values())

    def expected_from_python(self, query, k, metric):
        if metric.startswith("l2") and self.codec == "Bit1":
            return search(self.db, "v", query, k, metric)  # The bucket pool has a test of its own.
        if metric.startswith("l2") and self.codec in ["Int8", "UInt8"] and self.dimension >= 64:
            return nearest(self.ids, estimates_from_bytes(self.stored, query), k, metric)
        return nearest(self.ids, scores(self.decoded, query, metric), k, metric)


@pytest.fixture
def any_workers():
    yield
    p.limit_workers(0)


@pytest.mark.sanitize
@pytest.mark.parametrize(
    "dimension, spread, offset", [(1, 1, 0), (7, 1e-3, 1000), (37, 1e-12, 0), (64, 1, 0), (100, 1, 30), (1100, 100, 0)]
)
@pytest.mark.parametrize("codec", ["Float32", "Binary", *QUANTIZED])
def test_searches_give_the_hits_of_a_plain_loop(tmp_path, codec, dimension, spread, offset, any_workers):
    rng = np.random.default_rng([dimension, *codec.encode()])
    t = RandomTable(tmp_path, codec, dimension, spread, offset, rng)
    # The first query of each module finds no sketch, and all later ones do.
    for metric in ["l2", *rng.permutation(METRICS)[: 2 if dimension > 1000 else 8]]:
        k, query = int(rng.choice([1, 3, 10, 100, 1000])), t.queries[rng.integers(len(t.queries))]
        p.limit_workers(int(rng.choice([1, 8])))
        call, exact = f"topk_distance(v, {literal(query)}, {k}, '{metric}')", scores(t.decoded, query, metric)
        assert t.sql(f"SELECT _id, dist FROM {call}") == nearest(t.ids, exact, k, metric)

        # The first Binary value that passes must be a vector.
        passes = (t.n < (bound := rng.choice([1, 7]))) | (t.ids < 20)
        found = t.sql(f"SELECT explode_rename({call}, 'id', 'd') FROM t WHERE n < {bound} OR _id < 20")
        assert found == nearest(t.ids[passes], exact[passes], k, metric)

        from_python = t.expected_from_python(query, k, metric)
        assert search(t.db, "v", query, k, metric) == from_python
        assert t.sql(f"SELECT explode_rename({call}, 'id', 'd') FROM t") == from_python
        assert search_batch(t.db, "v", t.queries, k, metric) == [
            t.expected_from_python(q, k, metric) for q in t.queries
        ]

    hits = t.session.sql(
        f"SELECT dist, L2_DISTANCE(v, {literal(query)}) FROM topk_distance(v, {literal(query)}, 50, 'l2')"
    )
    assert hits[0].to_numpy().tobytes() == hits[1].to_numpy().tobytes()


def embeddings(directory, count, dimension, codec):
    """Returns a table whose column `small` is a quantized copy of `v`, its vectors, and some queries."""
    rng = np.random.default_rng(dimension)
    matrix = float32(rng.normal(size=(count + 3, 12)) @ rng.normal(size=(12, dimension)))
    db = Connection(directory).db
    db.create_table("t", {"v": "float32_vector"})
    db.store_columnar({"v": list(matrix[:count])})
    db.create_quantized_column("v", "small", codec)
    return db, matrix[:count], matrix[count:]


@pytest.mark.sanitize
@pytest.mark.parametrize("dimension, k", [(13, 5), (64, 1), (77, 20)])
def test_bit1_rows_go_through_a_bucket_pool_for_each_2048_rows(tmp_path, dimension, k):
    db, matrix, queries = embeddings(tmp_path, 5000, dimension, "1bit")
    decoded = np.where(matrix >= 0, 1, -1) * abs(np.float64(matrix)).mean(1, keepdims=True)
    for query, hits in zip(queries, search_batch(db, "small", queries, k, "l2_squared")):
        hamming = ((matrix >= 0) != (query >= 0)).sum(1)
        size = k if dimension < 64 else max(64, 8 * k)
        pool = np.sort(
            np.concatenate([i + hamming[i : i + 2048].argsort(stable=True)[:size] for i in range(0, 5000, 2048)])
        )
        estimates = hamming[pool] if dimension < 64 else ((decoded[pool] - query) ** 2).sum(1)
        best = estimates.argsort(stable=True)[:k]
        assert [id for id, _ in hits] == list(pool[best] + 1)
        assert [float.fromhex(distance) for _, distance in hits] == pytest.approx(estimates[best], rel=1e-4)


@pytest.mark.parametrize("codec", ["int8", "uint8"])
def test_estimates_from_bytes_are_close_to_the_true_distances(tmp_path, codec):
    db, matrix, queries = embeddings(tmp_path, 500, 96, codec)
    for id, distance in search(db, "small", queries[0], 20):
        assert float.fromhex(distance) == pytest.approx(np.linalg.norm(matrix[id - 1] - queries[0]), rel=0.02)


@pytest.mark.sanitize
@pytest.mark.parametrize("codec", ["int8", "uint8", "1bit"])
def test_an_estimate_that_overflows_is_not_the_nearest(tmp_path, codec):
    db, matrix, _ = embeddings(tmp_path, 300, 64, codec)
    huge = db.store({"v": matrix[0] * float32(1e30)})
    assert search(db, "small", matrix[0] * float32(1e10), 1)[0][0] != huge
    assert len(search(db, "small", np.full(64, np.finfo(float32).max), 3)) == 3


@pytest.mark.parametrize("metric", ["l2", "cosine", "dot"])
def test_rescoring_100_candidates_of_4_bits_finds_the_true_10(tmp_path, metric):
    db, matrix, queries = embeddings(tmp_path, 5000, 96, "tq4")
    db.delete_batch(range(1, 1000))  # From here on, ids are not positions.
    db.flush()
    for query in queries:
        found = import_hits(db, db._topk_rescore_ffi("v", "small", query.tobytes(), 10, 100, metric))
        assert found == nearest(np.arange(1000, 5001), scores(matrix[999:], query, metric), 10, metric)


def test_a_large_batch_over_several_row_groups_keeps_its_queries_apart(tmp_path):
    db, matrix, _ = embeddings(tmp_path, 70_000, 24, "f16")
    rows = np.arange(0, 70_000, 233)
    assert search_batch(db, "v", matrix[rows], 1) == [comparable([row + 1], [0]) for row in rows]


def test_row_groups_without_vectors_shift_no_position(tmp_path):
    db = Connection(tmp_path).db
    db.create_table("t", {"n": "int64"})
    db.store_columnar({"n": list(range(70_000))})
    db.execute("ALTER TABLE t ADD COLUMN v FLOAT32_VECTOR")
    assert search(db, "v", [1, 2, 3], 5) == []
    id = db.store({"v": [3.0, 4.0]})
    db.execute("UPDATE t SET v = [0, 1] WHERE n = 6")
    assert search(db, "v", [0, 0], 5) == comparable([7, id], [1, 5])


@pytest.mark.sanitize
def test_a_damaged_code_is_an_error_of_the_search(tmp_path):
    db, matrix, queries = embeddings(tmp_path, 300, 8, "int8")
    db.close()
    file, scale = tmp_path / "t.vrel", (abs(matrix[100]).max() / float32(127)).tobytes()
    file.write_bytes(file.read_bytes().replace(scale, float32(np.inf).tobytes()))
    db = Connection(tmp_path).db
    db.use_table("t")
    with pytest.raises(RuntimeError, match="non-finite"):
        search(db, "small", queries[0], 1)
