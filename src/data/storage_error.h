// The failures of storage and of COMMIT whose texts callers rely on.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/error.h"

namespace quorvane {

Error table_not_found(std::string_view name);
/// The wording that SQL statements use for a missing table.
Error table_does_not_exist(std::string_view name);
Error table_already_exists(std::string_view name);

/// Says what may be assumed about a transaction whose COMMIT failed.
enum class CommitOutcome : uint8_t {
  not_committed,  // Nothing of it is visible.
  unknown,        // It may or may not have taken effect.
  committed,      // It took effect; only the maintenance after it failed.
};

/// A failed COMMIT. It has the kind of its cause, and a message that tells the outcome and what to do about it.
class CommitError : public Error {
 public:
  CommitError(uint64_t txn_id, CommitOutcome, const Error& cause);

  uint64_t txn_id;
  CommitOutcome outcome;
  Error cause;
};

}  // namespace quorvane
