"""The examples in the documents show what really happens, and the programs in examples/ run."""

import doctest
import re
import subprocess
import sys
from pathlib import Path

import pytest

ROOT = Path(__file__).parents[2]


@pytest.mark.parametrize("page", [ROOT / "README.md", *sorted(ROOT.glob("docs/*.md"))], ids=lambda page: page.name)
def test_the_examples_of_a_page_give_what_they_show(page, tmp_path, monkeypatch):
    """All `pycon` blocks of a page run in order, as one session in an empty folder."""
    monkeypatch.chdir(tmp_path)
    examples_only = re.sub(
        r"(?ms)^```pycon\n(.*?)^```$|[^\n]+", lambda part: f"\n{part[1]}" if part[1] else "", page.read_text()
    )
    test = doctest.DocTestParser().get_doctest(examples_only, {}, page.name, str(page), 0)
    runner = doctest.DocTestRunner(optionflags=doctest.ELLIPSIS | doctest.NORMALIZE_WHITESPACE)
    assert runner.run(test).failed == 0


@pytest.mark.parametrize("program", sorted(ROOT.glob("examples/*.py")), ids=lambda program: program.name)
def test_an_example_runs(program, tmp_path):
    subprocess.run([sys.executable, program], cwd=tmp_path, check=True)
