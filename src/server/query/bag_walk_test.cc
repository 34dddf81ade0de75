/*
 * Compares what TextSearch collects from a unit with PlainWalk, a slower second form of the same
 * walk that works on the unit's reader. Random queries over a random corpus must give the same
 * hits, counters and bound bit for bit, so a change to the order of steps or to the rounding of
 * bounds in one has to be made in the other. Apart from that, the documents left out are scored
 * one by one and held against omitted_bound.
 */
#include "server/query/bag_walk.h"

#include <cmath>
#include <limits>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "index/span_list.h"
#include "server/query/text_search.h"
#include "server/query/unit_statistics.h"
#include "server/testing/ranking_corpus.h"
#include "server/testing/unit_fixture.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server::query {
namespace {

using coordinator::ScoreMode;
using coordinator::UnitOutcome;
using coordinator::UnitQuery;
using index::NO_DOCUMENT;

constexpr double INFINITE = std::numeric_limits<double>::infinity();
// A sum of bounds is raised by this factor before it counts as too low, so that rounding in the
// additions cannot drop a document that just reaches the threshold.
constexpr double MARGIN = 1 + 0x1p-40;

// The walk by its definition: one docno at a time over plain cursors, with nothing remembered.
class PlainWalk {
 public:
  PlainWalk(const index::UnitReader& unit, const UnitQuery& plan, const index::PinnedStats& stats)
      : unit_(unit), plan_(plan), stats_(stats), pff_(plan.score_mode == ScoreMode::Bm25Pff) {
    std::vector<std::vector<Block>> blocks;
    double largest = 0;
    for (const std::string& term : plan.terms) {
      cursors_.push_back(unit.cursor(term).value());
      for (const Block& block : blocks.emplace_back(blocks_of(term))) {
        largest = std::max(largest, block.bound);
      }
    }
    // The quantum depends on the largest bound of all terms, hence the separate pass above. The
    // division may round down; the loop then raises the quantum until 254 steps cover that bound.
    if (largest > 0) quantum_ = largest / 254;
    while (quantum_ * 254 < largest) quantum_ = std::nextafter(quantum_, INFINITE);
    for (const std::vector<Block>& of_term : blocks) {
      index::SpanList& list = lists_.emplace_back();
      for (const Block& block : of_term) {
        // Rounds up, as a bound must not shrink: with a largest bound of 5.08 the quantum is about
        // 0.02, and a bound of 1.01 becomes 51 steps, or 1.02. The loop below adds a step if
        // rounding left the product too small.
        auto byte = uint32_t(std::min(std::ceil(block.bound / quantum_), 254.0));
        while (byte * quantum_ < block.bound) ++byte;
        list.entries.push_back({block.first, block.last, byte});
      }
    }
  }

  double score(uint32_t docno) const {
    if (!pff_) return index::score::bm25(unit_, docno, plan_.terms, stats_, {}).value();
    const auto sections = index::score::bm25pff(unit_, docno, plan_.terms, stats_, plan_.pff);
    return sections->empty() ? 0 : sections->front().score;
  }

  UnitOutcome run(const FilterSet* filter, double floor) {
    // Needs 64 bits, as step may return one more than NO_DOCUMENT, which would wrap to 0 in 32
    // bits and start the walk again.
    uint64_t target = 0;
    while (target < NO_DOCUMENT) target = step(uint32_t(target), filter, floor);
    if ((filter ? filter->len() : unit_.doc_count()) > outcome_.scored) omit(0);
    // A repeated term has its own cursor and list here and so counts once per copy, which BagWalk
    // gets by multiplying.
    for (size_t i = 0; i < cursors_.size(); ++i) {
      outcome_.frames_read += cursors_[i]->blocks_entered();
      outcome_.frames_skipped += lists_[i].entries.size() - cursors_[i]->blocks_entered();
    }
    return outcome_;
  }

 private:
  struct Block {
    uint32_t first;
    uint32_t last;
    double bound;
  };

  double term_bound(const std::string& term, uint32_t tf, uint32_t length, uint32_t region) const {
    const index::PffParams& p = plan_.pff;
    const double share = std::max(1 - p.ffbase, 0.0);
    // The most by which proximity can multiply a frequency. With w_immediate 2, w_sentence 1,
    // w_title 1 and an ffbase of 0.4 it is 3 * 0.6 + 0.4 + 0.6 = 2.8.
    const double factor =
        std::max((p.w_sentence + p.w_immediate) * share + p.ffbase, 1.0) + p.w_title * share;
    const double norm = pff_ ? index::score::length_norm(region, stats_.avg_passage_len, p.bm25)
                             : index::score::length_norm(length, stats_.avg_doc_len, {});
    return index::score::saturation(pff_ ? tf * factor : tf, norm, p.bm25) * *stats_.idf(term);
  }
  double posting_bound(const std::string& term, uint32_t tf, uint32_t docno) const {
    return term_bound(term, tf, unit_.doc_len(docno), unit_.min_span_len(docno));
  }

