// The name of one unit of a query, the same on every node that holds the unit.
#pragma once

#include <compare>
#include <optional>
#include <string>

#include "base/digest.h"

namespace korvel::coordinator {

struct UnitDigest {
  // The base digest of a sealed segment. None names the tail, which has no digest.
  std::optional<base::ContentDigest> segment;

  static UnitDigest tail() { return {}; }
  static UnitDigest sealed(const base::ContentDigest& digest) { return {digest}; }

  bool is_tail() const { return !segment; }

  // `Tail`, or `Sealed([1, 2, ...])`: the form in error texts.
  std::string debug_text() const;

  friend auto operator<=>(const UnitDigest&, const UnitDigest&) = default;
};

}  // namespace korvel::coordinator
