#include "query/expressions/comparison.h"

#include <algorithm>
#include <cmath>

#include "base/assert.h"
#include "base/error.h"
#include "base/numbers.h"
#include "data/cell.h"
#include "data/text.h"
#include "query/ast/print.h"
#include "query/expressions/casts.h"
#include "query/expressions/logic.h"
#include "query/expressions/number_loops.h"
#include "query/expressions/predicate.h"
#include "query/expressions/row_kernel.h"
#include "query/expressions/spelled_constant.h"
#include "storage/scan/jit_filter.h"

namespace quorvane {
namespace {

using enum Comparator;

constexpr Comparator kMirrored[] = {equal, unequal, greater, greater_or_equal, less, less_or_equal};
constexpr std::string_view kSigns[] = {"==", "!=", "<", "<=", ">", ">="};

/// Calls `use` with the operator as a function object.
void with_operator(Comparator comparator, auto use) {
  if (comparator == less) return use(std::less<>());
  if (comparator == less_or_equal) return use(std::less_equal<>());
  if (comparator == greater) return use(std::greater<>());
  if (comparator == greater_or_equal) return use(std::greater_equal<>());
  use(std::equal_to<>());
}

template <class T>
void compare_numbers(Comparator comparator, const Arguments& arguments, uint64_t* bits) {
  with_operator(comparator, [&](auto holds) {
    with_two_arguments<T>(arguments,
                          [&](auto left, auto right) { compare_rows(arguments.rows, left, right, bits, holds); });
  });
}

void compare_integers_with_floats(Comparator comparator, const Arguments& arguments, uint64_t* bits) {
  const Cells<int64_t> left(arguments[0]);
  const Cells<double> right(arguments[1]);
  with_operator(comparator, [&](auto holds) {
    pack_bits(arguments.rows, bits, [=](int64_t i) {
      // Rounding preserves the order, so only a tie needs an exact comparison.
      double rounded = left[i];
      if (rounded != right[i]) return holds(rounded, right[i]);
      return rounded == 0x1p63 ? holds(0, 1) : holds(left[i], static_cast<int64_t>(rounded));
    });
  });
}

void compare_texts(Comparator comparator, const Arguments& arguments, uint64_t* bits) {
  const Cells<Text> left(arguments[0]), right(arguments[1]);
  with_operator(comparator, [&](auto holds) {
    pack_bits(arguments.rows, bits,
              [=](int64_t i) { return !left.is_null(i) && !right.is_null(i) && holds(left[i], right[i]); });
  });
}

/// Returns the filter that may be compiled for a comparison of integers or timestamps with a constant, or null.
std::unique_ptr<TieredFilter> tiered_filter(const BoundExpr& left, Comparator comparator, const BoundExpr& right) {
  const ArrayPtr constant = right.constant();
  const bool is_int64 = left.kind() == right.kind() && (left.kind() == Kind::integer || left.kind() == Kind::timestamp);
  if (!is_int64 || !constant || constant->IsNull(0) || comparator == equal) return nullptr;
  constexpr Inequality kInequalities[] = {Inequality::less, Inequality::less_or_equal, Inequality::greater,
                                          Inequality::greater_or_equal};
  return std::make_unique<TieredFilter>(kInequalities[int(comparator) - int(less)], Cells<int64_t>(*constant)[0]);
}

/// A comparison of two operands. `<>` is represented as a negated `=`.
class Comparison final : public Predicate {
 public:
  Comparison(BoundPtr left, Comparator comparator, BoundPtr right, bool negated)
      : Predicate({std::move(left), std::move(right)}, OnNull::unknown, negated != (comparator == unequal)),
        comparator_(comparator == unequal ? equal : comparator),
        compiled_(tiered_filter(*operands()[0], comparator_, *operands()[1])) {}

  bool is_equality() const { return comparator_ == equal && !negated(); }

  bool is_cheap() const override {
    Kind kind = operands()[0]->kind();
    return (is_number(kind) || is_temporal(kind)) && operands()[0]->column() && operands()[1]->constant();
  }

