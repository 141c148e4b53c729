// A data file that is open for reading, and windows onto its text.
//
// The file is read with positioned reads, never mapped, and only up to the length it had when it was opened. So another
// process that cuts it short causes an error instead of a signal.
#pragma once

#include <cstring>
#include <string>
#include <string_view>

#include "base/file.h"
#include "base/pool_vector.h"

namespace quorvane {

/// Returns how many bytes of a text file make one morsel: 1 MiB, unless a test has set another size.
uint64_t text_morsel_bytes();
void set_text_morsel_bytes(uint64_t);

/// Any number of threads may read at the same time.
class InputFile {
 public:
  /// Throws "Cannot open {format_name} file '{path}': …" unless the path names a regular file that can be read.
  InputFile(const std::string& path, std::string_view format_name);

  const std::string& path() const { return path_; }
  const FileStamp& stamp() const { return stamp_; }
  uint64_t size() const { return size_; }

  /// Reads exactly these bytes, which must lie within `size()`.
  void read_into(uint64_t offset, char* out, size_t length) const;
  /// Reads at most `length` bytes.
  std::string read(uint64_t offset, size_t length) const;

  /// If the file begins as gzip does, decompresses it into an unnamed temporary file, which is read from then on.
  void decompress_if_gzip(CallContext&);

  /// Ignores the bytes from `size` on.
  void cut_at(uint64_t size) { size_ = std::min(size_, size); }

  /// Returns the length of the UTF-8 byte-order mark at the start, or 0.
  uint64_t byte_order_mark() const;

 private:
  std::string path_;
  File file_;
  FileStamp stamp_;
  uint64_t size_;
};

/// A range of a text file in memory, which grows at its end on demand. Positions count from the start of the window.
/// A last line without a line feed gets one, and kPadding readable bytes follow the text, for wide loads.
class TextWindow {
 public:
  static constexpr size_t kPadding = 64;

  TextWindow(const InputFile&, uint64_t offset, size_t length);

  const InputFile& file() const { return *file_; }
  uint64_t offset() const { return offset_; }

  /// Growing the window moves the text.
  const char* data() const { return bytes_.data(); }
  size_t size() const { return size_; }
  char operator[](size_t position) const { return bytes_[position]; }
  std::string_view text(size_t begin, size_t end) const { return {data() + begin, end - begin}; }

  /// Grows the window until it includes the position, and returns false if the file ends before it.
  bool reach(size_t position) {
    while (position >= size_)
      if (!grow()) return false;
    return true;
  }

  /// Returns the first position in [from, limit) that holds the byte, growing the window as needed; or `limit`.
  size_t find(char byte, size_t from, size_t limit = SIZE_MAX);

 private:
  bool grow();
  void read_up_to(size_t length);

  const InputFile* file_;
  uint64_t offset_;
  PoolVector<char> bytes_;
  size_t size_ = 0;
};

}  // namespace quorvane
