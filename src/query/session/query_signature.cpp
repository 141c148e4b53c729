#include "query/session/query_signature.h"

#include <algorithm>

#include "base/strings.h"
#include "data/schema.h"
#include "query/parser/parser.h"

namespace quorvane {
namespace {

using sql::Parser;
using sql::Token;
using sql::TokenKind;
using enum SignatureKind;

// Each `accept_` returns whether its shape is there. If it isn't, the cursor is left anywhere.

bool accept_end(Parser& in) {
  while (in.accept(TokenKind::Semicolon)) continue;
  return in.at(TokenKind::Eof);
}

bool accept_name(Parser& in, std::string& name) {
  if (!in.at(TokenKind::Identifier)) return false;
  name = in.take_name();
  return true;
}

/// Reads "name" or "qualifier.name", and leaves the qualifier empty for the first.
bool accept_qualified_name(Parser& in, std::string& qualifier, std::string& name) {
  if (!accept_name(in, name)) return false;
  if (!in.accept(TokenKind::Dot)) return true;
  qualifier = std::move(name);
  return !qualifier.empty() && accept_name(in, name);
}

bool accept_table(Parser& in, std::string& table) {
  std::string database;
  if (!accept_qualified_name(in, database, table)) return false;
  if (!database.empty()) table = concat(database, '.', table);
  return true;
}

bool accept_number(Parser& in, Value& number) {
  const bool is_negative = in.accept(TokenKind::Minus);
  if (!in.at(TokenKind::IntLit) && !in.at(TokenKind::FloatLit)) return false;
  if (is_negative && in.at_parameter()) return false;  // Unlike a literal, it may be the lowest integer.
  number = in.take_value();
  if (is_negative) number = number.is_float() ? Value::float64(-number.as_double()) : Value::int64(-number.as_int64());
  return true;
}

bool accept_count(Parser& in, auto& count) {
  const std::optional<uint64_t> found = in.accept_count();
  if (found) count = *found;
  return found.has_value();
}

bool accept_limit(Parser& in, QuerySignature& signature) {
  return in.accept(TokenKind::Limit) && accept_count(in, signature.limit) &&
         (!in.accept(TokenKind::Offset) || accept_count(in, signature.offset));
}

bool accept_id_list(Parser& in, std::vector<int64_t>& ids) {
  if (!in.accept(TokenKind::LParen)) return false;
  do {
    if (!accept_count(in, ids.emplace_back())) return false;
  } while (in.accept(TokenKind::Comma));
  return in.accept(TokenKind::RParen);
}

/// Reads an operator and a number, or `=` and a text that isn't empty.
bool accept_comparison(Parser& in, std::string column, QuerySignature& signature) {
  constexpr std::pair<TokenKind, Comparator> kOperators[] = {{TokenKind::Eq, Comparator::equal},
                                                             {TokenKind::Lt, Comparator::less},
                                                             {TokenKind::Le, Comparator::less_or_equal},
                                                             {TokenKind::Gt, Comparator::greater},
                                                             {TokenKind::Ge, Comparator::greater_or_equal}};
  const auto* found = std::ranges::find_if(kOperators, [&](const auto& entry) { return in.at(entry.first); });
  if (found == std::end(kOperators)) return false;
  in.advance();
  signature.comparisons.push_back({std::move(column), found->second, {}});
  Value& constant = signature.comparisons.back().constant;
  if (found->second != Comparator::equal || !in.at(TokenKind::StringLit)) return accept_number(in, constant);
  constant = in.take_value();
  return !constant.as_bytes().empty();
}

bool accept_numeric_condition(Parser& in, QuerySignature& signature) {
  std::string column;
  if (!in.accept(TokenKind::Where) || !accept_name(in, column)) return false;
  auto& comparisons = signature.comparisons;
  if (!in.accept(TokenKind::Between))
    return accept_comparison(in, std::move(column), signature) && comparisons[0].constant.is_number();
  comparisons = {{column, Comparator::greater_or_equal, {}}, {column, Comparator::less_or_equal, {}}};
  return accept_number(in, comparisons[0].constant) && in.accept(TokenKind::And) &&
         accept_number(in, comparisons[1].constant);
}

/// Reads `*` or distinct column names, and FROM with the table. A qualifier must be the table as it is written there.
bool accept_columns_and_table(Parser& in, QuerySignature& signature) {
  std::vector<std::string> qualifiers;
  if (!in.accept(TokenKind::Star)) {
    do {
      std::string qualifier, name;
      if (!accept_qualified_name(in, qualifier, name) || std::ranges::count(signature.columns, name)) return false;
      if (!qualifier.empty()) qualifiers.push_back(std::move(qualifier));
      signature.columns.push_back(std::move(name));
    } while (in.accept(TokenKind::Comma));
  }
  return in.accept(TokenKind::From) && accept_table(in, signature.table) &&
         std::ranges::all_of(qualifiers, [&](const std::string& qualifier) { return qualifier == signature.table; });
}

/// Reads what follows the table of a SELECT of `*` or columns, and returns the kind.
SignatureKind read_clauses(Parser& in, QuerySignature& signature) {
  auto with_list = [&](SignatureKind star, SignatureKind columns) {
    return signature.columns.empty() ? star : columns;
  };
  if (in.at(TokenKind::Limit)) return accept_limit(in, signature) ? with_list(ScanLimit, ScanLimitColumns) : Other;
  if (!in.accept(TokenKind::Where)) return with_list(SignatureKind::Scan, ScanColumns);

  std::string column;
  if (!accept_name(in, column)) return Other;
  const bool is_id = column == kIdColumnName;
  if (is_id && in.accept(TokenKind::In))
    return accept_id_list(in, signature.ids) ? with_list(IdSetLookup, IdSetLookupColumns) : Other;
  if (is_id && in.at(TokenKind::Eq) && in.at(TokenKind::IntLit, 1) && !in.at(TokenKind::Limit, 2)) {
    in.advance();
    signature.ids = {in.take_value().as_int64()};
    return with_list(IdPointLookup, IdPointLookupColumns);
  }
  if (in.accept(TokenKind::Like)) {
    if (!in.at(TokenKind::StringLit)) return Other;
    signature.like = {std::move(column), *in.accept_string()};
    return with_list(LikeScan, Other);
  }

  if (!accept_comparison(in, std::move(column), signature)) return Other;
  const bool is_text = signature.comparisons[0].constant.is_string();
  if (!in.at(TokenKind::Limit)) {
    signature.is_lookup = signature.comparisons[0].comparator == Comparator::equal;
    return is_text ? with_list(StringFilterScan, StringFilterScanColumns) : Other;
  }
  if (!accept_limit(in, signature)) return Other;
  return is_text ? with_list(StringFilterScanLimit, StringFilterScanLimitColumns)
                 : with_list(NumericRangeScanLimit, NumericRangeScanLimitColumns);
}

bool accept_count_star(Parser& in, QuerySignature& signature) {
  using enum TokenKind;
  return std::ranges::all_of(std::array{Count, LParen, Star, RParen, From},
                             [&](TokenKind next) { return in.accept(next); }) &&
         accept_table(in, signature.table);
}

bool accept_string_filter_aggregate(Parser& in, QuerySignature& signature) {
  using enum TokenKind;
  bool aggregates = false;
  for (; !in.accept(From); in.advance()) {
    if (in.at(Eof) || in.at(Distinct) || in.at(Select)) return false;
    aggregates |= in.at(LParen, 1) && (in.at(Count) || in.at(Sum) || in.at(Avg) || in.at(Min) || in.at(Max));
  }
  std::string column;
  return aggregates && accept_table(in, signature.table) && in.accept(Where) && accept_name(in, column) &&
         accept_comparison(in, std::move(column), signature) && signature.comparisons[0].constant.is_string();
}

bool is_data_file(std::string_view path) {
  constexpr std::string_view kEndings[] = {".parquet", ".csv",   ".tsv",    ".txt",     ".json",
                                           ".ndjson",  ".jsonl", ".csv.gz", ".csv.gzip"};
  return std::ranges::any_of(kEndings,
                             [name = ascii_lower(path)](std::string_view end) { return name.ends_with(end); });
}

/// Returns the kind of a SELECT that reads a file and has no set operation, else Other.
SignatureKind kind_of_file_read(Parser& in) {
  SignatureKind kind = Other;
  while (!in.at(TokenKind::Eof)) {
    if (in.at(TokenKind::Union) || in.at(TokenKind::Intersect) || in.at(TokenKind::Except)) return Other;
    if (!in.accept(TokenKind::From)) {
      in.advance();
    } else if (in.at(TokenKind::LParen, 1) &&
               (in.at_word("READ_CSV") || in.at_word("READ_JSON") || in.at_word("READ_PARQUET"))) {
      kind = TableFunctionRead;
    } else if (kind == Other && is_data_file(in.accept_string().value_or(""))) {
      kind = FileRead;
    }
  }
  return kind;
}

QuerySignature signature_of_select(Parser& in) {
  const size_t list = in.cursor();
  QuerySignature read;
  if (accept_columns_and_table(in, read)) read.kind = read_clauses(in, read);
  if ((read.kind != Other || read.is_lookup) && accept_end(in)) return read;
  in.rewind(list);
  if (QuerySignature count{CountStar}; accept_count_star(in, count) && accept_end(in)) return count;
  in.rewind(list);
  if (QuerySignature sums{StringFilterAggregate}; accept_string_filter_aggregate(in, sums) && accept_end(in))
    return sums;
  in.rewind(list);
  return {kind_of_file_read(in)};
}

bool accept_early_write(Parser& in, QuerySignature& signature) {
  if (in.accept(TokenKind::Delete)) {
    if (!in.accept(TokenKind::From) || !accept_table(in, signature.table)) return false;
  } else {
    auto& [column, number] = signature.write->assignment.emplace();
    const bool assigns_number = in.accept(TokenKind::Update) && accept_table(in, signature.table) &&
                                in.accept(TokenKind::Set) && accept_name(in, column) && in.accept(TokenKind::Eq) &&
                                accept_number(in, number);
    if (!assigns_number || column == kIdColumnName) return false;
  }
  return accept_numeric_condition(in, signature) && accept_end(in);
}

std::optional<DdlTarget> ddl_target(Parser& in) {
  const bool creates = in.accept(TokenKind::Create);
  if (!creates && !in.accept(TokenKind::Drop)) return std::nullopt;
  if (in.at_word("TEMP") || in.at_word("TEMPORARY")) in.advance();
  if (!in.accept(TokenKind::Table)) return std::nullopt;
  if (in.accept(TokenKind::If)) in.advance(creates ? 2 : 1);  // Skips NOT EXISTS or EXISTS.
  DdlTarget target{creates ? DdlAction::Create : DdlAction::Drop, {}};
  return accept_table(in, target.table) ? std::optional(std::move(target)) : std::nullopt;
}

SignatureKind kind_of_first_word(std::string_view word) {
  constexpr std::pair<std::string_view, SignatureKind> kKinds[] = {
      {"INSERT", WriteStatement},      {"UPDATE", WriteStatement},       {"DELETE", WriteStatement},
      {"TRUNCATE", WriteStatement},    {"COPY", WriteStatement},         {"BEGIN", TransactionControl},
      {"COMMIT", TransactionControl},  {"ROLLBACK", TransactionControl}, {"SAVEPOINT", TransactionControl},
      {"RELEASE", TransactionControl}, {"SET", VariableStatement},       {"RESET", VariableStatement},
      {"CREATE", DdlOrUtility},        {"DROP", DdlOrUtility},           {"ALTER", DdlOrUtility},
      {"REINDEX", DdlOrUtility},       {"PRAGMA", DdlOrUtility},         {"SHOW", DdlOrUtility},
      {"EXPLAIN", ExplainStatement},   {"WITH", WithStatement},
  };
  for (const auto& [name, kind] : kKinds)
    if (equals_ignoring_case(word, name)) return kind;
  return Other;
}

}  // namespace

QuerySignature query_signature(std::string_view text, std::span<const Token> tokens,
                               std::span<const sql::Parameter> parameters) {
  auto ends_statement = [](const Token& token) {
    return token.kind == TokenKind::Semicolon || token.kind == TokenKind::Eof;
  };
  // Searching the text for a semicolon is much faster than visiting the million tokens of a long INSERT.
  const auto candidate = std::ranges::lower_bound(tokens, text.find(';'), {}, &Token::start);
  const auto end_of_first = std::find_if(candidate, tokens.end(), ends_statement);
  if (!std::all_of(end_of_first, tokens.end(), ends_statement)) return {MultiStatement};

  Parser in(text, parameters, tokens);
  if (in.accept(TokenKind::Select)) return signature_of_select(in);
  const SignatureKind kind = kind_of_first_word(in.spelling());
  if (kind == DdlOrUtility) return {.kind = kind, .target = ddl_target(in)};
  if (QuerySignature early{.kind = kind, .write = EarlyWrite{}};
      kind == WriteStatement && accept_early_write(in, early))
    return early;
  return {kind};
}

std::string_view query_route_family(const QuerySignature& signature) {
  if (signature.kind == DdlOrUtility || signature.kind == WriteStatement) return "write";
  if (signature.kind == TransactionControl) return "transaction";
  if (signature.kind == MultiStatement) return "multi";
  return signature.kind == VariableStatement ? "session" : "read";
}

}  // namespace quorvane
