// What both merges begin with: whether their inputs can be merged at all, and which docno each
// document gets in identity order. Made from what readers hold in memory, without reading a lane.
//
// A function without state; any thread may call it.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "index/stored_document.h"
#include "storage/format/storage_error.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage {

using MergeInputs = std::span<const std::unique_ptr<SegmentReader>>;

struct DocumentSource {
  uint32_t input;
  uint32_t docno;  // in that input
};

struct DocumentPlan {
  std::vector<DocumentSource> order;              // by merged docno
  std::vector<index::DocVersionId> identities;    // the same
  std::vector<std::vector<uint32_t>> docno_maps;  // by input and docno there: the merged docno
  uint32_t analyzer_version = 0;

  size_t doc_count() const { return order.size(); }
};

Result<DocumentPlan> plan_documents(MergeInputs inputs);

// The plan rests on s_pass, which no digest covers: every document that is read must agree with it.
Status check_identity(const SegmentReader& input, uint32_t docno,
                      const index::DocVersionId& stored);

std::unexpected<StorageError> merge_refused(std::string why);

}  // namespace korvel::storage
