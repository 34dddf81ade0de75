/*
 * Finds how much the documents from a given docno on can score at most, and up to which docno that
 * holds. prepare() takes each term's blocks as stored with the unit, or derives them from the
 * postings, and packs their bounds as multiples of one quantum, rounded up. range_from() then
 * moves a cursor forward through each term's list and adds up the bounds of the blocks it stands
 * in.
 */
#include "server/query/bound_lane.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace korvel::server::query {
namespace {

constexpr uint32_t STEPS = 254;
// One above STEPS on purpose: where quantize() has to add a step to 254 it arrives here, which
// decodes to infinity and so is still not below the bound.
constexpr uint32_t UNBOUNDED = 255;
constexpr double INFINITE = std::numeric_limits<double>::infinity();

struct Block {
  uint32_t first;
  uint32_t last;
  double bound;
};

// For a unit that stores no bounds.
IndexResult<std::vector<Block>> bound_postings(const ScoringTerms& terms, const TermBound& bound,
                                               const index::UnitReader& unit,
                                               const HeldTerm& term) {
  const auto lengths = terms.bound_lengths(unit.lengths());
  KORVEL_TRY(cursor, unit.cursor(terms.probes[term.index].term()));
  std::vector<Block> blocks;
  for (uint64_t posting = 0; cursor->doc() != index::NO_DOCUMENT; ++posting) {
    const uint32_t docno = cursor->doc();
    const double most = bound(term.idf, cursor->freq(), lengths[docno]);
    // Posting 0 opens the first block, so blocks.back() exists below.
    if (posting % index::POSTINGS_PER_BLOCK == 0) blocks.push_back({docno, docno, most});
    blocks.back().last = docno;
    blocks.back().bound = std::max(blocks.back().bound, most);
    KORVEL_TRY_VOID(cursor->seek(docno + 1));
  }
  return blocks;
}

IndexResult<std::vector<Block>> bound_term(const ScoringTerms& terms, const TermBound& bound,
                                           const index::UnitReader& unit, const HeldTerm& term) {
  KORVEL_TRY(stored, unit.bound_blocks(terms.probes[term.index].term()));
  if (!stored) return bound_postings(terms, bound, unit, term);
  std::vector<Block> blocks;
  blocks.reserve(stored->size());
  for (const index::BoundBlock& block : *stored) {
    // Pairs the highest frequency with the shortest length, though they may come from different
    // documents: the bound may be too high, but not too low.
    const uint32_t length = terms.proximity ? block.min_region : block.min_doc_length;
    blocks.push_back({block.first_docno, block.last_docno, bound(term.idf, block.max_tf, length)});
  }
  return blocks;
}

// The smallest step of which STEPS reach the largest bound.
double quantum_for(double largest) {
  // Without a positive finite bound any step will do, but it must not be 0, as quantize() divides
  // by it.
  if (largest <= 0) return 1;
  const double quantum = largest / STEPS;
  // A largest bound of 12.7 gives a step of 0.05. If rounding leaves 254 steps short of the bound,
  // the next larger double is taken.
  return quantum * STEPS < largest ? std::nextafter(quantum, INFINITE) : quantum;
}

// Never decodes to less than the bound, however the division rounds.
uint32_t quantize(double bound, double quantum) {
  if (!std::isfinite(bound) || bound < 0) return UNBOUNDED;
  // With a quantum of 0.5, a bound of 1.2 is 2.4 steps, becomes 3 and decodes to 1.5.
  const auto steps = static_cast<uint32_t>(std::min<double>(std::ceil(bound / quantum), STEPS));
  return steps * quantum < bound ? steps + 1 : steps;
}

}  // namespace

TermBound::TermBound(const ScoringTerms& terms, const index::PffParams& pff) : terms_(terms) {
  if (!terms.proximity) return;
  const double credit_share = std::max(1 - pff.ffbase, 0.0);
  const double nearness = std::max({pff.w_immediate, pff.w_close, pff.w_near, 0.0});
  // Negative weights count as 0, so they can't lower the maximum. With ffbase 0.2, a sentence
  // weight of 1, a best nearness of 0.5 and a title weight of 1 this is 1.5 * 0.8 + 0.2 + 0.8 =
  // 2.2.
  proximity_factor_ =
      std::max((std::max(pff.w_sentence, 0.0) + nearness) * credit_share + pff.ffbase, 1.0) +
      std::max(pff.w_title, 0.0) * credit_share;
}

IndexResult<BoundLane> BoundLane::prepare(const ScoringTerms& terms, const TermBound& bound,
                                          const QueryUnit& unit, std::span<const HeldTerm> held) {
  // All blocks are collected before any is packed, because the quantum depends on the largest
  // bound of all terms.
  std::vector<std::vector<Block>> blocks_by_term;
  blocks_by_term.reserve(held.size());
  double largest = 0;
  for (const HeldTerm& term : held) {
    KORVEL_TRY(blocks, bound_term(terms, bound, unit.reader(), term));
    for (const Block& block : blocks) {
      // An infinite bound would make the quantum infinite too; quantize() gives it UNBOUNDED
      // instead.
      if (std::isfinite(block.bound)) largest = std::max(largest, block.bound);
    }
    blocks_by_term.push_back(std::move(blocks));
  }

  BoundLane lane;
  lane.quantum_ = quantum_for(largest);
  lane.order_ = terms.order_with_copies(held);
  lane.lists_.reserve(held.size());
  for (const std::vector<Block>& blocks : blocks_by_term) {
    auto& entries = lane.lists_.emplace_back().entries;
    entries.reserve(blocks.size());
    for (const Block& block : blocks) {
      entries.push_back({block.first, block.last, quantize(block.bound, lane.quantum_)});
    }
  }
  return lane;
}

BoundLane::Range BoundLane::range_from(uint32_t docno) {
  Range range{.bound = 0, .last = index::NO_DOCUMENT};
  bounds_.clear();
  for (index::SpanList& list : lists_) {
    double bound = 0;
    // Blocks passed here are not visited again, hence docnos must not fall from call to call.
    while (list.cursor < list.entries.size() && list.entries[list.cursor].end < docno) {
      ++list.cursor;
    }
    if (list.cursor < list.entries.size()) {
      const index::SpanList::Entry& block = list.entries[list.cursor];
      // In a gap the term adds nothing until its next block: asked for docno 5 before a block 10
      // to 20, the range ends at 9.
      if (docno < block.start) {
        range.last = std::min(range.last, block.start - 1);
      } else {
        bound = block.value == UNBOUNDED ? INFINITE : block.value * quantum_;
        range.last = std::min(range.last, block.end);
      }
    }
    // Floating-point sums depend on their order, so where order_ gives one, the bounds are set
    // aside and added in it below.
    if (order_.empty()) {
      range.bound += bound;
    } else {
      bounds_.push_back(bound);
    }
  }
  for (const uint32_t place : order_) range.bound += bounds_[place];
  return range;
}

uint64_t BoundLane::documents_within(uint32_t first, uint32_t last) const {
  uint64_t most = 0;
  // The longest list, not the sum, as a document with several terms would be counted once for
  // each.
  for (const index::SpanList& list : lists_) most = std::max(most, list.length_within(first, last));
  return most;
}

}  // namespace korvel::server::query
