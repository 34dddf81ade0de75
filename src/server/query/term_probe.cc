/*
 * Looks for a term in a unit, asking the segment's filter before the reader. doc_freq and open
 * both start with may_be_in, so a unit that certainly lacks the term costs no lookup.
 */
#include "server/query/term_probe.h"

#include <utility>

#include "storage/format/term_filter.h"
#include "storage/read/segment_reader.h"

namespace korvel::server::query {

TermProbe::TermProbe(std::string_view term) : term_(term), hash_(storage::term_hash(term)) {}

bool TermProbe::may_be_in(const QueryUnit& unit) const {
  // Comes first because the filter below is reached through a segment.
  if (unit.is_tail()) return true;
  const auto& filter = unit.segment()->base().term_filter;
  return !filter || filter->may_contain(hash_);
}

IndexResult<uint64_t> TermProbe::doc_freq(const QueryUnit& unit) const {
  if (!may_be_in(unit)) return 0;
  return unit.reader().doc_freq(term_);
}

IndexResult<std::optional<TermWalk>> TermProbe::open(const QueryUnit& unit) const {
  if (!may_be_in(unit)) return std::nullopt;
  KORVEL_TRY(cursor, unit.reader().cursor(term_));
  // A filter can let an absent term through; its cursor then has no document even at the start.
  if (cursor->doc() == index::NO_DOCUMENT) return std::nullopt;
  return TermWalk(std::move(cursor));
}

}  // namespace korvel::server::query
