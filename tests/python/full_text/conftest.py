import pytest

from _core import VrelStorage


@pytest.fixture(autouse=True)
def no_flush_outlives_its_test(tmp_path):
    """A background flush would take the fault that the next test injects."""
    yield
    VrelStorage(f"{tmp_path}/main.vrel").close()
