#include "query/binder/source_map.h"

#include <algorithm>

#include "base/sorted.h"
#include "query/expressions/comparison.h"

namespace quorvane {

SourceMap::SourceMap(const std::vector<BoundSource>& sources, const SlotTable& slots) : slots_(slots) {
  for (size_t source = 0; source < sources.size(); ++source)
    for (Slot slot : sources[source].columns) sources_.emplace_back(slot, source);
  sources_ = sorted_without_repeats(std::move(sources_));
}

SourceMap::SourceMap(std::span<const Slots> columns, const SlotTable& slots) : slots_(slots) {
  for (size_t source = 0; source < columns.size(); ++source)
    for (Slot slot : columns[source]) sources_.emplace_back(slot, source);
  sources_ = sorted_without_repeats(std::move(sources_));
}

std::optional<size_t> SourceMap::source_of(Slot slot) const {
  auto found = std::ranges::lower_bound(sources_, std::pair(slot, size_t{0}));
  return found != sources_.end() && found->first == slot ? std::optional(found->second) : std::nullopt;
}

Slots SourceMap::reach(Slots slots) const {
  return slots_.reach(std::move(slots), [&](Slot slot) { return source_of(slot).has_value(); });
}

SourceSet SourceMap::sources_read(Slots slots) const {
  SourceSet read;
  for (Slot slot : reach(std::move(slots)))
    if (auto source = source_of(slot)) read.push_back(*source);
  return sorted_without_repeats(std::move(read));
}

std::optional<std::pair<BoundPtr, BoundPtr>> SourceMap::key_operands(const BoundExpr& condition, size_t source) const {
  if (!is_equality(condition) || condition.is_volatile() || condition.needs_all_rows()) return std::nullopt;
  for (size_t own : {1, 0}) {
    const BoundPtr &mine = condition.operands()[own], &theirs = condition.operands()[1 - own];
    if (sources_read(*mine) != SourceSet{source}) continue;
    const SourceSet others = sources_read(*theirs);
    if (!others.empty() && !std::ranges::binary_search(others, source)) return std::pair(theirs, mine);
  }
  return std::nullopt;
}

}  // namespace quorvane
