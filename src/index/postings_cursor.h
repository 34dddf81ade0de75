// PostingsCursor walks the postings of one term of one unit. Unsealed documents have theirs in
// memory, sealed segments read them lazily from storage; queries mix both freely, so both count
// blocks and move in the same way.
//
// A cursor is used by one thread at a time and only moves forward.
#pragma once

#include <array>
#include <cstdint>
#include <expected>
#include <span>

#include "algebra/posting_list.h"
#include "algebra/window_stream.h"
#include "index/index_error.h"

namespace korvel::index {

using algebra::NO_DOCUMENT;

// Postings are stored, bounded and counted in blocks of this many.
inline constexpr uint32_t POSTINGS_PER_BLOCK = 128;

// Consecutive postings as two arrays of one length.
struct PostingRun {
  std::span<const uint32_t> docnos;
  std::span<const uint32_t> frequencies;
};

class PostingsCursor {
 public:
  virtual ~PostingsCursor() = default;

  // Moves to the first posting at or after `target`; a target at or below the current document
  // moves nothing. Succeeds also when no posting remains: the cursor is then exhausted.
  virtual std::expected<void, IndexError> seek(uint32_t target) = 0;

  // The current document, NO_DOCUMENT when exhausted. A new cursor stands on its first posting.
  virtual uint32_t doc() const = 0;

  // The current posting's number of positions, 0 when exhausted.
  virtual uint32_t freq() const = 0;

  // The current posting's positions, empty when exhausted; valid until the cursor moves.
  virtual std::expected<std::span<const uint32_t>, IndexError> positions() = 0;

  // The current posting and those behind it in its block, for loops that can't afford a call a
  // posting; empty when exhausted. Valid until the cursor leaves the block or is asked again.
  virtual PostingRun rest_of_block() = 0;

  // Number of blocks the cursor has come to rest in.
  virtual uint64_t blocks_entered() const = 0;

  // Roughly what it holds in memory, for whoever pays for thousands.
  virtual uint64_t held_bytes() const { return 1024; }

  // Seek, then answer for exactly `docno`: 0 or empty when the term does not occur in it.
  std::expected<uint32_t, IndexError> freq_at(uint32_t docno);
  std::expected<std::span<const uint32_t>, IndexError> positions_at(uint32_t docno);
};

// Over postings in memory, which must outlive the cursor. Never fails.
class MemPostingsCursor final : public PostingsCursor {
 public:
  explicit MemPostingsCursor(algebra::PostingList postings) : postings_(postings) {}

  std::expected<void, IndexError> seek(uint32_t target) override;
  uint32_t doc() const override {
    return index_ < postings_.size() ? postings_.docnos[index_] : NO_DOCUMENT;
  }
  uint32_t freq() const override { return index_ < postings_.size() ? postings_.freq(index_) : 0; }
  std::expected<std::span<const uint32_t>, IndexError> positions() override;
  PostingRun rest_of_block() override;
  uint64_t blocks_entered() const override { return blocks_entered_; }

  // Of the current posting in the list.
  size_t index() const { return index_; }

 private:
  static constexpr uint64_t NO_BLOCK = ~uint64_t{0};

  algebra::PostingList postings_;
  size_t index_ = 0;
  uint64_t last_block_ = NO_BLOCK;
  uint64_t blocks_entered_ = 0;
  std::array<uint32_t, POSTINGS_PER_BLOCK> frequencies_;  // what rest_of_block() hands out
};

}  // namespace korvel::index
