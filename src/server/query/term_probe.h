// A term of a query with its hash for the term filters, which is taken once for all units.
//
// Threads: constant; any number may ask. Lifetime: the term's text must outlive it.
#pragma once

#include <optional>
#include <string_view>

#include "server/query/term_walk.h"
#include "server/view/query_unit.h"
#include "storage/format/hash_filter.h"

namespace korvel::server::query {

class TermProbe {
 public:
  explicit TermProbe(std::string_view term);

  std::string_view term() const { return term_; }

  // False is certain, and only a segment's term filter says so.
  bool may_be_in(const QueryUnit& unit) const;

  IndexResult<uint64_t> doc_freq(const QueryUnit& unit) const;
  // None when the unit lacks the term.
  IndexResult<std::optional<TermWalk>> open(const QueryUnit& unit) const;

 private:
  std::string_view term_;
  storage::FilterHash hash_;
};

}  // namespace korvel::server::query
