#include "server/state/lease_renewer.h"

#include <algorithm>
#include <vector>

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"

namespace korvel::server {
namespace {

void report(const std::string& name, const ServerError& error) {
  base::log_event(base::LogLevel::Warn, "server", "lease renewal failed",
                  {{"namespace", name}, {"error", error.message()}});
}

}  // namespace

std::chrono::milliseconds LeaseRenewer::interval() const {
  return std::max(cas_.options().lease_time / 3, std::chrono::milliseconds(500));
}

void LeaseRenewer::keep(const std::string& name) {
  const std::lock_guard lock(mutex_);
  kept_.insert(name);
}

bool LeaseRenewer::keeps(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  return kept_.contains(name);
}

void LeaseRenewer::renew_leases() {
  std::set<std::string> names;
  {
    const std::lock_guard lock(mutex_);
    names = kept_;
  }
  // The running tenures first: beginning one can take longer than a lease lasts.
  std::vector<std::string> without_tenure;
  for (const std::string& name : names) {
    const Result<bool> renewed = renew_tenure(name);
    if (!renewed) {
      report(name, renewed.error());
    } else if (!*renewed) {
      without_tenure.push_back(name);
    }
  }
  for (const std::string& name : without_tenure)
    if (const Status begun = begin_tenure(name); !begun) report(name, begun.error());
}

Result<bool> LeaseRenewer::renew_tenure(const std::string& name) {
  KORVEL_TRY(view, views_.find(name));
  if (!view || !view->in_tenure) return false;
  const Status renewed = cas_.confirm_writer(name, view->epoch);
  if (renewed || renewed.error().is<ServerError::NotWriter>()) return renewed.has_value();
  return std::unexpected(renewed.error());
}

Status LeaseRenewer::begin_tenure(const std::string& name) {
  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(known, views_.find(name));
  if (known) {
    const Result<SharedView> view = reconciler_.writable_view(gate);
    if (view) return {};
    if (!view.error().is<ServerError::NamespaceNotFound>()) return std::unexpected(view.error());
  }
  const std::lock_guard lock(mutex_);
  kept_.erase(name);
  return {};
}

}  // namespace korvel::server
