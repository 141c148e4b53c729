"""Random writes of every kind, and after each of them searches whose ids and scores must be those of the model."""

import random

import pytest
from connections import Connection
from processes import in_other_process
from text_model import Model

from _core import VrelStorage

WORDS = "lamp lamb lamps Harbour harbor night light train a café Cafe naïve node.js 3.14".split()
WORDS += "東京 京都 東京都 タワー 한국".split()


class Run:
    def __init__(self, directory, seed, lazy):
        self.rng, self.directory, self.lazy = random.Random(seed), directory, lazy
        self.rows, self.explicit = {}, {}
        self.connection = Connection(directory)
        self.sql("CREATE TABLE t (title TEXT, body TEXT, n INT); CREATE FTS INDEX ON t")
        self.use_table()

    def use_table(self):
        self.db = self.connection.db
        self.db.use_table("t")
        self.db._init_fts(lazy_load=self.lazy, cache_size=2)

    def sql(self, text):
        return self.connection.sql(text)

    def text(self):
        return " ".join(self.rng.choices(WORDS, k=self.rng.randrange(6)))

    def row(self):
        return {"title": self.text(), "body": self.text() or None, "n": 0}

    def some_id(self):
        return self.rng.choice([*self.rows] or [0])

    def note(self, id, row):
        texts = [row["title"], row["body"]] if row else None
        if id not in self.rows or not texts or [*filter(None, texts)] != [*filter(None, self.rows[id])]:
            self.explicit.pop(id, None)
        self.rows[id] = texts
        if not texts:
            del self.rows[id]

    def store(self):
        row = self.row()
        self.note(self.db.store(row), row)

    def store_in_memtable(self):
        row = self.row() | {"body": "lamp"}
        self.note(self.db.store_one_memtable(row)[0], row)
        self.check()
        self.db.flush()

    def store_batch(self):
        rows = [self.row() for _ in range(self.rng.randrange(1, 12))]
        for id, row in zip(self.db.store_batch(rows), rows):
            self.note(id, row)

    def replace(self):
        if self.db.replace(id := self.some_id(), row := self.row()):
            self.note(id, row)

    def delete(self):
        if self.db.delete(id := self.some_id()):
            self.note(id, None)

    def statement(self, run=None):
        run, id, title = run or self.sql, self.some_id(), self.text()
        kind = self.rng.randrange(4) if id else 0
        if kind == 0:
            run(f"INSERT INTO t (title) VALUES ('{title}')")
            self.note(self.sql("SELECT MAX(_id) FROM t")[0][0].as_py(), {"title": title, "body": None})
        elif kind == 1:
            run(f"UPDATE t SET title = '{title}' WHERE _id = {id}")
            self.note(id, {"title": title, "body": self.rows[id][1]})
        elif kind == 2:
            run(f"UPDATE t SET n = {self.rng.randrange(99)}")
        else:
            run(f"DELETE FROM t WHERE _id = {id}")
            self.note(id, None)

    def statement_of_other_process(self):
        self.statement(lambda text: in_other_process(lambda: Connection(self.directory).sql(text)))

    def transaction(self):
        rows, explicit = dict(self.rows), dict(self.explicit)
        self.sql("BEGIN")
        self.statement()
        self.check_sql(self.model())
        if self.rng.randrange(2):
            self.sql("COMMIT")
        else:
            self.sql("ROLLBACK")
            self.rows, self.explicit = rows, explicit

    def explicit_document(self):
        id, text = self.rng.choice([self.some_id(), 2**40 + self.rng.randrange(3), -1]), self.text()
        self.db._fts_index(id, text) if text else self.db._fts_remove(id)
        self.explicit[id % 2**64] = [text] if text else None

    def explicit_document_of_other_process(self):
        id, text = 2**50 + self.rng.randrange(3), self.text()

        def index_and_save():
            self.db._fts_index(id, text)
            self.db._fts_compact() if len(text) % 2 else self.db._fts_flush()
            return True

        assert in_other_process(index_and_save)
        self.explicit[id] = [text]
        self.db._fts_flush()

    def compact(self):
        self.db._fts_compact()

    def rewrite_table(self):
        self.sql("ALTER TABLE t ADD COLUMN extra TEXT")
        self.check()
        self.sql("ALTER TABLE t DROP COLUMN extra")

    def truncate(self):
        if self.rng.randrange(3) == 0:
            self.sql("TRUNCATE TABLE t")
            self.rows, self.explicit = {}, {}

    def reopen(self):
        self.db.close()
        self.connection = Connection(self.directory)
        self.use_table()

    def model(self):
        return Model({id: texts for id, texts in (self.rows | self.explicit).items() if texts})

    def query(self, operators):
        words = self.rng.choices(WORDS, k=self.rng.randrange(1, 4))
        query = words[0] + "".join(self.rng.choice([" ", *operators]) + word for word in words[1:])
        return f'"{query}"' if self.rng.randrange(4) == 0 else query

    def check_sql(self, model):
        query = self.query([" or ", " -", " AND ", " not "])
        found = self.sql(f"SELECT _id, FTS_SCORE() FROM t WHERE MATCH('{query}') ORDER BY _id").to_pydict()
        assert list(zip(*found.values())) == [hit for hit in model.scored_match(query) if hit[0] in self.rows], query

    def check(self):
        model, query = self.model(), self.query([])
        assert self.db.search_text(query, 7) == model.search(query)[:7], query
        self.check_sql(model)
        query, least = self.query([" or ", " -"]).replace("i", "y"), self.rng.choice([1, 5, 50])
        assert [id for id, _ in self.db.fuzzy_search_text(query, 999, least)] == model.fuzzy(query, least), query
        assert self.db.get_fts_stats() == (len(model.documents), len(model.terms))


@pytest.mark.sanitize
@pytest.mark.parametrize(("seed", "kind"), list(enumerate(["eager", "lazy", "memory"] * 2)))
def test_searches_agree_with_the_model(tmp_path, seed, kind):
    run = Run(f"quorvane_memory:{tmp_path.name}" if kind == "memory" else tmp_path, seed, kind == "lazy")
    steps = [run.store, run.store_batch, run.replace, run.delete, run.statement, run.explicit_document] * 2
    steps += [run.store_in_memtable, run.transaction, run.compact, run.rewrite_table, run.truncate]
    if kind != "memory":
        steps += [run.statement_of_other_process, run.explicit_document_of_other_process, run.reopen] * 2
    for _ in range(150):
        run.rng.choice(steps)()
        if run.rng.randrange(3):
            run.check()
    run.db.close()


def test_a_large_table_with_gaps_in_its_ids(tmp_path):
    """Reaches what small tables don't: parallel building, bitmap containers, and sparse beside dense posting lists."""
    db = VrelStorage(f"{tmp_path}/main.vrel")
    db.create_table("t", {"s": "text"})
    divisors = [2, 3, 100, 1001]
    db.store_columnar({"s": [" ".join(f"by{d}" for d in divisors if id % d == 0) for id in range(1, 90_001)]})
    db.execute("DELETE FROM t WHERE MOD(_id, 7) = 1")
    db._init_fts()
    db.execute("DELETE FROM t WHERE MOD(_id, 11) = 1")
    for _ in range(2):
        for a, b in [(2, 3), (3, 100), (100, 1001), (2, 1001)]:
            expected = [id for id in range(1, 90_001) if id % a == id % b == 0 and id % 7 != 1 and id % 11 != 1]
            expected.sort(key=lambda id: sum(id % d == 0 for d in divisors))
            assert [id for id, _ in db.search_text(f"by{a} by{b}", 10**6)] == expected
        db._fts_compact()
        db.close()
