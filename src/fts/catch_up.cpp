#include "fts/catch_up.h"

#include <arrow/array.h>

#include <algorithm>
#include <unordered_set>

#include "base/numbers.h"
#include "base/parallel.h"
#include "base/sorted.h"
#include "data/text.h"
#include "data/text_column.h"
#include "fts/analyzer.h"
#include "fts/errors.h"
#include "storage/scan/scan.h"
#include "storage/snapshot/row_finder.h"

namespace quorvane::fts {
namespace {

/// Each task has a dictionary of its own, and merging those is serial. So tasks are as large as still keeps the pool
/// busy.
size_t documents_in_task(size_t documents) { return std::clamp<size_t>(documents / 32, 64, 32'768); }

/// Some values of a column as text. NULL is the empty text.
class ColumnTexts {
 public:
  explicit ColumnTexts(ArrayPtr values) : values_(std::move(values)) {
    if (is_text(*values_->type())) texts_.emplace(*values_);
  }

  /// The result is valid until the next call.
  std::string_view text(int64_t row) {
    if (!texts_) return converted_ = array_value_to_string(*values_, row);
    return texts_->is_null(row) ? std::string_view() : (*texts_)[row];
  }

 private:
  ArrayPtr values_;
  std::optional<TextColumn> texts_;
  std::string converted_;
};

/// Hashes rows, and analyses those whose hash is not the known one. No text is held beyond a few rows.
class RowAnalyzer {
 public:
  RowAnalyzer(std::span<const int> columns, const RowHashes& known) : columns_(columns), known_(known) {}

  void add(SegmentReader& reader, const RowSelection& rows) {
    constexpr int64_t kRowsAtOnce = 1024;
    std::vector<std::string_view> texts(columns_.size());
    for (int64_t done = 0; done < rows.count; done += kRowsAtOnce) {
      const RowSelection slice = rows.slice(done, std::min(kRowsAtOnce, rows.count - done));
      std::vector<ColumnTexts> columns;
      for (int column : columns_) columns.emplace_back(reader.values(column, slice));
      for (int64_t i = 0; i < slice.count; ++i) {
        for (size_t column = 0; column < columns.size(); ++column) texts[column] = columns[column].text(i);
        const RowHash row{number_of(reader.view().segment->id(slice[i])), hash_indexed_text(texts)};
        if (row.hash == known_.find(row.id)) continue;
        analyze_row_document(documents, row.id, texts);
        hashes.push_back(row);
      }
    }
  }

  TermBuilder documents;
  std::vector<RowHash> hashes;

 private:
  std::span<const int> columns_;
  const RowHashes& known_;
};

IndexChange read_text_columns_for_fts(const Snapshot& table, std::span<const Selection> selections,
                                      const FtsIndexState& state, CallContext& context) {
  std::vector<int> columns;
  for (const std::string& name : state.columns) columns.push_back(*table.schema->column_index_by_name(name));
  int64_t rows = 0;
  for (const Selection& selection : selections) rows += selection.count;
  const int64_t step = documents_in_task(rows);
  std::vector<std::pair<const SegmentView*, RowSelection>> tasks;
  for (const Selection& selection : selections)
    for (int64_t first = 0; first < selection.count; first += step)
      tasks.emplace_back(selection.view, selection.rows().slice(first, std::min(step, selection.count - first)));

  IndexChange change{.documents = std::vector<DocumentBlock>(tasks.size())};
  std::vector<std::vector<RowHash>> hashes(tasks.size());
  parallel_for(context, tasks.size(), [&](size_t i) {
    SegmentReader reader(*table.schema, *tasks[i].first, context);
    RowAnalyzer analyzer(columns, state.rows);
    analyzer.add(reader, tasks[i].second);
    change.documents[i] = std::move(analyzer.documents).finish();
    hashes[i] = std::move(analyzer.hashes);
  });
  for (const std::vector<RowHash>& some : hashes) change.rows.insert(change.rows.end(), some.begin(), some.end());
  return change;
}

void remove_row(IndexChange& change, DocId id) {
  change.removed.push_back(id);
  change.rows.push_back({id, kNoRowHash});
}

/// Without columns, rows make no documents and count as absent.
IndexChange compare_all_rows(const FtsIndexState& state, const Snapshot& table, CallContext& context) {
  IndexChange change;
  if (!state.columns.empty())
    change = read_text_columns_for_fts(table, find_rows(Scan(table, {}, {}, context)), state, context);
  RowFinder finder(table);
  for (RowHash row : state.rows.all())
    if (state.columns.empty() || !finder.locate(RowId{row.id})) remove_row(change, row.id);
  return change;
}

IndexChange compare_rows(const FtsIndexState& state, const Snapshot& table, DocIds ids, CallContext& context) {
  std::vector<RowPlace> places;
  DocIds gone;
  RowFinder finder(table);
  for (DocId id : sorted_without_repeats(std::move(ids))) {
    if (std::optional<RowPlace> place = state.columns.empty() ? std::nullopt : finder.locate(RowId{id}))
      places.push_back(*place);
    else if (state.rows.find(id) != kNoRowHash)
      gone.push_back(id);
  }
  IndexChange change =
      read_text_columns_for_fts(table, select_places(table, in_table_order(std::move(places))), state, context);
  for (DocId id : gone) remove_row(change, id);
  return change;
}

DocIds differing_rows(const Snapshot& before, const Snapshot& after, std::span<const DocId> suspects,
                      CallContext& context) {
  DocIds ids(suspects.begin(), suspects.end());
  if (&before == &after) return ids;
  const ChangedRows changed = changed_rows(before, after, context);
  for (const RowIds* some : {&changed.inserted, &changed.updated, &changed.deleted})
    for (RowId id : *some) ids.push_back(number_of(id));
  return ids;
}

}  // namespace

std::vector<std::string> indexed_columns(const IndexFields& fields, const TableSchema& schema) {
  std::vector<std::string> names;
  if (fields) {
    for (const std::string& name : *fields)
      if (schema.column_index_by_name(name)) names.push_back(name);
  } else {
    for (const Column& column : schema.columns)
      if (is_text(column.type)) names.push_back(column.name);
  }
  return names;
}

DocIds catch_up(FtsIndexState& state, const SnapshotPtr& table, const IndexFields& fields,
                std::span<const DocId> suspects, CallContext& context) {
  if (state.incarnation != table->incarnation) state = {.incarnation = table->incarnation};
  const SnapshotPtr before = std::exchange(state.table, table);
  const std::vector<std::string> old_columns = std::exchange(state.columns, indexed_columns(fields, *table->schema));
  const bool is_comparable = before && old_columns == state.columns &&
                             (before->schema == table->schema || table->schema->extends(*before->schema));
  IndexChange change = is_comparable
                           ? compare_rows(state, *table, differing_rows(*before, *table, suspects, context), context)
                           : compare_all_rows(state, *table, context);
  DocIds changed = change.ids();
  state.apply(std::move(change), context);
  return changed;
}

IndexChange analyze_columns(std::span<const DocId> ids, std::span<const std::vector<std::string>> columns,
                            CallContext& context) {
  for (const std::vector<std::string>& texts : columns)
    if (texts.size() != ids.size()) throw index_error("document/column length mismatch");
  std::vector<size_t> rows;
  std::unordered_set<DocId> seen(ids.size());
  for (size_t row = ids.size(); row-- > 0;)
    if (seen.insert(ids[row]).second) rows.push_back(row);
  std::ranges::reverse(rows);

  const size_t step = documents_in_task(rows.size());
  auto analyze = [&](size_t task) {
    TermBuilder builder;
    std::vector<std::string_view> texts(columns.size());
    for (size_t i = task * step; i < std::min(rows.size(), (task + 1) * step); ++i) {
      for (size_t column = 0; column < columns.size(); ++column) texts[column] = columns[column][rows[i]];
      analyze_row_document(builder, ids[rows[i]], texts);
    }
    return std::move(builder).finish();
  };
  return {.documents = map_ordered(context, divide_up(rows.size(), step), analyze)};
}

}  // namespace quorvane::fts
