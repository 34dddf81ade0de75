// Positions and structure spans must lie within their document, but their lanes are read while the
// documents' lengths are still being read too. So the first pass only notes each document's highest
// position; if that proves too high, a second pass with the lengths finds the place.
//
// Threads: one at a time.
#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "storage/format/decode_limits.h"

namespace korvel::storage::validate {

class TokenRanges {
 public:
  // `doc_count` is only claimed so far. Documents beyond a sane number are left to a second pass.
  static TokenRanges noting(uint64_t doc_count) {
    return TokenRanges(std::vector<uint32_t>(std::min(doc_count, DecodeLimits().max_elements)),
                       false);
  }
  static TokenRanges checking(std::vector<uint32_t> lengths) {
    return TokenRanges(std::move(lengths), true);
  }

  // Whether positions from `first` to `last` can be the document's.
  bool admit(uint64_t docno, uint32_t first, uint32_t last) {
    if (docno >= ends_.size() || first == 0 || first > last) return false;
    if (are_lengths_) return last <= ends_[docno];
    ends_[docno] = std::max(ends_[docno], last);
    return true;
  }

  // Whether all that was noted lies within these lengths.
  bool fit(std::span<const uint32_t> lengths) const {
    return std::ranges::equal(ends_, lengths, std::less_equal<>());
  }

 private:
  TokenRanges(std::vector<uint32_t> ends, bool are_lengths)
      : ends_(std::move(ends)), are_lengths_(are_lengths) {}

  std::vector<uint32_t> ends_;  // by docno
  bool are_lengths_;
};

}  // namespace korvel::storage::validate
