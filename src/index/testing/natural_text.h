// Made-up texts with the statistics of real ones, for benchmarks: a few words make up most of a
// text, and the vocabulary never stops growing (some 80,000 words in 16,384 texts of 550 bytes).
// The same number gives the same text.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "index/stored_document.h"

namespace korvel::index {

// By how common it is, from 0, which is "the". Word r makes up about a tenth of the text divided by
// r + 1, and less beyond the first 8,000.
std::string natural_word(uint64_t rank);

// Sentences that end within a word of `bytes`.
std::string natural_text(uint64_t number, size_t bytes = 550);

// Those numbered from `first` on. Document n has the identity (1, n + 1), the id "doc-n", and the
// field "shelf" with the value n modulo 100.
std::vector<IndexDocument> natural_documents(uint64_t first, size_t count, size_t bytes = 550);

}  // namespace korvel::index
