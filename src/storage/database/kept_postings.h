// All postings of one term of a stored segment, as the lane cache keeps them. Their positions are
// read when somebody first wants them.
//
// Threads: any number at once.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

#include "algebra/posting_list.h"
#include "base/assert.h"

namespace korvel::storage {

class KeptPostings {
 public:
  // For longer lists opening a scan is the least part of reading them, and a query that wants a few
  // of their frames would read them all.
  static constexpr uint64_t POSTINGS_MAX = 4096;
  static constexpr uint64_t POSITIONS_MAX = 4 * POSTINGS_MAX;

  // `offsets` as in algebra::PostingList; `position_count` is the sum of the frequencies.
  KeptPostings(std::span<const uint32_t> docnos, std::span<const uint32_t> offsets,
               uint64_t position_count)
      : posting_count_(static_cast<uint32_t>(docnos.size())),
        position_room_(position_count <= POSITIONS_MAX ? static_cast<uint32_t>(position_count) : 0),
        words_(std::make_unique_for_overwrite<uint32_t[]>(positions_at() + position_room_)) {
    std::ranges::copy(offsets, std::ranges::copy(docnos, words_.get()).out);
  }

  // Without positions until they are set.
  algebra::PostingList view() const {
    return {.docnos = {words_.get(), posting_count_},
            .offsets = {words_.get() + posting_count_, posting_count_ + 1},
            .positions = {words_.get() + positions_at(), has_positions() ? position_room_ : 0}};
  }

  bool may_keep_positions() const { return position_room_ != 0; }
  bool has_positions() const { return has_positions_.load(std::memory_order_acquire); }
  // While no other thread has the list.
  void begin_with_positions(std::span<const uint32_t> positions) {
    std::ranges::copy(positions, words_.get() + positions_at());
    has_positions_.store(true, std::memory_order_release);
  }
  // Of all who have read them at the same time, the first one's are kept.
  void set_positions(std::span<const uint32_t> positions) const {
    KORVEL_ASSERT(positions.size() == position_room_, "as many positions as the frequencies say");
    std::call_once(positions_set_, [&] {
      std::ranges::copy(positions, words_.get() + positions_at());
      has_positions_.store(true, std::memory_order_release);
    });
  }

  // Counts the positions from the start, so that it never changes.
  uint64_t size_bytes() const {
    return sizeof(*this) + (positions_at() + position_room_) * sizeof(uint32_t);
  }

 private:
  size_t positions_at() const { return 2 * size_t{posting_count_} + 1; }

  const uint32_t posting_count_;
  const uint32_t position_room_;  // 0 when they are too many to keep
  // The docnos, the offsets and the positions in one piece: the lists of small segments have a
  // handful of postings, and three vectors would weigh more than they hold.
  const std::unique_ptr<uint32_t[]> words_;
  mutable std::once_flag positions_set_;
  mutable std::atomic<bool> has_positions_ = false;
};

}  // namespace korvel::storage
