// Tells most terms that a segment lacks without a read of its dictionary. Kept in s_pass, loaded
// once a segment and asked for every term of every query.
//
// Threads: immutable once built; any number may ask.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/format/decode_limits.h"
#include "storage/format/hash_filter.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

// A query hashes each of its terms once and asks all segments with it.
FilterHash term_hash(std::string_view term);

struct TermFilter {
  HashFilter filter;
  uint32_t term_count = 0;

  // Hashes in any order; repeated ones count once.
  static TermFilter build(std::vector<FilterHash> hashes);

  bool may_contain(const FilterHash& hash) const { return filter.may_contain(hash); }
  bool may_contain(std::string_view term) const { return may_contain(term_hash(term)); }

  bool operator==(const TermFilter&) const = default;
};

void put_term_filter(std::string& out, const TermFilter& filter);
Result<TermFilter> decode_term_filter(std::string_view value, const DecodeLimits& limits = {});

}  // namespace korvel::storage
