/*
 * Checks lexical scores against values worked out by hand and, for the proximity variant, against
 * a slow reference that compares occurrences pair by pair on random texts. The scoring tests build
 * a small segment, take its statistics, wrap it in a MemoryUnitReader and score by docno, changing
 * single statistics or weights to reach the edge cases. Two tests guard the running time of the
 * proximity scorer; they set no limit themselves, so a slow scorer shows only in how long they
 * run. The order of hits and the block estimate of SpanList come last.
 */
#include "index/score.h"

#include <cmath>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "index/index_segment.h"
#include "index/span_list.h"

namespace korvel::index {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The identities ascend with the index, so the builder's sort leaves the order alone and a text's
// index is also its docno. The tests rely on that.
IndexSegment segment_of(const std::vector<std::string>& texts) {
  std::vector<IndexDocument> docs(texts.size());
  for (size_t i = 0; i < texts.size(); ++i) {
    docs[i].text = texts[i];
    docs[i].identity = {1, i};
  }
  return SegmentBuilder::build(std::move(docs), 4);
}

// Needs at least one document, since both averages are quotients. A term that the segment lacks
// still gets an entry, which keeps idf from failing on it.
PinnedStats stats_of(const IndexSegment& segment, const std::vector<std::string>& terms) {
  const IndexSegmentStats stats = segment_stats(segment);
  PinnedStats pinned;
  pinned.doc_count = stats.doc_count;
  pinned.avg_doc_len = static_cast<double>(stats.total_len) / static_cast<double>(stats.doc_count);
  pinned.avg_passage_len =
      static_cast<double>(stats.sections.length_sum) / static_cast<double>(stats.sections.count);
  for (const std::string& term : terms) pinned.dfs[term] = segment.postings.doc_freq(term);
  return pinned;
}

TEST(PinnedStats, Idf) {
  PinnedStats stats{
      .doc_count = 10, .avg_doc_len = 0, .avg_passage_len = 0, .dfs = {{"a", 10}, {"b", 0}}};
  // With N = 10 and df = 10, (N - df + 0.5) / (df + 0.5) is 0.5 / 10.5; the 1 added inside the
  // logarithm keeps the idf of a term found in every document above zero.
  EXPECT_DOUBLE_EQ(stats.idf("a").value(), std::log(1 + 0.5 / 10.5));
  stats.doc_count = 0;
  // Without documents the quotient is 0.5 / 0.5, so the result is log 2 rather than a division by
  // zero.
  EXPECT_DOUBLE_EQ(stats.idf("b").value(), std::log(2.0));
  EXPECT_EQ(
      stats.idf("c").error().message(),
      "unresolved statistic for term c: statistics are pushed down with the work, never looked "
      "up (R-008)");
}

TEST(Bm25, SumsSaturatedFrequencies) {
  const std::vector<std::string> terms = {"pump", "valve"};
  const IndexSegment segment = segment_of({"pump pump seal", "valve", "seal"});
  const MemoryUnitReader unit(segment);
  const PinnedStats stats = stats_of(segment, terms);

  const double average = 5.0 / 3;
  // Document 0 has 3 tokens against an average of 5/3, a ratio of 1.8, so the norm is 1.2 * (0.25
  // + 1.35) = 1.92.
  const double norm = 1.2 * (0.25 + 0.75 * 3 / average);
  // Each of the two terms is in one of three documents: (3 - 1 + 0.5) / (1 + 0.5).
  const double idf = std::log(1 + 2.5 / 1.5);
  EXPECT_DOUBLE_EQ(score::bm25(unit, 0, terms, stats, {}).value(), idf * 2.2 * 2 / (2 + norm));
  EXPECT_EQ(score::bm25(unit, 2, terms, stats, {}), 0.0);
  // One frequency for two terms: only "pump" is scored. The results still agree, because "valve"
  // does not occur in document 0 and adds 0 to the full sum.
  EXPECT_EQ(score::bm25_with_tfs(unit, 0, terms, std::vector<uint32_t>{2}, stats, {}),
            score::bm25(unit, 0, terms, stats, {}));

  PinnedStats unknown = stats;
  unknown.avg_doc_len = 0;
  // Document 1 has one token, so with an average of 1 its norm is exactly k1 = 1.2, and a single
  // occurrence saturates to 2.2 / (1 + 1.2) = 1.
  EXPECT_DOUBLE_EQ(score::bm25(unit, 1, terms, unknown, {}).value(), idf * 2.2 / 2.2)
      << "an unknown average counts as 1";
  unknown.dfs.erase("valve");
  EXPECT_FALSE(score::bm25(unit, 0, terms, unknown, {}))
      << "a missing statistic fails documents without the term too";
}

// The definition, comparing every occurrence with every other.
double naive_frequency(size_t term, const std::vector<std::vector<uint32_t>>& positions,
                       const std::vector<bool>& common, std::span<const StructureSpan> spans,
                       uint32_t section, const PffParams& params) {
  // The section must have a body. Those returned by the scorer do, as a query term occurs in them.
  const PositionRange body = *spans[section].body;
  const auto inside = [&](size_t i) {
    std::vector<uint32_t> kept;
    for (const uint32_t p : positions[i]) {
      if (body.contains(p)) kept.push_back(p);
    }
    return kept;
  };
  const auto own = inside(term);
  const auto tf = static_cast<double>(own.size());
  // A common term counts with its plain frequency: it neither earns credit from partners nor, by
  // the check in the loop below, gives any.
  if (own.empty() || common[term]) return tf;
  bool in_title = false;
  std::vector<std::vector<uint32_t>> present;
  for (size_t i = 0; i < positions.size(); ++i) {
    // Only the term's own index is skipped, not its text. A second copy of the same term is
    // therefore a partner, at distance 0 from each occurrence.
    if (i == term || common[i]) continue;
    // Climbs from the section to the document's span, so the headings of enclosing sections count
    // too. A partner in a heading earns title credit even if it is absent from the body.
    for (std::optional<uint32_t> at = section; at; at = spans[*at].parent) {
      for (const uint32_t p : positions[i]) {
        in_title |= spans[*at].heading && spans[*at].heading->contains(p);
      }
    }
    if (!inside(i).empty()) present.push_back(inside(i));
  }
  const double base = in_title ? params.w_title * (1 - params.ffbase) * tf : 0;
  // Without a partner in the body the whole frequency counts, not just the ffbase share, so a
  // query of one term scores as plain BM25 over sections.
  if (present.empty()) return base + tf;
  double sum = 0;
  for (const uint32_t u : own) {
    double total = 0;
    for (const auto& partner : present) {
      // Lists in `present` are never empty, so this start value is always replaced by a real
      // distance.
      uint32_t nearest = ~0u;
      bool shares_sentence = false;
      for (const uint32_t x : partner) {
        nearest = std::min(nearest, u > x ? u - x : x - u);
        // Any occurrence of the partner in the same sentence earns the extra credit, not only the
        // nearest one.
        for (const StructureSpan& span : spans) {
          shares_sentence |=
              span.is(StructureKind::Sentence) && span.body->contains(u) && span.body->contains(x);
        }
      }
      // The limits 2, 8 and 40 repeat the defaults of PffParams and must change along with them;
      // the tests that call this vary only the weights.
      double weight = nearest <= 2    ? params.w_immediate
                      : nearest <= 8  ? params.w_close
                      : nearest <= 40 ? params.w_near
                                      : 0;
      if (params.w_sentence != 0 && shares_sentence) weight += params.w_sentence;
      total += weight;
    }
    // Averages over the partners present. One at distance 2 and one at distance 10 give (1.0 +
    // 0.2) / 2 = 0.6, so a single occurrence counts 0.6 * 0.6 + 0.4 = 0.76 with the default
    // weights.
    sum += total / static_cast<double>(present.size());
  }
  // The result is compared for exact equality, so the grouping and order of these operations
  // matter; an algebraically equal form could differ in the last bit.
  return base + (sum * (1 - params.ffbase) + tf * params.ffbase);
}

TEST(Bm25Pff, AgreesWithTheDefinition) {
  // A new seed on each run; the trace prints it with a failure so that the texts can be generated
  // again.
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  // The first four entries are the query terms, which the draws below rely on. The rest are
  // filler, sentence ends, and headings that themselves contain terms.
  const std::vector<std::string> words = {"a",
                                          "b",
                                          "c",
                                          "d",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x",
                                          "x.",
                                          "x.",
                                          "x\n\n# a x\n",
                                          "x\n\n## c\n"};
  std::vector<std::string> texts(40);
  for (std::string& text : texts) {
    // A term is kept once in `rarity` draws: 1 keeps them all, 12 turns eleven of twelve into
    // filler. Texts thus range from dense to sparse, and a count of 0 gives an empty one.
    const size_t rarity = 1 + random() % 12;
    for (size_t count = random() % 400; count > 0; --count) {
      const size_t word = random() % words.size();
      text += word < 4 && random() % rarity != 0 ? "x" : words[word];
      text += ' ';
    }
  }
  const IndexSegment segment = segment_of(texts);
  const MemoryUnitReader unit(segment);
  PinnedStats stats = stats_of(segment, std::vector<std::string>{"a", "b", "c", "d"});
  // Sets both sides of the maxdf limit of 0.35: 36 of 100 documents make "d" common, while 35 of
  // 100 just meet the limit and leave the others rare.
  stats.doc_count = 100;
  stats.dfs["d"] = 36;
  for (const char* rare : {"a", "b", "c"}) stats.dfs[rare] = 35;

  std::vector<std::string> many_copies(25);
  for (std::string& term : many_copies) term = words[random() % 4];

  struct Case {
    std::vector<std::string> terms;
    double w_sentence = 0;
    double w_title = 0;
  };
  // "a" stands here twice, so each copy is a partner of the other, and "d" is the common term.
  const std::vector<std::string> few = {"b", "a", "c", "d", "a"};
  for (const auto& [terms, w_sentence, w_title] :
       {Case{few}, Case{few, 0.3, 0.5}, Case{many_copies}, Case{many_copies, 0.3, 0.5}}) {
    PffParams params;
    params.w_sentence = w_sentence;
    params.w_title = w_title;
    for (uint32_t docno = 0; docno < texts.size(); ++docno) {
      std::vector<std::vector<uint32_t>> positions;
      for (const std::string& term : terms) {
        const auto found = segment.postings.positions(term, docno);
        positions.emplace_back(found.begin(), found.end());
      }
      std::vector<bool> common;
      for (const std::string& term : terms) common.push_back(term == "d");
      const auto spans = segment.structure.spans_of(docno);
      const auto sections = score::bm25pff(unit, docno, terms, stats, params);
      ASSERT_TRUE(sections);
      for (size_t i = 0; i < sections->size(); ++i) {
        const ScoredSection& section = (*sections)[i];
        // The order is strict, with ties broken by section index, so no section can appear twice.
        if (i > 0) {
          const ScoredSection& better = (*sections)[i - 1];
          ASSERT_TRUE(better.score > section.score ||
                      (better.score == section.score && better.section < section.section));
        }
        // Both ends are inclusive: a body from 3 to 7 has 5 tokens.
        const double length = section.last - section.first + 1;
        double expected = 0;
        for (size_t t = 0; t < terms.size(); ++t) {
          // The proximity frequency takes the place of the term frequency in BM25, with the
          // average passage length in the norm. Terms are added in query order, repeated ones each
          // time, as equality is exact.
          const double q = naive_frequency(t, positions, common, spans, section.section, params);
          const double norm = score::length_norm(length, stats.avg_passage_len, params.bm25);
          expected += score::saturation(q, norm, params.bm25) * stats.idf(terms[t]).value();
        }
        ASSERT_EQ(section.score, expected)
            << "document " << docno << ", section " << section.section;
      }
      // Counts the sections with an occurrence in their body, common terms included. Together with
      // the strict order above, the equal count shows that none was left out.
      size_t matching = 0;
      for (const StructureSpan& span : spans) {
        bool matches = false;
        for (const auto& list : positions) {
          for (const uint32_t p : list) {
            matches |= span.is(StructureKind::Section) && span.body && span.body->contains(p);
          }
        }
        matching += matches;
      }
      ASSERT_EQ(sections->size(), matching);
    }
  }
}

// Every occurrence shares its sentence with all others: comparing them in pairs would take minutes.
TEST(Bm25Pff, TakesLinearTimeOnATextWithoutFullStops) {
  std::string text = "c ";
  for (int i = 0; i < 200'000; ++i) text += "a b ";
  // The two extra documents keep each term in one of three, a share of 0.33 and below maxdf. As
  // common terms they would skip the proximity work that this test is about.
  const IndexSegment segment = segment_of({text, "x", "x"});
  const MemoryUnitReader unit(segment);
  const std::vector<std::string> terms = {"a", "b", "c"};
  PffParams params;
  const PinnedStats stats = stats_of(segment, terms);
  const double plain = score::bm25pff(unit, 0, terms, stats, params).value().front().score;
  params.w_sentence = 0.5;
  EXPECT_GT(score::bm25pff(unit, 0, terms, stats, params).value().front().score, plain);
}

// Comparing the copies of each occurrence in pairs would take hours.
TEST(Bm25Pff, TakesRepeatedTermsTogether) {
  std::string text;
  for (int i = 0; i < 200; ++i) text += "a x x b x x x x x x c ";
  const IndexSegment segment = segment_of({text, "x", "x"});
  std::vector<std::string> terms;
  // Makes 20,000 query terms, half of them copies of "a", over only 600 occurrences in the text.
  for (int i = 0; i < 5'000; ++i) terms.insert(terms.end(), {"a", "b", "c", "a"});
  const PinnedStats stats = stats_of(segment, terms);
  EXPECT_TRUE(score::bm25pff(MemoryUnitReader(segment), 0, terms, stats, {}));
}

TEST(Bm25Pff, TopScore) {
  const IndexSegment segment = segment_of({"a b", "c"});
  const MemoryUnitReader unit(segment);
  const std::vector<std::string> terms = {"a"};
  const PinnedStats stats = stats_of(segment, terms);
  const std::vector<uint32_t> found = {1};
  const std::vector<std::span<const uint32_t>> positions = {found};
  EXPECT_GT(score::pff_top_score(unit, 0, terms, positions, stats, {}).value(), 0);
  // One empty list for the one term: no section is scored, which gives 0 and not an error.
  const std::vector<std::span<const uint32_t>> none(1);
  EXPECT_EQ(score::pff_top_score(unit, 1, terms, none, stats, {}), 0.0);
  // "z" has no document frequency, and that fails the call although positions were passed for it.
  EXPECT_FALSE(score::pff_top_score(unit, 0, std::vector<std::string>{"z"}, positions, stats, {}));
}

TEST(SortScored, IsATotalOrder) {
  const auto hit = [](double score, DocVersionId identity, std::optional<uint32_t> section,
                      uint32_t docno) {
    ScoredHit made{.passages = {}, .identity = identity, .score = score, .docno = docno};
    if (section) made.passages.push_back({{}, score, *section, 1, 2});
    return made;
  };
  // Each docno is the expected rank. The zeros show the total order: 0.0 stands before -0.0
  // although its identity is the larger. The hits of score 2 are told apart by identity, then by
  // having no section, then by the lower section.
  std::vector<ScoredHit> hits = {hit(-0.0, {0, 0}, {}, 7),    hit(0.0, {9, 9}, {}, 6),
                                 hit(2, {2, 0}, 5, 5),        hit(2, {2, 0}, {}, 3),
                                 hit(2, {2, 0}, 1, 4),        hit(2, {1, 9}, 8, 2),
                                 hit(INFINITY, {3, 0}, {}, 1)};
  sort_scored(hits);
  std::vector<uint32_t> docnos;
  for (const ScoredHit& sorted : hits) docnos.push_back(sorted.docno);
  EXPECT_THAT(docnos, ElementsAre(1, 2, 3, 4, 5, 6, 7));
}

TEST(SpanList, CountsBlocksInsideARange) {
  SpanList list;
  // By docnos the blocks span 6, 291, 2, 598 and 2; the second and fourth are cut to the block
  // size of 128.
  list.entries = {{0, 5, 1}, {10, 300, 1}, {301, 302, 1}, {303, 900, 1}, {901, 902, 1}};
  // The first block starts before 6 and is skipped, though it ends inside the range's upper limit.
  EXPECT_EQ(list.length_within(6, 302), 128u + 2);
  EXPECT_EQ(list.length_within(0, 899), 6u + 128 + 2) << "stops at the first block past the end";
  list.cursor = 2;
  EXPECT_EQ(list.length_within(0, 302), 2u);
}

}  // namespace
}  // namespace korvel::index
