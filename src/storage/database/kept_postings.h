// All postings of one term of a stored segment, as the lane cache keeps them. Their positions are
// read when somebody first wants them.
//
// Threads: any number at once.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>
#include <vector>

#include "algebra/posting_list.h"

namespace korvel::storage {

class KeptPostings {
 public:
  // For longer lists opening a scan is the least part of reading them, and a query that wants a few
  // of their frames would read them all.
  static constexpr uint64_t POSTINGS_MAX = 4096;
  static constexpr uint64_t POSITIONS_MAX = 4 * POSTINGS_MAX;

  // `offsets` as in algebra::PostingList; `position_count` is the sum of the frequencies.
  KeptPostings(std::vector<uint32_t> docnos, std::vector<uint32_t> offsets, uint64_t position_count)
      : docnos_(std::move(docnos)), offsets_(std::move(offsets)), position_count_(position_count) {}

  // Without positions until they are set.
  algebra::PostingList view() const {
    if (!has_positions()) return {docnos_, offsets_, {}};
    return {docnos_, offsets_, positions_};
  }

  bool may_keep_positions() const { return position_count_ <= POSITIONS_MAX; }
  bool has_positions() const { return has_positions_.load(std::memory_order_acquire); }
  // Of all who have read them at the same time, the first one's are kept.
  void set_positions(std::vector<uint32_t> positions) const {
    std::call_once(positions_set_, [&] {
      positions_ = std::move(positions);
      has_positions_.store(true, std::memory_order_release);
    });
  }

  // Counts the positions from the start, so that it never changes.
  uint64_t size_bytes() const {
    const uint64_t positions = may_keep_positions() ? position_count_ : 0;
    return sizeof(*this) + (docnos_.size() + offsets_.size() + positions) * sizeof(uint32_t);
  }

 private:
  const std::vector<uint32_t> docnos_;
  const std::vector<uint32_t> offsets_;
  const uint64_t position_count_;
  mutable std::once_flag positions_set_;
  mutable std::atomic<bool> has_positions_ = false;
  mutable std::vector<uint32_t> positions_;
};

}  // namespace korvel::storage
