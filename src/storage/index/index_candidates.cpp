#include "storage/index/index_candidates.h"

#include <algorithm>
#include <utility>

#include "storage/index/index_lookup.h"
#include "storage/snapshot/row_finder.h"

namespace quorvane {
namespace {

/// A table of several morsels is scanned in parallel, which is quicker once a sixteenth of its rows match.
constexpr uint64_t kRowsPerMatchOfLargeTable = 16;

/// Under AND, a further lookup is given up if it finds this many times the rows that are left.
constexpr uint64_t kMostLookedUpPerCandidate = 8;

using Places = std::vector<RowPlace>;

/// Returns the places of the rows in the order of the table. Many are sorted as bits, which is ten times as fast.
Places places_of_ids(const Snapshot& table, const RowIds& ids) {
  constexpr size_t kFewIds = 256;
  Places places;
  places.reserve(ids.size());
  RowFinder finder(table);
  for (RowId id : ids)
    if (const auto place = finder.locate(id)) places.push_back(*place);
  if (places.size() < kFewIds) return in_table_order(std::move(places));

  std::vector<size_t> first_words{0};
  for (const SegmentView& view : table.segments)
    first_words.push_back(first_words.back() + words_for_bits(view.segment->rows()));
  PoolVector<uint64_t> bits(first_words.back(), 0);
  for (const auto [segment, row] : places) set_bit(&bits[first_words[segment]], row);
  places.clear();
  for (uint32_t segment = 0; segment < table.segments.size(); ++segment)
    for_each_set_bit(&bits[first_words[segment]], table.segments[segment].segment->rows(), [&](uint32_t row) {
      places.push_back({segment, row});
    });
  return places;
}

// These turn the constants of a filter, which have the stored form, back into values of their column's type.

Value value_of(double number, ColumnType) { return Value::float64(number); }
Value value_of(const std::string& bytes, ColumnType type) {
  return is_text(type) ? Value::string(bytes) : Value::binary(bytes);
}

Value value_of(int64_t number, ColumnType type) {
  if (type == ColumnType::boolean) return Value::boolean(number);
  if (type == ColumnType::date) return Value::integer(ValueKind::date, number);
  return type == ColumnType::timestamp ? Value::timestamp(number) : Value::int64(number);
}

std::optional<IndexLookup> lookup_of(const auto&, ColumnType) { return std::nullopt; }

template <class T>
std::optional<IndexLookup> lookup_of(const OneOf<T>& list, ColumnType type) {
  OneOf<Value> values;
  for (const T& value : list.values) values.values.push_back(value_of(value, type));
  return values;
}

template <class T>
std::optional<IndexLookup> lookup_of(const Range<T>& range, ColumnType type) {
  if (const T* value = range.sole_value()) return OneOf<Value>{{value_of(*value, type)}};
  auto bound_of = [&](const std::optional<Bound<T>>& bound) {
    return bound ? std::optional(Bound<Value>{value_of(bound->value, type), bound->open}) : std::nullopt;
  };
  return Range<Value>{bound_of(range.low), bound_of(range.high)};
}

/// A lookup on one column, and the predicates of a filter that it stands for.
struct ColumnLookup {
  const Column* column;
  IndexLookup lookup;
  std::vector<size_t> tests;

  const Value* sole_value() const {
    auto* list = std::get_if<OneOf<Value>>(&lookup);
    return list && list->values.size() == 1 ? &list->values.front() : nullptr;
  }

  /// Takes over the bound of a range that has only the one that this range lacks, and tells whether it did.
  bool absorb(const ColumnLookup& other) {
    auto* range = std::get_if<Range<Value>>(&lookup);
    auto* half = std::get_if<Range<Value>>(&other.lookup);
    if (column != other.column || !range || !half || (range->low && half->low) || (range->high && half->high))
      return false;
    *range = {range->low ? range->low : half->low, range->high ? range->high : half->high};
    tests.push_back(other.tests.front());
    return true;
  }
};

struct Found {
  Places places;
  Filter undecided;
};

class CandidateFinder {
 public:
  CandidateFinder(Table& table, const SnapshotPtr& snapshot, const IndexDefinitions& indexes, CallContext& context)
      : table_(table), snapshot_(snapshot), indexes_(indexes), context_(context) {}

  /// Gives up every single lookup that finds more than `most` rows.
  std::optional<Found> find(const Filter& filter, uint64_t most) const {
    return filter.needs == Filter::Needs::all ? intersect(filter, most) : unite(filter, most);
  }

 private:
  bool is_indexed(const Column& column) const {
    return std::ranges::any_of(
        indexes_, [&](const IndexDefinition& index) { return std::ranges::count(index.columns, column.name) > 0; });
  }

  /// Returns the lookups for a conjunction, those of listed values first.
  std::vector<ColumnLookup> lookups_for(const std::vector<ColumnPredicate>& tests) const {
    std::vector<ColumnLookup> lookups;
    for (size_t i = 0; i < tests.size(); ++i) {
      if (tests[i].column == kIdColumn || tests[i].negated || tests[i].null_passes) continue;
      const Column& column = snapshot_->schema->columns[tests[i].column];
      if (!is_indexed(column)) continue;
      auto lookup =
          std::visit([&](const auto& accepted) { return lookup_of(accepted, column.type); }, tests[i].accepted);
      if (!lookup) continue;
      ColumnLookup next{&column, std::move(*lookup), {i}};
      if (std::ranges::none_of(lookups, [&](ColumnLookup& earlier) { return earlier.absorb(next); }))
        lookups.push_back(std::move(next));
    }
    if (lookups.size() > 1)
      std::ranges::stable_partition(lookups, [](const ColumnLookup& next) { return next.lookup.index() == 0; });
    return lookups;
  }

