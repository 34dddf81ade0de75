// How much goes into one segment. A bundle has limits (DecodeLimits), and a segment beyond them
// could neither be published nor merged away. So seals and merges stop short of them:
//
// - A value holds 256 MiB. Most belong to one document, or to 128 numbers. Only a frame of
// positions
//   grows with the text: 4 bytes for each time that a term stands in 128 documents.
// - A section holds 16,777,216 entries a lane, so a segment has fewer terms than that: the impacts
//   have an entry for each, and a head.
// - A bundle holds 8 GiB. A token takes some 20 bytes, with its part of the text.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <span>

#include "storage/format/decode_limits.h"

namespace korvel::storage {

// What stored segments would bring into one that is merged from them.
struct SegmentLoad {
  uint64_t tokens = 0;  // those of long documents count eightfold
  uint64_t terms = 0;   // of each segment; at least as many as the merged one has

  SegmentLoad operator+(const SegmentLoad& other) const {
    return {.tokens = tokens + other.tokens, .terms = terms + other.terms};
  }
  bool fits_in(const SegmentLoad& max) const { return tokens <= max.tokens && terms <= max.terms; }
};

// By the number of tokens of each document.
SegmentLoad load_of(std::span<const uint32_t> document_lengths, uint64_t term_count);

struct SegmentCapacity {
  // Of a merged segment. Long documents count eightfold, so they have 32 Mi tokens at most. Any 128
  // others have fewer than that again, and with 4 bytes a token all of them fit into one value.
  SegmentLoad load = {.tokens = 1 << 28, .terms = DecodeLimits().max_elements - 1};
  // Of the texts and fields that a seal puts into one segment, before their tokens are known: 32 Mi
  // at most, as there is a separator between two. Fewer than 14 million of them differ, for nearly
  // all words have four bytes or more. A document by itself always fits, since a write is shorter.
  uint64_t sealed_bytes = 64 << 20;
};

}  // namespace korvel::storage
