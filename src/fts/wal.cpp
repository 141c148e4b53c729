#include "fts/wal.h"

#include <algorithm>
#include <map>

#include "fts/errors.h"

namespace quorvane::fts {
namespace {

constexpr size_t kMaxRecordBytes = 64 << 20;

enum class WalOp : uint32_t { upsert, remove };

struct WalRecord {
  DocId id;
  std::optional<AnalyzedText> document;  // Nothing for a removal.
};

void write_upsert(ByteWriter& out, DocId id, const AnalyzedText& document) {
  out.write<WalOp>(WalOp::upsert);
  out.write<DocId>(id);
  out.write<uint64_t>(document.terms.size());
  for (const std::string& term : document.terms) out.sized_bytes<uint64_t>(term);
  out.write<uint64_t>(document.token_refs.size());
  for (uint32_t ref : document.token_refs) out.write<uint32_t>(ref);
}

std::optional<WalRecord> decode_record(std::string_view bytes) try {
  ByteReader in(bytes, "truncated record");
  const auto op = in.read<WalOp>();
  WalRecord record{.id = in.read<DocId>()};
  if (op != WalOp::upsert) return op == WalOp::remove ? std::optional(record) : std::nullopt;
  AnalyzedText& document = record.document.emplace();
  for (auto count = in.read<uint64_t>(); count > 0; --count) document.terms.emplace_back(in.text<uint64_t>());
  for (auto count = in.read<uint64_t>(); count > 0; --count)
    if (document.token_refs.emplace_back(in.read<uint32_t>()) > document.terms.size()) return std::nullopt;
  return record;
} catch (const Error&) {
  return std::nullopt;
}

/// Calls visit(id, record) for the sound frames, and returns where they end.
size_t for_each_record(std::string_view log, FunctionRef<void(DocId, std::string_view)> visit) {
  size_t end = 0;
  while (const std::optional<std::string_view> bytes = read_frame(log.substr(end))) {
    const std::optional<WalRecord> record = bytes->size() > kMaxRecordBytes ? std::nullopt : decode_record(*bytes);
    if (!record) break;
    visit(record->id, *bytes);
    end += kFrameHeaderBytes + bytes->size();
  }
  return end;
}

}  // namespace

size_t write_frame(ByteWriter& out, FunctionRef<void()> write_record) {
  const size_t start = out.size();
  out.zeros(kFrameHeaderBytes);
  write_record();
  const std::string_view record = out.view().substr(start + kFrameHeaderBytes);
  if (record.size() > UINT32_MAX) throw index_error("cannot encode WAL entry: it is longer than 4 GiB");
  out.patch<uint32_t>(start, record.size());
  out.patch<uint32_t>(start + sizeof(uint32_t), crc32(record));
  return record.size();
}

std::optional<std::string_view> read_frame(std::string_view bytes, Checksum checksum) {
  if (bytes.size() < kFrameHeaderBytes || load<uint32_t>(bytes.data()) > bytes.size() - kFrameHeaderBytes)
    return std::nullopt;
  const std::string_view record = bytes.substr(kFrameHeaderBytes, load<uint32_t>(bytes.data()));
  if (checksum == Checksum::verify && crc32(record) != load<uint32_t>(&bytes[sizeof(uint32_t)])) return std::nullopt;
  return record;
}

std::optional<std::string> encode_fts_wal(const IndexChange& change, CallContext& context) {
  ByteWriter out;
  for (const DocumentBlock& block : change.documents) {
    for (size_t i = 0; i < block.documents.size(); ++i) {
      context.check_cancelled();
      if (write_frame(out, [&] { write_upsert(out, block.documents[i].id, block.analyzed_text(i)); }) > kMaxRecordBytes)
        return std::nullopt;
    }
  }
  for (DocId id : change.removed) {
    write_frame(out, [&] {
      out.write<WalOp>(WalOp::remove);
      out.write<DocId>(id);
    });
  }
  return out.finish();
}

size_t sound_length_of_fts_wal(std::string_view log) {
  return for_each_record(log, [](DocId, std::string_view) {});
}

IndexChange replay_fts_wal(std::string_view log, CallContext& context) {
  std::map<DocId, std::string_view> last_records;
  for_each_record(log, [&](DocId id, std::string_view record) { last_records[id] = record; });
  IndexChange change;
  TermBuilder documents;
  for (const auto& [id, bytes] : last_records) {
    context.check_cancelled();
    if (const std::optional<AnalyzedText> document = decode_record(bytes)->document)
      documents.add_document(id, *document);
    else
      change.removed.push_back(id);
  }
  change.documents.push_back(std::move(documents).finish());
  return change;
}

}  // namespace quorvane::fts
