// Vector search without SQL, and quantized columns. The searches read the newest snapshot, outside any transaction.

#include <arrow/record_batch.h>

#include <algorithm>
#include <cmath>

#include "data/array_writer.h"
#include "python/answers.h"
#include "python/connection.h"
#include "query/executor/statements/alter_table.h"
#include "storage/scan/vector_search.h"

namespace quorvane::python {
namespace {

using BytesArgument = OfType<&PyBytes_Type>;

/// Returns nothing if the bytes end within a float.
std::optional<std::vector<float>> query_vector_from_bytes(BytesArgument argument) {
  const std::string_view bytes(PyBytes_AS_STRING(argument.object), PyBytes_GET_SIZE(argument.object));
  return bytes.size() % sizeof(float) == 0 ? std::optional(f32s_from_le_bytes(bytes)) : std::nullopt;
}

std::vector<float> single_query(BytesArgument bytes, std::string_view prefix) {
  std::optional<std::vector<float>> values = query_vector_from_bytes(bytes);
  if (!values) throw Exception{PyExc_ValueError, prefix, "query_bytes must be raw little-endian float32 bytes"};
  if (!is_searchable(*values))
    throw Exception{PyExc_ValueError, prefix, "query vector must be non-empty and contain only finite values"};
  return *std::move(values);
}

VectorMetric metric_or_runtime_error(std::string_view keyword, std::string_view method) {
  if (const std::optional<VectorMetric> metric = parse_vector_metric(keyword)) return *metric;
  throw Exception{PyExc_RuntimeError, method, ": unknown metric '", keyword, "'"};
}

/// Returns the current table. Any failure becomes a ValueError that quotes the class of the original one.
TableRef searched_table(const Connection& connection) {
  try {
    TableRef table = resolve_current_table_path(connection);
    on_table(connection, table, [](Table& found, CallContext&) { found.schema(); });
    return table;
  } catch (const Exception& failure) {
    throw Exception{PyExc_ValueError, PyExceptionClass_Name(failure.type), ": ", failure.text};
  }
}

std::vector<TopkHits> search(const Snapshot& snapshot, std::string_view column, std::span<const PreparedQuery> queries,
                             uint64_t k, CallContext& context) {
  if (snapshot.live_rows == 0) return std::vector<TopkHits>(queries.size());
  return batch_topk_vectors(snapshot, find_vector_column(*snapshot.schema, column), nullptr, queries, k,
                            Scoring::quantized, context);
}

int64_t id_of(const Snapshot& snapshot, const TopkHit& hit) {
  const RowPlace place = place_of(snapshot, hit);
  return static_cast<int64_t>(snapshot.segments[place.segment].segment->id(place.row));
}

BatchPtr ids_and_distances(const Snapshot& snapshot, const TopkHits& hits) {
  FixedWriter<int64_t> ids(arrow::int64(), hits.size());
  std::ranges::transform(hits, ids.data(), [&](const TopkHit& hit) { return id_of(snapshot, hit); });
  FixedWriter<double> distances(arrow::float64(), hits.size());
  topk_distances_to_f64(hits, distances.data());
  const ArrowSchemaPtr schema =
      arrow::schema({arrow::field(std::string(kIdColumnName), arrow::int64(), /*nullable=*/false),
                     arrow::field("dist", arrow::float64(), /*nullable=*/false)});
  return make_batch(schema, hits.size(), {ids.finish(), distances.finish()});
}

ExportedBatch export_hits(const BatchPtr& hits) { return hits->num_rows() > 0 ? export_batch(*hits) : ExportedBatch{}; }

ExportedBatch topk_distance(Connection& connection, const std::string& column, BytesArgument query_bytes, uint64_t k,
                            std::string_view metric) {
  std::vector<float> values = single_query(query_bytes, "_topk_distance_ffi: ");
  const TableRef searched = searched_table(connection);
  const PreparedQuery query(std::move(values), metric_or_runtime_error(metric, "_topk_distance_ffi"));
  auto find = [&](Table& table, CallContext& context) {
    const SnapshotPtr snapshot = table.snapshot();
    return ids_and_distances(*snapshot, search(*snapshot, column, {&query, 1}, k, context).front());
  };
  return export_hits(on_table(connection, searched, find, PyExc_RuntimeError));
}

/// One rank of one query in the result of `_batch_topk_ffi`.
struct PackedHit {
  double id = -1;
  double distance = INFINITY;
};

Object allocate_packed_hits(uint64_t queries, uint64_t k) {
  if (k > PY_SSIZE_T_MAX / 2 / sizeof(PackedHit) / queries)
    throw Exception{PyExc_MemoryError,
                    "_batch_topk_ffi: a result of n_queries * k hits is too large; ask for a smaller k"};
  return Object(PyBytes_FromStringAndSize(nullptr, queries * k * sizeof(PackedHit)));
}

Object batch_topk(Connection& connection, const std::string& column, BytesArgument queries_bytes, uint64_t count,
                  uint64_t k, std::string_view keyword) {
  if (count == 0 || k == 0) return to_python(Bytes{});
  const std::optional<std::vector<float>> matrix = query_vector_from_bytes(queries_bytes);
  if (!matrix) throw Exception{PyExc_ValueError, "_batch_topk_ffi: queries_bytes length must be a multiple of 4"};
  if (matrix->size() % count)
    throw Exception{PyExc_ValueError, "_batch_topk_ffi: queries_bytes length must be divisible by n_queries"};
  if (!is_searchable(*matrix))
    throw Exception{PyExc_ValueError,
                    "_batch_topk_ffi: query vectors must be non-empty and contain only finite values"};
  const TableRef searched = searched_table(connection);
  const VectorMetric metric = metric_or_runtime_error(keyword, "_batch_topk_ffi");

  // No other thread can reach the new object, so it may be filled without the interpreter lock.
  const Object packed = allocate_packed_hits(count, k);
  auto find = [&, out = PyBytes_AS_STRING(packed.get())](Table& table, CallContext& context) mutable {
    std::vector<PreparedQuery> queries;
    const size_t dimension = matrix->size() / count;
    for (auto first = matrix->begin(); first != matrix->end(); first += dimension)
      queries.emplace_back(std::vector(first, first + dimension), metric);
    const SnapshotPtr snapshot = table.snapshot();
    for (const TopkHits& hits : search(*snapshot, column, queries, k, context)) {
      for (uint64_t rank = 0; rank < k; ++rank, out += sizeof(PackedHit))
        store(out,
              rank < hits.size() ? PackedHit{double(id_of(*snapshot, hits[rank])), hits[rank].distance} : PackedHit{});
    }
  };
  on_table(connection, searched, find, PyExc_RuntimeError);
  return packed;
}

void check_derivation(const TableSchema& schema, std::string_view source, std::string_view accelerator) {
  const VectorDerivation& derivation = registered_derivation(schema, accelerator);
  if (derivation.source != source)
    throw Error{ErrorKind::invalid_input, "quantized column '", accelerator, "' derives from '",
                derivation.source,        "', not '",           source,      "'"};
  if (derivation.codec_version != 1)
    throw Error{ErrorKind::unsupported, "quantized column '", accelerator, "' uses unsupported codec version ",
                derivation.codec_version};
}

/// Finds the column of one stage of a rescoring search. `noun` and `role` are what messages call it.
int column_of_stage(const TableSchema& schema, std::string_view name, const PreparedQuery& query, std::string_view noun,
                    std::string_view role) {
  const std::optional<size_t> position = schema.column_index_by_name(name);
  if (!position || !is_vector(schema.columns[*position].type))
    throw Error{ErrorKind::invalid_data, noun, " '", name, "' is not a fixed-size vector"};
  if (const uint32_t dimension = schema.columns[*position].dimension;
      dimension != 0 && dimension != query.values.size())
    throw Error{ErrorKind::invalid_input,
                "query dimension ",
                query.values.size(),
                " does not match ",
                role,
                " dimension ",
                dimension};
  return *position;
}

TopkHits rescore(const Snapshot& snapshot, std::string_view source, std::string_view accelerator,
                 const PreparedQuery& query, uint64_t k, uint64_t candidate_k, CallContext& context) {
  if (snapshot.live_rows == 0) return {};
  const int codes = column_of_stage(*snapshot.schema, accelerator, query, "quantized accelerator", "accelerator");
  const auto candidates =
      batch_topk_vectors(snapshot, codes, nullptr, {&query, 1}, candidate_k, Scoring::quantized, context);
  std::vector<RowPlace> places;
  for (const TopkHit& hit : candidates.front()) places.push_back(place_of(snapshot, hit));
  const std::vector<Selection> rows = select_places(snapshot, in_table_order(std::move(places)));
  const int floats = column_of_stage(*snapshot.schema, source, query, "source column", "source");
  return batch_topk_vectors(snapshot, floats, &rows, {&query, 1}, k, Scoring::decoded, context).front();
}

ExportedBatch topk_rescore(Connection& connection, const std::string& source, const std::string& accelerator,
                           BytesArgument query_bytes, uint64_t k, uint64_t candidate_k, std::string_view keyword) {
  if (k == 0 || k > candidate_k) throw Exception{PyExc_ValueError, "candidate_k must be greater than or equal to k"};
  std::vector<float> values = single_query(query_bytes, "");
  const std::optional<VectorMetric> metric = parse_vector_metric(keyword);
  if (!metric) throw Exception{PyExc_ValueError, "unknown vector distance metric"};
  const PreparedQuery query(std::move(values), *metric);
  auto find = [&](Table& table, CallContext& context) {
    const SnapshotPtr snapshot = table.snapshot();
    check_derivation(*snapshot->schema, source, accelerator);
    if (const Unflushed pending = table.unflushed(); pending.memtable_rows > 0 || pending.changed_by_id)
      throw Error{ErrorKind::invalid_input, "quantized rescore requires pending writes to be flushed"};
    return ids_and_distances(*snapshot, rescore(*snapshot, source, accelerator, query, k, candidate_k, context));
  };
  return export_hits(on_table(connection, searched_table(connection), find, PyExc_RuntimeError));
}

ColumnType quantized_type(std::string_view codec) {
  using enum ColumnType;
  static constexpr std::pair<std::string_view, ColumnType> kNames[] = {
      {"f16", float16_vector},
      {"float16", float16_vector},
      {"bf16", bfloat16_vector},
      {"bfloat16", bfloat16_vector},
      {"i8", int8_vector},
      {"int8", int8_vector},
      {"u8", uint8_vector},
      {"uint8", uint8_vector},
      {"1bit", bit1_vector},
      {"bit1", bit1_vector},
      {"binary1", bit1_vector},
      {"tq2", turbo_quant2_vector},
      {"tq3", turbo_quant3_vector},
      {"turboquant2", turbo_quant2_vector},
      {"tq4", turbo_quant4_vector},
      {"turboquant3", turbo_quant3_vector},
      {"turboquant4", turbo_quant4_vector},
  };
  std::string normalised = ascii_lower(codec);
  std::erase_if(normalised, [](char c) { return c == '-' || c == '_'; });
  for (const auto& [name, type] : kNames)
    if (name == normalised) return type;
  throw Exception{PyExc_ValueError, "Unsupported vector codec '", codec,
                  "'. Expected float16, bfloat16, int8, uint8, 1bit, or turboquant2/3/4"};
}

void create_quantized_column(Connection& connection, const std::string& source, const std::string& target,
                             std::string_view codec) {
  const Column column{target, quantized_type(codec)};
  const TableRef table = resolve_current_table_path(connection);
  on_table(connection, table,
           [&](Table&, CallContext& context) { add_quantized_column(table, column, source, context); });
}

void drop_quantized_column(Connection& connection, const std::string& target) {
  const TableRef table = resolve_current_table_path(connection);
  on_table(connection, table,
           [&](Table&, CallContext& context) { quorvane::drop_quantized_column(table, target, context); });
}

}  // namespace

std::vector<Callable> vector_methods() {
  return {
      method<topk_distance>("_topk_distance_ffi(col, query_bytes, k, metric)",
                            R"(Find the k rows of the current table that are nearest to one vector.

`query_bytes` holds little-endian float32 numbers. Returns the addresses (schema, array) of an Arrow batch with the
columns `_id` and `dist`, nearest first, or (0, 0) without hits. Free them with `_free_arrow_ffi`. Raises RuntimeError
for an unknown column or metric, or a query of the wrong dimension.)"),
      method<topk_rescore>(
          "_topk_rescore_ffi(source_col, accelerator_col, query_bytes, k, candidate_k, metric)",
          R"(Find candidate_k rows in a quantized column, and the k nearest of them in its source column.

Returns what `_topk_distance_ffi` does. Call `flush` first if rows were updated or deleted.)"),
      method<batch_topk>("_batch_topk_ffi(col, queries_bytes, n_queries, k, metric)",
                         R"(Find the k nearest rows for each row of a float32 matrix, in one pass over the table.

Returns n_queries * k pairs of float64 numbers (id, distance) as bytes. A rank without a hit is (-1, inf).)"),
      method<create_quantized_column>(
          "create_quantized_column(source_column, target_column, codec)",
          R"(Add a compact copy of a vector column, which follows every change of its source.

The codecs are float16, bfloat16, int8, uint8, 1bit, and turboquant2, 3 or 4. Raises ValueError for any other, and
OSError if the source is no column of float vectors or the target exists.)"),
      method<drop_quantized_column>(
          "drop_quantized_column(target_column)",
          "Remove a column that `create_quantized_column` has added. Raises OSError for any other."),
  };
}

}  // namespace quorvane::python
