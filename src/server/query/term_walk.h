// Walks the postings of one term a block at a time, so that a step inside a block is no virtual
// call.
//
// Threads: one at a time. Lifetime: the unit's reader must outlive it.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <span>
#include <utility>

#include "algebra/gallop.h"
#include "base/request_budget.h"
#include "base/result.h"
#include "index/postings_cursor.h"

namespace korvel::server::query {

template <typename T>
using IndexResult = std::expected<T, index::IndexError>;
using IndexStatus = IndexResult<void>;

// For long loops: fails once nobody waits for the request's answer or its memory is used up.
inline IndexStatus check_goes_on(const base::RequestBudget& budget) {
  if (!budget.is_over()) return {};
  return std::unexpected(
      index::IndexError(index::IndexError::Kind::Backing, "the request is over"));
}

class TermWalk {
 public:
  // Seek before anything else: a walk begins before its first posting.
  explicit TermWalk(std::unique_ptr<index::PostingsCursor> cursor) : cursor_(std::move(cursor)) {}

  // To the first posting at or after `target`; never backwards.
  IndexStatus seek(uint32_t target) {
    if (target > last_docno_) return seek_block(target);
    if (target > doc_) {
      at_ = find_in_block(at_ + 1, target);
      doc_ = block_.docnos[at_];
    }
    return {};
  }

  // NO_DOCUMENT when no posting is left.
  uint32_t doc() const { return doc_; }

  // Of the current posting, which there must be. The positions are valid until the walk moves.
  uint32_t frequency() const { return block_.frequencies[at_]; }
  IndexResult<std::span<const uint32_t>> positions() { return cursor_->positions_at(doc_); }

  // The current posting and the rest of its block; valid until the walk leaves that.
  index::PostingRun rest_of_block() const {
    return {block_.docnos.subspan(at_), block_.frequencies.subspan(at_)};
  }

  uint64_t blocks_entered() const { return cursor_->blocks_entered(); }
  uint64_t held_bytes() const { return cursor_->held_bytes(); }

 private:
  // Most steps are short, and of a length that no branch predictor guesses: counting beats
  // searching.
  size_t find_in_block(size_t from, uint32_t target) const {
    constexpr size_t SHORT_STEP = 8;
    const std::span<const uint32_t> docnos = block_.docnos;
    if (from + SHORT_STEP > docnos.size() || docnos[from + SHORT_STEP - 1] < target) {
      return algebra::gallop(docnos, from, target);
    }
    size_t below = 0;
    for (size_t i = 0; i < SHORT_STEP - 1; ++i) below += docnos[from + i] < target;
    return from + below;
  }

  IndexStatus seek_block(uint32_t target) {
    KORVEL_TRY_VOID(cursor_->seek(target));
    block_ = cursor_->rest_of_block();
    at_ = 0;
    doc_ = block_.docnos.empty() ? index::NO_DOCUMENT : block_.docnos.front();
    last_docno_ = block_.docnos.empty() ? index::NO_DOCUMENT : block_.docnos.back();
    return {};
  }

  std::unique_ptr<index::PostingsCursor> cursor_;
  index::PostingRun block_;
  size_t at_ = 0;
  uint32_t doc_ = index::NO_DOCUMENT;
  // Of the current block; below every target before the first one, above all when none is left.
  int64_t last_docno_ = -1;
};

}  // namespace korvel::server::query
