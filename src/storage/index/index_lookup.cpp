#include "storage/index/index_lookup.h"

#include <algorithm>

#include "storage/index/index_key.h"
#include "storage/index/index_manager.h"

namespace quorvane {
namespace {

/// Returns an index over exactly these columns, a B-tree if there is one.
std::optional<IndexDefinition> index_over(Table& table, const TableSchema& schema,
                                          std::span<const std::string> columns) {
  std::optional<IndexDefinition> best;
  for (IndexDefinition& index : IndexManager(table).definitions(schema))
    if (std::ranges::equal(index.columns, columns) && (!best || index.kind < best->kind)) best = std::move(index);
  if (best && best->has_legacy_keys)
    throw Error{ErrorKind::invalid_data, "composite index '", best->name,
                "' uses a legacy key format; rebuild the index"};
  return best;
}

const Column& column_named(const TableSchema& schema, std::string_view name) {
  return schema.columns[schema.column_index_by_name(name).value()];
}

/// Returns the keys that begin with `prefix` and go on with a value in the range.
std::optional<KeyRange> keys_within(const std::string& prefix, const Range<Value>& range, const Column& column) {
  KeyRange keys{prefix + kAfterNullPart, prefix + kAfterAllParts};
  if (range.low) {
    auto part = key_part_for(range.low->value, column);
    if (!part) return std::nullopt;
    keys.low = prefix + *part;
    if (range.low->open) keys.low += kAfterAllParts;
  }
  if (range.high) {
    auto part = key_part_for(range.high->value, column);
    if (!part) return std::nullopt;
    keys.high = prefix + *part;
    if (!range.high->open) keys.high += kAfterAllParts;
  }
  return keys;
}

struct Prefix {
  std::string key;
  size_t columns = 0;
};

/// Returns the key of the leading columns whose values are known.
std::optional<Prefix> known_prefix(std::span<const std::string> columns, const KnownValues& known,
                                   const TableSchema& schema) {
  Prefix prefix;
  for (; prefix.columns < columns.size() && known.contains(columns[prefix.columns]); ++prefix.columns) {
    const std::string& name = columns[prefix.columns];
    auto part = key_part_for(known.at(name), column_named(schema, name));
    if (!part) return std::nullopt;
    prefix.key += *part;
  }
  return prefix;
}

std::optional<RowIds> find_at_most(const IndexEntries& entries, std::span<const KeyRange> ranges, uint64_t most) {
  RowIds ids;
  for (const KeyRange& keys : ranges) {
    if (ids.size() + entries.count(keys) > most) return std::nullopt;
    std::ranges::copy(entries.find(keys), back_inserter(ids));
  }
  return ids;
}

}  // namespace

std::optional<RowIds> index_lookup_predicate(Table& table, const SnapshotPtr& snapshot, const std::string& name,
                                             const IndexLookup& lookup, CallContext& context, uint64_t most) {
  auto index = index_over(table, *snapshot->schema, std::span(&name, 1));
  if (!index) return std::nullopt;
  const Column& column = column_named(*snapshot->schema, name);
  std::vector<KeyRange> ranges;
  if (const auto* range = std::get_if<Range<Value>>(&lookup)) {
    auto keys = keys_within("", *range, column);
    if (!keys || index->kind != IndexKind::btree) return std::nullopt;
    ranges.push_back(std::move(*keys));
  } else {
    for (const Value& value : std::get<OneOf<Value>>(lookup).values) {
      auto part = key_part_for(value, column);
      if (!part) return std::nullopt;
      ranges.push_back(KeyRange::starting_with(std::move(*part)));
    }
  }
  return find_at_most(IndexManager(table).entries(*index, snapshot, context), ranges, most);
}

std::optional<RowIds> index_lookup_full_key(Table& table, const SnapshotPtr& snapshot,
                                            std::span<const std::string> columns, const KnownValues& known,
                                            CallContext& context, uint64_t most) {
  auto index = index_over(table, *snapshot->schema, columns);
  if (!index || columns.size() < 2) return std::nullopt;
  auto prefix = known_prefix(columns, known, *snapshot->schema);
  if (!prefix || prefix->columns < columns.size()) return std::nullopt;
  const KeyRange keys = KeyRange::starting_with(prefix->key);
  return find_at_most(IndexManager(table).entries(*index, snapshot, context), {&keys, 1}, most);
}

std::optional<RowIds> index_lookup_prefix(Table& table, const SnapshotPtr& snapshot,
                                          std::span<const std::string> columns, const KnownValues& known,
                                          const std::optional<ColumnRange>& next, CallContext& context, uint64_t most) {
  auto index = index_over(table, *snapshot->schema, columns);
  if (!index) return std::nullopt;
  auto prefix = known_prefix(columns, known, *snapshot->schema);
  if (!prefix || prefix->columns == 0 || prefix->columns == columns.size()) return std::nullopt;
  std::optional keys = KeyRange::starting_with(prefix->key);
  if (next && next->column == columns[prefix->columns]) {
    keys = keys_within(prefix->key, next->range, column_named(*snapshot->schema, next->column));
    if (!keys || index->kind != IndexKind::btree) return std::nullopt;
  }
  auto ids = find_at_most(IndexManager(table).entries(*index, snapshot, context), {&*keys, 1}, most);
  if (ids && index->kind == IndexKind::hash) std::ranges::sort(*ids);
  return ids;
}

}  // namespace quorvane
