#include "query/executor/statements/check_conditions.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <ranges>

#include "base/numbers.h"
#include "query/ast/forms.h"
#include "query/ast/operator_chains.h"
#include "query/ast/walk.h"
#include "query/expressions/bind.h"
#include "query/expressions/branches.h"
#include "query/expressions/casts.h"
#include "query/expressions/evaluate.h"
#include "query/expressions/functions/vectors.h"
#include "query/expressions/row_kernel.h"
#include "query/parser/parse.h"
#include "query/parser/tokens.h"

namespace quorvane {
namespace {

/// Distinguishes an error in the condition or in a row from one that aborts the whole statement.
bool is_about_input(const Error& error) {
  return error.kind() != ErrorKind::interrupted && error.kind() != ErrorKind::out_of_memory;
}

std::vector<std::string> names_in(const sql::SqlExpr& condition) {
  std::vector<std::string> names;
  sql::for_each_name(condition, [&](const sql::Name& name) { names.push_back(name.column); });
  return names;
}

std::vector<std::string> names_in(std::string_view condition) {
  try {
    return names_in(*sql::parse_condition(condition));
  } catch (const Error&) {
    return {};
  }
}

/// A row for which the condition cannot be computed passes, as one does for which it is NULL.
std::optional<int64_t> first_false(const BoundExpr& condition, const BatchScope& scope, RowSelection rows,
                                   CallContext& context) {
  ArrayPtr values;
  try {
    values = evaluate(condition, scope, rows, context);
  } catch (const Error& error) {
    if (!is_about_input(error)) throw;
    if (rows.count == 1) return std::nullopt;
    int64_t half = rows.count / 2;
    if (auto row = first_false(condition, scope, rows.slice(0, half), context)) return row;
    return first_false(condition, scope, rows.slice(half, rows.count - half), context);
  }
  const auto& truths = static_cast<const arrow::BooleanArray&>(*values);
  if (truths.false_count() == 0) return std::nullopt;
  int64_t row = 0;
  while (truths[row] != false) ++row;
  return rows[row];
}

template <class... Tests>
const sql::Name* column_tested(const sql::SqlExpr& test) {
  const sql::Name* column = nullptr;
  ((column = test.is<Tests>() ? &test.as<Tests>()->column : column), ...);
  return column;
}

BoundPtr refuse_subquery(const sql::SqlExpr& part) {
  if (sql::subquery_of(part)) throw Error{ErrorKind::invalid_input, "it can read only its own row, not a subquery"};
  return nullptr;
}

BoundPtr find_text_column(const sql::Name& name, std::span<const ScopeColumn> columns) {
  auto found = std::ranges::find(columns, name.column, &ScopeColumn::name);
  if (found == columns.end() || !is_text(*found->type)) return nullptr;
  return make_column(static_cast<int>(found - columns.begin()), found->type);
}

const sql::BinaryOp* as_comparison(const sql::SqlExpr& expr) {
  auto* chain = expr.as<sql::BinaryOp>();
  return chain && precedence_of(chain->rest.front().op) == sql::Precedence::Comparison ? chain : nullptr;
}

/// Returns the condition that both sides of a comparison hold numbers, if they are text columns, else null.
BoundPtr both_hold_numbers(const sql::BinaryOp& comparison, std::span<const ScopeColumn> columns) {
  std::vector<BoundPtr> sides;
  for (const sql::ExprPtr& side : {comparison.first, comparison.rest.front().operand}) {
    auto* column = sql::without_parens(*side).as<sql::Column>();
    if (!sides.emplace_back(column ? find_text_column(column->name, columns) : nullptr)) return nullptr;
  }
  return make_call(arrow::boolean(), std::move(sides), row_kernel([](Text left, Text right) {
                     return parse_number<double>(left) && parse_number<double>(right);
                   }));
}

/// A DECIMAL is stored as text, and the schema doesn't tell it from other text. So a test reads text columns as numbers
/// if it needs numbers, or if it compares two of them that both hold one.
BoundPtr bind_test(const sql::SqlExpr& test, std::span<const ScopeColumn> columns, const ExprBindHooks& hooks,
                   CallContext& context) {
  auto as_number = [&](const sql::Name& name, Place) {
    BoundPtr text = find_text_column(name, columns);
    return text ? make_cast(text, DataType::float64) : nullptr;
  };
  auto on_numbers = [&] {
    return bind_condition(test, columns, {.outside = refuse_subquery, .column = as_number}, context);
  };
  BoundPtr on_texts;
  try {
    on_texts = bind_condition(test, columns, hooks, context);
  } catch (const Error&) {
    return on_numbers();
  }
  const sql::BinaryOp* comparison = as_comparison(test);
  BoundPtr are_numbers = comparison ? both_hold_numbers(*comparison, columns) : nullptr;
  return are_numbers ? make_case({are_numbers}, {on_numbers(), on_texts}) : on_texts;
}

BoundPtr bind_check(const sql::SqlExpr& written, std::span<const ScopeColumn> columns, const TableSchema& schema,
                    CallContext& context) {
  ExprBindHooks inside_test{.outside = refuse_subquery};
  inside_test.column = [&](const sql::Name& name, Place) -> BoundPtr {
    const std::optional<int> number = find_column(columns, name);
    if (!number || !is_dimensionless_vector(schema.columns[*schema.column_index_by_name(columns[*number].name)]))
      return nullptr;
    return make_dimensionless_vector_column(*number);
  };
  ExprBindHooks hooks = inside_test;
  hooks.outside = [&](const sql::SqlExpr& part) {
    if (as_comparison(part) || part.is<sql::Between>()) return bind_test(part, columns, inside_test, context);
    const sql::Name* column = column_tested<sql::In, sql::Like, sql::Regexp>(part);
    if (!column) return refuse_subquery(part);
    // In a WHERE these three are false for a NULL text. Here that would make the column NOT NULL, so they are NULL.
    BoundPtr has_value = bind_condition(*sql::make_expr(sql::IsNull{*column, true}), columns, {}, context);
    return make_case({has_value}, {bind_test(part, columns, inside_test, context)});
  };
  bool is_flag =
      sql::without_parens(written).is<sql::Column>() && !columns.empty() && kind_of(*columns[0].type) == Kind::boolean;
  return (is_flag ? bind_expression : bind_condition)(written, columns, hooks, context);
}

RowCheck compile(std::string_view text, const TableSchema& schema, CallContext& context) {
  sql::ExprPtr written = sql::parse_condition(text);
  std::vector<std::string> names = names_in(*written);
  std::vector<int> positions;
  std::vector<ScopeColumn> columns;
  for (int position = 0; position < std::ssize(schema.columns); ++position) {
    const Column& column = schema.columns[position];
    if (!std::ranges::count(names, column.name)) continue;
    positions.push_back(position);
    columns.push_back({.name = column.name, .shown_as = column.name, .type = column.arrow_type()});
  }
  return {positions, [condition = bind_check(*written, columns, schema, context), &context](const BatchPtr& rows) {
            return rows->num_rows() == 0 ? std::nullopt
                                         : first_false(*condition, BatchScope(*rows), {0, rows->num_rows()}, context);
          }};
}

std::string spelling_of(std::string_view name) {
  bool is_word = std::ranges::all_of(name, [](char c) { return is_ascii_letter(c) || is_ascii_digit(c) || c == '_'; });
  if (is_word && names_in(name) == std::vector{std::string(name)}) return std::string(name);
  char quote = name.find('"') == name.npos ? '"' : '`';
  return concat(quote, name, quote);
}

}  // namespace

std::optional<RowCheck> compile_check(std::string_view condition, const TableSchema& schema, CallContext& context) {
  try {
    return compile(condition, schema, context);
  } catch (const Error& error) {
    if (!is_about_input(error)) throw;
    return std::nullopt;
  }
}

void require_usable_check(const Column& column, const TableSchema& schema, CallContext& context) {
  if (!column.constraints.check) return;
  try {
    compile(*column.constraints.check, schema, context);
  } catch (const Error& error) {
    throw Error{error.kind(), "Invalid CHECK on column '", column.name, "': ", error.what()};
  }
}

bool check_reads(std::string_view condition, std::string_view column) {
  return std::ranges::count(names_in(condition), column) > 0;
}

std::string rename_in_check(const std::string& condition, std::string_view from, std::string_view to) {
  if (!check_reads(condition, from)) return condition;
  // The same word may be a function, a type or a pattern. A token is the column if renaming it renames one.
  std::string renamed = condition;
  std::vector<sql::Token> tokens = sql::tokenize_sql(condition);
  for (sql::Token token : tokens | std::views::reverse) {
    if (token.kind != sql::TokenKind::Identifier ? token.spelling(condition) != from
                                                 : sql::token_name(condition, token) != from)
      continue;
    std::string tried = std::string(renamed).replace(token.start, token.end - token.start, spelling_of(to));
    if (std::ranges::count(names_in(tried), to) > std::ranges::count(names_in(renamed), to)) renamed = std::move(tried);
  }
  if (check_reads(renamed, from))
    throw Error{
        ErrorKind::invalid_input, "Cannot rename column '", from, "': CHECK (", condition, ") cannot name '", to, "'"};
  return renamed;
}

}  // namespace quorvane
