// An expression after binding: every name is a column number and every node has one type, whatever
// the data. Nodes are immutable, may be shared between trees, and run on any number of threads at once.
//
// bind.h makes bound expressions from the syntax tree, and evaluate.h evaluates them a block of rows at a time
// (vectorized execution). The constructors of leaves are declared here.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/row_selection.h"
#include "data/value.h"
#include "storage/scan/filter.h"

namespace quorvane {

class BoundExpr;
class EntryResults;
class Scope;

using BoundPtr = std::shared_ptr<const BoundExpr>;

/// The classes of types that expressions distinguish.
enum class Kind : uint8_t {
  null,  // An untyped NULL. It takes the type that its context requires, and is Int64 until then.
  boolean,
  integer,
  floating,
  text,
  bytes,
  date,
  timestamp,
  other,
};

Kind kind_of(const arrow::DataType&);

constexpr bool is_number(Kind kind) { return kind == Kind::integer || kind == Kind::floating; }
constexpr bool is_temporal(Kind kind) { return kind == Kind::date || kind == Kind::timestamp; }

/// Returns the name of a type in messages: Int64, Utf8, Date32.
std::string type_name(const arrow::DataType&);

/// The rows that a node is evaluated on: between 1 and kMorselRows rows of a scope.
struct Block {
  const Scope& scope;
  RowSelection rows;
  CallContext& context;
  const std::unordered_map<const BoundExpr*, ArrayPtr>* totals = nullptr;  // Values of the nodes that need all rows.
  bool dictionary_tried = false;  // An ancestor node has already tried evaluation on the dictionary.

  Block with(const RowSelection& others) const { return {scope, others, context, totals, dictionary_tried}; }
};

class BoundExpr {
 public:
  virtual ~BoundExpr();

  /// The type is never a dictionary, and all text is Utf8. The values may still come in any encoding of text.
  const TypePtr& type() const { return type_; }
  Kind kind() const { return kind_; }
  const std::vector<BoundPtr>& operands() const { return operands_; }

  /// Returns the column number if this node is a plain column.
  virtual std::optional<int> column() const { return std::nullopt; }

  /// Returns the value as an array of one row if this node is a constant, else null.
  virtual ArrayPtr constant() const { return nullptr; }

  /// Tells whether equal rows may give different values, as with RAND.
  bool is_volatile() const { return volatile_; }

  /// Tells whether a row's value depends on the other rows, as with GROUP_CONCAT. One call of
  /// `evaluate` must then get them all.
  bool needs_all_rows() const { return needs_all_rows_; }

  /// Tells whether the node has the same value for every row, whatever the data.
  bool is_uniform() const { return sole_text_column_ == kNoColumn && !volatile_; }

  /// Returns the scan filter that passes exactly the rows for which this condition is true, if there is one
  /// (predicate pushdown). The filter uses the column numbers of the scope. The result of a subquery counts as a
  /// constant once it is filled.
  virtual std::optional<Filter> as_filter() const { return std::nullopt; }

  // Nodes call the following functions on their operands.

  /// Returns one value for each row.
  ArrayPtr values(const Block&) const;

  /// Like `values`, but returns a single value if it holds for all rows.
  ArrayPtr values_or_one(const Block&) const;

  /// Writes one bit for each row: whether this condition is true.
  void mask(const Block&, uint64_t* bits) const;

  /// Tells whether this condition cannot fail and is cheaper to evaluate on all rows than through a selection vector.
  virtual bool is_cheap() const { return false; }

  /// Returns the single value of a node that itself needs all rows, else null. The block may have any size.
  virtual ArrayPtr total(const Block&) const { return nullptr; }

 protected:
  BoundExpr(TypePtr, std::vector<BoundPtr> operands);

  /// Returns one value for each row, or a single one for all.
  virtual ArrayPtr compute(const Block&) const = 0;
  virtual void compute_mask(const Block&, uint64_t* bits) const;

  static constexpr int kNoColumn = -1;
  static constexpr int kOtherColumns = -2;

  Kind kind_;
  bool volatile_ = false;
  bool needs_all_rows_ = false;
  int sole_text_column_ = kNoColumn;  // The column's number if the node reads one text column and nothing else.

 private:
  bool tries_dictionary(const Block&) const;

  TypePtr type_;
  std::vector<BoundPtr> operands_;
  std::unique_ptr<EntryResults> entry_results_;  // Only where the node can run on a dictionary's entries.
};

/// Returns the numbers of the columns that the expression reads, ascending and each once.
std::vector<int> columns_read(const BoundExpr&);

BoundPtr make_column(int number, const TypePtr&);

/// Makes a constant from an array of one row.
BoundPtr make_constant(ArrayPtr);

/// Makes a constant from a value: integers become Int64, floats Float64, JSON text, and NULL has Kind::null.
BoundPtr make_constant(const Value&);

/// Returns the kind of the constant that a value makes.
Kind kind_of(const Value&);

/// Returns values of one kind, at least one, in the type that `make_constant` gives them.
ArrayPtr literal_to_array(std::span<const Value>);

BoundPtr make_null(const TypePtr&);

/// Returns the value of an expression that reads no column, as an array of one row. Returns null for any other
/// expression, and if evaluation fails, takes much memory, or needs a subquery that has not run yet.
ArrayPtr constant_value(const BoundExpr&);

/// Constant folding: replaces a new node whose operands are all constants by its `constant_value`, if it has one.
BoundPtr fold_constants(BoundPtr);

/// The result of a subquery or a search. It is filled once, after binding and before the first row is evaluated.
struct SubqueryResult {
  ArrayPtr values;

  /// Returns the values, or throws if they have not been filled in yet.
  const ArrayPtr& filled() const;
};

/// Makes a leaf for the value of a scalar subquery, which is NULL if it has no rows. For IN, see membership.h.
BoundPtr make_scalar_subquery(std::shared_ptr<const SubqueryResult>, const TypePtr&);

}  // namespace quorvane
