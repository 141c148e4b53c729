"""The files of a full-text index: their bytes, their damage, and writes that fail."""

import itertools
import os
import random
import shutil
import struct

import pytest
import text_files
import vrel_probe
from processes import in_other_process
from text_model import Model, analyze

from _core import VrelStorage

pytestmark = pytest.mark.sanitize

ROWS = {1: ["Harbour at night", "the lamp burns"], 2: ["Night train", None], 3: [None, "東京タワー night"]}
# Explicit documents, with ids for every kind of Roaring container.
FAR_IDS = [2**64 - 1, 2**40, *range(70_000, 70_300), *range(2**33, 2**33 + 10_000, 2), *range(2**18, 2**19, 2**16)]
FAR = {id: [f"far{id % 3} away"] for id in FAR_IDS}


def connect(directory, **options):
    db = VrelStorage(f"{directory}/main.vrel")
    db.use_table("t")
    db._init_fts(**options)
    return db


@pytest.fixture
def index(tmp_path):
    """Makes the table and its index, and returns the path of the index file."""
    db = VrelStorage(f"{tmp_path}/main.vrel")
    db.create_table("t", {"title": "text", "body": "text"})
    db.store_batch([dict(zip(["title", "body"], row)) for row in ROWS.values()])
    db.execute("CREATE FTS INDEX ON t")
    db.close()
    return tmp_path / "fts_indexes/t.afts"


def log_of(index):
    return index.with_suffix(".afts.wal")


def found(db, query):
    return sorted(id for id, _ in db.search_text(query, 10**6))


def test_our_files_have_the_documented_bytes(tmp_path, index):
    db = connect(tmp_path)
    db._fts_index_columns([id - 2**64 * (id >> 63) for id in FAR], {"s": [text for (text,) in FAR.values()]})
    db._fts_compact()
    assert text_files.read_index_file(index.read_bytes()) == {id: analyze(*row) for id, row in (ROWS | FAR).items()}
    assert sorted(path.suffix for path in index.parent.iterdir()) == [".afts", ".lock", ".rows"]

    db.execute("INSERT INTO t VALUES ('b東京 bb aa', 'bb')")
    assert log_of(index).read_bytes() == text_files.upsert(4, "b東京 bb aa", "bb")
    db.execute("UPDATE t SET title = 'Night train' WHERE _id = 2")
    db.execute("BEGIN; DELETE FROM t WHERE _id = 1; COMMIT")
    db.store({"title": "not flushed"})
    assert log_of(index).read_bytes() == text_files.upsert(4, "b東京 bb aa", "bb") + text_files.removal(1)
    db.execute("TRUNCATE TABLE t")
    assert index.read_bytes() == text_files.index_file({}) and not log_of(index).exists()


@pytest.mark.parametrize(("version", "lazy", "bad_variant"), [(2, False, 2), (3, False, 2), (3, True, 0)])
def test_the_files_of_another_writer_are_read(tmp_path, index, version, lazy, bad_variant):
    """The log ends at a record with a good checksum that is of no known variant, or an upsert without terms."""
    db = connect(tmp_path)
    db.delete(db.store({"title": "gone"}))
    db.close()
    index.write_bytes(text_files.index_file({4: ["gone"], 1: ["outdated"], 9: ["京都 far"], **FAR}, version))
    sound = text_files.upsert(8, "aa bb", "cc") + text_files.removal(2**40) + text_files.upsert(8, "bb aa", "cc")
    log_of(index).write_bytes(sound + text_files.frame(struct.pack("<IQ", bad_variant, 8)) + text_files.removal(8))

    model = Model(ROWS | {8: ["bb aa", "cc"], 9: ["京都 far"]} | {id: row for id, row in FAR.items() if id != 2**40})
    for _ in range(2):
        db = connect(tmp_path, lazy_load=lazy)
        for query in ["gone", "outdated", "night", '"bb aa"', '"aa cc"', "京都"]:
            assert db.search_text(query) == model.search(query)
        assert found(db, '"far1 away"') == sorted(model.plain("far1"))
        db.close()
    assert text_files.read_index_file(index.read_bytes()) == model.documents


