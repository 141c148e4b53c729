"""The documents and type stubs are complete and show what really happens, and the programs in examples/ run."""

import doctest
import inspect
import re
import runpy
import subprocess
import sys
from pathlib import Path

import pytest
import vrel_probe

import _core

ROOT = Path(__file__).parents[2]
CALLABLES = {
    name: member
    for owner in (_core, _core.VrelStorage, _core.ScheduledHandle)
    for name, member in vars(owner).items()
    if not name.startswith("__")
}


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


def test_every_link_leads_to_a_file_or_a_heading():
    def anchors(page):
        headings = re.findall(r"(?m)^#+ (.*)", page.read_text())
        return {re.sub(r"[^\w -]", "", heading).lower().replace(" ", "-") for heading in headings}

    broken = []
    for page in [*ROOT.glob("*.md"), *ROOT.glob("docs/*.md")]:
        for file, anchor in re.findall(r"\]\(([\w./-]*)(?:#([\w-]+))?\)", page.read_text()):
            target = page.parent / file if file else page
            if not target.exists() or anchor and anchor not in anchors(target):
                broken.append((page.name, file, anchor))
    assert broken == []


def test_the_chart_shows_the_measurements():
    draw = runpy.run_path(str(ROOT / "bench/chart.py"))["draw"]
    assert draw((ROOT / "docs/performance.md").read_text()) == (ROOT / "docs/performance.svg").read_text()


@pytest.mark.parametrize("program", sorted(ROOT.glob("examples/*.py")), ids=lambda program: program.name)
def test_an_example_runs(program, tmp_path):
    subprocess.run([sys.executable, program], cwd=tmp_path, check=True)


def test_everything_in_the_module_has_a_docstring():
    assert [name for name, member in CALLABLES.items() if not member.__doc__] == []


def test_every_public_call_is_documented_with_its_signature():
    page = (ROOT / "docs/python.md").read_text()
    calls = [
        name + re.sub(r"self, /(, )?", "", str(inspect.signature(member))).replace("'", '"').replace("Ellipsis", "...")
        for name, member in CALLABLES.items()
        if not name.startswith("_") and member is not _core.ScheduledHandle
    ]
    assert [call for call in calls if f"`{call}`" not in page] == []


def test_every_sql_function_has_an_example():
    examples = "".join(re.findall(r"(?m)^(?:>>>|\.\.\.) .*", (ROOT / "docs/sql.md").read_text()))
    # The probe lists the scalar functions. Aggregates and window functions are the names in their tables.
    operators = ROOT / "src/query/operators"
    aggregates = re.findall(r'\.name = "(\w+)"', (operators / "aggregate/aggregate.cpp").read_text())
    windows = re.findall(r'\{"([A-Z_]+)", ', (operators / "window.cpp").read_text())
    assert "SUM" in aggregates and "RANK" in windows
    assert {*vrel_probe.functions(), *aggregates, *windows} - set(re.findall(r"(\w+)\(", examples)) == set()


def test_the_type_stubs_match_the_module(tmp_path, monkeypatch):
    monkeypatch.setenv("MYPYPATH", str(ROOT))
    subprocess.run([sys.executable, "-m", "mypy.stubtest", "_core"], cwd=tmp_path, check=True)
