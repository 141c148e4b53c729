#include "query/executor/select/key_filters.h"

#include <arrow/record_batch.h>

#include <algorithm>
#include <set>

#include "query/operators/cardinality.h"
#include "query/operators/key_filter.h"
#include "query/operators/work_sizes.h"

namespace quorvane {
namespace {

/// A filter that keeps more of the rows costs more than it saves.
constexpr double kMostKept = 0.7;

/// A whole table usually has every key that others refer to, so its filter is only tried where that is cheap.
constexpr double kRowsPerKeyOfWholeTable = 16;

class KeyTransfer {
 public:
  KeyTransfer(std::span<JoinInput> inputs, std::span<const KeyFlow> flows, const SourceMap& map, RunState& run)
      : inputs_(inputs), flows_(flows), map_(map), run_(run) {
    for (size_t source = 0; source < inputs.size(); ++source) waiting_.insert(source);
  }

  void run() {
    while (waiting_.size() > 1) {
      const auto smallest = std::ranges::min_element(waiting_, {}, [&](size_t source) { return inputs_[source].size; });
      push_from(inputs_[waiting_.extract(smallest).value()]);
    }
  }

 private:
  std::set<Slot> reached_from(Slot key) const {
    std::set<Slot> reached;
    for (Slots open{key}; !open.empty();) {
      const auto flows = std::ranges::equal_range(flows_, open.back(), {}, &KeyFlow::from);
      open.pop_back();
      for (const KeyFlow& flow : flows)
        if (reached.insert(flow.to).second) open.push_back(flow.to);
    }
    return reached;
  }

  /// Returns the flows from the input that are worth trying, by the source that they lead to.
  std::map<size_t, std::vector<KeyFlow>> flows_from(JoinInput& input) const {
    const TableScan* scan = input.rows.table_scan();
    const double fewest_rows = scan && scan->passes_every_row() ? kRowsPerKeyOfWholeTable * input.size : 0;
    std::map<size_t, std::vector<KeyFlow>> by_target;
    for (Slot from : input.columns) {
      if (!input.rows.has(from)) continue;
      for (Slot to : reached_from(from)) {
        const size_t source = *map_.source_of(to);
        JoinInput& target = inputs_[source];
        if (waiting_.contains(source) && target.rows.table_scan() && target.rows.has(to) && target.size > fewest_rows)
          by_target[source].push_back({from, to});
      }
    }
    return by_target;
  }

  void push_from(JoinInput& input) {
    const auto by_target = flows_from(input);
    if (by_target.empty()) return;
    input.size = input.rows.count_rows();
    std::map<Slots, JoinKeyFilter> filters;
    for (const auto& [source, flows] : by_target) {
      JoinInput& target = inputs_[source];
      auto filter_of = [&](const Slots& key) -> const JoinKeyFilter& {
        if (!filters.contains(key)) filters.emplace(key, make_filter(input.rows, key, target));
        return filters.at(key);
      };
      Slots own_key, target_key;
      for (const auto [from, to] : flows) {
        filter_column(target, to, filter_of({from}));
        double& distinct = target.distinct_keys.try_emplace(to, input.size).first->second;
        distinct = std::min(distinct, input.size);
        own_key.push_back(from);
        target_key.push_back(to);
      }
      if (flows.size() > 1) filter_combinations(target, target_key, filter_of(own_key));
    }
  }

  JoinKeyFilter make_filter(Relation rows, const Slots& key, JoinInput& target) const {
    rows.keep(key);
    JoinKeyFilter filter(rows.batch()->columns(), target.rows.table_scan()->snapshot->live_rows);
    run_.joins.charge(filter.bytes());
    return filter;
  }

  void filter_column(JoinInput& target, Slot key, const JoinKeyFilter& filter) const {
    TableScan scan = *target.rows.table_scan();
    scan.filter.tests.push_back({scan.columns[target.rows.position(key)], filter.accepted()});
    adopt_if_selective(target, std::move(scan));
  }

  void filter_combinations(JoinInput& target, const Slots& key, const JoinKeyFilter& filter) const {
    TableScan scan = *target.rows.table_scan();
    std::vector<BoundPtr> columns;
    for (Slot slot : key)
      columns.push_back(make_column(scan.slot_of(scan.columns[target.rows.position(slot)]), run_.slots[slot].type));
    scan.rest.insert(scan.rest.begin(), filter.condition(std::move(columns)));
    adopt_if_selective(target, std::move(scan));
  }

  void adopt_if_selective(JoinInput& target, TableScan filtered) const {
    const double size = estimate_rows(filtered.start(run_.context));
    if (size > kMostKept * target.size) return;
    *target.rows.table_scan() = std::move(filtered);
    target.size = size;
  }

  std::span<JoinInput> inputs_;
  std::span<const KeyFlow> flows_;
  const SourceMap& map_;
  RunState& run_;
  std::set<size_t> waiting_;
};

}  // namespace

void push_key_filters(std::span<JoinInput> inputs, std::span<const KeyFlow> flows, const SourceMap& map,
                      RunState& run) {
  auto is_large = [](const JoinInput& input) { return input.size > work_sizes().unplanned_rows; };
  if (!flows.empty() && std::ranges::any_of(inputs, is_large)) KeyTransfer(inputs, flows, map, run).run();
}

}  // namespace quorvane
