// The filter of a table's keys that lets a point read skip tables which cannot hold its key.
//
// The table writer builds one from the hashes it collected, the table reader decodes it when it
// opens a table. A filter is immutable once built: any number of threads may probe it.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/db_error.h"

namespace peladb {

// How a filter hashes its keys; the value is stored with the filter.
enum class BloomHashId : uint8_t {
  FNV1A = 0,  // tables of older writers
  XXH3 = 1,
};

// The hash that new filters are built from. A point read computes it once for all tables.
uint64_t bloom_hash(std::string_view key);

class BloomFilter {
 public:
  // A rate outside (0, 1) acts as 0.01. Several versions of one key may add its hash several times.
  static BloomFilter build(std::span<const uint64_t> key_hashes, double false_positive_rate);

  static std::expected<BloomFilter, DbError> decode(std::string_view bytes);
  std::string encode() const;

  // False only when `key` was certainly not added.
  bool may_contain(std::string_view key) const { return may_contain(key, bloom_hash(key)); }
  // The same with `hash` = bloom_hash(key) known already.
  bool may_contain(std::string_view key, uint64_t hash) const {
    if (hash_id_ != BloomHashId::XXH3) [[unlikely]]
      hash = legacy_hash(key);
    return may_contain_hash(hash);
  }

  std::span<const uint64_t> words() const { return words_; }
  uint64_t num_bits() const { return num_bits_; }
  uint32_t num_hashes() const { return num_hashes_; }
  BloomHashId hash_id() const { return hash_id_; }

 private:
  // x mod m for a fixed 32-bit m, by two multiplications: a division a probe would cost more than
  // the memory access it leads to.
  class FixedModulus {
   public:
    explicit FixedModulus(uint32_t modulus)
        : modulus_(modulus), inverse_(modulus == 0 ? 0 : UINT64_MAX / modulus + 1) {}
    uint32_t modulus() const { return modulus_; }
    uint32_t reduce(uint32_t value) const {
      return static_cast<uint32_t>((static_cast<unsigned __int128>(inverse_ * value) * modulus_) >>
                                   64);
    }

   private:
    uint32_t modulus_;
    uint64_t inverse_;  // 2^64 / modulus, rounded up
  };

  BloomFilter(std::vector<uint64_t> words, uint64_t num_bits, uint32_t num_hashes,
              BloomHashId hash_id);

  static uint64_t legacy_hash(std::string_view key);
  bool may_contain_hash(uint64_t hash) const;

  std::vector<uint64_t> words_;
  uint64_t num_bits_;
  uint32_t num_hashes_;
  BloomHashId hash_id_;
  // Positions are computed in 32 bits: a filter beyond 2^32 bits uses only this many of them.
  FixedModulus positions_;
};

}  // namespace peladb
