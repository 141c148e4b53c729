#include "query/ast/stored_form.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"
#include "query/ast/print.h"
#include "query/ast/walk.h"

namespace quorvane::sql {
namespace {

std::string in_quotes(std::string_view part) {
  std::string text = "\"";
  for (const char character : part) text.append(character == '"' ? 2 : 1, character);
  return text + '"';
}

/// Reads one part of a name and leaves the text at the dot behind it, or empty.
std::string take_name_part(std::string_view& text) {
  std::string part;
  for (size_t at = 1; text.starts_with('"') && at < text.size(); part += text[at++]) {
    if (text[at] != '"') continue;
    if (++at == text.size() || text[at] == '.') {
      text.remove_prefix(at);
      return part;
    }
  }
  part = text.substr(0, text.find('.'));
  text.remove_prefix(part.size());
  return part;
}

/// Returns what stands between `open` and `close`, if the text has them at its ends.
std::optional<std::string_view> between(std::string_view open, std::string_view text, std::string_view close) {
  if (text.size() < open.size() + close.size() || !text.starts_with(open) || !text.ends_with(close))
    return std::nullopt;
  return text.substr(open.size(), text.size() - open.size() - close.size());
}

// There are three ways to store an expression as text. Each has a reader that accepts any text, and
// treats it as a column name if it cannot be anything else.

using TextReader = ExprPtr (*)(std::string_view);

ExprPtr read_column(std::string_view text) { return make_expr(Column{from_stored(text)}); }

ExprPtr literal(Value value) { return make_expr(Literal{std::move(value)}); }

/// Reads 5, 2.5, 'text', true or null.
ExprPtr read_aggregate_argument(std::string_view text) {
  if (text == "null") return literal({});
  if (text == "true" || text == "false") return literal(Value::boolean(text == "true"));
  if (const auto string = between("'", text, "'")) return literal(Value::string(std::string(*string)));
  if (const auto number = parse_number<int64_t>(text)) return literal(Value::int64(*number));
  const auto number = std::ranges::any_of(text, is_ascii_digit) ? parse_number<double>(text) : std::nullopt;
  return number ? literal(Value::float64(*number)) : read_column(text);
}

std::string without_escapes(std::string_view text) {
  std::string plain;
  for (size_t at = 0; at < text.size(); ++at) {
    const bool is_escape = text[at] == '\\' && at + 1 < text.size();
    const size_t control = is_escape ? std::string_view("trn").find(text[++at]) : text.npos;
    plain += control == text.npos ? text[at] : "\t\r\n"[control];
  }
  return plain;
}

/// Reads the debug text of a literal: Int64(5).
ExprPtr read_window_argument(std::string_view text) {
  if (text == "Null") return literal({});
  if (const auto word = between("Bool(", text, ")")) return literal(Value::boolean(word == "true"));
  if (const auto string = between("String(\"", text, "\")")) return literal(Value::string(without_escapes(*string)));
  if (const auto number = parse_number<int64_t>(between("Int64(", text, ")").value_or(""))) {
    return literal(Value::int64(*number));
  }
  const auto number = parse_number<double>(between("Float64(", text, ")").value_or(""));
  return number ? literal(Value::float64(*number)) : read_column(text);
}

/// Reads COUNT(*) or SUM(t.x), and returns null for a position.
ExprPtr read_sort_key(std::string_view text) {
  if (std::ranges::all_of(text, is_ascii_digit) && parse_number<uint64_t>(text)) return nullptr;
  const auto function = find_aggregate(text.substr(0, text.find('(')));
  const auto argument = function ? between(concat(aggregate_name(*function), '('), text, ")") : std::nullopt;
  if (!argument) return read_column(text);
  Function call{ascii_lower(aggregate_name(*function)), {}};
  if (*argument != "*" && !argument->empty()) call.args.push_back(read_column(*argument));
  return make_expr(std::move(call));
}

bool reads_as(const SqlExpr& expr, std::string_view text, TextReader read) {
  const ExprPtr found = read(text);
  return found && *found == expr;
}

std::string stored_column(const SqlExpr& column, TextReader read) {
  const Name& name = column.as<Column>()->name;
  const std::string text = to_stored(name);
  if (reads_as(column, text, read)) return text;
  return (name.table.empty() ? "" : in_quotes(name.table) + '.') + in_quotes(name.column);
}

std::string stored_aggregate_argument(const SqlExpr& argument) {
  if (argument.is<Column>()) return stored_column(argument, read_aggregate_argument);
  const Value& value = argument.as<Literal>()->value;
  const std::string text = aggregate_literal_text(value);
  return value.is_float() && parse_number<int64_t>(text) ? text + ".0" : text;
}

std::string stored_window_argument(const SqlExpr& argument) {
  return argument.is<Column>() ? stored_column(argument, read_window_argument) : expr_display_text(argument);
}

/// Tells whether the item begins with this call of an aggregate, whose argument is then stored as an aggregate's.
bool begins_with_aggregate(const SqlExpr& item, const Window& call) {
  if (const auto* chain = item.as<BinaryOp>()) return begins_with_aggregate(*chain->first, call);
  return item.as<Window>() == &call && find_aggregate(call.name);
}

}  // namespace

std::string to_stored(const Name& name) {
  const bool is_plain = !name.column.starts_with('"') && name.column.find('.') == std::string::npos;
  const std::string column = is_plain ? name.column : in_quotes(name.column);
  if (name.table.empty()) return column;
  const bool is_plain_table = !name.table.starts_with('.') && name.table.find('"') == std::string::npos;
  return concat(is_plain_table ? name.table : in_quotes(name.table), '.', column);
}

Name from_stored(std::string_view text) {
  Name name{{}, take_name_part(text)};
  while (!text.empty()) {
    text.remove_prefix(1);
    if (!name.table.empty()) name.table += '.';
    name.table += std::exchange(name.column, take_name_part(text));
  }
  return name;
}

StoredOrderBy to_stored(const OrderByClause& item) {
  StoredOrderBy stored{{}, item.descending, item.nulls_first, {}};
  if (!item.expr) {
    stored.column = std::to_string(item.position);
  } else if (item.expr->is<Column>()) {
    stored.column = stored_column(*item.expr, read_sort_key);
  } else {
    const auto aggregate = as_plain_aggregate(*item.expr);
    stored.column = aggregate ? aggregate_display_text(*aggregate) : expr_display_text(*item.expr);
    if (!reads_as(*item.expr, stored.column, read_sort_key)) stored.expr = item.expr;
  }
  return stored;
}

OrderByClause from_stored(StoredOrderBy&& stored) {
  if (!stored.expr) stored.expr = read_sort_key(stored.column);
  return {stored.expr, stored.expr ? 0 : *parse_number<uint64_t>(stored.column), stored.descending, stored.nulls_first};
}

StoredAggregate to_stored(const Aggregate& item) {
  StoredAggregate stored{item.func, {}, item.distinct, item.alias};
  if (item.argument) stored.column = stored_aggregate_argument(*item.argument);
  return stored;
}

Aggregate from_stored(StoredAggregate&& stored) {
  return {stored.func, stored.column ? read_aggregate_argument(*stored.column) : nullptr, stored.distinct,
          stored.alias};
}

StoredWindowFunction to_stored(const WindowFunction& item) {
  const Window& call = *window_calls(*item.expr).front();
  StoredWindowFunction stored{call.name, {}, call.partition_by, call.order_by, item.alias, {}, call.frame};
  const auto store = begins_with_aggregate(*item.expr, call) ? stored_aggregate_argument : stored_window_argument;
  for (const ExprPtr& argument : call.args) {
    if (argument->is<Column>() || argument->is<Literal>()) stored.args.push_back(store(*argument));
  }
  if (*from_stored(StoredWindowFunction(stored)).expr != *item.expr) stored.wrapper = item.expr;
  return stored;
}

WindowFunction from_stored(StoredWindowFunction&& stored) {
  if (stored.wrapper && !window_calls(*stored.wrapper).empty()) return {stored.wrapper, stored.alias};
  Window call{ascii_upper(stored.name), {}, std::move(stored.partition_by), std::move(stored.order_by), stored.frame};
  const TextReader read = find_aggregate(call.name) ? read_aggregate_argument : read_window_argument;
  for (const std::string& argument : stored.args) call.args.push_back(read(argument));
  return {make_expr(std::move(call)), stored.alias};
}

StoredSelect to_stored(const SelectStatement& select) {
  StoredSelect stored{select.distinct,
                      select.distinct_on,
                      select.columns,
                      select.from,
                      select.joins,
                      select.where_clause,
                      {},
                      {},
                      select.having,
                      select.order_by,
                      select.limit,
                      select.offset,
                      select.window_row_number_limit,
                      {select.grouping}};
  for (const ExprPtr& key : select.group_by) {
    const auto* column = key->as<Column>();
    stored.group_by.push_back(column ? to_stored(column->name) : expr_display_text(*key));
    stored.group_by_exprs.push_back(column ? nullptr : key);
  }
  return stored;
}

SelectStatement from_stored(StoredSelect&& stored) {
  std::vector<ExprPtr> keys(stored.group_by_exprs.begin(), stored.group_by_exprs.end());
  keys.resize(stored.group_by.size());
  for (size_t at = 0; at < keys.size(); ++at) {
    if (!keys[at]) keys[at] = read_column(stored.group_by[at]);
  }
  return {stored.distinct,
          std::move(stored.distinct_on),
          std::move(stored.columns),
          std::move(stored.from),
          std::move(stored.joins),
          stored.where_clause,
          std::move(keys),
          stored.having,
          std::move(stored.order_by),
          stored.limit,
          stored.offset,
          stored.window_row_number_limit,
          stored.grouping.value};
}

size_t json_depth(std::string_view text) {
  ptrdiff_t depth = 0, deepest = 0;
  bool in_string = false;
  for (size_t at = 0; at < text.size(); ++at) {
    const char character = text[at];
    if (character == '\\') ++at;
    if (character == '"') in_string = !in_string;
    if (in_string) continue;
    if (character == '[' || character == '{') deepest = std::max(deepest, ++depth);
    if (character == ']' || character == '}') --depth;
  }
  return deepest;
}

}  // namespace quorvane::sql
