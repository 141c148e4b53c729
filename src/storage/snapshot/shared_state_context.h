// The context for work that belongs to no single call.
#pragma once

#include "base/call_context.h"

namespace quorvane {

/// Builds state that all users of a table share, such as its next snapshot. That must finish even if the call that
/// happens to trigger it is cancelled, because the changes are already published, and it is charged to no query.
struct SharedStateContext : CallContext {};

}  // namespace quorvane
