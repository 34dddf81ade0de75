// What a segment says of itself and its terms: the summary and the document frequencies in t_stat,
// and the term ids that the dictionary in t_post gives out.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/format/base_descriptor.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

struct SegmentSummary {
  uint32_t format_version = SEGMENT_FORMAT_VERSION;
  uint32_t analyzer_version = 0;
  uint64_t doc_count = 0;
  uint64_t total_doc_length = 0;  // in tokens
  uint32_t term_count = 0;

  bool operator==(const SegmentSummary&) const = default;
};

void put_segment_summary(std::string& out, const SegmentSummary& summary);
// Refuses format versions that this build can't read.
Result<SegmentSummary> decode_segment_summary(std::string_view value);

// Entries of the dictionary.
Result<uint32_t> decode_term_id(std::string_view value);

Result<uint64_t> decode_document_frequency(std::string_view value);

}  // namespace korvel::storage
