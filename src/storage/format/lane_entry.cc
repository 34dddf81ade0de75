/*
 * Joins and extends lists without copying the bytes of entries. Spans name a chunk by its number,
 * so a join moves the chunk strings and renumbers only the spans.
 */
#include "storage/format/lane_entry.h"

#include <algorithm>
#include <iterator>
#include <span>
#include <utility>

namespace korvel::storage {

void LaneEntries::reserve(size_t entries, size_t bytes) {
  spans_.reserve(entries);
  buffer().reserve(std::min(bytes, CHUNK_CAPACITY));
}

void LaneEntries::begin_chunk() {
  chunks_.emplace_back().reserve(CHUNK_CAPACITY);
  entry_start_ = 0;
}

void LaneEntries::append(LaneEntries piece) {
  KORVEL_DEBUG_ASSERT(entry_start_ == buffer().size(), "unfinished lane entry");
  const auto first_chunk = static_cast<uint32_t>(chunks_.size());
  const size_t first_span = spans_.size();
  spans_.insert(spans_.end(), piece.spans_.begin(), piece.spans_.end());
  // Behind two chunks, the piece's chunk 0 becomes chunk 2.
  for (Span& span : std::span(spans_).subspan(first_span)) span.chunk += first_chunk;
  std::ranges::move(piece.chunks_, std::back_inserter(chunks_));
  // The piece's last chunk is now the one being filled, so the next entry starts where the piece
  // stopped.
  entry_start_ = piece.entry_start_;
  byte_size_ += piece.byte_size_;
}

LaneEntries LaneEntries::concatenate(std::vector<LaneEntries> pieces) {
  size_t entries = 0;
  for (const LaneEntries& piece : pieces) entries += piece.size();
  LaneEntries all;
  all.spans_.reserve(entries);
  for (LaneEntries& piece : pieces) all.append(std::move(piece));
  return all;
}

}  // namespace korvel::storage
