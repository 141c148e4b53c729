#include "storage/format/segment.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <numeric>
#include <ranges>

namespace quorvane {
namespace {

constexpr size_t kMostDerivedLists = 64;

/// Finds rows by id. The ids of most segments are consecutive, and then it holds nothing but the first.
class IdIndex {
 public:
  explicit IdIndex(ChunkPtr ids) : rows_(ids->rows()) {
    if (rows_ == 0) return;
    ids->read({0, 1}, reinterpret_cast<int64_t*>(&first_));
    if (ids->encoding() != ChunkForm::plain) return;

    const char* stored = ids->layout().values.data();
    uint64_t mismatches = 0;
    for (uint64_t row = 1; row < rows_; ++row) mismatches |= load<uint64_t>(stored + row * 8) ^ (first_ + row);
    if (mismatches == 0) return;

    ids_ = ids->is_decompressed() ? std::make_shared<Chunk>(ids->to_arrow({0, rows_}, arrow::int64())) : ids;
    bool ascending = true;
    for (uint32_t row = 1; row < rows_; ++row) ascending &= id(row) > id(row - 1);
    if (ascending) return;
    rows_by_id_.resize(rows_);
    std::iota(rows_by_id_.begin(), rows_by_id_.end(), 0);
    std::ranges::stable_sort(rows_by_id_, {}, [&](uint32_t row) { return id(row); });
  }

  bool is_consecutive() const { return !ids_; }

  uint64_t id(uint32_t row) const {
    return ids_ ? load<uint64_t>(ids_->layout().values.data() + row * sizeof(uint64_t)) : first_ + row;
  }

  std::optional<uint32_t> find(uint64_t wanted) const {
    if (!ids_) return wanted - first_ < rows_ ? std::optional<uint32_t>(wanted - first_) : std::nullopt;
    auto row_at = [&](uint32_t rank) { return rows_by_id_.empty() ? rank : rows_by_id_[rank]; };
    auto ranks = std::views::iota(uint32_t{0}, rows_);
    auto found = std::ranges::lower_bound(ranks, wanted, {}, [&](uint32_t rank) { return id(row_at(rank)); });
    if (found == ranks.end() || id(row_at(*found)) != wanted) return std::nullopt;
    return row_at(*found);
  }

 private:
  uint32_t rows_;
  uint64_t first_ = 0;
  ChunkPtr ids_;
  std::vector<uint32_t> rows_by_id_;  // Empty if the ids ascend.
};

const IdIndex& id_index(const Segment& segment) {
  return segment.derived<IdIndex>(kIdColumn, [&] { return IdIndex(segment.chunk(kIdColumn)); });
}

class BatchSegment : public Segment {
 public:
  BatchSegment(BatchPtr batch, SchemaPtr schema, RowId min_id, RowId max_id)
      : Segment(static_cast<uint32_t>(batch->num_rows()), min_id, max_id, batch->num_columns() - 1),
        batch_(std::move(batch)),
        schema_(std::move(schema)) {}

  ChunkPtr chunk(int column, ReadPattern) const override {
    return derived<ChunkPtr>(column, [&] {
      if (column + 1 >= batch_->num_columns()) return std::make_shared<Chunk>(rows());
      if (!schema_ || column == kIdColumn) return std::make_shared<Chunk>(batch_->column(column + 1));
      return std::make_shared<Chunk>(batch_->column(column + 1), schema_->columns[column]);
    });
  }

 private:
  BatchPtr batch_;
  SchemaPtr schema_;
};

}  // namespace

struct Segment::Derived {
  const void* kind;
  int column;
  std::shared_ptr<const void> value;
  const Derived* next;
};

Segment::Segment(uint32_t rows, RowId min_id, RowId max_id, size_t columns)
    : rows_(rows), min_id_(min_id), max_id_(max_id), derived_(std::min(columns + 1, kMostDerivedLists)) {}

Segment::~Segment() {
  for (auto& list : derived_) {
    for (const Derived* entry = list.load(); entry;) delete std::exchange(entry, entry->next);
  }
}

RowId Segment::id(uint32_t row) const { return RowId{id_index(*this).id(row)}; }

bool Segment::has_consecutive_ids() const { return id_index(*this).is_consecutive(); }

std::optional<uint32_t> Segment::find(RowId id) const {
  if (id < min_id_ || id > max_id_) return std::nullopt;
  return id_index(*this).find(number_of(id));
}

const ZoneMap* Segment::zone(int column) const {
  const auto& zone = derived<std::optional<ZoneMap>>(column, [&]() -> std::optional<ZoneMap> {
    if (column != kIdColumn) return compute_zone_map(*chunk(column));
    return ZoneMap{static_cast<int64_t>(min_id_), static_cast<int64_t>(max_id_)};
  });
  return zone ? &*zone : nullptr;
}

std::atomic<const Segment::Derived*>& Segment::derived_list(int column) const {
  return derived_[static_cast<uint32_t>(column + 1) % derived_.size()];
}

const void* Segment::find_derived(const void* kind, int column) const {
  for (const Derived* entry = derived_list(column).load(); entry; entry = entry->next)
    if (entry->kind == kind && entry->column == column) return entry->value.get();
  return nullptr;
}

const void* Segment::derived(const void* kind, int column, FunctionRef<std::shared_ptr<const void>()> make) const {
  if (const void* found = find_derived(kind, column)) return found;
  std::atomic<const Derived*>& list = derived_list(column);
  auto made = std::make_unique<Derived>(kind, column, make(), list.load());
  do {
    if (const void* found = find_derived(kind, column)) return found;
  } while (!list.compare_exchange_weak(made->next, made.get()));
  return made.release()->value.get();
}

SegmentPtr make_segment(BatchPtr batch, SchemaPtr schema) {
  std::span ids(batch->column_data(0)->GetValues<RowId>(1), batch->num_rows());
  auto [min_id, max_id] = ids.empty() ? std::ranges::minmax_result<RowId>{} : std::ranges::minmax(ids);
  return std::make_shared<BatchSegment>(std::move(batch), std::move(schema), min_id, max_id);
}

std::span<const RowId> ids_of(const arrow::RecordBatch& rows) {
  return {rows.column_data(0)->GetValues<RowId>(1), static_cast<size_t>(rows.num_rows())};
}

}  // namespace quorvane
