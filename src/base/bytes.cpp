#include "base/bytes.h"

#include <zlib.h>

#include "base/error.h"

namespace quorvane {

uint32_t crc32(std::string_view bytes, uint32_t so_far) {
  if (bytes.empty()) return so_far;  // zlib starts anew when it is given a null address.
  return crc32_z(so_far, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
}

void ByteReader::fail() const { throw Error{ErrorKind::invalid_data, truncated_}; }

void ByteWriter::fail(uint64_t size, uint64_t most) {
  throw Error{ErrorKind::invalid_input, "A name or value of ", size, " bytes is too long: at most ", most, " fit"};
}

}  // namespace quorvane
