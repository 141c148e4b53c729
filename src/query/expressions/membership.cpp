#include "query/expressions/membership.h"

#include <bit>
#include <map>
#include <unordered_set>

#include "base/integer_set.h"
#include "base/lazy.h"
#include "data/cell.h"
#include "query/expressions/casts.h"
#include "query/expressions/comparison.h"
#include "query/expressions/logic.h"
#include "query/expressions/predicate.h"
#include "query/expressions/row_kernel.h"

namespace quorvane {
namespace {

/// With fewer equalities than this, comparing with each constant is faster than a set lookup.
constexpr size_t kMinMergedEqualities = 4;

bool has_bytes(Kind kind) { return kind == Kind::text || kind == Kind::bytes; }

/// Returns integers that are equal where the values are. NaN equals nothing, so it becomes NULL.
ArrayPtr integer_keys(const ArrayPtr& values, CallContext& context) {
  if (values->type_id() != arrow::Type::DOUBLE) return convert(values, arrow::int64());
  auto key = [](double number) {
    return number == number ? std::optional(std::bit_cast<int64_t>(number + 0.0)) : std::nullopt;
  };
  return run_rows(key, Arguments({values}, arrow::int64(), context));
}

/// Returns the values that aren't NULL.
template <class T, class Cell = T>
std::vector<T> present(const arrow::Array& values) {
  const Cells<Cell> cells(values);
  std::vector<T> list;
  list.reserve(values.length());
  for (int64_t row = 0; row < values.length(); ++row)
    if (!cells.is_null(row)) list.emplace_back(cells[row]);
  return list;
}

class InSet final : public Predicate {
 public:
  InSet(BoundPtr operand, std::shared_ptr<const SubqueryResult> subquery, OnNull on_null, bool negated)
      : Predicate({std::move(operand)}, on_null, negated), subquery_(std::move(subquery)) {}

 private:
  /// Returns the members in the type of the operand; those that no operand can equal are NULL.
  const ArrayPtr& members() const {
    return members_.get([&] {
      const ArrayPtr& values = subquery_->filled();
      return values->type_id() == arrow::Type::FIXED_SIZE_LIST ? vector_bytes(*values)
                                                               : convert_exactly(values, operands()[0]->type());
    });
  }

  void test(const Arguments& arguments, uint64_t* bits) const override {
    if (has_bytes(operands()[0]->kind())) return test_texts(TextColumn(arguments[0]), bits);
    const IntegerSet& set =
        integers_.get([&] { return IntegerSet(present<int64_t>(*integer_keys(members(), arguments.context))); });
    ArrayPtr keys = integer_keys(arguments.arrays[0], arguments.context);
    set.test({keys->data()->GetValues<int64_t>(1), static_cast<size_t>(arguments.rows)}, bits);
    clear_null_bits(*keys, arguments.rows, bits);
  }

  void test_texts(const TextColumn& texts, uint64_t* bits) const {
    const auto& set = texts_.get([&] {
      std::vector<Text> list = present<Text>(*members());
      return std::unordered_set<Text>(list.begin(), list.end(), list.size());
    });
    write_bits(bits, texts.size(), [&](size_t row) { return !texts.is_null(row) && set.contains(texts[row]); });
  }

  std::optional<Accepted> accepted() const override {
    if (!subquery_->values) return std::nullopt;
    Kind kind = operands()[0]->kind();
    if (has_bytes(kind)) return OneOf<std::string>{present<std::string, Text>(*members())};
    if (kind == Kind::floating) return OneOf<double>{present<double>(*members())};
    return OneOf<int64_t>{present<int64_t>(*convert(members(), arrow::int64()))};
  }