 private:
  void test(const Arguments& arguments, uint64_t* bits) const override {
    Kind left = operands()[0]->kind(), right = operands()[1]->kind();
    auto rearranged = [&](ArrayPtr first, ArrayPtr second) {
      return Arguments({first, second}, type(), arguments.context);
    };
    auto widened = [&](size_t i) { return convert(arguments.arrays[i], arrow::int64()); };

    if (const JitFilter* function = compiled_ ? compiled_->function_for(arguments.rows) : nullptr)
      return function->run(reinterpret_cast<const char*>(arguments[0].data()->GetValues<int64_t>(1)), arguments.rows,
                           bits);
    if (left == Kind::text || left == Kind::bytes) return compare_texts(comparator_, arguments, bits);
    if (left == Kind::floating && right == Kind::floating) return compare_numbers<double>(comparator_, arguments, bits);
    if (right == Kind::floating) return compare_integers_with_floats(comparator_, arguments, bits);
    if (left == Kind::floating)
      return compare_integers_with_floats(kMirrored[int(comparator_)],
                                          rearranged(arguments.arrays[1], arguments.arrays[0]), bits);
    compare_numbers<int64_t>(comparator_, rearranged(widened(0), widened(1)), bits);
  }

  std::optional<Accepted> accepted() const override {
    const BoundExpr& column = *operands()[0];
    ArrayPtr constant = constant_value(*operands()[1]);
    if (!constant || constant->IsNull(0)) return std::nullopt;

    if (column.kind() == Kind::integer && operands()[1]->kind() == Kind::floating) {
      double number = Cells<double>(*constant)[0];
      if (!(std::abs(number) < 0x1p63)) return std::nullopt;
      return range_of<int64_t>(comparator_, std::ceil(number), std::floor(number));
    }
    Value value = value_from_array(*convert_exactly(constant, column.type()), 0);
    switch (kind_of(value)) {
      case Kind::null:
        return std::nullopt;
      case Kind::floating:
        return range_of(comparator_, value.as_double(), value.as_double());
      case Kind::text:
      case Kind::bytes:
        return range_of(comparator_, value.as_bytes(), value.as_bytes());
      case Kind::boolean:
      case Kind::integer:
      case Kind::date:
      case Kind::timestamp:
      case Kind::other:
        return range_of(comparator_, value.as_int64(), value.as_int64());
    }
    unreachable();
  }

