// Lets a node follow the namespaces that others write: it looks at their roots, a few a pass, and
// reconciles those that have changed or are gone. A failure waits for the next turn.
//
// Threads: one at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "server/state/reconciler.h"

namespace korvel::server {

class RootRefresh {
 public:
  RootRefresh(CasState& cas, ViewTable& views, Reconciler& reconciler)
      : cas_(cas), views_(views), reconciler_(reconciler) {}

  // Returns the number of views that it replaced or removed.
  uint64_t refresh_roots();

 private:
  // Bounds the requests of an idle node, however many namespaces it serves.
  static constexpr size_t ROOTS_PER_PASS_MAX = 32;

  Result<bool> has_moved(const NamespaceView& view) const;
  // Returns whether it reconciled.
  Result<bool> refresh(const std::string& name);

  CasState& cas_;
  ViewTable& views_;
  Reconciler& reconciler_;
  size_t cursor_ = 0;
};

}  // namespace korvel::server
