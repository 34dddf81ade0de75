// A stored segment seen as a bundle. It streams the payload as often as it is asked to, always from
// one state of the store and so with the same bytes.
//
// Threads: one at a time; open() counts on the fork-join pool. It is a reader of the slot for as
// long as it lives. Lifetime: the database must outlive it.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/function_ref.h"
#include "peladb/db.h"
#include "storage/bundle/bundle_format.h"
#include "storage/database/slot_table.h"
#include "storage/database/storage_db.h"

namespace korvel::storage::cas {

class BundleSource {
 public:
  using Sink = base::FunctionRef<Status(std::string_view bytes)>;
  using Observer = base::FunctionRef<void(uint8_t lane, const LaneEntry& entry)>;

  // Counts the lanes, and refuses what a reader with these limits would. A lane of at most
  // `kept_lane_bytes_max` stays in memory and is not read again.
  static Result<BundleSource> open(StorageDb& db, const SegmentRecord& record,
                                   const DecodeLimits& limits, uint64_t kept_lane_bytes_max = 0);

  uint64_t payload_bytes() const { return payload_bytes_; }
  uint64_t entry_count(uint8_t lane) const { return lanes_[lane].entry_count; }

  // Stops at the first error of `visit`.
  Status visit_lane(uint8_t lane, base::FunctionRef<Status(const LaneEntry&)> visit);

  // In pieces of about 1 MiB; the frame's header is not part of it. `observe` sees every entry.
  Status stream_payload(Sink sink, std::optional<Observer> observe = std::nullopt);

 private:
  struct Lane {
    std::optional<peladb::DbIterator> scan;  // none: the segment lacks the channel
    size_t prefix_bytes = 0;
    uint64_t entry_count = 0;
    uint64_t packed_bytes = 0;
    std::optional<LaneEntries> kept;
  };

  BundleSource(SegmentRef segment, SlotPin pin)
      : segment_(std::move(segment)), pin_(std::move(pin)) {}

  void open_scans(const StorageDb& db, const SegmentRecord& record);
  Status count(const DecodeLimits& limits, uint64_t kept_lane_bytes_max);
  Status count_lane(uint8_t lane, const DecodeLimits& limits, uint64_t kept_bytes_max);
  bool has(Section section) const { return lanes_[section.begin].scan.has_value(); }
  uint64_t entry_count(Section section) const;

  SegmentRef segment_;
  SlotPin pin_;
  std::string record_;  // encoded
  std::array<Lane, BUNDLE_LANES> lanes_;
  uint64_t payload_bytes_ = 0;
};

}  // namespace korvel::storage::cas
