import contextlib
import faulthandler
import os
import signal
import sys
import threading
from pathlib import Path

import hypothesis
import pytest

# A run must not depend on luck or on the load of the machine. `--hypothesis-profile=explore` looks further.
hypothesis.settings.register_profile(
    "repeatable", deadline=None, derandomize=True, database=None, suppress_health_check=list(hypothesis.HealthCheck)
)
hypothesis.settings.register_profile(
    "explore", hypothesis.settings.get_profile("repeatable"), derandomize=False, max_examples=5000
)
hypothesis.settings.load_profile("repeatable")

STDERR = pytest.StashKey[int]()


def descendants(pid):
    for status in Path("/proc").glob("[0-9]*/status"):
        with contextlib.suppress(OSError):
            if f"\nPPid:\t{pid}\n" in status.read_text():
                yield from descendants(int(status.parent.name))
                yield int(status.parent.name)


@pytest.hookimpl(tryfirst=True)
def pytest_timeout_set_timer(item, settings):
    """Ends a test that hangs, wherever it does: a signal handler would never run while a thread is stuck in C++."""

    def give_up():
        os.write(item.config.stash[STDERR], f"\n{item.nodeid} took more than {settings.timeout:g} s\n".encode())
        faulthandler.dump_traceback(item.config.stash[STDERR])
        for process in list(descendants(os.getpid())):
            with contextlib.suppress(ProcessLookupError):
                os.kill(process, signal.SIGKILL)
        os._exit(1)

    timer = threading.Timer(settings.timeout, give_up)
    timer.daemon = True
    timer.start()
    # This one needs no interpreter lock, which the stuck thread may hold.
    faulthandler.dump_traceback_later(settings.timeout + 10, exit=True, file=item.config.stash[STDERR])
    item.cancel_timeout = lambda: (timer.cancel(), faulthandler.cancel_dump_traceback_later())
    return True


def pytest_configure(config):
    config.stash[STDERR] = os.dup(sys.__stderr__.fileno())
    # A shell starts background jobs with Ctrl-C ignored, which the servers that tests interrupt would inherit.
    if signal.getsignal(signal.SIGINT) is signal.SIG_IGN:
        signal.signal(signal.SIGINT, signal.default_int_handler)


@pytest.fixture
def path(tmp_path):
    """Names a table file that doesn't exist yet."""
    return tmp_path / "t.vrel"
