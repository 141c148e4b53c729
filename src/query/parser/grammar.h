// The rules of the recursive-descent parser that more than one file needs. A rule starts on the first token of what it
// reads and stops on the first token after it; its caller checks what follows.
#pragma once

#include "query/ast/statement.h"
#include "query/parser/parser.h"

namespace quorvane::sql {

// Names and literals.

/// Reads t or db.t.
std::string parse_table_name(Parser&);
/// Reads (a, b), or nothing unless a parenthesis follows.
std::optional<std::vector<std::string>> accept_identifier_list(Parser&);
/// Reads (a, b).
std::vector<std::string> parse_identifier_list(Parser&);
/// Reads identifiers with dots between them.
Name parse_column_path(Parser&);
std::vector<Name> parse_column_list(Parser&);
/// Reads a literal as VALUES takes it: also a negative number, and [1, 2] as the bytes of a vector.
Value parse_literal_value(Parser&);
/// Reads the value of a setting as text, if it is an identifier or a literal of one of these kinds.
std::optional<std::string> accept_setting(Parser&, std::initializer_list<TokenKind> literals);

// Expressions.

ExprPtr parse_expr(Parser&);
/// Reads an expression without comparisons and logical operators outside parentheses.
ExprPtr parse_arithmetic(Parser&);
/// Reads the rest of such an expression after its first operand.
ExprPtr continue_arithmetic(Parser&, ExprPtr first);
/// Reads the arguments of a call and its subscripts, after its name.
ExprPtr parse_function_call(Parser&, std::string name);
/// Returns the call as a Window if OVER follows, else as it is.
ExprPtr parse_over_clause(Parser&, ExprPtr call);
/// Reads the arguments of TOPK_DISTANCE, without their parentheses.
TopkDistance parse_topk_arguments(Parser&);
/// Reads BY and the items after it, which may be none.
std::vector<OrderByClause> parse_order_by_list(Parser&);
/// Reads an expression of ORDER BY or GROUP BY, which is stored along with its display text.
ExprPtr parse_key_expr(Parser&);

// Queries.

/// Reads SELECT with set operations, without the ORDER BY, LIMIT and OFFSET behind them.
SqlStatement parse_set_operations(Parser&);
/// Reads SELECT with set operations and all clauses.
SqlStatement parse_query(Parser&);
/// Reads one SELECT with all clauses.
Node<SelectStatement> parse_select(Parser&);
/// Reads one SELECT up to ORDER BY. It has no FROM of its own if a source is given. The result is a
/// UnionStatement for SELECT stack(...).
SqlStatement parse_select_body(Parser&, const FromItem* source = nullptr);
/// Reads the clauses after WHERE up to ORDER BY.
void parse_grouping_clauses(Parser&, SelectStatement&);
void parse_order_and_limit(Parser&, SelectStatement&);
/// Reads items up to the first token that starts none.
std::vector<SelectColumn> parse_select_items(Parser&);
/// Reads an alias of a select item, which may be one of some keywords.
Alias accept_alias_name(Parser&);
/// Reads stack(n, values) AS (names), and returns the items of each row.
std::vector<std::vector<SelectColumn>> parse_stack_rows(Parser&);
FromItem parse_from_item(Parser&);
/// Reads the joins and then the lateral views.
std::vector<JoinClause> parse_joins(Parser&);
/// Reads what follows LATERAL.
FromItem parse_lateral_view(Parser&);

// Statements. From `parse_create` on, a rule starts after the statement's first word.

SqlStatement parse_statement(Parser&);
Node<SqlStatement> parse_inner_statement(Parser&);
SqlStatement parse_create(Parser&);
SqlStatement parse_drop(Parser&);
SqlStatement parse_alter(Parser&);
SqlStatement parse_truncate(Parser&);
SqlStatement parse_insert(Parser&);
SqlStatement parse_multi_insert(Parser&);
SqlStatement parse_update(Parser&);
SqlStatement parse_delete(Parser&);
SqlStatement parse_copy(Parser&);

// Columns and types.

ColumnDef parse_column_def(Parser&);
DataType parse_data_type(Parser&);
/// Returns text for a name that it doesn't know.
DataType cast_type_from_name(std::string_view);
/// Computes a DEFAULT expression, which must be constant.
Value fold_default_expr(const SqlExpr&);

}  // namespace quorvane::sql
