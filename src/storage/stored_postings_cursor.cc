/*
 * Moves the cursor into another frame and reads the current posting's positions.
 */
#include "storage/stored_postings_cursor.h"

#include "base/result.h"

namespace korvel::storage {

std::expected<void, index::IndexError> StoredPostingsCursor::seek_frame(uint32_t target) {
  started_ = true;
  // Reset first, so that a failed seek or the end of the postings leaves no document behind.
  doc_ = index::NO_DOCUMENT;
  freq_ = 0;
  KORVEL_TRY(found, to_index_result(frames_.seek(target)));
  if (found) settle(algebra::gallop(frames_.docnos(), 0, target));
  return {};
}

std::expected<std::span<const uint32_t>, index::IndexError> StoredPostingsCursor::positions() {
  if (doc_ == index::NO_DOCUMENT) return std::span<const uint32_t>();
  KORVEL_TRY(read, to_index_result(read_positions()));
  return read.positions;
}

}  // namespace korvel::storage
