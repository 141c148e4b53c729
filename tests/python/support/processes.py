"""Runs a function in a forked process, which shares nothing with this one from then on but the files."""

import multiprocessing


def in_other_process(function):
    """Returns the function's result, or None if the process ended without one."""
    context = multiprocessing.get_context("fork")
    ours, theirs = context.Pipe()
    process = context.Process(target=lambda: theirs.send(function()))
    process.start()
    theirs.close()
    try:
        return ours.recv()
    except EOFError:
        return None
    finally:
        process.join()
