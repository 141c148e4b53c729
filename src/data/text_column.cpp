#include "data/text_column.h"

#include <arrow/array.h>

#include "data/take_rows.h"

namespace quorvane {
namespace {

const arrow::DataType& value_type(const arrow::DataType& type) {
  return type.id() == arrow::Type::DICTIONARY ? *static_cast<const arrow::DictionaryType&>(type).value_type() : type;
}

}  // namespace

bool is_text(const arrow::DataType& type) { return arrow::is_string(value_type(type).id()); }

bool is_bytes(const arrow::DataType& type) { return arrow::is_binary(value_type(type).id()); }

TypePtr plain_type(const TypePtr& type) {
  if (is_text(*type)) return arrow::utf8();
  if (is_bytes(*type)) return arrow::binary();
  if (type->id() == arrow::Type::DICTIONARY) return static_cast<const arrow::DictionaryType&>(*type).value_type();
  return type;
}

TypePtr shown_type(const TypePtr& type) { return type->id() == arrow::Type::LARGE_BINARY ? type : plain_type(type); }

TextColumn::TextColumn(const arrow::Array& array) : size_(array.length()), validity_(validity_of(*array.data())) {
  const arrow::ArrayData* entries = array.data().get();
  if (array.type_id() == arrow::Type::DICTIONARY) {
    key_width_ = array.type()->byte_width();
    keys_ = entries->GetValues<char>(1, entries->offset * key_width_);
    entries = entries->dictionary.get();
    entry_validity_ = validity_of(*entries);
  }
  entry_count_ = entries->length;
  large_ = arrow::is_large_binary_like(entries->type->id());

  // An array without rows need not have offsets, nor one without bytes a place for them.
  static constexpr int64_t kOnlyOffset = 0;
  offsets_ = &kOnlyOffset;
  if (entry_count_ > 0) offsets_ = entries->GetValues<char>(1, entries->offset * (large_ ? 8 : 4));
  bytes_ = entries->GetValues<char>(2, 0);
  if (!bytes_) bytes_ = "";
}

TextColumn::Validity TextColumn::validity_of(const arrow::ArrayData& data) {
  if (!data.MayHaveNulls()) return {};
  return {data.buffers[0]->data(), data.offset};
}

uint64_t text_bytes(const arrow::Array& column) {
  if (!is_text(*column.type()) && !is_bytes(*column.type())) return 0;
  const TextColumn texts(column);
  if (!texts.is_dictionary()) return texts.all_entries().size();
  uint64_t bytes = 0;
  for (uint32_t key : dictionary_keys(column)) bytes += key == kNoRow ? 0 : texts.entry(key).size();
  return bytes;
}

}  // namespace quorvane
