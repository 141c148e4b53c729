"""Starting the servers, Ctrl-C, and forks of a process that serves."""

import contextlib
import signal
import socket
import subprocess
import sys
import textwrap
from concurrent.futures import ThreadPoolExecutor

import pg_wire
import pytest
import serving
from pyarrow import flight

import _core

ENDLESS = "SELECT COUNT(*) FROM big a, big b, big c WHERE a.x + b.x < c.x"
WIDE = "SELECT REPEAT('x', 20000) FROM big"


@contextlib.contextmanager
def program(text, directory):
    """Runs Python code with the functions `pg` and `flight`, which serve, and yields the process and their ports."""
    with serving.free_port() as pg_port, serving.free_port() as flight_port:
        preamble = f"""
            import _core, os, signal, sys, threading, time
            signal.signal(signal.SIGINT, signal.default_int_handler)  # A background job inherits that it is ignored.
            print = lambda line: os.write(1, f"{{line}}\\n".encode())  # In one piece, so no banner can split it.
            pg = lambda: _core.start_pg_server({str(directory)!r}, port={pg_port})
            flight = lambda: _core.start_flight_server({str(directory)!r}, port={flight_port})
        """
        command = [sys.executable, "-c", textwrap.dedent(preamble) + textwrap.dedent(text)]
        with subprocess.Popen(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True) as process:
            try:
                serving.wait_until(lambda: serving.is_listening(pg_port) and serving.is_listening(flight_port))
                yield process, pg_port, flight_port
            finally:
                process.kill()


def read_until(process, last):
    lines = []
    while last not in lines:
        lines.append(process.stdout.readline())
        assert lines[-1], lines
    return "".join(lines)


@pytest.mark.sanitize
def test_ctrl_c_stops_both_servers_whatever_their_clients_do(directory, shop):
    shop.db.create_table("big", {"x": "int64"})
    shop.db.store_columnar({"x": list(range(5000))})
    text = """
        threads = [threading.Thread(target=pg), threading.Thread(target=flight)]
        for thread in threads:
            thread.start()
        for interrupt in ["first", "second"]:
            try:
                print("waiting")
                while True:
                    time.sleep(0.01)
            except KeyboardInterrupt:
                for thread in threads:
                    thread.join()
                print(interrupt)
    """
    with program(text, directory) as (process, pg_port, flight_port):
        idle, busy, slow = (pg_wire.Client(pg_port) for _ in range(3))
        idle.send(pg_wire.query("BEGIN; DELETE FROM t"))
        busy.socket.sendall(pg_wire.query(ENDLESS))
        slow.socket.sendall(pg_wire.query(WIDE))
        client = flight.connect(f"grpc://{serving.HOST}:{flight_port}")
        busy_action = ThreadPoolExecutor().submit(lambda: list(client.do_action(("sql", ENDLESS.encode()))))
        slow_reader = client.do_get(flight.Ticket(WIDE))
        slow_reader.read_chunk()
        slow.read()

        output = read_until(process, "waiting\n")
        process.send_signal(signal.SIGINT)
        output += read_until(process, "first\n")
        assert idle.stream.read() == b""
        assert busy_action.exception()  # Which one depends on how far the call had come.
        assert not serving.is_listening(pg_port) and not serving.is_listening(flight_port)
        read_until(process, "waiting\n")
        process.send_signal(signal.SIGINT)
        assert process.communicate()[0] == "second\n" and process.returncode == 0

    assert shop.sql("SELECT * FROM t").num_rows == 3
    assert output.endswith("\nShutting down Quorvane server...\nfirst\n")
    assert (
        f"Quorvane PostgreSQL-compatible server\n  Listening on: 127.0.0.1:{pg_port}\n  Data dir:     {directory}\n"
        f"  Connect with: psql -h 127.0.0.1 -p {pg_port}\n"
    ) in output
    assert (
        f"Quorvane Arrow Flight Server\n  Listening on: grpc://127.0.0.1:{flight_port}\n  Data dir:     {directory}\n"
        f'  Python:       pyarrow.flight.connect("grpc://127.0.0.1:{flight_port}")\n'
    ) in output


def test_a_server_on_the_main_thread_takes_ctrl_c_for_itself_and_can_start_again(directory):
    text = """
        other = threading.Thread(target=flight)
        other.start()
        print(pg())
        other.join()
        print("again")
        print(pg())
    """
    with program(text, directory) as (process, pg_port, _):
        process.send_signal(signal.SIGINT)
        assert read_until(process, "again\n").endswith("None\nagain\n")
        serving.wait_until(lambda: serving.is_listening(pg_port))
        pg_wire.Client(pg_port).send(pg_wire.query("SELECT 1"))
        process.send_signal(signal.SIGINT)
        assert process.communicate()[0].endswith("None\n") and process.returncode == 0


def test_a_forked_child_keeps_no_socket_and_has_its_own_ctrl_c(directory):
    text = """
        for serve in [pg, flight]:
            threading.Thread(target=serve, daemon=True).start()
        sys.stdin.readline()
        if os.fork() == 0:
            try:
                os.kill(os.getpid(), 2)
                time.sleep(60)
            except KeyboardInterrupt:
                print("child")
                sys.stdin.readline()
            os._exit(0)
        threading.Event().wait()
    """
    with program(text, directory) as (process, pg_port, flight_port):
        client = pg_wire.Client(pg_port)
        flight.connect(f"grpc://{serving.HOST}:{flight_port}").list_actions()
        print(file=process.stdin, flush=True)
        read_until(process, "child\n")
        assert client.send(pg_wire.query("SELECT 1"))[-1] == ("C", "SELECT 1")
        process.kill()
        process.wait()
        assert client.stream.read() == b""
        assert not serving.is_listening(pg_port) and not serving.is_listening(flight_port)


def test_a_process_can_end_while_its_daemon_threads_serve(directory):
    text = """
        for serve in [pg, flight]:
            threading.Thread(target=serve, daemon=True).start()
        sys.stdin.readline()
    """
    with program(text, directory) as (process, pg_port, flight_port):
        clients = pg_wire.Client(pg_port), flight.connect(f"grpc://{serving.HOST}:{flight_port}")
        clients[1].do_get(flight.Ticket("SELECT 1")).read_all()
        process.communicate("\n")
        assert process.returncode == 0


def test_failures_to_start(tmp_path, capfd):
    with socket.create_server((serving.HOST, 0)) as taken:
        port = taken.getsockname()[1]
        for start, options, error, message, has_banner in [
            (_core.start_pg_server, {"port": port}, RuntimeError, "^Server error: Address already in use", False),
            (_core.start_pg_server, {"host": "no such host"}, RuntimeError, "^Server error: ", False),
            (_core.start_pg_server, {"port": 65536}, OverflowError, "'port'", False),
            (_core.start_flight_server, {"port": port}, RuntimeError, "^Flight server error: transport error$", True),
            (_core.start_flight_server, {"host": "localhost"}, RuntimeError, "invalid socket address syntax$", False),
            (_core.start_flight_server, {"host": "::1"}, RuntimeError, "invalid socket address syntax$", False),
            (_core.start_flight_server, {"host": None}, TypeError, "'host'", False),
        ]:
            with pytest.raises(error, match=message):
                start(str(tmp_path), **options)
            assert bool(capfd.readouterr().out) == has_banner
