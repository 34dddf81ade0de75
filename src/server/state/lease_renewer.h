// Keeps a writer's leases alive between its writes, so that a namespace keeps its writer and its
// epoch: those of the namespaces that it has written, or found unsealed documents of when it
// opened. It gives back that of one that has been at rest for long, or that another node writes;
// the next write takes the lease again.
//
// Threads: any. A pass leaves a namespace alone that somebody else is busy with, so that another
// can run beside one that isn't answered. Its lock is taken last and held for a moment.
#pragma once

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "base/function_ref.h"
#include "server/state/reconciler.h"

namespace korvel::server {

class LeaseRenewer {
 public:
  LeaseRenewer(CasState& cas, const base::Clock& clock, ViewTable& views, Reconciler& reconciler)
      : cas_(cas), clock_(clock), views_(views), reconciler_(reconciler) {}

  // A third of the lease's time, and at least half a second.
  std::chrono::milliseconds interval() const;

  // At each write, by the holder of the gate.
  void keep(const std::string& name);
  // At the start: does nothing for a namespace that needs no writer.
  void keep_if_unsealed(const NamespaceView& view);
  bool keeps(const std::string& name) const;

  // One pass each of two jobs, for beginning a tenure can take longer than a lease lasts. Failures
  // are logged.
  // Makes no request for a lease that is fresh, and waits for no gate.
  void renew_leases();
  // For the namespaces that the last passes of renew_leases() have found without a tenure, or in no
  // need of one.
  void begin_tenures();

 private:
  using Names = std::set<std::string>;

  void for_each(const Names& names, base::FunctionRef<Status(const std::string&)> task) const;
  // Returns whether there is a tenure to renew.
  Result<bool> renew_tenure(const std::string& name);
  Status begin_tenure(const std::string& name);

  // Whether documents of this node wait until it is the writer.
  bool has_unsealed(const NamespaceView& view) const;
  bool may_let_go(const NamespaceView& view) const;

  CasState& cas_;
  const base::Clock& clock_;
  ViewTable& views_;
  Reconciler& reconciler_;

  mutable std::mutex mutex_;                              // guards the two below
  std::map<std::string, std::chrono::nanoseconds> kept_;  // by name: when last written (monotonic)
  Names without_tenure_;
};

}  // namespace korvel::server
