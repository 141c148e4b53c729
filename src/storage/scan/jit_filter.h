// Just-in-time compilation of `x < c`, `x <= c`, `x > c` and `x >= c` over 64-bit integers, to AVX-512 or AVX2 code
// with the operator and the constant built in. Where the processor has neither, or the system forbids new executable
// memory, nothing is compiled and the callers use their ordinary loops.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "base/lazy.h"

namespace quorvane {

enum class Inequality : uint8_t { less, less_or_equal, greater, greater_or_equal };

/// In ascending order: a processor that has one has those before it too.
enum class InstructionSet { baseline, avx2, avx512 };

InstructionSet best_instruction_set();

/// One generated function, which any number of threads may run. It owns its code.
class JitFilter {
 public:
  /// Returns null if the code cannot be made executable. The instruction set is not `baseline`.
  static std::shared_ptr<const JitFilter> compile(Inequality, int64_t constant, InstructionSet);

  virtual ~JitFilter() = default;

  /// Writes one bit for each of `count` integers, in whole words. The integers need not be aligned.
  virtual void run(const char* values, size_t count, uint64_t* bits) const = 0;
};

/// Returns the function from the process's cache of 64, compiles it first if need be, or returns null.
std::shared_ptr<const JitFilter> jit_compile_filter_i64(Inequality, int64_t constant);

/// Tiered compilation: a comparison is compiled only once it has met enough rows to pay for that. It is thread-safe.
class TieredFilter {
 public:
  static constexpr int64_t kRowsBeforeCompiling = 100'000;

  TieredFilter(Inequality inequality, int64_t constant) : inequality_(inequality), constant_(constant) {}

  /// Counts rows that are about to be compared, and returns the function for them or null.
  const JitFilter* function_for(int64_t rows) const;

 private:
  Inequality inequality_;
  int64_t constant_;
  mutable std::atomic<int64_t> rows_met_ = 0;
  Lazy<std::shared_ptr<const JitFilter>> function_;
};

}  // namespace quorvane
