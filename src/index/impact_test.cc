/*
 * Checks that a lane refuses bad postings, that impact codes follow term frequencies, and that
 * sparse scoring adds and ranks correctly. Most lanes are made by lane_of from a map of terms. The
 * ranking test uses four documents whose scores can be followed by hand; the last one compares
 * random lanes and queries with a plain sum.
 */
#include "index/impact.h"

#include <algorithm>
#include <map>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::index {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Terms = std::map<std::string, std::vector<ImpactPosting>>;

// The map iterates its keys in byte order, which is the order begin_term asks for. Lists go in as
// given, so a test can pass docnos that from_entries must refuse.
std::expected<ImpactLane, IndexError> lane_of(std::vector<DocVersionId> identities,
                                              const Terms& terms) {
  ImpactPostings postings;
  for (const auto& [term, list] : terms) {
    postings.begin_term(term);
    for (const auto& [docno, impact] : list) postings.append(docno, impact);
  }
  return ImpactLane::from_entries(std::move(identities), std::move(postings));
}

TEST(ImpactLane, RefusesWhatReadersCouldNotTrust) {
  const std::vector<DocVersionId> seven(7);
  EXPECT_TRUE(lane_of({}, {}));
  EXPECT_TRUE(lane_of({}, {{"a", {}}}));
  EXPECT_TRUE(lane_of(seven, {{"a", {{0, 1}, {6, 1}}}}));
  const std::string unordered = "corrupt impact lane: postings not strictly ascending by docno";
  const std::string outside = "corrupt impact lane: posting docno outside the identity map";
  EXPECT_EQ(lane_of(seven, {{"a", {{5, 1}, {5, 1}}}}).error().message(), unordered);
  EXPECT_EQ(lane_of(seven, {{"a", {{7, 1}}}}).error().message(), outside);
  // This case and the next break both rules. Within one term the order is reported before the
  // range, but docno 9 of a is reported before the disorder in b, because a comes first.
  EXPECT_EQ(lane_of(seven, {{"a", {{9, 1}, {5, 1}}}}).error().message(), unordered);
  EXPECT_EQ(lane_of(seven, {{"a", {{9, 1}}}, {"b", {{2, 1}, {1, 1}}}}).error().message(), outside);
}

