"""What importing `_core` creates, and how its methods take arguments and refuse them."""

import datetime
import inspect
import subprocess
import sys

import numpy as np
import pytest

import _core
from _core import VrelStorage

SIGNATURES = """
    _execute_arrow_ffi(sql) _execute_pylist(sql) _execute_like_ffi(sql) _free_arrow_ffi(schema_ptr, array_ptr)
    _execute_arrow_ipc(sql) _query_arrow_ffi(where_clause, limit=None) _topk_distance_ffi(col, query_bytes, k, metric)
    _topk_rescore_ffi(source_col, accelerator_col, query_bytes, k, candidate_k, metric)
    _batch_topk_ffi(col, queries_bytes, n_queries, k, metric) _query_route_family(sql) execute(sql)
    execute_batch(queries) use_table(name) current_table() create_table(name, schema=None) drop_table(name)
    register_temp_table(name, file_path, on_bad_lines='error') drop_temp_table(name) list_tables()
    use_database_(db_name) current_database_() list_databases_() query(where_clause, limit=None) execute_pk(sql)
    read_blob(column, id) read_blobs(column, ids) read_blob_range(column, id, offset, length=None)
    read_blob_ranges(column, ids, offsets, length=None) read_blob_descriptor(column, id) read_blob_info(column, id)
    read_blob_infos(column, ids) _table_epoch() _stable_table_epoch() row_count() count_rows()
    has_pending_memtable_rows() has_pending_overlay_writes() resolve_table_path_for_count(table_name)
    fast_row_count_for(table_name) fast_row_count() get_durability() get_auto_flush() estimate_memory_bytes()
    get_compression() retrieve(id) retrieve_projected(id, columns) retrieve_first_by_string_eq_limit1(column, value)
    retrieve_projected_first_by_string_eq_limit1(filter_column, value, columns)
    retrieve_projected_by_string_eq_limit(filter_column, value, columns, limit, offset)
    retrieve_by_numeric_range_limit(filter_column, op, value, limit, offset)
    execute_filtered_numeric_agg(sql, table, filter_column, op, value) retrieve_projected_row(id, columns)
    retrieve_many_projected(ids, columns) retrieve_many(ids) retrieve_all() list_fields() get_column_dtype(column_name)
    _is_fts_enabled() _get_fts_config() _fts_table_config() search_text(query, limit=None)
    fuzzy_search_text(query, limit=None, min_results=1, max_distance=None)
    search_and_retrieve(query, limit=None, offset=0) _fts_warmup(terms) get_fts_stats() has_secondary_indexes()
    store(data) store_batch(data) store_one(row) store_one_memtable(row) store_one_delta(row) store_rows_delta(rows)
    store_one_delta_durable(row) store_columnar(columns) index_for_fts(id, data) delete(id) delete_batch(ids)
    delete_where(where_clause) delete_all() update_numeric_by_id_inplace(id, column, value)
    update_numeric_by_id_batch(ids, column, values) replace(id, data) add_column(column_name, column_type)
    create_quantized_column(source_column, target_column, codec) drop_quantized_column(target_column)
    drop_column(column_name) rename_column(old_name, new_name) save() flush() set_auto_flush(rows=0, bytes=0)
    set_compression(compression) close() _init_fts(index_fields=None, lazy_load=False, cache_size=10000)
    _fts_remove_engine(delete_files=False) _fts_index(id, text) _fts_remove(id)
    _fts_set_fuzzy_config(threshold, max_distance, max_candidates) _fts_compact() _fts_flush()
    _fts_index_columns(ids, columns)
"""


@pytest.fixture
def db(tmp_path):
    db = VrelStorage(str(tmp_path / "db" / "main.vrel"))
    db.create_table("t", {"city": "text", "n": "int8", "v": "f32_vector"})
    db.store({"city": "Oslo", "n": 2, "v": [1, 2]})
    return db


def test_the_module_has_exactly_its_names():
    assert [name for name in vars(_core) if not name.startswith("__")] == [
        "VrelStorage", "init_query_scheduler", "get_scheduler_status", "execute_scheduled", "execute_scheduled_batch",
        "submit_scheduled", "ScheduledHandle", "start_pg_server", "start_flight_server",
    ]  # fmt: skip
    assert _core.__version__ == "1.36.1"


