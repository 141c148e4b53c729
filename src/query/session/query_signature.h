// Classifies a SQL text by its shape alone, so that the most common short statements need neither parser nor binder.
//
// A signature is matched on tokens, and every token up to the end must belong to the shape. It says nothing about
// whether the table and the columns exist. A text that the parser refuses never gets a signature that can be executed.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "data/row_selection.h"
#include "data/value.h"
#include "query/expressions/comparison.h"
#include "query/parser/tokens.h"

namespace quorvane {

/// A kind whose name ends in Columns has a list of distinct column names where its twin has `*`. LIMIT may have an
/// OFFSET.
enum class SignatureKind : uint8_t {
  CountStar,      // SELECT COUNT(*) FROM t
  IdPointLookup,  // SELECT * FROM t WHERE _id = 7
  IdPointLookupColumns,
  IdSetLookup,  // SELECT * FROM t WHERE _id IN (7, 8)
  IdSetLookupColumns,
  Scan,  // SELECT * FROM t
  ScanColumns,
  ScanLimit,  // SELECT * FROM t LIMIT 5
  ScanLimitColumns,
  StringFilterScan,       // SELECT * FROM t WHERE s = 'x'
  StringFilterScanLimit,  // SELECT * FROM t WHERE s = 'x' LIMIT 5
  StringFilterScanColumns,
  StringFilterScanLimitColumns,
  NumericRangeScanLimit,  // SELECT * FROM t WHERE n > 1 LIMIT 5
  NumericRangeScanLimitColumns,
  LikeScan,               // SELECT * FROM t WHERE s LIKE 'x%'
  TableFunctionRead,      // A SELECT from READ_CSV, READ_JSON or READ_PARQUET
  FileRead,               // A SELECT from the path of a data file
  DdlOrUtility,           // CREATE, DROP, ALTER, REINDEX, PRAGMA, SHOW
  WriteStatement,         // INSERT, UPDATE, DELETE, TRUNCATE, COPY
  TransactionControl,     // BEGIN, COMMIT, ROLLBACK, SAVEPOINT, RELEASE
  MultiStatement,         // Something follows a semicolon.
  VariableStatement,      // SET, RESET
  ExplainStatement,       // EXPLAIN
  WithStatement,          // WITH
  StringFilterAggregate,  // SELECT SUM(n) FROM t WHERE s = 'x'
  Other,
};

/// `column op constant`, with any comparator but `unequal`.
struct ColumnComparison {
  std::string column;
  Comparator comparator;
  Value constant;
};

struct LikeCondition {
  std::string column;
  std::string pattern;
};

enum class DdlAction { Create, Drop };

/// The table of CREATE TABLE or DROP TABLE.
struct DdlTarget {
  DdlAction action;
  std::string table;
};

/// `UPDATE t SET c = number WHERE …` or `DELETE FROM t WHERE …`, with one comparison or BETWEEN of a column and
/// numbers.
struct EarlyWrite {
  std::optional<std::pair<std::string, Value>> assignment;  // Absent for DELETE.
};

/// A kind and what it has captured. The other members keep their defaults.
struct QuerySignature {
  SignatureKind kind = SignatureKind::Other;
  std::string table = {};
  std::vector<std::string> columns = {};  // Empty for `*`.
  std::vector<int64_t> ids = {};
  std::vector<ColumnComparison> comparisons = {};  // All must hold. BETWEEN is two.
  std::optional<LikeCondition> like = {};
  uint64_t limit = kNoLimit;
  uint64_t offset = 0;
  std::optional<DdlTarget> target = {};
  std::optional<EarlyWrite> write = {};
  bool is_lookup = false;  // SELECT * FROM t WHERE c = 7, or columns, or a text. With a number its kind is Other.

  /// Tells whether it is a SELECT that the signature describes completely.
  bool is_plain_read() const { return kind <= SignatureKind::LikeScan; }
  const std::vector<std::string>* column_names() const { return columns.empty() ? nullptr : &columns; }
};

/// Takes a text and its tokens, and never fails.
QuerySignature query_signature(std::string_view text, std::span<const sql::Token>,
                               std::span<const sql::Parameter> parameters = {});

/// Returns "read", "write", "transaction", "multi" or "session".
std::string_view query_route_family(const QuerySignature&);

}  // namespace quorvane
