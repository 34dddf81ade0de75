/*
 * Checks what answers weigh, which one is evicted first and which requests share a key. The
 * eviction test uses empty answers of 256 bytes, so that its budget amounts to a number of
 * answers. Its keys differ in the view number alone.
 */
#include "server/query/result_cache.h"

#include <bit>
#include <set>

#include <gtest/gtest.h>

namespace korvel::server {
namespace {

ResultCacheKey key(uint64_t number) { return result_cache_key({}, number); }

// Asking counts as a use, so the order of these calls decides what is evicted next.
bool holds(ResultCache& cache, uint64_t number) { return *cache.lookup(key(number)) != nullptr; }

TEST(ResultCache, WeighsEveryPartOfAnAnswer) {
  EXPECT_EQ(estimated_bytes({}), 256u);
  MaterializedHit hit{
      .doc_id = "d1",
      .passages = {{.heading_path = {"Top"}, .text = "red pump", .highlights = {{0, 3}, {4, 8}}}}};
  hit.fields.set("shelf", "7");
  // Each bracket is a fixed weight with its texts: 48 + 5 + 1 is the field "shelf" with "7", and
  // 96 + 8 + 2 * 8 the passage with its two highlights.
  EXPECT_EQ(estimated_bytes({.hits = {hit}, .analyzed_terms = {"pump"}}),
            256u + (128 + 2) + (48 + 5 + 1) + (96 + 8 + 2 * 8) + (24 + 3) + (24 + 4));
}

TEST(ResultCache, EvictsWhatWasUsedLeastRecently) {
  ResultCache cache(2 * 256);
  // The second insert of 2 replaces the first, so two entries remain and fill the budget exactly.
  for (const uint64_t number : {1, 2, 2}) ASSERT_TRUE(cache.insert(key(number), {}));
  EXPECT_EQ(*cache.stats(), (ResultCacheStats{2, 512, 512}));

  // Weighs 256 + 24 + 233 = 513 bytes against a budget of 512. It must be turned away without
  // pushing out the others.
  const QueryOutcome one_byte_too_many{.analyzed_terms = {std::string(256 - 24 + 1, 'x')}};
  ASSERT_TRUE(cache.insert(key(9), one_byte_too_many));
  EXPECT_FALSE(holds(cache, 9));
  // Asks for 2 before 1, which leaves 2 as the least recently used when 3 arrives.
  EXPECT_TRUE(holds(cache, 2));
  EXPECT_TRUE(holds(cache, 1));

  ASSERT_TRUE(cache.insert(key(3), {}));
  EXPECT_FALSE(holds(cache, 2));
  EXPECT_TRUE(holds(cache, 1));
  EXPECT_TRUE(holds(cache, 3));

  ResultCache off(0);
  ASSERT_TRUE(off.insert(key(1), {}));
  EXPECT_FALSE(holds(off, 1));
  EXPECT_EQ(*off.stats(), ResultCacheStats{});
}

TEST(ResultCache, QuestionsThatDifferHaveDifferentKeys) {
  // Makes a float out of four letters, so that the vector below carries the same letters as the
  // filter.
  const auto as_float = [](const char(&text)[5]) {
    return std::bit_cast<float>(std::array{text[0], text[1], text[2], text[3]});
  };
  using Weights = std::vector<index::SparseTerm>;
  const QueryParams questions[] = {
      {},
      {.namespace_name = "a"},
      {.terms = {"a"}},
      {.terms = {"a", "b"}},
      {.terms = {"b", "a"}},
      {.terms = {"a"}, .query = "b"},
      {.query = "a"},
      {.lucene = true},
      {.k = 5},
      {.k = 5, .rerank_depth = 20},
      {.k = 10, .rerank_depth = 20},
      {.pff = false},
      {.selection = coordinator::SelectionKind::Phrase},
      {.filters = {{"abcd", "efgh"}}},
      {.vector = {as_float("abcd"), as_float("efgh")}},
      {.ranges = {{"a", "1"}}},
      {.ranges = {{"a", "", "1"}}},
      {.ranges = {{"a", "1", "", true}}},
      {.ranges = {{"a", "1", "", false, true}}},
      {.nprobe = 1},
      {.fusion = 2},
      {.sparse = true},
      {.sparse = true, .sparse_terms = std::make_shared<Weights>()},
      {.sparse = true, .sparse_terms = std::make_shared<Weights>(Weights{{"a", 1}})},
      {.sparse = true, .sparse_terms = std::make_shared<Weights>(Weights{{"a", 2}})},
      {.omit_fields = true},
  };
  // Starts with the default request on another view, hence the one extra key at the end. Two
  // questions with the same key would leave the set smaller.
  std::set<ResultCacheKey> keys = {result_cache_key({}, 2)};
  for (const QueryParams& params : questions) keys.insert(result_cache_key(params, 1));
  EXPECT_EQ(keys.size(), std::size(questions) + 1);
  // How the answer is ordered by id or explained must not split the cache.
  EXPECT_EQ(result_cache_key({.id_order = IdOrder::DocnoAscending, .explain = true}, 1), key(1));
}

}  // namespace
}  // namespace korvel::server
