#include "files/input/input_file.h"

#include <zlib.h>

#include <algorithm>
#include <atomic>

#include "base/at_exit.h"
#include "base/error.h"

namespace quorvane {
namespace {

std::atomic<uint64_t> morsel_bytes = 1 << 20;

File open_regular_file(const std::string& path, std::string_view format_name) {
  auto refusal = [&](std::string_view reason) {
    return Error{ErrorKind::not_found, "Cannot open ", format_name, " file '", path.c_str(), "': ", reason};
  };
  if (path.find('\0') != path.npos) throw refusal("the path holds a NUL character");
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) throw refusal(error ? error.message() : "not a regular file");
  try {
    return File(path, File::Mode::read);
  } catch (const Error& failure) {
    throw refusal(system_reason(failure));
  }
}

/// Decompresses all members of a gzip file, and returns the size of the result.
uint64_t gunzip(const InputFile& compressed, File& out, CallContext& context) {
  constexpr size_t kBufferBytes = 256 << 10;
  constexpr int kGzipWindow = 16 + MAX_WBITS;
  z_stream stream{};
  if (inflateInit2(&stream, kGzipWindow) != Z_OK) throw std::bad_alloc();
  AtExit end([&] { inflateEnd(&stream); });

  std::string input, output(kBufferBytes, '\0');
  uint64_t read = 0, written = 0;
  for (int status = Z_OK; status != Z_STREAM_END || stream.avail_in > 0 || read < compressed.size();) {
    context.check_cancelled();
    if (status == Z_STREAM_END) inflateReset(&stream);
    if (stream.avail_in == 0) {
      input = compressed.read(read, kBufferBytes);
      read += input.size();
      stream.next_in = reinterpret_cast<Bytef*>(input.data());
      stream.avail_in = input.size();
    }
    stream.next_out = reinterpret_cast<Bytef*>(output.data());
    stream.avail_out = output.size();
    status = inflate(&stream, Z_NO_FLUSH);
    if (status != Z_OK && status != Z_STREAM_END)
      throw Error{ErrorKind::invalid_data, "Cannot decompress '", compressed.path(),
                  "': ", stream.msg ? stream.msg : "the file is cut short"};
    const size_t produced = output.size() - stream.avail_out;
    out.write(written, {output.data(), produced});
    written += produced;
  }
  return written;
}

}  // namespace

uint64_t text_morsel_bytes() { return morsel_bytes; }

void set_text_morsel_bytes(uint64_t bytes) { morsel_bytes = bytes; }

InputFile::InputFile(const std::string& path, std::string_view format_name)
    : path_(path), file_(open_regular_file(path, format_name)), stamp_(file_.stamp()), size_(stamp_.size) {}

void InputFile::read_into(uint64_t offset, char* out, size_t length) const {
  if (file_.read_into(offset, out, length) != length)
    throw Error{ErrorKind::io, "File '", path_, "' became shorter while it was read"};
}

std::string InputFile::read(uint64_t offset, size_t length) const {
  std::string bytes(std::min(length, size_ - std::min(offset, size_)), '\0');
  read_into(offset, bytes.data(), bytes.size());
  return bytes;
}

void InputFile::decompress_if_gzip(CallContext& context) {
  if (read(0, 2) != "\x1F\x8B") return;
  File plain = File::unnamed();
  size_ = gunzip(*this, plain, context);
  file_ = std::move(plain);
}

uint64_t InputFile::byte_order_mark() const { return read(0, 3) == "\xEF\xBB\xBF" ? 3 : 0; }

TextWindow::TextWindow(const InputFile& file, uint64_t offset, size_t length)
    : file_(&file), offset_(std::min(offset, file.size())) {
  read_up_to(length);
}

size_t TextWindow::find(char byte, size_t from, size_t limit) {
  for (; from < limit && reach(from); from = size_)
    if (const void* found = std::memchr(data() + from, byte, std::min(limit, size_) - from))
      return static_cast<const char*>(found) - data();
  return limit;
}

bool TextWindow::grow() {
  if (offset_ + size_ >= file_->size()) return false;
  read_up_to(size_ + size_ / 2 + 4096);
  return true;
}

void TextWindow::read_up_to(size_t length) {
  length = std::min(length, file_->size() - offset_);
  bytes_.resize(length + 1 + kPadding);
  file_->read_into(offset_ + size_, bytes_.data() + size_, length - size_);
  size_ = length;
  std::fill(bytes_.begin() + size_, bytes_.end(), '\0');
  if (offset_ + size_ == file_->size() && size_ > 0 && bytes_[size_ - 1] != '\n') bytes_[size_++] = '\n';
}

}  // namespace quorvane
