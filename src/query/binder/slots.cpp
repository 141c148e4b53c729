#include "query/binder/slots.h"

#include <algorithm>

#include "base/sorted.h"
#include "query/expressions/functions/vectors.h"

namespace quorvane {

Slot SlotTable::add(SlotDefinition definition) {
  definitions_.push_back(std::move(definition));
  return size() - 1;
}

Slot SlotTable::computing(BoundPtr expression) {
  if (auto column = expression->column()) return *column;
  return add({expression->type(), columns_read(*expression), expression});
}

BoundPtr SlotTable::reading(Slot slot) const {
  const SlotDefinition& definition = definitions_[slot];
  if (definition.expression && definition.expression->kind() == Kind::null) return definition.expression;
  return definition.is_dimensionless_vector ? make_dimensionless_vector_column(slot)
                                            : make_column(slot, definition.type);
}

Slots SlotTable::reach(Slots open, FunctionRef<bool(Slot)> is_available) const {
  // Inputs have lower numbers, so taking the highest first meets all mentions of a slot in a row.
  Slots reached;
  reached.reserve(open.size());
  std::ranges::make_heap(open);
  while (!open.empty()) {
    std::ranges::pop_heap(open);
    Slot slot = open.back();
    open.pop_back();
    if (!reached.empty() && reached.back() == slot) continue;
    reached.push_back(slot);
    if (definitions_[slot].inputs.empty() || is_available(slot)) continue;
    for (Slot input : definitions_[slot].inputs) {
      open.push_back(input);
      std::ranges::push_heap(open);
    }
  }
  std::ranges::reverse(reached);
  return reached;
}

Slots slot_union(Slots slots, const Slots& more) { return sorted_without_repeats(slot_list(std::move(slots), more)); }

Slots slot_list(Slots slots, const Slots& more) {
  slots.insert(slots.end(), more.begin(), more.end());
  return slots;
}

Slots slots_read(const std::vector<BoundPtr>& expressions) {
  Slots slots;
  for (const BoundPtr& expression : expressions)
    std::ranges::copy(columns_read(*expression), std::back_inserter(slots));
  return slot_union(std::move(slots), {});
}

}  // namespace quorvane
