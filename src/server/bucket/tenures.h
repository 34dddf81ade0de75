// The namespaces that this process writes. A tenure is one epoch of a namespace's lease, from the
// acquire that began it until it is released, superseded or in doubt; one that has ended is never
// taken up again, so that within an epoch this process knows all that was put. cas_state.h says
// what callers may rely on.
//
// Threads: any. A namespace's turn is held across calls of the lease backend, and taken before the
// lock of its term, which is held for a moment only.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "base/named_mutex.h"
#include "server/bucket/bucket.h"
#include "server/bucket/per_namespace.h"
#include "server/common/cas_options.h"
#include "server/common/commit_mode.h"
#include "server/lease/lease_backend.h"

namespace korvel::server {

struct LeasedNamespace {
  std::string name;
  CommitMode commit_mode;
};

class Tenures {
 public:
  Tenures(const CasOptions& options, const Bucket& bucket, LeaseBackend& leases,
          const base::Clock& clock)
      : options_(options), bucket_(bucket), leases_(leases), clock_(clock) {}

  Result<uint64_t> ensure_writer(const std::string& name, CommitMode mode, uint64_t epoch_floor);
  Status confirm_writer(const std::string& name, uint64_t epoch);
  // The same, but it succeeds at once if somebody is asking for the lease just now.
  Status renew_writer(const std::string& name, uint64_t epoch);
  // Succeeds if no other epoch has begun, although the lease may have run out. Ends the tenure if
  // one has. No request while the lease is fresh.
  Status check_not_superseded(const std::string& name, uint64_t epoch);
  void end_tenure(const std::string& name, uint64_t epoch);
  Status release_writer(const std::string& name);

  // Ends the tenure if `outcome` is a failure.
  template <typename T>
  Result<T> ended_by_failure(const std::string& name, uint64_t epoch, Result<T> outcome) {
    if (!outcome) end_tenure(name, epoch);
    return outcome;
  }

  // The epoch of the tenure that is not known to have ended. Its lease may have lapsed.
  std::optional<uint64_t> current_epoch(const std::string& name) const;
  bool holds_lease(const std::string& name) const;
  std::vector<LeasedNamespace> leased_namespaces() const;

 private:
  struct Term {
    std::optional<uint64_t> epoch{};
    std::chrono::nanoseconds valid_until{};  // monotonic
    CommitMode commit_mode = CommitMode::Memory;
    std::optional<LeaseVersion> lease_version{};  // outlasts the epoch, for a release
  };

  class Tenure {
   public:
    Term term() const;
    // The caller has the turn.
    void set_term(Term term);
    bool idle() const { return !term().lease_version; }

    base::NamedMutex turn{"cas ns state lock"};

   private:
    mutable std::mutex mutex_;
    Term term_;
  };

  Term term_of(const std::string& name) const;
  bool is_valid_for(const Term& term, std::chrono::nanoseconds duration) const;
  Status confirm_in_turn(const std::string& name, Tenure& tenure, uint64_t epoch);
  Result<uint64_t> ensure_in_turn(const std::string& name, Tenure& tenure, CommitMode mode,
                                  uint64_t epoch_floor);
  Result<uint64_t> acquire(const std::string& name, Tenure& tenure, CommitMode mode,
                           uint64_t epoch_floor);
  Status release_in_turn(const std::string& name, Tenure& tenure);
  Result<uint64_t> highest_epoch_used(const std::string& name) const;

  const CasOptions& options_;
  const Bucket& bucket_;
  LeaseBackend& leases_;
  const base::Clock& clock_;
  PerNamespace<Tenure> tenures_;
};

}  // namespace korvel::server
