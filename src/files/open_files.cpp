#include "files/open_files.h"

#include <algorithm>

#include "base/assert.h"
#include "files/csv/csv_table.h"
#include "files/json/json_table.h"
#include "files/parquet/parquet_table.h"

namespace quorvane {

FileTablePtr open_file_table(const FileRequest& request, CallContext& context) {
  switch (request.format) {
    case FileFormat::csv:
      return read_csv_file(request, context);
    case FileFormat::json:
      return read_json_file(request, context);
    case FileFormat::parquet:
      return read_parquet_file(request, context);
  }
  unreachable();
}

struct OpenFiles::Entry {
  FileRequest request;
  FileTablePtr table;
};

OpenFiles::OpenFiles() = default;
OpenFiles::~OpenFiles() = default;

std::shared_ptr<const FileTable> OpenFiles::open(const FileRequest& request, CallContext& context) {
  const auto known = std::ranges::find(entries_, request, &Entry::request);
  const FileTablePtr table =
      known != entries_.end() ? known->table : entries_.emplace_back(request, open_file_table(request, context)).table;
  if (requires_exact_types_) table->make_types_exact(context);
  return table;
}

void OpenFiles::run_with_verified_types(CallContext& context, FunctionRef<void()> attempt) {
  std::exception_ptr failure;
  try {
    attempt();
  } catch (const Error& error) {
    if (error.kind() == ErrorKind::interrupted) throw;
    failure = std::current_exception();
  }
  bool has_other_types = false;
  for (const auto& [request, table] : entries_)
    if (failure || !table->has_verified_types()) has_other_types |= table->make_types_exact(context);
  if (has_other_types) {
    require_exact_types();
    attempt();
  } else if (failure) {
    std::rethrow_exception(failure);
  }
}

void OpenFiles::close_all() {
  entries_.clear();
  requires_exact_types_ = false;
}

}  // namespace quorvane
