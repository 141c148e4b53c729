#include "fts/rows_file.h"

#include "base/error.h"

namespace quorvane::fts {
namespace {

std::optional<RowsRecord> decode_record(std::string_view bytes) try {
  ByteReader in(bytes, "truncated record");
  RowsRecord record{.log_length = in.read<uint64_t>(), .table = {.incarnation = in.read<uint64_t>()}};
  for (auto count = in.read<uint64_t>(); count > 0; --count) record.table.columns.emplace_back(in.text<uint64_t>());
  record.table.version = in.sized_bytes<uint64_t>();
  record.rows = in.rest();
  return record.rows.size() % sizeof(RowHash) == 0 ? std::optional(record) : std::nullopt;
} catch (const Error&) {
  return std::nullopt;
}

}  // namespace

std::string encode_rows_record(const RowsRecord& record) {
  ByteWriter out;
  write_frame(out, [&] {
    out.write<uint64_t>(record.log_length);
    out.write<uint64_t>(record.table.incarnation);
    out.write<uint64_t>(record.table.columns.size());
    for (const std::string& column : record.table.columns) out.sized_bytes<uint64_t>(column);
    out.sized_bytes<uint64_t>(record.table.version);
    out.bytes(record.rows);
  });
  return out.finish();
}

std::vector<RowsRecord> read_rows_records(std::string_view bytes, Checksum first) {
  std::vector<RowsRecord> records;
  size_t end = 0;
  while (const auto frame = read_frame(bytes.substr(end), records.empty() ? first : Checksum::verify)) {
    std::optional<RowsRecord> record = decode_record(*frame);
    if (!record) break;
    record->end = end += kFrameHeaderBytes + frame->size();
    records.push_back(*std::move(record));
  }
  return records;
}

}  // namespace quorvane::fts
