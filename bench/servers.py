"""The servers and the scheduler. pgbench drives our server and PostgreSQL, which has fsync off and the same rows."""

import functools
import multiprocessing
import re
import subprocess
import time
from concurrent.futures import ThreadPoolExecutor

import duckdb
import numpy as np
import psycopg
import pyarrow as pa
import pyarrow.csv
from pyarrow import flight

import _core
from bench.harness import connect
from tests.python.support import serving

ROWS = 1_000_000
LARGE_ROWS = 10_000_000
COLUMNS = "id BIGINT PRIMARY KEY, city TEXT, price DOUBLE, n BIGINT"
QUERY = "SELECT id, city, price, n FROM {}"
BY_ID = rf"\set id random(1, {ROWS})" + f"\n{QUERY.format('t')} WHERE id = :id;\n"
INSERT = r"\set n random(1, 1000000)" + "\nINSERT INTO log VALUES (:n, 'city_007', 2.5);\n"


def make_rows(first, count):
    random = np.random.default_rng(first)
    cities = pa.array([f"city_{i:03d}" for i in range(500)])
    return pa.table(
        {
            "id": np.arange(first, first + count),
            "city": cities.take(random.integers(0, 500, count)),
            "price": random.integers(0, 100_000, count) / 100,
            "n": random.integers(0, 1_000_000, count),
        }
    )


def large_parts():
    return (make_rows(first, ROWS) for first in range(1, LARGE_ROWS, ROWS))


def load_ours(directory, name, columns, parts):
    db = connect(directory)
    db.execute(f"CREATE TABLE {name} ({columns})")
    for part in parts:
        db.store_columnar(part.to_pydict())
    db.flush()


def load_postgresql(server):
    text = pa.BufferOutputStream()
    pyarrow.csv.write_csv(make_rows(1, ROWS), text)
    with psycopg.connect(server.dsn, autocommit=True) as connection:
        connection.execute(f"CREATE TABLE t ({COLUMNS.replace('DOUBLE', 'FLOAT8')})")
        with connection.cursor().copy("COPY t FROM STDIN (FORMAT CSV, HEADER)") as copy:
            copy.write(text.getvalue().to_pybytes())
        connection.execute("VACUUM ANALYZE t")


def pgbench(server, script, options):
    """Returns the number of transactions that it has made."""
    command = [serving.postgresql_program("pgbench"), "-n", "-f", "-", *options.split(), server.dsn]
    report = subprocess.run(command, input=script, capture_output=True, text=True, check=True).stdout
    return re.search(r"actually processed: (\d+)", report)[1]


def fetch_all(server):
    """Receives all rows into libpq, and returns their number with the last."""
    with psycopg.connect(server.dsn) as connection:
        result = connection.pgconn.exec_(QUERY.format("t").encode())
        return result.ntuples, [result.get_value(result.ntuples - 1, column) for column in range(result.nfields)]


def measure_postgresql(bench):
    cases = [
        ("pgbench: one row by id, each text new", BY_ID, "-t 20000", 2.5),
        ("pgbench: one row by id, prepared", BY_ID, "-t 20000 -M prepared", 1.3),
        ("pgbench: one row by id from 4 clients, each text new", BY_ID, "-t 10000 -c 4 -j 4", 1.8),
        ("pgbench: one-row INSERT, each committed", INSERT, "-t 20000", 2),
        ("pgbench: connect, one query, disconnect", BY_ID, "-t 500 -C", 5),
    ]
    all_rows = "libpq: 1 million rows of 4 columns"
    by_own_id = "pgbench: one row by our _id, each text new"
    if not any(bench.wants(case) for case in [all_rows, by_own_id, *(case[0] for case in cases)]):
        return
    with serving.quorvane("pg", bench.directory) as ours, serving.postgresql() as theirs:
        load_postgresql(theirs)
        for server, double in [(ours, "DOUBLE"), (theirs, "FLOAT8")]:
            with psycopg.connect(server.dsn) as connection:
                connection.execute(f"CREATE TABLE log (n BIGINT, city TEXT, price {double})")

        def compare(case, work, target):
            bench.compare(case, lambda: work(ours), {"postgres": lambda: work(theirs)}, target, rounds=3)

        for case, script, options, target in cases:
            compare(case, functools.partial(pgbench, script=script, options=options), target)
        compare(all_rows, fetch_all, 2)
        bench.compare(
            by_own_id,
            lambda: pgbench(ours, BY_ID.replace("WHERE id", "WHERE _id"), "-t 20000"),
            {"postgres": lambda: pgbench(theirs, BY_ID, "-t 20000")},
            rounds=3,
        )


def serve_from_memory(port):
    table = pa.concat_tables(large_parts())

    class Server(flight.FlightServerBase):
        def do_get(self, context, ticket):
            return flight.RecordBatchStream(table.to_reader(max_chunksize=65536))

    Server(f"grpc://{serving.HOST}:{port}").serve()


def start_reading(uri):
    return flight.connect(uri).do_get(flight.Ticket(QUERY.format("large")))


def measure_flight(bench, case):
    with serving.quorvane("flight", bench.directory) as ours, serving.free_port() as port:
        peer = multiprocessing.get_context("spawn").Process(target=serve_from_memory, args=[port])
        peer.start()
        try:
            serving.wait_until(lambda: serving.is_listening(port))
            theirs = {"pyarrow": lambda: start_reading(f"grpc://{serving.HOST}:{port}").read_all()}
            bench.compare(case, lambda: start_reading(ours.uri).read_all(), theirs, 0.8, same=pa.Table.equals)
        finally:
            peer.kill()
            peer.join()


def measure_sleeping_clients(bench, case):
    def through_pg(server):
        connection = psycopg.connect(server.dsn)
        connection.pgconn.send_query(QUERY.format("large").encode())
        return connection

    def through_flight(server):
        reader = start_reading(server.uri)
        reader.read_chunk()
        return reader

    for kind, start in {"pg": through_pg, "flight": through_flight}.items():
        with serving.quorvane(kind, bench.directory) as server:
            before = server.megabytes()
            client = start(server)
            time.sleep(1)
            bench.figure(f"{case}, {kind}", server.megabytes() - before, "MB", 64)
            del client


def measure_scheduler(bench):
    texts = [f"{QUERY.format('t')} WHERE id = {id}" for id in np.random.default_rng(1).integers(1, ROWS, 1000)]
    duck = duckdb.connect()
    duck.from_arrow(make_rows(1, ROWS)).create("t")
    cursors = [duck.cursor() for _ in range(4)]
    _core.init_query_scheduler(num_threads=4)

    def ours():
        return sum(success for success, _ in _core.execute_scheduled_batch(texts, f"{bench.directory}/t.vrel"))

    def share_of(thread):
        return sum(len(cursors[thread].execute(text).fetchall()) for text in texts[thread::4])

    with ThreadPoolExecutor(4) as threads:
        theirs = {"duckdb": lambda: sum(threads.map(share_of, range(4)))}
        bench.compare("scheduler: 1,000 small SELECTs, 4 threads", ours, theirs, 3)


def run(bench):
    load_ours(bench.directory, "t", COLUMNS, [make_rows(1, ROWS)])
    measure_postgresql(bench)
    measure_scheduler(bench)
    cases = {"large: do_get, 10 million rows": measure_flight, "large: a client that sleeps": measure_sleeping_clients}
    if any(map(bench.wants, cases)):
        load_ours(bench.directory, "large", COLUMNS.replace(" PRIMARY KEY", ""), large_parts())
    for case, measure in cases.items():
        if bench.wants(case):
            measure(bench, case)
