// What can go wrong while streams are built. Evaluating them cannot fail.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

namespace korvel::algebra {

// An operator was given a number of arguments it does not take. `op` and `reason` are fixed texts.
struct IllegalArity {
  std::string_view op;
  uint64_t arity;
  std::string_view reason;
};

// The boundaries of a structure kind, which a scoped operator cuts at, could not be read.
struct CutSource {
  uint16_t kind;
  std::string message;
};

struct AlgebraError {
  std::variant<IllegalArity, CutSource> cause;

  std::string message() const;
};

}  // namespace korvel::algebra
