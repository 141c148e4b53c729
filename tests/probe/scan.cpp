// Every way of reading a snapshot, with filters written as plain Python data.

#include "storage/scan/scan.h"

#include "database.h"
#include "query/operators/collect.h"
#include "query/operators/scan_table.h"
#include "storage/scan/read.h"
#include "storage/scan/top_rows.h"

namespace quorvane::python {
namespace {

template <class T>
T member(PyObject* dict, const char* name) {
  return from_python<T>(Object(PyMapping_GetItemString(dict, name)).get());
}

template <class T>
T constant_of(PyObject* object) {
  if constexpr (std::is_same_v<T, std::string>)
    if (PyBytes_Check(object)) return from_python<Bytes>(object).bytes;
  return from_python<T>(object);
}

/// Takes a list of values, or a tuple of two bounds, each None or (value, open).
template <class T>
Accepted accepted_of(PyObject* object) {
  const auto items = from_python<std::vector<Object>>(object);
  if (PyList_Check(object)) {
    OneOf<T> listed;
    for (const Object& item : items) listed.values.push_back(constant_of<T>(item.get()));
    return listed;
  }
  auto bound = [](const Object& item) -> std::optional<Bound<T>> {
    if (item.get() == Py_None) return std::nullopt;
    const auto parts = from_python<std::vector<Object>>(item.get());
    return Bound<T>{constant_of<T>(parts.at(0).get()), from_python<bool>(parts.at(1).get())};
  };
  return Range<T>{bound(items.at(0)), bound(items.at(1))};
}

ColumnPredicate test_of(PyObject* dict, const TableSchema& schema) {
  ColumnPredicate test{position_of(schema, member<std::string>(dict, "column")), AnyValue{},
                       member<bool>(dict, "negated"), member<bool>(dict, "null_passes")};
  const auto accepted = member<Object>(dict, "accepted");
  if (accepted.get() == Py_None) return test;
  const PhysicalType type =
      test.column == kIdColumn ? PhysicalType::int64 : traits(schema.columns[test.column].type).physical;
  test.accepted = type == PhysicalType::float64 ? accepted_of<double>(accepted.get())
                  : type == PhysicalType::bytes ? accepted_of<std::string>(accepted.get())
                                                : accepted_of<int64_t>(accepted.get());
  return test;
}

Filter filter_of(PyObject* dict, const TableSchema& schema) {
  if (dict == Py_None) return {};
  Filter filter{member<std::string>(dict, "needs") == "all" ? Filter::Needs::all : Filter::Needs::any};
  for (const Object& test : member<std::vector<Object>>(dict, "tests"))
    filter.tests.push_back(test_of(test.get(), schema));
  for (const Object& part : member<std::vector<Object>>(dict, "parts"))
    filter.parts.push_back(filter_of(part.get(), schema));
  return filter;
}

std::vector<SortKey> keys_of(const std::vector<Object>& dicts, const TableSchema& schema) {
  std::vector<SortKey> keys;
  for (const Object& key : dicts)
    keys.push_back({position_of(schema, member<std::string>(key.get(), "column")),
                    member<bool>(key.get(), "descending"), member<bool>(key.get(), "nulls_first")});
  return keys;
}

template <class Name>
std::span<const Name> as_names(const std::vector<uint64_t>& numbers, std::vector<Name>& names) {
  for (uint64_t number : numbers) names.push_back(Name{number});
  return names;
}

using Numbers = std::optional<std::vector<uint64_t>>;

BatchPtr scan(ProbeSnapshot& probe, std::vector<std::string> columns, PyObject* where, uint64_t offset,
              std::optional<uint64_t> limit, Numbers ids, Numbers positions, std::vector<Object> top_by,
              bool streamed) {
  const Snapshot& snapshot = *probe.snapshot;
  ReadSpec spec{.filter = filter_of(where, *snapshot.schema), .offset = offset, .limit = limit.value_or(kNoLimit)};
  for (const std::string& name : columns) spec.columns.push_back(position_of(*snapshot.schema, name));

  CallContext context;
  if (streamed)
    return collect(
        scan_table(probe.snapshot, Scan(snapshot, spec.filter, {}, context), spec.columns, ScanBatches::small), context,
        offset, spec.limit);
  if (!top_by.empty()) {
    const auto top = top_rows(Scan(snapshot, spec.filter, {}, context), keys_of(top_by, *snapshot.schema), spec.limit);
    return gather(snapshot, top, spec.columns, context);
  }
  RowIds listed_ids;
  std::vector<RowPosition> listed_positions;
  if (ids) spec.rows = as_names(*ids, listed_ids);
  if (positions) spec.rows = as_names(*positions, listed_positions);
  return read(snapshot, spec, context);
}

const Methods<ProbeSnapshot> kMethods{method<scan>(
    "scan(columns, where=None, offset=0, limit=None, ids=None, positions=None, top_by=(), streamed=False)")};

}  // namespace
}  // namespace quorvane::python
