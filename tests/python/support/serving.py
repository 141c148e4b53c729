"""Starts our servers, and PostgreSQL itself, in processes of their own on free ports of 127.0.0.1."""

import contextlib
import os
import re
import shutil
import signal
import socket
import subprocess
import sys
import tempfile
import time
from pathlib import Path

HOST = "127.0.0.1"


@contextlib.contextmanager
def free_port():
    """Stays bound without listening: the system gives the port to nobody else, but a server can still take it."""
    with socket.socket() as reservation:
        reservation.setsockopt(socket.SOL_SOCKET, socket.SO_REUSEADDR, 1)
        reservation.bind((HOST, 0))
        yield reservation.getsockname()[1]


def wait_until(condition, seconds=120):
    deadline = time.monotonic() + seconds
    while not condition():
        assert time.monotonic() < deadline, "waited in vain"
        time.sleep(0.01)


def is_listening(port):
    with socket.socket() as probe:
        return probe.connect_ex((HOST, port)) == 0


class Server:
    def __init__(self, process, port):
        self.process, self.port = process, port
        self.dsn = f"host={HOST} port={port} user=postgres dbname=postgres"
        self.uri = f"grpc://{HOST}:{port}"

    def megabytes(self, field="RssAnon"):
        """Returns the memory that the process holds, without mapped files, or for "VmHWM" the most it has ever held."""
        return int(re.search(rf"{field}:\s*(\d+)", Path(f"/proc/{self.process.pid}/status").read_text())[1]) / 1000


@contextlib.contextmanager
def running(command, port, **options):
    """Stops the process with Ctrl-C, and checks that it ends well."""
    with subprocess.Popen(command, **options) as process:
        try:
            wait_until(lambda: process.poll() is not None or is_listening(port))
            assert process.poll() is None, "the server has not started"
            yield Server(process, port)
            process.send_signal(signal.SIGINT)
            assert process.wait(60) == 0
        finally:
            process.kill()


@contextlib.contextmanager
def quorvane(kind, directory):
    """Serves the directory; `kind` is "pg" or "flight"."""
    with free_port() as port:
        program = f"import _core; _core.start_{kind}_server({str(directory)!r}, port={port})"
        with running([sys.executable, "-c", program], port, stdout=subprocess.DEVNULL) as server:
            yield server


def postgresql_program(name):
    """Debian keeps most of them outside the PATH."""
    return max(Path("/usr/lib/postgresql").glob(f"*/bin/{name}"), default=name)


@contextlib.contextmanager
def postgresql():
    """Runs a new cluster that never waits for the disk. PostgreSQL refuses to run as root."""
    with tempfile.TemporaryDirectory() as folder, free_port() as port:
        options = {"cwd": folder, "stdout": subprocess.DEVNULL, "stderr": subprocess.DEVNULL}
        if os.getuid() == 0:
            shutil.chown(folder, "postgres")
            options["user"] = "postgres"
        initdb = [postgresql_program("initdb"), "-D", folder, "-U", "postgres", "-E", "UTF8", "--locale=C", "--no-sync"]
        subprocess.run(initdb, check=True, **options)
        command = [postgresql_program("postgres"), "-D", folder, "-h", HOST, "-p", str(port), "-k", folder, "-F"]
        with running([*command, "-c", "synchronous_commit=off"], port, **options) as server:
            is_ready = [postgresql_program("pg_isready"), "-q", "-d", server.dsn]
            wait_until(lambda: subprocess.run(is_ready).returncode == 0)
            yield server
