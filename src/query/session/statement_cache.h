// A cache of the signatures and parsed statements of repeated SQL texts, shared by all sessions and threads of the
// process.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "base/lazy.h"
#include "query/ast/statement.h"
#include "query/session/query_signature.h"

namespace quorvane {

/// A text that is tokenised once, classified at once, and parsed only if somebody asks. It is thread-safe.
class SqlText {
 public:
  /// Borrows the text, and never fails: one that cannot be tokenised is of the kind Other.
  explicit SqlText(std::string_view);

  const QuerySignature& signature() const { return signature_; }

  /// Returns what `parse_sql_statements` returns, and throws what it throws.
  const std::vector<sql::SqlStatement>& statements() const;

  /// Tells whether the text contains rows to insert, which makes it unlikely to be repeated.
  bool has_values() const;

 private:
  std::string_view text_;
  std::vector<sql::Token> tokens_;  // Empty if the text cannot be tokenised.
  QuerySignature signature_;
  Lazy<std::vector<sql::SqlStatement>> statements_;
};

/// Returns the text from the cache if it repeats. The result may borrow the argument.
std::shared_ptr<const SqlText> sql_text(std::string_view);

using StatementList = std::shared_ptr<const std::vector<sql::SqlStatement>>;

/// Returns the statements of `sql_text`, which don't borrow the argument.
StatementList parsed_statements(std::string_view text);

}  // namespace quorvane
