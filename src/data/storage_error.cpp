#include "data/storage_error.h"

namespace quorvane {
namespace {

struct OutcomeTexts {
  std::string_view name;
  std::string_view guidance;
};

const OutcomeTexts& texts_of(CommitOutcome outcome) {
  static constexpr OutcomeTexts kTexts[] = {
      {"not_committed", "retry requires a new transaction and resolving the cause"},
      {"unknown", "do not replay DML; reopen and reconcile the transaction outcome"},
      {"committed", "do not replay DML; logical commit completed, maintenance failed"},
  };
  return kTexts[static_cast<size_t>(outcome)];
}

}  // namespace

Error table_not_found(std::string_view name) { return Error{ErrorKind::not_found, "Table not found: ", name}; }

Error table_does_not_exist(std::string_view name) {
  return Error{ErrorKind::not_found, "Table '", name, "' does not exist"};
}

Error table_already_exists(std::string_view name) {
  return Error{ErrorKind::already_exists, "Table already exists: ", name};
}

CommitError::CommitError(uint64_t txn_id, CommitOutcome outcome, const Error& cause)
    : Error{cause.kind(), concat("commit_outcome=", texts_of(outcome).name, " txn_id=", txn_id, ": ", cause.what(),
                                 "; ", texts_of(outcome).guidance)},
      txn_id(txn_id),
      outcome(outcome),
      cause(cause) {}

}  // namespace quorvane
