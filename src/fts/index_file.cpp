#include "fts/index_file.h"

#include <algorithm>

#include "base/arrow.h"
#include "fts/analyzer.h"
#include "fts/errors.h"
#include "fts/roaring.h"

namespace quorvane::fts {
namespace {

constexpr std::string_view kMagic = "VRELFTS1";
constexpr size_t kVersionsEnd = 16;

bool lies_within(uint64_t offset, uint64_t length, uint64_t end) { return offset <= end && length <= end - offset; }

void check_checksum(std::string_view file) {
  if (compute_index_checksum(file) != stored_index_checksum(file)) throw index_error("snapshot checksum mismatch");
}

void check_term(std::string_view term) {
  if (!is_utf8(term)) throw index_error("invalid term UTF-8: invalid byte sequence");
}

void check_sections(const IndexFileHeader& header, uint64_t size) {
  if (header.term_count > (UINT64_MAX - sizeof header) / sizeof(TermDirectoryEntry))
    throw index_error("term directory overflow");
  const uint64_t starts[] = {sizeof header + header.term_count * sizeof(TermDirectoryEntry),
                             header.term_data_offset,
                             header.posting_data_offset,
                             header.doc_bitmap_offset,
                             header.token_section_offset,
                             header.data_end};
  if (header.term_dir_offset != sizeof header || !std::ranges::is_sorted(starts) ||
      header.data_end != size - kChecksumBytes || header.term_count >= UINT32_MAX)
    throw index_error("invalid VrelFTS v3 section directory");
}

void check_entry(const TermDirectoryEntry& entry, uint64_t end) {
  if (entry.term_len > kMaxTermBytes || !lies_within(entry.term_offset, entry.term_len, end))
    throw index_error("term entry exceeds snapshot bounds");
  switch (entry.posting_codec) {
    case PostingCodec::set:
      if (lies_within(entry.posting_offset, entry.posting_len, end)) return;
      throw index_error("posting entry exceeds snapshot bounds");
    case PostingCodec::single_document:
      if (entry.posting_len == 0) return;
      throw index_error("single-document posting has a payload");
  }
  throw index_error("unsupported posting codec ", static_cast<uint32_t>(entry.posting_codec));
}

void check_directory(std::string_view file, const IndexFileHeader& header) {
  std::string_view previous;
  for (uint64_t i = 0; i < header.term_count; ++i) {
    const auto entry = load<TermDirectoryEntry>(&file[sizeof header + i * sizeof(TermDirectoryEntry)]);
    check_entry(entry, header.data_end);
    const std::string_view term = file.substr(entry.term_offset, entry.term_len);
    check_term(term);
    if (i > 0 && term <= previous) throw index_error("mmap term directory is not strictly sorted");
    previous = term;
  }
}

SharedBytes read_fts_snapshot_v3(SharedBytes file, bool lazy_load) {
  if (file.view.size() < sizeof(IndexFileHeader) + kChecksumBytes) throw index_error("truncated VrelFTS v3 snapshot");
  const auto header = load<IndexFileHeader>(file.view.data());
  if (header.analyzer_version != kAnalyzerVersion)
    throw index_error("analyzer version ", header.analyzer_version, " is not supported");
  check_sections(header, file.view.size());
  if (!lazy_load) check_checksum(file.view);
  check_directory(file.view, header);
  return file;
}

/// Reads the fields of version 2, each with its own message for a file that ends too soon.
class Version2Reader {
 public:
  explicit Version2Reader(std::string_view fields) : rest_(fields) {}

  template <class T>
  T number(std::string_view what) {
    if (rest_.size() < sizeof(T)) throw index_error("invalid ", what, ": unexpected end of file");
    return load<T>(bytes(1, sizeof(T), {}).data());
  }

  void require_room(uint64_t count, uint64_t width, std::string_view fault) const {
    if (count > rest_.size() / width) throw index_error(fault, " snapshot bounds");
  }

  std::string_view bytes(uint64_t count, uint64_t width, std::string_view fault) {
    require_room(count, width, fault);
    return std::exchange(rest_, rest_.substr(count * width)).substr(0, count * width);
  }

  std::string_view rest() const { return rest_; }

