/*
 * Keeps the structure spans of documents in compact form and answers where instances begin, which
 * titles lead to a span and how long sections are. A list splits off its trailing plain sentences
 * when it is made and puts them back when asked for all spans. Pushing a document numbers it by
 * the count of documents held, files its starts under their kinds, then stores the list. Start
 * queries read those filed postings, while length statistics walk the stored sections.
 */
#include "index/structure_index.h"

#include <algorithm>
#include <utility>

#include "algebra/position_list_stream.h"

namespace korvel::index {

namespace {

constexpr auto SENTENCE = static_cast<uint16_t>(StructureKind::Sentence);

// Has nothing that a kept sentence lacks.
bool is_plain_sentence(const StructureSpan& span) {
  // Body and parent must be present because the constructor dereferences both; a label, heading or
  // level would be lost when spans() rebuilds the sentence. The parent is tested for presence, not
  // value, so a sentence under span 0 qualifies.
  return span.kind == SENTENCE && span.label.empty() && span.parent && !span.heading && span.body &&
         span.level == 0;
}

// Where the boundary of an instance lies: the first position of its heading, else of its body.
std::optional<uint32_t> start_of(const StructureSpan& span) {
  // A heading that is present decides alone: if it starts at NO_POSITION the result is empty,
  // whatever the body holds.
  const std::optional<PositionRange>& range = span.heading ? span.heading : span.body;
  if (!range || range->first == algebra::NO_POSITION) return std::nullopt;
  return range->first;
}

}  // namespace

StructureList::StructureList(std::vector<StructureSpan> spans) : sections_(std::move(spans)) {
  // Searching from the back, base() is one past the last span that is not a plain sentence. Plain
  // sentences before that point stay in sections_, so the list keeps its order and the indices
  // that parents refer to do not shift.
  const auto last_section =
      std::find_if_not(sections_.rbegin(), sections_.rend(), is_plain_sentence);
  for (auto sentence = last_section.base(); sentence != sections_.end(); ++sentence)
    append_sentence(*sentence->body, *sentence->parent);
  sections_.erase(last_section.base(), sections_.end());
  sections_.shrink_to_fit();
}

std::vector<StructureSpan> StructureList::spans() const {
  std::vector<StructureSpan> spans;
  spans.reserve(size());
  spans = sections_;
  for (const auto& [body, parent] : sentences_) {
    StructureSpan& span = spans.emplace_back();
    span.parent = parent;
    span.body = body;
    span.kind = SENTENCE;
  }
  return spans;
}

void structure::starts_of(std::span<const StructureSpan> spans, uint16_t kind,
                          std::vector<uint32_t>& out) {
  out.clear();
  for (const StructureSpan& span : spans) {
    if (span.kind != kind) continue;
    if (const auto start = start_of(span)) out.push_back(*start);
  }
  std::sort(out.begin(), out.end());
  out.erase(std::unique(out.begin(), out.end()), out.end());
}

std::vector<std::string_view> structure::heading_path(std::span<const StructureSpan> spans,
                                                      uint32_t span_index) {
  std::vector<std::string_view> path;
  std::optional<uint32_t> at = span_index;
  while (at && *at < spans.size()) {
    const StructureSpan& span = spans[*at];
    if (!span.label.empty()) path.push_back(span.label);
    // A stored span may claim any parent; going down only keeps the walk finite.
    if (!span.parent || *span.parent >= *at) break;
    at = span.parent;
  }
  std::reverse(path.begin(), path.end());
  return path;
}

uint32_t min_span_len(std::span<const StructureSpan> spans) {
  uint32_t shortest = 0;
  for (const StructureSpan& span : spans) {
    if (!span.is(StructureKind::Section) || !span.body) continue;
    const uint32_t length = span.body->length();
    // Zero stands for none found yet, so empty lengths are skipped: lengths 0, 7 and 2 give 2.
    if (length != 0 && (shortest == 0 || length < shortest)) shortest = length;
  }
  return shortest;
}

uint32_t StructureIndex::min_span_len(uint32_t docno) const {
  return index::min_span_len(sections_of(docno));
}

SectionStats StructureIndex::section_stats(uint64_t doc_count) const {
  SectionStats stats;
  for (const auto& list : std::span(documents_).first(std::min(doc_count, documents_.size()))) {
    for (const StructureSpan& span : list.sections()) {
      if (!span.is(StructureKind::Section) || !span.body) continue;
      const uint32_t length = span.body->length();
      stats.length_sum += length;
      stats.count += length != 0;
    }
  }
  return stats;
}

void StructureIndex::push_document(StructureList spans) {
  struct Start {
    uint16_t kind;
    uint32_t position;

    // Compares kind before position, as they are declared; the grouping by kind below relies on
    // it.
    auto operator<=>(const Start&) const = default;
  };
  std::vector<Start> starts;
  starts.reserve(spans.size());
  for (const StructureSpan& span : spans.sections()) {
    if (const auto position = start_of(span)) starts.push_back({span.kind, *position});
  }
  for (const auto& [body, parent] : spans.sentences_) {
    if (body.first != algebra::NO_POSITION) starts.push_back({SENTENCE, body.first});
  }
  if (!std::is_sorted(starts.begin(), starts.end())) std::sort(starts.begin(), starts.end());
  starts.erase(std::unique(starts.begin(), starts.end()), starts.end());

  const auto docno = static_cast<uint32_t>(documents_.size());
  std::vector<uint32_t> positions;
  // One append a kind: starts (1, 1), (1, 2), (1, 6), (2, 1), (2, 3) append 1, 2, 6 under kind 1
  // and 1, 3 under kind 2. A kind without starts gets no entry for this document.
  for (auto at = starts.begin(); at != starts.end();) {
    const uint16_t kind = at->kind;
    positions.clear();
    for (; at != starts.end() && at->kind == kind; ++at) positions.push_back(at->position);
    starts_[kind].append(docno, positions);
  }
  documents_.push_back(std::move(spans));
}

std::unique_ptr<algebra::WindowStream> StructureIndex::starts(uint16_t kind) const {
  const auto starts = starts_.find(kind);
  return std::make_unique<algebra::PositionListStream>(
      starts == starts_.end() ? algebra::PostingList() : starts->second.view());
}

}  // namespace korvel::index
