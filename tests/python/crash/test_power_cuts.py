"""Each durability level keeps its promises through simulated power cuts."""

import random
import re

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


def test_the_catalog_stays_readable_where_a_name_lies_in_two_pages(tmp_path):
    (root := tmp_path / "recorded").mkdir()
    recording, names = disk_models.Recording(root), [f"t{number:02}" for number in range(30)]
    with power_cuts.recorded(recording) as take_events:
        database = p.Database(root / "db")
        for name in names[:-1]:
            database.create(name, {})
        database.close()
        start = take_events()
        database.create(names[-1], {}).flush()
        database.drop(names[-1])
        end = take_events()
    for trial in range(150):
        rng = random.Random(trial)
        disk_models.write_disk(recording, rng.randint(start, end), "posix", rng, tmp_path / str(trial))
        assert Connection(tmp_path / str(trial) / "db").db.list_tables() in [names, names[:-1]]
