#include "storage/side_files/delta_store.h"

#include <algorithm>

#include "base/sorted.h"
#include "storage/side_files/value_codec.h"

namespace quorvane {

namespace {

constexpr std::string_view kTruncated = "Unexpected end of file";

RowIds read_deletions(ByteReader& in) {
  std::string_view bytes = in.bytes(in.read<uint64_t>(), sizeof(RowId));
  RowIds ids(bytes.size() / sizeof(RowId));
  bytes.copy(reinterpret_cast<char*>(ids.data()), bytes.size());
  return ids;
}

void read_updates(ByteReader& in, FunctionRef<void(RowChange&&)> report) {
  for (uint64_t left = in.read<uint64_t>(); left > 0; --left) {
    RowChange update{RowChange::Kind::update, in.read<RowId>()};
    std::string_view column = checked_utf8(in.sized_bytes<uint64_t>());
    update.cells.push_back({column, DeltaStoreValue::read(in)});
    in.bytes(2, sizeof(uint64_t));
    report(std::move(update));
  }
  in.read<uint64_t>();
}

}  // namespace

void read_delta_store(std::string_view bytes, FunctionRef<void(RowChange&&)> report) {
  ByteReader in(bytes, kTruncated);
  for (RowId id : read_deletions(in)) report({RowChange::Kind::remove, id});
  read_updates(in, report);
}

DeltaStoreEncoder::DeltaStoreEncoder(std::string_view earlier) {
  if (earlier.empty()) return;
  ByteReader in(earlier, kTruncated);
  deleted_ = merged_ = sorted_without_repeats(read_deletions(in));
  read_updates(in, [&](RowChange&& update) { add_update(update); });
}

void DeltaStoreEncoder::add_deletions(std::span<const RowId> ids) {
  if (deleted_.empty() && std::ranges::adjacent_find(ids, std::greater_equal{}) == ids.end()) {
    deleted_ = ids;
    return;
  }
  RowIds all;
  all.reserve(deleted_.size() + ids.size());
  std::ranges::set_union(deleted_, sorted_without_repeats(RowIds(ids.begin(), ids.end())), std::back_inserter(all));
  deleted_ = merged_ = std::move(all);
}

void DeltaStoreEncoder::add_update(const RowChange& change) {
  for (const NamedCell& cell : change.cells) {
    cells_.write<RowId>(change.id);
    cells_.sized_bytes<uint64_t>(cell.column);
    DeltaStoreValue::write(cells_, cell.value);
    cells_.write<uint64_t>(++cell_count_);
    cells_.write<uint64_t>(0);
  }
}

void DeltaStoreEncoder::write(File& file) {
  const uint64_t deleted_count = deleted_.size(), next_sequence = cell_count_ + 1;
  uint64_t end = 0;
  auto append = [&](const void* bytes, size_t size) {
    file.write(std::exchange(end, end + size), {static_cast<const char*>(bytes), size});
  };
  append(&deleted_count, sizeof deleted_count);
  append(deleted_.data(), deleted_.size() * sizeof(RowId));
  append(&cell_count_, sizeof cell_count_);
  append(cells_.view().data(), cells_.size());
  append(&next_sequence, sizeof next_sequence);
}

}  // namespace quorvane
