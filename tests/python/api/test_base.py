import decimal
import os
import subprocess
import sys

import pyarrow as pa
import pytest
import vrel_probe as p
from hypothesis import example, given
from hypothesis import strategies as st


@given(st.floats(allow_nan=False, allow_infinity=False))
@example(1e23)
@example(5e-324)
@example(-0.0)
def test_floats_are_written_with_the_shortest_digits_and_no_exponent(number):
    expected = format(decimal.Decimal(repr(number)), "f").removesuffix(".0")
    assert p.numbers_to_text(pa.array([number])).to_pylist() == [expected]


@pytest.mark.skipif(len(os.sched_getaffinity(0)) == 1, reason="needs two cores")
def test_parent_and_child_of_a_fork_both_have_a_pool():
    program = """if True:
        import os, vrel_probe as p
        before = p.busy_workers()
        child = os.fork()
        if child == 0:
            os._exit(p.busy_workers())
        workers = before, os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]), p.busy_workers()
        assert min(workers) > 1, workers
    """
    subprocess.run([sys.executable, "-c", program], check=True)
