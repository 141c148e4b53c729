#include "query/planner/plan_feedback.h"

#include <sys/utsname.h>

#include <algorithm>
#include <mutex>

#include "base/error.h"
#include "base/numbers.h"
#include "base/parallel.h"
#include "base/siphash.h"
#include "query/ast/print.h"
#include "storage/side_files/table_paths.h"

namespace quorvane {
namespace {

constexpr size_t kMostStatements = 256;

using Entries = std::map<uint64_t, PlanFeedback>;

struct CachedFeedback {
  std::mutex mutex;                // Guards `entries` and the writing of the file.
  std::optional<Entries> entries;  // Empty until the file has been read.
};

Path feedback_path(const Table& table) { return beside(table.path(), ".plan_feedback"); }

/// Returns a text such as "linux/x86_64/8".
std::string host_signature() {
  utsname host{};
  uname(&host);
  return concat(ascii_lower(host.sysname), '/', host.machine, '/', worker_count());
}

uint64_t plan_fingerprint(const Table& table, const sql::SelectStatement& statement) {
  return siphash13(concat(table.path().native(), '\xFF', sql::debug_text(statement), '\xFF'));
}

/// Returns the statement's entry. A new one displaces that with the fewest samples if there is no room.
PlanFeedback& entry_for(Entries& entries, uint64_t fingerprint) {
  if (entries.size() >= kMostStatements && !entries.contains(fingerprint))
    entries.erase(std::ranges::min_element(entries, {}, [](const auto& entry) { return entry.second.rows.samples; }));
  return entries[fingerprint];
}

Entries read_entries(const Table& table) try {
  Entries entries;
  if (table.database()->in_memory()) return entries;
  const auto file = parse_plan_feedback(read_file(feedback_path(table)).value_or(""));
  if (file && file->host == host_signature())
    for (const auto& [fingerprint, entry] : file->entries) entry_for(entries, fingerprint) = entry;
  return entries;
} catch (const Error&) {
  return {};
}

/// Calls `use` with the table's entries, under their lock.
auto with_entries(Table& table, auto use) {
  const auto cached = table.attachments().get<CachedFeedback>();
  const std::lock_guard guard(cached->mutex);
  if (!cached->entries) cached->entries = read_entries(table);
  return use(*cached->entries);
}

void change_file(const Table& table, FunctionRef<void(const Path&)> change) try {
  if (!table.database()->in_memory()) change(feedback_path(table));
} catch (const Error&) {
  // This process goes on with what it has in memory.
}

void add_sample(Measurements& means, double estimated, double actual) {
  const double earlier = means.samples;
  means = {(estimated + earlier * means.estimated) / (earlier + 1), (actual + earlier * means.actual) / (earlier + 1),
           saturating_add(means.samples, 1)};
}

}  // namespace

std::optional<PlanFeedback> load_plan_feedback(Table& table, const sql::SelectStatement& statement) {
  return with_entries(table, [&](const Entries& entries) {
    // Most tables have no feedback, and a fingerprint costs more than a whole point lookup.
    const auto found = entries.empty() ? entries.end() : entries.find(plan_fingerprint(table, statement));
    return found == entries.end() ? std::nullopt : std::optional(found->second);
  });
}

void record_plan_feedback(Table& table, const sql::SelectStatement& statement, const PlanObservation& seen) {
  with_entries(table, [&](Entries& entries) {
    PlanFeedback& entry = entry_for(entries, plan_fingerprint(table, statement));
    entry.route = seen.route;
    add_sample(entry.rows, seen.estimated_rows, seen.actual_rows);
    add_sample(entry.*seen.path_group, seen.estimated_cost, seen.microseconds);
    change_file(table, [&](const Path& path) {
      replace_file(path, serialize_plan_feedback({host_signature(), entries}), Sync::no);
    });
  });
}

void forget_planner_state(Table& table) {
  with_entries(table, [&](Entries& entries) {
    entries.clear();
    change_file(table, [](const Path& path) {
      if (file_stamp(path)) remove_file(path);
    });
  });
}

}  // namespace quorvane
