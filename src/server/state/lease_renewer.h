// Keeps a writer's leases alive between its writes, so that a quiet namespace keeps its writer and
// its epoch: those of the namespaces that it has written, or found a tail of when it opened.
//
// Threads: any, but one at a time for renew_leases(). Its lock is taken last and held for a moment.
#pragma once

#include <chrono>
#include <mutex>
#include <set>
#include <string>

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

  // Makes no request for a lease that is fresh. Failures are logged.
  void renew_leases();

 private:
  // Without the gate, which a seal may hold for long. Returns whether there is a tenure to renew.
  Result<bool> renew_tenure(const std::string& name);
  Status begin_tenure(const std::string& name);

  CasState& cas_;
  ViewTable& views_;
  Reconciler& reconciler_;

  mutable std::mutex mutex_;
  std::set<std::string> kept_;
};

}  // namespace korvel::server
