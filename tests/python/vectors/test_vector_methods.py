"""The arguments, errors and results of the Python methods, and the life of a quantized column."""

import math

import numpy as np
import pytest
import vrel_probe as p
from connections import Connection
from vector_reference import comparable, import_hits, search

Q, Q3, NAN = (np.float32(values).tobytes() for values in [[1, 0], [1, 0, 0], [1, math.nan]])
ONE, BATCH, RESCORE = "_topk_distance_ffi", "_batch_topk_ffi", "_topk_rescore_ffi"
CREATE, DROP = "create_quantized_column", "drop_quantized_column"
FINITE = "must be non-empty and contain only finite values"
RAW = "query_bytes must be raw little-endian float32 bytes"
DIMENSION = "topk_distance: query dimension 3 does not match column dimension 2"


@pytest.fixture
def db(tmp_path):
    db = Connection(tmp_path).db
    db.execute("CREATE TABLE doc (name TEXT, emb FLOAT32_VECTOR, packed VECTOR)")
    db.use_table("doc")
    db.execute("INSERT INTO doc VALUES ('pen', [1, 0], NULL), ('cup', [0, 1], [0, 1]), ('ink', [3, 4], [3, 4, 5])")
    db.create_quantized_column("emb", "small", "TQ-4")
    return db


# Where a case has several faults, the one that is reported is checked first.
@pytest.mark.sanitize
@pytest.mark.parametrize(
    "method, arguments, kind, text",
    [
        (ONE, ("x", b"123456", 1, "l3"), ValueError, f"{ONE}: {RAW}"),
        (ONE, ("x", b"", 1, "l3"), ValueError, f"{ONE}: query vector {FINITE}"),
        (ONE, ("x", NAN, 1, "l3"), ValueError, f"{ONE}: query vector {FINITE}"),
        (ONE, ("x", Q, 1, " L2"), RuntimeError, f"{ONE}: unknown metric ' L2'"),
        (ONE, ("x", Q, 1, "dot_product"), RuntimeError, f"{ONE}: unknown metric 'dot_product'"),
        (ONE, ("x", Q, 0, "l2"), RuntimeError, "column 'x' not found"),
        (ONE, ("name", Q, 1, "l2"), RuntimeError, "column 'name' is not a vector column"),
        (ONE, ("_id", Q, 1, "l2"), RuntimeError, "column '_id' is not a vector column"),
        (ONE, ("emb", Q3, 0, "l2"), RuntimeError, DIMENSION),
        (ONE, ("packed", Q3, 1, "l2"), RuntimeError, DIMENSION),
        (ONE, ("emb", bytearray(Q), 1, "l2"), TypeError, None),
        (ONE, ("emb", Q, -1, "l2"), OverflowError, None),
        (BATCH, ("x", b"12345", 1, 1, "l3"), ValueError, f"{BATCH}: queries_bytes length must be a multiple of 4"),
        (BATCH, ("x", Q3, 2, 1, "l3"), ValueError, f"{BATCH}: queries_bytes length must be divisible by n_queries"),
        (BATCH, ("x", b"", 2, 1, "l3"), ValueError, f"{BATCH}: query vectors {FINITE}"),
        (BATCH, ("x", Q + NAN, 2, 1, "l3"), ValueError, f"{BATCH}: query vectors {FINITE}"),
        (BATCH, ("x", Q, 1, 1, "l3"), RuntimeError, f"{BATCH}: unknown metric 'l3'"),
        (BATCH, ("x", Q + Q, 2, 2**63, "l2"), MemoryError, None),
        (BATCH, ("x", Q, 1, 2**50, "l2"), MemoryError, None),
        (BATCH, ("small", Q3, 1, 1, "l2"), RuntimeError, DIMENSION),
        (RESCORE, ("x", "y", b"1", 0, 1, "l3"), ValueError, "candidate_k must be greater than or equal to k"),
        (RESCORE, ("x", "y", b"1", 2, 1, "l3"), ValueError, "candidate_k must be greater than or equal to k"),
        (RESCORE, ("x", "y", b"1", 1, 1, "l3"), ValueError, RAW),
        (RESCORE, ("x", "y", NAN, 1, 1, "l3"), ValueError, f"query vector {FINITE}"),
        (RESCORE, ("x", "y", Q, 1, 1, "l3"), ValueError, "unknown vector distance metric"),
        (RESCORE, ("x", "emb", Q, 1, 1, "l2"), RuntimeError, "column 'emb' is not a registered quantized accelerator"),
        (RESCORE, ("x", "small", Q3, 1, 1, "l2"), RuntimeError, "quantized column 'small' derives from 'emb', not 'x'"),
        (
            RESCORE,
            ("emb", "small", Q3, 1, 1, "l2"),
            RuntimeError,
            "query dimension 3 does not match accelerator dimension 2",
        ),
        (
            CREATE,
            ("x", "emb", "Float32"),
            ValueError,
            "Unsupported vector codec 'Float32'. Expected float16, bfloat16, int8, uint8, 1bit, or turboquant2/3/4",
        ),
        (CREATE, ("x", "emb", "i8"), OSError, "source vector column 'x' not found"),
        (CREATE, ("small", "emb", "i8"), OSError, "column 'small' is not a rescore-capable vector source"),
        (CREATE, ("packed", "y", "i8"), OSError, "column 'packed' is not a rescore-capable vector source"),
        (CREATE, ("emb", "emb", "i8"), OSError, "Column 'emb' already exists"),
        (DROP, ("emb",), OSError, "column 'emb' is not a registered quantized accelerator"),
    ],
)
def test_bad_input_is_refused(db, method, arguments, kind, text):
    with pytest.raises(kind) as raised:
        getattr(db, method)(*arguments)
    assert text in [None, str(raised.value)]


