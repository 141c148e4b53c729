"""Random tables, and random queries over them in two dialects: ours, and one in which duckdb promises the same."""

import dataclasses
import datetime
import itertools
import random

import pyarrow as pa
import pyarrow.compute as pc

# Floats are multiples of 1/4, so their sums are exact in any order. A "ratio" is a float that isn't, a "big" is an
# integer that no double holds; they and "nan" are compared, sorted and grouped, but never added up.
DAYS = [datetime.date(1969, 12, 31), datetime.date(2024, 2, 29), datetime.date(2024, 3, 1), datetime.date(2031, 1, 5)]
COLUMNS = {
    "k": ("int", pa.int64(), range(-1, 6)),
    "n": ("int", pa.int64(), range(-20, 40)),
    "big": ("big", pa.int64(), [2**53, 2**53 + 1, 2**53 + 2, 2**63 - 1, -(2**62), 3]),
    "x": ("float", pa.float64(), [quarters / 4 for quarters in range(-8, 21)]),
    "odd": ("nan", pa.float64(), [float("nan"), float("inf"), -1.5, 0.0, -0.0, 2.0]),
    "city": ("text", pa.string(), ["Oslo", "Rome", "rome", "", "Bad Ems", "Ürümqi"]),
    "note": ("text", pa.string(), ["Oslo", "a b", "b", *(f"a long note on the number {i}" for i in range(12))]),
    "flag": ("bool", pa.bool_(), [False, True]),
    "born": ("date", pa.date32(), DAYS),
    "seen": ("stamp", pa.timestamp("us"), [datetime.datetime(2024, 2, 29, hour) for hour in (0, 9, 23)]),
}
SCHEMA = pa.schema({"id": pa.int64()} | {name: type for name, (_, type, _) in COLUMNS.items()})
COMPARISONS = ["=", "<>", "<", "<=", ">", ">="]


def random_rows(rng, ids):
    """Draws rows in which each column has no NULLs, some or many."""
    nulls = {name: rng.choice([0, 0, 0.1, 0.5]) for name in COLUMNS}
    return [
        {"id": id} | {name: None if rng.random() < nulls[name] else rng.choice(COLUMNS[name][2]) for name in COLUMNS}
        for id in ids
    ]


def rows_of(table, ordered):
    """Returns rows that are equal if their cells are: NaN equals NaN, and -0.0 equals 0.0."""
    columns = [column.cast(pa.int64()) if pa.types.is_decimal(column.type) else column for column in table.columns]
    columns = [pc.add(column, 0) if pa.types.is_floating(column.type) else column for column in columns]
    rows = list(map(repr, zip(*(column.to_pylist() for column in columns))))
    return rows if ordered else sorted(rows)


@dataclasses.dataclass(frozen=True)
class Sql:
    ours: str
    theirs: str
    kind: str = ""  # Is the type of an expression.


def sql(template, *parts, theirs=None, kind=""):
    """Fills a template, or one for each dialect, with texts and pieces of SQL."""
    ours = template.format(*(getattr(part, "ours", part) for part in parts))
    return Sql(ours, (theirs or template).format(*(getattr(part, "theirs", part) for part in parts)), kind)


def joined(parts, separator=", "):
    return sql(separator.join(["{}"] * len(parts)), *parts)


@dataclasses.dataclass
class Relation:
    text: Sql
    columns: list[Sql]
    unique: list[Sql] | None = None  # Tells the rows apart.
    ordered: bool = False


