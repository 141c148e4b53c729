"""Texts with what they parse to."""


def default(expression):
    return f"CREATE TABLE t (a INT DEFAULT {expression})"


def where(condition):
    return f"SELECT * FROM t WHERE {condition}"


# Each text with a piece of its JSON.
TREES = [
    ("SET VARIABLE v = 1e20", '{"Float64":1e20}'),
    ("SET VARIABLE v = 0.000015", '{"Float64":1.5e-5}'),
    ("SET VARIABLE v = -0.0", '{"Float64":-0.0}'),
    ("SET VARIABLE v = 1e15", '{"Float64":1000000000000000.0}'),
    ("SET VARIABLE v = 1e999", '{"Float64":null}'),
    ("INSERT INTO t DEFAULT VALUES", '{"Insert":{"table":"t","columns":[],"values":[[]]}}'),
    (
        "INSERT INTO t VALUES ('SELECT stack(1, 2) AS (x); --')",
        '[[{"Value":{"String":"SELECT stack(1, 2) AS (x); --"}}]]',
    ),
    ("CREATE TABLE t;", '{"CreateTable":{"table":"t","columns":[],"if_not_exists":false,"temp":false}}'),
    ("CREATE FTS INDEX ON d", '{"table":"d","fields":null,"lazy_load":false,"cache_size":10000}'),
    ("COPY t TO 'OUT.TSV'", '{"CopyExport":{"table":"t","file_path":"OUT.TSV","format":"CSV","options":[]}}'),
    ("COPY t FROM 'a.ndjson'", '"format":"JSON"'),
    (
        "COPY t TO 'a' (Skip 2, sep '|', header false)",
        '"PARQUET","options":[["skip","2"],["sep","|"],["header","false"]]',
    ),
    (
        "WITH RECURSIVE a AS (COMMIT), b AS (ROLLBACK) SHOW TABLES",
        '{"Cte":{"name":"a","column_aliases":[],"body":"Commit","main":{"Cte":{"name":"b","column_aliases":[],'
        '"body":"Rollback","main":"ShowTables","recursive":true}},"recursive":true}}',
    ),
    # Types
    ("CREATE TABLE t (a REAL)", '"Float64"'),
    ("CREATE TABLE t (a DECIMAL(10, 2))", '"String"'),
    ("CREATE TABLE t (a VECTOR)", '"Binary"'),
    *(
        (f"SELECT CAST(a AS {name})", f'"data_type":"{kind}"')
        for name, kind in [
            ("REAL", "Float32"),
            ("INT8", "Int64"),
            ("int64", "Int64"),
            ("FLOAT32", "Float32"),
            ("FLOAT64", "Float64"),
            ("NUMERIC", "Decimal"),
            ("geometry", "String"),
            ('""', "String"),
        ]
    ),
    # Select items
    ("SELECT a First FROM t", '{"ColumnAlias":{"column":"a","alias":"first"}}'),
    ("SELECT count(DISTINCT a) n", '{"Aggregate":{"func":"Count","column":"a","distinct":true,"alias":"n"}}'),
    ("SELECT SUM(2.0)", '"column":"2.0"'),
    ("SELECT sum(-a)", '{"Expression":{"expr":{"Function":{"name":"SUM","args":[{"UnaryOp"'),
    ("SELECT count(DISTINCT -a)", '{"Expression":{"expr":{"Function":{"name":"COUNT_DISTINCT"'),
    ("SELECT if(a)", '{"Function":{"name":"IF"'),
    ("SELECT (IF(a))", '{"Function":{"name":"if"'),
    (
        "SELECT count(1) OVER (ROWS PRECEDING)",
        '{"WindowFunction":{"name":"COUNT","args":["1"],"partition_by":[],"order_by":[],"alias":null,"wrapper":null,'
        '"frame":{"rows":true,"start":{"Preceding":0},"end":"CurrentRow"}}}',
    ),
    (
        "SELECT lag(x, 1, -1) OVER ()",
        '"args":["x","Int64(1)"],"partition_by":[],"order_by":[],"alias":null,"wrapper":{"Window"',
    ),
    ("SELECT lag(x, 1, 'a\"\t\x01') OVER ()", '"wrapper":{"Window"'),
    ("SELECT coalesce(avg(x) OVER (), 0)", '{"WindowFunction":{"name":"AVG","args":["x"]'),
    ("SELECT SUM(x) OVER () * 100", '"wrapper":{"BinaryOp":{"left":{"Window":{"name":"SUM"'),
    ("SELECT SUM(x) OVER () - AVG(x) OVER ()", '{"Expression":{"expr":{"BinaryOp":{"left":{"Window"'),
    ("SELECT ((SELECT SUM(x) OVER ()))", '"columns":[{"Expression":{"expr":{"Paren"'),
    # Names that look like something else
    ('SELECT COUNT("2023"), "2023"', r'"column":"\"2023\"","distinct":false,"alias":null}},{"Column":"2023"}'),
    ('SELECT `a"b`, `"a"`, `".".`.x', r'{"Column":"a\"b"},{"Column":"\"\"\"a\"\"\""}'),
    ('SELECT a ORDER BY "COUNT(*)", count, COUNT()', r'"column":"\"COUNT(*)\""'),
    ("SELECT a FROM t ORDER BY count DESC", '{"column":"count","descending":true,"nulls_first":null,"expr":null}'),
    (
        "SELECT a FROM t ORDER BY COUNT(DISTINCT x)",
        '"column":"COUNT(DISTINCT x)","descending":false,"nulls_first":null,"expr":{',
    ),
    ("SELECT a FROM t ORDER BY SUM(a * b)", '"column":"SUM(a * b)","descending":false,"nulls_first":null,"expr":{'),
    (
        "SELECT a FROM t ORDER BY (a + 1 > CAST(f(b, 'x') AS DOUBLE))",
        r'"(a + Int64(1) ? CAST(F(b, String(\"x\")) AS Float64))"',
    ),
    ("SELECT a FROM t ORDER BY -x", r'"column":"UnaryOp { op: Minus, expr: Column(\"x\") }"'),
    ("SELECT a FROM t GROUP BY a, upper(b)", '"group_by":["a","UPPER(b)"],"group_by_exprs":[null,{"Function"'),
    # Clauses
    ("SELECT a FROM t GROUP BY a WITH rollup", '"window_row_number_limit":null,"grouping":"ROLLUP"}'),
    ("SELECT a FROM t GROUP BY CUBE(a, b)", '"grouping":"CUBE"'),
    (
        "SELECT a FROM t GROUP BY a GROUPING SETS ((a), ()) HAVING b",
        '"having":{"Column":"b"},"order_by":[],"limit":null,'
        '"offset":null,"window_row_number_limit":null,"grouping":"GROUPING SETS"}',
    ),
    ("SELECT * FROM t wh", '"alias":"wh"'),
    ('SELECT * FROM t "anti" JOIN u ON a', '"alias":"anti"'),
    ("SELECT * FROM t JOIN u lateral ON a", '"alias":"lateral"'),
    ("SELECT * FROM topk_distance", '{"Table":{"table":"topk_distance"'),
    ("SELECT * FROM t JOIN (SELECT a FROM u ORDER BY a LIMIT 1) s ON a", '"limit":1'),
    # CHECK and DEFAULT
    ("CREATE TABLE t (a INT CHECK (\n a > 0 /* ) */ AND (b < 1) ))", '{"Check":"a > 0 /* ) */ AND (b < 1)"}'),
    (default("0 NOT NULL"), '[{"Default":{"Int64":0}},"NotNull"]'),
    (default("((NOW()))"), '{"DefaultFunction":"CurrentTimestamp"}'),
    (default("current_date"), '{"DefaultFunction":"CurrentDate"}'),
    (default("UNIX_TIMESTAMP()"), '{"DefaultFunction":"UnixTimestamp"}'),
    *(
        (default(expression), f'{{"Default":{value}}}')
        for expression, value in [
            ("(1 + 2) * 3 - -(-5)", '{"Int64":4}'),
            ("7 / 2", '{"Float64":3.5}'),
            ("-7 % 4 + ABS(-0.5)", '{"Float64":-2.5}'),
            ("(-9223372036854775807 - 1) % -1", '{"Int64":0}'),
            ("CONCAT(UPPER('a'), 1, NULL, lcase('B'))", '{"String":"A1nullb"}'),
            ("UNIX_TIMESTAMP('1970-01-02 00:01')", '{"Int64":86460}'),
            ("CAST('42' AS SMALLINT)", '{"Int64":42}'),
            ("CAST('1e3' AS FLOAT)", '{"Float64":1000.0}'),
            ("CAST('Yes' AS BOOL)", '{"Bool":true}'),
            ("CAST(2.5 AS BOOL)", '{"Bool":false}'),
            ("CAST('2024-03-05 10:20:00' AS TIMESTAMP)", '{"Timestamp":1709634000000000}'),
            ("CAST(CAST('1970-01-03T10:20' AS DATE) AS TIMESTAMP)", '{"Timestamp":172800000000}'),
            ("CAST(CAST(-1 AS TIMESTAMP) AS DATE)", '{"Date":-1}'),
            ("CAST(CAST(1 AS DATE) AS TEXT)", '{"String":"1970-01-02"}'),
        ]
    ),
]

