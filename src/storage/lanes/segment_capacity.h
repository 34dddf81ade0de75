// How much text and how many vectors go into one segment. Its bundle has limits (DecodeLimits), and
// beyond them it could not be published. Seals and merges stop short of those that grow with them:
//
// - A value takes 256 MiB. The largest are positions, with 4 bytes for each time that a term
//   stands in 128 documents, and the leaves of vectors: equal vectors share one, so that all of a
//   segment's must fit into it. All other values are short, or belong to one document.
// - A section takes 16,777,216 entries a lane. The impacts have one for each term, and a head.
// - A bundle takes 8 GiB. A token takes some 20 bytes of it, its part of the text included, and a
//   field stands in it twice.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>

#include "storage/format/decode_limits.h"

namespace korvel::storage {

// What stored segments would bring into one that is merged from them.
struct SegmentLoad {
  uint64_t tokens = 0;       // those of long documents count eightfold
  uint64_t terms = 0;        // of each segment; at least as many as the merged one has
  uint64_t field_bytes = 0;  // names and values
  uint64_t leaf_bytes = 0;   // of one leaf that would hold all vectors

  SegmentLoad operator+(const SegmentLoad& other) const {
    return {.tokens = tokens + other.tokens,
            .terms = terms + other.terms,
            .field_bytes = field_bytes + other.field_bytes,
            .leaf_bytes = leaf_bytes + other.leaf_bytes};
  }
  bool fits_in(const SegmentLoad& max) const {
    return tokens <= max.tokens && terms <= max.terms && field_bytes <= max.field_bytes &&
           leaf_bytes <= max.leaf_bytes;
  }
};

// By the number of tokens of each document.
SegmentLoad load_of(std::span<const uint32_t> document_lengths, uint64_t term_count,
                    uint64_t field_bytes);

struct SegmentCapacity {
  // Of a merged segment. As long documents count eightfold, they have 32 Mi tokens at most. Any 128
  // others have fewer than that again, so the positions of all of them fit into one value.
  SegmentLoad load = {.tokens = 1 << 28,
                      .terms = DecodeLimits().max_elements - 1,
                      .field_bytes = 1 << 30,
                      .leaf_bytes = DecodeLimits().max_value_bytes - sizeof(uint32_t)};
  // Of one that is merged in memory, which takes some 30 bytes for each token. What holds more is
  // streamed, however few its documents are. Vectors are merged in memory either way.
  SegmentLoad load_in_memory = {.tokens = 1 << 24,
                                .terms = load.terms,
                                .field_bytes = 64 << 20,
                                .leaf_bytes = load.leaf_bytes};
  // Of the texts that a seal puts into one segment, before their tokens are counted. There are
  // 32 Mi tokens at most, since a separator stands between two, and fewer than 14 million terms,
  // since nearly all of so many have four bytes or more. A document by itself always fits: a write
  // is shorter. Fields count for a quarter of their bytes.
  uint64_t sealed_bytes = 64 << 20;
};

}  // namespace korvel::storage
