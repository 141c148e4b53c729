#include "data/take_rows.h"

#include <arrow/array.h>
#include <arrow/compute/api.h>
#include <doctest/doctest.h>

#include <random>

#include "base/error.h"
#include "base/integer_set.h"
#include "data/array_writer.h"

namespace quorvane {
namespace {

/// Returns arrays of many types that have NULLs and start at an odd offset.
std::vector<ArrayPtr> sample_arrays(int64_t rows) {
  FixedWriter<int64_t> numbers(arrow::int64(), rows + 3);
  TextWriter texts(rows + 3);
  for (int64_t row = 0; row < rows + 3; ++row) {
    numbers[row] = row % 100;
    if (row % 7 == 0) numbers.set_null(row);
    texts.append_repeated(std::to_string(row), row % 20);
    row % 5 ? texts.end_cell() : texts.add_null();
  }
  ArrayPtr integers = numbers.finish(), strings = texts.finish();
  std::vector<ArrayPtr> arrays{integers, strings, take(arrow::compute::DictionaryEncode(strings)).make_array(),
                               take(arrow::FixedSizeListArray::FromArrays(integers, 1))};
  for (const TypePtr& type : {arrow::boolean(), arrow::int8(), arrow::int16(), arrow::float32()})
    arrays.push_back(take(arrow::compute::Cast(*integers, type)));
  for (const TypePtr& type : {arrow::large_utf8(), arrow::binary(), arrow::large_binary()})
    arrays.push_back(take(arrow::compute::Cast(*strings, type)));
  for (ArrayPtr& array : arrays) array = array->Slice(3);
  return arrays;
}

void check_taken(const arrow::Array& taken, const arrow::Array& source, const std::vector<uint32_t>& rows) {
  FixedWriter<uint32_t> indices(arrow::uint32(), rows.size());
  for (size_t i = 0; i < rows.size(); ++i) rows[i] == kNoRow ? indices.set_null(i) : void(indices[i] = rows[i]);
  CAPTURE(source.type()->ToString());
  check(taken.ValidateFull());
  CHECK(taken.Equals(take(arrow::compute::Take(source, *indices.finish()))));
}

TEST_CASE("rows are taken as Arrow's kernel takes them") {
  std::mt19937 chance(1);
  CallContext context;
  for (const ArrayPtr& array : sample_arrays(500)) {
    for (size_t count : {0, 1, 65, 100'000}) {
      std::vector<uint32_t> rows(count);
      for (uint32_t& row : rows) row = count > 65 && chance() % 9 == 0 ? kNoRow : chance() % 500;
      check_taken(*take_rows(*array, rows, context), *array, rows);
    }
    const uint16_t selected[] = {0, 2, 399};
    check_taken(*take_rows(*array, RowSelection{100, 3, selected}), *array, {100, 102, 499});
    CHECK_THROWS_WITH(take_rows(*array, RowSelection{101, 3, selected}), "Cannot take row 500 of 500");
    std::vector<uint16_t> nearly_all;
    for (uint16_t row = 0; row < 400; ++row)
      if (row % 54 != 3) nearly_all.push_back(row);
    check_taken(*take_rows(*array, RowSelection{0, std::ssize(nearly_all), nearly_all.data()}), *array,
                {nearly_all.begin(), nearly_all.end()});
    const std::vector<uint32_t> only_nulls(3, kNoRow);
    CHECK(take_rows(*array->Slice(0, 0), only_nulls)->null_count() == 3);
  }
}

TEST_CASE("a set of integers knows its members, however far apart they are") {
  for (const std::vector<int64_t>& members : std::vector<std::vector<int64_t>>{
           {}, {0}, {5, -58, 5}, {INT64_MAX, INT64_MAX - 63}, {INT64_MIN, 0, INT64_MAX}, {7, int64_t{1} << 40}}) {
    std::vector<int64_t> asked{INT64_MIN, -1, 0, 1, int64_t{1} << 32, INT64_MAX};
    for (uint64_t member : members)
      asked.insert(asked.end(), {int64_t(member - 1), int64_t(member), int64_t(member + 1)});
    for (size_t i = 0; asked.size() < 150; ++i) asked.push_back(asked[i]);  // Two whole words and a part of one.
    uint64_t found[3];
    IntegerSet(members).test(asked, found);
    for (size_t i = 0; i < asked.size(); ++i) CHECK(get_bit(found, i) == (std::ranges::count(members, asked[i]) > 0));
  }
}

}  // namespace
}  // namespace quorvane
