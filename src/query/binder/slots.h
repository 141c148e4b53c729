// A slot is the number of a column that a query reads or computes: a column of a table, a derived table or a subquery,
// an aggregate or a select item. Bound expressions name columns by slot, whatever their position in a batch.
//
// A slot knows its inputs, so nothing is read, carried or computed that the result doesn't depend on.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "base/function_ref.h"
#include "query/expressions/bound_expr.h"
#include "query/expressions/functions/json_documents.h"

namespace quorvane {

struct CorrelatedSubquery;

using Slot = int;
using Slots = std::vector<Slot>;

/// A slot with an expression or a subquery can be computed wherever its inputs are available. Every other slot is
/// filled by one step of the query: a source, the grouping or the windows.
struct SlotDefinition {
  TypePtr type;
  Slots inputs = {};  // Inputs have lower numbers than the slot.
  BoundPtr expression = nullptr;
  std::shared_ptr<const CorrelatedSubquery> subquery = nullptr;
  std::optional<JsonMember> json_member = {};  // Set if the expression reads this member of its input.
  bool is_dimensionless_vector = false;        // A vector column that has never held a vector; its type is text.
  std::string function_name = {};              // Set if it is MOD or SUBSTR of its input, and tells the constants.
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

  /// Returns the slots and their transitive inputs, ascending. The search stops at slots that are `is_available`.
  Slots reach(Slots, FunctionRef<bool(Slot)> is_available) const;

 private:
  std::deque<SlotDefinition> definitions_;  // Plans add slots while streams refer to earlier ones.
};

/// Returns the slots of both lists, ascending and each once.
Slots slot_union(Slots, const Slots&);

/// Returns the slots of one list and then those of the other.
Slots slot_list(Slots, const Slots&);

/// Returns the slots that the expressions read, ascending and each once.
Slots slots_read(const std::vector<BoundPtr>&);

}  // namespace quorvane
