"""The SQL functions of vectors against numpy, in doubles. tests/sql has their edges and errors."""

import numpy as np
import pytest
from connections import Connection
from numpy.linalg import norm
from vector_reference import literal


def cosine(a, b):
    return a @ b / norm(a) / norm(b)


DISTANCES = {
    "ARRAY_DISTANCE L2_DISTANCE EUCLIDEAN_DISTANCE ARRAY_L2_DISTANCE": lambda a, b: norm(a - b),
    "SQUARED_L2 L2_SQUARED_DISTANCE": lambda a, b: norm(a - b) ** 2,
    "L1_DISTANCE MANHATTAN_DISTANCE ARRAY_L1_DISTANCE": lambda a, b: norm(a - b, 1),
    "LINF_DISTANCE CHEBYSHEV_DISTANCE ARRAY_LINF_DISTANCE": lambda a, b: norm(a - b, np.inf),
    "DOT_PRODUCT INNER_PRODUCT ARRAY_INNER_PRODUCT": np.dot,
    "NEGATIVE_INNER_PRODUCT ARRAY_NEGATIVE_INNER_PRODUCT": lambda a, b: -a @ b,
    "COSINE_SIMILARITY ARRAY_COSINE_SIMILARITY": cosine,
    "COSINE_DISTANCE ARRAY_COSINE_DISTANCE": lambda a, b: 1 - cosine(a, b),
}


@pytest.mark.sanitize
@pytest.mark.parametrize("dimension", [1, 16, 53])
def test_all_functions_on_all_forms_of_vectors(tmp_path, dimension):
    a, b = np.float64(np.random.default_rng(dimension).normal(size=(2, 9, dimension)).astype(np.float32))
    connection = Connection(tmp_path)
    connection.sql("CREATE TABLE t (list FLOAT32_VECTOR, packed VECTOR, written TEXT, other VECTOR)")
    rows = [f"({literal(x)}, {literal(x)}, '{literal(x)}', {literal(y)})" for x, y in zip(a, b)]
    connection.sql("INSERT INTO t VALUES " + ", ".join(rows))

    def values(call):
        return connection.sql(f"SELECT {call} FROM t LIMIT 8 OFFSET 1")[0].to_pylist()

    for names, distance in DISTANCES.items():
        for name in names.split():
            for column in ["list", "packed", "written"]:
                to_first, pairwise = [distance(x, b[0]) for x in a[1:]], list(map(distance, a[1:], b[1:]))
                assert values(f"{name}({column}, {literal(b[0])})") == pytest.approx(to_first, rel=1e-5, abs=1e-5)
                assert values(f"{name}({column}, other)") == pytest.approx(pairwise, rel=1e-5, abs=1e-5)
    for column in ["list", "packed"]:
        assert (
            values(f"VECTOR_NORM({column})")
            == values(f"L2_NORM({column})")
            == pytest.approx(norm(a[1:], axis=1), rel=1e-14)
        )
        assert values(f"VECTOR_DIM({column})") == values(f"ARRAY_LENGTH({column})") == [dimension] * 8
        texts = values(f"VECTOR_TO_STRING({column})")
        assert texts == values(f"ARRAY_TO_STRING({column})")
        assert (np.float32([text[1:-1].split(",") for text in texts]) == a[1:]).all()


@pytest.mark.sanitize
def test_bytes_that_end_within_a_float_are_no_vector(tmp_path):
    db = Connection(tmp_path).db
    db.create_table("t", {"v": "binary"})
    db.store_batch([{"v": bytes(6)}, {"v": b""}])
    calls = "VECTOR_DIM(v) AS d, VECTOR_NORM(v) AS n, VECTOR_TO_STRING(v) AS s, L2_DISTANCE([0], v) AS to_v"
    result = db.execute(f"SELECT {calls}, COSINE_DISTANCE(v, []) AS to_empty FROM t")["columns_dict"]
    assert result == {"d": [1, 0], "n": [None, 0], "s": [None, "[]"], "to_v": [None, None], "to_empty": [None, 1]}
