// What differs between processors and compilers.
#pragma once

// Compiles a hot loop twice, so that a plain x86-64 build uses AVX2 where the processor has it.
// Whatever the loop calls must be inlined into it, and nothing may be thrown through it.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define QUORVANE_HOT_LOOP __attribute__((target_clones("arch=x86-64-v3", "default")))
#else
#define QUORVANE_HOT_LOOP
#endif

#define QUORVANE_ALWAYS_INLINE inline __attribute__((always_inline))
