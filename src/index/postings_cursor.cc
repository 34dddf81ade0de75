/*
 * Moves a forward-only cursor along one posting list and answers for single documents through
 * seek(), which leaves the cursor moved even when the document is absent.
 */
#include "index/postings_cursor.h"

#include <algorithm>

#include "algebra/gallop.h"
#include "base/result.h"

namespace korvel::index {

std::expected<uint32_t, IndexError> PostingsCursor::freq_at(uint32_t docno) {
  KORVEL_TRY_VOID(seek(docno));
  return doc() == docno ? freq() : 0;
}

std::expected<std::span<const uint32_t>, IndexError> PostingsCursor::positions_at(uint32_t docno) {
  KORVEL_TRY_VOID(seek(docno));
  if (doc() != docno) return std::span<const uint32_t>();
  return positions();
}

std::expected<void, IndexError> MemPostingsCursor::seek(uint32_t target) {
  index_ = algebra::gallop(postings_.docnos, index_, target);
  if (index_ < postings_.size()) {
    const uint64_t block = index_ / POSTINGS_PER_BLOCK;
    // Blocks that the gallop jumps over are not counted; the first seek counts its block even if
    // it moves nothing, as last_block_ starts as NO_BLOCK.
    if (block != last_block_) {
      last_block_ = block;
      ++blocks_entered_;
    }
  }
  return {};
}

std::expected<std::span<const uint32_t>, IndexError> MemPostingsCursor::positions() {
  if (index_ >= postings_.size()) return std::span<const uint32_t>();
  return postings_.positions_of(index_);
}

PostingRun MemPostingsCursor::rest_of_block() {
  // At index 130 of 300 postings, min(170, 128 - 2) gives the 126 left in the block; in the last
  // block the end of the list decides.
  const size_t count =
      std::min(postings_.size() - index_, POSTINGS_PER_BLOCK - index_ % POSTINGS_PER_BLOCK);
  const uint32_t* const offsets = postings_.offsets.data() + index_;
  for (size_t i = 0; i < count; ++i) frequencies_[i] = offsets[i + 1] - offsets[i];
  return {postings_.docnos.subspan(index_, count), std::span(frequencies_).first(count)};
}

}  // namespace korvel::index
