// Searching the current table by its full-text index, and administering that index. Like the other methods without SQL,
// these see the table as it is stored, not what a transaction has changed.

#include <algorithm>

#include "base/numbers.h"
#include "base/sorted.h"
#include "fts/analyzer.h"
#include "fts/catch_up.h"
#include "fts/errors.h"
#include "fts/manager.h"
#include "fts/ranking.h"
#include "python/answers.h"
#include "python/connection.h"

namespace quorvane::python {

template <>
struct Convert<fts::Hit> {
  static Object to(fts::Hit hit) { return to_python(std::pair(hit.id, hit.score)); }
};

namespace {

constexpr uint64_t kDefaultLimit = 100;

using Texts = std::vector<std::string>;

/// Runs `body(FtsEngine&, CallContext&)` for the current table, without the interpreter lock.
template <class Body>
decltype(auto) on_engine(const Connection& connection, Body&& body) {
  auto on_table = [&](Table& table, CallContext& context) -> decltype(auto) {
    return body(*fts::get_or_open_fts_engine(table.shared_from_this()), context);
  };
  return on_current_table(connection, on_table, PyExc_RuntimeError);
}

/// Runs `body(const FtsIndexState&, FtsEngine&, CallContext&)` on the index of the table's newest snapshot.
template <class Body>
auto run_fts_search(const Connection& connection, Body&& body) {
  if (!connection.fts_initialized) throw Exception{PyExc_RuntimeError, "FTS not initialized"};
  return on_engine(connection, [&](fts::FtsEngine& engine, CallContext& context) {
    return body(*engine.begin_search(engine.table().snapshot(), context), engine, context);
  });
}

// Searching

std::vector<fts::Hit> search_text(Connection& connection, std::string_view query, std::optional<uint64_t> limit) {
  return run_fts_search(connection, [&](const fts::FtsIndexState& state, fts::FtsEngine&, CallContext& context) {
    return fts::fts_search(state, fts::parse_plain_query(query), limit.value_or(kDefaultLimit), context);
  });
}

Object search_and_retrieve(Connection& connection, std::string_view query, std::optional<uint64_t> limit,
                           uint64_t offset) {
  BatchPtr rows =
      run_fts_search(connection, [&](const fts::FtsIndexState& state, fts::FtsEngine&, CallContext& context) {
        const uint64_t wanted = saturating_add(limit.value_or(kDefaultLimit), offset);
        const std::vector<fts::Hit> hits = fts::fts_search(state, fts::parse_plain_query(query), wanted, context);
        RowIds ids;
        for (uint64_t i = offset; i < hits.size(); ++i) ids.push_back(RowId{hits[i].id});
        return read_whole_rows(*state.table, ids, context);
      });
  return ids_to_py_rows(rows);
}

std::vector<fts::Hit> fuzzy_search_text(Connection& connection, std::string_view query, std::optional<uint64_t> limit,
                                        uint64_t min_results, std::optional<uint64_t> max_distance) {
  return run_fts_search(connection, [&](const fts::FtsIndexState& state, fts::FtsEngine& engine, CallContext& context) {
    if (max_distance) engine.set_fuzzy_config({.max_distance = *max_distance});
    const fts::DocIds ids =
        fts::fts_fuzzy_search(state, fts::parse_fts_query(query), engine.fuzzy_config(), min_results, context);
    std::vector<fts::Hit> hits(std::min<uint64_t>(ids.size(), limit.value_or(kDefaultLimit)));
    for (size_t i = 0; i < hits.size(); ++i) hits[i] = {ids[i], 1};
    return hits;
  });
}

uint64_t warm_up(Connection& connection, const Texts& texts) {
  if (!connection.fts_initialized) return 0;
  return on_engine(connection, [&](fts::FtsEngine& engine, CallContext& context) {
    const fts::FtsIndexStatePtr state = engine.state_for(engine.table().snapshot(), context);
    Texts terms;
    for (const std::string& text : texts)
      std::ranges::move(fts::analyze_query_text(text).terms, std::back_inserter(terms));
    return std::ranges::count_if(sorted_without_repeats(std::move(terms)),
                                 [&](const std::string& term) { return state->count_documents_with(term) > 0; });
  });
}

std::optional<std::pair<uint64_t, uint64_t>> get_fts_stats(Connection& connection) try {
  if (!connection.fts_initialized) return std::nullopt;
  return on_engine(connection, [](fts::FtsEngine& engine, CallContext& context) {
    const fts::FtsIndexStatePtr state = engine.state_for(engine.table().snapshot(), context);
    return std::pair(state->documents, state->count_terms(context));
  });
} catch (const Exception&) {
  return std::nullopt;
}

// Settings

void init_fts(Connection& connection, const fts::IndexFields& index_fields, bool lazy_load, uint64_t cache_size) {
  connection.fts_initialized = true;
  const std::optional<TableRef> table = connection.session.current_table();
  if (!table) return;
  on_table(connection, *table, [&](Table& open, CallContext& context) {
    const fts::FtsConfig config{.index_fields = index_fields, .lazy_load = lazy_load, .cache_size = cache_size};
    if (table->database->in_memory()) fts::register_fts_index_config(*table, config, context);
    fts::set_fts_table_config(*table, config);
    const fts::FtsEnginePtr engine = fts::get_or_open_fts_engine(open.shared_from_this());
    raising(PyExc_RuntimeError, [&] { engine->open(context); });
    engine->backfill(context);
  });
}

bool is_fts_enabled(Connection& connection) { return connection.fts_initialized; }

fts::IndexFields get_fts_config(Connection& connection) {
  const std::optional<TableRef> table = connection.session.current_table();
  if (!connection.fts_initialized || !table) return std::nullopt;
  return without_gil([&] { return fts::overriding_fields(*table); });
}

std::optional<std::string> fts_table_config(Connection& connection) {
  const std::optional<TableRef> table = connection.session.current_table();
  if (!table) return std::nullopt;
  const auto entries = without_gil([&] { return fts::lookup_fts_config(*table->database); });
  const auto entry = entries->find(table->name);
  return entry == entries->end() || entry->second.json == "null" ? std::nullopt : std::optional(entry->second.json);
}

void set_fuzzy_config(Connection& connection, double threshold, uint64_t max_distance, uint64_t max_candidates) {
  if (!connection.fts_initialized) return;
  on_engine(connection, [&](fts::FtsEngine& engine, CallContext&) {
    engine.set_fuzzy_config({threshold, max_distance, max_candidates});
  });
}

// Explicit documents

void fts_index_columns(const Connection& connection, const fts::DocIds& ids, const std::vector<Texts>& columns) {
  on_engine(connection, [&](fts::FtsEngine& engine, CallContext& context) {
    engine.fts_index_documents(fts::analyze_columns(ids, columns, context), context);
  });
}

void index_text(Connection& connection, int64_t id, const std::string& text) {
  if (connection.fts_initialized) fts_index_columns(connection, {static_cast<fts::DocId>(id)}, {Texts{text}});
}

/// Returns the pairs of a dict, which no Python code can change.
std::vector<std::pair<std::string, Object>> named_values(DictArgument dict) {
  std::vector<std::pair<std::string, Object>> values;
  PyObject *key, *value;
  for (Py_ssize_t position = 0; PyDict_Next(dict.object, &position, &key, &value);)
    values.emplace_back(from_python<std::string>(key), Object::borrow(value));
  return values;
}

uint64_t index_columns(Connection& connection, const std::vector<int64_t>& ids, DictArgument named_columns) {
  std::vector<Texts> columns;
  for (const auto& [name, texts] : named_values(named_columns)) columns.push_back(from_python<Texts>(texts.get()));
  if (!connection.fts_initialized || ids.empty() || columns.empty()) return 0;
  auto can_open = [](fts::FtsEngine& engine, CallContext& context) {
    try {
      engine.open(context);
      return true;
    } catch (const Error& error) {
      if (!fts::is_fts_error(error)) throw;
      return false;
    }
  };
  if (!on_engine(connection, can_open)) return 0;
  fts_index_columns(connection, {ids.begin(), ids.end()}, columns);
  return ids.size();
}

void index_for_fts(Connection& connection, int64_t id, DictArgument row) {
  if (!connection.fts_initialized) return;
  const fts::IndexFields fields = get_fts_config(connection);
  Texts texts;
  for (const auto& [name, value] : named_values(row))
    if (name != kIdColumnName && (!fields || std::ranges::count(*fields, name) > 0) && PyUnicode_Check(value.get()))
      texts.push_back(from_python<std::string>(value.get()));
  if (!texts.empty()) index_text(connection, id, join(texts, " "));
}

void remove_document(Connection& connection, int64_t id) {
  if (!connection.fts_initialized) return;
  on_engine(connection, [&](fts::FtsEngine& engine, CallContext& context) {
    engine.fts_index_documents({.removed = {static_cast<fts::DocId>(id)}}, context);
  });
}

// Files

void flush(Connection& connection) {
  if (connection.fts_initialized) on_engine(connection, std::mem_fn(&fts::FtsEngine::flush_fts_engine));
}

void compact(Connection& connection) {
  if (connection.fts_initialized) on_engine(connection, std::mem_fn(&fts::FtsEngine::compact));
}

void remove_engine(Connection& connection, bool delete_files) {
  const std::optional<TableRef> table = connection.session.current_table();
  if (!connection.fts_initialized || !table) return;
  without_gil([&] {
    MethodContext context(connection);
    fts::remove_fts_engine(*table, delete_files ? fts::IndexFiles::remove : fts::IndexFiles::keep, context);
  });
}

}  // namespace

std::vector<Callable> fts_methods() {
  return {
      method<search_text>("search_text(query, limit=None)",
                          "Return (id, score) for the rows that hold every word of the query, the best first.\n\n"
                          "A query in double quotes is a phrase. The limit defaults to 100. Raises RuntimeError\n"
                          "unless _init_fts() has been called."),
      method<search_and_retrieve>(
          "search_and_retrieve(query, limit=None, offset=0)",
          "Return the rows that search_text() finds, in its order, as execute() returns rows.\n\n"
          "Raises what search_text() does."),
      method<fuzzy_search_text>(
          "fuzzy_search_text(query, limit=None, min_results=1, max_distance=None)",
          "Return (id, 1.0) by ascending id for the rows that match the query, as MATCH reads it.\n\n"
          "If they are fewer than min_results, similar words count too. A max_distance\n"
          "also holds for later calls. Raises what search_text() does."),
      method<get_fts_stats>("get_fts_stats()",
                            "Return the numbers of documents and of distinct terms, or None without an index."),
      method<index_for_fts>("index_for_fts(id, data)",
                            "Index the texts of a dict as the document with this id, without storing a row."),
      method<init_fts>("_init_fts(index_fields=None, lazy_load=False, cache_size=10000)",
                       "Switch the search methods on for this connection, and index the current table."),
      method<is_fts_enabled>("_is_fts_enabled()", "Tell whether _init_fts() has been called."),
      method<get_fts_config>("_get_fts_config()",
                             "Return the columns that _init_fts() was given for the current table, or None."),
      method<fts_table_config>("_fts_table_config()",
                               "Return the effective FTS config document for the current table as JSON.\n\n"
                               "Filesystem databases keep it in ``fts_config.json``; in-memory databases\n"
                               "keep the same document in a process-local registry that the Python layer\n"
                               "cannot read from disk."),
      method<warm_up>("_fts_warmup(terms)",
                      "Decode the posting lists of the terms, and count those that some document holds."),
      method<set_fuzzy_config>("_fts_set_fuzzy_config(threshold, max_distance, max_candidates)",
                               "Set how similar the words of a fuzzy search must be, until the index is closed."),
      method<index_text>("_fts_index(id, text)",
                         "Make the text the document with this id, until that row's indexed text changes."),
      method<index_columns>("_fts_index_columns(ids, columns)",
                            "Like _fts_index() for many ids, each with a text from every column."),
      method<remove_document>("_fts_remove(id)",
                              "Hide the document with this id, until that row's indexed text changes."),
      method<flush>("_fts_flush()", "Save the changes of the index durably."),
      method<compact>("_fts_compact()", "Write the index as one new file, without a log."),
      method<remove_engine>("_fts_remove_engine(delete_files=False)",
                            "Close the index without saving it. The next search opens it again."),
  };
}

}  // namespace quorvane::python
