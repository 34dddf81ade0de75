// Failures of reading and scoring an index.
#pragma once

#include <cstdint>
#include <string>
#include <utility>

#include "algebra/algebra_error.h"
#include "base/limits.h"

namespace korvel::index {

class IndexError {
 public:
  enum class Kind : uint8_t {
    UnresolvedStatistic,  // detail: the term
    EmptyQuery,
    CorruptImpactLane,
    Limit,              // detail: the text of the limit that was exceeded
    ExactnessRequired,  // detail: the verdict
    Algebra,            // detail: the algebra error's text
    MalformedParts,
    Backing,  // detail: the text of the store behind the index data
  };

  IndexError(Kind kind, std::string detail = {}) : kind_(kind), detail_(std::move(detail)) {}
  IndexError(const base::LimitExceeded& limit);

  static IndexError from_algebra_error(const algebra::AlgebraError& error) {
    return {Kind::Algebra, error.message()};
  }

  Kind kind() const { return kind_; }
  const std::string& detail() const { return detail_; }
  std::string message() const;

  friend bool operator==(const IndexError&, const IndexError&) = default;

 private:
  Kind kind_;
  std::string detail_;
};

}  // namespace korvel::index
