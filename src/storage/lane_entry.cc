/*
 * Joins lists of lane entries by copying their bytes and shifting the start of each span to where
 * its bytes now lie. Nothing is sorted or compared, so the pieces must already follow each other
 * in key order.
 */
#include "storage/lane_entry.h"

#include <algorithm>

#include "base/fork_join.h"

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

LaneEntries LaneEntries::concatenate(const std::vector<LaneEntries>& pieces) {
  struct Start {
    uint64_t byte;
    size_t span;
  };
  // Fixes each piece's place before the copying, so that the tasks write disjoint ranges without
  // locks. Pieces of 10 bytes with 2 entries and 5 bytes with 1 entry start at byte 0, span 0 and
  // byte 10, span 2.
  std::vector<Start> starts;
  uint64_t byte_count = 0;
  size_t span_count = 0;
  for (const LaneEntries& piece : pieces) {
    starts.push_back({.byte = byte_count, .span = span_count});
    byte_count += piece.bytes_.size();
    span_count += piece.spans_.size();
  }

  LaneEntries all;
  all.spans_.resize(span_count);
  all.bytes_.resize_and_overwrite(byte_count, [&](char* bytes, size_t size) {
    base::parallel_for(pieces.size(), [&](size_t i) {
      std::ranges::copy(pieces[i].bytes_, bytes + starts[i].byte);
      std::ranges::transform(pieces[i].spans_, all.spans_.data() + starts[i].span, [&](Span span) {
        span.start += starts[i].byte;
        return span;
      });
    });
    return size;
  });
  return all;
}

}  // namespace korvel::storage
