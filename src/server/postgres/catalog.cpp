#include "server/postgres/catalog.h"

#include <arrow/record_batch.h>

#include <algorithm>

#include "base/at_exit.h"
#include "base/error.h"
#include "data/array_writer.h"
#include "query/executor/describe.h"
#include "query/executor/execute_sql.h"
#include "query/executor/select/query.h"
#include "query/parser/parse.h"
#include "server/postgres/catalog_tables.h"

namespace quorvane::postgres {
namespace {

BatchPtr text_column(std::string_view name, std::initializer_list<std::string_view> cells) {
  TextWriter texts(cells.size());
  for (std::string_view cell : cells) texts.add(cell);
  return make_batch(arrow::schema({arrow::field(std::string(name), arrow::utf8(), false)}), cells.size(),
                    {texts.finish()});
}

BatchPtr single_setting_row(const Setting& setting) { return text_column(setting.name, {setting.value}); }

bool is_any_of(const Lexeme& lexeme, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return lexeme.is(word); });
}

BatchPtr answer_show(const ScannedStatement& show) {
  if (show[1].is("TRANSACTION") && show[2].is("ISOLATION") && show[3].is("LEVEL"))
    return single_setting_row({"transaction_isolation", "read committed"});
  const std::string asked = show[1].value();
  for (const Setting& setting : kSettings)
    if (asked.starts_with(setting.name) && !setting.name.ends_with("_encoding")) return single_setting_row(setting);
  return single_setting_row({"setting", ""});
}

constexpr Setting kServerFunctions[] = {
    {"version", "PostgreSQL 15.0 (Quorvane)"}, {"current_database", kDatabaseName}, {"current_schema", kSchemaName}};

/// A SELECT or WITH, examined for emulated tables and functions and translated into our SQL.
class CatalogQuery {
 public:
  explicit CatalogQuery(const ScannedStatement& statement) : statement_(statement) {
    while (at_ < statement_.size()) translate_next();
  }

  /// Tells whether the translation differs from the text. If not, this is an ordinary query.
  bool is_translated() const { return has_catalog_prefix_ || !tables_.empty() || (function_ && !has_from_); }

  BatchPtr answer(std::span<const sql::Parameter> parameters, ExecutorContext& context) const {
    Database& root = *context.session.root();
    if (is_bare_star()) return main_table()->batch(main_table()->rows(root));

    AtExit forget_tables([&] { context.virtual_tables.clear(); });
    for (const CatalogTable* table : tables_)
      context.virtual_tables.emplace_back(table->name, table->engine_batch(table->rows(root)));
    sql::SqlStatement query;
    try {
      query = sql::parse_sql(translation_, parameters);
      if (!is_query(query)) throw Error{ErrorKind::unsupported, "The catalog can only be read by a query"};
      describe_statement(query, context);
    } catch (const Error&) {
      if (BatchPtr rows = fallback(parameters, root)) return rows;
      throw;
    }
    return execute_sql(std::span(&query, 1), context).batch;
  }

 private:
  enum class Clause { select_list, from, other };

  void translate_next() {
    if (peek().is("pg_catalog") && peek(1).is(".")) {
      has_catalog_prefix_ = true;
      at_ += 2;
    } else if (!(is_at_table() ? translate_table() : translate_function())) {
      track_clause();
      emit(1, peek().text);
    }
  }

  void track_clause() {
    const Lexeme& lexeme = peek();
    if (lexeme.is("(")) {
      // Parentheses in the place of a table hold joins or a subquery; all others hold expressions.
      clauses_.push_back(is_at_table() ? Clause::from : Clause::other);
    } else if (lexeme.is(")") && !is_outermost()) {
      clauses_.pop_back();
    } else if (lexeme.is("SELECT")) {
      clauses_.back() = Clause::select_list;
    } else if (lexeme.is("FROM") && clauses_.back() == Clause::select_list) {
      clauses_.back() = Clause::from;
      has_from_ = true;
    } else if (is_any_of(lexeme, {"WHERE", "GROUP", "HAVING", "ORDER", "LIMIT"})) {
      clauses_.back() = Clause::other;
    } else if (is_outermost() && clauses_.back() == Clause::select_list) {
      const bool continues_name = lexeme.is_name() && is_any_of(previous_, {"SELECT", ",", "."});
      selects_plain_columns_ &= continues_name || lexeme.is(",") || lexeme.is(".");
    }
  }

  bool translate_table() {
    if (!peek().is_name()) return false;
    const bool has_schema = peek(1).is(".");
    const std::string name = has_schema ? concat(peek().value(), '.', peek(2).value()) : peek().value();
    const CatalogTable* table = find_catalog_table(name);
    if (!table) return false;
    if (!std::ranges::count(tables_, table)) tables_.push_back(table);
    if (!outermost_table_ && is_outermost()) outermost_table_ = table;
    emit(has_schema ? 3 : 1, concat('"', name, '"'));
    return true;
  }

