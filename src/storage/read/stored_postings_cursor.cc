/*
 * Loads the frame for a target past the current one and reads the positions of the current
 * posting; seek() in the header handles moves within a frame.
 */
#include "storage/read/stored_postings_cursor.h"

#include "base/result.h"

namespace korvel::storage {

std::expected<void, index::IndexError> StoredPostingsCursor::seek_frame(uint32_t target) {
  // Reset before the read, so that after a failure or without a further frame doc() gives
  // NO_DOCUMENT and freq() gives 0.
  doc_ = index::NO_DOCUMENT;
  last_docno_ = index::NO_DOCUMENT;
  frequencies_ = &NO_POSTING;
  index_ = 0;
  KORVEL_TRY(found, to_index_result(frames_.seek(target)));
  if (!found) return {};
  docnos_ = frames_.docnos().data();
  frequencies_ = frames_.frequencies().data();
  index_ = algebra::gallop(frames_.docnos(), 0, target);
  doc_ = docnos_[index_];
  last_docno_ = frames_.docnos().back();
  return {};
}

std::expected<std::span<const uint32_t>, index::IndexError> StoredPostingsCursor::positions() {
  if (doc_ == index::NO_DOCUMENT) return std::span<const uint32_t>();
  return to_index_result(frames_.positions(index_));
}

}  // namespace korvel::storage
