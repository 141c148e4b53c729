"""The configuration file, and the Python methods that administer an index."""

import json

import pytest
import vrel_probe
from connections import Connection
from processes import in_other_process

from _core import VrelStorage


@pytest.fixture
def db(tmp_path):
    db = VrelStorage(f"{tmp_path}/main.vrel")
    db.create_table("t", {"title": "text", "body": "text", "n": "int64"})
    db.store({"title": "harbour", "body": "lamp", "n": 42})
    yield db
    db.close()


def found(db, query):
    return [id for id, _ in db.search_text(query)]


def test_before_init_the_methods_do_nothing(db):
    db.execute("CREATE FTS INDEX ON t")
    for search in [db.search_text, db.search_and_retrieve, db.fuzzy_search_text]:
        with pytest.raises(RuntimeError, match="^FTS not initialized$"):
            search("lamp")
    assert db._fts_warmup(["lamp"]) == db._fts_index_columns([1], {"s": ["x"]}) == 0 and not db._is_fts_enabled()
    assert {db.get_fts_stats(), db._get_fts_config(), db._fts_index(1, "x"), db._fts_remove(1)} == {None}
    assert {db.index_for_fts(1, {"s": "x"}), db._fts_flush(), db._fts_compact(), db._fts_remove_engine()} == {None}
    db._init_fts()
    assert db._is_fts_enabled() and db.get_fts_stats() == (1, 2) and db._fts_warmup(["Lamp lamp", "owl"]) == 1


def test_init_overrides_the_columns_until_the_next_statement_and_writes_no_entry(tmp_path, db):
    db._init_fts(["body", "n", "missing"])
    assert (found(db, "lamp 42"), found(db, "harbour"), db._fts_table_config()) == ([1], [], None)
    with pytest.raises(RuntimeError, match="FTS is disabled for table 't'"):
        db.execute("SELECT * FROM t WHERE MATCH('lamp')")
    db.execute("ALTER TABLE t RENAME COLUMN body TO text")
    db._init_fts()
    assert (found(db, "lamp"), db._get_fts_config()) == ([1], ["text", "n", "missing"])
    db._init_fts([])
    assert db.get_fts_stats() == (0, 0)
    db.execute("ALTER FTS INDEX ON t ENABLE")
    assert (found(db, "lamp harbour"), found(db, "42"), db._get_fts_config()) == ([1], [], None)