 private:
  std::string_view rest_;
};

/// Returns nothing for a term without documents.
std::optional<TermEntry> read_term_v2(Version2Reader& in) {
  TermEntry entry{.term = in.bytes(in.number<uint32_t>("term length"), 1, "term exceeds")};
  if (entry.term.size() > kMaxTermBytes) throw index_error("term exceeds snapshot bounds");
  entry.term_id = in.number<uint32_t>("term id");
  const std::string_view set = in.bytes(in.number<uint64_t>("bitmap length"), 1, "posting bitmap exceeds");
  bool is_empty = true;
  entry.set = set.substr(0, read_roaring_set(set, "invalid posting bitmap", [&](auto) { is_empty = false; }));
  check_term(entry.term);
  return is_empty ? std::nullopt : std::optional(entry);
}

std::string_view read_tokens_v2(Version2Reader& in) {
  const std::string_view section = in.rest();
  auto count = in.number<uint64_t>("token document count");
  in.require_room(count, kTokenRecordHeaderBytes, "token document directory exceeds");
  for (; count > 0; --count) {
    in.number<DocId>("token document id");
    in.bytes(in.number<uint32_t>("document token count"), sizeof(uint32_t), "document tokens exceed");
  }
  if (!in.rest().empty()) throw index_error("unexpected data at end of snapshot");
  return section;
}

SharedBytes read_fts_snapshot_v2(std::string_view file) {
  constexpr size_t kSmallestFile = 36;
  if (file.size() < kSmallestFile) throw index_error("truncated VrelFTS snapshot");
  if (auto analyzer = load<uint32_t>(&file[offsetof(IndexFileHeader, analyzer_version)]); analyzer != kAnalyzerVersion)
    throw index_error("index/analyzer version 2/", analyzer, " is not supported");

  Version2Reader in(file.substr(kVersionsEnd, file.size() - kVersionsEnd - kChecksumBytes));
  std::vector<TermEntry> terms;
  for (auto count = in.number<uint64_t>("term directory"); count > 0; --count)
    if (std::optional<TermEntry> entry = read_term_v2(in)) terms.push_back(*entry);
  const std::string_view documents =
      in.bytes(in.number<uint64_t>("document bitmap length"), 1, "document bitmap exceeds");
  const std::string_view tokens = read_tokens_v2(in);
  check_checksum(file);

  std::ranges::sort(terms, {}, &TermEntry::term);
  SharedBytes converted =
      lay_out_index_file(terms, documents, tokens.size(), [&](char* out) { tokens.copy(out, tokens.size()); });
  check_directory(converted.view, load<IndexFileHeader>(converted.view.data()));
  return converted;
}

IndexFileHeader header_for(std::span<const TermEntry> terms, uint64_t document_set_bytes, uint64_t token_bytes) {
  uint64_t term_bytes = 0, posting_bytes = 0;
  for (const TermEntry& entry : terms) {
    term_bytes += entry.term.size();
    posting_bytes += entry.set.size();
  }
  IndexFileHeader header{
      .analyzer_version = kAnalyzerVersion, .term_count = terms.size(), .term_dir_offset = sizeof header};
  header.term_data_offset = header.term_dir_offset + terms.size() * sizeof(TermDirectoryEntry);
  header.posting_data_offset = header.term_data_offset + term_bytes;
  header.doc_bitmap_offset = header.posting_data_offset + posting_bytes;
  header.token_section_offset = header.doc_bitmap_offset + sizeof(uint64_t) + document_set_bytes;
  header.data_end = header.token_section_offset + token_bytes;
  return header;
}

}  // namespace

SharedBytes lay_out_index_file(std::span<const TermEntry> terms, std::string_view document_set, uint64_t token_bytes,
                               FunctionRef<void(char*)> write_tokens) {
  const IndexFileHeader header = header_for(terms, document_set.size(), token_bytes);
  const BufferPtr buffer = allocate_buffer(header.data_end + kChecksumBytes);
  char* const file = static_cast<char*>(writable_bytes(buffer));
  ByteCursor out(file);
  out.write<IndexFileHeader>(header);
  uint64_t term_offset = header.term_data_offset, posting_offset = header.posting_data_offset;
  for (const auto& [term, term_id, set, single_document] : terms) {
    out.write<TermDirectoryEntry>({.term_offset = term_offset,
                                   .term_len = static_cast<uint32_t>(term.size()),
                                   .term_id = term_id,
                                   .posting_offset = set.empty() ? single_document : posting_offset,
                                   .posting_len = set.size(),
                                   .posting_codec = set.empty() ? PostingCodec::single_document : PostingCodec::set});
    term_offset += term.size();
    posting_offset += set.size();
  }
  for (const TermEntry& entry : terms) out.bytes(entry.term);
  for (const TermEntry& entry : terms) out.bytes(entry.set);
  out.write<uint64_t>(document_set.size());
  out.bytes(document_set);
  write_tokens(out.skip(token_bytes));
  out.write<uint32_t>(0);
  return {{file, out.size()}, buffer};
}

uint32_t compute_index_checksum(std::string_view file) { return crc32(file.substr(0, file.size() - kChecksumBytes)); }

uint32_t stored_index_checksum(std::string_view file) { return load<uint32_t>(&file[file.size() - kChecksumBytes]); }

SharedBytes read_index_file(SharedBytes file, const Path& path, bool lazy_load) {
  if (file.view.size() < kVersionsEnd) throw index_error("truncated VrelFTS snapshot");
  if (!file.view.starts_with(kMagic)) throw index_error("unsupported index format at ", path.native());
  const auto version = load<uint32_t>(&file.view[kMagic.size()]);
  if (version == 2) return read_fts_snapshot_v2(file.view);
  if (version == 3) return read_fts_snapshot_v3(std::move(file), lazy_load);
  throw index_error("index version ", version, " is not supported");
}

}  // namespace quorvane::fts
