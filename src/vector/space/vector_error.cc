/*
 * Turns a VectorError into text for its kind, using only the fields that matter to that kind.
 */
#include "vector/space/vector_error.h"

#include <fmt/format.h>

namespace korvel::vector {

std::string VectorError::message() const {
  switch (kind) {
    case Kind::DimensionMismatch:
      return fmt::format("vector dimension {} does not match the index dimension {}", got,
                         expected);
    case Kind::ZeroDimension:
      return "vector dimension must be non-zero";
    case Kind::CorruptIndex:
      return fmt::format("corrupt vector index: {}", reason);
  }
  // Reached only by a kind outside the enumerators, as each case returns.
  return {};
}

}  // namespace korvel::vector
