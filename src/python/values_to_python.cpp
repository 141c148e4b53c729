#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <bit>
#include <nlohmann/json.hpp>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "base/assert.h"
#include "base/hash.h"
#include "data/cell.h"
#include "data/text_column.h"
#include "python/values.h"

namespace quorvane::python {
namespace {

/// When equal values of a column are interned, so that they share one Python object. That saves much time where
/// few values differ, and costs tenfold where most do, so a sample decides.
struct Sharing {
  int64_t min_rows;
  int64_t min_sample;
  int64_t rows_per_value;

  /// The sample grows with the column: in a long one, some thousand distinct values are still few.
  int64_t sample_size(int64_t rows) const {
    return std::clamp(rows / 128, std::min(rows, min_sample), int64_t{1} << 14);
  }
};

constexpr Sharing kShareNumbers{64, 512, 4};
constexpr Sharing kShareTexts{32, 256, 3};

struct KeyHash {
  size_t operator()(uint64_t bits) const noexcept { return bits; }
  size_t operator()(std::string_view text) const noexcept { return hash_bytes(text); }
};

template <class KeyOf>
bool has_few_values(const arrow::Array& array, const Sharing& sharing, KeyOf key_of) {
  if (array.length() < sharing.min_rows) return false;
  int64_t sample_size = sharing.sample_size(array.length());
  std::unordered_set<decltype(key_of(0)), KeyHash> seen;
  for (int64_t row = 0; row < array.length(); row += array.length() / sample_size) {
    if (array.IsValid(row)) seen.insert(key_of(row));
    if (std::ssize(seen) * sharing.rows_per_value > sample_size) return false;
  }
  return true;
}

template <class Make>
Object fill_list(const arrow::Array& array, Make make) {
  Object list(PyList_New(array.length()));
  bool has_nulls = array.null_count() > 0;
  for (int64_t row = 0; row < array.length(); ++row) {
    PyList_SET_ITEM(list.get(), row, (has_nulls && array.IsNull(row) ? Object::none() : make(row)).release());
  }
  return list;
}

template <class KeyOf, class Make>
Object fill_list(const arrow::Array& array, const Sharing& sharing, KeyOf key_of, Make make) {
  if (!has_few_values(array, sharing, key_of)) return fill_list(array, make);
  const size_t max_shared = sharing.sample_size(array.length());  // The sample may have missed many rare values.
  std::unordered_map<decltype(key_of(0)), Object, KeyHash> objects(2 * max_shared);
  return fill_list(array, [&](int64_t row) {
    if (auto known = objects.find(key_of(row)); known != objects.end()) return known->second;
    Object object = make(row);
    if (objects.size() < max_shared) objects.emplace(key_of(row), object);
    return object;
  });
}

template <class T>
Object numbers_to_list(const arrow::Array& array) {
  const T* values = array.data()->GetValues<T>(1);
  return fill_list(
      array, kShareNumbers, [&](int64_t row) { return std::bit_cast<uint64_t>(values[row]); },
      [&](int64_t row) { return to_python(values[row]); });
}

Object texts_to_list(const arrow::Array& array) {
  TextColumn texts(array);
  return fill_list(
      array, kShareTexts, [&](int64_t row) { return texts[row]; }, [&](int64_t row) { return to_python(texts[row]); });
}

/// Returns the keys under which columns go into a dict. A name that repeats gets _1, _2, …, skipping those that are
/// taken.
std::vector<std::string> distinct_names(const arrow::Schema& schema) {
  std::vector<std::string> names = schema.field_names();
  auto is_unique = [&](const std::string& name) { return schema.GetFieldIndex(name) >= 0; };
  if (std::ranges::all_of(names, is_unique)) return names;
  std::set<std::string> taken(names.begin(), names.end()), seen;
  for (std::string& name : names) {
    if (seen.insert(name).second) continue;
    int number = 1;
    while (!taken.insert(concat(name, '_', number)).second) ++number;
    name = concat(name, '_', number);
  }
  return names;
}

}  // namespace

Object value_to_py(const Value& value) {
  switch (value.kind()) {
    case ValueKind::null:
      return Object::none();
    case ValueKind::boolean:
      return to_python(value.as_bool());
    case ValueKind::uint64:
      return to_python(value.as_uint64());
    case ValueKind::float32:
    case ValueKind::float64:
      return to_python(value.as_double());
    case ValueKind::string:
      return to_python(value.as_bytes());
    case ValueKind::binary:
    case ValueKind::blob:
    case ValueKind::fixed_list:
      return Object(PyBytes_FromStringAndSize(value.as_bytes().data(), value.as_bytes().size()));
    case ValueKind::json:
      return to_python(value.as_json().dump());
    case ValueKind::array: {
      std::vector<Object> elements;
      for (const Value& element : value.as_array()) elements.push_back(value_to_py(element));
      return to_python(elements);
    }
    case ValueKind::int8:
    case ValueKind::int16:
    case ValueKind::int32:
    case ValueKind::int64:
    case ValueKind::uint8:
    case ValueKind::uint16:
    case ValueKind::uint32:
    case ValueKind::timestamp:
    case ValueKind::date:
      return to_python(value.as_int64());
  }
  unreachable();
}

Object array_to_py_list(const arrow::Array& array) {
  switch (array.type_id()) {
    case arrow::Type::INT64:
    case arrow::Type::TIMESTAMP:
      return numbers_to_list<int64_t>(array);
    case arrow::Type::DOUBLE:
      return numbers_to_list<double>(array);
    case arrow::Type::STRING:
    case arrow::Type::LARGE_STRING:
      return texts_to_list(array);
    default:
      return fill_list(array, [&](int64_t row) { return value_to_py(value_from_array(array, row)); });
  }
}

Object columns_to_py_dict(const arrow::RecordBatch& batch) {
  const std::vector<std::string> keys = distinct_names(*batch.schema());
  Dict columns;
  for (int i = 0; i < batch.num_columns(); ++i) columns.set(keys[i], array_to_py_list(*batch.column(i)));
  return columns;
}

Object rows_to_py_list(const arrow::RecordBatch& batch) {
  const std::vector<std::string> keys = distinct_names(*batch.schema());
  std::vector<Dict> rows(batch.num_rows());
  for (int i = 0; i < batch.num_columns(); ++i) {
    Object name = to_python(keys[i]);
    Object cells = array_to_py_list(*batch.column(i));
    for (size_t row = 0; row < rows.size(); ++row) rows[row].set(name, PyList_GET_ITEM(cells.get(), row));
  }
  return to_python(rows);
}

}  // namespace quorvane::python
