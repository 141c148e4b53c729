// The bytes of one Value in a side file: the number of its kind as a `Tag`, then
//
//   NULL                                   nothing
//   boolean, number, date, timestamp       its bytes, in the width of its kind
//   text, bytes, blob, vector, document    a `Length`, then that many bytes; a document as its compact text
//   array                                  a `Length`, then that many values
#pragma once

#include <cstdint>
#include <string_view>

#include "base/bytes.h"
#include "data/value.h"

namespace quorvane {

template <class Tag, class Length>
struct ValueCodec {
  static void write(ByteWriter&, const Value&);

  /// Throws an Error of the kind invalid_data for bytes that are no value.
  static Value read(ByteReader&, int depth = 0);

  /// Reads what follows the tag.
  static Value read_payload(ByteReader&, ValueKind, int depth = 0);
};

using LogValue = ValueCodec<uint8_t, uint32_t>;
using DeltaStoreValue = ValueCodec<uint32_t, uint64_t>;

/// Returns the bytes, or throws an Error of the kind invalid_data if they aren't UTF-8.
std::string_view checked_utf8(std::string_view);

}  // namespace quorvane
