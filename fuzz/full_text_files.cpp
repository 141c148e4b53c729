// The files of a full-text index are outside input. The first byte chooses which of them the rest replaces. The index
// is loaded lazily, because nearly every mutation would fail the checksum otherwise.

#include "base/at_exit.h"
#include "fts/manager.h"
#include "fts/wal.h"
#include "fuzz.h"

namespace quorvane::fuzz {
namespace {

constexpr std::string_view kCreate =
    "CREATE TABLE t (s TEXT); INSERT INTO t VALUES ('harbour lamp'), ('night lamp'), ('東京タワー');"
    "CREATE FTS INDEX ON t WITH (lazy_load = true)";

std::map<std::string, std::string> files;  // By name, so the index file comes first.

void close_index() {
  CallContext context;
  fts::close_fts_engines_in_dir(Database::open(scratch_directory())->directory(), context);
}

/// Gives the frames of a log or a rows file the checksums of their records.
std::string with_checksums(std::string bytes) {
  for (size_t at = 0; auto record = fts::read_frame(std::string_view(bytes).substr(at), fts::Checksum::trust);) {
    store(&bytes[at + sizeof(uint32_t)], crc32(*record));
    at += fts::kFrameHeaderBytes + record->size();
  }
  return bytes;
}

}  // namespace

std::vector<std::string> seeds() {
  run_sql(kCreate);
  close_index();
  run_sql("INSERT INTO t VALUES ('night train'); DELETE FROM t WHERE _id = 1");
  close_index();
  std::vector<std::string> seeds;
  for (const std::string& name : list_directory(scratch_directory() / fts::kIndexFolder)) {
    if (name.ends_with(".lock")) continue;
    files[name] = *read_file(scratch_directory() / fts::kIndexFolder / name);
    seeds.push_back(static_cast<char>(seeds.size()) + files[name]);
  }
  return seeds;
}

void run(std::string_view input) {
  if (input.empty()) return;
  run_sql(kCreate);
  close_index();
  for (size_t number = 0; auto [name, bytes] : files) {
    if (number == static_cast<uint8_t>(input.front()) % files.size())
      bytes = number == 0 ? std::string(input.substr(1)) : with_checksums(std::string(input.substr(1)));
    scratch_file(concat(fts::kIndexFolder, '/', name), bytes);
    ++number;
  }
  const AtExit close(close_index);
  run_sql("SELECT FTS_SCORE('\"night lamp\"') FROM t WHERE MATCH('lamp or 東京') OR FUZZY_MATCH('harbor')");
  CallContext context;
  fts::get_or_open_fts_engine(Database::open(scratch_directory())->table("t"))->compact(context);
}

}  // namespace quorvane::fuzz
