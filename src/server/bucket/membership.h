// How the nodes of a cluster know of each other: each keeps a heartbeat record in the bucket and
// reads those of the others. A record's age is judged by the reader's wall clock.
//
// Threads: any, but one at a time for beat(). No lock is held across a request.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "base/clock.h"
#include "server/bucket/bucket.h"
#include "server/bucket/node_record.h"
#include "server/common/job_handle.h"

namespace korvel::server {

class Membership {
 public:
  // In heartbeat intervals: how long a silent node is asked for work, how long it keeps its share
  // of the segments, and when its record is removed.
  static constexpr uint64_t LIVE_INTERVALS = 3;
  static constexpr uint64_t MEMBER_INTERVALS = 60;
  static constexpr uint64_t DEAD_INTERVALS = 120;

  // `self` is this node's record, but for its time.
  Membership(const Bucket& bucket, const base::Clock& clock, NodeRecord self,
             std::chrono::milliseconds heartbeat_interval)
      : bucket_(bucket), clock_(clock), self_(std::move(self)), interval_(heartbeat_interval) {}

  const NodeRecord& self() const { return self_; }

  // One pass of the job below: writes this node's record, and now and then reaps.
  void beat();
  Result<JobHandle> start_heartbeat();

  // The members in order of their ids, as listed within the last heartbeat interval. This node is
  // among them once it has written its record. A bucket that can't be listed shows none.
  std::vector<NodeRecord> discover_nodes();
  // Those of them that are live.
  std::vector<NodeRecord> live_nodes();

  // Removes the records of dead nodes and those that are malformed. Returns how many.
  Result<uint64_t> reap_dead() const;

 private:
  Status put_record() const;
  Result<std::vector<NodeRecord>> list_nodes() const;
  std::vector<NodeRecord> retain_live_nodes(std::vector<NodeRecord> records,
                                            uint64_t intervals) const;

  const Bucket& bucket_;
  const base::Clock& clock_;
  const NodeRecord self_;
  const std::chrono::milliseconds interval_;
  uint64_t beats_ = 0;

  std::mutex mutex_;  // guards the two below
  std::vector<NodeRecord> discovered_;
  std::chrono::nanoseconds discovered_at_{};
};

}  // namespace korvel::server
