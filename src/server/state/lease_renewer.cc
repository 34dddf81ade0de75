#include "server/state/lease_renewer.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"

namespace korvel::server {
namespace {

// After a write a namespace keeps its writer for so many times as long as a lease lasts.
constexpr int LEASES_KEPT = 10;

}  // namespace

std::chrono::milliseconds LeaseRenewer::interval() const {
  return std::max(cas_.options().lease_time / 3, std::chrono::milliseconds(500));
}

void LeaseRenewer::keep(const std::string& name) {
  const std::chrono::nanoseconds now = clock_.monotonic();
  const std::lock_guard lock(mutex_);
  kept_[name] = now;
}

void LeaseRenewer::keep_if_unsealed(const NamespaceView& view) {
  if (has_unsealed(view)) keep(view.name);
}

bool LeaseRenewer::keeps(const std::string& name) const {
  const std::lock_guard lock(mutex_);
  return kept_.contains(name);
}

void LeaseRenewer::renew_leases() {
  Names names;
  for (const LeasedNamespace& leased : cas_.leased_namespaces()) names.insert(leased.name);
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [name, written_at] : kept_) names.insert(name);
  }
  for_each(names, [&](const std::string& name) -> Status {
    KORVEL_TRY(renewed, renew_tenure(name));
    if (renewed) return {};
    const std::lock_guard lock(mutex_);
    without_tenure_.insert(name);
    return {};
  });
}

void LeaseRenewer::begin_tenures() {
  Names names;
  {
    const std::lock_guard lock(mutex_);
    names = std::exchange(without_tenure_, {});
  }
  for_each(names, [&](const std::string& name) { return begin_tenure(name); });
}

// Side by side: in turn, a few hundred renewals would take longer than a lease lasts.
void LeaseRenewer::for_each(const Names& names,
                            base::FunctionRef<Status(const std::string&)> task) const {
  const std::vector<std::string> ordered(names.begin(), names.end());
  std::ignore = cas_.bucket().in_parallel(ordered.size(), [&](size_t i) {
    if (const Status done = task(ordered[i]); !done) {
      base::log_event(base::LogLevel::Warn, "server", "lease renewal failed",
                      {{"namespace", ordered[i]}, {"error", done.error().message()}});
    }
    return Status{};
  });
}

Result<bool> LeaseRenewer::renew_tenure(const std::string& name) {
  KORVEL_TRY(view, views_.find(name));
  if (!view || !view->in_tenure || may_let_go(*view)) return false;
  const Status renewed = cas_.renew_writer(name, view->epoch);
  if (renewed || renewed.error().is<ServerError::NotWriter>()) return renewed.has_value();
  return std::unexpected(renewed.error());
}

Status LeaseRenewer::begin_tenure(const std::string& name) {
  KORVEL_TRY(gate, views_.write_gate_if_free(name));
  if (!gate) return {};  // the next renewals find it again if that is still needed
  KORVEL_TRY(known, views_.find(name));
  if (known && !may_let_go(*known)) {
    const Result<SharedView> view = reconciler_.writable_view(*gate);
    if (view) return {};
    const auto* refusal = view.error().as<ServerError::NotWriter>();
    // Nothing is wrong while another node writes: either this one lets go once it has seen that, or
    // it has documents to wait with.
    if (refusal != nullptr && !refusal->holder_addr.empty()) return {};
    if (!view.error().is<ServerError::NamespaceNotFound>()) return std::unexpected(view.error());
  }
  {
    const std::lock_guard lock(mutex_);
    kept_.erase(name);
  }
  // Others would go on asking the holder of a lease that has only run out.
  return cas_.release_writer(name);
}

bool LeaseRenewer::has_unsealed(const NamespaceView& view) const {
  // What it shows of the tail is then the other writer's to seal.
  return view.written_elsewhere ? reconciler_.hides_documents(view) : !view.tail.empty();
}

bool LeaseRenewer::may_let_go(const NamespaceView& view) const {
  if (has_unsealed(view)) return false;
  if (view.written_elsewhere) return true;
  const std::lock_guard lock(mutex_);
  const auto kept = kept_.find(view.name);
  return kept == kept_.end() ||
         clock_.monotonic() - kept->second >= LEASES_KEPT * cas_.options().lease_time;
}

}  // namespace korvel::server