def test_signatures_and_docstrings(db):
    names = [name for name in vars(VrelStorage) if not name.startswith("__")]
    assert {f"{name}{inspect.signature(getattr(db, name))}" for name in names} == {
        signature.strip() + ")" for signature in SIGNATURES.split(")")[:-1]
    }
    assert {name for name in names if getattr(db, name).__doc__} >= {
        "_execute_pylist", "execute_pk", "_stable_table_epoch", "_fts_table_config", "update_numeric_by_id_batch",
    }  # fmt: skip
    assert VrelStorage.__text_signature__ == '(path, drop_if_exists=False, durability="fast")'
    assert VrelStorage.__doc__.startswith("VrelStorage - On-demand columnar storage engine\n\n")


def test_the_library_exports_only_its_entry():
    symbols = subprocess.check_output(["nm", "-D", "--defined-only", "-j", _core.__file__], text=True)
    assert symbols.split() == ["PyInit__core"]


@pytest.mark.skipif(sys.version_info >= (3, 13), reason="the module for sub-interpreters has another interface")
def test_a_sub_interpreter_is_refused():
    program = "import _xxsubinterpreters as s; s.run_string(s.create(), 'import _core')"
    assert "main interpreter" in subprocess.run([sys.executable, "-c", program], capture_output=True, text=True).stderr


