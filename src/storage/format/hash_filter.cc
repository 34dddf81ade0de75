#include "storage/format/hash_filter.h"

#include <algorithm>

#include "base/hash.h"
#include "storage/format/decode_limits.h"

namespace korvel::storage {
namespace {

constexpr uint64_t BITS_PER_ENTRY = 10;
constexpr uint64_t BYTES_MIN = 8;

// A segment with more entries than this has room for gets more false answers, not a filter that
// its readers refuse.
constexpr uint64_t BYTES_MAX = DecodeLimits{}.max_filter_bytes;

size_t bytes_for(uint64_t entries) {
  const uint64_t fitting = std::min(entries, BYTES_MAX * 8 / BITS_PER_ENTRY + 1);
  return std::clamp((fitting * BITS_PER_ENTRY + 7) / 8, BYTES_MIN, BYTES_MAX);
}

// Entries are mostly short: they are joined with the domain on the stack.
constexpr size_t SHORT_INPUT_BYTES = 512;

}  // namespace

base::ContentDigest filter_digest(std::string_view domain, std::string_view entry) {
  const size_t size = domain.size() + entry.size();
  if (size > SHORT_INPUT_BYTES) return base::blake3(std::string(domain).append(entry));
  char input[SHORT_INPUT_BYTES];
  std::ranges::copy(entry, std::ranges::copy(domain, input).out);
  return base::blake3({input, size});
}

HashFilter::HashFilter(uint64_t entries)
    : HashFilter(std::string(bytes_for(entries), '\0'), PROBES) {}

void HashFilter::insert(const FilterHash& hash) {
  const uint64_t bit_count = bits_.size() * 8;
  for (uint64_t i = 0; i < probe_count_; ++i) {
    const uint64_t bit = scale_hash(hash.first + i * hash.step, bit_count);
    bits_[bit >> 3] = static_cast<char>(bits_[bit >> 3] | 1 << (bit & 7));
  }
}

bool HashFilter::may_contain(const FilterHash& hash) const {
  const uint64_t bit_count = bits_.size() * 8;
  for (uint64_t i = 0; i < probe_count_; ++i) {
    const uint64_t bit = scale_hash(hash.first + i * hash.step, bit_count);
    if ((bits_[bit >> 3] >> (bit & 7) & 1) == 0) return false;
  }
  return true;
}

}  // namespace korvel::storage
