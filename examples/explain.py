"""Shows how an index, statistics and a measured run change the plan of a query."""

import tempfile

from _core import VrelStorage

USERS = 200_000
QUERY = "SELECT * FROM users WHERE email = 'u77@example.org'"


def show(db, title, statement):
    print(f"\n{title}\n{db.execute(statement)['columns_dict']['plan'][0]}")


with tempfile.TemporaryDirectory() as directory:
    db = VrelStorage(f"{directory}/main.vrel")
    db.create_table("users", {"email": "text", "age": "int64"})
    db.store_columnar({"email": [f"u{i}@example.org" for i in range(USERS)], "age": [i % 80 for i in range(USERS)]})
    show(db, "Without an index there is only the scan.", f"EXPLAIN {QUERY}")

    db.execute("CREATE INDEX by_email ON users (email)")
    show(db, "An index is cheaper, even by rules of thumb.", f"EXPLAIN {QUERY}")

    db.execute("ANALYZE users")
    show(db, "Statistics know that emails differ, and a run confirms it.", f"EXPLAIN ANALYZE {QUERY}")
    show(db, "The next plan has learned from that run.", f"EXPLAIN {QUERY}")
    db.close()
