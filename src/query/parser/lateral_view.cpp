// LATERAL VIEW [OUTER] generator(...) table AS column, ...
#include "query/parser/grammar.h"

namespace quorvane::sql {
namespace {

/// Reads from the generator's closing parenthesis to AS.
std::string parse_table_alias(Parser& parser) {
  parser.expect(TokenKind::RParen);
  std::string alias = parser.expect_identifier();
  parser.expect(TokenKind::As);
  return alias;
}

LateralStack parse_stack_aliases(Parser& parser, uint64_t rows, std::vector<ExprPtr> values) {
  return {rows, std::move(values), parse_table_alias(parser), parser.comma_list(&Parser::expect_identifier)};
}

FromItem parse_explode(Parser& parser, bool outer) {
  return {LateralExplode{parse_expr(parser), parse_table_alias(parser), parser.expect_identifier(), outer}};
}

FromItem parse_posexplode(Parser& parser, bool outer) {
  LateralPosExplode view{parse_expr(parser), parse_table_alias(parser), parser.expect_identifier(), {}, outer};
  parser.expect(TokenKind::Comma);
  view.column_alias = parser.expect_identifier();
  return {std::move(view)};
}

ExprPtr parse_json_field(Parser& parser, const ExprPtr& document) {
  const ExprPtr key = parse_expr(parser);
  const auto* literal = key->as<Literal>();
  if (!literal || !literal->value.is_string()) parser.fail("JSON_TUPLE keys must be string literals");
  const ExprPtr path = make_expr(Literal{Value::string("$." + literal->value.as_bytes())});
  return make_expr(Function{"GET_JSON_OBJECT", {document, path}});
}

FromItem parse_json_tuple(Parser& parser, bool) {
  const uint64_t start = parser.weight();
  const ExprPtr document = parse_expr(parser);
  const uint64_t document_weight = parser.weight() - start;
  std::vector<ExprPtr> fields;
  while (parser.accept(TokenKind::Comma)) fields.push_back(parse_json_field(parser, document));
  LateralStack view = parse_stack_aliases(parser, 1, std::move(fields));
  if (view.values.size() != view.column_aliases.size()) parser.fail("JSON_TUPLE key/alias count mismatch");
  parser.repeat(document_weight, view.values.size() - 1);
  return {std::move(view)};
}

FromItem parse_stack(Parser& parser, bool) {
  const size_t start = parser.cursor();
  const uint64_t rows = parser.accept_count().value_or(0);
  if (rows == 0) {
    parser.rewind(start);
    parser.fail_got("STACK requires a positive row count");
  }
  LateralStack view = parse_stack_aliases(
      parser, rows, parser.accept(TokenKind::Comma) ? parser.comma_list(parse_expr) : std::vector<ExprPtr>{});
  uint64_t expected;
  if (__builtin_mul_overflow(rows, view.column_aliases.size(), &expected)) expected = UINT64_MAX;
  if (expected != view.values.size())
    parser.fail(concat("STACK expected ", expected, " values, got ", view.values.size()));
  return {std::move(view)};
}

const Function* as_call_of(std::string_view name, const ExprPtr& expr) {
  const auto* call = expr->as<Function>();
  return call && equals_ignoring_case(call->name, name) ? call : nullptr;
}

FromItem parse_inline(Parser& parser, bool) {
  const ExprPtr argument = parse_expr(parser);
  LateralStack view = parse_stack_aliases(parser, 1, {});
  const Function* array = as_call_of("ARRAY", argument);
  const Function* fields = array && array->args.size() == 1 ? as_call_of("NAMED_STRUCT", array->args[0]) : nullptr;
  if (!fields) parser.fail("INLINE currently requires ARRAY(NAMED_STRUCT(...))");
  for (size_t at = 1; at < fields->args.size(); at += 2) view.values.push_back(fields->args[at]);
  if (view.values.size() != view.column_aliases.size()) parser.fail("INLINE struct field/alias count mismatch");
  return {std::move(view)};
}

/// The table-generating functions. Each rule starts after the opening parenthesis.
constexpr std::pair<std::string_view, FromItem (*)(Parser&, bool outer)> kGenerators[] = {
    {"EXPLODE", parse_explode}, {"POSEXPLODE", parse_posexplode}, {"JSON_TUPLE", parse_json_tuple},
    {"STACK", parse_stack},     {"INLINE", parse_inline},
};

}  // namespace

FromItem parse_lateral_view(Parser& parser) {
  const Parser::Level level(parser);
  parser.expect(TokenKind::View);
  const bool outer = parser.accept(TokenKind::Outer);
  const std::string name = ascii_upper(parser.expect_identifier());
  parser.expect(TokenKind::LParen);
  for (const auto& [generator, parse_rest] : kGenerators) {
    if (name == generator) return parse_rest(parser, outer);
  }
  parser.fail("Unsupported LATERAL VIEW function " + name);
}

}  // namespace quorvane::sql
