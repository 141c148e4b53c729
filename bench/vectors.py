"""The 10 nearest by L2 among a million vectors of 128 floats, against faiss, numpy and duckdb.

The peers' approximate indexes are built with their default settings. Since their hits differ from ours, both sides only
have to find a fair share of the true nearest rows; exact searches must find the same rows.
"""

import itertools
import time

import duckdb
import faiss
import numpy as np
import pyarrow as pa

from bench.harness import connect, to_arrow

ROWS, DIMENSION, K = 1_000_000, 128, 10
IN_A_ROW = 10  # Queries in one timing, so that neither side pays for waking its threads every time.


def unit_vectors(rng, directions, count):
    """Mixes 24 directions and adds noise, which resembles real embeddings more than pure noise does."""
    mixed = rng.standard_normal((count, 24), np.float32) @ directions
    for part in np.array_split(mixed, 20):
        part += 0.3 * rng.standard_normal(part.shape, np.float32) + 0.5
        part /= np.linalg.norm(part, axis=1, keepdims=True)
    return mixed


def load(directory, rows, dimension):
    rng = np.random.default_rng(1)
    directions = rng.standard_normal((24, dimension), np.float32) / np.float32(24**0.5)
    matrix, queries = unit_vectors(rng, directions, rows), unit_vectors(rng, directions, 100)
    db = connect(directory)
    db.create_table("t", {"id": "int64", "tenth": "int64", "emb": "float32_vector"})
    for ids in np.array_split(np.arange(rows), -(-rows // 131072)):
        db.store_columnar({"id": ids.tolist(), "tenth": (ids % 10).tolist(), "emb": list(matrix[ids])})
    db.flush()
    return db, matrix, queries


def search(db, column, queries):
    packed = db._batch_topk_ffi(column, queries.tobytes(), len(queries), K, "l2")
    return np.frombuffer(packed).reshape(-1, K, 2)[:, :, 0].astype(int) - 1


def numpy_search(matrix, lengths, queries):
    return np.argpartition(lengths - 2 * (matrix @ queries[0]), K)[None, :K]


def one_by_one(find, queries):
    return lambda: np.concatenate([find(query[None]) for query in queries[:IN_A_ROW]])


def overlap(ours, theirs):
    return np.mean([len(set(a) & set(b)) / K for a, b in zip(ours, theirs, strict=True)])


def same_hits(ours, theirs):
    """Peers subtract products from squared lengths, which may swap the last hit for the next."""
    return overlap(ours, theirs) >= 0.98


def let_threads_rest(_):
    """The peers' threads spin for a while after their work, and would take the cores of the next side."""
    time.sleep(0.15)


def compare(bench, case, ours, peers, target, same=same_hits, rounds=5):
    bench.compare(case, ours, peers, target, rounds=rounds, same=same, before=let_threads_rest)


def floats(bench, db, matrix, queries, flat):
    lengths = (matrix * matrix).sum(1)
    peers = {
        "faiss": one_by_one(lambda q: flat.search(q, K)[1], queries),
        "numpy": one_by_one(lambda q: numpy_search(matrix, lengths, q), queries),
    }
    compare(
        bench, "float32: one query after another (10)", one_by_one(lambda q: search(db, "emb", q), queries), peers, 4
    )
    for count, target in [(10, 2.5), (100, 1.3)]:
        batch = queries[:count]
        peers = {"faiss": lambda batch=batch: flat.search(batch, K)[1]}
        compare(
            bench, f"float32: {count} queries in a call", lambda batch=batch: search(db, "emb", batch), peers, target
        )


def first_query(bench, matrix, queries):
    """Closing the only connection drops the mapping and the sketches, as the end of a process does."""
    opened = []

    def reopen(name):
        while opened:
            opened.pop().close()
        opened.append(connect(bench.directory / "large"))
        opened[0].use_table("t")
        let_threads_rest(name)

    peers = {"numpy": lambda: numpy_search(matrix, np.einsum("ij,ij->i", matrix, matrix), queries)}
    bench.compare(
        "the first query", lambda: search(opened[0], "emb", queries[:1]), peers, 1.4, same=same_hits, before=reopen
    )


def in_sql(bench, db, matrix, queries, flat):
    duck, ids = duckdb.connect(), np.arange(ROWS)
    if bench.wants("SQL: explode_rename, WHERE keeps a tenth (10), duckdb") or bench.wants(
        "SQL: ORDER BY L2_DISTANCE LIMIT 10"
    ):
        lists = pa.FixedSizeListArray.from_arrays(pa.array(matrix.ravel()), DIMENSION)
        duck.from_arrow(pa.table({"id": ids, "tenth": ids % 10, "emb": lists})).create("t")

    def ours(query):
        call = f"topk_distance(emb, {query[0].tolist()}, {K}, 'l2')"
        return [to_arrow(db, f"SELECT explode_rename({call}, 'id', 'd') FROM t WHERE tenth = 3")[0].to_numpy() - 1]

    def in_duckdb(query, where=""):
        distance = f"array_distance(emb, {query[0].tolist()}::FLOAT[{DIMENSION}])"
        return [duck.sql(f"SELECT id FROM t {where} ORDER BY {distance} LIMIT {K}").fetchnumpy()["id"]]

    bitmap = np.packbits(ids % 10 == 3, bitorder="little")
    selector = faiss.IDSelectorBitmap(bitmap)
    only_a_tenth = faiss.SearchParameters(sel=selector)
    for name, peer, target in [
        ("faiss", lambda q: flat.search(q, K, params=only_a_tenth)[1], 3),
        ("duckdb", lambda q: in_duckdb(q, "WHERE tenth = 3"), 15),
    ]:
        case = f"SQL: explode_rename, WHERE keeps a tenth (10), {name}"
        compare(bench, case, one_by_one(ours, queries), {name: one_by_one(peer, queries)}, target)

    ordered = f"SELECT id FROM t ORDER BY L2_DISTANCE(emb, {queries[0].tolist()}) LIMIT {K}"
    peers = {"duckdb": lambda: in_duckdb(queries)}
    compare(bench, "SQL: ORDER BY L2_DISTANCE LIMIT 10", lambda: [to_arrow(db, ordered)[0].to_numpy()], peers, 3)


def filled(index, matrix):
    index.train(matrix[:20_000])
    index.add(matrix)
    return index


def pq_fast_scan():
    return faiss.IndexPQFastScan(DIMENSION, DIMENSION, 4)


def quantized(bench, db, matrix, queries, truth):
    codecs = [
        ("int8", lambda: faiss.IndexScalarQuantizer(DIMENSION, faiss.ScalarQuantizer.QT_8bit), 4, None, 0.9),
        ("float16", lambda: faiss.IndexScalarQuantizer(DIMENSION, faiss.ScalarQuantizer.QT_fp16), 4, None, 0.9),
        ("turboquant4", pq_fast_scan, 1.2, 1, 0.5),
        ("1bit", lambda: faiss.IndexRaBitQFastScan(DIMENSION), 2, None, 0.05),
    ]
    for codec, make_index, target, batch_target, least_recall in codecs:
        alone, together = f"{codec}: one query after another (10)", f"{codec}: 100 queries in a call"
        if not bench.wants(alone) and not (batch_target and bench.wants(together)):
            continue
        db.create_quantized_column("emb", "small", codec)
        index = filled(make_index(), matrix)

        def both_recall(*answers, least=least_recall):
            return all(overlap(hits, truth[: len(hits)]) >= least for hits in answers)

        peers = {"faiss": one_by_one(lambda q, index=index: index.search(q, K)[1], queries)}
        compare(bench, alone, one_by_one(lambda q: search(db, "small", q), queries), peers, target, both_recall)
        if batch_target:
            peers = {"faiss": lambda index=index: index.search(queries, K)[1]}
            compare(bench, together, lambda: search(db, "small", queries), peers, batch_target, both_recall)
        db.drop_quantized_column("small")


def quantizing(bench, db, matrix):
    names = (f"copy{i}" for i in itertools.count())
    peers = {"faiss": lambda: filled(pq_fast_scan(), matrix).ntotal}

    def create():
        db.create_quantized_column("emb", next(names), "turboquant4")
        return db.row_count()

    compare(bench, "create_quantized_column with 4 bits", create, peers, 2, same=int.__eq__, rounds=3)


def after_insert(bench, db, queries):
    def prepare(name):
        search(db, "emb", queries[:2])
        if name == "ours":
            db.store({"id": -1, "tenth": 0, "emb": -queries[0]})

    def find():
        return search(db, "emb", queries[:1])

    bench.compare(
        "a query after a one-row insert", find, {"before": find}, 0.8, rounds=21, same=same_hits, before=prepare
    )


def few_wide_rows(bench):
    db, matrix, queries = load(bench.directory / "wide", 10_000, 768)
    lengths = (matrix * matrix).sum(1)
    peers = {"numpy": one_by_one(lambda q: numpy_search(matrix, lengths, q), queries)}
    ours = one_by_one(lambda q: search(db, "emb", q), queries)
    compare(bench, "10,000 x 768: one query after another (10)", ours, peers, 1.5, rounds=9)


def run(bench):
    few_wide_rows(bench)
    db, matrix, queries = load(bench.directory / "large", ROWS, DIMENSION)
    db.close()
    del db
    first_query(bench, matrix, queries)

    db = connect(bench.directory / "large")
    db.use_table("t")
    flat = filled(faiss.IndexFlatL2(DIMENSION), matrix)
    floats(bench, db, matrix, queries, flat)
    in_sql(bench, db, matrix, queries, flat)
    del flat
    quantized(bench, db, matrix, queries, truth=search(db, "emb", queries))
    quantizing(bench, db, matrix)
    after_insert(bench, db, queries)
