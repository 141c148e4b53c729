// Grouping, joins and set operations on batches made by hand. Each batch of a table is a piece of its stream.

#include "query/operators/aggregate/grouping.h"

#include "probe.h"
#include "query/executor/select/scan_aggregation.h"
#include "query/operators/collect.h"
#include "query/operators/columns.h"
#include "query/operators/join.h"
#include "query/operators/join_memory.h"
#include "query/operators/set_operation.h"
#include "query/operators/work_sizes.h"
#include "storage/format/segment_cache.h"

namespace quorvane::python {
namespace {

using namespace std::literals;

Stream stream_from(const Batches& table) { return stream_of(table.schema, table.batches); }

std::vector<int> all_of(const Batches& table) { return all_positions(*table.schema); }

BatchPtr aggregate(const Batches& table, const std::vector<int>& keys, const std::vector<std::string>& kinds,
                   const std::vector<int>& columns) {
  const auto names = {"count_rows"sv,   "count"sv,       "count_distinct"sv, "sum"sv,
                      "average"sv,      "minimum"sv,     "maximum"sv,        "percentile"sv,
                      "collect_list"sv, "collect_set"sv, "group_concat"sv,   "first"sv};
  std::vector<Aggregate> aggregates;
  for (size_t i = 0; i < kinds.size(); ++i)
    aggregates.push_back({by_name<AggregateKind>(kinds[i], names), columns.at(i)});
  CallContext context;
  MemoryCharge charge(context.memory);
  return collect(aggregate_rows(stream_from(table), keys, aggregates, charge, context), context);
}

BatchPtr join_tables(std::string_view kind, const Batches& left, const Batches& right, const std::vector<int>& keys) {
  CallContext context;
  JoinMemory memory(context);
  Join join{.kind = by_name<JoinKind>(kind, {"inner", "left", "right", "full", "semi", "anti"}),
            .probe_rows = stream_from(left),
            .probe = {keys, {}, all_of(left)},
            .build_rows = collect(stream_from(right), context),
            .build = {keys, {}, kind == "semi" || kind == "anti" ? std::vector<int>{} : all_of(right)},
            .expected_probe_rows = left.batches.size() % 2 * 1e6};  // Half of the cases prepare the build side.
  return collect(join_rows(std::move(join), memory, context).rows, context);
}

BatchPtr combine(std::string_view op, bool all, const Batches& left, const Batches& right) {
  CallContext context;
  const auto chosen = by_name<SetOperator>(op, {"unite", "intersect", "except"});
  return collect(set_operation(chosen, all, stream_from(left), stream_from(right), context), context);
}

uint64_t count_runs(std::string_view runner) {
  return times_run(by_name<ScanRunner>(runner, {"totals", "fused_pass", "bitsets", "per_group_filter"}));
}

const Functions kFunctions{
    function<count_runs>("times_run(runner)", "Counts how often a runner over encoded columns has answered."),
    function<SegmentCache::reset>("reset_segment_cache(capacity)", "Empties it, and sets its capacity in bytes."),
    function<aggregate>("aggregate_rows(table, keys, kinds, columns)",
                        "Computes an aggregate of each kind, over its column."),
    function<join_tables>("join_rows(kind, left, right, keys)",
                          "Joins by the same columns of both sides. The left one probes."),
    function<combine>("set_operation(op, all, left, right)"),
    function<use_tiny_work_sizes>("use_tiny_work_sizes(tiny)", "Makes partitions, rounds and blocks of pairs tiny."),
};

}  // namespace
}  // namespace quorvane::python
