/*
 * Builds, probes and stores a Bloom filter over 64-bit key hashes. Each hash gives a row of bit
 * positions: its low half is the first, its high half the step to the next, and the sum wraps at
 * 32 bits before it is reduced by the bit count. Building sets those bits and probing looks for
 * one that is clear, so both loops must derive positions alike. The encoded form carries the bit
 * count, probe count and hash id that a decoded filter needs to do the same.
 */
#include "peladb/table/bloom.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/result.h"

namespace peladb {

namespace {

namespace base = korvel::base;

constexpr uint64_t FILTER_BITS_MIN = 64;
constexpr uint32_t PROBES_MAX = 30;
constexpr double DEFAULT_RATE_LN = -4.605170185988091;  // ln 0.01
constexpr double LN2 = 0.6931471805599453;
constexpr double LN2_SQUARED = 0.4804530139182014;

}  // namespace

uint64_t bloom_hash(std::string_view key) { return base::xxh3_64(key); }

BloomFilter::BloomFilter(std::vector<uint64_t> words, uint64_t num_bits, uint32_t num_hashes,
                         BloomHashId hash_id)
    : words_(std::move(words)),
      num_bits_(num_bits),
      num_hashes_(num_hashes),
      hash_id_(hash_id),
      positions_(static_cast<uint32_t>(num_bits)) {}

BloomFilter BloomFilter::build(std::span<const uint64_t> key_hashes, double false_positive_rate) {
  // Written so that a NaN also fails the test and takes the default.
  const bool usable_rate = false_positive_rate > 0 && false_positive_rate < 1;
  const double rate_ln = usable_rate ? std::log(false_positive_rate) : DEFAULT_RATE_LN;
  const double keys = static_cast<double>(std::max<size_t>(key_hashes.size(), 1));
  // The probe count comes from the size before it is rounded to whole bits.
  const double exact_bits = keys * rate_ln / -LN2_SQUARED;
  // 1000 keys at 0.01 need 9585.06 bits, hence 9586. The floor of 64 gives a tiny filter one full
  // word.
  const uint64_t num_bits = std::max(static_cast<uint64_t>(exact_bits) + 1, FILTER_BITS_MIN);
  // For the same filter, 9.585 bits a key times ln 2 is 6.64, which rounds to 7 probes.
  const uint32_t num_hashes =
      std::clamp<uint32_t>(static_cast<uint32_t>(exact_bits / keys * LN2 + 0.5), 1, PROBES_MAX);

  BloomFilter filter(std::vector<uint64_t>((num_bits + 63) / 64), num_bits, num_hashes,
                     BloomHashId::XXH3);
  const FixedModulus positions = filter.positions_;
  // A bit count that is a multiple of 2^32 leaves a modulus of 0. The bits stay clear, and probing
  // answers true without looking at them.
  if (positions.modulus() == 0) return filter;
  uint64_t* const words = filter.words_.data();
  for (const uint64_t hash : key_hashes) {
    auto position = static_cast<uint32_t>(hash);
    const auto step = static_cast<uint32_t>(hash >> 32);
    for (uint32_t probe = 0; probe < num_hashes; ++probe, position += step) {
      const uint32_t bit = positions.reduce(position);
      words[bit / 64] |= uint64_t{1} << (bit % 64);
    }
  }
  return filter;
}

bool BloomFilter::may_contain_hash(uint64_t hash) const {
  if (positions_.modulus() == 0) return true;
  auto position = static_cast<uint32_t>(hash);
  const auto step = static_cast<uint32_t>(hash >> 32);
  // Writers never use more probes than this, and leaving some out can only answer true more often.
  const uint32_t probes = std::min(num_hashes_, PROBES_MAX);
  const uint64_t* const words = words_.data();
  for (uint32_t probe = 0; probe < probes; ++probe, position += step) {
    const uint32_t bit = positions_.reduce(position);
    if ((words[bit / 64] >> (bit % 64) & 1) == 0) return false;
  }
  return true;
}

uint64_t BloomFilter::legacy_hash(std::string_view key) {
  // This value is bound to the stored filters: another one would make old filters deny keys they
  // hold.
  return base::fnv1a_64(key, 0x14650FB0739D0383);
}

std::string BloomFilter::encode() const {
  std::string out;
  out.reserve(2 * base::VARINT_BYTES_MAX + 8 * words_.size() + 1);
  base::put_varint(out, num_bits_);
  base::put_varint(out, num_hashes_);
  for (const uint64_t word : words_) base::put_le64(out, word);
  base::put_u8(out, static_cast<uint8_t>(hash_id_));
  return out;
}

std::expected<BloomFilter, DbError> BloomFilter::decode(std::string_view bytes) {
  base::ByteReader reader(bytes);
  uint64_t num_bits = 0;
  uint64_t num_hashes = 0;
  if (!reader.read_varint(num_bits) || !reader.read_varint(num_hashes)) {
    return std::unexpected(DbError::corruption("bloom: truncated"));
  }
  // Adding 63 before dividing could wrap for a bit count near 2^64.
  const uint64_t word_count = num_bits / 64 + (num_bits % 64 != 0);
  // Checked before the vector is made, so a damaged count cannot ask for more words than the
  // section has bytes for.
  if (word_count > reader.remaining() / 8) {
    return std::unexpected(DbError::corruption("bloom: truncated"));
  }
  std::vector<uint64_t> words(word_count);
  for (uint64_t& word : words) {
    if (!reader.read_le64(word)) return std::unexpected(DbError::corruption("bloom: truncated"));
  }
  uint8_t hash_id = 0;
  // A section that ends after its words leaves hash_id at 0, which is FNV1A.
  if (reader.read_u8(hash_id) && hash_id > 1) {
    return std::unexpected(DbError::corruption(fmt::format("bloom: unknown hash id {}", hash_id)));
  }
  return BloomFilter(std::move(words), num_bits, static_cast<uint32_t>(num_hashes),
                     static_cast<BloomHashId>(hash_id));
}

}  // namespace peladb
