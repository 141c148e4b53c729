"""Writing and reading one table file, against Parquet; half floats; a part of a large blob."""

import numpy as np
import pyarrow as pa
import pyarrow.compute as pc
import pyarrow.parquet as pq
import vrel_probe as p

ROWS = 5_000_000


def make_table():
    rng = np.random.default_rng(4)
    cities = pa.array([f"city number {i}" for i in range(500)])
    columns = {
        "small": rng.integers(0, 100, ROWS),
        "medium": rng.integers(0, 1_000_000, ROWS),
        "large": rng.integers(0, 2**62, ROWS),
        "day": np.arange(ROWS) // 5000,
        "time": 1_700_000_000_000 + rng.integers(0, 200, ROWS).cumsum(),
        "price": rng.integers(0, 2000, ROWS) / 20,
        "x": rng.random(ROWS),
        "y": rng.normal(size=ROWS),
        "city": cities.take(rng.integers(0, len(cities), ROWS)),
        "user": pc.binary_join_element_wise("user", pa.array(rng.integers(0, 10**9, ROWS)).cast(pa.string()), "-"),
    }
    present = {name: pa.array(np.arange(ROWS), mask=rng.random(ROWS) < 0.1) for name in columns}
    return pa.table({name: pa.array(values).take(present[name]) for name, values in columns.items()})


def same_table(ours, theirs):
    return pa.table(ours) == theirs


def tables(bench):
    table = make_table()
    ours, theirs = bench.directory / "t.vrel", bench.directory / "t.parquet"
    bench.compare(
        "write 5 million rows by 10 columns",
        lambda: p.write(ours, table),
        {"pyarrow": lambda: pq.write_table(table, theirs, compression="none")},
        target=3,
        rounds=3,
        before=lambda name: (ours if name == "ours" else theirs).unlink(missing_ok=True),
    )
    for case, columns in [("read all of it", table.column_names), ("read one float column", ["x"])]:
        peers = {"pyarrow": lambda: pq.read_table(theirs, columns=columns)}
        bench.compare(case, lambda: p.read(ours, columns), peers, target=2, same=same_table)

    bench.memory("memory for writing it with zstd", lambda: p.write(ours, table, "zstd"), most_megabytes=250)
    pq.write_table(table, theirs, compression="zstd")
    bench.figure("size with zstd, over that of Parquet", ours.stat().st_size / theirs.stat().st_size, "times", 1.3)


def half_floats(bench):
    matrix = np.random.default_rng(4).standard_normal((1_000_000, 128), np.float32)
    vectors = pa.FixedSizeListArray.from_arrays(pa.array(matrix.ravel()), 128)
    bench.compare(
        "a million vectors of 128 to half floats and back",
        lambda: p.decode_vectors(p.encode_vectors(vectors, "Float16Vector"), "Float16Vector", 128),
        {"numpy": lambda: matrix.astype(np.float16).astype(np.float32)},
        target=2,
        rounds=3,
        # We cut where numpy rounds.
        same=lambda ours, theirs: np.allclose(ours.values[::97], theirs.ravel()[::97], rtol=2**-10, atol=2**-24),
    )


def part_of_a_blob(bench):
    path, size, offset = bench.directory / "b.vrel", 1 << 20, 700 << 20
    p.write(path, pa.table({"b": pa.array([np.random.default_rng(4).bytes(1 << 30)], pa.large_binary())}))
    (blob_file,) = (bench.directory / "b.blobs/objects").iterdir()

    def seek_and_read():
        with open(blob_file, "rb") as file:
            file.seek(offset)
            return file.read(size)

    ours = lambda: p.read_blob(path, "b", 1, offset, size)
    bench.compare("1 MiB out of a 1 GiB blob", ours, {"Python": seek_and_read}, target=0.5, rounds=101)


def run(bench):
    tables(bench)
    half_floats(bench)
    part_of_a_blob(bench)
