// A vector that a search found, and the order of found vectors. Plain values.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "vector/vector_record.h"

namespace korvel::vector {

struct VectorCandidate {
  VectorKey key;
  double score = 0;

  bool operator==(const VectorCandidate&) const = default;
};

// Best score first, then by document, then by scope, where none counts as 0. Candidates that are
// equal in all three keep the order in which they were found.
bool ranks_before(const VectorCandidate& a, const VectorCandidate& b);

// Which vectors a search considers.
enum class ScopeSelector : uint8_t { Unscoped = 0, Scoped = 1, Any = 2 };

constexpr bool admits(ScopeSelector selector, const std::optional<uint32_t>& scope) {
  return selector == ScopeSelector::Any || scope.has_value() == (selector == ScopeSelector::Scoped);
}

}  // namespace korvel::vector