# Texts that give the same trees.
SYNONYMS = [
    ("", " ;; -- nothing\n/*/ at all */"),
    ("SELECT 1 SELECT 2", "SELECT 1; SELECT 2;"),
    ("DESC t", "describe table t"),
    ('"SHOW" COLUMNS t', "SHOW COLUMNS FROM t"),
    ("ROLLBACK TO SAVEPOINT s RELEASE s", "ROLLBACK TO s; RELEASE SAVEPOINT s"),
    ("CREATE TABLE TEMPORARY t (a INT)", "CREATE TEMP TABLE t (a INTEGER)"),
    ("SELECT a, FROM t", "SELECT a FROM t"),
    ("SELECT 1 AS FROM t", "SELECT 1 FROM t"),
    ("SELECT a FROM t DISTRIBUTE BY b SORT BY a", "SELECT a FROM t ORDER BY a"),
    ("SELECT a FROM t SORT BY b ORDER BY a NULLS", "SELECT a FROM t ORDER BY a"),
    ("SELECT 1 UNION SELECT 2 ORDER BY 1", "SELECT 1 UNION SELECT 2 AS ORDER BY 1 ASC"),
    (where("1AND 2.e0OR count()"), where("1 AND 2.0 OR COUNT(*)")),
    (where('a LIKE "x%"'), where("a LIKE 'x%'")),
    (where("f(a) NOT REGEXP 'x'"), where("NOT REGEXP_LIKE(f(a), 'x')")),
    (where("a AND -b BETWEEN 1 AND 2 AND c"), where("a AND -b >= 1 AND -b <= 2 AND c")),
    (where("-b NOT BETWEEN 1 AND 2 OR c"), where("-b < 1 OR -b > 2 OR c")),
    (where("CASE a WHEN 1 THEN b WHEN 2 THEN c END"), where("CASE WHEN a = 1 THEN b WHEN a = 2 THEN c END")),
    (
        "SELECT * FROM t LATERAL VIEW json_tuple(j, 'a', 'b') v AS x, y",
        "SELECT * FROM t LATERAL VIEW STACK(1, GET_JSON_OBJECT(j, '$.a'), GET_JSON_OBJECT(j, '$.b')) v AS x, y",
    ),
    (
        "SELECT * FROM t LATERAL VIEW inline(array(named_struct('a', 1, 'b', c))) v AS x, y",
        "SELECT * FROM t LATERAL VIEW STACK(1, 1, c) v AS x, y",
    ),
    ("SELECT stack(1, a, count(*)) AS (x, Count)", "SELECT a x, COUNT(*) count"),
    (
        "select STACK (2, 'a', -1, 'b', 2.5) as (k, v), id FROM t WHERE c ORDER BY k LIMIT 1",
        "SELECT 'a' k, CAST(-1 AS DOUBLE) v, id FROM t WHERE c "
        "UNION ALL SELECT 'b' k, CAST(2.5 AS DOUBLE) v, id FROM t WHERE c ORDER BY k LIMIT 1",
    ),
    (
        "SELECT 0 UNION ALL SELECT stack(2, 1, 2) AS (x) EXCEPT SELECT stack(2, a, 4.0) AS (x)",
        "SELECT 0 UNION ALL SELECT 1 x UNION ALL SELECT 2 x "
        "EXCEPT SELECT * FROM (SELECT a x UNION ALL SELECT 4.0 x) query",
    ),
]

