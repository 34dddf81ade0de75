// Positions ascend, so the nearest partner of each occurrence is found by walking both lists side
// by side rather than by comparing all pairs.
#include "index/proximity_scorer.h"

#include <algorithm>
#include <limits>

#include "base/result.h"
#include "base/total_order.h"

namespace korvel::index {

namespace {

using Positions = std::span<const uint32_t>;

Positions within(Positions positions, const PositionRange& range) {
  const auto first = std::lower_bound(positions.begin(), positions.end(), range.first);
  const auto last = std::upper_bound(first, positions.end(), range.last);
  return {first, last};
}

// Asked for ascending positions; `next` is the first of `positions` at or after the one before.
uint32_t nearest_distance(Positions positions, size_t& next, uint32_t position) {
  while (next < positions.size() && positions[next] < position) ++next;
  uint32_t nearest = std::numeric_limits<uint32_t>::max();
  if (next < positions.size()) nearest = positions[next] - position;
  if (next > 0) nearest = std::min(nearest, position - positions[next - 1]);
  return nearest;
}

}  // namespace

std::expected<ProximityScorer, IndexError> ProximityScorer::create(
    std::span<const std::string> terms, const PinnedStats& stats, const PffParams& params) {
  ProximityScorer scorer(params, stats.avg_passage_len > 0
                                     ? stats.avg_passage_len
                                     : score::average_length(stats.avg_doc_len));
  scorer.terms_.reserve(terms.size());
  for (const std::string& term : terms) {
    KORVEL_TRY(idf, stats.idf(term));
    const auto df = static_cast<double>(stats.dfs.find(term)->second);
    const bool common =
        stats.doc_count > 0 && df / static_cast<double>(stats.doc_count) > params.maxdf;
    scorer.terms_.push_back({{}, {}, idf, common});
  }
  return scorer;
}

std::expected<std::span<const ScoredSection>, IndexError> ProximityScorer::score(
    const UnitReader& unit, uint32_t docno, score::TermPositions positions) {
  KORVEL_TRY_ASSIGN(spans_, unit.spans_of(docno, span_buffer_));
  for (size_t i = 0; i < terms_.size(); ++i) terms_[i].in_document = positions[i];
  sentences_.clear();
  if (params_.w_sentence != 0) {
    for (const StructureSpan& span : spans_) {
      if (span.is(StructureKind::Sentence) && span.body) sentences_.push_back(*span.body);
    }
  }

  sections_.clear();
  for (uint32_t i = 0; i < spans_.size(); ++i) {
    if (!spans_[i].is(StructureKind::Section)) continue;
    if (const auto score = score_section(i)) {
      sections_.push_back({{}, *score, i, spans_[i].body->first, spans_[i].body->last});
    }
  }
  std::sort(sections_.begin(), sections_.end(), [](const ScoredSection& a, const ScoredSection& b) {
    const int64_t score_a = base::total_order_key(a.score);
    const int64_t score_b = base::total_order_key(b.score);
    return score_a != score_b ? score_a > score_b : a.section < b.section;
  });
  return sections_;
}

// Nothing when the section holds none of the terms.
std::optional<double> ProximityScorer::score_section(uint32_t index) {
  const StructureSpan& span = spans_[index];
  if (!span.body || span.body->length() == 0) return std::nullopt;
  bool matches = false;
  for (Term& term : terms_) {
    term.in_section = within(term.in_document, *span.body);
    matches |= !term.in_section.empty();
  }
  if (!matches) return std::nullopt;

  if (params_.w_title != 0) collect_headings(index);
  const double norm = score::length_norm(span.body->length(), average_length_, params_.bm25);
  double sum = 0;
  for (size_t i = 0; i < terms_.size(); ++i) {
    sum += score::saturation(adjusted_frequency(i), norm, params_.bm25) * terms_[i].idf;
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
double ProximityScorer::adjusted_frequency(size_t index) {
  const Term& term = terms_[index];
  const auto frequency = static_cast<double>(term.in_section.size());
  if (frequency == 0 || term.common) return frequency;

  bool in_title = false;
  partners_.clear();
  for (size_t i = 0; i < terms_.size(); ++i) {
    if (i == index || terms_[i].common) continue;
    if (params_.w_title != 0 && !in_title) in_title = occurs_in_headings(terms_[i]);
    if (!terms_[i].in_section.empty()) partners_.push_back({terms_[i].in_section});
  }
  const double base =
      in_title ? params_.w_title * std::max(1 - params_.ffbase, 0.0) * frequency : 0;
  if (partners_.empty()) return base + frequency;

  double sum = 0;
  for (const uint32_t position : term.in_section) {
    const std::optional<PositionRange> sentence = sentence_of(position);
    double total = 0;
    for (Partner& partner : partners_) {
      double credit =
          credit_of_distance(nearest_distance(partner.positions, partner.next, position));
      if (sentence && !within(partner.positions, *sentence).empty()) credit += params_.w_sentence;
      total += credit;
    }
    sum += total / static_cast<double>(partners_.size());
  }
  return base + (sum * (1 - params_.ffbase) + frequency * params_.ffbase);
}

double ProximityScorer::credit_of_distance(uint32_t distance) const {
  if (distance <= params_.immediate) return params_.w_immediate;
  if (distance <= params_.close) return params_.w_close;
  return distance <= params_.near ? params_.w_near : 0;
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
