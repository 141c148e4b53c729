"""ANALYZE, PRAGMA and views, as far as they concern files."""

import io
import json
import struct

import pyarrow as pa
import pytest
import vrel_probe as p
from processes import in_other_process


def read_statistics(path):
    """Returns the number of rows, and for each column its fields in the order of the file."""
    stream = io.BytesIO(path.read_bytes())

    def read(form):
        values = struct.unpack("<" + form, stream.read(struct.calcsize("<" + form)))
        return values if len(values) > 1 else values[0]

    def text():
        return stream.read(read("Q")).decode()

    def column():
        plain = read("Q"), read("Q"), text(), text(), *(read("d") if read("B") else None for _ in range(2))
        return *plain, [read("ddQ") for _ in range(read("Q"))], [(text(), read("Q")) for _ in range(read("Q"))]

    assert read("IQQ") == (1, 0, 0)
    rows, columns = read("Q"), {text(): column() for _ in range(read("Q"))}
    assert len(stream.read()) == 16
    return rows, columns


def test_analyze_counts_small_tables_and_samples_large_ones(tmp_path):
    database = p.Database(tmp_path)
    database.create("small", {"n": "Int64"}, pa.table({"n": [*range(1, 34), 7, None]}))
    database.create("large", {"n": "Int64"}, pa.table({"n": [row % 4 for row in range(250_004)]}))
    database.session().sql("ANALYZE TABLE small; DELETE FROM large WHERE _id = 1; ANALYZE TABLE large")

    rows, columns = read_statistics(tmp_path / "small.vrel.cbo_stats")
    *plain, histogram, common = columns["n"]
    assert (rows, plain) == (35, [33, 1, "1", "9", 1, 33])
    assert histogram == [(low, low + 1, 2 if low in (7, 32) else 1) for low in range(1, 33)]
    assert len(common) == 16 and common[0] == ("7", 2)

    rows, columns = read_statistics(tmp_path / "large.vrel.cbo_stats")
    *plain, histogram, common = columns["n"]
    assert plain == [4, 0, "0", "3", 0, 3] and sum(bucket[2] for bucket in histogram) == rows == 250_003
    assert common == [("1", 125_002), ("3", 125_002)]


@pytest.mark.parametrize("change", ["INSERT INTO t VALUES (2)", "UPDATE t SET n = NULL", "TRUNCATE TABLE t"])
@pytest.mark.parametrize("prefix", ["", "quorvane_memory:"])
def test_statistics_hold_until_the_table_changes(tmp_path, prefix, change):
    database = p.Database(f"{prefix}{tmp_path}")
    sql = database.session().sql
    sql("CREATE TABLE t (n INT); INSERT INTO t VALUES (1); ANALYZE TABLE t")
    if not prefix:
        database.close()
    stats = sql("PRAGMA stats(t)").drop_columns("collected_at")
    assert stats.to_pylist() == [{"table": "t", "row_count": 1, "columns": 2}]
    assert sql(f"{change}; PRAGMA stats(t)") == 0


@pytest.mark.parametrize("deleted", [1, 3], ids=["compacted", "rewritten"])
def test_statistics_outlive_what_close_does_to_the_files(tmp_path, deleted):
    database = p.Database(tmp_path)
    sql = database.session().sql
    sql(f"CREATE TABLE t (n INT); INSERT INTO t VALUES (1), (2), (3), (4); DELETE FROM t WHERE n <= {deleted}")
    sql("ANALYZE t")
    database.close()
    assert not (tmp_path / "t.vrel.wal").exists()
    assert sql("PRAGMA stats(t)")["row_count"].to_pylist() == [4 - deleted]


def test_a_damaged_statistics_file_is_ignored(tmp_path):
    database, file = p.Database(tmp_path), tmp_path / "t.vrel.cbo_stats"
    database.session().sql("CREATE TABLE t (n INT); INSERT INTO t VALUES (1), (2); ANALYZE t")
    database.close()
    file.write_bytes(file.read_bytes()[:-1])
    assert database.session().sql("PRAGMA stats(t)") == 0


def test_integrity_check_reports_damage_as_rows(tmp_path):
    database = p.Database(tmp_path)
    database.create("t", {"n": "Int64"}, pa.table({"n": range(200_000)}))
    database.session().sql("UPDATE t SET n = NULL WHERE _id = 1")
    file = tmp_path / "t.vrel"

    def statuses(content=None):
        if content:
            database.close()
            file.write_bytes(content)
        return dict(zip(*database.session().sql("PRAGMA integrity_check(t)").to_pydict().values()))

    assert statuses()["wal_valid"] == "ok (3 records)"
    database.close()
    whole = file.read_bytes()
    assert statuses(b"GLRV".join(whole.rsplit(b"VRLG", 1)))["data_readable"].startswith("FAIL: ")
    assert statuses(whole[:128])["storage_open"].startswith("FAIL: ")
    assert list(statuses(whole[:100]).values()) == ["ok", "FAIL: File too small (100 bytes, minimum 128)"]


def test_a_table_file_that_was_copied_in_is_a_table(tmp_path):
    database = p.Database(tmp_path)
    database.create("t", {"n": "Int64"}, pa.table({"n": [1]}))
    (tmp_path / "copy.vrel").write_bytes((tmp_path / "t.vrel").read_bytes())
    sql = database.session().sql
    with pytest.raises(RuntimeError, match="Table 'copy' already exists"):
        sql("CREATE TABLE copy (other INT)")
    assert sql("SHOW TABLES")[0].to_pylist() == ["copy", "t"] and sql("SELECT n FROM copy")[0].to_pylist() == [1]


def test_views_are_shared_through_their_file_and_never_lost_to_damage(tmp_path):
    database, file = p.Database(tmp_path), tmp_path / ".vrel_views.json"
    sql = database.session().sql
    sql('CREATE TABLE t (n INT); CREATE VIEW "Ärger" AS SELECT 1 AS n')
    assert list(json.loads(file.read_text())["views"]) == ["ärger"]
    in_other_process(lambda: sql('CREATE VIEW "ärger" AS SELECT 2 AS n'))
    assert sql('SELECT n FROM "ÄRGER"').to_pylist() == [{"n": 2}]
    with pytest.raises(RuntimeError):
        sql("CREATE VIEW infinite AS SELECT 1e999")

    whole = file.read_text()
    file.write_text(whole[:-1])
    for refused in "CREATE VIEW other AS SELECT 1", "DROP VIEW other", "SELECT * FROM other":
        with pytest.raises(RuntimeError, match="vrel_views.json is damaged"):
            sql(refused)
    assert sql("SELECT * FROM t").num_rows == 0 and file.read_text() == whole[:-1]

    file.write_text(whole)
    sql('DROP VIEW "ärger"')
    assert not file.exists()
