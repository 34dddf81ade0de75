// The text index of a batch of documents in memory: what the unsealed tail of a namespace is
// queried through, and what sealing and merging write into a stored segment.
//
// Threads: immutable once built; any number may read.
#pragma once

#include <cstdint>
#include <expected>
#include <span>
#include <vector>

#include "index/index_error.h"
#include "index/postings_map.h"
#include "index/stored_document.h"
#include "index/structure_index.h"

namespace korvel::index {

// Docnos are the indices of `docs`; `structure` covers exactly these documents and no posting names
// another one. Documents are in identity order when the segment was built from a batch, but not
// always after a merge.
struct IndexSegment {
  std::vector<StoredDocument> docs;
  StructureIndex structure;
  PostingsMap postings;
  uint64_t total_len = 0;  // sum of the documents' lengths
  uint32_t analyzer_version = ANALYZER_VERSION_DEFAULT;

  // 0 for a docno past the end.
  uint32_t doc_len(uint32_t docno) const { return docno < docs.size() ? docs[docno].length : 0; }
};

struct IndexSegmentStats {
  uint64_t doc_count = 0;
  uint64_t total_len = 0;
  SectionStats sections;
};

IndexSegmentStats segment_stats(const IndexSegment& segment);

class SegmentBuilder {
 public:
  // A batch whose documents before the last have less text than this is indexed by the calling
  // thread alone. So that may hold a lock which tasks on the pool take.
  static constexpr uint64_t UNSHARED_TEXT_BYTES = uint64_t{1} << 20;

  // Numbers the documents by identity, analyzes them on the fork-join pool and indexes them.
  // Documents of equal identity keep their order. The second form copies the documents.
  static IndexSegment build(std::vector<IndexDocument> documents, uint32_t analyzer_version);
  static IndexSegment build(std::span<const IndexDocument* const> documents,
                            uint32_t analyzer_version);
};

// A segment put together by somebody else, before it is trusted.
struct SegmentParts {
  std::vector<StoredDocument> docs;
  StructureIndex structure;
  PostingsMap postings;
  uint32_t analyzer_version = ANALYZER_VERSION_DEFAULT;
};

// Checks everything that readers of a segment rely on; the first violation is
// IndexError::Kind::MalformedParts.
std::expected<IndexSegment, IndexError> validate_parts(SegmentParts parts);

}  // namespace korvel::index
