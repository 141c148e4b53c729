"""Makes random statements of every kind. Each method returns SQL text and the JSON tree that it must parse to."""

import random
import struct
from collections import namedtuple

Syntax = namedtuple("Syntax", "sql tree")

OPERATOR_LEVELS = [{"OR": "Or"}, {"AND": "And"}, {"+": "Add", "-": "Sub"}, {"*": "Mul", "/": "Div", "%": "Mod"}]
COMPARISONS = {"=": "Eq", "!=": "NotEq", "<>": "NotEq", "<": "Lt", "<=": "Le", ">": "Gt", ">=": "Ge"}
JOINS = {
    "JOIN": "Inner",
    "INNER JOIN": "Inner",
    "LEFT JOIN": "Left",
    "left outer join": "Left",
    "RIGHT JOIN": "Right",
    "FULL OUTER JOIN": "Full",
    "LEFT SEMI JOIN": "Semi",
    "left anti JOIN": "Anti",
}
TYPES = {
    "bool": "Bool",
    "TINYINT": "Int8",
    "INT": "Int32",
    "BIGINT": "Int64",
    "UBIGINT": "UInt64",
    "FLOAT": "Float32",
    "DOUBLE": "Float64",
    "TEXT": "String",
    "BYTEA": "Binary",
    "BLOB": "Blob",
    "JSON": "Json",
    "DATE": "Date",
    "DateTime": "Timestamp",
    "BF16_VECTOR": "BFloat16Vector",
    "TQ3_VECTOR": "TurboQuant3Vector",
}
BOUNDS = {
    "UNBOUNDED PRECEDING": "UnboundedPreceding",
    "2 preceding": {"Preceding": 2},
    "CURRENT ROW": "CurrentRow",
    "-3 FOLLOWING": {"Following": -3},
    "unbounded following": "UnboundedFollowing",
}
LITERALS = {
    "NULL": "Null",
    "true": {"Bool": True},
    "FALSE": {"Bool": False},
    "1_000": {"Int64": 1000},
    "9223372036854775807": {"Int64": 2**63 - 1},
    "2.5": {"Float64": 2.5},
    "1E+3": {"Float64": 1000.0},
    "''": {"String": ""},
    "'it''s \"é\" \\ -- ;\n\x01'": {"String": 'it\'s "é" \\ -- ;\n\x01'},
}
NEGATIVE_NUMBERS = {"-7": {"Int64": -7}, "- 0.5": {"Float64": -0.5}}
VECTORS = {"[1, -2.5]": {"Binary": list(struct.pack("<2f", 1, -2.5))}}
NAMES = {"a": "a", "Price": "Price", "_x1": "_x1", '"select"': "select", "`two words`": "two words"}
COLUMNS = NAMES | {"t.a": "t.a", "db.t.a": "db.t.a", '"user.name"': '"user.name"', 't."x.y"': 't."x.y"'}
TRUE = {"Literal": {"Bool": True}}


def kind(name, sql, /, **fields):
    """Makes a kind with named fields. Each {field} of the text is filled in, and other fields are plain values."""
    parts = {key: field if isinstance(field, Syntax) else Syntax("", field) for key, field in fields.items()}
    tree = {key: part.tree for key, part in parts.items()}
    return Syntax(sql.format(**{key: part.sql for key, part in parts.items()}), {name: tree} if name else tree)


def record(sql, /, **fields):
    return kind(None, sql, **fields)


def tagged(name, content, sql="{}"):
    return Syntax(sql.format(content.sql), {name: content.tree})


def pair(sql, first, second):
    return Syntax(sql.format(first.sql, second.sql), [first.tree, second.tree])


def joined(items, separator=", "):
    return Syntax(separator.join(item.sql for item in items), [item.tree for item in items])


