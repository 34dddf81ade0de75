/*
 * Builds an in-memory segment from sample documents and has the search oracle check searches on it
 * against those same documents, under two analyzer versions.
 */
#include <vector>

#include <gtest/gtest.h>

#include "index/index_segment.h"
#include "planner/testing/sample_documents.h"
#include "planner/testing/search_oracle.h"

namespace korvel::planner {
namespace {

void search(size_t document_count, uint32_t analyzer_version) {
  // Names the analyzer version in any failure reported below.
  SCOPED_TRACE(analyzer_version);
  const auto documents = sample_documents(document_count);
  const auto segment = index::SegmentBuilder::build(documents, analyzer_version);
  expect_searches_agree(index::MemoryUnitReader(segment), documents);
}

TEST(Search, FindsWhatStandsInTheTexts) {
  search(300, 4);
  search(60, 3);
}

}  // namespace
}  // namespace korvel::planner
