// How the nodes of a cluster know of each other: each keeps a heartbeat record in the bucket and
// reads those of the others. A record's age is judged by the reader's wall clock.
//
// A bucket that is slow or away holds up only the heartbeat. Everybody else goes on with the
// records that it read last, until they are too old.
//
// Threads: any. No lock is held across a request.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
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

  // One pass of the job below: writes this node's record and reads those of all nodes. Now and then
  // it removes the records of dead nodes and those that are malformed.
  void beat();
  Result<JobHandle> start_heartbeat();

  // The members in order of their ids; this node is among them once it has written its record.
  // Before the heartbeat runs, and while none is known, the caller may have to read the records.
  std::vector<NodeRecord> discover_nodes();
  // Those of them that are live.
  std::vector<NodeRecord> live_nodes();

 private:
  struct StoredRecord {
    std::string key;
    std::optional<NodeRecord> record;  // none if it is malformed
  };

  Status put_record() const;
  // Those that can be read now.
  Result<std::vector<StoredRecord>> read_records() const;
  void remember(const std::vector<StoredRecord>& stored);
  void reap_dead(const std::vector<StoredRecord>& stored) const;
  // Those that are no older than so many intervals.
  std::vector<NodeRecord> known_nodes(uint64_t intervals);
  bool must_read();

  const Bucket& bucket_;
  const base::Clock& clock_;
  const NodeRecord self_;
  const std::chrono::milliseconds interval_;
  std::atomic<uint64_t> beats_ = 0;
  std::atomic<bool> heartbeat_runs_ = false;

  std::mutex mutex_;  // guards the two below
  std::vector<NodeRecord> known_;
  std::chrono::nanoseconds read_at_{};
};

}  // namespace korvel::server
