// The documents that have changed since the last flush. Only their ids are kept: a flush takes the documents from the
// index.
#pragma once

#include <set>

#include "fts/documents.h"

namespace quorvane::fts {

struct PendingOps {
  /// From this many changes on, a new index file is written instead of log records.
  static constexpr size_t kMaxLogged = 100'000;

  DocIds ids;                    // In any order, with repeats. Empty once `needs_index_file` is set.
  std::set<DocId> explicit_ids;  // The changes that could not be repeated from the table.
  bool needs_index_file = false;
  bool starts_anew = false;  // The files hold another incarnation of the table.

  void add_rows(std::span<const DocId> changed) {
    if (!explicit_ids.empty())
      for (DocId id : changed) explicit_ids.erase(id);
    needs_index_file |= ids.size() + changed.size() >= kMaxLogged;
    if (needs_index_file)
      ids = DocIds();
    else
      ids.insert(ids.end(), changed.begin(), changed.end());
  }

  void add_explicit(std::span<const DocId> changed) {
    add_rows(changed);
    explicit_ids.insert(changed.begin(), changed.end());
  }

  void add(const PendingOps& later) {
    needs_index_file |= later.needs_index_file;
    starts_anew |= later.starts_anew;
    add_rows(later.ids);
    explicit_ids.insert(later.explicit_ids.begin(), later.explicit_ids.end());
  }
};

}  // namespace quorvane::fts
