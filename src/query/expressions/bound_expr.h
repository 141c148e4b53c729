// An expression after binding: every name is a column number and every node has one type, whatever
// the data. Nodes are immutable, may be shared between trees, and run on any number of threads at once.
//
// bind.h makes them from the syntax tree and evaluate.h runs them. Those who add leaves of their own
// find the constructors here.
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

/// Tells the types apart as far as expressions do.
enum class Kind : uint8_t {
  null,  // A NULL that takes the type its place asks for; it is Int64 until then.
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

/// Is what a node is computed on: between 1 and kMorselRows rows of a scope.
struct Block {
  const Scope& scope;
  RowSelection rows;
  CallContext& context;
  const std::unordered_map<const BoundExpr*, ArrayPtr>* totals = nullptr;  // Of the nodes that need all rows.
  bool dictionary_tried = false;                                           // A node further up has looked for one.

  Block with(const RowSelection& others) const { return {scope, others, context, totals, dictionary_tried}; }
};

class BoundExpr {
 public:
  virtual ~BoundExpr();

  /// Is never a dictionary; all text is Utf8. The values may still come in any encoding of text.
  const TypePtr& type() const { return type_; }
  Kind kind() const { return kind_; }
  const std::vector<BoundPtr>& operands() const { return operands_; }

  /// Returns its number if this is a plain column.
  virtual std::optional<int> column() const { return std::nullopt; }

  /// Returns its value as an array of one row if this is a constant, else null.
  virtual ArrayPtr constant() const { return nullptr; }

  /// Tells whether equal rows may give different values, as with RAND.
  bool is_volatile() const { return volatile_; }

  /// Tells whether a row's value depends on the other rows, as with GROUP_CONCAT. One call of
  /// `evaluate` must then get them all.
  bool needs_all_rows() const { return needs_all_rows_; }

  /// Tells whether it has the same value for every row, whatever the data.
  bool is_uniform() const { return sole_text_column_ == kNoColumn && !volatile_; }

  /// Returns the filter that passes exactly the rows for which this condition is true, if there is one.
  /// Its tests name columns by their numbers in the scope. Answers count as constants once they are filled.
  virtual std::optional<Filter> as_filter() const { return std::nullopt; }

  // The rest is for nodes to call on their operands.

  /// Returns one value for each row.
  ArrayPtr values(const Block&) const;

  /// Does the same, but returns a single value where that serves for all rows.
  ArrayPtr values_or_one(const Block&) const;

  /// Writes one bit for each row: whether this condition is true.
  void mask(const Block&, uint64_t* bits) const;

  /// Tells whether this condition can't fail and costs less on all rows than picking some of them would.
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
  int sole_text_column_ = kNoColumn;  // Its number, if all that is read is one column of text.

 private:
  bool tries_dictionary(const Block&) const;

  TypePtr type_;
  std::vector<BoundPtr> operands_;
  std::unique_ptr<EntryResults> entry_results_;  // Only where the node can run on a dictionary's entries.
};

/// Returns the numbers of the columns that the expression reads, ascending and each once.
std::vector<int> columns_read(const BoundExpr&);

BoundPtr make_column(int number, const TypePtr&);

/// Takes an array of one row.
BoundPtr make_constant(ArrayPtr);

/// Makes all integers Int64, both floats Float64, JSON its text, and NULL a constant of Kind::null.
BoundPtr make_constant(const Value&);

/// Returns the kind of the constant that a value makes.
Kind kind_of(const Value&);

/// Returns values of one kind, at least one, in the type that `make_constant` gives them.
ArrayPtr literal_to_array(std::span<const Value>);

BoundPtr make_null(const TypePtr&);

/// Returns the value of an expression that needs no rows, as an array of one. Returns null for any other, and if
/// the value is an error, takes much memory, or waits for an answer.
ArrayPtr constant_value(const BoundExpr&);

/// Returns a constant in place of a new node whose operands are all constants, if it has a `constant_value`.
BoundPtr folded(BoundPtr);

/// Holds what a subquery or a search gave. It is filled once, after binding and before the first row.
struct SubqueryResult {
  ArrayPtr values;

  /// Throws if it is too early.
  const ArrayPtr& filled() const;
};

/// Makes a leaf for the one value of an answer, which is NULL if it has none. For IN, see membership.h.
BoundPtr make_answer(std::shared_ptr<const SubqueryResult>, const TypePtr&);

}  // namespace quorvane