class Queries:
    def __init__(self, seed, tables):
        self.rng = random.Random(seed)
        self.tables = tables
        self.named = {}  # Has the kinds of the columns of each WITH name.
        self.labels = (f"t{i}" for i in itertools.count())
        self.aliases = (f"c{i}" for i in itertools.count(2))  # As sort keys they must not be names of sources.

    def pick(self, *choices):
        return self.rng.choice(choices)

    def chance(self, probability):
        return self.rng.random() < probability

    def some(self, choices, most):
        return self.rng.sample(choices, min(len(choices), self.rng.randint(1, most)))

    # Expressions

    def literal(self, kind):
        values = [value for k, _, values in COLUMNS.values() if k == kind for value in values if value == value]
        value = self.pick(*values or [0.5, 2.0])
        if kind in ("date", "stamp", "text"):
            return sql("'{}'", value, kind=kind)
        if kind in ("float", "nan", "ratio"):
            return sql("{}", min(value, 9.0), theirs="({}::DOUBLE)", kind=kind)
        return sql("{}", value, theirs="({})" if kind == "bool" else "({}::BIGINT)", kind=kind)

    def column(self, scope, *kinds):
        fitting = [column for column in scope if column.kind in kinds]
        return self.pick(*fitting) if fitting else None

    def value(self, scope, kind, depth=2):
        """Returns an expression of the kind; the scope must have a column of it unless it is a number or text."""
        if kind not in ("int", "float", "text") or depth == 0 or self.chance(0.45):
            return self.column(scope, kind) or self.literal(kind)
        forms = {
            "int": [
                *(("({} + {})", "int", "int"), ("({} - {})", "int", "int"), ("({} * 3)", "int"), ("ABS({})", "int")),
                *(("LENGTH({})", "text"), ("MOD({}, 4)", "int"), ("NULLIF({}, {})", "int", "int")),
            ],
            "float": [("({} + {})", "float", "int"), ("({} - {})", "float", "float"), ("({} * 2)", "float")],
            "text": [
                *(("LOWER({})", "text"), ("SUBSTR({}, 2, 3)", "text"), ("CONCAT({}, {})", "text", "int")),
                *(("CAST({} AS VARCHAR)", "int"), ("REPLACE({}, 'o', 'oo')", "text")),
            ],
        }[kind]
        forms += [("COALESCE({}, {})", kind, kind), ("CASE WHEN {} THEN {} END", "condition", kind)]
        forms += [("CASE WHEN {} THEN {} ELSE {} END", "condition", kind, kind)]
        template, *kinds = self.pick(*forms)
        parts = [self.condition(scope, 0) if k == "condition" else self.value(scope, k, depth - 1) for k in kinds]
        return sql(template, *parts, kind=kind)

    def comparison(self, left, op, right):
        """NaN is neither equal to, below nor above anything; duckdb puts it on top."""
        if left.kind != "nan":
            return sql("{} {} {}", left, op, right)
        theirs = "IF({0} + {2} IS NOT NULL AND (isnan({0}) OR isnan({2})), {3}, {0} {1} {2})"
        return sql("{} {} {}", left, op, right, op == "<>", theirs=theirs)

    def column_test(self, scope):
        column = self.pick(*scope)
        kind, negated = column.kind, self.pick("", "NOT ")
        form = self.pick("compare", "compare", "null", "between", "in", "like")
        if form == "null":
            return sql("{} IS {}NULL", column, negated)
        if form == "between" and kind not in ("nan", "bool"):
            return sql("{} {}BETWEEN {} AND {}", column, negated, self.literal(kind), self.literal(kind))
        if form == "in" and kind in ("int", "big", "float", "text"):
            items = [self.literal(kind) for _ in range(3)]
            theirs = "{1}COALESCE({0} IN ({2}), FALSE)" if kind == "text" else None
            return sql("{} {}IN ({})", column, negated, joined(items), theirs=theirs)
        if form == "like" and kind == "text":
            pattern = self.pick("R%", "%o%", "%1", "_ome", "a%e%", "")
            return sql("{} {}LIKE '{}'", column, negated, pattern, theirs="{1}COALESCE({0} LIKE '{2}', FALSE)")
        return self.comparison(column, self.pick(*COMPARISONS), self.literal(kind))

    def condition(self, scope, depth=2, subqueries=0):
        if subqueries and self.chance(0.35):
            return self.subquery_test(scope, subqueries - 1)
        if depth and self.chance(0.45):
            parts = [self.condition(scope, depth - 1, subqueries) for _ in range(2)]
            return sql(self.pick("{} AND {}", "({} AND {})", "({} OR {})", "NOT ({} OR {})", "NOT ({} AND {})"), *parts)
        if self.chance(0.65):
            return self.column_test(scope)
        kind = self.pick(*scope).kind
        other = self.pick("int", "float") if kind in ("int", "float") else kind
        return self.comparison(self.value(scope, kind, depth), self.pick(*COMPARISONS), self.value(scope, other, depth))

    def link(self, left, right, op="="):
        """Compares something of one scope with something of another."""
        pairs = [(a, b) for a in left for b in right if a.kind == b.kind or {a.kind, b.kind} == {"int", "float"}]
        if not pairs:
            return None
        a, b = self.pick(*pairs)
        if a.kind == "int" and self.chance(0.2):
            a = sql("{} + 1", a, kind="int")
        return self.comparison(*self.pick((a, op, b), (b, op, a)))

    # Subqueries

    def subquery(self, outer, depth):
        """Returns FROM and WHERE of a subquery, and its columns."""
        source = self.source(self.chance(0.5), may_combine=True)
        source = self.join(source, 0) if self.chance(0.1) else source
        tests = [self.condition(source.columns + outer * self.chance(0.2), 1, depth)] if self.chance(0.5) else []
        for op in self.pick([], ["="], ["="], ["=", "="], ["=", "<"], ["<>"]):
            tests += filter(None, [self.link(source.columns, outer, op)])
        where = sql(" WHERE {}", joined(tests, " AND ")) if tests else ""
        return sql("FROM {}{}", source.text, where), source.columns

    def scalar_subquery(self, outer, depth):
        body, columns = self.subquery(outer, depth)
        if self.chance(0.3):
            item = self.pick(*columns)
            return sql("(SELECT {} {} ORDER BY {} LIMIT 1)", item, body, self.sort_key(item), kind=item.kind)
        item = self.aggregate(columns)
        return sql("(SELECT {} {})", item, body, kind=item.kind)

    def subquery_test(self, outer, depth):
        form, negated = self.pick("in", "exists", "scalar"), self.pick("", "NOT ")
        if form == "scalar":
            scalar = self.scalar_subquery(outer, depth)
            other = self.column(outer, scalar.kind) or self.literal(scalar.kind)
            return self.comparison(scalar, self.pick(*COMPARISONS), other)
        body, columns = self.subquery(outer, depth)
        left = self.pick(*outer)
        item = self.column(columns, left.kind) or self.pick(*columns)
        tails = " GROUP BY {0} HAVING COUNT(*) > 1", " ORDER BY {1} LIMIT 2", " ORDER BY {1} OFFSET 1"
        tail = sql(self.pick("", "", "", *tails), item, self.sort_key(item))
        select = sql("SELECT {}{} {}{}", "DISTINCT " * self.chance(0.1), item, body, tail)
        if form == "in" and item.kind == left.kind != "nan":
            return sql("{} {}IN ({})", left, negated, select, theirs="{1}COALESCE({0} IN ({2}), FALSE)")
        return sql("{}EXISTS ({})", negated, select)

    # Aggregates and windows

    def aggregate(self, scope):
        """Returns a select item. Of a plain column, sums are 0 without values; of anything else they are floats."""
        column, number = self.pick(*scope), self.column(scope, "int", "float")
        form = self.pick("count", "extreme", "sum", "average", "computed") if number else "count"
        if form == "count":
            return sql(self.pick("COUNT(*)", "COUNT({})", "COUNT(DISTINCT {})"), column, kind="int")
        if form == "extreme":
            theirs = "{0}({1}) FILTER (NOT isnan({1}))" if column.kind == "nan" else None
            return sql("{}({})", self.pick("MIN", "MAX"), column, theirs=theirs, kind=column.kind)
        if form == "sum":
            type = "BIGINT" if number.kind == "int" else "DOUBLE"
            return sql("SUM({})", number, type, theirs="COALESCE(SUM({}), 0)::{}", kind=number.kind)
        if form == "average":
            return sql("AVG({})", number, theirs="COALESCE(SUM({0})::DOUBLE / NULLIF(COUNT({0}), 0), 0)", kind="ratio")
        ours, theirs, kind = self.pick(
            ("SUM({0} + {1})", "SUM({0} + {1})::DOUBLE", "float"),
            ("(MAX({0}) - MIN({1}))", "(MAX({0}) - MIN({1}))::DOUBLE", "float"),
            ("(SUM({0}) / (COUNT(*) + 1))", "SUM({0})::DOUBLE / (COUNT(*) + 1)", "ratio"),
            ("COUNT(CASE WHEN {2} THEN 1 END)", None, "int"),
            ("PERCENTILE_APPROX({0}, 0.5)", "list_sort(list({0}))[COUNT({0}) // 2 + 1]::DOUBLE", "float"),
        )
        return sql(ours, number, self.value(scope, "int", 1), self.condition(scope, 1), theirs=theirs, kind=kind)

    def sort_key(self, key):
        direction, nulls = self.pick("", " ASC", " DESC"), self.pick("", "", " NULLS FIRST", " NULLS LAST")
        usual = " NULLS FIRST" if direction == " DESC" else " NULLS LAST"
        return sql("{}{}{}", key, direction, nulls, nulls or usual, theirs="{0}{1}{3}")

    def window(self, source):
        """Returns a window call. Those that depend on the order of peers get sort keys that leave none."""
        column, number = self.pick(*source.columns), self.column(source.columns, "int", "float") or self.literal("int")
        whole = "ROWS BETWEEN UNBOUNDED PRECEDING AND UNBOUNDED FOLLOWING"
        growing = "ROWS BETWEEN UNBOUNDED PRECEDING AND CURRENT ROW"
        calls = [("RANK() OVER ({w})", None, "int"), ("DENSE_RANK() OVER ({w})", None, "int")]
        calls += [("PERCENT_RANK() OVER ({w})", None, "ratio"), ("CUME_DIST() OVER ({w})", None, "ratio")]
        calls += [("COUNT({0}) OVER ({w})", f"COUNT({{0}}) OVER ({{w}} {whole})", "int")]
        if column.kind != "nan":
            calls += [("MAX({0}) OVER ({w})", f"MAX({{0}}) OVER ({{w}} {whole})", column.kind)]
        keys = self.some(source.columns, 2)
        if source.unique and self.chance(0.7):
            keys += source.unique
            total = f"COALESCE(SUM({{1}}) OVER ({{w}} {growing}), 0)::{'BIGINT' if number.kind == 'int' else 'DOUBLE'}"
            calls = [
                ("ROW_NUMBER() OVER ({w})", None, "int"),
                ("SUM({1}) OVER ({w})", total, number.kind),
                (f"COUNT({{0}}) OVER ({{w}} {growing})", None, "int"),
                (f"MIN({{1}}) OVER ({{w}} {growing})", None, number.kind),
                ("LAG({0}) OVER ({w})", None, column.kind),
                ("LEAD({1}, 2, 7) OVER ({w})", None, number.kind),
                ("FIRST_VALUE({0}) OVER ({w})", None, column.kind),
                ("LAST_VALUE({0}) OVER ({w})", f"LAST_VALUE({{0}}) OVER ({{w}} {whole})", column.kind),
                ("NTH_VALUE({0}, 2) OVER ({w})", f"NTH_VALUE({{0}}, 2) OVER ({{w}} {whole})", column.kind),
            ]
        partition = sql("PARTITION BY {} ", joined(self.some(source.columns, 2))) if self.chance(0.7) else ""
        over = sql("{}ORDER BY {}", partition, joined([self.sort_key(key) for key in keys]))
        ours, theirs, kind = self.pick(*calls)
        ours, theirs = (template.replace("{w}", "{2}") for template in (ours, theirs or ours))
        return sql(ours, column, number, over, theirs=theirs, kind=kind)

    # Sources

    def labelled(self, text, kinds, has_id=False):
        label = next(self.labels)
        columns = [sql("{}.{}", label, name, kind=kind) for name, kind in kinds.items()]
        source = sql("{} {}{}", text, "AS " * (int(label[1:]) % 2), label)
        return Relation(source, columns, [sql("{}.id", label)] if has_id else None)

    def table(self):
        if self.named and self.chance(0.5):
            return self.labelled(*self.pick(*self.named.items()))
        kinds = {"id": "int"} | {name: kind for name, (kind, _, _) in COLUMNS.items()}
        return self.labelled(self.pick(*self.tables), kinds, has_id=True)

    def source(self, depth, may_combine):
        if depth == 0 or self.chance(0.7):
            return self.table()
        inner = self.combination(depth - 1) if may_combine and self.chance(0.3) else self.select(depth - 1)
        if not may_combine and self.chance(0.3):
            inner = self.sorted(inner)
        return self.labelled(sql("({})", inner.text), {column.ours: column.kind for column in inner.columns})

    def join(self, left, depth):
        right = self.source(depth, may_combine=False)
        scope = left.columns + right.columns
        unique = left.unique and right.unique and left.unique + right.unique
        key = self.link(left.columns, right.columns)
        if not key or self.chance(0.15):
            range = self.link(left.columns, right.columns, self.pick("<", ">=")) or self.condition(scope, 0)
            form = self.pick("{} CROSS JOIN {}", "{} JOIN {} ON {}", "{} LEFT JOIN {} ON {}")
            return Relation(sql(form, left.text, right.text, range), scope, unique)
        tests = [key, *(self.link(left.columns, right.columns, op) for op in self.pick([], [], ["="], ["<"]))]
        if self.chance(0.3):
            tests.append(self.condition(self.pick(left.columns, right.columns, scope), 1))
        on = joined(self.rng.sample(tests, len(tests)), " AND ")
        kind = self.pick("INNER", "INNER", "LEFT", "LEFT", "RIGHT", "FULL", "SEMI", "ANTI")
        if kind in ("SEMI", "ANTI"):
            text = sql("{} LEFT {} JOIN {} ON {}", left.text, kind, right.text, on, theirs="{} {} JOIN {} ON {}")
            return Relation(text, left.columns, left.unique)
        return Relation(sql("{} {} JOIN {} ON {}", left.text, kind, right.text, on), scope, unique)

    def lateral_view(self, source, text):
        label = next(self.labels)
        views = ("EXPLODE(SPLIT({1}, ' '))", "string_split({1}, ' ')"), ("STACK(2, {1}, 'z')", "[{1}, 'z']")
        ours, theirs = self.pick(*views)
        ours, theirs = f"{{0}} LATERAL VIEW {ours} {label} AS word", f"{{0}}, UNNEST({theirs}) {label}(word)"
        word = sql("{}.word", label, kind="text")
        return Relation(sql(ours, source.text, text, theirs=theirs), [*source.columns, word])

    # Queries

    def groups(self, scope, subqueries):
        """Returns a select list with its GROUP BY and HAVING."""
        keys = columns = self.some(scope, 3)
        if (text := self.column(scope, "text")) and self.chance(0.2):
            keys = [sql("LOWER({})", text, kind="text"), *columns]
        items = self.some(keys, 3) + [self.aggregate(scope) for _ in range(self.rng.randint(0, 3))]
        if self.chance(0.1):
            items.append(sql("RANK() OVER (ORDER BY COUNT(*), {})", self.sort_key(columns[0]), kind="int"))
        having = ""
        if self.chance(0.3):
            call = self.pick("COUNT(*)", "COUNT(DISTINCT {})", "SUM({})", "MAX({})")
            having = sql(f" HAVING {call} > 1", self.value(scope, "int", 1))
        elif (big := self.column(scope, "big")) and self.chance(0.2):
            extreme = sql(self.pick("MIN({})", "MAX({})"), big)
            having = sql(" HAVING {} {} {}", extreme, self.pick(*COMPARISONS), self.literal("big"))
        elif self.chance(0.2):
            having = sql(" HAVING {}", self.condition(columns, 1, subqueries))
        return self.rng.sample(items, len(items)), sql(" GROUP BY {}{}", joined(keys), having)

    def items(self, source, subqueries):
        """Returns a select list, and what follows WHERE for it."""
        scope = source.columns
        form = self.pick("plain", "plain", "groups", "groups", "total", "window")
        if form == "total":
            return [self.aggregate(scope) for _ in range(self.rng.randint(1, 3))], ""
        if form == "groups":
            return self.groups(scope, subqueries)
        items = [self.value(scope, self.pick(*scope).kind) for _ in range(self.rng.randint(1, 4))]
        if form == "window":
            items += [self.window(source) for _ in range(self.rng.randint(1, 2))]
        elif subqueries and self.chance(0.25):
            items.append(self.scalar_subquery(scope, subqueries - 1))
        elif subqueries and self.chance(0.1):
            items.append(sql("CASE WHEN {} THEN 1 ELSE 0 END", self.subquery_test(scope, subqueries - 1), kind="int"))
        return items, ""

    def select(self, depth, kinds=None):
        """Returns a SELECT without ORDER BY, with columns of the given kinds if there are any."""
        source = self.table() if kinds else self.source(depth, may_combine=True)
        for _ in range(min(self.pick(0, 0, 1, 1, 2), depth)):
            source = self.join(source, depth - 1)
        if (text := self.column(source.columns, "text")) and self.chance(0.05):
            source = self.lateral_view(source, text)
        where = sql(" WHERE {}", self.condition(source.columns, 2, depth)) if self.chance(0.5) else ""
        if kinds:
            items, rest = [self.value(source.columns, kind, 1) for kind in kinds], ""
        else:
            items, rest = self.items(source, depth)
        aliases = [sql(next(self.aliases), kind=item.kind) for item in items]
        named = joined([sql("{} AS {}", *pair) for pair in zip(items, aliases)])
        text = sql("SELECT {}{} FROM {}{}{}", "DISTINCT " * self.chance(0.15), named, source.text, where, rest)
        return Relation(text, aliases)

    def combination(self, depth):
        """Returns set operations. They group from the left, and with ALL a row is kept as often as the left has it."""
        named, self.named = self.named, {}
        kinds = [self.pick(*COLUMNS.values())[0] for _ in range(self.rng.randint(1, 3))]
        result = self.select(depth, kinds)
        same = joined([sql("l.{0} IS NOT DISTINCT FROM r.{0}", column) for column in result.columns], " AND ")
        for _ in range(self.rng.randint(1, 2)):
            op = self.pick("UNION", "UNION ALL", "INTERSECT", "EXCEPT", "INTERSECT ALL", "EXCEPT ALL")
            join = {"INTERSECT ALL": "SEMI", "EXCEPT ALL": "ANTI"}.get(op)
            theirs = f"SELECT * FROM ({{0}}) l {join} JOIN ({{2}}) r({{4}}) ON {{3}}" if join else "({0}) {1} ({2})"
            right = self.select(depth, kinds).text
            result.text = sql("{} {} {}", result.text, op, right, same, joined(result.columns), theirs=theirs)
        self.named = named
        return result

    def sorted(self, query):
        """Sorts by all columns, so that LIMIT has no choice."""
        keys = [self.pick(column, i + 1) for i, column in enumerate(query.columns)]
        order = joined([self.sort_key(key) for key in self.rng.sample(keys, len(keys))])
        limit = self.pick("", " LIMIT 0", " LIMIT 1", " LIMIT 5", " LIMIT 7 OFFSET 3", " OFFSET 2")
        return Relation(sql("{} ORDER BY {}{}", query.text, order, limit), query.columns, ordered=True)

    def by_hidden_keys(self):
        """Returns a star or DISTINCT ON, sorted by what needn't be shown."""
        first = self.table()
        source = self.join(first, 0) if self.chance(0.5) else first
        keys = self.some(source.columns, 2)
        order = keys + [self.value(source.columns, self.pick("int", "text"), 1) for _ in range(2)] + source.unique
        order = joined([self.sort_key(sql("({})", key)) for key in order if "." in key.ours])
        label = first.unique[0].ours.removesuffix(".id")
        first_of_each = sql("DISTINCT ON ({}) {}", joined(keys), joined(self.some(source.columns, 3)))
        items = self.pick(sql("{}.*, 1", label), first_of_each)
        limit = self.pick("", " LIMIT 4", " LIMIT 3 OFFSET 2")
        return Relation(sql("SELECT {} FROM {} ORDER BY {}{}", items, source.text, order, limit), [], ordered=True)

    # Reports over one table, which run on its encoded columns

    def report_key(self, scope):
        number, text = self.column(scope, "int"), self.column(scope, "text")
        tests = [self.column_test(scope) for _ in range(2)]
        return self.pick(
            *self.some(scope, 6),
            sql("MOD({}, {})", number, self.pick(1, 3, 7)),
            sql("SUBSTR({}, {}, 2)", text, self.pick(1, 2)),
            sql("COALESCE({}, 0)", number),
            sql("CASE WHEN {} THEN 'a' WHEN {} THEN 'b' {}END", *tests, self.pick("", "ELSE 'a' ", "ELSE 'c' ")),
            sql("IF({}, 1, 0)", tests[0]),
        )

    def conditional_aggregate(self, scope):
        value = self.pick(1, 2, 0.5, self.column(scope, "int", "float"))
        case = self.pick("CASE WHEN {} THEN {} END", "CASE WHEN {} THEN {} ELSE 0 END", "IF({}, {}, 0)")
        call = sql("{}({})", self.pick("SUM", "SUM", "COUNT", "MIN"), sql(case, self.column_test(scope), value))
        return sql("{}", call, theirs="{}" if call.ours.startswith("COUNT") else "{}::DOUBLE")

    def mixed_condition(self, key, numbers, depth=2):
        """Returns AND and OR over tests of the key and of numbers."""
        if depth == 0:
            return self.column_test(self.pick([key], numbers))
        parts = [self.mixed_condition(key, numbers, depth - self.pick(1, 1, depth)) for _ in range(self.pick(2, 2, 3))]
        return sql("({})", joined(parts, " AND " if depth % 2 else " OR "))

    def report(self):
        table = self.table()
        scope = table.columns
        keys = [self.report_key(scope) for _ in range(self.pick(0, 1, 1, 2, 3))]
        where = self.pick("", self.column_test(scope), self.condition(scope))
        if self.chance(0.25):
            keys[:1] = [self.column(scope, "text")]
            where = self.mixed_condition(keys[0], [c for c in scope if c.kind in ("int", "float", "nan", "big")])
        aliases = [sql(next(self.aliases)) for _ in keys]
        items = [sql("{} AS {}", *pair) for pair in zip(keys, aliases)]
        rest = sql("FROM {}{}{}", table.text, " WHERE " if where else "", where)
        if keys and self.chance(0.15):
            return sql("SELECT DISTINCT {} {}", joined(items), rest)
        items += [self.pick(self.aggregate, self.conditional_aggregate)(scope) for _ in range(self.rng.randint(1, 6))]
        return sql("SELECT {} {}{}{}", joined(items), rest, " GROUP BY " * bool(keys), joined(aliases))

    def with_clause(self):
        if self.chance(0.2):
            self.named = {"w": {"c0": "int", "c1": "int"}}
            anchor, op = self.pick(*self.tables), self.pick("UNION", "UNION ALL")
            step = "SELECT c0 + 2, c1 FROM w WHERE c0 < 5"
            return sql("WITH RECURSIVE w(c0, c1) AS (SELECT k, n FROM {} WHERE id < 9 {} {}) ", anchor, op, step)
        bodies = []
        for name in ["w", "v"][: self.rng.randint(1, 2)]:
            body = self.combination(1) if self.chance(0.2) else self.select(1)
            body = self.sorted(body) if self.chance(0.3) else body
            self.named[name] = {column.ours: column.kind for column in body.columns}
            bodies.append(sql("{} AS ({})", name, body.text))
        return sql("WITH {} ", joined(bodies))

    def query(self):
        self.named = {}
        if self.chance(0.08):
            return self.by_hidden_keys()
        prefix = self.with_clause() if self.chance(0.15) else ""
        query = self.combination(1) if self.chance(0.1) else self.select(2)
        query = self.sorted(query) if self.chance(0.4) else query
        return dataclasses.replace(query, text=sql("{}{}", prefix, query.text))
