#include "query/executor/operators/group_values.h"

#include <arrow/array.h>
#include <arrow/compute/cast.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <compare>
#include <numeric>

#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "data/text.h"
#include "data/text_column.h"
#include "query/executor/operators/columns.h"

namespace quorvane {
namespace {

constexpr uint64_t kBytesPerValue = 8;

std::span<const GroupId> groups_in(const GroupValues::Batch& batch) {
  return {batch.groups->data()->GetValues<GroupId>(1), static_cast<size_t>(batch.groups->length())};
}

double number_at(const arrow::ArrayData& numbers, size_t row) {
  if (numbers.type->id() == arrow::Type::DOUBLE) return numbers.GetValues<double>(1)[row];
  if (numbers.type->id() == arrow::Type::INT64) return numbers.GetValues<int64_t>(1)[row];
  return numbers.GetValues<uint64_t>(1)[row];
}

}  // namespace

GroupValues::Keep GroupValues::what_to_keep(AggregateKind kind) {
  if (kind == AggregateKind::count_distinct) return Keep::distinct_count;
  return kind == AggregateKind::collect_set ? Keep::distinct_values : Keep::all_values;
}

GroupValues::GroupValues(const Aggregate& aggregate, const TypePtr& input, bool has_one_group)
    : column_(aggregate.column), keep_(what_to_keep(aggregate.kind)), type_(input), has_one_group_(has_one_group) {
  if (keep_ == Keep::all_values) return;
  const TypePtr pair[] = {arrow::uint32(), type_};
  pair_layout_.emplace(std::span(pair).subspan(has_one_group_));
}

bool GroupValues::serves(const Aggregate& aggregate) const {
  return aggregate.column == column_ && what_to_keep(aggregate.kind) == keep_;
}

void GroupValues::add(std::vector<Batch> wave, double waves, MemoryCharge& charge, Work& work) {
  parallel_for(work, wave.size(), [&](size_t i) {
    Batch& batch = wave[i];
    batch.values = with_plain_nulls(batch.values);
    if (batch.values->null_count() == 0) return;
    const PoolVector<uint32_t> rows = valid_rows(*batch.values);
    batch = {take_rows(*batch.groups, rows), take_rows(*batch.values, rows)};
  });
  auto is_empty = [](const Batch& batch) { return batch.groups->length() == 0; };
  std::erase_if(wave, is_empty);
  if (wave.empty()) return;
  if (keep_ != Keep::all_values) keep_first_appearances(wave, waves, work);

  for (Batch& batch : wave) {
    if (is_empty(batch)) continue;
    charge.add(batch.groups->length() * kBytesPerValue + (batch.values ? text_bytes(*batch.values) : 0));
    batches_.push_back(std::move(batch));
  }
}

void GroupValues::keep_first_appearances(std::span<Batch> wave, double waves, Work& work) {
  std::vector<Parcel> parcels = map_ordered(work, wave.size(), [&](size_t i) {
    const ArrayPtr pair[] = {wave[i].groups, wave[i].values};
    return Parcel(*pair_layout_, std::span(pair).subspan(has_one_group_), wave[i].groups->length());
  });
  if (!pairs_) pairs_.emplace(*pair_layout_, entry_count(parcels) * waves);
  pairs_->add(parcels, work);
  parallel_for(work, wave.size(), [&](size_t i) {
    const PoolVector<uint32_t> rows = parcels[i].new_rows();
    wave[i] = {take_rows(*wave[i].groups, rows),
               keep_ == Keep::distinct_count ? nullptr : take_rows(*wave[i].values, rows)};
  });
}

void GroupValues::close(size_t id_limit, Work& work) {
  pairs_.reset();
  starts_.assign(id_limit + 1, 0);
  count_by_group(work);
  std::exclusive_scan(starts_.begin(), starts_.end(), starts_.begin(), uint64_t{0});
  if (keep_ != Keep::distinct_count && !batches_.empty()) sort_by_group(work);
  batches_.clear();
}

void GroupValues::count_by_group(Work& work) {
  parallel_for(work, batches_.size(), [&](size_t i) {
    auto count = [&](GroupId group, uint64_t values) {
      std::atomic_ref(starts_[group]).fetch_add(values, std::memory_order_relaxed);
    };
    const std::span<const GroupId> groups = groups_in(batches_[i]);
    if (groups.size() < starts_.size()) {
      for (GroupId group : groups) count(group, 1);
      return;
    }
    // Lanes would fight over so few counters.
    std::vector<uint32_t> counts(starts_.size());
    for (GroupId group : groups) ++counts[group];
    for (GroupId group = 0; group < counts.size(); ++group)
      if (counts[group]) count(group, counts[group]);
  });
}

void GroupValues::sort_by_group(Work& work) {
  if (starts_.back() >= kNoRow)
    throw Error{ErrorKind::unsupported, "Too many values: percentiles and lists take at most about 4 billion rows"};
  rows_.resize(starts_.back());
  std::vector<uint64_t> places = starts_;
  std::vector<ArrayPtr> parts;
  uint32_t row = 0;
  for (const Batch& batch : batches_) {
    work.check_cancelled();
    for (GroupId group : groups_in(batch)) rows_[places[group]++] = row++;
    parts.push_back(batch.values);
  }
  values_ = concatenate(type_, parts, work);
  if (arrow::is_numeric(type_->id())) values_ = widened(values_);
}

std::span<const uint32_t> GroupValues::rows_of(GroupId group) const {
  return std::span(rows_).subspan(starts_[group], starts_[group + 1] - starts_[group]);
}

ArrayPtr GroupValues::finish(const Aggregate& aggregate, std::span<const GroupId> groups) const {
  switch (aggregate.kind) {
    case AggregateKind::count_distinct:
      return counts(groups);
    case AggregateKind::percentile:
      return percentiles(groups, std::clamp(aggregate.fraction, 0.0, 1.0));
    case AggregateKind::group_concat:
      return lists(groups, aggregate.separator);
    default:
      return lists(groups, {"\0", 1});
  }
}

ArrayPtr GroupValues::counts(std::span<const GroupId> groups) const {
  FixedWriter<int64_t> results(arrow::int64(), groups.size());
  for (size_t i = 0; i < groups.size(); ++i) results[i] = starts_[groups[i] + 1] - starts_[groups[i]];
  return results.finish();
}

ArrayPtr GroupValues::percentiles(std::span<const GroupId> groups, double fraction) const {
  if (!values_ || !arrow::is_numeric(type_->id())) return make_null_array(arrow::float64(), groups.size());
  FixedWriter<double> results(arrow::float64(), groups.size());
  PoolVector<double> numbers;
  for (size_t i = 0; i < groups.size(); ++i) {
    numbers.clear();
    for (uint32_t row : rows_of(groups[i])) numbers.push_back(number_at(*values_->data(), row));
    if (numbers.empty()) {
      results.set_null(i);
      continue;
    }
    const auto rank = numbers.begin() + std::lround(fraction * (numbers.size() - 1));
    std::nth_element(numbers.begin(), rank, numbers.end(),
                     [](double a, double b) { return std::strong_order(a, b) < 0; });
    results[i] = *rank;
  }
  return results.finish();
}

ArrayPtr GroupValues::lists(std::span<const GroupId> groups, std::string_view separator) const {
  const std::optional<TextColumn> texts =
      values_ && is_text(*type_) ? std::optional(TextColumn(*values_)) : std::nullopt;
  const bool has_text = !is_bytes(*type_);  // Bytes would make a text that isn't UTF-8.
  TextWriter results(groups.size());
  for (GroupId group : groups) {
    const std::span<const uint32_t> rows = rows_of(group);
    for (size_t i = 0; has_text && i < rows.size(); ++i) {
      if (i > 0) results.append(separator);
      texts ? results.append((*texts)[rows[i]]) : results.append(array_value_to_string(*values_, rows[i]));
    }
    results.end_cell();
  }
  return results.finish();
}

}  // namespace quorvane
