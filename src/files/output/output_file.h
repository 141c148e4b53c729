// The target of an export. It replaces an older file atomically, so a failure or a kill leaves that one untouched.
//
// Symbolic links are followed, and permissions are kept. Pipes, devices and files in a folder that can't be written to
// are written directly instead.
#pragma once

#include <optional>
#include <string>

#include "base/file.h"

namespace quorvane {

class OutputFile {
 public:
  /// Throws "Cannot create {format_name} file '{path}': …", also for one of the files that make up a database.
  OutputFile(const std::string& path, std::string_view format_name, CallContext&);

  void append(std::string_view bytes);

  /// Puts the file in its place.
  void finish();

 private:
  void open(const Path&);

  CallContext& context_;
  std::optional<TemporaryFile> temporary_;
  std::optional<File> direct_;
  uint64_t size_ = 0;
};

}  // namespace quorvane
