#include <arrow/array.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <unordered_map>

#include "base/numbers.h"
#include "base/parallel.h"
#include "data/cell.h"
#include "data/text.h"
#include "data/text_column.h"
#include "storage/scan/read.h"
#include "storage/scan/scan.h"
#include "storage/statistics/statistics.h"

namespace quorvane {
namespace {

constexpr uint64_t kSampledRows = 100'000;
constexpr size_t kBuckets = 32;
constexpr size_t kMostCommon = 16;

/// Visits the values that aren't NULL if they are integers or floats, and tells whether they are.
bool for_each_number(const arrow::Array& values, auto&& visit) {
  auto visit_all = [&](const auto* numbers) {
    bool has_nulls = values.null_count() > 0;
    for (int64_t row = 0; row < values.length(); ++row)
      if (!has_nulls || values.IsValid(row)) visit(row, numbers[row]);
    return true;
  };
  if (values.type_id() == arrow::Type::INT64) return visit_all(values.data()->GetValues<int64_t>(1));
  return values.type_id() == arrow::Type::DOUBLE && visit_all(values.data()->GetValues<double>(1));
}

std::string text_of(const Value& cell) {
  if (cell.kind() == ValueKind::binary) return value_to_text(cell);
  std::string text = cell_to_text(cell);
  if (cell.kind() == ValueKind::timestamp) std::ranges::replace(text, ' ', 'T');
  return text;
}

/// The statistics of a column over some of the rows.
struct PartialStats {
  uint64_t values = 0;
  std::string lowest, highest;
  std::optional<double> lowest_number, highest_number;
  std::vector<std::string> sample;

  void add_texts(std::string_view low, std::string_view high, uint64_t count) {
    if (values == 0 || low < lowest) lowest = low;
    if (values == 0 || high > highest) highest = high;
    values += count;
  }

  void add_numbers(double low, double high) {
    if (!lowest_number || low < *lowest_number || std::isnan(*lowest_number)) lowest_number = low;
    if (!highest_number || high > *highest_number || std::isnan(*highest_number)) highest_number = high;
  }
};

/// Samples the rows `first_sampled`, `first_sampled + step`, …
PartialStats examine(const arrow::Array& values, uint64_t first_sampled, uint64_t step) {
  PartialStats found;
  uint64_t next_sampled = first_sampled;
  auto add = [&](uint64_t row, std::string_view text) {
    found.add_texts(text, text, 1);
    while (next_sampled < row) next_sampled += step;
    if (next_sampled == row) found.sample.emplace_back(text);
  };
  auto add_number = [&](int64_t row, auto number) {
    char text[kMaxNumberText];
    add(row, {text, write_number(text, number)});
    found.add_numbers(static_cast<double>(number), static_cast<double>(number));
  };
  if (for_each_number(values, add_number)) return found;
  std::optional<TextColumn> texts;
  if (is_text(*values.type())) texts.emplace(values);
  for (int64_t row = 0; row < values.length(); ++row) {
    if (texts ? texts->is_null(row) : values.IsNull(row)) continue;
    texts ? add(row, (*texts)[row]) : add(row, text_of(value_from_array(values, row)));
  }
  return found;
}

class ColumnAnalyzer {
 public:
  ColumnAnalyzer(const Scan& scan, std::span<const Selection> morsels, int column)
      : scan_(scan),
        morsels_(morsels),
        column_(column),
        rows_(scan.snapshot().live_rows),
        step_(std::max<uint64_t>(rows_ / kSampledRows, 1)) {}

  ColumnStats run() const {
    std::vector<uint64_t> starts{0};
    for (const Selection& morsel : morsels_) starts.push_back(starts.back() + morsel.count);
    std::vector<PartialStats> parts = map_ordered(scan_.context(), morsels_.size(), [&](size_t i) {
      return examine(*values(i), (step_ - starts[i] % step_) % step_, step_);
    });
    PartialStats all;
    for (const PartialStats& part : parts) {
      if (part.values > 0) all.add_texts(part.lowest, part.highest, part.values);
      if (part.lowest_number) all.add_numbers(*part.lowest_number, *part.highest_number);
    }
    ColumnStats stats{0, rows_ - all.values, all.lowest, all.highest, all.lowest_number, all.highest_number, {}, {}};
    count_sample(parts, stats);
    if (all.lowest_number < all.highest_number) stats.histogram = histogram(*all.lowest_number, *all.highest_number);
    return stats;
  }

 private:
  ArrayPtr values(size_t morsel) const {
    return scan_.reader(morsels_[morsel]).values(column_, morsels_[morsel].rows());
  }

  void count_sample(std::span<const PartialStats> parts, ColumnStats& stats) const {
    std::unordered_map<std::string_view, uint64_t> counts(std::min(rows_, kSampledRows));
    for (const PartialStats& part : parts)
      for (const std::string& text : part.sample) counts[text] += step_;
    double scaled =
        static_cast<double>(rows_) * static_cast<double>(counts.size()) / static_cast<double>(divide_up(rows_, step_));
    stats.ndv = step_ == 1 ? counts.size() : std::min(rows_, saturate<uint64_t>(std::round(scaled)));
    std::vector<std::pair<std::string_view, uint64_t>> common(std::min(counts.size(), kMostCommon));
    std::partial_sort_copy(
        counts.begin(), counts.end(), common.begin(), common.end(),
        [](const auto& a, const auto& b) { return std::tie(b.second, a.first) < std::tie(a.second, b.first); });
    stats.most_common.assign(common.begin(), common.end());
  }

  std::vector<HistogramBucket> histogram(double lowest, double highest) const {
    double width = (highest - lowest) / kBuckets;
    auto counts = map_ordered(scan_.context(), morsels_.size(), [&](size_t i) {
      std::array<uint64_t, kBuckets> in_morsel{};
      for_each_number(*values(i), [&](int64_t, auto number) {
        ++in_morsel[std::min<uint64_t>(saturate<uint32_t>((static_cast<double>(number) - lowest) / width),
                                       kBuckets - 1)];
      });
      return in_morsel;
    });
    std::vector<HistogramBucket> buckets;
    for (size_t i = 0; i < kBuckets; ++i) {
      double number = static_cast<double>(i);
      buckets.push_back({lowest + number * width, i + 1 == kBuckets ? highest : lowest + (number + 1) * width, 0});
      for (const auto& in_morsel : counts) buckets.back().count += in_morsel[i];
    }
    return buckets;
  }

  const Scan& scan_;
  std::span<const Selection> morsels_;
  int column_;
  uint64_t rows_;
  uint64_t step_;
};

}  // namespace

TableStats collect_table_stats(const Snapshot& snapshot, CallContext& context) {
  Scan scan(snapshot, {}, {}, context);
  std::vector<Selection> morsels = find_rows(scan);
  std::vector<int> columns = all_columns(*snapshot.schema);
  auto found =
      map_ordered(context, columns.size(), [&](size_t i) { return ColumnAnalyzer(scan, morsels, columns[i]).run(); });
  ArrowSchemaPtr fields = schema_of_columns(*snapshot.schema, columns);
  TableStats stats;
  stats.row_count = snapshot.live_rows;
  for (size_t i = 0; i < columns.size(); ++i)
    stats.columns[fields->field(static_cast<int>(i))->name()] = std::move(found[i]);
  return stats;
}

}  // namespace quorvane
