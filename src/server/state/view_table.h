// The current view of each namespace, its write gate, and what the node remembers of its seals,
// which ends with the namespace.
//
// Threads: any. The views lock is the last that anybody takes, and is held for a lookup only.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/named_mutex.h"
#include "server/state/write_gate.h"
#include "server/view/namespace_view.h"

namespace korvel::server {

inline constexpr size_t NAMESPACE_NAME_BYTES_MAX = 256;

inline std::unexpected<ServerError> namespace_not_found(std::string_view name) {
  return std::unexpected(ServerError(ServerError::NamespaceNotFound{std::string(name)}));
}

class ViewTable {
 public:
  explicit ViewTable(const base::Clock& clock) : clock_(clock), opened_at_(clock.monotonic()) {}

  Result<WriteGate> write_gate(std::string_view name) { return WriteGate::enter(gates_, name); }
  Result<std::optional<WriteGate>> write_gate_if_free(std::string_view name) {
    return WriteGate::enter_if_free(gates_, name);
  }

  // nullptr when this node has no view of that name.
  Result<SharedView> find(std::string_view name) const;
  // Ascending by name.
  Result<std::vector<SharedView>> list() const;

  // Numbers the view and makes it current. Whoever changes its segments, or adds or removes a
  // namespace, goes through the Publisher.
  Result<SharedView> install_view(const WriteGate& gate, NamespaceView view);
  Status remove_view(const WriteGate& gate);

  // The namespace takes no writes for as long as its tail begins with `first`, the first document
  // that could not be sealed. Nothing happens to a name without a view.
  Status latch_seal_poison(std::string_view name, const index::DocVersionId& first,
                           std::string cause);
  // SealPoisoned when it is latched.
  Status check_seal_latch(std::string_view name) const;
  Result<uint64_t> latched_count() const;

  Status note_bucket_seals(std::string_view name, std::span<const uint64_t> cluster_keys);
  // The view's cluster keys, ascending, that have had a seal within `window`. The start of the node
  // counts as one.
  Result<std::vector<uint64_t>> hot_buckets(const NamespaceView& view,
                                            std::chrono::nanoseconds window) const;

 private:
  struct SealPoison {
    index::DocVersionId first;
    std::string cause;
  };
  struct Entry {
    bool is_latched() const;

    SharedView view;
    std::optional<SealPoison> seal_poison;                   // the last one, which may be over
    std::map<uint64_t, std::chrono::nanoseconds> sealed_at;  // by cluster key
  };

  const base::Clock& clock_;
  const std::chrono::nanoseconds opened_at_;
  WriteGate::Table gates_;

  mutable base::NamedSharedMutex lock_{"views lock"};  // guards the two below
  std::map<std::string, Entry, std::less<>> entries_;
  uint64_t views_installed_ = 0;
};

}  // namespace korvel::server
