// A summary of a SELECT that groups or deduplicates one stored table, as it was written. The gates of the aggregate
// fast paths are written over it. A few shapes also give names to their computed items, whichever path answers them.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "data/schema.h"
#include "query/ast/select.h"

namespace quorvane {

enum class ItemRole {
  key,         // A group key, written as in GROUP BY.
  column,      // Any other plain column.
  count_star,  // COUNT(*) or COUNT(1).
  count,       // This and the next five take a plain column.
  sum,
  average,
  minimum,
  maximum,
  count_distinct,
  range_counter,  // SUM(CASE WHEN c THEN 1 ELSE 0 END), where c is a range,
  null_counter,   // or IS [NOT] NULL,
  text_counter,   // or s = 'x' or s IN ('x', …). This one must have an alias.
  range_count,    // COUNT(CASE WHEN range THEN v END).
  ratio,          // AVG(a / b) or AVG(a / (b + 1)).
  other,
};

enum class KeyForm { column, modulo, substring, other };

enum class SelectClause { distinct, where, group_by, having, order_by, limit, offset };

class AggregateShape {
 public:
  using Roles = std::initializer_list<ItemRole>;

  struct Item {
    ItemRole role = ItemRole::other;
    int column = 0;  // The column that it shows, aggregates or tests.
  };

  struct Key {
    KeyForm form = KeyForm::other;
    int column = 0;
  };

  /// The statement and the schema must outlive it.
  AggregateShape(const sql::SelectStatement&, const TableSchema&);

  const sql::SelectStatement& statement;
  const TableSchema& schema;
  std::vector<Key> keys;
  std::vector<Item> items;
  bool has_aggregate = false;
  bool has_scalar_subquery = false;  // In the select list.

  bool lacks(std::initializer_list<SelectClause>) const;

  /// Counts the items that have one of the roles.
  size_t count(Roles) const;
  bool has_only(Roles roles) const { return count(roles) == items.size(); }

  /// Returns the columns of the items that have one of the roles, each once.
  std::vector<int> columns(Roles) const;

  bool is_text(int column) const;

  /// Tells whether there is one key, and it has this form.
  bool has_key(KeyForm form) const { return keys.size() == 1 && keys[0].form == form; }
  bool has_text_key() const { return has_key(KeyForm::column) && is_text(keys[0].column); }

  // These shapes name their items.

  /// Nothing but counters of this role, over the whole table.
  bool is_counter_list(ItemRole) const;
  /// Range counters, perhaps beside COUNT, SUM and AVG, by a text.
  bool counts_ranges_by_text() const;
  bool averages_ratios_by_key() const;
  /// Plain aggregates by a column that isn't text, or by its MOD.
  bool aggregates_by_number() const;
  /// COUNT(*), SUM and AVG by a SUBSTR.
  bool aggregates_by_substring() const;

  /// Returns the name that the shape gives to a computed item of the statement that has no alias, if it gives one.
  std::optional<std::string> name_of_item(const sql::SelectColumn&) const;
};

/// Recognises MOD(x, 10), with a divisor from 1 to 32,768, and SUBSTR(s, 1[, 2]), with a start above 0. Neither can
/// fail.
KeyForm form_of_call(const sql::SqlExpr&);

}  // namespace quorvane
