#include "index/structure_index.h"

#include <algorithm>
#include <utility>

namespace korvel::index {

namespace {

// Where the boundary of an instance lies: the first position of its heading, else of its body.
std::optional<uint32_t> start_of(const StructureSpan& span) {
  const std::optional<PositionRange>& range = span.heading ? span.heading : span.body;
  if (!range || range->first == algebra::NO_POSITION) return std::nullopt;
  return range->first;
}

class StartStream final : public algebra::WindowStream {
 public:
  StartStream(std::span<const std::vector<StructureSpan>> documents, uint16_t kind, uint64_t cost)
      : WindowStream(cost), documents_(documents), kind_(kind) {}

 protected:
  uint32_t find_doc(uint32_t target) override {
    for (size_t docno = target; docno < documents_.size(); ++docno) {
      starts_.clear();
      for (const StructureSpan& span : documents_[docno]) {
        if (span.kind != kind_) continue;
        if (const auto start = start_of(span)) starts_.push_back(*start);
      }
      if (!starts_.empty()) return static_cast<uint32_t>(docno);
    }
    return algebra::NO_DOCUMENT;
  }

  algebra::WindowList load_windows() override {
    std::sort(starts_.begin(), starts_.end());
    starts_.erase(std::unique(starts_.begin(), starts_.end()), starts_.end());
    return {.starts = starts_};
  }

 private:
  std::span<const std::vector<StructureSpan>> documents_;
  uint16_t kind_;
  std::vector<uint32_t> starts_;
};

}  // namespace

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

void StructureIndex::push_document(std::vector<StructureSpan> spans) {
  std::array<bool, std::tuple_size_v<decltype(documents_by_kind_)>> holds{};
  for (const StructureSpan& span : spans) {
    if (span.kind < holds.size() && start_of(span)) holds[span.kind] = true;
  }
  for (size_t kind = 0; kind < holds.size(); ++kind) documents_by_kind_[kind] += holds[kind];
  documents_.push_back(std::move(spans));
}

std::unique_ptr<algebra::WindowStream> StructureIndex::starts(uint16_t kind) const {
  const uint64_t cost = kind < documents_by_kind_.size() ? documents_by_kind_[kind] : 0;
  return std::make_unique<StartStream>(documents_, kind, cost);
}

}  // namespace korvel::index
