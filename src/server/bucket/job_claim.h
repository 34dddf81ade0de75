// Several nodes may plan the same job. A claim, a small text in the bucket, lets one of them do it
// while the others pass it over. It only saves work: nothing goes wrong when two do the same job.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "server/bucket/bucket.h"
#include "server/common/job_handle.h"
#include "storage/format/segment_ref.h"

namespace korvel::server {

// Names the merge of these inputs in this order, the same on every node.
std::string claim_key(std::span<const storage::SegmentRef> inputs);

// Threads: its owner, and after keep_alive() a thread of its own.
class JobClaim {
 public:
  // Anybody may take over a claim that has not been written for this long.
  static constexpr std::chrono::milliseconds LIFETIME{60'000};
  static constexpr std::chrono::milliseconds RENEWAL_INTERVAL{20'000};

  // nullptr when somebody else has the job. `holder` is this node's id.
  static Result<std::unique_ptr<JobClaim>> claim_job(const Bucket& bucket, const base::Clock& clock,
                                                     std::string holder, std::string_view kind,
                                                     std::string_view key);
  // Removes the claim, unless somebody has taken it over.
  ~JobClaim();
  JobClaim(const JobClaim&) = delete;
  JobClaim& operator=(const JobClaim&) = delete;

  // One pass of the job below. After a failure the claim is lost for good.
  Status renew_claim();
  // Renews in the background for as long as the claim exists.
  Status keep_alive();
  bool lost() const { return lost_; }

 private:
  JobClaim(objstore::ObjectStore& store, const base::Clock& clock, std::string key,
           std::string holder)
      : store_(store), clock_(clock), key_(std::move(key)), holder_(std::move(holder)) {}

  objstore::Status write(const objstore::PutCondition& condition);
  // Returns whether there was an expired claim, and this one has replaced it.
  Result<bool> steal();

  objstore::ObjectStore& store_;
  const base::Clock& clock_;
  const std::string key_;
  const std::string holder_;
  std::optional<std::string> version_;  // of the last write
  std::atomic<bool> lost_ = false;
  JobHandle keeper_;
};

}  // namespace korvel::server
