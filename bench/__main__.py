import importlib
import sys
import tempfile
from pathlib import Path

from bench.harness import Bench

names = sorted(path.stem for path in Path(__file__).parent.glob("[a-z]*.py") if "\ndef run(bench" in path.read_text())
chosen, only = sys.argv[1:2] or names, " ".join(sys.argv[2:])
if chosen[0] not in names:
    sys.exit(f"There is no benchmark '{chosen[0]}'. Choose one of: {', '.join(names)}")
for name in chosen:
    with tempfile.TemporaryDirectory(prefix="quorvane-bench-") as directory:
        importlib.import_module(f"bench.{name}").run(Bench(name, Path(directory), only))