@pytest.mark.parametrize(
    "call, exception, text",
    [
        ("db.retrieve()", TypeError, "retrieve() is missing the argument 'id'"),
        ("db.retrieve(1, 2)", TypeError, "retrieve() takes at most 1 arguments, got 2"),
        ("db.retrieve(1, id=2)", TypeError, "multiple values for argument 'id'"),
        ("db.retrieve(row=2)", TypeError, "unexpected keyword argument 'row'"),
        ("db.retrieve('1')", TypeError, "retrieve() argument 'id': 'str' object cannot be interpreted as an integer"),
        ("db.retrieve_many('12')", TypeError, "argument 'ids': expected a list, got str"),
        ("db.query('n = 1', -1)", OverflowError, "argument 'limit'"),
        ("db.store([1])", TypeError, "argument 'data': expected dict, got list"),
        ("VrelStorage(5)", TypeError, "argument 'path'"),
        ("VrelStorage('x', durability=None)", TypeError, "argument 'durability'"),
        ("VrelStorage('x', durability='Fastest')", ValueError, "Invalid durability level 'Fastest'. Must be 'fast', "),
        ("_core.ScheduledHandle()", TypeError, "cannot create"),
        ("db.search_text('x')", RuntimeError, "FTS not initialized"),
        ("VrelStorage('quorvane_memory:x').row_count()", ValueError, "No table selected. Call create_table() or use_"),
        ("db.use_table('u')", ValueError, "Table not found: u"),
        ("db.drop_table('u')", ValueError, "Table not found: u"),
        ("db.fast_row_count_for('`u`')", ValueError, "Table not found: u"),
        ("db.create_table('t')", ValueError, "Table already exists: t"),
        ("db.create_table('u', {'_id': 'int'})", ValueError, "has the column '_id' already"),
        ("db.create_table('../u')", ValueError, "../u"),
        ("db.create_table('u', {'a': 'Decimal'})", ValueError, "Unknown column type 'Decimal' for column 'a'. Supp"),
        ("db.use_database_('../..')", ValueError, "../.."),
        ("db.use_database_('t.vrel.lock')", OSError, "Cannot create database 't.vrel.lock': "),
        ("db.use_table('../t')", ValueError, "../t"),
        ("db.store({1: 1})", TypeError, "expected str as the name of a column, got int"),
        ("db.store({'n': datetime.datetime.now()})", TypeError, "datetime.datetime in column 'n'"),
        ("db.store({'n': np.datetime64('2024', 'ns')})", TypeError, "numpy.datetime64 in column 'n'"),
        ("db.store({'n': np.array(1, dtype='M8[ns]')})", TypeError, "numpy.datetime64 in column 'n'"),
        ("db.store({'v': np.array([1j, 2])})", TypeError, "a numpy array of anything but numbers in column 'v'"),
        ("db.store({'v': np.array([1, 2], 'M8[s]')})", TypeError, "a numpy array of anything but numbers"),
        ("db.store({'v': np.array([1, 'x'], object)})", TypeError, "a numpy array of anything but numbers"),
        ("db.store({'v': [np.complex64(1j), 2]})", TypeError, "a list with numpy.complex64 in it in column 'v'"),
        ("db.store({'v': np.ma.array([1, 2])})", TypeError, "MaskedArray in column 'v'"),
        ("db.store({'v': [1, None]})", TypeError, "a list with NoneType in it in column 'v'"),
        ("db.store({'n': 'many'})", ValueError, "column 'n'"),
        ("db.store({'n': 10.5})", ValueError, "10.5 in integer column 'n'"),
        ("db.store_columnar({'n': [1.0, 2.5]})", ValueError, "2.5 in integer column 'n'"),
        ("VrelStorage('quorvane_memory:x').store_batch([5])", TypeError, "expected a dict for each row"),
        ("VrelStorage('quorvane_memory:x').store_columnar({'v': [[]]})", ValueError, "must contain non-empty vectors"),
        ("db.store({'city': 2**70})", ValueError, "column 'city'"),
        ("db.store({'v': []})", ValueError, "vector must be non-empty and contain only finite values"),
        ("db.store({'v': np.array([1, np.inf])})", ValueError, "vector must be non-empty and contain only finite"),
        ("db.store({'v': [1, 2, 3]})", ValueError, "'v'"),
        ("db.store_batch([{'n': 1}, 5])", TypeError, "expected a dict for each row, got int"),
        ("db.store_batch([{'new': 1}, {'new': 'x'}])", ValueError, "column 'new'"),
        ("db.store_columnar({'new': ['x', 2**70]})", ValueError, "column 'new'"),
        ("db.store_columnar({'n': (1,)})", ValueError, "Column 'n' must be a list"),
        ("db.store_columnar({'n': [1, 2, 3], 'city': ['a', 'b']})", ValueError, "'city' has 2 rows, expected 3"),
        ("db.store_columnar({'w': [[1, 2], None, [3]]})", ValueError, "'w' row 2 has dimension 1, expected 2"),
        ("db.store_columnar({'w': [[1, 2], 7]})", ValueError, "column 'w'"),
        ("db.store_columnar({'v': [[1, 'x']]})", ValueError, "Vector column 'v' contains a non-numeric value"),
        ("db.store_columnar({'v': [[1, 1e99]]})", ValueError, "Vector column 'v' must contain only finite values"),
        ("db.update_numeric_by_id_batch([1, 2], 'n', [1])", ValueError, "ids and values must have the same length"),
        ("db.read_blob_ranges('b', [1], [])", ValueError, "ids and offsets must have the same length"),
        ("db.add_column('x', ' INT')", ValueError, "Unknown column type ' int' for column 'x'. Supported: int, int64"),
        ("db.add_column('n', 'int')", OSError, "Column 'n' already exists"),
        ("db.add_column('_id', 'int')", OSError, "_id"),
        ("db.rename_column('n', 'city')", OSError, "Column 'city' already exists"),
        ("db.drop_column('x')", OSError, "Column 'x' not found"),
        ("db.set_compression('GZip')", ValueError, "Invalid compression type 'GZip'. Use 'none', 'lz4', or 'zstd'."),
        ("db.execute('SELECT * FROM u')", RuntimeError, "Table 'u' does not exist"),
        ("db.execute_batch('SELECT 1')", TypeError, "argument 'queries'"),
        ("db.execute_batch(['BEGIN'])", RuntimeError, "cannot control a transaction"),
        ("db.query('')", RuntimeError, "Query parse error"),
        ("db.query('n = 1 UNION SELECT * FROM t')", RuntimeError, "Query parse error"),
        ("db.delete_where('1=1; DROP TABLE t')", OSError, "Query parse error"),
        ("db.delete_where(' ')", OSError, "Query parse error"),
        ("db._free_arrow_ffi(8, 16)", ValueError, "not the addresses of an exported batch"),
    ],
)
def test_a_bad_call_raises_and_changes_nothing(db, call, exception, text):
    before = db.retrieve_all(), db.list_tables()
    with pytest.raises(exception) as raised:
        eval(call, {"db": db, "_core": _core, "VrelStorage": VrelStorage, "datetime": datetime, "np": np})
    assert raised.type is exception and text in str(raised.value)
    assert (db.retrieve_all(), db.list_tables()) == before