TEST(ImpactLane, DerivesCodesFromTermFrequencies) {
  // The expected codes fit 255 * f / (f + 4), rounded: 2 gives 85, 4 gives 127.5 and so 128, and a
  // huge frequency ends at 255.
  const std::vector<std::pair<uint32_t, int>> codes = {{0, 0},   {1, 51},   {2, 85},
                                                       {4, 128}, {12, 191}, {4'000'000'000, 255}};
  for (const auto& [frequency, code] : codes) EXPECT_EQ(impact::code_of_frequency(frequency), code);

  std::vector<IndexDocument> docs(2);
  docs[0].text = "b a b";
  docs[0].identity = {1, 2};
  docs[1].text = "b";
  docs[1].identity = {3, 4};
  const ImpactLane lane = ImpactLane::from_term_frequencies(SegmentBuilder::build(docs, 4));
  EXPECT_THAT(lane.identities(), ElementsAre(DocVersionId{1, 2}, DocVersionId{3, 4}));
  ASSERT_EQ(lane.postings().term_count(), 2u);
  EXPECT_EQ(lane.postings().term(1), "b");
  EXPECT_THAT(lane.postings().postings("b"),
              ElementsAre(ImpactPosting{0, 85}, ImpactPosting{1, 51}));
}

TEST(ScoreSparse, Ranking) {
  const std::vector<DocVersionId> identities = {{2, 0}, {1, 5}, {1, 4}, {1, 4}};
  const ImpactLane lane = lane_of(identities, {{"a", {{0, 255}, {1, 255}, {2, 255}, {3, 255}}},
                                               {"b", {{1, 51}, {2, 0}}},
                                               {"zero", {{0, 0}}}})
                              .value();
  const auto docnos = [&](const std::vector<SparseTerm>& terms, uint64_t k) {
    std::vector<uint32_t> out;
    const auto hits = impact::score_sparse(lane, terms, k).value();
    for (const SparseHit& hit : hits) out.push_back(hit.docno);
    return out;
  };
  EXPECT_EQ(impact::score_sparse(lane, std::vector<SparseTerm>{{"a", 1}}, 1).value().front(),
            (SparseHit{{1, 4}, 8.0, 2}));
  EXPECT_THAT(docnos({{"a", 1}}, 9), ElementsAre(2, 3, 1, 0)) << "equal scores: by identity, docno";
  EXPECT_THAT(docnos({{"a", 1}, {"b", 1}}, 2), ElementsAre(1, 2));
  // A repeated term counts each time. Code 51 is worth 51 / 255 * 8 = 1.6, so document 1 gets 8 -
  // 8 - 8 = -8 and drops out.
  EXPECT_THAT(docnos({{"a", 1}, {"b", -5}, {"b", -5}}, 9), ElementsAre(2, 3, 0));
  EXPECT_THAT(docnos({{"a", 1}, {"a", -1}}, 9), IsEmpty());
  EXPECT_THAT(docnos({{"zero", 1}, {"A", 1}}, 9), IsEmpty());
  EXPECT_THAT(docnos({{"a", 1}}, 0), IsEmpty());
  EXPECT_EQ(impact::score_sparse(lane, {}, 9).error().message(), "query has no terms");
}

TEST(ScoreSparse, AgreesWithAPlainSumBitForBit) {
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  constexpr uint32_t DOCS = 30'000;
  std::vector<DocVersionId> identities;
  for (uint32_t d = 0; d < DOCS; ++d) identities.push_back({random() % 3, random() % 100});
  Terms terms;
  for (char name = 'a'; name < 'i'; ++name) {
    auto& list = terms[std::string(1, name)];
    // The step is a power of two from 1 to 2048; with 1 the list names every document.
    const uint32_t step = 1u << (random() % 12);
    for (uint32_t d = random() % step; d < DOCS; d += 1 + random() % step) {
      list.push_back({d, static_cast<uint8_t>(random())});
    }
  }
  std::vector<SparseTerm> query;
  for (int i = 0; i < 10; ++i) {
    // Nine letters for eight terms, so i may be asked for without having postings. Ten draws from
    // nine letters repeat at least one.
    query.push_back({std::string(1, static_cast<char>('a' + random() % 9)),
                     static_cast<float>(static_cast<int>(random() % 2000) - 300) / 700});
  }
  std::map<uint32_t, double> sums;
  for (const SparseTerm& term : query) {
    for (const auto& [docno, code] : terms[term.term]) {
      // Floating-point sums depend on the order of addition. Contributions are added in query
      // order, and the scorer has to arrive at the same bits.
      sums[docno] = code / 255.0 * 8.0 * static_cast<double>(term.weight) + sums[docno];
    }
  }
  std::vector<SparseHit> expected;
  for (const auto& [docno, sum] : sums) {
    if (sum > 0) expected.push_back({identities[docno], sum, docno});
  }
  // The map yields the documents by docno, and the stable sort keeps that order where score and
  // identity are equal.
  std::stable_sort(expected.begin(), expected.end(), [](const SparseHit& a, const SparseHit& b) {
    return a.score != b.score ? a.score > b.score : a.identity < b.identity;
  });

  const ImpactLane lane = lane_of(identities, terms).value();
  for (const uint64_t k : {uint64_t{3}, uint64_t{600}, ~uint64_t{0}}) {
    const auto hits = impact::score_sparse(lane, query, k).value();
    ASSERT_EQ(hits.size(), std::min<uint64_t>(k, expected.size()));
    EXPECT_TRUE(std::equal(hits.begin(), hits.end(), expected.begin()));
  }
}

}  // namespace
}  // namespace korvel::index
