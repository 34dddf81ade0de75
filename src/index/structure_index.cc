#include "index/structure_index.h"

#include <algorithm>
#include <utility>

#include "algebra/position_list_stream.h"
#include "algebra/posting_list.h"

namespace korvel::index {

std::vector<std::string> structure::heading_path(std::span<const StructureSpan> spans,
                                                 uint32_t span_index) {
  std::vector<std::string> path;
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

std::optional<uint32_t> structure::start_of(const StructureSpan& span) {
  if (span.heading) return span.heading->first;
  if (span.body) return span.body->first;
  return std::nullopt;
}

uint32_t min_span_len(std::span<const StructureSpan> spans) {
  uint32_t shortest = 0;
  for (const StructureSpan& span : spans) {
    if (!span.is(StructureKind::Section) || !span.body) continue;
    const uint32_t length = span.body->length();
    if (length != 0 && (shortest == 0 || length < shortest)) shortest = length;
  }
  return shortest;
}

uint32_t StructureIndex::min_span_len(uint32_t docno) const {
  return index::min_span_len(spans_of(docno));
}

SectionStats StructureIndex::section_stats(uint64_t doc_count) const {
  SectionStats stats;
  for (const auto& spans : std::span(documents_).first(std::min(doc_count, documents_.size()))) {
    for (const StructureSpan& span : spans) {
      if (!span.is(StructureKind::Section) || !span.body) continue;
      const uint32_t length = span.body->length();
      stats.length_sum += length;
      stats.count += length != 0;
    }
  }
  return stats;
}

std::unique_ptr<algebra::WindowStream> StructureIndex::starts(uint16_t kind) const {
  algebra::PostingListBuilder starts;
  std::vector<uint32_t> positions;
  for (uint32_t docno = 0; docno < doc_count(); ++docno) {
    positions.clear();
    for (const StructureSpan& span : spans_of(docno)) {
      if (span.kind != kind) continue;
      if (const auto start = structure::start_of(span)) positions.push_back(*start);
    }
    if (!positions.empty()) starts.append(docno, positions);
  }
  return std::make_unique<algebra::PositionListStream>(std::move(starts));
}

}  // namespace korvel::index
