#include "storage/side_files/wal_file.h"

#include <arrow/array.h>
#include <arrow/record_batch.h>

#include <algorithm>
#include <map>

#include "base/error.h"
#include "base/file.h"
#include "data/cell.h"
#include "storage/side_files/value_codec.h"

namespace quorvane {
namespace {

constexpr std::string_view kMagic{"VRELWAL\0", 8};
constexpr uint32_t kVersion = 2;
constexpr size_t kRecordHeadSize = 13;
constexpr std::string_view kTruncated = "WAL record truncated";

enum class RecordType : uint8_t {
  insert = 1,
  remove,
  marker,
  batch,
  begin,
  commit,
  abort,
  insert_in_transaction,
  remove_in_transaction,
  update,
};

bool is_known(RecordType type) { return type >= RecordType::insert && type <= RecordType::update; }

/// Lists the kinds of a row's cells by their tags.
constexpr ValueKind kRowCellKinds[] = {ValueKind::null,   ValueKind::boolean, ValueKind::int64, ValueKind::float64,
                                       ValueKind::string, ValueKind::binary,  ValueKind::blob};

void write_record(ByteWriter& out, RecordType type, int64_t seconds, FunctionRef<void()> write_payload) {
  size_t start = out.size();
  out.write<RecordType>(type);
  out.write<int64_t>(seconds);
  out.write<uint32_t>(0);
  write_payload();
  size_t length = out.size() - start - kRecordHeadSize;
  if (length > UINT32_MAX) throw Error{ErrorKind::invalid_input, "A row of 4 GiB cannot be written in a transaction"};
  out.patch<uint32_t>(start + kRecordHeadSize - sizeof(uint32_t), static_cast<uint32_t>(length));
  out.write<uint32_t>(crc32(out.view().substr(start)));
}

void write_row_cell(ByteWriter& out, const Value& value, ColumnType type) {
  auto tag = [&](ValueKind kind) { out.write<uint8_t>(std::ranges::find(kRowCellKinds, kind) - kRowCellKinds); };
  if (value.is_null()) return tag(ValueKind::null);
  switch (traits(type).physical) {
    case PhysicalType::boolean:
      tag(ValueKind::boolean);
      return out.write<uint8_t>(value.as_bool());
    case PhysicalType::int64:
      tag(ValueKind::int64);
      return out.write<int64_t>(value.as_int64());
    case PhysicalType::float64:
      tag(ValueKind::float64);
      return out.write<double>(value.as_double());
    case PhysicalType::bytes:
    case PhysicalType::vector:
      tag(type == ColumnType::blob ? ValueKind::blob : value.is_string() ? ValueKind::string : ValueKind::binary);
      return out.sized_bytes<uint32_t>(value.as_bytes());
  }
}

template <class CellOf>
void write_row(ByteWriter& out, size_t columns, const TableSchema& schema, CellOf cell_of) {
  out.write<uint32_t>(static_cast<uint32_t>(columns));
  for (size_t i = 0; i < columns; ++i) {
    out.sized_bytes<uint16_t>(schema.columns[i].name);
    write_row_cell(out, cell_of(i), schema.columns[i].type);
  }
}

void write_row(ByteWriter& out, const std::vector<ArrayPtr>& columns, int64_t row, const TableSchema& schema) {
  write_row(out, columns.size(), schema, [&](size_t i) { return value_from_array(*columns[i], row); });
}

void write_updated_cells(ByteWriter& out, const std::vector<NamedCell>& cells) {
  out.write<uint32_t>(static_cast<uint32_t>(cells.size()));
  for (const NamedCell& cell : cells) {
    out.sized_bytes<uint16_t>(cell.column);
    size_t length_at = out.size();
    out.write<uint32_t>(0);
    LogValue::write(out, cell.value);
    out.patch<uint32_t>(length_at, static_cast<uint32_t>(out.size() - length_at - sizeof(uint32_t)));
  }
}

Value read_row_cell(ByteReader& in) {
  uint8_t tag = in.read<uint8_t>();
  if (tag >= std::size(kRowCellKinds)) throw Error{ErrorKind::invalid_data, "Invalid value type"};
  return LogValue::read_payload(in, kRowCellKinds[tag]);
}

Value read_updated_cell(ByteReader& in) {
  ByteReader bytes(in.sized_bytes<uint32_t>(), "Truncated UPDATE value");
  if (!bytes.left()) throw Error{ErrorKind::invalid_data, "Empty UPDATE value"};
  Value value = LogValue::read(bytes);
  if (bytes.left()) throw Error{ErrorKind::invalid_data, "UPDATE value has trailing bytes"};
  return value;
}

std::vector<NamedCell> read_cells(ByteReader& in, Value (*read_cell)(ByteReader&)) {
  std::vector<NamedCell> cells;
  uint32_t count = in.read<uint32_t>();
  cells.reserve(std::min<size_t>(count, 64));
  while (cells.size() < count) {
    std::string_view column = checked_utf8(in.sized_bytes<uint16_t>());
    cells.push_back({column, read_cell(in)});
  }
  return cells;
}

/// Bytes after the number that are not a list of tables come from another program, and are ignored.
std::vector<std::string> read_tables(ByteReader& in) {
  std::vector<std::string> tables;
  if (!in.left()) return tables;
  try {
    for (uint16_t left = in.read<uint16_t>(); left > 0; --left) tables.emplace_back(in.sized_bytes<uint16_t>());
    return tables;
  } catch (const Error&) {
    return {};
  }
}

struct Record {
  RecordType type;
  LogTransaction transaction;  // Its number is 0 outside transactions.
  std::vector<RowChange> changes;
  size_t size;
};

void read_payload(ByteReader& in, Record& record) {
  using enum RecordType;
  if (record.type == update) in.on_truncation("Truncated UPDATE record");
  uint64_t first = in.read<uint64_t>();
  if (record.type >= insert_in_transaction) record.transaction.number = in.read<uint64_t>();
  switch (record.type) {
    case insert:
    case insert_in_transaction:
      return record.changes.push_back({RowChange::Kind::insert, RowId{first}, read_cells(in, read_row_cell)});
    case remove:
    case remove_in_transaction:
      return record.changes.push_back({RowChange::Kind::remove, RowId{first}});
    case update:
      return record.changes.push_back({RowChange::Kind::update, RowId{first}, read_cells(in, read_updated_cell)});
    case batch:
      for (uint32_t row = 0, rows = in.read<uint32_t>(); row < rows; ++row)
        record.changes.push_back({RowChange::Kind::insert, RowId{first + row}, read_cells(in, read_row_cell)});
      return;
    case begin:
      record.transaction.tables = read_tables(in);
      [[fallthrough]];
    case commit:
    case abort:
      record.transaction.number = first;
      return;
    case marker:
      return;
  }
}

/// Throws an Error of the kind invalid_data for a bad record.
Record parse_record(std::string_view bytes, LogHeader header) {
  ByteReader in(bytes, kTruncated);
  Record record{in.read<RecordType>(), {.seconds = in.read<int64_t>()}, {}, 0};
  ByteReader payload(in.sized_bytes<uint32_t>(), kTruncated);
  if (!is_known(record.type)) throw Error{ErrorKind::invalid_data, "Invalid record type"};
  read_payload(payload, record);
  if (header.has_checksums) {
    const uint32_t checksum = crc32(bytes.substr(0, in.position()));
    in.on_truncation("WAL record truncated (missing CRC)");
    if (in.read<uint32_t>() != checksum) throw Error{ErrorKind::invalid_data, "WAL record CRC mismatch"};
  }
  record.size = in.position();
  return record;
}

/// Returns the size that the record at the start of `bytes` claims, or nothing if that is more than there is.
std::optional<size_t> framed_size(std::string_view bytes, LogHeader header) {
  if (bytes.size() < kRecordHeadSize) return std::nullopt;
  const size_t size = kRecordHeadSize + load<uint32_t>(&bytes[kRecordHeadSize - sizeof(uint32_t)]) +
                      (header.has_checksums ? sizeof(uint32_t) : 0);
  return size <= bytes.size() ? std::optional(size) : std::nullopt;
}

bool record_starts_at(std::string_view records, LogHeader header, size_t offset) {
  size_t at = 0;
  while (at < offset) {
    std::optional<size_t> size = framed_size(records.substr(at), header);
    if (!size) return false;
    at += *size;
  }
  return at == offset;
}

/// Tells whether a record with a correct checksum starts here. This is asked at every byte of a bad tail, so a long
/// candidate is summed only if its time lies between 2001 and 2242, which a column of numbers rarely suggests.
bool starts_with_sound_record(std::string_view bytes) {
  const std::optional<size_t> size = framed_size(bytes, {});
  if (!size || !is_known(load<RecordType>(bytes.data()))) return false;
  const int64_t seconds = load<int64_t>(&bytes[sizeof(RecordType)]);
  if (*size > 64 && (seconds < 1'000'000'000 || seconds >= int64_t{1} << 33)) return false;
  const size_t summed = *size - sizeof(uint32_t);
  return crc32(bytes.substr(0, summed)) == load<uint32_t>(&bytes[summed]);
}

bool is_all_zeros(std::string_view bytes) { return bytes.find_first_not_of('\0') == bytes.npos; }

/// Tells whether bytes that start with a record, at `offset` in the file, lack a page. A page that missed the disk
/// reads as zeros from its start, or from where the log ended when the page was last written.
bool has_lost_page(std::string_view bytes, uint64_t offset) {
  for (size_t length = kDiskPageSize - offset % kDiskPageSize; length <= bytes.size(); length = kDiskPageSize) {
    if (is_all_zeros(bytes.substr(0, length))) return true;
    bytes.remove_prefix(length);
  }
  return false;
}

/// Groups records into transactions, and reports the changes of each when it commits.
class TransactionAssembler {
 public:
  TransactionAssembler(FunctionRef<void(RowChange&&)> report, LogEnd& end) : report_(report), end_(end) {}

  void add(Record&& record, size_t start) {
    const uint64_t number = record.transaction.number;
    auto open = open_.find(number);
    if (record.type == RecordType::begin) {
      if (open != open_.end()) note_uncommitted(open->second);
      open_[number] = {std::move(record.transaction), {}, start};
    } else if (number == 0) {
      for (RowChange& change : record.changes) report_(std::move(change));
    } else if (open == open_.end()) {
      return;
    } else if (record.type == RecordType::commit) {
      for (RowChange& change : open->second.changes) report_(std::move(change));
      if (!open->second.transaction.tables.empty()) end_.multi_table.push_back(std::move(open->second.transaction));
      open_.erase(open);
    } else if (record.type == RecordType::abort) {
      note_uncommitted(open->second);
      open_.erase(open);
    } else {
      std::ranges::move(record.changes, std::back_inserter(open->second.changes));
    }
  }

  void finish() {
    for (auto& [number, transaction] : open_) {
      note_uncommitted(transaction);
      if (!end_.open || transaction.start > end_.open->start) end_.open = std::move(transaction);
    }
  }

 private:
  void note_uncommitted(const LogEnd::Open& transaction) {
    for (const RowChange& change : transaction.changes)
      if (change.kind == RowChange::Kind::insert) end_.uncommitted_inserts.push_back(change.id);
  }

  FunctionRef<void(RowChange&&)> report_;
  LogEnd& end_;
  std::map<uint64_t, LogEnd::Open> open_;
};

}  // namespace

std::string encode_log_header(RowId next_id) {
  ByteWriter out;
  out.bytes(kMagic);
  out.write<uint32_t>(kVersion);
  out.write<RowId>(next_id);
  out.write<uint32_t>(1);
  return out.finish();
}

std::optional<LogHeader> parse_log_header(std::string_view bytes) {
  if (is_all_zeros(bytes.substr(0, kDiskPageSize))) return std::nullopt;
  if (!kMagic.starts_with(bytes.substr(0, kMagic.size()))) throw Error{ErrorKind::invalid_data, "Invalid WAL header"};
  if (bytes.size() < kLogHeaderSize) return std::nullopt;
  return LogHeader{load<uint32_t>(&bytes[8]) >= kVersion, load<uint32_t>(&bytes[20]) != 0};
}

LogEncoder::LogEncoder(const LogTransaction& transaction) : number_(transaction.number), seconds_(transaction.seconds) {
  out_.reserve(256);
  write_record(out_, RecordType::begin, seconds_, [&] {
    out_.write<uint64_t>(number_);
    if (transaction.tables.empty()) return;
    out_.write<uint16_t>(static_cast<uint16_t>(transaction.tables.size()));
    for (const std::string& table : transaction.tables) out_.sized_bytes<uint16_t>(table);
  });
}

void LogEncoder::insert(std::span<const RowId> ids, const arrow::RecordBatch& rows, const TableSchema& schema) {
  const std::vector<ArrayPtr>& columns = rows.columns();
  for (size_t row = 0; row < ids.size(); ++row) {
    write_record(out_, RecordType::insert_in_transaction, seconds_, [&] {
      out_.write<RowId>(ids[row]);
      out_.write<uint64_t>(number_);
      write_row(out_, columns, row, schema);
    });
  }
}

void LogEncoder::add(const RowChange& change) {
  bool updates = change.kind == RowChange::Kind::update;
  write_record(out_, updates ? RecordType::update : RecordType::remove_in_transaction, seconds_, [&] {
    out_.write<RowId>(change.id);
    out_.write<uint64_t>(number_);
    if (updates) write_updated_cells(out_, change.cells);
  });
}

std::string encode_log_commit(const LogTransaction& transaction) {
  ByteWriter out;
  write_record(out, RecordType::commit, transaction.seconds, [&] { out.write<uint64_t>(transaction.number); });
  return out.finish();
}

std::string encode_log_batch(RowId first, const arrow::RecordBatch& rows, const TableSchema& schema, int64_t seconds) {
  const std::vector<ArrayPtr>& columns = rows.columns();
  ByteWriter out;
  write_record(out, RecordType::batch, seconds, [&] {
    out.write<RowId>(first);
    out.write<uint32_t>(static_cast<uint32_t>(rows.num_rows()));
    for (int64_t row = 0; row < rows.num_rows(); ++row) write_row(out, columns, row, schema);
  });
  return out.finish();
}

std::string encode_log_insert(RowId id, std::span<const Value> row, const TableSchema& schema, int64_t seconds) {
  ByteWriter out;
  out.reserve(256);
  write_record(out, RecordType::insert, seconds, [&] {
    out.write<RowId>(id);
    write_row(out, row.size(), schema, [&](size_t i) -> const Value& { return row[i]; });
  });
  return out.finish();
}

LogEnd read_log_records(std::string_view records, LogHeader header, FunctionRef<void(RowChange&&)> report,
                        size_t checkpoint) {
  if (!record_starts_at(records, header, checkpoint)) checkpoint = 0;
  LogEnd end;
  TransactionAssembler transactions(report, end);
  while (end.whole < records.size()) {
    Record record;
    try {
      record = parse_record(records.substr(end.whole), header);
    } catch (const Error& fault) {
      end.fault = fault.what();
      break;
    }
    const size_t start = std::exchange(end.whole, end.whole + record.size);
    ++end.records;
    if (start >= checkpoint || record.type != RecordType::update) transactions.add(std::move(record), start);
  }
  transactions.finish();
  return end;
}

bool is_log_damaged(std::string_view rest, uint64_t offset, LogHeader header) {
  if (!header.has_checksums) return false;
  // A record that was cut short may hold a piece of some log in a blob. Real records would go on to the end.
  const bool is_cut_short = !framed_size(rest, header);
  for (size_t at = 1; at < rest.size(); ++at) {
    if (!starts_with_sound_record(rest.substr(at))) continue;
    if (has_lost_page(rest.substr(0, at), offset)) return false;
    while (starts_with_sound_record(rest.substr(at))) at += *framed_size(rest.substr(at), header);
    if (!is_cut_short || at == rest.size()) return true;
  }
  return false;
}

}  // namespace quorvane