class Generator:
    def __init__(self, seed):
        self.random = random.Random(seed)
        self.budget = 12  # Limits the parts that can contain themselves.

    def spend(self):
        self.budget -= 1
        return self.budget > 0

    def pick(self, *tables):
        return Syntax(*self.random.choice([entry for table in tables for entry in table.items()]))

    def any(self, *makers):
        return self.random.choice(makers)()

    def some(self, make, separator=", ", fewest=1):
        return joined([make() for _ in range(self.random.randint(fewest, 3))], separator)

    def maybe(self, sql, make, absent=None):
        if self.random.random() < 0.6:
            return Syntax("", absent)
        part = make()
        return Syntax(sql.format(part.sql), part.tree)

    def flag(self, sql):
        return self.pick({sql: True, "": False})

    def name(self):
        return self.pick(NAMES)

    def names(self):
        return self.some(self.name)

    def table(self):
        return self.pick(NAMES, {"db.t": "db.t"})

    def column(self):
        return self.pick(COLUMNS)

    def count(self):
        return self.pick({"0": 0, "12": 12})

    def string(self):
        return self.pick({"'x%'": "x%", "'a''b'": "a'b"})

    def value(self):
        return self.pick(LITERALS, NEGATIVE_NUMBERS, VECTORS)

    def in_item(self):
        return self.pick(LITERALS, NEGATIVE_NUMBERS)

    def floats(self):
        return self.pick({"[]": [], "[1, -2.5 +3,]": [1.0, -2.5, 3.0]})

    def run(self, level, operand):
        left = operand()
        while self.random.random() < 0.2 and self.spend():
            left = kind("BinaryOp", "{left} {op} {right}", left=left, op=self.pick(level), right=operand())
        return left

    def expr(self):
        return self.run(OPERATOR_LEVELS[0], lambda: self.run(OPERATOR_LEVELS[1], self.predicate))

    def sum(self):
        return self.run(OPERATOR_LEVELS[2], lambda: self.run(OPERATOR_LEVELS[3], self.operand))

    def predicate(self):
        def test(name, sql, **fields):
            return kind(name, "{column} " + sql, column=self.column(), **fields, negated=self.flag("NOT"))

        return (
            self.sum()
            if not self.spend()
            else self.any(
                self.sum,
                self.sum,
                lambda: kind("UnaryOp", "NOT {expr}", op="Not", expr=self.predicate()),
                lambda: kind(
                    "BinaryOp", "{left} {op} {right}", left=self.sum(), op=self.pick(COMPARISONS), right=self.sum()
                ),
                lambda: test("Like", "{negated} LIKE {pattern}", pattern=self.string()),
                lambda: test("Regexp", "{negated} RLIKE {pattern}", pattern=self.string()),
                lambda: test("In", "{negated} IN ({values})", values=self.some(self.in_item, fewest=0)),
                lambda: test("InSubquery", "{negated} IN ({stmt})", stmt=self.select()),
                lambda: test("Between", "{negated} BETWEEN {low} AND {high}", low=self.sum(), high=self.sum()),
                lambda: test("IsNull", "IS {negated} NULL"),
            )
        )

    def leaf(self):
        return self.any(lambda: tagged("Column", self.column()), lambda: tagged("Literal", self.pick(LITERALS)))

    def call(self):
        name = self.pick({"f": "f", "Upper": "Upper", "SUM": "sum", "Replace": "replace"})
        return kind("Function", "{name}({args})", name=name, args=self.some(self.expr, fewest=0))

    def window_clauses(self):
        frame = lambda: record(
            "{rows} BETWEEN {start} AND {end}",
            rows=self.pick({"ROWS": True, "range": False}),
            start=self.pick(BOUNDS),
            end=self.pick(BOUNDS),
        )
        return (
            self.maybe("PARTITION BY {}", lambda: self.some(self.column), []),
            self.order_by(),
            self.maybe("{}", frame),
        )

    def window(self):
        partition_by, order_by, frame = self.window_clauses()
        return kind(
            "Window",
            "lag({args}) OVER ({partition_by} {order_by} {frame})",
            name="LAG",
            args=self.some(self.expr),
            partition_by=partition_by,
            order_by=order_by,
            frame=frame,
        )

    def topk(self, sql="", **alias):
        return kind(
            "TopkDistance",
            "topk_distance({col}, {query}, {k}, {metric}) " + sql,
            col=self.name(),
            query=self.floats(),
            k=self.count(),
            metric=self.string(),
            **alias,
        )

    def operand(self):
        arm = lambda: pair("WHEN {} THEN {}", self.expr(), self.expr())
        return (
            self.leaf()
            if not self.spend()
            else self.any(
                self.leaf,
                self.call,
                self.window,
                self.topk,
                lambda: Syntax("$v", {"Variable": "v"}),
                lambda: tagged("Paren", self.expr(), "({})"),
                lambda: tagged("ArrayLiteral", self.floats()),
                lambda: kind("UnaryOp", "- {expr}", op="Minus", expr=self.operand()),
                lambda: kind("ExistsSubquery", "EXISTS ({stmt})", stmt=self.select()),
                lambda: kind("ScalarSubquery", "({stmt})", stmt=self.select()),
                lambda: kind(
                    "Case",
                    "CASE {when_then} {else_expr} END",
                    when_then=self.some(arm, " "),
                    else_expr=self.maybe("ELSE {}", self.expr),
                ),
                lambda: kind("Cast", "CAST({expr} AS {data_type})", expr=self.expr(), data_type=self.pick(TYPES)),
                lambda: kind("ArrayIndex", "{array}[{index}]", array=self.call(), index=self.expr()),
                lambda: kind("FtsMatch", "{fuzzy}match({query})", query=self.string(), fuzzy=self.flag("FUZZY_")),
                lambda: kind("FtsScore", "fts_score({query})", query=self.maybe("{}", self.string)),
                lambda: kind(
                    "ExplodeRename",
                    "explode_rename({inner}, {names})",
                    inner=self.expr(),
                    names=self.some(self.string, fewest=2),
                ),
            )
        )

    def order_by(self):
        keys = COLUMNS | {"2": "2", '"2"': '"2"', "count(*)": "COUNT(*)", "Sum(t.x)": "SUM(t.x)"}
        key = lambda: record(
            "{column} {descending} {nulls_first}",
            column=self.pick(keys),
            descending=self.pick({"": False, "ASC": False, "DESC": True}),
            nulls_first=self.pick({"": None, "NULLS FIRST": True, "NULLS LAST": False}),
            expr=None,
        )
        return self.maybe("ORDER BY {}", lambda: self.some(key), [])

    def alias(self):
        return self.any(lambda: self.maybe("AS {}", self.name), self.name)

    def window_item(self):
        partition_by, order_by, frame = self.window_clauses()
        arguments = COLUMNS | {"1": "Int64(1)", "'x'": 'String("x")', '"Null"': '"Null"', "NULL": "Null"}
        return kind(
            "WindowFunction",
            "lead({args}) OVER ({partition_by} {order_by} {frame}) {alias}",
            name="LEAD",
            args=self.some(lambda: self.pick(arguments)),
            partition_by=partition_by,
            order_by=order_by,
            alias=self.alias(),
            wrapper=None,
            frame=frame,
        )

    def expression_item(self):
        expr = tagged("Paren", self.expr(), "({})")
        return (
            self.window_item()
            if "OVER" in expr.sql
            else kind("Expression", "{expr} {alias}", expr=expr, alias=self.alias())
        )

    def item(self):
        arguments = COLUMNS | {"*": None, "1": "1", '"1"': '"1"', "'x'": "'x'", "2.5": "2.5", "NULL": "null"}
        return self.any(
            lambda: self.pick({"*": "All", "t.*": {"All": "t"}}),
            lambda: tagged("AllExclude", self.some(self.column), "* EXCLUDE ({})"),
            lambda: tagged(
                "AllReplace", self.some(lambda: pair("{} AS {}", self.expr(), self.name())), "* REPLACE ({})"
            ),
            lambda: tagged("Columns", self.string(), "COLUMNS({})"),
            lambda: tagged("Column", self.column()),
            lambda: kind("ColumnAlias", "{column} {alias}", column=self.column(), alias=self.name()),
            lambda: kind(
                "Aggregate",
                "{func}({column}) {alias}",
                func=self.pick({"count": "Count", "MAX": "Max"}),
                column=self.pick(arguments),
                distinct=False,
                alias=self.alias(),
            ),
            self.expression_item,
            self.window_item,
        )

    def source(self):
        options = self.pick({"": [], ", Header = TRUE, n = 2.0": [["header", "true"], ["n", "2"]]})
        query = lambda: tagged("Select", self.select(ordered=False))
        alias = self.pick({"": None, "x": "x", "AS x": "x"})
        return self.any(
            lambda: kind("Table", "{table} {alias}", table=self.table(), alias=alias),
            lambda: kind("DirectFile", "{file} {alias}", file=self.string(), alias=self.maybe("AS {}", self.name)),
            lambda: kind(
                "TableFunction",
                "read_csv({file}{options}) {alias}",
                func="READ_CSV",
                file=self.string(),
                options=options,
                alias=self.maybe("AS {}", self.name),
            ),
            *[lambda: kind("Subquery", "({stmt}) {alias}", stmt=query(), alias=self.name())] * self.spend(),
        )

    def join(self):
        if self.random.random() < 0.3:
            cross = self.pick({",": "Cross", "CROSS JOIN": "Cross"})
            return record("{join_type} {right}", join_type=cross, right=self.source(), on=TRUE)
        return record("{join_type} {right} ON {on}", join_type=self.pick(JOINS), right=self.source(), on=self.expr())

    def lateral_view(self):
        view = self.any(
            lambda: kind(
                "LateralExplode",
                "{outer} EXPLODE({expr}) v AS c",
                expr=self.expr(),
                table_alias="v",
                column_alias="c",
                outer=self.flag("OUTER"),
            ),
            lambda: kind(
                "LateralPosExplode",
                "{outer} posexplode({expr}) v AS p, c",
                expr=self.expr(),
                table_alias="v",
                position_alias="p",
                column_alias="c",
                outer=self.flag("OUTER"),
            ),
            lambda: kind(
                "LateralStack",
                "STACK(2, {values}) v AS c",
                rows=2,
                values=joined([self.expr(), self.expr()]),
                table_alias="v",
                column_aliases=["c"],
            ),
        )
        return record("LATERAL VIEW {right}", join_type="Cross", right=view, on=TRUE)

    def limits(self, ordered):
        if not ordered:
            return dict(order_by=[], limit=None, offset=None)
        return dict(
            order_by=self.order_by(),
            limit=self.maybe("LIMIT {}", self.count),
            offset=self.maybe("OFFSET {}", self.count),
        )

    def select(self, ordered=True, shared_source=None):
        distinct_on = self.maybe("DISTINCT ON ({})", lambda: self.some(self.column))
        group_by = self.maybe("GROUP BY {}", lambda: self.some(self.column), [])
        source = self.any(self.source, self.source, lambda: self.topk("{alias}", alias=self.maybe("AS {}", self.name)))
        is_table = "Table" in source.tree  # After a file, LATERAL would be its alias.
        joins = self.some(self.lateral_view if is_table and self.random.random() < 0.5 else self.join, " ", 0)
        return record(
            "SELECT {distinct}{distinct_on} {columns} /* a comment */ {from} -- another\n{joins} "
            "WHERE {where_clause} {group_by} {having} {order_by} {limit} {offset}",
            distinct=True if distinct_on.sql else self.flag("DISTINCT"),
            distinct_on=distinct_on,
            columns=self.some(self.item),
            **{"from": shared_source or Syntax("FROM " + source.sql, source.tree)},
            joins=[] if shared_source else joins,
            where_clause=self.expr(),
            group_by=group_by,
            group_by_exprs=[None] * len(group_by.tree),
            having=self.maybe("HAVING {}", self.expr),
            **self.limits(ordered),
            window_row_number_limit=None,
        )

    def union(self, ordered=True):
        operand = lambda: tagged("Select", self.select(ordered=False))
        return kind(
            "Union",
            "{left} {set_op} {all} {right} {order_by} {limit} {offset}",
            left=self.union(ordered=False) if self.random.random() < 0.3 else operand(),
            right=operand(),
            all=self.flag("ALL"),
            set_op=self.pick({"UNION": "Union", "INTERSECT": "Intersect", "EXCEPT": "Except"}),
            **self.limits(ordered),
        )

    def query(self):
        return self.any(lambda: tagged("Select", self.select()), self.union)

    def column_def(self):
        constraints = {
            "NOT NULL": "NotNull",
            "primary key": "PrimaryKey",
            "UNIQUE": "Unique",
            "DEFAULT -1": {"Default": {"Int64": -1}},
            "DEFAULT now()": {"DefaultFunction": "CurrentTimestamp"},
            "CHECK ( (a > 0) )": {"Check": "(a > 0)"},
            "AUTO_INCREMENT": "Autoincrement",
            "REFERENCES u (k)": {"ForeignKey": {"ref_table": "u", "ref_column": "k"}},
        }
        return record(
            "{name} {data_type} {constraints}",
            name=self.name(),
            data_type=self.pick(TYPES),
            constraints=self.some(lambda: self.pick(constraints), " ", 0),
        )

    def definitions(self):
        create = "CREATE {temp} TABLE {if_not_exists} {table} "
        flags = dict(if_not_exists=self.flag("IF NOT EXISTS"), temp=self.flag("TEMP"))
        name, table, if_exists = self.name(), self.table(), self.flag("IF EXISTS")
        operation = self.random.choice(
            [
                kind("AddColumn", "ADD COLUMN {name} {data_type}", name=name, data_type=self.pick(TYPES)),
                kind("DropColumn", "DROP {name}", name=name),
                kind("RenameColumn", "RENAME {old_name} TO {new_name}", old_name=name, new_name=self.name()),
            ]
        )
        return [
            lambda: kind("CreateView", "CREATE VIEW {name} AS {stmt}", name=name, stmt=self.select()),
            lambda: kind("DropView", "DROP VIEW {name}", name=name),
            lambda: kind(
                "CreateTable", create + "({columns})", table=table, columns=self.some(self.column_def), **flags
            ),
            lambda: kind("CreateTableAs", create + "AS {query}", table=table, query=self.query(), **flags),
            lambda: kind("DropTable", "DROP TABLE {if_exists} {table}", table=table, if_exists=if_exists),
            lambda: kind("AlterTable", "ALTER TABLE {table} {operation}", table=table, operation=operation),
            lambda: kind("TruncateTable", "TRUNCATE TABLE {table}", table=table),
            lambda: kind(
                "CreateIndex",
                "CREATE {unique} INDEX {if_not_exists} {name} ON t ({columns}) {index_type}",
                name=name,
                table="t",
                columns=self.names(),
                unique=self.flag("UNIQUE"),
                index_type=self.pick({"": None, "USING hash": "HASH"}),
                if_not_exists=flags["if_not_exists"],
            ),
            lambda: kind("DropIndex", "DROP INDEX {if_exists} {name} ON t", name=name, table="t", if_exists=if_exists),
            lambda: kind(
                "CreateFtsIndex",
                "CREATE FTS INDEX ON t {fields} WITH (cache_size = {cache_size}{lazy_load})",
                table="t",
                fields=self.maybe("({})", self.names),
                lazy_load=self.flag(", Lazy_Load = 1"),
                cache_size=self.pick({"500": 500, "big": 10000}),
            ),
        ]

    def overwrite(self, query):
        partition = self.maybe(
            "PARTITION ({})", lambda: self.some(lambda: pair("{} = {}", self.name(), self.value())), []
        )
        return kind(
            "InsertOverwrite",
            "INSERT OVERWRITE TABLE {table} {partition} {query}",
            table=self.table(),
            partition=partition,
            query=query,
        )

    def multi_insert(self):
        def branch():
            return self.overwrite(tagged("Select", self.select(False, {"Table": {"table": "src", "alias": "s"}})))

        return kind("HiveMultiInsert", "FROM src s {inserts}", inserts=self.some(branch, " "))

    def writes(self):
        insert = "INSERT INTO {table} {columns} "
        table, where = self.table(), lambda: self.maybe("WHERE {}", self.expr)
        target = dict(table=table, columns=self.maybe("({})", self.names))
        cell = lambda: self.any(lambda: tagged("Value", self.value()), lambda: Syntax("default", "Default"))
        values = self.some(lambda: self.some(cell), "), (")
        assignments = lambda: self.some(lambda: pair("{} = {}", self.name(), self.expr()))
        action = lambda: self.maybe("UPDATE SET {}", assignments)
        return [
            lambda: kind("Insert", insert + "VALUES ({values})", **target, values=values),
            lambda: kind(
                "InsertOnConflict",
                insert + "VALUES ({values}) ON CONFLICT ({conflict_columns}) DO {do_update}",
                **target,
                values=values,
                conflict_columns=self.names(),
                do_update=update if (update := action()).sql else Syntax("NOTHING", None),
            ),
            lambda: kind("InsertSelect", insert + "{query}", **target, query=self.query()),
            lambda: self.overwrite(self.query()),
            self.multi_insert,
            lambda: kind("Delete", "DELETE FROM {table} {where_clause}", table=table, where_clause=where()),
            lambda: kind(
                "Update",
                "UPDATE {table} SET {assignments} {where_clause}",
                table=table,
                assignments=assignments(),
                where_clause=where(),
            ),
        ]

    def short_statements(self):
        name = self.name()
        options = dict(
            format="CSV", options=self.pick({"(FORMAT csv)": [], "(Header, format CSV)": [["header", "true"]]})
        )
        by_name = {
            "Savepoint": "SAVEPOINT",
            "ReleaseSavepoint": "RELEASE SAVEPOINT",
            "RollbackToSavepoint": "ROLLBACK TO",
            "ResetVariable": "RESET VARIABLE",
        }
        by_table = {
            "AnalyzeTable": "ANALYZE TABLE",
            "Reindex": "REINDEX",
            "DropFtsIndex": "DROP FTS INDEX ON",
            "ShowColumns": "SHOW COLUMNS FROM",
            "Describe": "DESCRIBE",
        }
        units = {
            "COMMIT": "Commit",
            "ROLLBACK": "Rollback",
            "show Tables": "ShowTables",
            "SHOW DATABASES": "ShowDatabases",
            "SHOW FTS INDEXES": "ShowFtsIndexes",
        }
        return [
            *(Syntax(*unit) for unit in units.items()),
            *(kind(tag, sql + " {name}", name=name) for tag, sql in by_name.items()),
            *(kind(tag, sql + " {table}", table=name) for tag, sql in by_table.items()),
            kind("BeginTransaction", "BEGIN TRANSACTION {read_only}", read_only=self.flag("READ ONLY")),
            kind("CopyToParquet", "COPY {table} TO {file_path}", table=name, file_path=self.string()),
            kind("CopyFromParquet", "COPY {table} FROM {file_path}", table=name, file_path=self.string()),
            kind("CopyExport", "COPY t TO {file_path} {options}", table="t", file_path=self.string(), **options),
            kind("CopyImport", "COPY t FROM {file_path} {options}", table="t", file_path=self.string(), **options),
            kind("SetVariable", "SET VARIABLE {name} = {value}", name=name, value=self.value()),
            kind("Pragma", "PRAGMA {name} {arg}", name=name, arg=self.pick({"": None, "(t)": "t", "= 2.0": "2"})),
            kind("AlterFtsIndexDisable", "ALTER FTS INDEX ON {table} DISABLE", table=name),
            kind("AlterFtsIndexEnable", "ALTER FTS INDEX ON {table} ENABLE", table=name),
        ]

    def statement(self):
        makers = [
            *[self.query] * 8,
            *self.definitions(),
            *self.writes(),
            *[lambda: self.random.choice(self.short_statements())] * 8,
            lambda: kind("Explain", "EXPLAIN {analyze} {stmt}", stmt=self.query(), analyze=self.flag("ANALYZE")),
            lambda: kind(
                "Cte",
                "WITH {recursive} {name} {column_aliases} AS ({body}) {main}",
                name=self.name(),
                column_aliases=self.maybe("({})", self.names, []),
                body=self.query(),
                main=self.statement(),
                recursive=self.flag("RECURSIVE"),
            ),
        ]
        return self.any(*makers)