@pytest.mark.parametrize(
    "method, arguments", [(ONE, ("v", Q, 1, "l3")), (BATCH, ("v", Q, 1, 1, "l3")), (RESCORE, ("v", "w", Q, 1, 1, "l2"))]
)
def test_a_missing_table_is_a_value_error_that_quotes_the_first_exception(db, tmp_path, method, arguments):
    Connection(tmp_path).db.execute("DROP TABLE doc")
    with pytest.raises(ValueError, match="^ValueError: Table not found: doc"):
        getattr(db, method)(*arguments)


def test_results_without_enough_hits(db):
    assert db._batch_topk_ffi("x", b"1", 0, 1, "l3") == db._batch_topk_ffi("x", b"1", 1, 0, "l3") == b""
    assert np.frombuffer(db._batch_topk_ffi("packed", Q, 1, 2, "l1")).tolist() == [2, 2, -1, math.inf]
    assert db._topk_distance_ffi("emb", Q, 0, "l2") == (0, 0)
    assert [id for id, _ in search(db, "emb", [1, 0], 2**64 - 1, "cos\N{LATIN SMALL LETTER DOTLESS I}ne")] == [1, 3, 2]
    db.create_table("empty", {"n": "int64"})
    assert db._topk_distance_ffi("x", Q, 1, "l2") == (0, 0)


def test_a_quantized_column_follows_its_source(db):
    def rescored():
        return import_hits(db, db._topk_rescore_ffi("emb", "small", Q, 1, 2, "l1"))

    db.store({"name": "cap", "emb": [1.0, 0.25]})
    assert rescored() == comparable([1], [0])
    db.delete(1)
    with pytest.raises(RuntimeError, match="^quantized rescore requires pending writes to be flushed$"):
        rescored()
    db.flush()
    assert rescored() == comparable([4], [0.25])

    with pytest.raises(OSError, match="quantized columns depend on it"):
        db.drop_column("emb")
    db.drop_quantized_column("small")
    db.drop_column("emb")
    assert db.list_fields() == ["name", "packed"]


def test_every_spelling_of_a_codec_works_before_the_first_row(db):
    spellings = {
        "Float16": "f16 Float-16",
        "BFloat16": "BF-16 bfloat16",
        "Int8": "i8 INT8",
        "UInt8": "u8 uint_8",
        "Bit1": "1-bit bit1 binary1",
        **{f"TurboQuant{bits}": f"tq{bits} TurboQuant_{bits}" for bits in "234"},
    }
    codecs = {spelling: type + "Vector" for type, names in spellings.items() for spelling in names.split()}
    db.create_table("fresh", {"v": "float32_vector"})
    for codec in codecs:
        db.create_quantized_column("v", codec, codec)
    assert {codec: db.get_column_dtype(codec) for codec in codecs} == codecs
    assert db._topk_rescore_ffi("v", "i8", Q, 1, 1, "l2") == (0, 0)
    db.store_batch([{"v": [-5.0, 1.0]}, {"v": [5.0, 1.0]}])
    assert {search(db, codec, [1, 0], 1)[0][0] for codec in codecs} == {2}


def test_a_vector_that_the_codec_refuses_leaves_the_table_as_it_was(db):
    db.store({"emb": [1e6, 0.0]})
    with pytest.raises(OSError, match="too large for this vector type"):
        db.create_quantized_column("emb", "half", "f16")
    assert "half" not in db.list_fields()


def test_only_sql_searches_see_the_open_transaction(db):
    db.execute("BEGIN")
    db.execute("DELETE FROM doc WHERE name = 'pen'")
    assert db.execute("SELECT name FROM topk_distance(emb, [1, 0], 1, 'l2')")["columns_dict"] == {"name": ["cup"]}
    assert search(db, "emb", [1, 0], 1) == comparable([1], [0])


def test_sql_searches_name_their_stage_and_need_a_table(db, tmp_path):
    session, call = p.Database(str(tmp_path)).session(), "topk_distance(emb, [1, 0], 2, 'l2')"
    with pytest.raises(Exception, match=f"^topk_distance: table '{tmp_path}/default.vrel' does not exist$"):
        session.sql("SELECT * FROM topk_distance(emb, [], 1, 'l3')")
    session.use_table("doc")
    explode = f"SELECT explode_rename({call}, 'i', 'd') FROM doc WHERE _id = 2"
    assert [session.stage(f"SELECT COUNT(*) FROM {call}"), session.stage(explode)] == ["topk_distance", "topk_explode"]
    assert [field.nullable for field in session.sql(explode, fast_paths=False).schema] == [False, False]
    assert not session.sql(f"SELECT * FROM {call}").schema.field("dist").nullable
