#include "files/output/output_file.h"

#include <re2/re2.h>
#include <unistd.h>

#include "base/error.h"

namespace quorvane {
namespace {

namespace fs = std::filesystem;

/// Returns the absolute path of the file that the path names, which need not exist.
Path follow_links(Path path) {
  constexpr int kMostLinks = 40;
  for (int links = 0; links < kMostLinks && fs::is_symlink(path); ++links)
    path = path.parent_path() / fs::read_symlink(path);
  return fs::weakly_canonical(fs::absolute(path));
}

/// Tells whether the file is, or lies within, one that a database may have now or later.
bool belongs_to_database(const Path& file) {
  static const RE2& kOwnName =
      *new RE2(R"((?s).*\.(vrel(\..*)?|blobs)|\.vrel_.*|indexes|fts_indexes|fts_config\.json.*)", RE2::Latin1);
  static const RE2& kExportName = *new RE2(R"((?s).*\.vrel\.(csv|tsv|txt|json|jsonl|ndjson|parquet))", RE2::Latin1);
  if (file.extension() == ".vrel") return true;
  for (Path path = file; path.has_relative_path(); path = path.parent_path()) {
    const std::string name = path.filename();
    if (RE2::FullMatch(name, kOwnName) && !RE2::FullMatch(name, kExportName) &&
        (name.starts_with(".vrel_") || file_stamp(path.parent_path() / ".vrel_tables")))
      return true;
  }
  return false;
}

bool is_writable(const Path& path) { return ::access(path.c_str(), W_OK) == 0; }

/// Such a path may lead to a regular file that this process has open as its output.
bool names_descriptor(const Path& path) {
  return path.native().starts_with("/dev/std") || path.native().starts_with("/dev/fd/") ||
         path.native().starts_with("/proc/");
}

}  // namespace

OutputFile::OutputFile(const std::string& path, std::string_view format_name, CallContext& context)
    : context_(context) {
  auto refusal = [&](ErrorKind kind, std::string_view reason) {
    return Error{kind, "Cannot create ", format_name, " file '", path.c_str(), "': ", reason};
  };
  if (path.find('\0') != path.npos) throw refusal(ErrorKind::invalid_input, "the path holds a NUL character");
  try {
    open(path);
  } catch (const fs::filesystem_error& error) {
    throw refusal(ErrorKind::io, error.code().message());
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted) throw;
    throw refusal(error.kind(), system_reason(error));
  }
}

void OutputFile::open(const Path& path) {
  const fs::file_status status = fs::status(path);
  const bool is_special = fs::exists(status) && !fs::is_regular_file(status);
  const Path target = is_special ? path : follow_links(path);
  if (!is_special && belongs_to_database(target))
    throw Error{ErrorKind::invalid_input, "it is one of a database's own files; choose another name"};

  // Opening a read-only file directly fails, as it should; a rename would replace it.
  if (is_special || names_descriptor(path) ||
      (fs::exists(status) && !(is_writable(target) && is_writable(target.parent_path())))) {
    direct_ = File::open_stream(path, context_);
    return;
  }
  temporary_.emplace(target);
  if (fs::exists(status)) fs::permissions(temporary_->file().path(), status.permissions());
}

void OutputFile::append(std::string_view bytes) {
  if (temporary_)
    temporary_->file().write(size_, bytes);
  else
    direct_->append(bytes, context_);
  size_ += bytes.size();
}

void OutputFile::finish() {
  if (temporary_) temporary_->replace_target(sync_for(context_));
}

}  // namespace quorvane
