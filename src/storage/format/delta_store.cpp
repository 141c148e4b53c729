#include "storage/format/delta_store.h"

#include "storage/format/value_codec.h"

namespace quorvane {

void read_delta_store(std::string_view bytes, FunctionRef<void(RowChange&&)> report) {
  ByteReader in(bytes, "Unexpected end of file");
  std::string_view deleted = in.bytes(in.read<uint64_t>(), sizeof(RowId));
  for (size_t at = 0; at < deleted.size(); at += sizeof(RowId))
    report({RowChange::Kind::remove, load<RowId>(deleted.data() + at)});

  for (uint64_t left = in.read<uint64_t>(); left > 0; --left) {
    RowChange update{RowChange::Kind::update, in.read<RowId>()};
    std::string_view column = checked_utf8(in.sized_bytes<uint64_t>());
    update.cells.push_back({column, DeltaStoreValue::read(in)});
    in.bytes(2, sizeof(uint64_t));
    report(std::move(update));
  }
  in.read<uint64_t>();
}

void DeltaStoreEncoder::add(const RowChange& change) {
  if (change.kind == RowChange::Kind::remove) deleted_.push_back(change.id);
  for (const NamedCell& cell : change.cells) {
    cells_.write<RowId>(change.id);
    cells_.sized_bytes<uint64_t>(cell.column);
    DeltaStoreValue::write(cells_, cell.value);
    cells_.write<uint64_t>(++cell_count_);
    cells_.write<uint64_t>(0);
  }
}

std::string DeltaStoreEncoder::finish() {
  sort_and_drop_repeats(deleted_);

  ByteWriter out;
  out.reserve((deleted_.size() + 3) * sizeof(uint64_t) + cells_.size());
  out.write<uint64_t>(deleted_.size());
  out.bytes({reinterpret_cast<const char*>(deleted_.data()), deleted_.size() * sizeof(RowId)});
  out.write<uint64_t>(cell_count_);
  out.bytes(cells_.view());
  out.write<uint64_t>(cell_count_ + 1);
  return out.finish();
}

}  // namespace quorvane
