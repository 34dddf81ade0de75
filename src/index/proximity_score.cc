// The proximity variant of BM25. Positions ascend, so the nearest partner of each occurrence is
// found by walking both lists side by side rather than by comparing all pairs.
#include <algorithm>
#include <numeric>
#include <optional>
#include <vector>

#include "base/result.h"
#include "base/total_order.h"
#include "index/score.h"

namespace korvel::index {

namespace {

using Positions = std::span<const uint32_t>;

// Both ends of the range count: positions 3, 7, 9 and the range 4 to 9 give 7 and 9. The second
// search starts where the first ended, so the slice is empty rather than reversed when nothing
// lies inside.
Positions within(Positions positions, const PositionRange& range) {
  const auto first = std::lower_bound(positions.begin(), positions.end(), range.first);
  const auto last = std::upper_bound(first, positions.end(), range.last);
  return {first, last};
}

struct Term {
  Positions in_document;
  Positions in_section;
  double idf;
  bool common;  // counts by its plain frequency and is nobody's partner
};

// Scores the sections of one document.
class SectionScorer {
 public:
  // The spans and the parameters are borrowed, not copied, so both must outlive the scorer.
  SectionScorer(std::vector<Term> terms, std::span<const StructureSpan> spans,
                double average_length, const PffParams& params)
      : terms_(std::move(terms)), spans_(spans), average_length_(average_length), params_(params) {
    if (params.w_sentence == 0) return;
    for (const StructureSpan& span : spans) {
      if (span.is(StructureKind::Sentence) && span.body) sentences_.push_back(*span.body);
    }
  }

