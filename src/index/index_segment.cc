/*
 * Computes a segment's statistics and turns parts assembled elsewhere into a segment.
 * validate_parts compares the document counts, then walks the rows and positions of each term, and
 * stops at the first violation. Only after these checks does it move the parts into the segment
 * and add up the lengths.
 */
#include "index/index_segment.h"

#include <utility>

#include <fmt/format.h>

#include "algebra/window_stream.h"

namespace korvel::index {

namespace {

std::unexpected<IndexError> malformed(std::string what) {
  return std::unexpected(IndexError(IndexError::Kind::MalformedParts, std::move(what)));
}

}  // namespace

IndexSegmentStats segment_stats(const IndexSegment& segment) {
  return {.doc_count = segment.docs.size(),
          .total_len = segment.total_len,
          .sections = segment.structure.section_stats(segment.docs.size())};
}

std::expected<IndexSegment, IndexError> validate_parts(SegmentParts parts) {
  const size_t doc_count = parts.docs.size();
  if (parts.structure.doc_count() != doc_count) {
    return malformed(fmt::format("structure index covers {} document(s), metadata covers {}",
                                 parts.structure.doc_count(), doc_count));
  }
  for (size_t ordinal = 0; ordinal < parts.postings.term_count(); ++ordinal) {
    const std::string_view term = parts.postings.term(ordinal);
    const algebra::PostingList postings = parts.postings.postings(ordinal);
    // Has to come before the range check, since back() needs an element.
    if (postings.empty()) return malformed(fmt::format("term {} has no posting rows", term));
    if (!algebra::strictly_ascending(postings.docnos)) {
      return malformed(fmt::format("term {} rows are not ascending by docno", term));
    }
    // The docnos ascend, so checking the last covers them all: with 3 documents, rows 0 and 2
    // pass, while 0 and 3 are refused.
    if (const uint32_t last = postings.docnos.back(); last >= doc_count) {
      return malformed(fmt::format("term {} names docno {}, past the {} document(s) present", term,
                                   last, doc_count));
    }
    for (size_t i = 0; i < postings.size(); ++i) {
      const auto [docno, positions] = postings[i];
      if (positions.empty()) {
        return malformed(fmt::format("term {} has an empty row at docno {}", term, docno));
      }
      if (!algebra::strictly_ascending(positions)) {
        return malformed(
            fmt::format("term {} positions at docno {} are not ascending", term, docno));
      }
      // Positions ascend strictly by now, so a 0 could only stand in front.
      if (positions.front() == algebra::NO_POSITION) {
        return malformed(fmt::format("term {} has position 0 at docno {}", term, docno));
      }
    }
  }

  IndexSegment segment{.docs = std::move(parts.docs),
                       .structure = std::move(parts.structure),
                       .postings = std::move(parts.postings),
                       .total_len = 0,
                       .analyzer_version = parts.analyzer_version};
  // The total is derived from the documents and not taken from the caller, so it agrees with their
  // lengths. parts.docs has been moved from, hence the loop over segment.docs.
  for (const StoredDocument& doc : segment.docs) segment.total_len += doc.length;
  return segment;
}

}  // namespace korvel::index
