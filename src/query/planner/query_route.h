// The access path by which a plan reads its table. The order of the enumerators is stored in files.
#pragma once

#include <cstdint>
#include <string>

namespace quorvane {

enum class IndexLookupType : uint32_t {
  equality,
  range,
  in_list,
  intersection,
  union_of_lookups,
  composite_prefix,
  composite_range,
};

struct QueryRoute {
  enum class Kind : uint32_t { index_lookup, primary_key, full_scan, filtered_scan, aggregation, direct_write, ddl };

  Kind kind = Kind::full_scan;
  std::string column = {};                                  // Only for `index_lookup`.
  IndexLookupType lookup_type = IndexLookupType::equality;  // Only for `index_lookup`.
  int64_t id_value = 0;                                     // Only for `primary_key`.

  /// Tells whether the route finds its rows without a scan.
  bool is_lookup() const { return kind == Kind::index_lookup || kind == Kind::primary_key; }
  bool operator==(const QueryRoute&) const = default;
};

}  // namespace quorvane
