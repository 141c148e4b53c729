#include "python/missing_features.h"

#include "python/connection.h"

namespace quorvane::python {
namespace {

constexpr std::string_view kImport = "importing files";
constexpr std::string_view kVectors = "vector search";
constexpr std::string_view kFullText = "full-text search";
constexpr std::string_view kScheduler = "the query scheduler";
constexpr std::string_view kServers = "serving over the network";

Callable missing(std::string_view feature, std::string signature, std::string doc = "") {
  return {signature, doc, [feature](const Signature& called, PyObject*, std::span<PyObject*>) -> Object {
            throw Exception{PyExc_NotImplementedError, called.name(), "(): ", feature, " is still to come"};
          }};
}

bool is_fts_enabled(Connection&) { return false; }

struct ScheduledHandle {};

std::string server_doc(std::string_view kind, int port) {
  return concat("Start the Quorvane ", kind, R"( server (blocking).

This function blocks until the server is stopped (Ctrl-C).

Args:
    data_dir (str): Directory containing Quorvane database files.
    host (str): Host to bind to. Default "127.0.0.1".
    port (int): Port to listen on. Default )",
                port, '.');
}

}  // namespace

std::vector<Callable> missing_methods() {
  return {
      missing(kImport, R"(register_temp_table(name, file_path, on_bad_lines="error"))"),
      missing(kVectors, "_topk_distance_ffi(col, query_bytes, k, metric)"),
      missing(kVectors, "_topk_rescore_ffi(source_col, accelerator_col, query_bytes, k, candidate_k, metric)"),
      missing(kVectors, "_batch_topk_ffi(col, queries_bytes, n_queries, k, metric)"),
      missing(kVectors, "create_quantized_column(source_column, target_column, codec)"),
      missing(kVectors, "drop_quantized_column(target_column)"),
      method<is_fts_enabled>("_is_fts_enabled()"),
      missing(kFullText, "_get_fts_config()"),
      missing(kFullText, "_fts_table_config()",
              "Return the effective FTS config document for the current table as JSON.\n\n"
              "Filesystem databases keep it in ``fts_config.json``; in-memory databases\n"
              "keep the same document in a process-local registry that the Python layer\n"
              "cannot read from disk."),
      missing(kFullText, "search_text(query, limit=None)"),
      missing(kFullText, "fuzzy_search_text(query, limit=None, min_results=1, max_distance=None)"),
      missing(kFullText, "search_and_retrieve(query, limit=None, offset=0)"),
      missing(kFullText, "_fts_warmup(terms)"),
      missing(kFullText, "get_fts_stats()"),
      missing(kFullText, "index_for_fts(id, data)"),
      missing(kFullText, "_init_fts(index_fields=None, lazy_load=False, cache_size=10000)"),
      missing(kFullText, "_fts_remove_engine(delete_files=False)"),
      missing(kFullText, "_fts_index(id, text)"),
      missing(kFullText, "_fts_remove(id)"),
      missing(kFullText, "_fts_set_fuzzy_config(threshold, max_distance, max_candidates)"),
      missing(kFullText, "_fts_compact()"),
      missing(kFullText, "_fts_flush()"),
      missing(kFullText, "_fts_index_columns(ids, columns)"),
  };
}

void add_missing_functions(PyObject* module) {
  add_functions(module,
                std::vector{
                    missing(kScheduler, "init_query_scheduler(num_threads=None, max_queue=None)",
                            "Initialize the query scheduler with specified number of threads and\n"
                            "an optional bound on queued queries (admission control)."),
                    missing(kScheduler, "get_scheduler_status()",
                            "Get scheduler status - returns (initialized: bool, active_count: int or -1)"),
                    missing(kScheduler, "execute_scheduled(sql, table_path, root_dir=None, temp_dir=None)",
                            "Execute a query through the scheduler (for parallel execution)\n"
                            "Returns a tuple of (success: bool, error_message: str)"),
                    missing(kScheduler, "execute_scheduled_batch(sqls, table_path, root_dir=None, temp_dir=None)",
                            "Execute multiple queries in parallel through the scheduler\n"
                            "Returns list of (success: bool, error_message: str)"),
                    missing(kScheduler, "submit_scheduled(sql, table_path, root_dir=None, temp_dir=None)"),
                });
  add_class<ScheduledHandle>(
      module,
      no_constructor("ScheduledHandle", "Submit a query through the scheduler and return a cancellable handle."),
      std::vector{
          missing(kScheduler, "cancel()",
                  "Request cancellation; the query observes the token at its next batch boundary."),
          missing(kScheduler, "wait()", "Block until the query finishes. Returns (success, error_message)."),
      });
  add_functions(module, std::vector{
                            missing(kServers, "start_pg_server(data_dir, host=..., port=5432)",
                                    server_doc("PostgreSQL-compatible", 5432)),
                            missing(kServers, "start_flight_server(data_dir, host=..., port=50051)",
                                    server_doc("Arrow Flight gRPC", 50051)),
                        });
}

}  // namespace quorvane::python
