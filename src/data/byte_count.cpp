#include "data/byte_count.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>

#include "data/text_column.h"

namespace quorvane {

uint64_t bytes_in(const Value& value) {
  bool has_bytes = value.kind() >= ValueKind::string && value.kind() <= ValueKind::fixed_list;
  return has_bytes ? value.as_bytes().size() : sizeof(int64_t);
}

uint64_t bytes_in(const arrow::Array& array) {
  const arrow::DataType& type = *array.type();
  uint64_t rows = array.length();
  if (rows == 0) return 0;
  if (is_text(type) || is_bytes(type)) {
    TextColumn texts(array);
    uint64_t bytes = texts.all_entries().size();
    if (texts.is_dictionary()) bytes = bytes / std::max<int64_t>(texts.entry_count(), 1) * rows;
    return bytes + rows * sizeof(uint32_t);
  }
  if (type.id() == arrow::Type::FIXED_SIZE_LIST)
    return rows * static_cast<const arrow::FixedSizeListType&>(type).list_size() * sizeof(float);
  if (type.id() == arrow::Type::STRUCT) return bytes_in(*static_cast<const arrow::StructArray&>(array).field(0));
  return rows * std::max(type.byte_width(), 1);
}

uint64_t bytes_in(const arrow::RecordBatch& rows) {
  uint64_t bytes = 0;
  for (const ArrayPtr& column : rows.columns()) bytes += bytes_in(*column);
  return bytes;
}

}  // namespace quorvane
