#include "data/row_order.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>
#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numeric>
#include <random>

#include "data/array_writer.h"

namespace quorvane {
namespace {

using Random = std::mt19937_64;

/// A key column, and the plain comparison of two of its rows that aren't NULL.
struct KeyColumn {
  ArrayPtr array;
  std::function<std::weak_ordering(uint32_t, uint32_t)> compare;
};

template <class T>
KeyColumn number_column(TypePtr type, size_t rows, Random& random, std::function<T()> next) {
  const bool has_nulls = random() % 2;
  FixedWriter<T> writer(type, rows);
  for (size_t row = 0; row < rows; ++row) {
    writer[row] = next();
    if (has_nulls && random() % 5 == 0) writer.set_null(row);
  }
  auto compare = [values = writer.data()](uint32_t a, uint32_t b) -> std::weak_ordering {
    if (std::isnan(values[a]) || std::isnan(values[b])) return std::isnan(values[a]) <=> std::isnan(values[b]);
    return int{values[a] > values[b]} <=> int{values[a] < values[b]};
  };
  return {writer.finish(), compare};
}

KeyColumn text_column(size_t rows, Random& random) {
  const std::string prefix(random() % 16, 'p');
  TextWriter writer(rows);
  for (size_t row = 0; row < rows; ++row) {
    writer.append(prefix);
    for (size_t length = random() % 10; length > 0; --length) writer.append("\0a\xFF"[random() % 3]);
    random() % 9 ? writer.end_cell() : writer.add_null();
  }
  auto texts = std::static_pointer_cast<arrow::BinaryArray>(writer.finish_bytes());
  return {texts, [texts](uint32_t a, uint32_t b) { return texts->GetView(a) <=> texts->GetView(b); }};
}

KeyColumn random_column(size_t rows, Random& random) {
  constexpr double kOddFloats[] = {0.0, -0.0, NAN, -NAN, INFINITY, -INFINITY, 5e-324, 1.0, 1.0000000000000002};
  constexpr int64_t kOddIntegers[] = {INT64_MIN, INT64_MIN + 1, -1, 0, INT64_MAX - 1, INT64_MAX};
  switch (random() % 7) {
    case 0:
      return number_column<int64_t>(arrow::int64(), rows, random, [&] { return random(); });
    case 1:
      return number_column<int64_t>(arrow::int64(), rows, random, [&] { return kOddIntegers[random() % 6]; });
    case 2:
      return number_column<int64_t>(arrow::int64(), rows, random, [&] { return random() >> random() % 64; });
    case 3:
      return number_column<int32_t>(arrow::date32(), rows, random, [&] { return int(random() % 300) - 150; });
    case 4:
      return number_column<double>(arrow::float64(), rows, random, [&] { return kOddFloats[random() % 9]; });
    case 5:
      return number_column<double>(arrow::float64(), rows, random, [&] { return std::normal_distribution()(random); });
    default:
      return text_column(rows, random);
  }
}

std::weak_ordering compare_by(const KeyColumn& column, SortKey key, uint32_t a, uint32_t b) {
  const bool a_null = column.array->IsNull(a), b_null = column.array->IsNull(b);
  if (a_null || b_null) return key.nulls_first ? b_null <=> a_null : a_null <=> b_null;
  return key.descending ? column.compare(b, a) : column.compare(a, b);
}

void check_against_stable_sort(size_t rows, uint64_t seed) {
  CAPTURE(rows);
  CAPTURE(seed);
  Random random(seed);
  std::vector<KeyColumn> columns;
  std::vector<SortKey> keys;
  auto batch = arrow::RecordBatch::Make(arrow::schema(arrow::FieldVector{}), rows, arrow::ArrayVector{});
  for (int i = 0, count = 1 + random() % 3; i < count; ++i) {
    columns.push_back(random_column(rows, random));
    keys.push_back({i, random() % 2 == 0, random() % 2 == 0});
    batch = *batch->AddColumn(i, "", columns.back().array);
  }
  auto equal_keys = [&](uint32_t a, uint32_t b) {
    size_t key = 0;
    while (key < keys.size() && compare_by(columns[key], keys[key], a, b) == 0) ++key;
    return key;
  };
  std::vector<uint32_t> expected(rows);
  std::iota(expected.begin(), expected.end(), 0);
  std::ranges::stable_sort(expected, [&](uint32_t a, uint32_t b) {
    const size_t key = equal_keys(a, b);
    return key < keys.size() && compare_by(columns[key], keys[key], a, b) < 0;
  });
  std::vector<Tie> ties(rows, Tie::none);
  for (size_t place = 1; place < rows; ++place)
    if (size_t equal = equal_keys(expected[place - 1], expected[place]))
      ties[place] = equal == keys.size() ? Tie::all_keys : Tie::first_key;

  for (uint64_t limit : {kNoLimit, rows / 2, rows / 40, uint64_t{1}}) {
    CAPTURE(limit);
    CallContext context;
    const RowOrder order = order_rows(*batch, keys, limit, context);
    REQUIRE(std::ranges::equal(order.rows, std::span(expected).first(std::min(rows, limit))));
    REQUIRE(std::ranges::equal(order.ties, std::span(ties).first(std::min(rows, limit))));
  }
}

TEST_CASE("rows are ordered as a stable sort with plain comparisons orders them") {
  for (size_t rows : {0, 1, 2, 25, 256, 3000})
    for (uint64_t seed = 0; seed < 60; ++seed) check_against_stable_sort(rows, seed);
}

TEST_CASE("so are rows that are too many for one task") {
  for (uint64_t seed = 0; seed < 10; ++seed) check_against_stable_sort(280'000, seed);
}

}  // namespace
}  // namespace quorvane