  std::shared_ptr<const SubqueryResult> subquery_;
  Lazy<ArrayPtr> members_;
  Lazy<IntegerSet> integers_;
  Lazy<std::unordered_set<Text>> texts_;
};

BoundPtr make_in_set(BoundPtr operand, std::shared_ptr<const SubqueryResult> subquery, const TypePtr& type,
                     OnNull on_null, bool negated) {
  // The members take the type of the operand, so it changes only if it is a NULL, a vector or a text to be read.
  BoundPtr comparable = make_comparable(operand, make_scalar_subquery(subquery, type)).first;
  if (operand->kind() == Kind::null || operand->kind() == Kind::other || operand->kind() == Kind::text)
    operand = std::move(comparable);
  return fold_constants(std::make_shared<InSet>(std::move(operand), std::move(subquery), on_null, negated));
}

BoundPtr make_in_values(BoundPtr operand, std::span<const Value> values, OnNull on_null, bool negated) {
  ArrayPtr members = literal_to_array(values);
  return make_in_set(std::move(operand), std::make_shared<SubqueryResult>(members), members->type(), on_null, negated);
}

/// Returns the constant that the condition compares a column with, if it is such an equality.
std::optional<Value> constant_of_equality(const BoundExpr& condition) {
  if (!is_equality(condition)) return std::nullopt;
  const BoundExpr &left = *condition.operands()[0], &right = *condition.operands()[1];
  if (!left.column() || !right.constant() || right.constant()->IsNull(0) || left.kind() != right.kind())
    return std::nullopt;
  return value_from_array(*right.constant(), 0);
}

}  // namespace

BoundPtr make_in_list(BoundPtr operand, std::span<const Value> list, bool negated, std::string_view column) {
  std::map<Kind, std::vector<Value>> by_kind;
  for (const Value& written : list) {
    Value value = written.is_string() ? coerce_for_comparison(operand->kind(), written.as_bytes(), column) : written;
    by_kind[kind_of(value)].push_back(std::move(value));
  }
  OnNull on_null = operand->kind() == Kind::text ? OnNull::fails : OnNull::unknown;
  std::vector<BoundPtr> tests;
  for (const auto& [kind, values] : by_kind)
    tests.push_back(kind == Kind::null ? make_null(arrow::boolean())
                                       : make_in_values(operand, values, on_null, negated));
  return negated ? make_and(std::move(tests)) : make_or(std::move(tests));
}

BoundPtr make_in_subquery(BoundPtr operand, std::shared_ptr<const SubqueryResult> subquery, const TypePtr& type,
                          bool negated) {
  if (type->id() == arrow::Type::NA) return make_constant(Value::boolean(negated));
  return make_in_set(std::move(operand), std::move(subquery), type, OnNull::fails, negated);
}

BoundPtr make_in_ids(BoundPtr id, std::shared_ptr<const SubqueryResult> ids) {
  return make_in_set(std::move(id), std::move(ids), arrow::int64(), OnNull::unknown, false);
}

std::vector<BoundPtr> merge_equalities(std::vector<BoundPtr> alternatives) {
  if (alternatives.size() < kMinMergedEqualities) return alternatives;
  struct Equalities {
    std::vector<size_t> places;
    std::vector<Value> constants;
  };
  std::map<int, Equalities> by_column;
  for (size_t i = 0; i < alternatives.size(); ++i) {
    std::optional<Value> constant = constant_of_equality(*alternatives[i]);
    if (!constant) continue;
    Equalities& equalities = by_column[*alternatives[i]->operands()[0]->column()];
    equalities.places.push_back(i);
    equalities.constants.push_back(std::move(*constant));
  }
  for (const auto& [column, equalities] : by_column) {
    if (equalities.places.size() < kMinMergedEqualities) continue;
    BoundPtr operand = alternatives[equalities.places[0]]->operands()[0];
    for (size_t place : equalities.places) alternatives[place] = nullptr;
    alternatives[equalities.places[0]] = make_in_values(operand, equalities.constants, OnNull::unknown, false);
  }
  std::erase(alternatives, nullptr);
  return alternatives;
}

}  // namespace quorvane
