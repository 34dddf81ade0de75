// Stores the segments that seals and merges build, proves them and, with a bucket, uploads their
// bundles. No view lists them yet: what is never published is left to the garbage collectors.
//
// Threads: any; it takes no lock of a namespace.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string_view>
#include <vector>

#include "server/common/engine_options.h"
#include "server/common/sealed_segment.h"
#include "server/common/server_error.h"
#include "server/common/server_metrics.h"
#include "vector/space/vector_record.h"

namespace korvel::index {
struct IndexSegment;
}
namespace korvel::storage {
struct SegmentVectors;
class StorageDb;
}  // namespace korvel::storage

namespace korvel::server {

class Bucket;

// Keeps the local collector away from a slot, from before its first write until a view lists it.
using SlotHold = std::shared_ptr<const storage::SegmentRef>;

struct NewSegment {
  SealedSegment sealed;
  SlotHold hold;
};

// The error of vectors that can't be indexed together.
std::unexpected<ServerError> vector_channel_failure(const vector::VectorError& cause);

class SegmentWriter {
 public:
  // `bucket` is nullptr on a node without one.
  SegmentWriter(const EngineOptions& options, storage::StorageDb& storage, const Bucket* bucket,
                ServerMetrics& metrics)
      : options_(options), storage_(storage), bucket_(bucket), metrics_(metrics) {}

  Result<NewSegment> materialize_segment(std::string_view name, uint64_t cluster_key,
                                         const index::IndexSegment& segment,
                                         vector::VectorSet vectors);
  // For a segment that a streaming merge has stored, all but its vectors.
  Result<NewSegment> finish_segment(storage::SegmentRecord record, SlotHold hold,
                                    vector::VectorSet vectors);

  SlotHold hold_slot(const storage::SegmentRef& slot);
  std::vector<storage::SegmentRef> held_slots() const;

 private:
  storage::SegmentVectors with_settings(vector::VectorSet vectors) const;
  Result<NewSegment> upload(storage::Result<storage::SegmentRecord> stored, SlotHold hold);

  const EngineOptions& options_;
  storage::StorageDb& storage_;
  const Bucket* const bucket_;
  ServerMetrics& metrics_;

  mutable std::mutex holds_mutex_;
  std::vector<SlotHold::weak_type> holds_;
};

}  // namespace korvel::server