  Comparator comparator_;
  std::unique_ptr<const TieredFilter> compiled_;
};

/// Converts an untyped NULL or a text constant to the type of the side that it is compared with.
BoundPtr coerce_for_comparison(const BoundExpr& other, BoundPtr side, std::string_view column) {
  if (side->kind() == Kind::null) return make_null(other.type());
  if (other.kind() == Kind::text) return as_spelled(std::move(side));
  ArrayPtr constant = side->constant();
  if (!constant || side->kind() != Kind::text || !(is_number(other.kind()) || is_temporal(other.kind()))) return side;
  if (constant->IsNull(0)) return make_null(other.type());
  return make_constant(coerce_for_comparison(other.kind(), TextColumn(*constant)[0], column));
}

/// Gives a constant the type of the other side if that is lossless, so that a column needs no conversion.
void adapt_to(const BoundExpr& other, BoundPtr& side) {
  if (!side->constant() || side->kind() == other.kind() || other.kind() == Kind::text) return;
  ArrayPtr adapted = convert_exactly(side->constant(), other.type());
  if (adapted->IsValid(0)) side = make_constant(adapted);
}

bool is_vector(const BoundExpr& side) {
  return side.type()->id() == arrow::Type::FIXED_SIZE_LIST && side.type()->field(0)->type()->id() == arrow::Type::FLOAT;
}

BoundPtr make_vector_bytes(BoundPtr vectors) {
  return make_call(arrow::binary(), {std::move(vectors)},
                   [](const Arguments& arguments) { return vector_bytes(arguments[0]); });
}

template <class T>
T number_or_refusal(std::string_view text, std::string_view of_column, std::string_view column) {
  if (std::optional<T> number = parse_number<T>(text)) return *number;
  std::string named = column.empty() ? "" : concat(" '", column, "'");
  throw Error{ErrorKind::invalid_input,
              "cannot compare ",
              of_column,
              " column",
              named,
              " with non-",
              std::is_integral_v<T> ? "integer" : "numeric",
              " string ",
              sql::debug_quote(text)};
}

}  // namespace

bool can_compare(Kind left, Kind right) {
  auto [first, second] = std::minmax(left, right);
  if (first == second || first == Kind::null) return second != Kind::other;
  if (is_temporal(second)) return first == Kind::integer || first == Kind::text || first == Kind::date;
  return is_number(first) && is_number(second);
}

Value coerce_for_comparison(Kind kind, std::string_view text, std::string_view column) {
  if (kind == Kind::integer && column == "_id") {
    auto id = number_or_refusal<uint64_t>(text, "unsigned integer", column);
    return id > INT64_MAX ? Value::float64(id) : Value::int64(id);
  }
  if (kind == Kind::integer) return Value::int64(number_or_refusal<int64_t>(text, "integer", column));
  if (kind == Kind::floating) {
    auto number = number_or_refusal<double>(text, "floating-point", column);
    if (std::isfinite(number)) return Value::float64(number);
    throw Error{ErrorKind::invalid_input, "floating-point comparison",
                column.empty() ? "" : concat(" for column '", column, "'"), " requires a finite value"};
  }
  if (!is_temporal(kind)) return Value::string(std::string(text));
  if (std::optional<int64_t> micros = parse_timestamp_literal(text)) return Value::timestamp(*micros);
  throw Error{ErrorKind::invalid_input, "cannot compare date column with non-date string ", sql::debug_quote(text)};
}

ArrayPtr vector_bytes(const arrow::Array& vectors) {
  const auto& lists = static_cast<const arrow::FixedSizeListArray&>(vectors);
  const float* all = lists.values()->data()->GetValues<float>(1);
  std::vector<float> numbers(lists.value_length());
  TextWriter out(lists.length());
  for (int64_t row = 0; row < lists.length(); ++row) {
    // Adding turns -0.0 into 0.0.
    for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = all[lists.value_offset(row) + i] + 0.0f;
    if (lists.IsNull(row) || std::ranges::any_of(numbers, [](float number) { return std::isnan(number); }))
      out.add_null();
    else
      out.add({reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(float)});
  }
  return out.finish_bytes();
}

std::pair<BoundPtr, BoundPtr> make_comparable(BoundPtr left, BoundPtr right, std::string_view column,
                                              Comparator comparator) {
  if (left->kind() == Kind::null) left = make_null(right->type());
  right = coerce_for_comparison(*left, std::move(right), column);
  left = coerce_for_comparison(*right, std::move(left), column);
  if (is_vector(*left) && is_vector(*right) && (comparator == equal || comparator == unequal))
    return {make_vector_bytes(std::move(left)), make_vector_bytes(std::move(right))};
  if (!can_compare(left->kind(), right->kind()))
    throw Error{ErrorKind::invalid_data,  "Invalid comparison operation: ",
                type_name(*left->type()), ' ',
                kSigns[int(comparator)],  ' ',
                type_name(*right->type())};

  adapt_to(*left, right);
  adapt_to(*right, left);
  if (left->kind() == right->kind() || (is_number(left->kind()) && is_number(right->kind()))) return {left, right};
  bool as_counts = left->kind() == Kind::integer || right->kind() == Kind::integer;
  TypePtr type = as_counts ? arrow::int64() : arrow::timestamp(arrow::TimeUnit::MICRO);
  return {convert(std::move(left), type), convert(std::move(right), type)};
}

BoundPtr make_comparison(BoundPtr left, Comparator comparator, BoundPtr right, bool negated, std::string_view column) {
  std::tie(left, right) = make_comparable(left, right, column, comparator);
  if (left->is_uniform() && right->column()) {
    std::swap(left, right);
    comparator = kMirrored[int(comparator)];
  }
  return fold_constants(std::make_shared<Comparison>(std::move(left), comparator, std::move(right), negated));
}

BoundPtr make_between(const BoundPtr& operand, BoundPtr low, BoundPtr high, bool negated, std::string_view column) {
  auto is_known = [](const BoundPtr& bound) { return bound->constant() && bound->constant()->IsValid(0); };
  bool bounds_are_known = is_known(low) && is_known(high);
  std::vector<BoundPtr> sides{make_comparison(operand, greater_or_equal, std::move(low), negated, column),
                              make_comparison(operand, less_or_equal, std::move(high), negated, column)};
  if (bounds_are_known) return negated ? make_or(std::move(sides)) : make_and(std::move(sides));
  return make_call(arrow::boolean(), std::move(sides), row_kernel([negated](bool first, bool second) {
                     return negated ? first || second : first && second;
                   }));
}

bool is_comparison(const BoundExpr& expression) { return dynamic_cast<const Comparison*>(&expression); }

bool is_equality(const BoundExpr& expression) {
  const auto* comparison = dynamic_cast<const Comparison*>(&expression);
  return comparison && comparison->is_equality();
}

}  // namespace quorvane
