// Name resolution for expressions, and the interface through which they read their input columns.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/arrow.h"
#include "base/error.h"
#include "data/row_selection.h"

namespace quorvane {

namespace sql {
struct Name;
}

struct ScopeColumn {
  std::string name;
  std::string shown_as;  // Its name in the result of `*`.
  TypePtr type;
  bool hidden = false;  // `*` leaves it out.
};

/// Returns the first column that the name refers to. A qualifier counts only for a column whose own name has the dot.
std::optional<int> find_column(std::span<const ScopeColumn>, const sql::Name&);

/// Where in a statement a column is named. Each place has its own error message for an unknown name.
enum class Place {
  expression,
  select_item,
  tested,  // Left of LIKE, REGEXP, IN, BETWEEN and IS NULL, and as the argument of an aggregate.
  sort_key,
  group_key,
};

Error unknown_column(Place, std::string_view name);

/// The input of an expression: it supplies the values of columns, by the numbers that they were given in binding.
class Scope {
 public:
  virtual ~Scope() = default;

  /// Returns one value for each of the rows. Text may come in any encoding. Returning the same dictionary on every
  /// call lets expressions reuse their results for its entries.
  virtual ArrayPtr values(int column, const RowSelection&) const = 0;
};

/// A scope over arrays in memory. Any number of threads may read it.
class BatchScope final : public Scope {
 public:
  explicit BatchScope(const arrow::RecordBatch&);

  /// The arrays become the columns `first`, `first` + 1, and so on.
  explicit BatchScope(std::vector<ArrayPtr> columns, int first = 0) : columns_(std::move(columns)), first_(first) {}

  ArrayPtr values(int column, const RowSelection&) const override;

 private:
  std::vector<ArrayPtr> columns_;
  int first_ = 0;
};

}  // namespace quorvane
