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
#include <vector>

#include "index/analyzer.h"
#include "index/stored_document.h"
#include "server/view/query_unit.h"
#include "storage/database/storage_db.h"

namespace korvel::server {

// With the identity (1, position).
index::IndexDocument test_document(uint64_t position, std::string doc_id, std::string text);

class UnitFixture {
 public:
  // Any number of fixtures may share a database, such as that of storage::SharedStorageTest.
  explicit UnitFixture(storage::StorageDb& db,
                       uint32_t analyzer_version = index::ANALYZER_VERSION_DEFAULT);

  // The documents are numbered as they are given, so their identities may be out of docno order as
  // after a merge.
  const storage::SegmentRecord& add_segment(std::span<const index::IndexDocument> documents);
  // Replaces the tail; no documents leave none.
  void set_tail(std::span<const index::IndexDocument> documents);

  // Anew for each query. They must not outlive the fixture.
  OpenUnits open() const;

 private:
  storage::StorageDb& db_;
  const uint32_t analyzer_version_;
  const std::string namespace_name_;
  std::deque<storage::SegmentRecord> records_;
  std::shared_ptr<const TailIndex> tail_;
};

}  // namespace korvel::server
