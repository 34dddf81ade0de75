/*
 * Reports a failed assertion and ends the process with abort(), so no destructors or exit handlers
 * run.
 */
#include "base/assert.h"

#include <cstdio>
#include <cstdlib>

namespace korvel::base {

void assertion_failed(const char* condition, const char* text, const char* file,
                      int line) noexcept {
  std::fprintf(stderr, "korvel: assertion failed: %s (%s) at %s:%d\n", text, condition, file, line);
  std::abort();
}

}  // namespace korvel::base
