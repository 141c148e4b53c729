// What an expression sees: columns that keep the name of their source, and rows to read them from.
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
  std::string label;  // The name or alias of its source; may be empty.
  std::string name;
  std::string shown_as;  // Its name in the result of `*`.
  TypePtr type;
  bool hidden = false;  // `*` leaves it out.
};

/// Returns the first column that the name means. `label.column` means that source and no other;
/// a label that no source has is ignored if there is only one source.
std::optional<int> find_column(std::span<const ScopeColumn>, const sql::Name&);

/// Says where a column is named. Each place has its own text for a name that is unknown.
enum class Place {
  expression,
  select_item,
  tested,  // Left of LIKE, REGEXP, IN, BETWEEN and IS NULL, and as the argument of an aggregate.
  sort_key,
  group_key,
};

Error unknown_column(Place, std::string_view name);

/// Hands out the values of columns, by the numbers that they were given in binding.
class Scope {
 public:
  virtual ~Scope() = default;

  /// Returns one value for each of the rows. Text may come in any encoding; it pays to return the
  /// same dictionary again and again.
  virtual ArrayPtr values(int column, const RowSelection&) const = 0;
};

/// Shows arrays in memory to any number of threads.
class BatchScope final : public Scope {
 public:
  explicit BatchScope(const arrow::RecordBatch&);

  /// Numbers loose arrays from `first` on.
  explicit BatchScope(std::vector<ArrayPtr> columns, int first = 0) : columns_(std::move(columns)), first_(first) {}

  ArrayPtr values(int column, const RowSelection&) const override;

 private:
  std::vector<ArrayPtr> columns_;
  int first_ = 0;
};

}  // namespace quorvane
