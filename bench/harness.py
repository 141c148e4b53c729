"""Runs each case on Quorvane and on its peers, in turns, and prints medians and their ratio.

Absolute times mean little on a shared machine; ratios within one run do. A benchmark is a file in this folder with a
function `run(bench)` that makes its data from a seed, in `bench.directory`, and calls `bench.compare`.
"""

import math
import re
import statistics
import threading
import time
from pathlib import Path

import numpy as np
import pyarrow as pa

from _core import VrelStorage


def connect(directory, **options):
    return VrelStorage(f"{directory}/main.vrel", **options)


def to_arrow(db, text):
    """Runs a query and returns its rows as a record batch, without copying them."""
    schema, array = db._execute_arrow_ffi(text)
    batch = pa.RecordBatch._import_from_c(array, schema)
    db._free_arrow_ffi(schema, array)
    return batch


def same_rows(ours, theirs, ordered=False):
    """Compares two answers: tables by position of their columns, floats but for rounding, all else exactly."""
    if not (hasattr(ours, "__arrow_c_stream__") and hasattr(theirs, "__arrow_c_stream__")):
        return math.isclose(ours, theirs, rel_tol=1e-9) if isinstance(ours, float) else ours == theirs
    ours, theirs = pa.table(ours), pa.table(theirs)
    if ours.shape != theirs.shape:
        return False
    names = [str(i) for i in range(ours.num_columns)]
    ours = ours.rename_columns(names)
    theirs = theirs.rename_columns(names).cast(pa.schema([field.with_nullable(True) for field in ours.schema]))
    if not ordered:
        keys = [(f.name, "ascending") for f in sorted(ours.schema, key=lambda f: pa.types.is_floating(f.type))]
        ours, theirs = ours.sort_by(keys), theirs.sort_by(keys)
    return all(
        np.allclose(a.to_numpy(), b.to_numpy(), rtol=1e-9, equal_nan=True) if pa.types.is_floating(a.type) else a == b
        for a, b in zip(ours.columns, theirs.columns)
    )


def anonymous_memory():
    """Returns the bytes that the process holds, without mapped files."""
    return int(re.search(r"RssAnon:\s*(\d+)", Path("/proc/self/status").read_text())[1]) * 1024


class Bench:
    def __init__(self, name, directory, only):
        self.directory = directory
        self.only = only
        print(f"\n{name:<56}{'ours':>11}  {'best peer':<22}{'ratio':>7}{'target':>8}", flush=True)

    def wants(self, case):
        return self.only in case

    def compare(self, case, ours, peers, target=None, rounds=5, same=same_rows, before=lambda name: None):
        """Times `ours` and each of the `peers`, a dict by name, and checks their first answers with `same`.

        `before` is called with "ours" or a peer's name ahead of each timing. The ratio is the best peer's over ours.
        """
        if not self.wants(case):
            return
        times = {name: [] for name in ["ours", *peers]}
        for turn in range(rounds):
            answers = {}
            for name, ask in {"ours": ours, **peers}.items():
                before(name)
                start = time.perf_counter()
                answers[name] = ask()
                times[name].append(time.perf_counter() - start)
            for name in peers if turn == 0 else ():
                if not same(answers["ours"], answers[name]):
                    raise AssertionError(f"{case}: the answer of {name} differs from ours")
        medians = {name: statistics.median(seconds) * 1000 for name, seconds in times.items()}
        best = min(peers, key=medians.get)
        ratio = medians[best] / medians["ours"]
        line = f"{case:<56}{medians['ours']:>8.2f} ms  {best:<10}{medians[best]:>9.2f} ms{ratio:>7.2f}"
        print(line if target is None else f"{line}{target:>8g}{'' if ratio >= target else '  missed'}", flush=True)

    def memory(self, case, work, most_megabytes):
        """Prints by how much the memory of the process grows, at its peak, while `work` runs."""
        if not self.wants(case):
            return
        pa.default_memory_pool().release_unused()
        start = peak = anonymous_memory()
        done = threading.Event()

        def watch():
            nonlocal peak
            while not done.wait(0.002):
                peak = max(peak, anonymous_memory())

        watcher = threading.Thread(target=watch)
        watcher.start()
        try:
            work()
        finally:
            done.set()
            watcher.join()
        self.figure(case, (max(peak, anonymous_memory()) - start) / 1e6, "MB", most_megabytes)

    def figure(self, case, value, unit, at_most):
        """Prints a measure that is no time, with its limit."""
        verdict = "" if value <= at_most else "  missed"
        print(f"{case:<56}{value:>8.2f} {unit:<26}{'at most':>7}{at_most:>8g}{verdict}", flush=True)
