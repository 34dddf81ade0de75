// Keeps a writer's leases alive between its writes, so that a quiet namespace keeps its writer and
// its epoch: those of the namespaces that it has written, or found a tail of when it opened.
//
// Threads: any, but one at a time for each of renew_leases() and begin_tenures(). Its lock is taken
// last and held for a moment.
#pragma once

#include <chrono>
#include <mutex>
#include <set>
#include <string>

#include "base/function_ref.h"
#include "server/state/reconciler.h"

namespace korvel::server {

class LeaseRenewer {
 public:
  LeaseRenewer(CasState& cas, ViewTable& views, Reconciler& reconciler)
      : cas_(cas), views_(views), reconciler_(reconciler) {}

  // A third of the lease's time, and at least half a second.
  std::chrono::milliseconds interval() const;

  // Until the namespace is gone.
  void keep(const std::string& name);
  bool keeps(const std::string& name) const;

  // One pass each of two jobs, for beginning a tenure can take longer than a lease lasts. Failures
  // are logged.
  // Makes no request for a lease that is fresh, and waits for no gate.
  void renew_leases();
  // For the namespaces that the last passes of renew_leases() have found without.
  void begin_tenures();

 private:
  using Names = std::set<std::string>;

  void for_each(const Names& names, base::FunctionRef<Status(const std::string&)> task) const;
  // Returns whether there is a tenure to renew.
  Result<bool> renew_tenure(const std::string& name);
  Status begin_tenure(const std::string& name);

  CasState& cas_;
  ViewTable& views_;
  Reconciler& reconciler_;

  mutable std::mutex mutex_;  // guards the two below
  Names kept_;
  Names without_tenure_;
};

}  // namespace korvel::server
