// Gathers rows of Arrow arrays of any type, in the order asked for; a row may be named many times.
//
// The type stays, dictionaries too, except that Utf8 and Binary take their Large form if the result
// needs it. A row beyond the array is an error.
#pragma once

#include <arrow/type_fwd.h>

#include <cstdint>
#include <span>
#include <vector>

#include "base/arrow.h"
#include "base/call_context.h"
#include "data/row_selection.h"

namespace quorvane {

/// A 32-bit row number that yields NULL, for the padding of outer joins.
inline constexpr uint32_t kNoRow = UINT32_MAX;

/// Takes the rows of a selection. A range becomes a slice, without a copy.
ArrayPtr take_rows(const arrow::Array&, const RowSelection&);

/// Takes rows on the calling thread.
ArrayPtr take_rows(const arrow::Array&, std::span<const uint32_t> rows);

/// Takes rows in parallel where there are many.
ArrayPtr take_rows(const arrow::Array&, std::span<const uint32_t> rows, CallContext&);
BatchPtr take_rows(const arrow::RecordBatch&, std::span<const uint32_t> rows, CallContext&);

/// Takes rows of a plain text array without copying a text: the result is a dictionary with NULLs only in its keys.
/// Rows of any other array are copied.
ArrayPtr refer_to_rows(const ArrayPtr&, std::span<const uint32_t> rows);

/// Returns the entry that each key of a dictionary array names, or `for_null`.
std::vector<uint32_t> dictionary_keys(const arrow::Array&, uint32_t for_null = kNoRow);

/// Returns the values that the keys of a dictionary array name, and any other array as it is.
ArrayPtr without_dictionary(const ArrayPtr&);

}  // namespace quorvane
