"""An include stays in its layer or points to a lower one, and a name means one thing in all layers."""

import re
from collections import defaultdict
from pathlib import Path

SOURCES = Path(__file__).parents[2] / "src"
LAYERS = [
    "base",
    "compute",
    "data",
    "storage/format",
    "storage/side_files",
    "storage/catalog",
    "storage/snapshot",
    "storage/scan",
    "storage/aggregate",
    "storage/on_demand",
    "storage",  # table/, index/, constraints/ and statistics/ include each other.
    "txn",
    "fts",
    "files/input",
    "files/csv",
    "files/json",
    "files/parquet",
    "files/output",
    "files",
    "query/ast",
    "query/parser",
    "query/expressions",
    "query/operators",
    "query/session",
    "query/binder",
    "query/planner",
    "query/executor",
    "server",
    "flight",
    "python",
]


def layer_of(path):
    layers = [layer for layer in LAYERS if path.startswith(layer + "/")]
    assert layers, f"{path} is in no layer; includes are written from src/"
    return max(layers, key=len)


def test_includes_point_downwards():
    wrong = []
    for source in [*SOURCES.rglob("*.h"), *SOURCES.rglob("*.cpp")]:
        path = source.relative_to(SOURCES).as_posix()
        for number, line in enumerate(source.read_text().splitlines(), 1):
            include = re.match(r'\s*#\s*include "(.*)"', line)
            if include and LAYERS.index(layer_of(include[1])) > LAYERS.index(layer_of(path)):
                wrong.append(f"src/{path}:{number}: {layer_of(path)} must not include {include[1]}")
    assert not wrong, "\n".join(wrong)


def test_no_two_files_define_a_type_of_one_name():
    """The linker would silently take the members of one for those of the other."""
    places = defaultdict(list)
    for source in [*SOURCES.rglob("*.h"), *SOURCES.rglob("*.cpp")]:
        shared = re.sub(r"(?ms)^namespace \{$.*?^\}  // namespace$", "", source.read_text())
        for namespace, body in re.findall(r"(?ms)^namespace ([\w:]+) \{$(.*?)^\}  // namespace \1$", shared):
            for name in re.findall(r"(?m)^(?:struct|class|enum class) (\w+) [^;\n]*\{", body):
                places[f"{namespace}::{name}"].append(source.name)
    assert {name: files for name, files in places.items() if len(files) > 1} == {}
