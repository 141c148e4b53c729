"""Threads with little stack, for the tests of deep nesting."""

import threading
from concurrent.futures import ThreadPoolExecutor

# The C library hands out the stack of an ended thread if that is at most four times as large as the one asked for. With
# a full 2 MB, a test would now and then get the usual 8.
SMALL_STACK = (2 << 20) - (16 << 10)


def on_a_small_stack(function, *arguments, size=SMALL_STACK):
    previous = threading.stack_size(size)
    try:
        with ThreadPoolExecutor(1) as thread:
            return thread.submit(function, *arguments).result()
    finally:
        threading.stack_size(previous)
