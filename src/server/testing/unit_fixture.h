// The units of one namespace, made from documents without a node: sealed segments in a real
// database, and a tail.
//
// Threads: fill it on one; then any number may open its units.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "index/analyzer.h"
#include "index/stored_document.h"
#include "server/query/prober_cache.h"
#include "server/query/unit_run.h"
#include "server/view/query_unit.h"
#include "storage/database/storage_db.h"

namespace korvel::server {

// With the identity (1, position).
index::IndexDocument test_document(uint64_t position, std::string doc_id, std::string text);

// Which generations a segment gets. Its vectors are those of its documents, compared by cosine.
struct TestChannels {
  bool impacts = true;
  uint64_t ivf_min_vectors = 4096;
};

class UnitFixture {
 public:
  // Any number of fixtures may share a database, such as that of storage::SharedStorageTest.
  explicit UnitFixture(storage::StorageDb& db,
                       uint32_t analyzer_version = index::ANALYZER_VERSION_DEFAULT);

  // The documents are numbered as they are given, so their identities may be out of docno order as
  // after a merge.
  const storage::SegmentRecord& add_segment(std::span<const index::IndexDocument> documents,
                                            const TestChannels& channels = {});
  // Replaces the tail; no documents leave none.
  void set_tail(std::span<const index::IndexDocument> documents);
  // `fields` are those of the document message, as in "int64 year = 1;".
  void set_schema(std::string_view fields);

  // Anew for each query. They must not outlive the fixture.
  OpenUnits open() const;
  SearchTarget target(const OpenUnits& opened) const;
  // Opens the units and runs the query on them.
  Result<QueryOutcome> run(const QueryParams& params) const;

 private:
  storage::StorageDb& db_;
  const uint32_t analyzer_version_;
  const std::string namespace_name_;
  std::deque<storage::SegmentRecord> records_;
  std::shared_ptr<const index::JoinedSegment> tail_;
  UnitCells cells_;
  std::shared_ptr<const schema::Schema> schema_;
  mutable ProberCache probers_{uint64_t{1} << 30};
};

}  // namespace korvel::server
