// The preparse paths: statements that are executed from their signature, without a syntax tree and without binding.
//
// A path gives exactly what the parsed statement would, in the session's transaction if one is open. It declines for a
// view, a missing table or column, or a constant that doesn't suit its column; the parsed statement then reports that.
#pragma once

#include <optional>

#include "base/function_ref.h"
#include "query/executor/direct_read.h"
#include "query/session/executor_context.h"
#include "query/session/query_signature.h"
#include "query/session/result.h"

namespace quorvane {

/// Executes a plain read, or an early UPDATE or DELETE, as one statement. Returns nothing to decline.
std::optional<ExecutionResult> try_preparse_paths(const QuerySignature&, ExecutorContext&);

/// Does the same for a plain read of columns, but hands its rows to `use` instead of building a batch. Returns false
/// to decline.
bool try_preparse_read(const QuerySignature&, FunctionRef<void(const FoundRows&)> use, ExecutorContext&);

/// Executes a lookup by a primary key or a unique column, which finds at most one row. Records no stage, and returns
/// null to decline.
BatchPtr try_key_lookup(const QuerySignature&, ExecutorContext&);

}  // namespace quorvane
