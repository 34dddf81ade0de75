/*
 * Checks the filter's arithmetic, its stored form and its answer to damaged sections. Sizes and
 * bit positions are compared with exact values, while the false positive rate is only bounded.
 * Some sections are put together by hand from varints and words, so they can hold counts that
 * building does not produce.
 */
#include "peladb/table/bloom.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hash.h"

namespace peladb {
namespace {

std::vector<uint64_t> hashes_of(int keys) {
  std::vector<uint64_t> hashes;
  for (int i = 0; i < keys; ++i) hashes.push_back(bloom_hash("key" + std::to_string(i)));
  return hashes;
}

TEST(BloomFilter, SizesFollowTheKeysAndTheRate) {
  struct Case {
    int keys;
    double rate;
    uint64_t bits;
    uint32_t probes;
  };
  // No keys are sized as one key, 9.6 bits, then raised to 64. At rate 0.5 there are 1.44 bits a
  // key, and 1.44 * ln 2 + 0.5 is 1.5, cut to one probe. At 1e-12 the formula gives 40 before the
  // cap.
  for (const auto& [keys, rate, bits, probes] : std::vector<Case>{
           {0, 0.01, 64, 7},
           {1000, 0.01, 9586, 7},
           {1000, 0, 9586, 7},  // outside (0, 1): as 0.01
           {1000, 1.5, 9586, 7},
           {1000, 0.5, 1443, 1},
           {1000, 1e-12, 57511, 30},  // never more than 30 probes
       }) {
    SCOPED_TRACE(testing::Message() << keys << " keys at " << rate);
    const BloomFilter filter = BloomFilter::build(hashes_of(keys), rate);
    EXPECT_EQ(filter.num_bits(), bits);
    EXPECT_EQ(filter.num_hashes(), probes);
    EXPECT_EQ(filter.words().size(), (bits + 63) / 64);
  }
}

TEST(BloomFilter, FindsEveryKeyAndFewOthersAlsoAfterDecoding) {
  const BloomFilter built = BloomFilter::build(hashes_of(10000), 0.01);
  const auto filter = BloomFilter::decode(built.encode());
  ASSERT_TRUE(filter);
  int false_positives = 0;
  for (int i = 0; i < 10000; ++i) {
    ASSERT_TRUE(filter->may_contain("key" + std::to_string(i)));
    false_positives += filter->may_contain("absent" + std::to_string(i)) ? 1 : 0;
  }
  // About 100 are expected at 1 percent. The lower bound catches a filter far larger than asked
  // for. The hashes are fixed, so the count does not vary between runs.
  EXPECT_LT(false_positives, 200);
  EXPECT_GT(false_positives, 10);
}

// The positions by the plain division that the stored format is defined with.
TEST(BloomFilter, SetsTheBitsThatOtherReadersProbe) {
  const std::vector<uint64_t> hashes = hashes_of(500);
  const BloomFilter filter = BloomFilter::build(hashes, 0.02);
  std::vector<uint64_t> words(filter.words().size());
  for (const uint64_t hash : hashes) {
    auto position = static_cast<uint32_t>(hash);
    for (uint32_t i = 0; i < filter.num_hashes(); ++i) {
      const uint32_t bit = position % static_cast<uint32_t>(filter.num_bits());
      words[bit / 64] |= uint64_t{1} << (bit % 64);
      // The sum wraps at 2^32 before the division; keeping a reduced position instead would pick
      // other bits.
      position += static_cast<uint32_t>(hash >> 32);
    }
  }
  EXPECT_EQ(std::vector<uint64_t>(filter.words().begin(), filter.words().end()), words);
}

TEST(BloomFilter, DecodesTheOldHashAndRefusesDamage) {
  // One word with the single bit that the old hash of "a" picks, in a section without a hash id.
  const uint64_t hash = korvel::base::fnv1a_64("a", 0x14650FB0739D0383);
  std::string old;
  korvel::base::put_varint(old, 64);
  korvel::base::put_varint(old, 1);
  // With a single probe only the low half of the hash counts, taken modulo 64.
  korvel::base::put_le64(old, uint64_t{1} << (static_cast<uint32_t>(hash) % 64));
  const auto filter = BloomFilter::decode(old);
  ASSERT_TRUE(filter);
  EXPECT_EQ(filter->hash_id(), BloomHashId::FNV1A);
  EXPECT_TRUE(filter->may_contain("a"));
  EXPECT_FALSE(filter->may_contain("b"));

  // The section is ten bytes, one for each varint and eight for the word, so every shorter prefix
  // lacks part of it.
  for (size_t length = 0; length < old.size(); ++length) {
    const auto damaged = BloomFilter::decode(old.substr(0, length));
    ASSERT_FALSE(damaged) << length;
    EXPECT_EQ(damaged.error(), DbError::corruption("bloom: truncated"));
  }
  // The extra byte lands where the hash id is read.
  EXPECT_EQ(BloomFilter::decode(old + '\2').error(),
            DbError::corruption("bloom: unknown hash id 2"));
}

TEST(BloomFilter, ABitCountThat32BitsCannotHoldExcludesNothing) {
  std::string section;
  // Zero bits need no words, and the huge probe count does not matter because a zero modulus
  // answers first.
  korvel::base::put_varint(section, 0);
  korvel::base::put_varint(section, UINT64_MAX);
  const auto filter = BloomFilter::decode(section);
  ASSERT_TRUE(filter);
  EXPECT_TRUE(filter->may_contain("anything"));

  std::string huge;
  // This bit count calls for 2^58 words, far more than the bytes that follow.
  korvel::base::put_varint(huge, UINT64_MAX);
  korvel::base::put_varint(huge, 7);
  EXPECT_FALSE(BloomFilter::decode(huge + "few bytes"));
}

}  // namespace
}  // namespace peladb
