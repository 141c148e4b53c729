#include "storage/aggregate/dict_count_scan.h"

#include <algorithm>

#include "data/text_column.h"
#include "storage/aggregate/fused_pass.h"

namespace quorvane {

std::optional<std::vector<DictCount>> mmap_dict_count_scan(const Snapshot& table, int text_column, const Filter& first,
                                                           const Filter& second, CallContext& context) {
  const Scan scan(table, Filter{.needs = Filter::Needs::any, .parts = {first, second}}, nullptr, context);
  const std::optional<FusedGroups> groups = fused_filter_group_aggregate(
      scan, {.keys = {{text_column}}, .aggregates = {{.condition = first}, {.condition = second}}});
  if (!groups) return std::nullopt;

  const TextColumn texts(*groups->keys[0]);
  std::vector<DictCount> counts;
  for (int64_t i = 0; i < texts.size(); ++i) {
    auto value = texts.is_null(i) ? std::nullopt : std::optional<std::string>(texts[i]);
    counts.push_back({std::move(value), uint64_t(groups->tallies[0][i].count), uint64_t(groups->tallies[1][i].count)});
  }
  std::ranges::sort(counts, {}, &DictCount::value);
  return counts;
}

}  // namespace quorvane
