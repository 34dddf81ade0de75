// The occurrences of all terms stand in one list by position, so the partners of each are found by
// walking outwards from it as far as they earn anything, rather than by comparing all pairs.
#include "index/proximity_scorer.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/assert.h"
#include "base/result.h"
#include "base/total_order.h"

namespace korvel::index {

namespace {

using Positions = std::span<const uint32_t>;

// The distance of a neighbour known only by sharing the sentence. As the largest value it gives
// way to any distance met later.
constexpr uint32_t OUT_OF_REACH = ~uint32_t{0};

Positions within(Positions positions, const PositionRange& range) {
  const auto first = std::lower_bound(positions.begin(), positions.end(), range.first);
  const auto last = std::upper_bound(first, positions.end(), range.last);
  return {first, last};
}

}  // namespace

std::expected<ProximityScorer, IndexError> ProximityScorer::create(
    std::span<const std::string> terms, const PinnedStats& stats, const PffParams& params) {
  ProximityScorer scorer(params, stats.avg_passage_len > 0
                                     ? stats.avg_passage_len
                                     : score::average_length(stats.avg_doc_len));
  scorer.terms_.reserve(terms.size());
  // Leads from a term to its latest copy, so that a further copy is linked without a walk along
  // the chain. The views point into terms, which outlives the map.
  std::map<std::string_view, uint32_t> last_copies;
  for (const std::string& term : terms) {
    KORVEL_TRY(idf, stats.idf(term));
    const auto df = static_cast<double>(stats.dfs.find(term)->second);
    const bool common =
        stats.doc_count > 0 && df / static_cast<double>(stats.doc_count) > params.maxdf;
    const auto index = static_cast<uint32_t>(scorer.terms_.size());
    scorer.terms_.push_back({.idf = idf, .common = common});
    scorer.copies_.push_back({.first = index});
    const auto [last, is_first] = last_copies.try_emplace(term, index);
    // The query a b a a gives the copies 0, 2 and 3 of a the same first, 0, and chains them 0 to 2
    // to 3; terms_[0].copies becomes 3.
    if (!is_first) scorer.append_copy(std::exchange(last->second, index), index);
  }
  scorer.marks_.resize(terms.size());
  return scorer;
}

// A copy has a higher index than the one it is linked to, so no link ever leads to 0 and that
// value is free to mark the end of the chain.
void ProximityScorer::append_copy(uint32_t last, uint32_t copy) {
  copies_[copy].first = copies_[last].first;
  copies_[last].next = copy;
  ++terms_[copies_[copy].first].copies;
}

std::expected<std::span<const ScoredSection>, IndexError> ProximityScorer::score(
    const UnitReader& unit, uint32_t docno, score::TermPositions positions) {
  KORVEL_TRY_ASSIGN(spans_, params_.w_sentence != 0 ? unit.spans_of(docno, span_buffer_)
                                                    : unit.sections_of(docno, span_buffer_));
  sentences_.clear();
  if (params_.w_sentence != 0) {
    for (const StructureSpan& span : spans_) {
      if (span.is(StructureKind::Sentence) && span.body) sentences_.push_back(*span.body);
    }
  }
  collect_occurrences(positions);

  sections_.clear();
  for (uint32_t i = 0; i < spans_.size(); ++i) {
    if (!spans_[i].is(StructureKind::Section)) continue;
    if (const auto score = score_section(i)) {
      sections_.push_back({{}, *score, i, spans_[i].body->first, spans_[i].body->last});
    }
  }
  // The section index settles equal scores, so the order is fixed without a stable sort, which may
  // allocate a buffer. Comparing integer keys keeps the order consistent for whatever value a
  // score has.
  std::sort(sections_.begin(), sections_.end(), [](const ScoredSection& a, const ScoredSection& b) {
    const int64_t score_a = base::total_order_key(a.score);
    const int64_t score_b = base::total_order_key(b.score);
    return score_a != score_b ? score_a > score_b : a.section < b.section;
  });
  return sections_;
}

// The document is its own section here, so all occurrences count and no part of them has to be
// searched for. The assertion is needed because neither sentences nor headings are gathered on
// this path.
double ProximityScorer::score_undivided(uint32_t length, score::TermPositions positions) {
  KORVEL_ASSERT(params_.w_sentence == 0 && params_.w_title == 0, "structures earn no credit");
  collect_occurrences(positions);
  return score_occurrences(occurrences_, length);
}

void ProximityScorer::collect_occurrences(score::TermPositions positions) {
  occurrences_.clear();
  for (uint32_t i = 0; i < terms_.size(); ++i) {
    // Later copies would only bring the same positions again; score_occurrences() reaches them
    // through the chain instead.
    if (copies_[i].first != i) continue;
    terms_[i].in_document = positions[i];
    for (const uint32_t position : positions[i]) occurrences_.push_back({position, i});
  }
  if (terms_.size() > 1) std::ranges::sort(occurrences_, {}, &Occurrence::position);
}

// Nothing when the section holds none of the terms.
std::optional<double> ProximityScorer::score_section(uint32_t index) {
  const StructureSpan& span = spans_[index];
  if (!span.body || span.body->length() == 0) return std::nullopt;
  const auto first =
      std::ranges::lower_bound(occurrences_, span.body->first, {}, &Occurrence::position);
  const auto last = std::ranges::upper_bound(first, occurrences_.end(), span.body->last, {},
                                             &Occurrence::position);
  if (first == last) return std::nullopt;
  if (params_.w_title != 0) collect_headings(index);
  return score_occurrences({first, last}, span.body->length());
}

double ProximityScorer::score_occurrences(std::span<const Occurrence> occurrences,
                                          uint32_t length) {
  present_.clear();
  partner_count_ = 0;
  for (const Occurrence& occurrence : occurrences) {
    Term& term = terms_[occurrence.term];
    // A frequency of 0 marks the first sight of a term in this section, which relies on the reset
    // at the end of the previous call. All copies count as partners at once: the query a a b with
    // both terms present and not common gives 3.
    if (term.frequency == 0) {
      for_each_copy(occurrence.term, [&](uint32_t copy) { marks_.add(copy); });
      if (!term.common) partner_count_ += term.copies;
    }
    ++term.frequency;
  }
  // Draining yields the terms in the order of the query, so the sum below adds them in that order
  // and rounds alike, wherever they stand in the section.
  marks_.drain([&](uint32_t term) { present_.push_back(term); });
  if (partner_count_ > 1) add_credits(occurrences);

  const double norm = score::length_norm(length, average_length_, params_.bm25);
  double sum = 0;
  for (const uint32_t i : present_) {
    sum += score::saturation(adjusted_frequency(i), norm, params_.bm25) * terms_[i].idf;
  }
  // Only the terms seen here are put back to 0, so the absent terms of a long query cost no work.
  for (const uint32_t i : present_) {
    terms_[i].frequency = 0;
    terms_[i].credit = 0;
  }
  return sum;
}

void ProximityScorer::collect_headings(uint32_t index) {
  headings_.clear();
  while (true) {
    const StructureSpan& span = spans_[index];
    if (span.heading) headings_.push_back(*span.heading);
    // A stored span may claim any parent; going down only keeps the walk finite.
    if (!span.parent || *span.parent >= index) return;
    index = *span.parent;
  }
}

bool ProximityScorer::occurs_in_headings(const Term& term) const {
  return std::any_of(headings_.begin(), headings_.end(), [&](const PositionRange& heading) {
    return !within(term.in_document, heading).empty();
  });
}

// The term's frequency in the section, with the credit of partners close by.
double ProximityScorer::adjusted_frequency(size_t index) const {
  const Term& term = terms_[index];
  // Frequency and document positions stand with the first copy only. The credit stands with each
  // copy, since each leaves itself out of its sum.
  const Term& first = terms_[copies_[index].first];
  if (term.common) return first.frequency;

  double base = 0;
  if (params_.w_title != 0) {
    // The loop goes through the copies too, so another copy of the same term in the headings is
    // enough. One hit settles it, as the credit does not grow with more.
    for (size_t i = 0; i < terms_.size(); ++i) {
      if (i == index || terms_[i].common || !occurs_in_headings(terms_[copies_[i].first])) {
        continue;
      }
      base = params_.w_title * std::max(1 - params_.ffbase, 0.0) * first.frequency;
      break;
    }
  }
  // The term is the only partner, so add_credits() has not run and its credit is 0. The formula
  // below would then keep no more than the ffbase share.
  if (partner_count_ == 1) return base + first.frequency;
  return base + (term.credit * (1 - params_.ffbase) + first.frequency * params_.ffbase);
}

// Gives every occurrence in the section the mean of what the other terms earn there. Those out of
// reach earn nothing, and the rest add up in the order of the terms.
void ProximityScorer::add_credits(std::span<const Occurrence> occurrences) {
  const uint32_t reach = std::max({params_.immediate, params_.close, params_.near});
  const auto first = occurrences.begin();
  const auto last = occurrences.end();
  std::optional<PositionRange> sentence;
  sentence_terms_.clear();
  for (auto at = first; at != last; ++at) {
    if (terms_[at->term].common) continue;
    // Occurrences ascend, so those of one sentence follow each other and its terms are collected
    // again only when the sentence changes.
    if (const auto own = sentence_of(at->position); own != sentence) {
      sentence = own;
      collect_sentence_terms(occurrences, sentence);
    }
    neighbours_.clear();
    // The other copies of the term stand at this very position, at distance 0. meet() passes over
    // the term's own occurrences, so this entry keeps its distance.
    if (terms_[at->term].copies > 1) neighbours_.push_back({at->term, 0, sentence.has_value()});
    // The terms of the sentence enter first, out of reach, and the walk then only shortens their
    // distance. A term that the walk has to add is therefore outside the sentence.
    for (const uint32_t term : sentence_terms_) {
      if (term != at->term) neighbours_.push_back({term, OUT_OF_REACH, true});
    }
    // Tells whether to walk on. Distances grow outwards, so the first one beyond the reach ends
    // that direction: from position 10 with a reach of 5, occurrences at 7 and 12 are met at 3 and
    // 2, and one at 30 ends the walk.
    const auto meet = [&](const Occurrence& other, uint32_t distance) {
      if (distance > reach) return false;
      if (other.term == at->term || terms_[other.term].common) return true;
      const auto known = std::ranges::find(neighbours_, other.term, &Neighbour::term);
      if (known == neighbours_.end()) {
        neighbours_.push_back({other.term, distance, false});
      } else {
        known->distance = std::min(known->distance, distance);
      }
      return true;
    };
    for (auto i = at; i != first && meet(i[-1], at->position - i[-1].position); --i) {
    }
    for (auto i = at + 1; i != last && meet(*i, i->position - at->position); ++i) {
    }
    add_credit(at->term);
  }
}

// The mean of what the neighbours earn at an occurrence of the term, added up in the order of the
// terms. Each copy of the term leaves itself out. These sums differ in their rounding at most, and
// two that are equal stay so: only the different ones are carried on.
void ProximityScorer::add_credit(uint32_t term) {
  for (const Neighbour& neighbour : neighbours_) {
    const double credit = credit_of(neighbour);
    for_each_copy(neighbour.term, [&](uint32_t copy) {
      copies_[copy].addend = credit;
      marks_.add(copy);
    });
  }
  // Partners that are no neighbours here earn nothing but still count in the mean. This is not 0,
  // since credits are asked for only with more than one partner.
  const auto others = static_cast<double>(partner_count_ - 1);
  double all = 0;
  sums_.clear();
  left_out_.clear();
  marks_.drain([&](uint32_t copy) {
    const double credit = copies_[copy].addend;
    // Each of sums_ leaves out a copy of the term: it starts as the total before that copy and
    // takes up the credits after it. With credits 1, 0.5 and 1 for the query a b a, the first
    // copy's sum starts at 0 and grows to 0.5 + 1 = 1.5. The second copy would start at 1 + 0.5 =
    // 1.5, finds that sum and shares it. Both earn 1.5 / 2 = 0.75.
    for (double& sum : sums_) sum += credit;
    if (copies_[copy].first == term) {
      const auto equal = std::ranges::find(sums_, all);
      left_out_.push_back({copy, static_cast<size_t>(equal - sums_.begin())});
      if (equal == sums_.end()) sums_.push_back(all);
    }
    all += credit;
  });
  // A term with a single copy is not among its own neighbours, so nothing has to be left out of
  // the total.
  if (left_out_.empty()) terms_[term].credit += all / others;
  for (const auto& [copy, sum] : left_out_) terms_[copy].credit += sums_[sum] / others;
}

// Once a sentence, not once an occurrence: a text without full stops is one long sentence.
void ProximityScorer::collect_sentence_terms(std::span<const Occurrence> occurrences,
                                             const std::optional<PositionRange>& sentence) {
  sentence_terms_.clear();
  if (!sentence) return;
  // The occurrences are those of the section, so terms beyond its ends do not count even where the
  // sentence runs on.
  auto at = std::ranges::lower_bound(occurrences, sentence->first, {}, &Occurrence::position);
  for (; at != occurrences.end() && at->position <= sentence->last; ++at) {
    if (terms_[at->term].common) continue;
    if (std::ranges::find(sentence_terms_, at->term) == sentence_terms_.end()) {
      sentence_terms_.push_back(at->term);
    }
  }
}

double ProximityScorer::credit_of(const Neighbour& neighbour) const {
  // The limits are inclusive and tested in turn: with immediate 1 and close 5, distance 1 earns
  // w_immediate and distance 5 earns w_close.
  const uint32_t distance = neighbour.distance;
  const double credit = distance <= params_.immediate ? params_.w_immediate
                        : distance <= params_.close   ? params_.w_close
                        : distance <= params_.near    ? params_.w_near
                                                      : 0;
  return neighbour.shares_sentence ? credit + params_.w_sentence : credit;
}

// Sentences ascend and do not overlap.
std::optional<PositionRange> ProximityScorer::sentence_of(uint32_t position) const {
  const auto sentence =
      std::partition_point(sentences_.begin(), sentences_.end(),
                           [&](const PositionRange& range) { return range.last < position; });
  if (sentence == sentences_.end() || !sentence->contains(position)) return std::nullopt;
  return *sentence;
}

std::expected<std::vector<ScoredSection>, IndexError> score::pff_sections(
    const UnitReader& unit, uint32_t docno, std::span<const std::string> terms,
    TermPositions positions, const PinnedStats& stats, const PffParams& params) {
  KORVEL_TRY(scorer, ProximityScorer::create(terms, stats, params));
  KORVEL_TRY(sections, scorer.score(unit, docno, positions));
  // Copied, because the sections returned by the scorer are a view of its own list, which ends
  // with this call.
  return std::vector(sections.begin(), sections.end());
}

std::expected<double, IndexError> score::pff_top_score(const UnitReader& unit, uint32_t docno,
                                                       std::span<const std::string> terms,
                                                       TermPositions positions,
                                                       const PinnedStats& stats,
                                                       const PffParams& params) {
  KORVEL_TRY(sections, pff_sections(unit, docno, terms, positions, stats, params));
  return sections.empty() ? 0 : sections.front().score;
}

std::expected<std::vector<ScoredSection>, IndexError> score::bm25pff(
    const UnitReader& unit, uint32_t docno, std::span<const std::string> terms,
    const PinnedStats& stats, const PffParams& params) {
  std::vector<std::vector<uint32_t>> buffers(terms.size());
  std::vector<Positions> positions;
  positions.reserve(terms.size());
  for (size_t i = 0; i < terms.size(); ++i) {
    KORVEL_TRY(found, unit.positions(terms[i], docno, buffers[i]));
    positions.push_back(found);
  }
  return pff_sections(unit, docno, terms, positions, stats, params);
}

}  // namespace korvel::index
