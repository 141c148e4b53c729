// The generated code against plain comparisons, and its life in the cache.
#include "storage/scan/jit_filter.h"

#include <doctest/doctest.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "base/bits.h"

namespace quorvane {
namespace {

constexpr int64_t kEdges[] = {INT64_MIN, INT64_MIN + 1,    -(int64_t{1} << 32), -1,       0,
                              1,         int64_t{1} << 31, INT64_MAX - 1,       INT64_MAX};
constexpr size_t kPage = 4096;

/// Runs the function on integers that end just before an unreadable page, or one byte earlier.
void check_function(const JitFilter& function, Inequality inequality, int64_t constant, size_t count) {
  auto* pages =
      static_cast<char*>(mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  mprotect(pages + kPage, kPage, PROT_NONE);
  char* values = pages + kPage - count * sizeof(int64_t) - count % 2;
  std::vector<uint64_t> expected(words_for_bits(count)), bits(expected.size(), UINT64_MAX);
  for (size_t i = 0; i < count; ++i) {
    const int64_t value = kEdges[(i + i / 7) % std::size(kEdges)];
    std::memcpy(values + i * sizeof value, &value, sizeof value);
    const bool holds[] = {value<constant, value <= constant, value> constant, value >= constant};
    if (holds[static_cast<int>(inequality)]) set_bit(expected.data(), i);
  }
  function.run(values, count, bits.data());
  CHECK(bits == expected);
  munmap(pages, 2 * kPage);
}

TEST_CASE("compiled filters compare as the processor does") {
  using enum Inequality;
  for (InstructionSet instructions : {InstructionSet::avx2, InstructionSet::avx512}) {
    if (instructions > best_instruction_set()) continue;
    for (Inequality inequality : {less, less_or_equal, greater, greater_or_equal})
      for (int64_t constant : kEdges)
        for (size_t count : {0, 1, 63, 64, 65, 256, 511})
          check_function(*JitFilter::compile(inequality, constant, instructions), inequality, constant, count);
  }
}

TEST_CASE("an evicted filter runs for as long as it is held, and no longer") {
  if (best_instruction_set() == InstructionSet::baseline) return;
  std::shared_ptr<const JitFilter> held = jit_compile_filter_i64(Inequality::less, 1);
  CHECK(jit_compile_filter_i64(Inequality::less, 1) == held);
  for (int64_t constant = 0; constant < 64; ++constant) jit_compile_filter_i64(Inequality::greater, constant);
  check_function(*held, Inequality::less, 1, 200);
  CHECK(held.use_count() == 1);
}

TEST_CASE("nothing is compiled for few rows, or where memory may not become executable") {
  const TieredFilter tiered(Inequality::less, 5);
  CHECK(!tiered.function_for(TieredFilter::kRowsBeforeCompiling));
  CHECK(bool(tiered.function_for(1)) == (best_instruction_set() != InstructionSet::baseline));

  const pid_t child = fork();
  if (child == 0) {
    constexpr int kSetMemoryDenyWriteExecute = 65;  // PR_SET_MDWE, since Linux 6.3.
    const bool is_denied = prctl(kSetMemoryDenyWriteExecute, 1, 0, 0, 0) == 0;
    _exit(is_denied && jit_compile_filter_i64(Inequality::less, 5));
  }
  int status = -1;
  waitpid(child, &status, 0);
  CHECK(status == 0);
}

}  // namespace
}  // namespace quorvane