  /// Returns the lookups that fix the leading columns of the index, and then perhaps one of a range.
  static std::vector<const ColumnLookup*> key_prefix(const IndexDefinition& index,
                                                     std::span<const ColumnLookup> lookups) {
    std::vector<const ColumnLookup*> prefix;
    for (const std::string& column : index.columns) {
      const bool may_be_range = !prefix.empty() && index.kind == IndexKind::btree;
      const auto found = std::ranges::find_if(lookups, [&](const ColumnLookup& next) {
        return next.column->name == column &&
               (next.sole_value() || (may_be_range && std::holds_alternative<Range<Value>>(next.lookup)));
      });
      if (found != lookups.end()) prefix.push_back(&*found);
      if (found == lookups.end() || !found->sole_value()) break;
    }
    return prefix;
  }

  /// Searches the index of several columns that the lookups fix furthest, and says which of them it has used.
  std::optional<RowIds> look_up_composite(std::span<const ColumnLookup> lookups, uint64_t most,
                                          std::vector<const ColumnLookup*>& used) const {
    const IndexDefinition* best = nullptr;
    for (const IndexDefinition& index : indexes_) {
      auto prefix = index.columns.size() > 1 ? key_prefix(index, lookups) : std::vector<const ColumnLookup*>();
      if (!prefix.empty() && prefix.size() >= used.size()) std::tie(best, used) = std::pair(&index, std::move(prefix));
    }
    if (!best) return std::nullopt;
    KnownValues known;
    std::optional<ColumnRange> range;
    for (const ColumnLookup* next : used) {
      if (const Value* value = next->sole_value())
        known[next->column->name] = *value;
      else
        range = {next->column->name, std::get<Range<Value>>(next->lookup)};
    }
    if (known.size() == best->columns.size())
      return index_lookup_full_key(table_, snapshot_, best->columns, known, context_, most);
    return index_lookup_prefix(table_, snapshot_, best->columns, known, range, context_, most);
  }

  std::optional<Found> intersect(const Filter& filter, uint64_t most) const {
    std::optional<Places> common;
    auto narrow = [&](Places places) {
      if (common) {
        Places both;
        std::ranges::set_intersection(*common, places, std::back_inserter(both));
        places = std::move(both);
      }
      most = std::min(most, kMostLookedUpPerCandidate * places.size());
      common = std::move(places);
    };
    std::vector<bool> is_decided(filter.tests.size());
    auto note_done = [&](const ColumnLookup& done) {
      // An index has NaN above all numbers and equal to itself, so a comparison of floats is repeated.
      for (size_t test : done.tests) is_decided[test] = !is_float(done.column->type);
    };

    const std::vector<ColumnLookup> lookups = lookups_for(filter.tests);
    std::vector<const ColumnLookup*> used;
    if (const auto ids = look_up_composite(lookups, most, used)) {
      narrow(places_of_ids(*snapshot_, *ids));
      for (const ColumnLookup* done : used) note_done(*done);
    }
    for (const ColumnLookup& next : lookups) {
      if (is_decided[next.tests.front()]) continue;
      const auto ids = index_lookup_predicate(table_, snapshot_, next.column->name, next.lookup, context_, most);
      if (!ids) continue;
      narrow(places_of_ids(*snapshot_, *ids));
      note_done(next);
    }

    Filter undecided;
    for (const Filter& part : filter.parts) {
      std::optional<Found> found = find(part, most);
      if (!found || !found->undecided.passes_every_row()) undecided.parts.push_back(part);
      if (found) narrow(std::move(found->places));
    }
    if (!common) return std::nullopt;
    for (size_t i = 0; i < filter.tests.size(); ++i)
      if (!is_decided[i]) undecided.tests.push_back(filter.tests[i]);
    return Found{std::move(*common), std::move(undecided)};
  }

  std::optional<Found> unite(const Filter& filter, uint64_t most) const {
    std::vector<Filter> alternatives = filter.parts;
    for (const ColumnPredicate& test : filter.tests) alternatives.push_back({.tests = {test}});
    Places all;
    bool is_decided = true;
    for (const Filter& alternative : alternatives) {
      const std::optional<Found> found = find(alternative, most);
      if (!found) return std::nullopt;
      is_decided &= found->undecided.passes_every_row();
      const auto added = all.insert(all.end(), found->places.begin(), found->places.end());
      std::inplace_merge(all.begin(), added, all.end());
      all.erase(std::ranges::unique(all).begin(), all.end());
    }
    return Found{std::move(all), is_decided ? Filter{} : filter};
  }

  Table& table_;
  const SnapshotPtr& snapshot_;
  const IndexDefinitions& indexes_;
  CallContext& context_;
};

}  // namespace

std::optional<IndexCandidates> index_candidate_ids(Table& table, const SnapshotPtr& snapshot,
                                                   const IndexDefinitions& indexes, const Filter& filter,
                                                   CallContext& context) {
  const uint64_t rows = snapshot->live_rows, most = rows > kMorselRows ? rows / kRowsPerMatchOfLargeTable : kNoLimit;
  std::optional<Found> found = CandidateFinder(table, snapshot, indexes, context).find(filter, most);
  if (!found) return std::nullopt;
  const size_t count = found->places.size();
  if (count > most || (count > 0 && index_read_cost(count) >= rows)) return std::nullopt;
  return IndexCandidates{select_places(*snapshot, found->places), std::move(found->undecided)};
}

}  // namespace quorvane
