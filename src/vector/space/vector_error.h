// What the vector index refuses. Plain values; any thread may make, copy and read them.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

namespace korvel::vector {

struct VectorError {
  enum class Kind : uint8_t { DimensionMismatch, ZeroDimension, CorruptIndex };

  static VectorError dimension_mismatch(uint64_t expected, uint64_t got) {
    return {.kind = Kind::DimensionMismatch, .expected = expected, .got = got, .reason = {}};
  }
  static VectorError zero_dimension() {
    return {.kind = Kind::ZeroDimension, .expected = 0, .got = 0, .reason = {}};
  }
  static VectorError corrupt_index(std::string reason) {
    return {.kind = Kind::CorruptIndex, .expected = 0, .got = 0, .reason = std::move(reason)};
  }

  Kind kind;
  uint64_t expected;   // of a mismatch: the index's dimension
  uint64_t got;        // of a mismatch: the dimension offered
  std::string reason;  // of a corrupt index

  std::string message() const;

  bool operator==(const VectorError&) const = default;
};

}  // namespace korvel::vector
