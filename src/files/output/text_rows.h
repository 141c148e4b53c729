// Formats rows as lines of CSV or JSON, so that they load back as the same values.
//
//                      CSV                                         JSON
//   NULL               null; the text "null" is quoted             null, also for NaN and infinities
//   dates, timestamps  days and microseconds since 1970            the same
//   vectors            [1,2.5]                                     the same
//   bytes              as text if they are UTF-8, else \x01ab      [1,171]
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/arrow.h"
#include "base/pool_vector.h"

namespace quorvane {

struct TextFormat {
  std::string header;
  /// Returns the lines of the rows, which have no dictionaries. Any thread may call it.
  std::function<PoolVector<char>(const arrow::RecordBatch&)> format;
};

/// The delimiter is one UTF-8 character.
TextFormat csv_format(const arrow::Schema&, std::string_view delimiter, bool has_header);

/// Writes one object a line, with its keys in byte order.
TextFormat json_lines_format(const arrow::Schema&);

}  // namespace quorvane
