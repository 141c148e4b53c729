"""Full-text search on texts of 5 to 25 words out of 20,000, some frequent, against tantivy and SQLite FTS5."""

import itertools
import shutil
import sqlite3
import timeit

import numpy as np
import pyarrow as pa
import tantivy

from bench.harness import anonymous_memory, connect

TEXTS = 200_000
FTS5_BEST_10 = "SELECT rowid FROM t WHERE t MATCH ? ORDER BY rank LIMIT 10"
RNG = np.random.default_rng(7)
LETTERS = list("abcdefghijklmnopqrstuvwxyz")
WORDS = list(dict.fromkeys("".join(RNG.choice(LETTERS, RNG.integers(4, 10))) for _ in range(20_000)))


def make_texts(count):
    lengths = RNG.integers(5, 26, count)
    picks = iter((RNG.random(lengths.sum()) ** 3 * len(WORDS)).astype(int).tolist())
    return [" ".join(WORDS[pick] for pick in itertools.islice(picks, length)) for length in lengths.tolist()]


def stored(directory, texts):
    db = connect(directory)
    db.create_table("t", {"body": "text"})
    db.store_columnar({"body": texts})
    return db


def fts5(path, texts):
    peer = sqlite3.connect(path, isolation_level=None)
    peer.executescript("PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF")
    peer.executescript("CREATE VIRTUAL TABLE t USING fts5(body); BEGIN")
    peer.executemany("INSERT INTO t VALUES (?)", zip(texts))
    peer.execute("COMMIT")
    peer.execute("INSERT INTO t (t) VALUES ('optimize')")
    return peer


class Tantivy:
    def __init__(self, directory):
        self.directory = directory
        self.schema = tantivy.SchemaBuilder().add_text_field("body").add_integer_field("id", fast=True).build()

    def clear(self):
        shutil.rmtree(self.directory, ignore_errors=True)
        self.directory.mkdir()

    def build(self, texts):
        index = tantivy.Index(self.schema, str(self.directory))
        writer = index.writer()
        for id, text in enumerate(texts, 1):
            writer.add_document(tantivy.Document(body=text, id=id))
        writer.commit()
        writer.wait_merging_threads()
        self.open()

    def open(self):
        self.index = tantivy.Index.open(str(self.directory))
        self.searcher = self.index.searcher()

    def run(self, query, limit):
        hits = self.searcher.search(query, limit, count=False).hits
        return self.searcher.fast_field_values("id", [address for _, address in hits])

    def search(self, text, limit=10):
        return self.run(self.index.parse_query(text, ["body"], conjunction_by_default=True), limit)

    def fuzzy(self, word):
        return self.run(tantivy.Query.fuzzy_term_query(self.schema, "body", word, 2, False), 10)


def same_counts(ours, theirs):
    """The engines break ties and round scores differently. `searches` compares whole sets of ids."""
    return list(map(len, ours)) == list(map(len, theirs))


def searches(bench, directory, texts):
    db, peer = stored(directory / "ours", texts), Tantivy(directory / "tantivy")

    def clear(name):
        db._fts_remove_engine(delete_files=True) if name == "ours" else peer.clear()

    def build():
        db._init_fts()
        return [db.search_text(WORDS[0], 10)]

    def build_peer():
        peer.build(texts)
        return [peer.search(WORDS[0])]

    def reopen(name):
        (db.close(), db._init_fts()) if name == "ours" else peer.open()

    peer.clear()
    build(), build_peer()
    bench.compare(
        "index a stored table, until a search answers", build, {"tantivy": build_peer}, 5, 3, same_counts, clear
    )
    db._fts_flush()

    frequent = WORDS[:60]
    kinds = {
        "a frequent word": frequent,
        "two frequent words": [" ".join(frequent[i::30]) for i in range(30)],
        "three frequent words": [" ".join(frequent[i::20]) for i in range(20)],
        "a phrase": ['"' + " ".join(text.split()[:2]) + '"' for text in texts[:100]],
    }
    for (kind, queries), is_first in itertools.product(kinds.items(), [False, True]):
        assert sorted(id for id, _ in db.search_text(queries[0], TEXTS)) == sorted(peer.search(queries[0], TEXTS))
        bench.compare(
            f"best 10 for {kind}" + ", first time" * is_first,
            lambda queries=queries: [db.search_text(query, 10) for query in queries],
            {"tantivy": lambda queries=queries: [peer.search(query) for query in queries]},
            0.7 if is_first else 2.5,
            same=same_counts,
            before=reopen if is_first else lambda name: None,
        )

    typos = [f"{word[:2]}0{word[3:]}0" for word in WORDS[1000:1050]]
    bench.compare(
        "a misspelt word, distance 2",
        lambda: [db.fuzzy_search_text(typo, 10) for typo in typos],
        {"tantivy": lambda: [peer.fuzzy(typo) for typo in typos]},
        3,
        same=same_counts,
    )

    if bench.wants(case := "WHERE MATCH ORDER BY FTS_SCORE LIMIT 10"):
        db.execute("ALTER FTS INDEX ON t ENABLE")
        sqlite = fts5(directory / "ranked.db", texts)
        ours = "SELECT _id FROM t WHERE MATCH('{}') ORDER BY FTS_SCORE() DESC LIMIT 10"
        bench.compare(
            case,
            lambda: [db.execute(ours.format(word))["columns_dict"]["_id"] for word in frequent[:20]],
            {"sqlite3": lambda: [sqlite.execute(FTS5_BEST_10, [word]).fetchall() for word in frequent[:20]]},
            10,
            same=same_counts,
        )
    db.close()


