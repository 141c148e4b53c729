#include "query/planner/plan_feedback_file.h"

#include "base/bytes.h"
#include "base/error.h"

namespace quorvane {
namespace {

constexpr uint32_t kVersion = 3;

void write_entry(ByteWriter& writer, const PlanFeedback& entry) {
  const QueryRoute& route = entry.route;
  writer.write<QueryRoute::Kind>(route.kind);
  if (route.kind == QueryRoute::Kind::index_lookup) {
    writer.sized_bytes<uint64_t>(route.column);
    writer.write<IndexLookupType>(route.lookup_type);
  }
  if (route.kind == QueryRoute::Kind::primary_key) writer.write<int64_t>(route.id_value);
  for (const Measurements& means : {entry.rows, entry.scan, entry.index, entry.parallel})
    writer.write<Measurements>(means);
}

template <class Enum>
Enum read_enumerator(ByteReader& reader, Enum last) {
  const auto value = reader.read<Enum>();
  if (value > last) throw Error{ErrorKind::invalid_data, "plan feedback names an unknown route"};
  return value;
}

PlanFeedback read_entry(ByteReader& reader) {
  PlanFeedback entry{{read_enumerator(reader, QueryRoute::Kind::ddl)}};
  QueryRoute& route = entry.route;
  if (route.kind == QueryRoute::Kind::index_lookup) {
    route.column = reader.text<uint64_t>();
    route.lookup_type = read_enumerator(reader, IndexLookupType::composite_range);
  }
  if (route.kind == QueryRoute::Kind::primary_key) route.id_value = reader.read<int64_t>();
  for (Measurements* means : {&entry.rows, &entry.scan, &entry.index, &entry.parallel})
    *means = reader.read<Measurements>();
  return entry;
}

}  // namespace

std::string serialize_plan_feedback(const PlanFeedbackFile& file) {
  ByteWriter writer;
  writer.write<uint32_t>(kVersion);
  writer.sized_bytes<uint64_t>(file.host);
  writer.write<uint64_t>(file.entries.size());
  for (const auto& [fingerprint, entry] : file.entries) {
    writer.write<uint64_t>(fingerprint);
    write_entry(writer, entry);
  }
  return writer.finish();
}

std::optional<PlanFeedbackFile> parse_plan_feedback(std::string_view bytes) try {
  ByteReader reader(bytes, "plan feedback truncated");
  if (reader.read<uint32_t>() != kVersion) return std::nullopt;
  PlanFeedbackFile file{std::string(reader.text<uint64_t>()), {}};
  for (auto count = reader.read<uint64_t>(); count > 0; --count) {
    const auto fingerprint = reader.read<uint64_t>();
    file.entries[fingerprint] = read_entry(reader);
  }
  return file;
} catch (const Error&) {
  return std::nullopt;
}

}  // namespace quorvane
