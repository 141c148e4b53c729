#include "base/bytes.h"

#include <libdeflate.h>

#include "base/error.h"

namespace quorvane {

uint32_t crc32(std::string_view bytes, uint32_t so_far) {
  if (bytes.empty()) return so_far;  // libdeflate starts anew when it is given a null address.
  return libdeflate_crc32(so_far, bytes.data(), bytes.size());
}

void ByteReader::fail() const { throw Error{ErrorKind::invalid_data, truncated_}; }

void ByteWriter::fail(uint64_t size, uint64_t most) {
  throw Error{ErrorKind::invalid_input, "A name or value of ", size, " bytes is too long: at most ", most, " fit"};
}

}  // namespace quorvane
