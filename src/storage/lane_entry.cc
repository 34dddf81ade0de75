#include "storage/lane_entry.h"

namespace korvel::storage {

void LaneEntries::append(const LaneEntries& piece) {
  const uint64_t offset = bytes_.size();
  bytes_.append(piece.bytes_);
  spans_.reserve(spans_.size() + piece.spans_.size());
  for (Span span : piece.spans_) {
    span.start += offset;
    spans_.push_back(span);
  }
}

}  // namespace korvel::storage
