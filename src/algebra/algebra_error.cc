/*
 * Turns an error into readable text; the cause has just two alternatives, so whatever is not an
 * illegal arity is read as a CutSource.
 */
#include "algebra/algebra_error.h"

#include <fmt/format.h>

namespace korvel::algebra {

std::string AlgebraError::message() const {
  if (const auto* arity = std::get_if<IllegalArity>(&cause)) {
    return fmt::format("operator {}: illegal arity {} ({})", arity->op, arity->arity,
                       arity->reason);
  }
  const auto& cut = std::get<CutSource>(cause);
  return fmt::format("cut source for structure {} could not be read: {}", cut.kind, cut.message);
}

}  // namespace korvel::algebra