@pytest.mark.parametrize("count", [99_999, 100_000])
def test_many_changes_call_for_a_new_index_file(tmp_path, index, count):
    db = connect(tmp_path)
    db.store_columnar({"title": [""] * count})
    db._fts_flush()
    assert log_of(index).exists() == (count < 100_000)


def test_a_document_too_large_for_the_log_calls_for_a_new_index_file(tmp_path, index):
    db = connect(tmp_path)
    db._fts_index(9, " ".join(f"{n:02}" * 2**19 for n in range(64)) + " end")
    db.close()
    assert not log_of(index).exists() and found(connect(tmp_path), "end") == [9]


def patched(data, at, layout, value):
    body = bytearray(data[:-4])
    struct.pack_into(f"<{layout}", body, at, value)
    return text_files.with_checksum(body)


def test_the_faults_of_an_index_file_are_named():
    v3, v2 = (text_files.index_file({1: ["aa bb"], 2: ["aa"]}, version) for version in (3, 2))
    terms, sets, documents, tokens, end = struct.unpack_from("<5Q", v3, 32)
    for data, message in [
        (v3[:10], "truncated VrelFTS snapshot"),
        (b"X" + v3[1:], "unsupported index format at t.afts"),
        (patched(v3, 8, "I", 4), "index version 4 is not supported"),
        (v3[:75], "truncated VrelFTS v3 snapshot"),
        (patched(v3, 12, "I", 3), "analyzer version 3 is not supported"),
        (patched(v3, 16, "Q", 2**63), "term directory overflow"),
        (v3 + b"\0", "invalid VrelFTS v3 section directory"),
        (v3[:-4] + b"\0\0\0\0", "snapshot checksum mismatch"),
        (patched(v3, 72 + 8, "I", 2**20 + 1), "term entry exceeds snapshot bounds"),
        (patched(v3, 72 + 24, "Q", 2**64 - 1), "posting entry exceeds snapshot bounds"),
        (patched(v3, 112 + 24, "Q", 8), "single-document posting has a payload"),
        (patched(v3, 72 + 32, "I", 2), "unsupported posting codec 2"),
        (patched(v3, terms, "B", 255), "invalid term UTF-8: "),
        (patched(v3, terms, "2s", b"bb"), "mmap term directory is not strictly sorted"),
        (patched(v3, sets + 12, "I", 1), "invalid mmap posting: "),
        (patched(v3, 112 + 16, "Q", 3), "invalid mmap posting: "),
        (patched(v3, 72 + 24, "Q", documents - sets + 1), "unexpected bytes after mmap posting"),
        (patched(v3, documents, "Q", 2**64 - 1), "document bitmap overflow"),
        (patched(v3, documents, "Q", 99), "document bitmap exceeds its section"),
        (patched(v3, tokens + 8, "Q", 5), "invalid document bitmap: "),
        (patched(v3, tokens, "Q", 2**60), "token record exceeds snapshot bounds"),
        (patched(v3, tokens, "Q", 1), "unexpected bytes after token records"),
        (patched(v3, end - 4, "I", 77), "token id 77 names no term"),
        (v2[:30], "truncated VrelFTS snapshot"),
        (patched(v2, 12, "I", 1), "index/analyzer version 2/1 is not supported"),
        (patched(v2, 24, "I", 2_000_000), "term exceeds snapshot bounds"),
        (patched(v2, 34, "Q", 999), "posting bitmap exceeds snapshot bounds"),
        (v2 + b"\0", "unexpected data at end of snapshot"),
        (v2[:-4] + b"\0\0\0\0", "snapshot checksum mismatch"),
    ]:
        with pytest.raises(RuntimeError, match=f"^VrelFTS index error: {message}"):
            vrel_probe.check_index_file(data)


