// Assertions of what the code relies on. They are active in the sanitizer builds and cost nothing elsewhere.
// They never check outside input: what a file, a client or a caller can get wrong is an Error.
#pragma once

#include <cstdlib>

#ifdef QUORVANE_ASSERTIONS

#include <cstdio>

#define QV_ASSERT(...) \
  ((__VA_ARGS__)       \
       ? void()        \
       : (std::fprintf(stderr, "%s:%d: assertion failed: %s\n", __FILE__, __LINE__, #__VA_ARGS__), std::abort()))

#else

// The condition is compiled, so that it cannot rot, but never evaluated.
#define QV_ASSERT(...) (false && (__VA_ARGS__) ? void() : void())

#endif

namespace quorvane {

/// Follows a `switch` whose cases all return. Such a switch has no `default:`, so the compiler finds a forgotten case.
[[noreturn]] inline void unreachable() { std::abort(); }

}  // namespace quorvane
