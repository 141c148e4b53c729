"""Serves a database to a PostgreSQL client and an Arrow Flight client, and changes it in the background."""

import socket
import tempfile
import threading
import time

import psycopg
from pyarrow import flight

import _core


def serve(start_server, folder):
    """Runs a server on a free port for as long as this program runs, and returns the port once it listens."""
    with socket.socket() as reservation:  # Keeps the port until the server has taken it.
        reservation.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        reservation.bind(("127.0.0.1", 0))
        port = reservation.getsockname()[1]
        threading.Thread(target=start_server, args=[folder], kwargs={"port": port}, daemon=True).start()
        while True:
            with socket.socket() as probe:
                if probe.connect_ex(("127.0.0.1", port)) == 0:
                    return port
            time.sleep(0.01)


with tempfile.TemporaryDirectory() as folder:
    db = _core.VrelStorage(f"{folder}/main.vrel")
    db.execute("CREATE TABLE sale (city TEXT, n INT)")

    with psycopg.connect(host="127.0.0.1", port=serve(_core.start_pg_server, folder)) as connection:
        connection.cursor().executemany("INSERT INTO sale VALUES (%s, %s)", [("Oslo", 2), ("Rome", 3), ("Oslo", 4)])
    print("Python sees", db.execute("SELECT COUNT(*) AS sales FROM sale")["columns_dict"])

    _core.init_query_scheduler()
    job = _core.submit_scheduled(
        "CREATE TABLE total AS SELECT city, SUM(n) AS n FROM sale GROUP BY city", f"{folder}/sale.vrel"
    )
    print("The job reports", job.wait())

    with flight.connect(f"grpc://127.0.0.1:{serve(_core.start_flight_server, folder)}") as client:
        totals = client.do_get(flight.Ticket("SELECT city, n FROM total ORDER BY city")).read_all()
    print("Flight delivers", totals.to_pydict())