def test_in_memory_init_writes_the_entry_and_no_file(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    db = VrelStorage("quorvane_memory:text/main.vrel")
    db.create_table("t", {"s": "text"})
    db._init_fts(["s"], True, 5)
    db._fts_compact()
    assert db._fts_table_config() == '{"config":{"cache_size":5,"lazy_load":true},"enabled":true,"index_fields":["s"]}'
    db.close()
    assert not list(tmp_path.iterdir())


def test_each_database_has_its_own_index(db):
    db._init_fts()
    db.use_database_("other")
    db.create_table("t", {"s": "text"})
    db.store_batch([{"s": "owl"}, {"s": "lamp"}])
    assert found(db, "lamp") == [2]


def test_explicit_documents(db):
    db._init_fts(["title", "body"])
    assert db._fts_index_columns([7, 8, 7], {"a": ["old", "aa", "new"], "b": ["", "bb", "bb"]}) == 3
    assert (found(db, "old"), found(db, "bb"), found(db, '"aa bb"')) == ([], [7, 8], [])
    with pytest.raises(RuntimeError, match="^VrelFTS index error: document/column length mismatch$"):
        db._fts_index_columns([9], {"a": []})
    db.index_for_fts(-1, {"title": "aa", "_id": "cc", "other": "cc", "n": 1, "body": "bb"})
    db.index_for_fts(1, {"other": "cc"})
    assert (found(db, '"aa bb"'), found(db, "cc"), found(db, "lamp")) == ([2**64 - 1], [], [1])
    with pytest.raises(TypeError):
        db.index_for_fts(1, {1: "x"})
    assert db.search_and_retrieve("bb")["rows_affected"] == 0


def test_removing_the_engine_loses_what_was_not_flushed(tmp_path, db):
    db._init_fts()
    db._fts_index(7, "owl")
    db._fts_flush()
    db._fts_index(8, "owl")
    db._fts_remove_engine()
    assert found(db, "owl") == [7]
    (tmp_path / "fts_indexes/t.nfts.wal").touch()
    db._fts_remove_engine(delete_files=True)
    assert [path.name for path in tmp_path.glob("fts_indexes/*")] == ["t.afts.lock"]
    assert (found(db, "owl"), found(db, "lamp")) == ([], [1])


def test_a_transaction_searches_its_own_snapshot(tmp_path, db):
    db.execute("CREATE FTS INDEX ON t")
    reader, query = Connection(tmp_path), "SELECT _id FROM t WHERE MATCH('lamp')"
    reader.sql(f"BEGIN; {query}")
    db.execute("UPDATE t SET body = 'owl'; INSERT INTO t (body) VALUES ('lamp')")
    assert (reader.sql(query)[0].to_pylist(), db.execute(query)["columns_dict"]) == ([1], {"_id": [2]})
    db.execute("TRUNCATE TABLE t")
    assert reader.sql(query)[0].to_pylist() == [1]
    assert Connection(tmp_path).sql(query).num_rows == 0


def test_each_distinct_query_is_searched_once(tmp_path, db):
    db.store({"title": "night"})
    session = vrel_probe.Session(tmp_path)
    session.sql("CREATE FTS INDEX ON t")
    inner = "SELECT COUNT(*) FROM t u WHERE MATCH('lamp') AND u._id <= t._id"
    session.sql(f"SELECT FTS_SCORE(), FTS_SCORE() + 1, ({inner}) FROM t WHERE MATCH('lamp') OR NOT MATCH('lamp')")
    assert vrel_probe.TextIndex(tmp_path, "t").search_count() == 2
    vrel_probe.TextIndex(tmp_path, "t").flush()


def test_the_configuration_file(tmp_path, db):
    config = tmp_path / "fts_config.json"

    def shown():
        return [list(row.values()) for row in Connection(tmp_path).sql("SHOW FTS INDEXES").to_pylist()]

    odd = {"enabled": 1, "index_fields": ["a", 2, "b"], "config": {"cache_size": -5, "lazy_load": "yes"}, "x": None}
    config.write_text(json.dumps({"z": odd, "y": 7}))
    db.execute("CREATE FTS INDEX ON t (body) WITH (cache_size = 3); ALTER FTS INDEX ON y ENABLE")
    Connection(tmp_path / "sub").sql("CREATE FTS INDEX ON u")
    entry = {"config": {"cache_size": 3, "lazy_load": False}, "enabled": True, "index_fields": ["body"]}
    assert config.read_text() == json.dumps({"t": entry, "y": 7, "z": odd}, separators=",:", sort_keys=True)
    assert shown() == [
        ["default", "t", True, "body", False, 3],
        ["default", "y", False, "(all string cols)", False, 10000],
        ["default", "z", False, "a, b", False, -5],
        ["sub", "u", True, "(all string cols)", False, 10000],
    ]

    config.write_text("[]")
    for statement in ["CREATE FTS INDEX ON t", "ALTER FTS INDEX ON t ENABLE"]:
        with pytest.raises(RuntimeError, match="^Corrupt fts_config.json$"):
            db.execute(statement)
    db.execute("ALTER FTS INDEX ON t DISABLE")
    assert config.read_text() == "[]"
    for not_json in ["{oops", '{"t":' + "[" * 100_000 + "]" * 100_000 + "}"]:
        config.write_text(not_json)
        assert len(shown()) == 1
    db.execute("DROP FTS INDEX ON t")
    assert config.read_text() == "{}"

    config.unlink()
    config.mkdir()
    assert len(shown()) == 1
    with pytest.raises(RuntimeError, match="fts_config.json"):
        db.execute("ALTER FTS INDEX ON t DISABLE")


def test_another_process_changes_the_columns(db):
    db.execute("CREATE FTS INDEX ON t (title)")
    db._init_fts()
    assert found(db, "lamp") == []
    assert in_other_process(lambda: (db.execute("CREATE FTS INDEX ON t (body)"), db.close()))
    assert (found(db, "lamp"), found(db, "harbour")) == ([1], [])
