/*
 * Builds the text of an index error from its kind and stored detail; the impact tests compare some
 * of these texts word for word.
 */
#include "index/index_error.h"

namespace korvel::index {

// Takes over the limit's text at once, and message() later returns it without a prefix.
IndexError::IndexError(const base::LimitExceeded& limit)
    : kind_(Kind::Limit), detail_(limit.message()) {}

std::string IndexError::message() const {
  switch (kind_) {
    case Kind::UnresolvedStatistic:
      return "unresolved statistic for term " + detail_ +
             ": statistics are pushed down with the work, never looked up (R-008)";
    case Kind::EmptyQuery:
      return "query has no terms";
    case Kind::CorruptImpactLane:
      return "corrupt impact lane: " + detail_;
    case Kind::Limit:
      return detail_;
    case Kind::ExactnessRequired:
      return "exactness was required but not proved: " + detail_;
    case Kind::Algebra:
      return "algebra: " + detail_;
    case Kind::MalformedParts:
      return "malformed segment parts: " + detail_;
    case Kind::Backing:
      return "backing store: " + detail_;
  }
  // Reached only if kind_ holds none of the enumerators.
  return detail_;
}

}  // namespace korvel::index
