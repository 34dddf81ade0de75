// The identities of a segment's documents by docno, in next to no memory: a segment holds one
// unbroken run of a region's log unless documents were removed from it or put into another order.
//
// Threads: immutable; any number may read.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "index/stored_document.h"

namespace korvel::storage {

class PackedIdentities {
 public:
  PackedIdentities() = default;
  explicit PackedIdentities(std::span<const index::DocVersionId> identities);

  index::DocVersionId operator[](uint32_t docno) const {
    if (!whole_.empty()) return whole_[docno];
    return {.region_id = first_.region_id,
            .log_position = first_.log_position + (offsets_.empty() ? docno : offsets_[docno])};
  }

  uint64_t heap_bytes() const {
    return offsets_.capacity() * sizeof(offsets_[0]) + whole_.capacity() * sizeof(whole_[0]);
  }

  friend bool operator==(const PackedIdentities&, const PackedIdentities&) = default;

 private:
  index::DocVersionId first_;      // the smallest
  std::vector<uint32_t> offsets_;  // log positions behind first_; empty where they are the docnos
  std::vector<index::DocVersionId> whole_;  // for several regions, or log positions far apart
};

}  // namespace korvel::storage
