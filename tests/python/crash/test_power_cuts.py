"""Each durability level keeps its promises through simulated power cuts."""

import random
import re
import shutil
import zlib

import disk_models
import power_cuts
import pytest
import vrel_probe as p
from connections import Connection


@pytest.mark.parametrize("level", power_cuts.LEVELS)
def test_no_power_cut_breaks_a_promise(tmp_path, level):
    for seed in range(3):
        assert not list(filter(None, power_cuts.find_violations(tmp_path, level, seed)))


@pytest.mark.parametrize("files", [r"\.vrel$", r"\.wal$", r"\.lock$", r"\.vrel_schemas$", r"/db$"])
def test_the_simulation_notices_missing_syncs(tmp_path, files):
    def ignores_sync(recording, event):
        return re.search(files, recording.paths[event.node])

    assert any(any(power_cuts.find_violations(tmp_path, "max", seed, ignores_sync=ignores_sync)) for seed in range(9))


def disks_after_cuts(tmp_path, level, prepare, act, trials, after_touching=""):
    """Yields the folder of a database after power cuts during `act`.

    A cut follows an event on a path with the suffix `after_touching`. With None it follows the last event.
    """
    (root := tmp_path / "recorded").mkdir()
    recording = disk_models.Recording(root)
    with power_cuts.recorded(recording) as take_events:
        prepare(database := p.Database(root / "db", level))
        start = take_events()
        act(database)
        end = take_events()
    paths = [recording.paths[event.node] for event in recording.events]
    cuts = [end] if after_touching is None else [i + 1 for i in range(start, end) if paths[i].endswith(after_touching)]
    for trial in range(trials):
        rng = random.Random(trial)
        disk_models.write_disk(recording, rng.choice(cuts), "posix", rng, tmp_path / str(trial))
        yield tmp_path / str(trial) / "db"
        shutil.rmtree(tmp_path / str(trial))


def test_the_catalog_stays_readable_where_a_name_lies_in_two_pages(tmp_path):
    names = [f"t{number:02}" for number in range(30)]

    def prepare(database):
        for name in names[:-1]:
            database.create(name, {}).flush()

    def act(database):
        database.create(names[-1], {}).flush()
        database.drop(names[-1])

    for folder in disks_after_cuts(tmp_path, "fast", prepare, act, 200, after_touching=".vrel_tables"):
        assert Connection(folder).db.list_tables() in [names, names[:-1]]


def test_a_table_is_created_whole_or_not_at_all(tmp_path):
    prepare = lambda database: database.create("other", {})
    act = lambda database: database.create("t", {"n": "Int64"}, [{"n": 1}])
    for folder in disks_after_cuts(tmp_path, "safe", prepare, act, 200):
        rows = power_cuts.rows_of(Connection(folder).sql, "t")
        assert rows is None or rows.by_id == {1: (1,)}


@pytest.mark.parametrize("flushed_before", [False, True])
def test_flush_saves_blobs_and_index_files_to_the_byte(tmp_path, flushed_before):
    """A page that is missing there could go unnoticed by every query."""

    def prepare(database):
        table = database.create("t", {"n": "Int64", "blob": "Blob"})
        if flushed_before:
            table.flush()

    def act(database):
        database.table("t").insert([{"n": 1, "blob": b"b" * size} for size in [70_000, 4_200_000]])
        database.session().sql("CREATE INDEX i ON t (n)")
        database.table("t").flush()

    def files(folder):
        found = [*folder.glob("t.blobs/**/*.blob"), *folder.glob("indexes/*idx")]
        return {file.name: zlib.crc32(file.read_bytes()) for file in found}

    for folder in disks_after_cuts(tmp_path, "fast", prepare, act, 10, after_touching=None):
        assert files(folder) == files(tmp_path / "recorded/db") and len(files(folder)) == 3