# Each text with its message. The message of a text with a ▸ also says where that stands.
ERRORS = [
    # Tokens
    ("SELECT 'abc''", "Syntax error at byte 7: Unterminated string literal"),
    ('SELECT "a', "Syntax error at byte 7: Unterminated double-quoted identifier"),
    ("SELECT `a", "Syntax error at byte 7: Unterminated backtick-quoted identifier"),
    ("SELECT /*/", "Unterminated block comment /* ... */"),
    *(
        (f"SELECT {number}", f"Syntax error at byte 7: Invalid number: {number}")
        for number in ["9_223372036854775808", "0x1F", "1e", "1__0", "2.5abc"]
    ),
    *(
        (f"SELECT {text}", f"Syntax error at byte 7: Unexpected character: {text[0]}")
        for text in ["é", "$1", "$", "! b", "\v", "#"]
    ),
    # Positions and suggestions
    (
        "SELECT a\nFROM t\nWHRE a > 1",
        "Syntax error at 3:1 (pos 16): Expected SQL statement (did you mean WHERE?) (near: SELECT a FROM t WHRE a > 1)",
    ),
    (
        "SELECT\r\n'ääääääääääääääääääää' ) 'öööööööööööööööööööö'",
        "Syntax error at 2:24 (pos 51): Expected SQL statement (near: ääääääääääääää' ) 'ööööööööööööö)",
    ),
    ("▸SELECTT 1", "Expected SQL statement (did you mean SELECT?)"),
    ("DELETE ▸form t", 'Expected From, got Identifier("form") (did you mean FROM?)'),
    ("▸wehre", "Expected SQL statement (did you mean WHERE?)"),
    ("▸xyzzy", "Expected SQL statement"),
    ("▸(SELECT 1)", "Expected SQL statement"),
    ("TRUNCATE ▸$v", 'Expected Table, got Variable("v")'),
    ("TRUNCATE ▸3.", "Expected Table, got FloatLit(3.0)"),
    ("TRUNCATE ▸'\"\\\n\x01'", r'Expected Table, got StringLit("\"\\\n\u{1}")'),
    ("TRUNCATE ▸columns", "Expected Table, got ColumnsKw"),
    # Expressions
    (where("a = b ▸= c"), "Expected SQL statement"),
    (where("a NOT ▸IS NULL"), "Expected LIKE/IN/BETWEEN/REGEXP after NOT"),
    (where("a IN (▸+1)"), "Expected RParen, got Plus"),
    (where("(a▸"), "Expected RParen, got Eof"),
    (where("f(a) LIKE 'x'"), "LIKE requires column on left side"),
    (where("1 IN (1)"), "IN requires column on left side"),
    (where("(a) IS NULL"), "IS NULL requires column on left side"),
    (where("a LIKE other"), "LIKE pattern must be a string literal"),
    (where("a REGEXP `other`"), "REGEXP pattern must be a string literal"),
    (where("t. 1"), "Expected identifier after '.'"),
    (where("sum(*)"), "Unexpected token in expression: Star"),
    (where("EXISTS (1)"), "EXISTS requires a SELECT subquery"),
    (where("CAST(a AS 5)"), "Expected type name after AS in CAST(), got IntLit(5)"),
    (where("[1, 'a']"), 'Array literal must contain numbers, got StringLit("a")'),
    (where("MATCH(a)"), 'MATCH() requires a string literal, got Identifier("a")'),
    (where("fts_score(1)"), "FTS_SCORE() accepts no argument or one string literal, got IntLit(1)"),
    (where("SUM(DISTINCT a)"), "DISTINCT in expression aggregates is only supported for COUNT"),
    (where("explode_rename(a, 'b')"), "explode_rename: requires at least 2 column name arguments"),
    (where("explode_rename(a, 1)"), "explode_rename: column names must be string literals, got IntLit(1)"),
    (where("topk_distance(a, b)"), "topk_distance: second argument must be an array literal [f1, f2, ...]"),
    (where("topk_distance(a, [], 1.5)"), "topk_distance: third argument must be integer k, got FloatLit(1.5)"),
    (where("topk_distance(a, [], 1, 2)"), "topk_distance: fourth argument must be a metric string, got IntLit(2)"),
    # Windows
    ("SELECT f(x)[0] OVER ()", "OVER must follow a function call"),
    ("SELECT COUNT(DISTINCT x) OVER ()", "COUNT(DISTINCT ...) is not supported in window functions"),
    ("SELECT (COUNT(DISTINCT x) OVER ())", "COUNT(DISTINCT ...) is not supported in window functions"),
    ("SELECT SUM(a * b) OVER ()", "Complex aggregate arguments in window functions are not supported"),
    ("SELECT f() OVER (PARTITION BY 1)", "Expected column name"),
    ("SELECT f() OVER (ROWS 3)", "Expected PRECEDING or FOLLOWING in window frame bound, got RParen"),
    ("SELECT f() OVER (ROWS UNBOUNDED AFTER)", "Expected PRECEDING or FOLLOWING after UNBOUNDED, got after"),
    ("SELECT f() OVER (ROWS CURRENT)", "Expected ROW after CURRENT, got RParen"),
    ("SELECT f() OVER (ROWS -)", "Expected a number after '-' in window frame bound, got RParen"),
    # Select items
    ("SELECT ▸first FROM t", "Expected column list after SELECT"),
    ("SELECT a AS FROM t", "Expected alias after AS"),
    ("SELECT a ▸> 1", "Expected SQL statement"),
    ("SELECT IF(a, 1, 0) ▸+ 1", "Expected SQL statement"),
    ("SELECT count ▸FROM t", "Expected LParen, got From"),
    ("SELECT COUNT(1 ▸+ 2)", "Expected RParen, got Plus"),
    ("SELECT SUM(DISTINCT ▸*)", "COUNT(DISTINCT *) is not supported"),
    ("SELECT SUM(DISTINCT ▸a)", "DISTINCT is only supported for COUNT"),
    ("SELECT left ▸FROM t", "Expected '(' after function name"),
    ("SELECT COLUMNS(▸a)", "COLUMNS requires a string literal pattern"),
    ("SELECT stack(0, 1) AS (x)", "STACK expected 0 values for 0 rows and 1 columns, got 1"),
    ("SELECT stack(2, 1, 2, 3) AS (x)", "STACK expected 2 values for 2 rows and 1 columns, got 3"),
    ("SELECT stack(99999999999999999999, 1) AS (x)", "STACK row count must be positive"),
    # Sources
    ("SELECT * FROM db. ▸WHERE a", "Expected identifier"),
    ("SELECT * FROM 1", "Expected table name after FROM"),
    ("SELECT * FROM (▸t)", "Expected SELECT after FROM ("),
    ("SELECT * FROM (SELECT 1)", "Derived table in FROM requires an alias"),
    ("SELECT * FROM (SELECT a FROM t ▸ORDER BY a) s", "Expected RParen, got Order"),
    ("SELECT * FROM Read_Csv(1)", "Expected file path string in Read_Csv(), got IntLit(1)"),
    ("SELECT * FROM read_json('f', a = NULL)", "Expected option value, got Null"),
    ("SELECT * FROM a ▸ANTI JOIN b ON x", "ANTI JOIN is not supported; write LEFT ANTI JOIN"),
    ("SELECT * FROM (SELECT 1) ▸semi JOIN b ON x", "SEMI JOIN is not supported; write LEFT SEMI JOIN"),
    ("SELECT * FROM a, b ▸NATURAL LEFT JOIN c ON x", "NATURAL JOIN is not supported; write the condition after ON"),
    ("SELECT * FROM 'f' x ▸ASOF JOIN b ON x", "ASOF JOIN is not supported; write the condition after ON"),
    ("SELECT * FROM a JOIN b ▸USING (k)", "Expected On, got Using"),
    ("SELECT * FROM a JOIN 1", "Expected table name after JOIN"),
    ("SELECT * FROM a JOIN (b)", "Expected SELECT inside JOIN subquery parentheses"),
    ("SELECT * FROM a JOIN (SELECT 1) ON x", "JOIN subquery requires an alias"),
    *(
        (f"SELECT * FROM t LATERAL VIEW {generator} v AS a, b", message)
        for generator, message in [
            ("json_tuple(j, k)", "JSON_TUPLE keys must be string literals"),
            ("json_tuple(j)", "JSON_TUPLE key/alias count mismatch"),
            ("stack(0, 1)", "STACK requires a positive row count, got IntLit(0)"),
            ("stack(2, 1, 2, 3)", "STACK expected 4 values, got 3"),
            ("inline(array(1))", "INLINE currently requires ARRAY(NAMED_STRUCT(...))"),
            ("inline(array(named_struct('a', 1)))", "INLINE struct field/alias count mismatch"),
            ("unnest(a)", "Unsupported LATERAL VIEW function UNNEST"),
        ]
    ),
    # Clauses
    ("SELECT a FROM t GROUP BY 1", "Expected column name or expression in GROUP BY"),
    ("SELECT a FROM t GROUP BY a GROUPING (a)", "Expected SETS after GROUPING"),
    ("SELECT a FROM t GROUP BY a GROUPING SETS ((a)", "Unterminated GROUPING SETS clause"),
    ("SELECT a FROM t ORDER BY 2 ▸+ x", "Expected SQL statement"),
    ("SELECT a FROM t ORDER BY COUNT(x▸", "Expected RParen, got Eof"),
    ("SELECT a FROM t LIMIT -1", "Expected number after LIMIT"),
    ("SELECT a FROM t OFFSET a", "Expected number after OFFSET"),
    ("SELECT a FROM t OFFSET 3 ▸LIMIT 2", "Expected SQL statement"),
    ("SELECT 1 UNION ▸(SELECT 2)", "Expected SELECT after set operation"),
    # Definitions
    ("CREATE UNIQUE ▸TABLE t (a INT)", "Expected INDEX after CREATE UNIQUE"),
    ("CREATE ▸OR REPLACE VIEW v AS SELECT 1", "Expected TABLE, VIEW, or INDEX after CREATE"),
    ("CREATE TABLE t ▸SELECT 1", "Expected '(' or AS after the name of the table"),
    ("CREATE VIEW v AS ▸WITH", "Expected SELECT after AS"),
    ("CREATE VIEW v AS SELECT 1 ▸UNION SELECT 2", "Expected SQL statement"),
    ("CREATE FTS ON t", "Expected INDEX after CREATE FTS, got On"),
    ("CREATE FTS INDEX ON t WITH (a = 'yes')", 'Expected value in WITH options, got StringLit("yes")'),
    ("ALTER FTS INDEX ON t", "Expected ENABLE or DISABLE after ALTER FTS INDEX ON table, got Eof"),
    ("DROP ▸t", "Expected TABLE, VIEW, or INDEX after DROP"),
    ("DROP VIEW ▸IF EXISTS v", "Expected identifier"),
    ("ALTER TABLE t ▸MODIFY a INT", "Expected ADD, DROP, or RENAME"),
    *(
        (f"CREATE TABLE t ({column}", message)
        for column, message in [
            ("a ▸5)", "Expected data type"),
            ("a int8▸)", "Unknown data type: int8"),
            ("a VARCHAR▸(20))", "Expected RParen, got LParen"),
            ("a INT, PRIMARY KEY ▸(a))", "Unknown data type: KEY"),
            ("a INT NOT ▸)", "Expected NULL after NOT"),
            ("a INT PRIMARY ▸)", "Expected KEY after PRIMARY"),
            ("a INT REFERENCES u ▸k)", "Expected '(' after REFERENCES table"),
            ("a INT REFERENCES u (k▸, l))", "Expected ')' after REFERENCES column"),
            ("a INT CHECK ▸a)", "Expected '(' after CHECK"),
            ("a INT CHECK (a > 0▸", "Unclosed CHECK expression"),
            ("a INT CHECK (a > 0 ▸1))", "Expected RParen, got IntLit(1)"),
            ("a INT CHECK (a >))", "Unexpected token in expression: RParen"),
        ]
    ),
    *(
        (default(expression), message)
        for expression, message in [
            ("NOW() ▸+ 1", "Expected RParen, got Plus"),
            ("(NOW() + 1)", "Unsupported function 'NOW' in DEFAULT expression"),
            ("lower('A', 'B')", "Unsupported function 'lower' in DEFAULT expression"),
            ("t.price", "DEFAULT expression cannot reference column 't.price'"),
            ("(SELECT 1)", "DEFAULT expression cannot contain subqueries"),
            ("NOT true", "Unsupported DEFAULT expression; only row-independent constant expressions are allowed"),
            ("-'a'", 'DEFAULT unary minus requires numeric literal, got String("a")'),
            ("'a' + 1", "DEFAULT binary expression requires numeric operands"),
            ("1 = 1", "DEFAULT expression only supports arithmetic operators"),
            ("1 / 0", "DEFAULT expression division by zero"),
            ("7 % 0", "DEFAULT expression modulo by zero"),
            ("1.5 % 1", "DEFAULT modulo requires integer operands"),
            ("9223372036854775807 + 1", "DEFAULT expression overflows"),
            ("ABS(-9223372036854775807 - 1)", "DEFAULT expression overflows"),
            ("ABS('a')", "ABS() in DEFAULT requires numeric argument"),
            ("UNIX_TIMESTAMP(1)", "UNIX_TIMESTAMP() in DEFAULT requires a string argument"),
            ("CAST(1.5 AS INT)", "Invalid DEFAULT integer cast"),
            ("CAST('x' AS DOUBLE)", "Invalid DEFAULT float cast"),
            ("CAST('2024-03-05 junk' AS DATE)", "Invalid DEFAULT DATE literal"),
            ("CAST(4294967296 AS DATE)", "Invalid DEFAULT DATE cast"),
            ("CAST(CAST(2000000000 AS DATE) AS TIMESTAMP)", "Invalid DEFAULT TIMESTAMP cast"),
            ("CAST(1 AS JSON)", "Unsupported DEFAULT cast target: JSON"),
        ]
    ),
    # Writes
    ("INSERT INTO t VALUES (1 ▸+ 1)", "Expected RParen, got Plus"),
    ("INSERT INTO t VALUES ($v)", 'Expected literal value, got Variable("v")'),
    ("INSERT INTO t VALUES (-'x')", "Expected number after '-', got StringLit(\"x\")"),
    ("INSERT INTO t VALUES ([1, NULL])", "Expected number in array literal, got Null"),
    ("INSERT INTO t (a) ▸DEFAULT VALUES", "INSERT DEFAULT VALUES cannot use a column list"),
    ("INSERT INTO t VALUES (1) ON DUPLICATE ▸KEY", "Expected CONFLICT after ON"),
    ("INSERT INTO t VALUES (1) ON CONFLICT (a) x ▸y", "Expected DO after conflict target"),
    ("INSERT INTO t VALUES (1) ON CONFLICT (a) DO x▸", "Expected UPDATE or NOTHING after DO"),
    ("INSERT OVERWRITE t VALUES (1)", "INSERT OVERWRITE requires SELECT or WITH query"),
    ("FROM s SELECT x", "Expected INSERT after Hive multi-table FROM"),
    ("FROM s INSERT INTO t", "Hive multi-table INSERT requires OVERWRITE"),
    ("FROM s INSERT OVERWRITE t WITH", "Hive multi-table INSERT requires SELECT"),
    ("FROM s INSERT OVERWRITE t SELECT x ▸FROM u", "A branch of a multi-table INSERT cannot have its own FROM"),
    ("UPDATE t SET t▸.a = 1", "Expected Eq, got Dot"),
    ("COPY t 'x'", "Expected TO or FROM after COPY table"),
    ("COPY t onto 'x'", "Expected TO or FROM in COPY statement"),
    ("COPY t TO x", "Expected file path string after COPY table TO/FROM"),
    ("COPY t TO 'x' (HEADER ▸= true)", "Expected RParen, got Eq"),
    # The rest
    ("BEGIN READ WRITE▸", "Expected ONLY after READ"),
    ("COMMIT ▸TRANSACTION", "Expected SQL statement"),
    ("SET x ▸= 1", "Expected VARIABLE after SET"),
    ("RESET x▸", "Expected VARIABLE after RESET"),
    ("SHOW INDEXES", 'Expected TABLES, DATABASES, COLUMNS, or FTS after SHOW, got Identifier("INDEXES")'),
    ("PRAGMA x = ▸-1", "Expected SQL statement"),
    ("EXPLAIN ANALYZE ▸TABLE t", "Expected SQL statement"),
]
