/*
 * Weighs documents for the limits on a segment, and proves at compile time that the positions of
 * one frame fit into a value under those limits.
 */
#include "storage/lanes/segment_capacity.h"

#include "storage/format/posting_frame.h"

namespace korvel::storage {
namespace {

// The largest bound that passes the first check below: 32 Mi tokens of long documents, 128 times
// 262,142 of short ones and 129 words of counts take 268,434,948 bytes, 508 below 256 MiB. With
// one token more for each short document it would be 4 bytes above.
constexpr uint32_t SHORT_DOCUMENT_TOKENS_MAX = (1 << 18) - 2;
constexpr uint64_t LONG_DOCUMENT_WEIGHT = 8;

// Of the positions of one term in a frame, when its documents have so many tokens together.
constexpr uint64_t position_bytes_max(uint64_t tokens) {
  // One word for the number of documents, one for each document's count and one for each position.
  return sizeof(uint32_t) * (1 + POSTINGS_PER_FRAME + tokens);
}
static_assert(position_bytes_max(SegmentCapacity().load.tokens / LONG_DOCUMENT_WEIGHT +
                                 uint64_t{POSTINGS_PER_FRAME} * SHORT_DOCUMENT_TOKENS_MAX) <=
              DecodeLimits().max_value_bytes);
// A text of n bytes has at most (n + 1) / 2 tokens, so each of the frame's documents may add one
// to the half.
static_assert(position_bytes_max(SegmentCapacity().sealed_bytes / 2 + POSTINGS_PER_FRAME) <=
              DecodeLimits().max_value_bytes);

}  // namespace

SegmentLoad load_of(std::span<const uint32_t> document_lengths, uint64_t term_count,
                    uint64_t field_bytes) {
  SegmentLoad load{.tokens = 0, .terms = term_count, .field_bytes = field_bytes};
  // A document of 262,142 tokens adds just that; one of 300,000 adds 2,400,000.
  for (const uint64_t tokens : document_lengths)
    load.tokens += tokens <= SHORT_DOCUMENT_TOKENS_MAX ? tokens : LONG_DOCUMENT_WEIGHT * tokens;
  return load;
}

}  // namespace korvel::storage
