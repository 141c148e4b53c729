import pytest
import vrel_probe as p
from connections import Connection


@pytest.fixture(autouse=True)
def in_empty_folder(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)


@pytest.fixture
def connection(tmp_path):
    return Connection(tmp_path / "db")


@pytest.fixture
def ask(connection):
    """Runs SQL, and returns the columns of a query as a dict or the count of any other statement."""

    def ask(text):
        result = connection.sql(text)
        if isinstance(result, int):
            return result
        result.validate(full=True)
        return result.to_pydict()

    return ask


@pytest.fixture
def tiny_morsels(tmp_path):
    """Gives a session that cuts text files into morsels of 50 bytes."""
    p.set_text_morsel_bytes(50)
    yield p.Session(tmp_path / "probe")
    p.set_text_morsel_bytes(1 << 20)
    p.limit_workers(0)
