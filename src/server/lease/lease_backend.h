// A namespace has one writer at a time: the node that holds its lease. Every change of hands begins
// a new epoch, and the lease remembers where the log of the epoch before ended, so that what a
// former writer puts afterwards can be told from what it was entitled to put.
//
// Threads: a backend has no mutable state; any thread may call it. Nodes exclude each other by the
// backend's conditional writes alone. No call retries.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "server/common/server_error.h"

namespace korvel::server {

// The log objects of `epoch` from number `seq` on came too late.
struct Fence {
  uint64_t epoch = 0;
  uint64_t seq = 0;

  bool operator==(const Fence&) const = default;
};

struct LeaseRecord {
  static constexpr size_t HOLDER_BYTES_MAX = 4096;

  std::string holder{};  // the node's advertised address
  uint64_t epoch = 0;
  uint64_t expires_at_ms = 0;  // by the wall clock; 0 once released
  Fence prior_fence{};
  uint8_t commit_mode = 0;  // see commit_mode_tag()

  // Whether `holder` writes the namespace, or did until its lease ran out: then it may have
  // documents that nobody else has. Whoever has given a lease back has none.
  bool names_writer() const { return expires_at_ms != 0 && !holder.empty(); }

  bool operator==(const LeaseRecord&) const = default;
};

// Names one state of a stored lease. A backend refuses the versions of another.
struct LeaseVersion {
  enum class Kind : uint8_t { ObjectVersion, ResourceVersion };

  Kind kind;
  std::string token;
};

struct AcquireRequest {
  std::string namespace_name;
  std::string holder;
  std::chrono::milliseconds lease_time;
  std::chrono::milliseconds grace;  // a lease stays live for this long after its expiry
  uint8_t commit_mode_byte = 0;
  uint64_t epoch_floor = 0;  // the lowest epoch that the caller accepts
  // The only epoch that may be renewed: one that the calling process began and still trusts. Any
  // other live lease under its address is a former process's or was given up, and is superseded.
  std::optional<uint64_t> held_epoch{};

  // These two are asked only when an epoch begins. The first closes the log of the lease that is
  // superseded, and gives the fence of its epoch; the second gives the highest epoch of which the
  // namespace shows a trace, which can lie above the lease's if that was lost or the namespace is a
  // branch.
  std::function<Result<uint64_t>(const LeaseRecord& superseded)> close_log;
  std::function<Result<uint64_t>()> highest_epoch_used;
};

struct LeaseGrant {
  LeaseVersion version;
  uint64_t epoch;
  Fence prior_fence;
};

class LeaseBackend {
 public:
  virtual ~LeaseBackend() = default;

  virtual bool is_kubernetes() const = 0;
  virtual std::string describe() const = 0;

  // Takes or renews the lease as next_lease() decides. NotWriter also when another node was faster.
  virtual Result<LeaseGrant> acquire(const AcquireRequest& request) = 0;

  virtual Result<std::optional<LeaseRecord>> read(const std::string& namespace_name) = 0;

  // Lets the lease expire at once, unless it has changed since the caller's acquire gave `version`;
  // that is no failure. The record stays, so that epochs go on.
  virtual Status release(const std::string& namespace_name, const LeaseVersion& version) = 0;

 protected:
  // NotWriter for a write that came second, naming the winner if it can be read.
  std::unexpected<ServerError> lost_race(const std::string& namespace_name);
};

// The rule of all backends: the record to write in place of `stored`. It has the stored epoch for a
// renewal, else a higher one. NotWriter while another holder's lease is live.
Result<LeaseRecord> next_lease(const AcquireRequest& request,
                               const std::optional<LeaseRecord>& stored, uint64_t now_ms);

}  // namespace korvel::server
