#include "storage/format/encoding/chunk_layout.h"

#include "base/bytes.h"
#include "base/error.h"
#include "base/numbers.h"

namespace quorvane {
namespace {

constexpr std::string_view kCountMissing = "ColumnData::from_bytes_typed: unexpected EOF reading u64";

void refuse_if(bool damaged, std::string_view text) {
  if (damaged) throw Error{ErrorKind::invalid_data, text};
}

bool overflows(uint64_t count, uint64_t width) { return width != 0 && count > UINT64_MAX / width; }

/// Reads one chunk. Every part has an error text of its own for when it is cut short.
class ChunkParser {
 public:
  ChunkParser(std::string_view bytes, ColumnType type) : in_(bytes, "read_column_encoded: empty input"), type_(type) {
    chunk_.physical = traits(type).physical;
  }

  ChunkLayout parse(bool tagged) {
    ColumnEncoding tag = tagged ? in_.read<ColumnEncoding>() : ColumnEncoding::plain;
    bool holds_integers = chunk_.physical == PhysicalType::int64 && type_ != ColumnType::null;
    if (tag == ColumnEncoding::integer_runs && holds_integers) {
      runs(kIntegerRunSize, "RLE Int64: truncated header", "RLE Int64: truncated runs");
    } else if (tag == ColumnEncoding::packed_integers && holds_integers) {
      packed_integers();
    } else if (tag == ColumnEncoding::boolean_runs) {
      refuse_if(type_ != ColumnType::boolean, "RLE Bool: the column is not boolean");
      runs(kBooleanRunSize, "RLE Bool: truncated header", "RLE Bool: truncated runs");
    } else if (tag == ColumnEncoding::text_dictionary && type_ == ColumnType::string_dict) {
      compact_text_dictionary();
    } else if (tag == ColumnEncoding::float_dictionary && is_float(type_)) {
      float_dictionary();
    } else {
      plain();
    }
    chunk_.size = in_.position();
    return chunk_;
  }

 private:
  template <class T>
  T number(std::string_view truncated) {
    in_.on_truncation(truncated);
    return in_.read<T>();
  }

  std::string_view items(uint64_t count, uint64_t width, std::string_view truncated) {
    in_.on_truncation(truncated);
    return in_.bytes(count, width);
  }

  /// Tells whether so many bytes from here on would end beyond 2^64.
  bool end_overflows(uint64_t bytes) const { return bytes > UINT64_MAX - in_.position(); }

  void begin(ChunkForm encoding, std::string_view truncated) {
    chunk_.encoding = encoding;
    chunk_.count = number<uint64_t>(truncated);
  }

  void runs(size_t run_size, std::string_view head_truncated, std::string_view runs_truncated) {
    begin(ChunkForm::runs, head_truncated);
    chunk_.values = items(in_.read<uint64_t>(), run_size, runs_truncated);
  }

  void packed_integers() {
    constexpr std::string_view kTruncated = "BitPack Int64: truncated packed data";
    begin(ChunkForm::bit_packed, "BitPack Int64: truncated header");
    chunk_.width = in_.read<uint8_t>();
    chunk_.base = in_.read<int64_t>();
    refuse_if(chunk_.width > 63, "BitPack Int64: bit width above 63");
    refuse_if(overflows(chunk_.count, chunk_.width), kTruncated);
    chunk_.values = items(divide_up(chunk_.count * chunk_.width, 8), 1, kTruncated);
  }

  void compact_text_dictionary() {
    constexpr std::string_view kTruncated = "StringDict: indices or offsets truncated";
    begin(ChunkForm::dictionary, "StringDict: truncated header");
    uint64_t offset_count = in_.read<uint64_t>();
    chunk_.width = in_.read<uint8_t>();
    refuse_if(chunk_.width != 1 && chunk_.width != 2 && chunk_.width != 4, "StringDict: invalid compact index width");
    refuse_if(overflows(chunk_.count, chunk_.width), "StringDict: index size overflow");
    refuse_if(overflows(offset_count, 4), "StringDict: offset size overflow");
    const uint64_t code_bytes = chunk_.count * chunk_.width;
    refuse_if(end_overflows(code_bytes), "StringDict: index offset overflow");
    refuse_if(end_overflows(saturating_add(code_bytes, offset_count * 4)), "StringDict: dictionary offset overflow");
    chunk_.values = items(chunk_.count, chunk_.width, kTruncated);
    chunk_.offsets = in_.bytes(offset_count, 4);
    const uint64_t entry_bytes = in_.read<uint64_t>();
    refuse_if(end_overflows(entry_bytes), "StringDict: data size overflow");
    chunk_.entries = items(entry_bytes, 1, "StringDict: data truncated");
  }