  // Nothing when the span is no section or holds none of the terms.
  std::optional<double> score(uint32_t index) {
    const StructureSpan& span = spans_[index];
    if (!span.is(StructureKind::Section) || !span.body || span.body->length() == 0)
      return std::nullopt;
    bool matches = false;
    // All terms are cut to the section before the first is scored, since each looks at the slices
    // of the others. The loop must not stop at the first match, or later terms would keep their
    // slice of an earlier section.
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

 private:
  struct Partner {
    Positions positions;
    size_t next = 0;  // the first position at or after the occurrence looked at
  };

  void collect_headings(uint32_t index) {
    headings_.clear();
    while (true) {
      const StructureSpan& span = spans_[index];
      if (span.heading) headings_.push_back(*span.heading);
      // A stored span may claim any parent; going down only keeps the walk finite.
      if (!span.parent || *span.parent >= index) return;
      index = *span.parent;
    }
  }

  // Searches the positions of the whole document, because the heading of an enclosing span need
  // not lie in the section's body.
  bool occurs_in_headings(const Term& term) const {
    return std::any_of(headings_.begin(), headings_.end(), [&](const PositionRange& heading) {
      return !within(term.in_document, heading).empty();
    });
  }

  // The term's frequency in the section, with the credit of partners close by.
  double adjusted_frequency(size_t index) {
    const Term& term = terms_[index];
    const auto frequency = static_cast<double>(term.in_section.size());
    if (frequency == 0 || term.common) return frequency;

    bool in_title = false;
    partners_.clear();
    // One pass serves two ends with different conditions: a term in the headings raises in_title
    // even if it is missing from the section, while only terms present in the section become
    // partners. The term itself counts for neither.
    for (size_t i = 0; i < terms_.size(); ++i) {
      if (i == index || terms_[i].common) continue;
      if (params_.w_title != 0 && !in_title) in_title = occurs_in_headings(terms_[i]);
      if (!terms_[i].in_section.empty()) partners_.push_back({terms_[i].in_section});
    }
    // With w_title 0.5, ffbase 0.6 and frequency 3 this is 0.5 * 0.4 * 3 = 0.6, however many other
    // terms the headings hold. The max keeps the factor from turning negative when ffbase exceeds
    // 1.
    const double base =
        in_title ? params_.w_title * std::max(1 - params_.ffbase, 0.0) * frequency : 0;
    // With nobody to be close to, the frequency counts in full instead of by its ffbase share, and
    // the division by the number of partners below is never reached.
    if (partners_.empty()) return base + frequency;

    double sum = 0;
    for (const uint32_t position : term.in_section) {
      const std::optional<PositionRange> sentence = sentence_of(position);
      double total = 0;
      for (Partner& partner : partners_) {
        double credit = credit_of_distance(distance(partner, position));
        if (sentence && !within(partner.positions, *sentence).empty()) credit += params_.w_sentence;
        total += credit;
      }
      sum += total / static_cast<double>(partners_.size());
    }
    // ffbase divides the weight between closeness and plain count: with ffbase 0.4, frequency 2
    // and credits of 1.5 this is 1.5 * 0.6 + 2 * 0.4 = 1.7, before the title credit.
    return base + (sum * (1 - params_.ffbase) + frequency * params_.ffbase);
  }

  // Asked for ascending positions.
  static uint32_t distance(Partner& partner, uint32_t position) {
    // For a partner at 4 and 10 and an occurrence at 9 the cursor stops at 10, and the smaller of
    // 10 - 9 = 1 and 9 - 4 = 5 wins. The cursor never moves back, so a position lower than the one
    // before would find it too far ahead.
    const Positions positions = partner.positions;
    while (partner.next < positions.size() && positions[partner.next] < position) ++partner.next;
    uint32_t nearest = std::numeric_limits<uint32_t>::max();
    if (partner.next < positions.size()) nearest = positions[partner.next] - position;
    if (partner.next > 0) nearest = std::min(nearest, position - positions[partner.next - 1]);
    return nearest;
  }

  double credit_of_distance(uint32_t distance) const {
    if (distance <= params_.immediate) return params_.w_immediate;
    if (distance <= params_.close) return params_.w_close;
    return distance <= params_.near ? params_.w_near : 0;
  }

  // Sentences ascend and do not overlap.
  std::optional<PositionRange> sentence_of(uint32_t position) const {
    // Finds the first sentence that does not end before the position. It may still begin after it,
    // when the position lies between two sentences, hence the check with contains().
    const auto sentence = std::partition_point(
        sentences_.begin(), sentences_.end(),
        [&](const PositionRange& candidate) { return candidate.last < position; });
    if (sentence == sentences_.end() || !sentence->contains(position)) return std::nullopt;
    return *sentence;
  }

  std::vector<Term> terms_;
  std::span<const StructureSpan> spans_;
  double average_length_;
  const PffParams& params_;
  std::vector<PositionRange> sentences_;  // only when sharing one earns a credit
  std::vector<PositionRange> headings_;
  std::vector<Partner> partners_;
};

}  // namespace

std::expected<std::vector<ScoredSection>, IndexError> score::pff_sections(
    const UnitReader& unit, uint32_t docno, std::span<const std::string> terms,
    TermPositions positions, const PinnedStats& stats, const PffParams& params) {
  std::vector<Term> resolved;
  resolved.reserve(terms.size());
  for (size_t i = 0; i < terms.size(); ++i) {
    KORVEL_TRY(idf, stats.idf(terms[i]));
    // The lookup cannot miss: stats.idf() has already failed for a term that dfs lacks.
    const auto df = static_cast<double>(stats.dfs.find(terms[i])->second);
    // Strictly more than maxdf: with maxdf 0.25 and 1000 documents, a term in 250 of them is not
    // common and one in 251 is. Without documents no term is common.
    const bool common =
        stats.doc_count > 0 && df / static_cast<double>(stats.doc_count) > params.maxdf;
    resolved.push_back({positions[i], {}, idf, common});
  }

  std::vector<StructureSpan> buffer;
  KORVEL_TRY(spans, unit.spans_of(docno, buffer));
  const double average =
      stats.avg_passage_len > 0 ? stats.avg_passage_len : average_length(stats.avg_doc_len);
  SectionScorer scorer(std::move(resolved), spans, average, params);
  std::vector<ScoredSection> sections;
  for (uint32_t i = 0; i < spans.size(); ++i) {
    if (const auto score = scorer.score(i)) {
      sections.push_back({{}, *score, i, spans[i].body->first, spans[i].body->last});
    }
  }
  // Stable, so that sections of equal score stay in the order of their spans. The swapped
  // arguments put the highest score first.
  std::stable_sort(sections.begin(), sections.end(),
                   [](const ScoredSection& a, const ScoredSection& b) {
                     return base::total_order_less(b.score, a.score);
                   });
  return sections;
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
  // One buffer a term, sized up front and kept until the scoring is done, because the lists in
  // positions may view them.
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
