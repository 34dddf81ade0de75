// Segments of sample documents, in memory and ready to be stored, for the tests of whatever writes,
// reads or checks stored segments.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "index/index_segment.h"
#include "planner/testing/sample_documents.h"
#include "storage/database/storage_db.h"
#include "storage/install/segment_install.h"
#include "storage/lanes/prepared_base.h"
#include "storage/read/segment_reader.h"

namespace korvel::storage {

struct SampleSegment {
  std::vector<index::IndexDocument> documents;
  index::IndexSegment index;
  PreparedBase base;
};

inline PreparedBase prepare_sample(const index::IndexSegment& segment) {
  FieldBitmaps bitmaps;
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno) {
    bitmaps.add_document(docno, segment.docs[docno].fields);
  }
  auto base = prepare_base(segment, bitmaps);
  EXPECT_TRUE(base) << base.error().message();
  return *std::move(base);
}

// Besides its text every document has a word of its own, the fields "shelf" (of 7) and "volume" (of
// its own), and each second one a time.
inline SampleSegment sample_segment(size_t document_count, uint32_t seed = 1) {
  SampleSegment sample;
  sample.documents = planner::sample_documents(document_count, seed);
  for (size_t i = 0; i < document_count; ++i) {
    index::IndexDocument& document = sample.documents[i];
    document.text += " Volume vol" + std::to_string(i * 7919 % 1'000'003) + ".";
    document.fields.set("shelf", std::to_string(i % 7));
    document.fields.set("volume", std::to_string(i));
    if (i % 2 == 0) document.hlc = index::HlcTimestamp{.wall_ms = 1'700'000'000'000 + i};
  }
  sample.index = index::SegmentBuilder::build(sample.documents, index::ANALYZER_VERSION_DEFAULT);
  sample.base = prepare_sample(sample.index);
  return sample;
}

inline std::shared_ptr<StorageDb> open_storage(const base::TempDir& directory) {
  auto db = StorageDb::open({.directory = directory.path()});
  EXPECT_TRUE(db) << db.error().message();
  return *std::move(db);
}

// One database for all tests of a suite, as opening it takes longer than most of them. Every test
// has a cluster key of its own.
class SharedStorageTest : public ::testing::Test {
 protected:
  static void SetUpTestSuite() {
    directory_ = std::make_unique<base::TempDir>();
    db_ = open_storage(*directory_);
  }
  static void TearDownTestSuite() {
    db_.reset();
    directory_.reset();
  }

  static inline std::unique_ptr<base::TempDir> directory_;
  static inline std::shared_ptr<StorageDb> db_;
  static inline uint64_t last_cluster_ = 0;
  const uint64_t cluster_ = ++last_cluster_;
};

inline SegmentRef install(StorageDb& db, const PreparedBase& base,
                          std::string_view namespace_name = "docs", uint64_t cluster_key = 31) {
  const auto outcome = materialize_base(db, namespace_name, cluster_key, base);
  EXPECT_TRUE(outcome) << outcome.error().message();
  return outcome->record.segment;
}

inline std::unique_ptr<SegmentReader> open_reader(StorageDb& db, const SegmentRef& segment) {
  auto reader = SegmentReader::open(db, segment);
  EXPECT_TRUE(reader) << reader.error().message();
  return *std::move(reader);
}

}  // namespace korvel::storage