  void float_dictionary() {
    begin(ChunkForm::dictionary, "FloatDict: truncated header");
    uint32_t entry_count = in_.read<uint32_t>();
    chunk_.width = in_.read<uint8_t>();
    refuse_if(entry_count == 0 || (chunk_.width != 1 && chunk_.width != 2), "FloatDict: invalid dictionary");
    refuse_if(overflows(chunk_.count, chunk_.width), "FloatDict: index size overflow");
    refuse_if(end_overflows(saturating_add(chunk_.count * chunk_.width, entry_count * sizeof(double))),
              "FloatDict: payload size overflow");
    chunk_.values = items(chunk_.count, chunk_.width, "FloatDict: truncated payload");
    chunk_.entries = in_.bytes(entry_count, sizeof(double));
  }

  void plain() {
    begin(ChunkForm::plain, kCountMissing);
    if (type_ == ColumnType::null) return zeros();
    if (type_ == ColumnType::string_dict) return plain_text_dictionary();
    if (type_ == ColumnType::string) return texts("String offsets truncated", "String data truncated");
    if (chunk_.physical == PhysicalType::bytes) return texts("Binary offsets truncated", "Binary data truncated");
    if (type_ == ColumnType::float32_vector) return vectors("FixedList: dim truncated", "FixedList: data truncated");
    if (type_ == ColumnType::float16_vector) {
      return vectors("Float16List: dim truncated", "Float16List: data truncated");
    }
    if (is_vector(type_)) return vectors("QuantizedList: dim truncated", "QuantizedList: data truncated");
    if (type_ == ColumnType::boolean) {
      chunk_.values = items(divide_up(chunk_.count, 8), 1, "Bool column data truncated");
    } else {
      chunk_.values =
          items(chunk_.count, 8, is_float(type_) ? "Float64 column data truncated" : "Int64 column data truncated");
    }
  }

  /// A column of the type Null has room for values, which may be cut short, but reads as zeros.
  void zeros() {
    chunk_.encoding = ChunkForm::bit_packed;
    chunk_.values = in_.bytes(chunk_.count > in_.left() / 8 ? in_.left() : chunk_.count * 8).substr(0, 0);
  }

  void texts(std::string_view offsets_truncated, std::string_view bytes_truncated) {
    refuse_if(chunk_.count == UINT64_MAX, offsets_truncated);
    chunk_.offsets = items(chunk_.count + 1, 4, offsets_truncated);
    chunk_.entries = items(number<uint64_t>(kCountMissing), 1, bytes_truncated);
  }

  void plain_text_dictionary() {
    uint64_t offset_count = in_.read<uint64_t>();
    chunk_.encoding = ChunkForm::dictionary;
    chunk_.width = 4;
    chunk_.values = items(chunk_.count, 4, "StringDict indices truncated");
    chunk_.offsets = items(offset_count, 4, "StringDict dict_offsets truncated");
    chunk_.entries = items(number<uint64_t>(kCountMissing), 1, "StringDict dict_data truncated");
  }

  void vectors(std::string_view dimension_truncated, std::string_view rows_truncated) {
    uint32_t dimension = number<uint32_t>(dimension_truncated);
    if (chunk_.count == 0 || dimension == 0) {
      chunk_.count = 0;
      return;
    }
    refuse_if(dimension > INT32_MAX, "vector row width overflow");
    chunk_.dimension = dimension;
    chunk_.width = vector_row_byte_width(traits(type_).codec, dimension);
    refuse_if(type_ >= ColumnType::bfloat16_vector && overflows(chunk_.count, chunk_.width),
              "QuantizedList: data length overflow");
    chunk_.values = items(chunk_.count, chunk_.width, rows_truncated);
  }

  ByteReader in_;
  ColumnType type_;
  ChunkLayout chunk_;
};

}  // namespace

ChunkLayout parse_chunk(std::string_view bytes, ColumnType type, bool tagged) {
  return ChunkParser(bytes, type).parse(tagged);
}

}  // namespace quorvane
