// Sources that are made of several SELECTs: set operations and recursive queries.
#include <arrow/record_batch.h>
#include <arrow/util/byte_size.h>

#include <algorithm>

#include "data/concatenate.h"
#include "query/executor/select/execution.h"
#include "query/executor/select/scan_aggregation.h"
#include "query/operators/seen_rows.h"

namespace quorvane {
namespace {

constexpr int kMostRounds = 1000;

bool unites(const SetBranch& branch) { return branch.set_operator == SetOperator::unite; }
bool only_appends(const SetBranch& branch) { return unites(branch) && branch.all; }

}  // namespace

Relation Execution::combine(const SetOperations& sets, const Slots& columns, const Slots& wanted) {
  const bool compares_rows = !std::ranges::all_of(sets.branches, only_appends);
  if (compares_rows) run_.batches = ScanBatches::whole_segments;
  const Slots& kept = compares_rows ? columns : wanted;
  std::vector<Relation> parts;
  for (const SetBranch& branch : sets.branches) {
    Slots own;
    for (Slot slot : kept) own.push_back(branch.columns[slot - columns.front()]);
    parts.push_back(open(*branch.select, own));
    project(parts.back(), own);
    parts.back().rename(kept);
  }
  if (context_.use_fast_paths && parts.size() > 1 && !sets.branches.back().all) {
    if (std::ranges::all_of(sets.branches, unites))
      if (std::optional<Relation> rows = union_of_scans(parts, run_)) return std::move(*rows);
    // The result has no duplicates, and no operator counts them. A scan sheds its own far more cheaply than hashing.
    for (Relation& part : parts) try_distinct_scan(part, kept, {}, kNoLimit);
  }
  return apply_from_left(sets.branches, parts);
}

/// Removes the duplicates of a chain of unions once, at its last UNION without ALL.
Relation Execution::apply_from_left(std::span<const SetBranch> branches, std::span<Relation> parts) {
  size_t first = 0;
  for (size_t i = 1; i < parts.size(); ++i) {
    bool next_drops_repeats = i + 1 < parts.size() && unites(branches[i + 1]) && !branches[i + 1].all;
    if (unites(branches[i]) && (branches[i].all || next_drops_repeats)) continue;
    Relation left = unite_all(parts.subspan(first, i - first));
    parts[i] = apply(branches[i].set_operator, branches[i].all, std::move(left), std::move(parts[i]));
    first = i;
  }
  return unite_all(parts.subspan(first));
}

/// Unites by halves, so that a long chain of unions makes no deep stream.
Relation Execution::unite_all(std::span<Relation> parts) {
  if (parts.size() == 1) return std::move(parts.front());
  size_t half = parts.size() / 2;
  return apply(SetOperator::unite, true, unite_all(parts.first(half)), unite_all(parts.subspan(half)));
}

Relation Execution::apply(SetOperator set_operator, bool all, Relation left, Relation right) {
  Stream rows = set_operation(set_operator, all, left.take_stream(), right.take_stream(), run_.context);
  return all ? Relation(run_, left.slots(), std::move(rows), {&left, &right})
             : Relation(run_, left.slots(), std::move(rows));
}

Relation Execution::recurse(const Recursion& recursion, const Slots& columns) {
  BatchPtr latest = combine(recursion.anchor, columns, columns).batch();
  const ArrowSchemaPtr schema = latest->schema();
  std::optional<SeenRows> seen;
  if (!recursion.all) seen.emplace(*schema);

  std::vector<BatchPtr> rounds;
  uint64_t rows = 0;
  while (true) {
    if (seen) latest = seen->keep_new(latest, run_.context);
    if (latest->num_rows() == 0) break;
    if (std::ssize(rounds) > kMostRounds)  // The anchor is no round.
      throw Error(ErrorKind::invalid_input, "Recursive query '", recursion.name, "' did not end within ", kMostRounds,
                  " rounds");
    run_.charge.add(take(arrow::util::ReferencedBufferSize(*latest)));
    rounds.push_back(latest);
    if ((rows += latest->num_rows()) >= recursion.enough) break;
    context_.check_cancelled();
    BoundQuery round = recursion.bind_round(latest);
    latest = run_bound_query(round, round.select->output_slots(), context_);
  }
  return Relation(run_, columns, concatenate(schema, rounds, run_.context)->columns(), rows);
}

}  // namespace quorvane
