"""Searches a few notes by their words: exactly, ranked, and despite a typo."""

from _core import VrelStorage

db = VrelStorage("notes/main.vrel", drop_if_exists=True)
db.create_table("note", {"title": "text", "body": "text"})
db.execute("CREATE FTS INDEX ON note (title, body)")
db.store_batch(
    [
        {"title": "Harbour at night", "body": "Boats sleep, the lamp burns."},
        {"title": "Night train", "body": "A long way to the harbour, no lamp."},
        {"title": "Bread", "body": "Flour, water, salt."},
    ]
)

for query in [
    "SELECT title, FTS_SCORE() AS score FROM note WHERE MATCH('harbour lamp') ORDER BY score DESC",
    "SELECT title FROM note WHERE MATCH('salt or night -train')",
    "SELECT title FROM note WHERE FUZZY_MATCH('harbor')",
]:
    print(query, db.execute(query)["columns_dict"], sep="\n    ")

db._init_fts()
print(db.search_and_retrieve('"night train"')["columns_dict"])
db.close()
