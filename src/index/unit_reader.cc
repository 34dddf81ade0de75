/*
 * Answers query reads straight from a segment in memory: each call goes to the segment's postings,
 * structure or document list. The statistics and lengths need a pass over all documents, so
 * summary() makes that pass once and keeps the result for stats() and lengths(). The other calls
 * keep no state in the reader.
 */
#include "index/unit_reader.h"

#include <utility>

namespace korvel::index {

const MemoryUnitReader::Summary& MemoryUnitReader::summary() const {
  // Concurrent first callers wait here until one of them has filled summary_. The result is built
  // in a local first: if an allocation throws, the flag stays unset and the next caller starts
  // again from an empty Summary.
  std::call_once(summarized_, [this] {
    Summary summary;
    summary.stats = segment_stats(segment_);
    for (uint32_t docno = 0; docno < doc_count(); ++docno) {
      summary.doc_lens.push_back(doc_len(docno));
      summary.min_span_lens.push_back(min_span_len(docno));
    }
    summary_ = std::move(summary);
  });
  return summary_;
}

DocumentLengths MemoryUnitReader::lengths() const {
  const Summary& known = summary();
  // Both spans point into summary_, which nothing changes after the first call.
  return {.whole = known.doc_lens, .shortest_section = known.min_span_lens};
}

std::optional<DocVersionId> MemoryUnitReader::identity(uint32_t docno) const {
  if (docno >= segment_.docs.size()) return std::nullopt;
  return segment_.docs[docno].identity;
}

std::expected<uint64_t, IndexError> MemoryUnitReader::doc_freq(std::string_view term) const {
  return segment_.postings.doc_freq(term);
}

std::expected<uint32_t, IndexError> MemoryUnitReader::freq(std::string_view term,
                                                           uint32_t docno) const {
  return segment_.postings.freq(term, docno);
}

std::expected<std::vector<uint32_t>, IndexError> MemoryUnitReader::docnos(
    std::string_view term) const {
  const auto docnos = segment_.postings.docnos(term);
  return std::vector(docnos.begin(), docnos.end());
}

std::expected<std::unique_ptr<PostingsCursor>, IndexError> MemoryUnitReader::cursor(
    std::string_view term) const {
  return segment_.postings.cursor(term);
}

std::expected<std::unique_ptr<algebra::WindowStream>, IndexError> MemoryUnitReader::position_stream(
    std::string_view term) const {
  return segment_.postings.position_stream(term);
}

std::expected<std::span<const uint32_t>, IndexError> MemoryUnitReader::positions(
    std::string_view term, uint32_t docno, std::vector<uint32_t>&) const {
  return segment_.postings.positions(term, docno);
}

std::expected<void, IndexError> MemoryUnitReader::visit_terms(
    std::string_view from, base::FunctionRef<bool(std::string_view)> visit) const {
  const PostingsMap& postings = segment_.postings;
  // An index past the last term ends the loop at once, and a visitor that stops early is no error.
  for (size_t i = postings.lower_bound(from); i < postings.term_count(); ++i) {
    if (!visit(postings.term(i))) break;
  }
  return {};
}

std::expected<std::span<const StructureSpan>, IndexError> MemoryUnitReader::spans_of(
    uint32_t docno, std::vector<StructureSpan>& buffer) const {
  // The returned span views `buffer`, so the next call with the same buffer overwrites it.
  // sections_of() leaves its buffer untouched: read the span, not the buffer.
  buffer = segment_.structure.spans_of(docno);
  return buffer;
}

std::expected<std::span<const StructureSpan>, IndexError> MemoryUnitReader::sections_of(
    uint32_t docno, std::vector<StructureSpan>&) const {
  return segment_.structure.sections_of(docno);
}

std::expected<std::unique_ptr<algebra::WindowStream>, algebra::AlgebraError>
MemoryUnitReader::structure_starts(uint16_t kind) const {
  return segment_.structure.starts(kind);
}

}  // namespace korvel::index
