#include "fts/row_hashes.h"

#define XXH_INLINE_ALL
#include <arrow/vendored/xxhash.h>

#include <algorithm>
#include <ranges>

#include "base/bytes.h"
#include "storage/snapshot/sealed_blocks.h"

namespace quorvane::fts {
namespace {

size_t rows_in(const SharedBytes& run) { return run.view.size() / sizeof(RowHash); }

std::optional<uint64_t> find_in(const SharedBytes& run, DocId id) {
  auto row = [&](size_t i) { return load<RowHash>(&run.view[i * sizeof(RowHash)]); };
  if (rows_in(run) == 0 || id < row(0).id) return std::nullopt;
  // Ids are distinct, so this is the last place where the row can be, and it is there unless ids are missing.
  size_t high = std::min<uint64_t>(id - row(0).id, rows_in(run) - 1);
  for (size_t low = row(high).id <= id ? high : 0; low < high;) {
    const size_t middle = low + (high - low) / 2;
    if (row(middle).id < id)
      low = middle + 1;
    else
      high = middle;
  }
  return row(high).id == id ? std::optional(row(high).hash) : std::nullopt;
}

void sort_and_keep_last(std::vector<RowHash>& rows) {
  if (!std::ranges::is_sorted(rows, {}, &RowHash::id)) std::ranges::stable_sort(rows, {}, &RowHash::id);
  auto kept_end = std::unique(rows.rbegin(), rows.rend(), [](RowHash a, RowHash b) { return a.id == b.id; });
  rows.erase(rows.begin(), kept_end.base());
}

SharedBytes as_run(std::vector<RowHash> rows) {
  auto owner = std::make_shared<const std::vector<RowHash>>(std::move(rows));
  return {bytes_of(*owner), owner};
}

}  // namespace

uint64_t hash_indexed_text(std::span<const std::string_view> columns) {
  uint64_t hash = 0;
  for (std::string_view text : columns)
    if (!text.empty()) hash = XXH3_64bits_withSeed(text.data(), text.size(), hash);
  return std::max(hash, kUnknownText + 1);
}

void append_row_hashes(std::string_view bytes, std::vector<RowHash>& rows) {
  const size_t start = rows.size();
  rows.resize(start + bytes.size() / sizeof(RowHash));
  bytes.copy(reinterpret_cast<char*>(rows.data() + start), (rows.size() - start) * sizeof(RowHash));
}

uint64_t RowHashes::find(DocId id) const {
  for (const SharedBytes& run : runs_ | std::views::reverse)
    if (std::optional<uint64_t> hash = find_in(run, id)) return *hash;
  return kNoRowHash;
}

std::vector<RowHash> RowHashes::all() const { return merged(0); }

std::vector<RowHash> RowHashes::merged(size_t first_run) const {
  std::vector<RowHash> rows;
  for (const SharedBytes& run : std::span(runs_).subspan(first_run)) append_row_hashes(run.view, rows);
  sort_and_keep_last(rows);
  // A tombstone is needed only while an older run may have the row.
  if (first_run == 0) std::erase_if(rows, [](RowHash row) { return row.hash == kNoRowHash; });
  return rows;
}

void RowHashes::update(std::vector<RowHash> rows) {
  if (rows.empty()) return;
  sort_and_keep_last(rows);
  runs_.push_back(as_run(std::move(rows)));
  const size_t first =
      runs_.size() - blocks_to_merge(runs_.size(), UINT64_MAX, [&](size_t i) { return rows_in(runs_[i]); });
  if (first + 1 == runs_.size()) return;
  runs_[first] = as_run(merged(first));
  runs_.resize(first + 1);
}

}  // namespace quorvane::fts
