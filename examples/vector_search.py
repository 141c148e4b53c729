"""Stores 100,000 embeddings and finds the nearest ones: in SQL, for many queries at once, and in a quantized copy."""

import tempfile

import numpy as np
import pyarrow as pa

from _core import VrelStorage

ROWS, DIMENSION = 100_000, 64

rng = np.random.default_rng(7)
embeddings = rng.standard_normal((ROWS, DIMENSION), np.float32)
queries = embeddings[:3] + 0.1 * rng.standard_normal((3, DIMENSION), np.float32)  # Near the rows 1, 2 and 3.

with tempfile.TemporaryDirectory() as directory:
    db = VrelStorage(f"{directory}/main.vrel")
    db.create_table("doc", {"year": "int64", "emb": "float32_vector"})
    db.store_columnar({"year": rng.integers(2000, 2025, ROWS).tolist(), "emb": list(embeddings)})

    search = f"topk_distance(emb, {queries[0].tolist()}, 3, 'cosine')"
    print("The nearest:", db.execute(f"SELECT _id, year, dist FROM {search}")["columns_dict"])
    of_one_year = db.execute(f"SELECT explode_rename({search}, 'id', 'dist') FROM doc WHERE year = 2024")
    print("The nearest of 2024:", of_one_year["columns_dict"])

    hits = np.frombuffer(db._batch_topk_ffi("emb", queries.tobytes(), len(queries), 2, "l2")).reshape(-1, 2, 2)
    print("The ids for three queries:", hits[:, :, 0].astype(int).tolist())

    db.create_quantized_column("emb", "small", "turboquant4")
    schema, array = db._topk_rescore_ffi("emb", "small", queries[0].tobytes(), 3, 50, "cosine")
    print("From 4 bits a number, rescored:", pa.RecordBatch._import_from_c(array, schema).to_pydict())
    db._free_arrow_ffi(schema, array)
    db.close()
