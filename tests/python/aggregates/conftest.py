import pytest
import vrel_probe as p


@pytest.fixture(autouse=True)
def default_settings(monkeypatch):
    for variable in ["VREL_PARALLEL_SCAN", "VREL_BATCH_SCAN", "VREL_QUERY_MEMORY_MB"]:
        monkeypatch.delenv(variable, raising=False)
    yield
    p.limit_workers(0)
    p.reset_segment_cache(256 << 20)
