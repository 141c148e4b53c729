"""Draws docs/performance.svg from the tables in docs/performance.md: python3 bench/chart.py"""

import math
import re
import statistics
from html import escape
from pathlib import Path

DOCS = Path(__file__).parents[1] / "docs"

# The rows of the chart, and the benchmarks whose cases each shows.
ROWS = {
    "Joins and subqueries": ["joins"],
    "Aggregates": ["aggregates"],
    "Other queries": ["queries", "expressions"],
    "Look-ups, top rows, pages": ["reads"],
    "Writes": ["writes", "storage"],
    "Python calls": ["python_api"],
    "CSV, JSON, Parquet": ["files"],
    "Vector search": ["vectors"],
    "Full-text search": ["full_text"],
    "Servers": ["servers"],
    "Parser, table files": ["parser", "float_to_text", "table_files"],
}
# A case with any other peer compares Quorvane with itself.
PEERS = {"duckdb", "faiss", "numpy", "polars", "postgres", "pyarrow", "Python", "sqlite3", "tantivy"}
CASE = re.compile(r"(.+?) +[\d.]+ ms  (.+?) +[\d.]+ ms +([\d.]+)")

TICKS = {0.1: "10× slower", 1 / 3: "3× slower", 1: "level", 3: "3×", 10: "10×", 30: "30×", 100: "100× faster"}
WIDTH, LEFT, RIGHT, TOP, ROW_HEIGHT = 860, 210, 740, 70, 28
INK, GRID, WIN, LOSS = "#24292f", "#d0d7de", "#0969da", "#cf222e"


def read_cases(text):
    """Returns (title, peer, ratio) of each case against another engine, by benchmark."""
    cases = {}
    for line in text.splitlines():
        if "ours  best peer" in line:
            of_benchmark = cases[line.split()[0]] = []
        elif (case := CASE.match(line)) and case[2] in PEERS:
            of_benchmark.append((case[1], case[2], float(case[3])))
    return cases


def x_of(ratio):
    """A ratio beyond the ticks is drawn at the last one."""
    lowest, highest = min(TICKS), max(TICKS)
    return round(LEFT + (RIGHT - LEFT) * math.log(min(max(ratio, lowest), highest) / lowest, highest / lowest), 1)


def label(x, y, text, anchor="start", weight="normal"):
    return f'<text x="{x}" y="{y}" text-anchor="{anchor}" font-weight="{weight}">{escape(text)}</text>'


def draw_row(y, name, cases):
    ratios = [ratio for _, _, ratio in cases]
    yield label(16, y + 4, name)
    yield label(WIDTH - 16, y + 4, f"{sum(ratio > 1 for ratio in ratios)} of {len(ratios)} won", "end")
    for title, peer, ratio in cases:
        dot = f'cx="{x_of(ratio)}" cy="{y}" r="5" fill="{WIN if ratio > 1 else LOSS}" opacity="0.5"'
        yield f"<circle {dot}><title>{escape(title)}: {ratio} against {peer}</title></circle>"
    yield f'<path d="M{x_of(statistics.median(ratios))} {y - 10}v20" stroke="{INK}" stroke-width="2"/>'


def draw(text):
    cases, bottom = read_cases(text), TOP + ROW_HEIGHT * len(ROWS)
    parts = [
        f'<svg xmlns="http://www.w3.org/2000/svg" width="{WIDTH}" height="{bottom + 24}" font-family="sans-serif"'
        f' font-size="13" fill="{INK}">',
        '<rect width="100%" height="100%" fill="white"/>',
        label(16, 24, "Quorvane against the best peer of each case", weight="bold"),
        label(16, 42, "A dot is one case of bench/run, and a bar the median of its row."),
    ]
    for ratio, name in TICKS.items():
        parts.append(f'<path d="M{x_of(ratio)} {TOP - 14}V{bottom - 10}" stroke="{INK if ratio == 1 else GRID}"/>')
        parts.append(label(x_of(ratio), bottom + 8, name, "middle"))
    for row, (name, benchmarks) in enumerate(ROWS.items()):
        parts += draw_row(TOP + row * ROW_HEIGHT, name, [case for benchmark in benchmarks for case in cases[benchmark]])
    return "\n".join([*parts, "</svg>\n"])


if __name__ == "__main__":
    (DOCS / "performance.svg").write_text(draw((DOCS / "performance.md").read_text()))