  std::vector<Block> blocks_of(const std::string& term) const {
    std::vector<Block> blocks;
    if (const auto stored = unit_.bound_blocks(term).value()) {
      for (const index::BoundBlock& block : *stored) {
        blocks.push_back({block.first_docno, block.last_docno,
                          term_bound(term, block.max_tf, block.min_doc_length, block.min_region)});
      }
      return blocks;
    }
    const std::vector<uint32_t> docnos = unit_.docnos(term).value();
    for (size_t i = 0; i < docnos.size(); ++i) {
      // Without stored blocks, 128 postings make one: 300 postings give blocks of 128, 128 and 44.
      // The lines below fill in the last docno and the bound.
      if (i % 128 == 0) blocks.push_back({docnos[i], 0, 0});
      blocks.back().last = docnos[i];
      blocks.back().bound = std::max(blocks.back().bound,
                                     posting_bound(term, *unit_.freq(term, docnos[i]), docnos[i]));
    }
    return blocks;
  }

  void omit(double bound) { outcome_.omitted_bound = std::max(outcome_.omitted_bound, bound); }

  uint64_t step(uint32_t t, const FilterSet* filter, double floor) {
    auto& hits = outcome_.hits;
    // Only a full list of k hits sets a threshold of its own; until then the floor alone counts.
    const double theta = hits.size() == plan_.k ? std::max(hits.back().score, floor) : floor;
    double sum = 0;
    uint32_t boundary = NO_DOCUMENT;
    for (const index::SpanList& list : lists_) {
      // Finds the first block that ends at or after t. The sum holds up to boundary, where the
      // first list changes: at t = 10 with blocks 5 to 20 and 15 to 30 only the first block
      // counts, and boundary is 14.
      const auto block =
          std::ranges::lower_bound(list.entries, t, {}, &index::SpanList::Entry::end);
      if (block == list.entries.end()) continue;
      if (t >= block->start) sum += block->value * quantum_;
      boundary = std::min(boundary, t < block->start ? block->start - 1 : block->end);
    }
    if (filter && filter->count_in(t, boundary) == 0) return uint64_t{boundary} + 1;
    if (sum * MARGIN < theta) {
      omit(sum);
      // Takes the longest of the lists, not their sum, since one document may be in several of
      // them.
      uint64_t most = 0;
      for (const auto& list : lists_) most = std::max(most, list.length_within(t, boundary));
      outcome_.skipped += most;
      return uint64_t{boundary} + 1;
    }
    uint32_t nearest = NO_DOCUMENT;
    for (const auto& cursor : cursors_) {
      EXPECT_TRUE(cursor->seek(t));
      nearest = std::min(nearest, cursor->doc());
    }
    if (nearest > t) return nearest;
    if (filter && !filter->contains(t)) return filter->seek(t + 1).value_or(NO_DOCUMENT);

    double bound = 0;
    for (size_t i = 0; i < cursors_.size(); ++i) {
      bound += posting_bound(plan_.terms[i], *cursors_[i]->freq_at(t), t);
    }
    if (pff_ && bound * MARGIN < theta) {
      omit(bound);
      ++outcome_.skipped;
      return t + 1;
    }
    ++outcome_.scored;
    hits.push_back({{}, *unit_.identity(t), score(t), t});
    index::sort_scored(hits);
    // Hits are added one at a time, so at most one has to go: the last, either as number k + 1 or
    // because it is below the floor.
    if (hits.size() > plan_.k || hits.back().score < floor) {
      omit(hits.back().score);
      hits.pop_back();
    }
    return t + 1;
  }

  const index::UnitReader& unit_;
  const UnitQuery& plan_;
  const index::PinnedStats& stats_;
  const bool pff_;
  std::vector<std::unique_ptr<index::PostingsCursor>> cursors_;
  std::vector<index::SpanList> lists_;
  double quantum_ = 1;
  UnitOutcome outcome_;
};

// Scores and bound are printed as hexadecimal floats, which lose no digits, so values that differ
// in a single bit give different texts.
std::string summary(const UnitOutcome& outcome) {
  std::string text = fmt::format(
      "scored {}, skipped {}, frames {} + {}, bound {:a}:", outcome.scored, outcome.skipped,
      outcome.frames_read, outcome.frames_skipped, outcome.omitted_bound);
  for (const auto& hit : outcome.hits) text += fmt::format(" {} {:a}", hit.docno, hit.score);
  return text;
}

class BagWalkTest : public storage::SharedStorageTest {
 protected:
  BagWalkTest() {
    fixture_.add_segment(documents_);
    fixture_.set_tail(documents_);
    opened_ = fixture_.open();
  }

