// Numbers every column that a query reads or makes: those of its tables, of its derived tables and subqueries, its
// aggregates and its select items. Bound expressions name columns by these numbers, wherever they come to lie.
//
// A slot knows what it is made from, so nothing is read, carried or computed that the result doesn't hang on.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

struct CorrelatedSubquery;

using Slot = int;
using Slots = std::vector<Slot>;

/// Has an expression or a subquery if its values can be computed wherever its inputs are at hand. All other slots are
/// filled by one step of the query: a source, the grouping, the windows.
struct SlotDefinition {
  TypePtr type;
  Slots inputs = {};  // They have lower numbers.
  BoundPtr expression = nullptr;
  std::shared_ptr<const CorrelatedSubquery> subquery = nullptr;
  const std::string* json_path = nullptr;  // Is set if the expression is GET_JSON_OBJECT of its input, at this path.
};

class SlotTable {
 public:
  Slot add(SlotDefinition);

  /// Returns a slot that has the values of the expression: a new one, unless it is a plain column.
  Slot computing(BoundPtr);

  /// Returns the expression that reads a slot. For a NULL literal that is the literal, which still takes any type.
  BoundPtr reading(Slot) const;

  const SlotDefinition& operator[](Slot slot) const { return definitions_[slot]; }
  Slot size() const { return static_cast<Slot>(definitions_.size()); }

  /// Returns, ascending, the slots and all that they are made from, but not what those `at_hand` are made from.
  Slots reach(Slots, FunctionRef<bool(Slot)> at_hand) const;

 private:
  std::vector<SlotDefinition> definitions_;
};

/// Returns the slots of both lists, ascending and each once.
Slots united(Slots, const Slots&);

/// Returns the slots that the expressions read, ascending and each once.
Slots slots_read(const std::vector<BoundPtr>&);

}  // namespace quorvane
