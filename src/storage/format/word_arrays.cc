/*
 * Converts 32-bit words between big-endian storage and the machine's order, eight at a time where
 * the processor has AVX2 and singly otherwise. A public function asks has_avx2(), lets the
 * matching helper do the whole blocks, and goes on in its scalar loop from the index that the
 * helper returned. Both paths must therefore give the same result. On other architectures the
 * stubs return 0, which leaves the work to the scalar loop.
 */
#include "storage/format/word_arrays.h"

#include "base/bytes.h"

#ifdef __x86_64__
#include <immintrin.h>
#endif

namespace korvel::storage {
namespace {

#ifdef __x86_64__

// Each function does as many whole vectors as there are and returns how many words or pairs that
// were.

[[gnu::target("avx2")]] inline __m256i swap_bytes(__m256i words) {
  // The shuffle works within each 16-byte half, so the pattern stands twice, with indices up to
  // 15.
  const __m256i reversed =
      _mm256_setr_epi8(3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12,  //
                       3, 2, 1, 0, 7, 6, 5, 4, 11, 10, 9, 8, 15, 14, 13, 12);
  return _mm256_shuffle_epi8(words, reversed);
}

// A block is loaded in full before it is stored, so `from` and `to` may be equal. With a count of
// 19 it does words 0 to 15 and returns 16; the caller does the last three.
[[gnu::target("avx2")]] size_t swap_words_avx2(const char* from, size_t count, char* to) {
  size_t done = 0;
  for (; done + 8 <= count; done += 8) {
    const auto* const words = reinterpret_cast<const __m256i*>(from + 4 * done);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(to + 4 * done),
                        swap_bytes(_mm256_loadu_si256(words)));
  }
  return done;
}

[[gnu::target("avx2")]] size_t split_pairs_avx2(const char* pairs, size_t count, uint32_t* firsts,
                                                uint32_t* seconds) {
  // Within each half of a vector: two first words, then two second ones.
  const __m256i sorted = _mm256_setr_epi8(3, 2, 1, 0, 11, 10, 9, 8, 7, 6, 5, 4, 15, 14, 13, 12,  //
                                          3, 2, 1, 0, 11, 10, 9, 8, 7, 6, 5, 4, 15, 14, 13, 12);
  size_t done = 0;
  for (; done + 8 <= count; done += 8) {
    const auto* const from = reinterpret_cast<const __m256i*>(pairs + 8 * done);
    // With pairs (f0, s0) to (f7, s7), low becomes f0 f1 s0 s1, f2 f3 s2 s3 and high f4 f5 s4 s5,
    // f6 f7 s6 s7. Unpacking their lower quarters gives f0 f1 f4 f5, f2 f3 f6 f7, so the two
    // middle quarters must change places.
    const __m256i low = _mm256_shuffle_epi8(_mm256_loadu_si256(from), sorted);
    const __m256i high = _mm256_shuffle_epi8(_mm256_loadu_si256(from + 1), sorted);
    // Unpacking interleaves the halves of both; the permutation puts them in order.
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(firsts + done),
                        _mm256_permute4x64_epi64(_mm256_unpacklo_epi64(low, high), 0b11011000));
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(seconds + done),
                        _mm256_permute4x64_epi64(_mm256_unpackhi_epi64(low, high), 0b11011000));
  }
  return done;
}

[[gnu::target("avx2")]] size_t join_pairs_avx2(const uint32_t* firsts, const uint32_t* seconds,
                                               size_t count, char* pairs) {
  size_t done = 0;
  for (; done + 8 <= count; done += 8) {
    const __m256i a =
        swap_bytes(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(firsts + done)));
    const __m256i b =
        swap_bytes(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(seconds + done)));
    // Unpacking also stays within the halves: low holds pairs 0, 1, 4, 5 and high 2, 3, 6, 7.
    // Selector 0x20 then joins the two lower halves, pairs 0 to 3, and 0x31 the upper ones, pairs
    // 4 to 7.
    const __m256i low = _mm256_unpacklo_epi32(a, b);
    const __m256i high = _mm256_unpackhi_epi32(a, b);
    auto* const to = reinterpret_cast<__m256i*>(pairs + 8 * done);
    _mm256_storeu_si256(to, _mm256_permute2x128_si256(low, high, 0x20));
    _mm256_storeu_si256(to + 1, _mm256_permute2x128_si256(low, high, 0x31));
  }
  return done;
}

// The helpers contain AVX2 instructions whatever the build targets, so they may run only after
// this check; an older processor would fault on them.
bool has_avx2() { return __builtin_cpu_supports("avx2") != 0; }

#else

bool has_avx2() { return false; }
size_t swap_words_avx2(const char*, size_t, char*) { return 0; }
size_t split_pairs_avx2(const char*, size_t, uint32_t*, uint32_t*) { return 0; }
size_t join_pairs_avx2(const uint32_t*, const uint32_t*, size_t, char*) { return 0; }

#endif

}  // namespace

void swap_words(const void* from, size_t count, void* to) {
  const auto* const source = static_cast<const char*>(from);
  auto* const target = static_cast<char*>(to);
  size_t i = has_avx2() ? swap_words_avx2(source, count, target) : 0;
  for (; i < count; ++i) {
    const uint32_t word = base::load_be32(source + 4 * i);
    // Copied bytewise, since `to` need not be aligned for a word.
    std::memcpy(target + 4 * i, &word, sizeof(word));
  }
}

void split_pairs(const char* pairs, size_t count, uint32_t* firsts, uint32_t* seconds) {
  size_t i = has_avx2() ? split_pairs_avx2(pairs, count, firsts, seconds) : 0;
  for (; i < count; ++i) {
    firsts[i] = base::load_be32(pairs + 8 * i);
    seconds[i] = base::load_be32(pairs + 8 * i + 4);
  }
}

void join_pairs(const uint32_t* firsts, const uint32_t* seconds, size_t count, char* pairs) {
  size_t i = has_avx2() ? join_pairs_avx2(firsts, seconds, count, pairs) : 0;
  for (; i < count; ++i) {
    base::store_be32(pairs + 8 * i, firsts[i]);
    base::store_be32(pairs + 8 * i + 4, seconds[i]);
  }
}

}  // namespace korvel::storage
