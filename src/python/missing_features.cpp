#include "python/missing_features.h"

#include "python/connection.h"

namespace quorvane::python {
namespace {

constexpr std::string_view kFullText = "full-text search";

Callable missing(std::string_view feature, std::string signature, std::string doc = "") {
  return {signature, doc, [feature](const Signature& called, PyObject*, std::span<PyObject*>) -> Object {
            throw Exception{PyExc_NotImplementedError, called.name(), "(): ", feature, " is still to come"};
          }};
}

bool is_fts_enabled(Connection&) { return false; }

}  // namespace

std::vector<Callable> missing_methods() {
  return {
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

}  // namespace quorvane::python
