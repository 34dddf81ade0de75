// Assertions for what only a bug can break. They stay on in every build: a wrong answer costs
// users more than a crash with a clear message. What a user, a peer or a disk can cause is an error
// value, never an assertion.
#pragma once

namespace korvel::base {

// Prints the condition, the text and the place to stderr, then aborts.
[[noreturn]] void assertion_failed(const char* condition, const char* text, const char* file,
                                   int line) noexcept;

}  // namespace korvel::base

#define KORVEL_ASSERT(condition, text)                                        \
  do {                                                                        \
    if (!(condition)) [[unlikely]]                                            \
      ::korvel::base::assertion_failed(#condition, text, __FILE__, __LINE__); \
  } while (false)

// For checks that cost too much on a hot path: only in debug and sanitizer builds.
#ifdef KORVEL_DEBUG_CHECKS
#define KORVEL_DEBUG_ASSERT(condition, text) KORVEL_ASSERT(condition, text)
#else
#define KORVEL_DEBUG_ASSERT(condition, text) \
  do {                                       \
  } while (false)
#endif
