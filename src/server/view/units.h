// Turns a view into what queries read: a unit for each sealed segment that this node can open, and
// one for the tail. With a bucket it also fetches the segments and texts that are not here.
//
// Threads: any number at once. Units must not outlive the view that they were opened from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "base/named_mutex.h"
#include "base/request_budget.h"
#include "server/common/server_error.h"
#include "server/view/namespace_view.h"
#include "server/view/query_unit.h"
#include "vector/space/vector_metric.h"

namespace korvel::storage {
class StorageDb;
}

namespace korvel::server {

class Bucket;
class Residency;

class Units {
 public:
  // `bucket` and `residency` are nullptr on a node without a bucket.
  Units(storage::StorageDb& storage, vector::VectorMetric metric, const Bucket* bucket = nullptr,
        Residency* residency = nullptr)
      : storage_(storage), metric_(metric), bucket_(bucket), residency_(residency) {}

  bool has_bucket() const { return bucket_ != nullptr; }

  // A segment that can't be read is no error: it is listed as dropped.
  Result<OpenUnits> open_units(const NamespaceView& view);
  // The same without the tail.
  Result<OpenUnits> open_segments(const NamespaceView& view);
  // Only those of the view's units that are named.
  Result<OpenUnits> open_named_units(const NamespaceView& view,
                                     std::span<const coordinator::UnitDigest> named);
  // As open_units(), after fetching the segments that are absent: all of them, or `limit` at most.
  // Overloaded if too many calls wait for the bucket.
  Result<OpenUnits> open_hydrated_units(const NamespaceView& view,
                                        const base::RequestBudget& budget,
                                        std::optional<size_t> limit = std::nullopt);
  // The same without the tail, for who reads that as it is and so saves indexing it. Whoever must
  // not be refused in the middle of its work, and whose number is bounded, needs no place.
  enum class Place : uint8_t { Take, NotNeeded };
  Result<OpenUnits> open_hydrated_segments(const NamespaceView& view,
                                           const base::RequestBudget& budget,
                                           std::optional<size_t> limit = std::nullopt,
                                           Place place = Place::Take);

  // Fails for a segment that is absent, or not completely fetched yet.
  storage::Result<std::unique_ptr<storage::SegmentReader>> open_segment(
      const SealedSegment& segment, std::shared_ptr<storage::TextSource> texts = nullptr) const;

  // For the texts of the view's text-elided segments, during one operation. nullptr without a
  // bucket.
  std::shared_ptr<storage::TextSource> bucket_text_source(const NamespaceView& view) const;

  // Put together once a tail; nullptr for an empty one.
  static Result<std::shared_ptr<const index::JoinedSegment>> tail_segment_cell(
      const NamespaceView& view);
  // What the vector leg needs, if the query has one.
  Result<UnitCells> unit_cells(const NamespaceView& view, bool vector_leg) const;

  // NamespaceUnserveable if this node can't read every segment. Fetches none, and indexes no tail.
  Status check_serveable(const NamespaceView& view);
  uint64_t text_elided_segment_count(const NamespaceView& view) const;

 private:
  Result<OpenUnits> open_chosen_segments(const NamespaceView& view,
                                         base::FunctionRef<bool(const SealedSegment&)> is_chosen);
  Status report_absent(const NamespaceView& view, const DroppedUnit& unit);

  storage::StorageDb& storage_;
  const vector::VectorMetric metric_;
  const Bucket* const bucket_;
  Residency* const residency_;

  base::NamedMutex absent_lock_{"absent set"};
  // The segments that have been reported, each once, by namespace.
  std::unordered_map<std::string, std::unordered_set<std::string>> absent_;
};

// NamespaceUnserveable if any unit was dropped.
Status check_none_dropped(const NamespaceView& view, const OpenUnits& open);

}  // namespace korvel::server
