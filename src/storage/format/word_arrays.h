// Arrays of 32-bit words between their stored, big-endian form and that of the machine. Values of
// lanes are mostly such arrays, and queries decode them by the million.
//
// Functions without state; any thread may call them. Source and target may be the same memory but
// not overlap otherwise.
#pragma once

#include <cstddef>
#include <cstdint>

namespace korvel::storage {

// The same in both directions.
void swap_words(const void* from, size_t count, void* to);

// Stored pairs to two arrays and back.
void split_pairs(const char* pairs, size_t count, uint32_t* firsts, uint32_t* seconds);
void join_pairs(const uint32_t* firsts, const uint32_t* seconds, size_t count, char* pairs);

}  // namespace korvel::storage
