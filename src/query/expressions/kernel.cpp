#include "query/expressions/kernel.h"

#include <arrow/util/bitmap_ops.h>

#include <algorithm>

#include "data/text_column.h"

namespace quorvane {
namespace {

class KernelCall final : public BoundExpr {
 public:
  KernelCall(TypePtr type, std::vector<BoundPtr> operands, Kernel kernel)
      : BoundExpr(std::move(type), std::move(operands)), kernel_(std::move(kernel)) {}

 private:
  ArrayPtr compute(const Block& block) const override { return kernel_(Arguments(*this, block)); }

  Kernel kernel_;
};

/// Clears the bits that are clear in one of the array's bitmaps.
void intersect(const arrow::ArrayData& data, int buffer, int64_t rows, uint64_t* bits) {
  const uint8_t* from = data.buffers[buffer]->data();
  if (data.length < rows) {
    if (!arrow::bit_util::GetBit(from, data.offset)) std::fill_n(bits, words_for_bits(rows), 0);
    return;
  }
  std::vector<uint64_t> words(words_for_bits(rows));
  arrow::internal::CopyBitmap(from, data.offset, rows, reinterpret_cast<uint8_t*>(words.data()), 0);
  for (size_t i = 0; i < words.size(); ++i) bits[i] &= words[i];
}

bool has_null_entries(const arrow::Array& array) {
  return array.type_id() == arrow::Type::DICTIONARY && array.data()->dictionary->MayHaveNulls();
}

}  // namespace

Arguments::Arguments(const BoundExpr& node, const Block& block) : result_type(node.type()), context(block.context) {
  arrays.reserve(node.operands().size());
  for (const BoundPtr& operand : node.operands())
    rows = std::max(rows, arrays.emplace_back(operand->values_or_one(block))->length());
}

Arguments::Arguments(std::vector<ArrayPtr> values, const TypePtr& type, CallContext& context)
    : arrays(std::move(values)), rows(0), result_type(type), context(context) {
  for (const ArrayPtr& array : arrays) rows = std::max(rows, array->length());
}

BoundPtr make_call(TypePtr type, std::vector<BoundPtr> operands, Kernel kernel) {
  return fold_constants(std::make_shared<KernelCall>(std::move(type), std::move(operands), std::move(kernel)));
}

void clear_null_bits(const arrow::Array& array, int64_t rows, uint64_t* bits) {
  if (has_null_entries(array)) {
    const TextColumn texts(array);
    for (int64_t row = 0; row < rows; ++row)
      if (texts.is_null(array.length() < rows ? 0 : row)) clear_bit(bits, row);
  } else if (array.data()->MayHaveNulls()) {
    intersect(*array.data(), 0, rows, bits);
  }
}

void write_true_bits(const arrow::Array& array, int64_t rows, uint64_t* bits) {
  set_all_bits(bits, rows);
  intersect(*array.data(), 1, rows, bits);
  clear_null_bits(array, rows, bits);
}

Bitmap valid_in_all(const Arguments& arguments) {
  auto may_have_nulls = [](const ArrayPtr& array) { return array->data()->MayHaveNulls() || has_null_entries(*array); };
  if (std::ranges::none_of(arguments.arrays, may_have_nulls)) return {};
  Bitmap valid(arguments.rows, true);
  for (const ArrayPtr& array : arguments.arrays) clear_null_bits(*array, arguments.rows, valid.words());
  return valid;
}

TextWriter text_writer_for(const Arguments& arguments) {
  size_t expected = arguments.rows * 8;
  if (!arguments.arrays.empty() && arrow::is_string(arguments[0].type_id()))
    expected = std::max(expected, TextColumn(arguments[0]).all_entries().size());
  return TextWriter(arguments.rows, expected, &arguments.context.memory);
}

void flip_bits(uint64_t* bits, int64_t count) {
  for (size_t i = 0; i < words_for_bits(count); ++i) bits[i] = ~bits[i];
  if (count % 64) bits[count / 64] &= (uint64_t{1} << (count % 64)) - 1;
}

}  // namespace quorvane