def test_a_damaged_index_file_is_moved_aside_and_built_again(tmp_path, index):
    whole = index.read_bytes()
    index.write_bytes(whole[: len(whole) // 2])
    db = VrelStorage(f"{tmp_path}/main.vrel")
    assert db.execute("SELECT _id FROM t WHERE MATCH('night')")["columns_dict"] == {"_id": [1, 2, 3]}
    db.close()
    assert index.read_bytes() == whole and index.with_suffix(".afts.incompatible").stat().st_size == len(whole) // 2


def test_with_lazy_load_a_damaged_posting_fails_the_query_that_reads_it(tmp_path, index):
    data = bytearray(index.read_bytes())
    data[struct.unpack_from("<Q", data, 40)[0] + 12] ^= 1
    index.write_bytes(data)
    db = connect(tmp_path, lazy_load=True)
    assert found(db, "train") == [2]
    with pytest.raises(RuntimeError, match="VrelFTS index error: invalid mmap posting: "):
        db.search_text("night")
    with pytest.raises(RuntimeError, match="snapshot checksum mismatch"):
        db._fts_compact()


@pytest.mark.parametrize("lazy", [False, True])
def test_random_damage(tmp_path, index, lazy):
    """Checksums make every search right. Without them, a search may be wrong or fail, but nothing worse."""
    db = connect(tmp_path)
    db.execute("INSERT INTO t VALUES ('night', 'owl'); DELETE FROM t WHERE _id = 2; INSERT INTO t VALUES ('day', '')")
    expected = db.search_text("night")
    db.close()
    files = {path: path.read_bytes() for path in index.parent.iterdir() if path.suffix != ".lock"}
    rng = random.Random(lazy)
    for _ in range(60):
        shutil.rmtree(index.parent)
        index.parent.mkdir()
        for path, data in files.items():
            data = bytearray(data)
            if rng.randrange(2):
                data[rng.randrange(len(data))] = rng.choice([0, 1, 255, rng.randrange(256)])
            path.write_bytes(data if rng.randrange(8) else data[: rng.randrange(len(data))])
        try:
            db = connect(tmp_path, lazy_load=lazy)
            assert db.search_text("night") == expected or lazy
            db.fuzzy_search_text("nigt or 東京")
            db._fts_compact()
        except (RuntimeError, OSError) as error:
            assert lazy and "VrelFTS index error" in str(error)
        db.close()


@pytest.mark.parametrize("fault", ["fail", "half", "exit", "half_then_exit"])
@pytest.mark.parametrize("step", ["flush", "compact"])
def test_a_fault_in_any_write_loses_nothing_that_was_flushed(tmp_path, index, step, fault):
    db = connect(tmp_path)
    flushed = []
    for skip in itertools.count():
        db._fts_index(100 + skip, "explicit")
        flushed.append(100 + skip)
        db.close()
        row = db.store({"title": "stored"})

        def write_with_fault(skip=skip):
            victim = vrel_probe.TextIndex(tmp_path, "t")
            victim.flush()  # Otherwise `add` would start a background flush, which might take the fault.
            victim.add(200 + skip, "risky")
            vrel_probe.arm_fault(skip, fault)
            try:
                getattr(victim, step)()
            except RuntimeError as error:
                assert str(error).startswith("VrelFTS I/O error: ")
            struck = vrel_probe.disarm_fault()
            victim.flush()
            return struck

        struck = in_other_process(write_with_fault)
        assert found(db, "explicit") == flushed and found(db, "stored") == list(range(4, row + 1))
        if "exit" not in fault:
            assert found(db, "risky") == list(range(200, 201 + skip))
        if struck is False:
            break
    assert skip >= 5


def test_close_raises_only_if_explicit_documents_cannot_be_saved(tmp_path, index):
    db = connect(tmp_path)
    index.parent.rename(tmp_path / "away")
    index.parent.touch()
    db.execute("INSERT INTO t VALUES ('owl', '')")
    db.close()
    assert found(db, "owl") == [4]
    db._fts_index(9, "owl")
    with pytest.raises(OSError, match="VrelFTS I/O error: "):
        db.close()
    index.parent.unlink()
    db.close()
    assert found(connect(tmp_path), "owl") == [4, 9]


def test_a_read_only_folder_is_searched_from_memory(tmp_path, index):
    db = connect(tmp_path)
    db._fts_index(9, "owl")
    db.close()
    db.store({"title": "owl"})
    for path in [tmp_path, *tmp_path.rglob("*")]:
        path.chmod(0o555)

    def search():
        if os.getuid() == 0:
            os.chroot(tmp_path)  # The folders above are closed to other users.
            os.setuid(65534)
        reader = connect("/" if os.getuid() == 65534 else tmp_path)
        return found(reader, "owl"), reader.close()

    assert in_other_process(search) == ([4, 9], None)
    for path in [tmp_path, *tmp_path.rglob("*")]:
        path.chmod(0o755)