def writes(bench, directory, texts):
    if not bench.wants(case := "store a row and search for it, 10,000 times"):
        return
    db, sqlite = stored(directory / "writes", texts), fts5(directory / "writes.db", texts)
    db._init_fts()
    db._fts_flush()

    def store_and_search(store, search, numbers):
        def step(text, word):
            return [store(f"{text} {word}")] == search(word)

        return lambda: all(step(text, f"new{next(numbers)}") for text in texts[:10_000])

    ours = store_and_search(
        lambda text: db.store({"body": text}),
        lambda word: [id for id, _ in db.search_text(word, 10)],
        itertools.count(),
    )
    theirs = store_and_search(
        lambda text: sqlite.execute("INSERT INTO t VALUES (?)", [text]).lastrowid,
        lambda word: [id for (id,) in sqlite.execute(FTS5_BEST_10, [word])],
        itertools.count(),
    )
    bench.compare(case, ours, {"sqlite3": theirs}, 5, 3, lambda a, b: a and b)
    db.close()


def inserts_without_index(bench, directory):
    """All that an INSERT does for full-text search here is to look for an entry, as `_fts_table_config` does."""
    if bench.wants(case := "one-row INSERT without an index: looking for one"):
        db = stored(directory / "plain", ["text"])
        insert = min(timeit.repeat(lambda: db.execute("INSERT INTO t VALUES ('text')"), number=2000))
        bench.figure(case, 100 * min(timeit.repeat(db._fts_table_config, number=2000)) / insert, "% of its time", 10)
        db.close()


def million(bench, directory):
    cases = ["open lazily and search", "backfill", "decoded"]
    opening, building, decoded = [f"1 million texts: {case}" for case in cases]
    if not any(map(bench.wants, [opening, building, decoded])):
        return
    texts = make_texts(TEXTS) * 5
    db = stored(directory / "million", texts)

    def search(**options):
        db._init_fts(**options)
        return db.search_text(WORDS[500], 10)

    def prepare(name):
        db.close()
        if name != "ours":
            db._fts_remove_engine(delete_files=True)

    search()
    db.close()
    bench.compare(opening, lambda: search(lazy_load=True), {"rebuild": search}, 30, 3, before=prepare)
    db.close()
    size = (directory / "million/fts_indexes/t.afts").stat().st_size
    prepare("rebuild")
    bench.memory(building, lambda: (search(), db._fts_flush()), round(2 * size / 1e6 + 200))
    db.close()

    if bench.wants(decoded):
        pa.default_memory_pool().release_unused()
        before = anonymous_memory()
        db._init_fts()
        for word in WORDS:
            db.search_text(word, 1)
        bench.figure(decoded, (anonymous_memory() - before) / sum(map(len, texts)), "times the text", 2.5)
        db.close()


def run(bench):
    directory, texts = bench.directory, make_texts(TEXTS)
    searches(bench, directory, texts)
    writes(bench, directory, texts)
    inserts_without_index(bench, directory)
    million(bench, directory)