  bool translate_function() {
    auto function = std::ranges::find_if(kServerFunctions, [&](const Setting& known) { return peek().is(known.name); });
    if (function == std::end(kServerFunctions) || is_any_of(previous_, {"AS", "."})) return false;
    const bool has_parentheses = peek(1).is("(") && peek(2).is(")");
    if (!has_parentheses && function->name != "current_schema") return false;
    if (!function_) function_ = function;

    const size_t length = has_parentheses ? 3 : 1;
    const bool is_whole_item = clauses_.back() == Clause::select_list && is_any_of(previous_, {"SELECT", ","}) &&
                               (peek(length).kind == LexemeKind::end || is_any_of(peek(length), {",", "FROM"}));
    emit(length, concat('\'', function->value, '\'', is_whole_item ? concat(" AS ", function->name) : ""));
    return true;
  }

  /// Consumes lexemes and writes `text` for them. What stood apart stays apart, and `<=` stays together.
  void emit(size_t length, std::string_view text) {
    if (previous_.text.data() + previous_.text.size() != peek().text.data()) translation_ += ' ';
    translation_ += text;
    previous_ = peek(length - 1);
    at_ += length;
  }

  const Lexeme& peek(size_t ahead = 0) const { return statement_[at_ + ahead]; }
  bool is_at_table() const {
    return clauses_.back() == Clause::from && is_any_of(previous_, {"FROM", "JOIN", ",", "("});
  }
  bool is_outermost() const { return clauses_.size() == 1; }

  const CatalogTable* main_table() const {
    if (outermost_table_) return outermost_table_;
    return tables_.empty() ? nullptr : tables_.front();
  }

  bool is_bare_star() const {
    return outermost_table_ && statement_[1].is("*") && statement_[2].is("FROM") &&
           (statement_.size() == 4 || (statement_.size() == 6 && statement_[4].is(".")));
  }

  /// Returns the answer to a query that our SQL cannot bind, or null if its error should stand. Drivers read these
  /// answers by position, so rows or columns that they didn't ask for must not look like what they did ask for.
  BatchPtr fallback(std::span<const sql::Parameter> parameters, Database& root) const {
    const CatalogTable* table = main_table();
    if (!table) return function_ && !has_from_ ? single_setting_row(*function_) : nullptr;
    if (table->name == "pg_class" && selects_plain_columns_) return nullptr;
    CatalogRows rows = table->rows(root);
    if (table->name == "pg_type" && looks_up_type_by_name()) {
      constexpr size_t kTypname = 1;
      std::erase_if(rows, [&](const std::vector<Value>& row) { return !mentions(row[kTypname], parameters); });
    }
    return table->batch(rows);
  }

  bool looks_up_type_by_name() const {
    for (size_t at = 0; at < statement_.size(); ++at) {
      const Lexeme &word = statement_[at], &next = statement_[at + 1];
      if ((word.is("typname") && next.is("=")) || (word.is("to_regtype") && next.is("("))) return true;
    }
    return false;
  }

  bool mentions(const Value& text, std::span<const sql::Parameter> parameters) const {
    auto spells_text = [&](const Lexeme& lexeme) {
      return lexeme.kind == LexemeKind::string && lexeme.value() == text.as_bytes();
    };
    return std::ranges::any_of(statement_.lexemes, spells_text) ||
           std::ranges::count(parameters, text, &sql::Parameter::value) > 0;
  }

  const ScannedStatement& statement_;
  size_t at_ = 0;
  Lexeme previous_;
  std::vector<Clause> clauses_ = {Clause::other};  // One for each open parenthesis, after that of the statement.

  std::string translation_;
  std::vector<const CatalogTable*> tables_;
  const CatalogTable* outermost_table_ = nullptr;
  const Setting* function_ = nullptr;
  bool has_catalog_prefix_ = false;
  bool has_from_ = false;
  bool selects_plain_columns_ = true;
};

/// A quick test that spares ordinary queries the translation.
bool may_name_catalog(const Lexeme& lexeme) {
  const std::string_view name = lexeme.text.substr(lexeme.kind == LexemeKind::quoted_name);
  auto starts_name = [&](std::string_view prefix) {
    return name.size() >= prefix.size() && equals_ignoring_case(name.substr(0, prefix.size()), prefix);
  };
  return lexeme.is_name() &&
         (starts_name("pg_") || starts_name("information_schema") || starts_name("current_") || lexeme.is("version"));
}

}  // namespace

BatchPtr emulated_answer(const ScannedStatement& statement, std::span<const sql::Parameter> parameters,
                         ExecutorContext& context) {
  const Lexeme &first = statement[0], &second = statement[1];
  if (first.is("SET") && second.is_name() && !second.is("VARIABLE")) return empty_result_batch();
  if (first.is("SHOW") && second.is_name() && !is_any_of(second, {"TABLES", "DATABASES", "COLUMNS", "FTS"}))
    return answer_show(statement);
  if (!is_any_of(first, {"SELECT", "WITH"}) || std::ranges::none_of(statement.lexemes, may_name_catalog))
    return nullptr;
  const CatalogQuery query(statement);
  return query.is_translated() ? query.answer(parameters, context) : nullptr;
}

BatchPtr empty_result_batch() { return text_column("result", {}); }

}  // namespace quorvane::postgres
