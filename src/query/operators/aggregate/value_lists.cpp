// Percentiles and the lists of texts: keeps all values, and counting-sorts them by group at the end.

#include <arrow/array.h>

#include <algorithm>
#include <cmath>
#include <compare>
#include <numeric>
#include <unordered_set>

#include "base/error.h"
#include "base/parallel.h"
#include "data/array_writer.h"
#include "data/concatenate.h"
#include "data/take_rows.h"
#include "data/text.h"
#include "data/text_column.h"
#include "query/operators/aggregate/group_values.h"
#include "query/operators/columns.h"

namespace quorvane {
namespace {

std::span<const GroupId> ids_in(const arrow::Array& groups) {
  return {groups.data()->GetValues<GroupId>(1), static_cast<size_t>(groups.length())};
}

double number_at(const arrow::ArrayData& numbers, size_t row) {
  if (numbers.type->id() == arrow::Type::DOUBLE) return numbers.GetValues<double>(1)[row];
  if (numbers.type->id() == arrow::Type::INT64) return numbers.GetValues<int64_t>(1)[row];
  return numbers.GetValues<uint64_t>(1)[row];
}

class ValueLists final : public GroupValues {
 public:
  explicit ValueLists(TypePtr type) : type_(std::move(type)) {}

  void add(size_t batches, FunctionRef<GroupedValues(size_t)> batch, MemoryCharge& charge,
           CallContext& context) override {
    for (const auto& [groups, values] : map_ordered(context, batches, batch)) {
      if (values->length() == 0) continue;
      charge.add(values->length() * kBytesPerKeptValue + text_bytes(*values));
      groups_.push_back(groups);
      parts_.push_back(values);
    }
  }

  void close(size_t id_limit, MemoryCharge&, CallContext& context) override {
    values_ = concatenate(type_, std::exchange(parts_, {}), context);
    if (arrow::is_numeric(type_->id())) values_ = widened(values_);
    if (values_->length() >= kNoRow)
      throw Error{ErrorKind::unsupported, "Too many values: percentiles and lists take at most about 4 billion rows"};

    starts_.assign(id_limit + 1, 0);
    for (const ArrayPtr& groups : groups_)
      for (GroupId group : ids_in(*groups)) ++starts_[group + 1];
    std::partial_sum(starts_.begin(), starts_.end(), starts_.begin());

    rows_.resize(values_->length());
    PoolVector<uint32_t> next_places = starts_;
    uint32_t row = 0;
    for (const ArrayPtr& groups : std::exchange(groups_, {})) {
      context.check_cancelled();
      for (GroupId group : ids_in(*groups)) rows_[next_places[group]++] = row++;
    }
  }

  ArrayPtr finish(const Aggregate& aggregate, std::span<const GroupId> groups) const override {
    if (aggregate.kind == AggregateKind::percentile)
      return percentiles(groups, std::clamp(aggregate.fraction, 0.0, 1.0));
    if (aggregate.kind == AggregateKind::group_concat) return lists(groups, aggregate.separator, false);
    return lists(groups, {"\0", 1}, aggregate.kind == AggregateKind::collect_set);
  }

 private:
  std::span<const uint32_t> rows_of(GroupId group) const {
    return std::span(rows_).subspan(starts_[group], starts_[group + 1] - starts_[group]);
  }

  ArrayPtr percentiles(std::span<const GroupId> groups, double fraction) const {
    if (!arrow::is_numeric(type_->id())) return make_null_array(arrow::float64(), groups.size());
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
      std::ranges::nth_element(numbers, rank, [](double a, double b) { return std::strong_order(a, b) < 0; });
      results[i] = *rank;
    }
    return results.finish();
  }

  ArrayPtr lists(std::span<const GroupId> groups, std::string_view separator, bool drops_repeats) const {
    const bool has_text = !is_bytes(*type_);  // Bytes would make a text that isn't UTF-8.
    TextWriter results(groups.size());
    for (GroupId group : groups) {
      const std::span<const uint32_t> rows = rows_of(group);
      std::unordered_set<std::string> seen;
      for (size_t i = 0; has_text && i < rows.size(); ++i) {
        const std::string text = array_value_to_string(*values_, rows[i]);
        if (drops_repeats && !seen.insert(text).second) continue;
        if (i > 0) results.append(separator);
        results.append(text);
      }
      results.end_cell();
    }
    return results.finish();
  }

  TypePtr type_;
  std::vector<ArrayPtr> groups_;
  std::vector<ArrayPtr> parts_;

  // These are made by `close`.
  ArrayPtr values_;
  PoolVector<uint32_t> rows_;    // Indices into `values_`, group by group.
  PoolVector<uint32_t> starts_;  // Where in `rows_` each group starts, and where the last one ends.
};

}  // namespace

std::unique_ptr<GroupValues> make_value_lists(const TypePtr& input, bool) {
  return std::make_unique<ValueLists>(input);
}

}  // namespace quorvane
