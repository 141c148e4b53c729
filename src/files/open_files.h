// The files that one statement reads. Each is opened once, however often the statement is bound.
#pragma once

#include <memory>
#include <vector>

#include "base/call_context.h"
#include "base/function_ref.h"

namespace quorvane {

class FileTable;
struct FileRequest;

/// Opens a file with the reader of its format.
std::shared_ptr<FileTable> open_file_table(const FileRequest&, CallContext&);

class OpenFiles {
 public:
  OpenFiles();
  ~OpenFiles();

  std::shared_ptr<const FileTable> open(const FileRequest&, CallContext&);

  /// Makes `open` examine whole files from now on, instead of trusting their first rows.
  void require_exact_types() { requires_exact_types_ = true; }

  /// Runs `attempt`, which binds and runs a query. If that fails, or ends without having verified the inferred types of
  /// a file, the files are examined. If their types turn out different, the query gets a second attempt.
  void run_with_verified_types(CallContext&, FunctionRef<void()> attempt);

  void close_all();

 private:
  struct Entry;

  std::vector<Entry> entries_;
  bool requires_exact_types_ = false;
};

}  // namespace quorvane
