#include "storage/scan/jit_filter.h"

#include <xbyak/xbyak.h>

#include <map>
#include <mutex>

#include "base/assert.h"
#include "base/bits.h"
#include "base/bytes.h"
#include "base/fork.h"
#include "base/prefetch.h"

namespace quorvane {
namespace {

bool holds(int64_t value, Inequality inequality, int64_t constant) {
  switch (inequality) {
    case Inequality::less:
      return value < constant;
    case Inequality::less_or_equal:
      return value <= constant;
    case Inequality::greater:
      return value > constant;
    case Inequality::greater_or_equal:
      return value >= constant;
  }
  unreachable();
}

/// Generates `void filter_i64(const char* values, size_t words, uint64_t* bits)`, whose arguments arrive in rdi, rsi
/// and rdx. Each turn of its loop reads 64 integers and writes one word, so it never reads past the last whole word.
class GeneratedFilter final : public JitFilter, private Xbyak::CodeGenerator {
 public:
  GeneratedFilter(Inequality inequality, int64_t constant, InstructionSet instructions)
      : Xbyak::CodeGenerator(kCodeBytes, Xbyak::DontSetProtectRWE), inequality_(inequality), constant_(constant) {
    const bool has_masks = instructions == InstructionSet::avx512;
    Xbyak::Label next_word;
    mov(rax, constant);
    vmovq(xmm0, rax);
    vpbroadcastq(has_masks ? Xbyak::Ymm(zmm0) : ymm0, xmm0);
    L(next_word);
    for (int line = 0; line < kBytesPerWord; line += kCacheLineBytes) prefetcht0(ptr[rdi + kPrefetchBytes + line]);
    if (has_masks) {
      emit_avx512_word();
    } else {
      emit_avx2_word();
    }
    add(rdi, kBytesPerWord);
    add(rdx, sizeof(uint64_t));
    dec(rsi);
    jnz(next_word, T_NEAR);
    vzeroupper();
    ret();
    setProtectModeRE();  // The page is never writable and executable at once.
  }

  void run(const char* values, size_t count, uint64_t* bits) const override {
    const size_t words = count / 64;
    if (words > 0) getCode<void (*)(const char*, size_t, uint64_t*)>()(values, words, bits);
    const char* rest = values + words * kBytesPerWord;
    write_bits(bits + words, count % 64,
               [&](size_t i) { return holds(load<int64_t>(rest + i * sizeof(int64_t)), inequality_, constant_); });
  }

 private:
  static constexpr size_t kCodeBytes = 4096;
  static constexpr int kBytesPerWord = 64 * sizeof(int64_t);
  static constexpr int kPrefetchBytes = 2048;

  void emit_avx512_word() {
    // The constant is the left operand of vpcmpq, so the predicates are mirrored: >, >=, <, <=.
    constexpr uint8_t kPredicates[] = {6, 5, 1, 2};
    for (int i = 0; i < 8; ++i) {
      vpcmpq(k1, zmm0, ptr[rdi + 64 * i], kPredicates[static_cast<int>(inequality_)]);
      kmovb(ptr[rdx + i], k1);
    }
  }

  /// AVX2 only has "greater than". The other operators swap its operands, invert its result, or both.
  void emit_avx2_word() {
    const bool swaps = inequality_ == Inequality::less || inequality_ == Inequality::greater_or_equal;
    const bool inverts = inequality_ == Inequality::less_or_equal || inequality_ == Inequality::greater_or_equal;
    xor_(eax, eax);
    for (int i = 0; i < 16; ++i) {
      vmovdqu(ymm1, ptr[rdi + 32 * i]);
      vpcmpgtq(ymm1, swaps ? ymm0 : ymm1, swaps ? ymm1 : ymm0);
      vmovmskpd(ecx, ymm1);
      shl(rcx, 4 * i);
      or_(rax, rcx);
    }
    if (inverts) not_(rax);
    mov(ptr[rdx], rax);
  }

  Inequality inequality_;
  int64_t constant_;
};

class JitFilterCache {
 public:
  static JitFilterCache& of_process() {
    // A forked child leaves the old one alone, since its mutex may be locked.
    static JitFilterCache* cache = (after_fork([] { cache = new JitFilterCache; }), new JitFilterCache);
    return *cache;
  }

  /// Compiles under the lock, which takes microseconds, so that no function is compiled twice.
  std::shared_ptr<const JitFilter> get(Inequality inequality, int64_t constant) {
    std::lock_guard lock(mutex_);
    if (auto found = functions_.find({inequality, constant}); found != functions_.end()) return found->second;
    if (instructions_ == InstructionSet::baseline) return nullptr;
    if (functions_.size() >= kCapacity) functions_.clear();
    std::shared_ptr<const JitFilter> function = JitFilter::compile(inequality, constant, instructions_);
    if (function) {
      functions_[{inequality, constant}] = function;
    } else {
      instructions_ = InstructionSet::baseline;  // The system has refused, and would do so again.
    }
    return function;
  }

 private:
  static constexpr size_t kCapacity = 64;

  std::mutex mutex_;  // Guards what follows.
  InstructionSet instructions_ = best_instruction_set();
  std::map<std::pair<Inequality, int64_t>, std::shared_ptr<const JitFilter>> functions_;
};

}  // namespace

InstructionSet best_instruction_set() {
  if (__builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512dq")) return InstructionSet::avx512;
  return __builtin_cpu_supports("avx2") ? InstructionSet::avx2 : InstructionSet::baseline;
}

std::shared_ptr<const JitFilter> JitFilter::compile(Inequality inequality, int64_t constant,
                                                    InstructionSet instructions) {
  QV_ASSERT(instructions != InstructionSet::baseline && instructions <= best_instruction_set());
  try {
    return std::make_shared<GeneratedFilter>(inequality, constant, instructions);
  } catch (const Xbyak::Error&) {
    return nullptr;
  }
}

std::shared_ptr<const JitFilter> jit_compile_filter_i64(Inequality inequality, int64_t constant) {
  return JitFilterCache::of_process().get(inequality, constant);
}

const JitFilter* TieredFilter::function_for(int64_t rows) const {
  if (rows_met_.fetch_add(rows, std::memory_order_relaxed) + rows <= kRowsBeforeCompiling) return nullptr;
  return function_.get([&] { return jit_compile_filter_i64(inequality_, constant_); }).get();
}

}  // namespace quorvane
