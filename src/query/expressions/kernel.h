// Kernels: functions over whole, dense arrays, which know nothing of selection vectors and scopes.
#pragma once

#include <arrow/array.h>

#include <functional>
#include <span>
#include <vector>

#include "base/platform.h"
#include "data/array_writer.h"
#include "query/expressions/bound_expr.h"

namespace quorvane {

/// Holds the values of a node's operands. Each array has `rows` values, or a single one for all rows.
struct Arguments {
  Arguments(const BoundExpr& node, const Block&);
  Arguments(std::vector<ArrayPtr>, const TypePtr& result_type, CallContext&);

  const arrow::Array& operator[](size_t i) const { return *arrays[i]; }

  std::vector<ArrayPtr> arrays;
  int64_t rows = 1;
  const TypePtr& result_type;
  CallContext& context;
};

/// Returns `rows` values of the result type.
using Kernel = std::function<ArrayPtr(const Arguments&)>;

/// Makes a node that runs the kernel on the values of its operands. Constant operands are folded.
BoundPtr make_call(TypePtr, std::vector<BoundPtr> operands, Kernel);

/// Clears the bits of the rows where the array is NULL. A single value stands for all rows.
void clear_null_bits(const arrow::Array&, int64_t rows, uint64_t* bits);

/// Writes which rows of a Boolean array are true. A single value stands for all rows.
void write_true_bits(const arrow::Array&, int64_t rows, uint64_t* bits);

/// Returns the rows where no argument is NULL, or no bitmap if that is all of them.
Bitmap valid_in_all(const Arguments&);

/// Returns a writer for a kernel's result, with room for about as much text as its first argument has.
TextWriter text_writer_for(const Arguments&);

void flip_bits(uint64_t* bits, int64_t count);

/// `write_bits`, compiled for the processor at hand. The test must not throw.
template <class Test>
QUORVANE_HOT_LOOP __attribute__((flatten)) void pack_bits(int64_t count, uint64_t* bits, Test test) {
  write_bits(bits, count, test);
}

}  // namespace quorvane
