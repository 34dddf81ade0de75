// What a node knows of one namespace at one moment. A view that is installed never changes: every
// change installs a changed copy, and a query finishes on the view that it started on. Copies are
// cheap, for all that is large is shared.
//
// Threads: any number may read an installed view.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "index/analyzer.h"
#include "schema/schema.h"
#include "server/bucket/resolved_root.h"
#include "server/common/commit_mode.h"
#include "server/common/sealed_segment.h"
#include "server/view/tail.h"

namespace korvel::server {

struct NamespaceView {
  std::string name;
  // Given when the view is installed, and never again in this process, whatever the namespace.
  uint64_t number = 0;

  Tail tail{};
  // The documents below it are sealed; none of the tail is.
  uint64_t next_position = 1;
  // The seq of the next document written: at least next_position, and past all of the tail.
  uint64_t next_seq = 1;
  // The writer epoch of the next document, unless the lease says a higher one.
  uint64_t epoch = 1;

  std::shared_ptr<const schema::Schema> schema{};  // nullptr: none is declared
  std::optional<uint32_t> vector_dim{};
  uint32_t analyzer_version = index::ANALYZER_VERSION_DEFAULT;
  CommitMode commit_mode = CommitMode::Memory;
  uint64_t ttl_ms = 0;  // 0: segments never expire

  // With a bucket only.
  std::optional<RootVersion> root{};  // the root that this view shows
  std::optional<StatsSnapshot> stats{};
  // The view holds all that was written before this node's tenure of `epoch` began, so changes of
  // that tenure may build on it.
  bool in_tenure = false;
  // Another node has become the writer since this one was. What the bucket doesn't have of this
  // node's journal is left out of the tail then.
  bool written_elsewhere = false;

  // Valid as long as the view.
  std::span<const SealedSegment> sealed() const {
    return segments ? std::span(*segments) : std::span<const SealedSegment>();
  }
  void set_sealed(std::vector<SealedSegment> list) {
    segments = std::make_shared<const std::vector<SealedSegment>>(std::move(list));
  }
  const PartBuckets& buckets() const {
    static const PartBuckets NONE;
    return part_buckets ? *part_buckets : NONE;
  }
  void set_buckets(PartBuckets parts) {
    part_buckets = std::make_shared<const PartBuckets>(std::move(parts));
  }

  // Sealed and in the tail.
  uint64_t doc_count() const {
    uint64_t count = tail.size();
    for (const SealedSegment& segment : sealed()) count += segment.record.doc_count;
    return count;
  }

  // Behind the accessors above.
  std::shared_ptr<const std::vector<SealedSegment>> segments{};
  std::shared_ptr<const PartBuckets> part_buckets{};
};

using SharedView = std::shared_ptr<const NamespaceView>;

}  // namespace korvel::server
