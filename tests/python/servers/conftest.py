import contextlib

import pg_wire
import psycopg
import pytest
import serving
from connections import Connection
from pyarrow import flight


@pytest.fixture(scope="module")
def directory(tmp_path_factory):
    return tmp_path_factory.mktemp("served")


@pytest.fixture(scope="module")
def pg_server(directory):
    with serving.quorvane("pg", directory) as server:
        yield server


@pytest.fixture(scope="module")
def flight_server(directory):
    with serving.quorvane("flight", directory) as server:
        yield server


@pytest.fixture
def shop(directory):
    """Opens the served directory in this process, with one small table `t`."""
    shop = Connection(directory, drop_if_exists=True)
    shop.sql("CREATE TABLE t (city TEXT, n INT); INSERT INTO t VALUES ('Oslo', 1), ('Rome', 2), ('Oslo', 3)")
    return shop


@pytest.fixture
def pg(pg_server, shop):
    with psycopg.connect(pg_server.dsn, autocommit=True) as connection:
        yield connection


@pytest.fixture
def wire(pg_server, shop):
    with contextlib.closing(pg_wire.Client(pg_server.port)) as client:
        yield client


@pytest.fixture
def flight_client(flight_server, shop):
    with flight.connect(flight_server.uri) as client:
        yield client
