#include "txn/conflicts.h"

#include <algorithm>
#include <deque>

#include "base/assert.h"
#include "base/error.h"

namespace quorvane {
namespace {

struct PastCommit {
  uint64_t txn_id;
  TableEpoch epoch;  // The epoch of the snapshot that it changed.
  uint64_t next_id;  // Transactions from this one on began after it.
  RowIds written;
};

using PastCommits = std::deque<PastCommit>;

void refuse_shared_rows(const Table& table, const RowIds& ours, const RowIds& theirs, uint64_t their_txn_id) {
  const auto& [few, many] = ours.size() < theirs.size() ? std::tie(ours, theirs) : std::tie(theirs, ours);
  for (RowId id : few)
    if (std::ranges::binary_search(many, id))
      throw Error{ErrorKind::would_block, "Write-write conflict: row ", number_of(id), " in table '",
                  table.name(),           "' was also written by txn ", their_txn_id};
}

}  // namespace

void check_write_conflicts(Table& table, const Snapshot& base, const Snapshot& now, const RowIds& written,
                           CallContext& context) {
  QV_ASSERT(std::ranges::is_sorted(written));
  if (written.empty() || &base == &now) return;
  if (base.incarnation != now.incarnation) refuse_shared_rows(table, written, written, 0);
  for (const PastCommit& past : *table.attachments().get<PastCommits>())
    if (past.epoch >= base.epoch) refuse_shared_rows(table, written, past.written, past.txn_id);
  ChangedRows changed = changed_rows(base, now, context);
  refuse_shared_rows(table, written, changed.updated, 0);
  refuse_shared_rows(table, written, changed.deleted, 0);
}

void remember_commit(Table& table, uint64_t txn_id, TableEpoch epoch, RowIds written, OpenTransactionIds others) {
  PastCommits& commits = *table.attachments().get<PastCommits>();
  if (!written.empty()) commits.push_back({txn_id, epoch, others.next, std::move(written)});
  while (!commits.empty() && commits.front().next_id <= others.oldest) commits.pop_front();
}

}  // namespace quorvane