  UnitOutcome collect(const QueryUnit& unit, const UnitQuery& plan, std::optional<double> floor) {
    const auto stats = resolve_unit_stats(opened_.sealed(), plan.terms).value();
    UnitFilter filter(unit, plan);
    const auto search = TextSearch::create(plan, stats, HitScope::Unit).value();
    return search->collect_unit_hits(unit, filter, floor).value();
  }

  // Has to stay ahead of random_ and documents_, which are initialized from it. The trace prints
  // it so that a failing corpus and its queries can be made again.
  const uint32_t seed_ = std::random_device()();
  std::mt19937 random_{seed_};
  const std::vector<index::IndexDocument> documents_ = ranking_corpus(seed_);
  UnitFixture fixture_{*db_};
  OpenUnits opened_;
};

TEST_F(BagWalkTest, CountsAsThePlainWalkAndBoundsAllThatItLeavesOut) {
  uint64_t frames_skipped = 0;
  for (size_t round = 0; round < 120 && !HasFailure(); ++round) {
    UnitQuery plan{.terms = random_words(documents_, 1 + random_() % 4, random_),
                   .score_mode = ScoreMode(random_() % 2),
                   .k = 1 + random_() % 12};
    for (size_t copies = random_() % 3 == 0 ? random_() % 8 : 0; copies > 0; --copies) {
      const size_t copied = random_() % plan.terms.size();
      plan.terms.push_back(plan.terms[copied]);
    }
    if (random_() % 5 == 0)
      plan.pff = {.bm25 = {}, .w_immediate = 2, .w_sentence = 1, .w_title = 1};
    if (random_() % 4 == 0) plan.filters.push_back({"shelf", "3"});
    if (random_() % 6 == 0) plan.filters.push_back({"rare", "yes"});
    const QueryUnit& unit = opened_.units[round % 2];
    const auto stats = resolve_unit_stats(opened_.sealed(), plan.terms).value();
    UnitFilter filter(unit, plan);
    const FilterSet* admitted = filter.doc_ids().value();

    // A floor that a tie must reach, as another unit with the same documents would set it.
    const UnitOutcome unfloored = collect(unit, plan, std::nullopt);
    std::optional<double> floor;
    if (random_() % 2 == 0 && !unfloored.hits.empty()) {
      floor = unfloored.hits[random_() % unfloored.hits.size()].score;
    }
    SCOPED_TRACE(fmt::format("seed {}, round {}, terms {}", seed_, round, spaced(plan.terms)));
    const UnitOutcome outcome = collect(unit, plan, floor);
    PlainWalk plain(unit.reader(), plan, stats);
    EXPECT_EQ(summary(outcome), summary(plain.run(admitted, floor.value_or(-INFINITE))));
    frames_skipped += outcome.frames_skipped;
    // The floor is the score of one of the hits, so that hit and its ties must stay while
    // everything lower goes.
    EXPECT_EQ(std::ssize(outcome.hits), std::ranges::count_if(unfloored.hits, [&](const auto& hit) {
                return hit.score >= floor.value_or(-INFINITE);
              }));

    // The tail numbers the same documents differently, and scores them much faster.
    const QueryUnit& tail = opened_.units.back();
    const PlainWalk scorer(tail.reader(), plan, stats);
    for (uint32_t docno = 0; docno < unit.doc_count(); ++docno) {
      if (admitted != nullptr && !admitted->contains(docno)) continue;
      if (std::ranges::count(outcome.hits, docno, &index::ScoredHit::docno) != 0) continue;
      const uint32_t in_tail = *tail.docno_of_identity(*unit.reader().identity(docno));
      ASSERT_LE(scorer.score(in_tail), outcome.omitted_bound) << docno;
    }
  }
  // Without a single frame passed over in all rounds, the comparison would say nothing about
  // skipping blocks.
  EXPECT_GT(frames_skipped, 0U);
}

TEST_F(BagWalkTest, SaysWhatItLeftOutWhenThereIsNothingToWalk) {
  for (const QueryUnit& unit : opened_.units) {
    const auto bound = [&](const UnitQuery& plan) {
      const UnitOutcome outcome = collect(unit, plan, std::nullopt);
      EXPECT_EQ(outcome.hits.size() + outcome.scored + outcome.frames_read, 0U);
      return outcome.omitted_bound;
    };
    EXPECT_EQ(bound({.terms = {"pump"}, .k = 0}), INFINITE);
    // No term is held, so the walk does not begin, but the unit's documents remain unscored and
    // their score is 0.
    EXPECT_EQ(bound({.terms = {"zeppelin"}, .k = 1}), 0);
    // The filter admits no document, so nothing was left out and the bound keeps its lowest value.
    // No frame is read either, because the filter is asked before a cursor moves.
    EXPECT_EQ(bound({.terms = {"pump"}, .k = 1, .filters = {{"shelf", "none"}}}), -INFINITE);
  }
}

}  // namespace
}  // namespace korvel::server::query
