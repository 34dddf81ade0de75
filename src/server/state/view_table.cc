/*
 * Keeps one entry per namespace name: its current view, the last poison of its seals and the time
 * of the last seal of each cluster key. Installing a view swaps a shared pointer under the
 * exclusive lock, so a reader who got the former one keeps it alive by itself. Replacing or
 * removing a view takes the name's write gate; the rest needs the lock alone. Only install_view()
 * creates an entry, so the others find its view set.
 */
#include "server/state/view_table.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/assert.h"
#include "base/result.h"

namespace korvel::server {

// Worked out anew at each call, for nothing here resets seal_poison. Once another document heads
// the tail, or the tail is empty, the latch is open though the poison is still stored.
bool ViewTable::Entry::is_latched() const {
  return seal_poison && !view->written_elsewhere && !view->tail.empty() &&
         view->tail.docs().front()->identity == seal_poison->first;
}

Result<SharedView> ViewTable::find(std::string_view name) const {
  KORVEL_TRY(guard, lock_.lock_shared());
  const auto found = entries_.find(name);
  return found == entries_.end() ? nullptr : found->second.view;
}

Result<std::vector<SharedView>> ViewTable::list() const {
  KORVEL_TRY(guard, lock_.lock_shared());
  std::vector<SharedView> views;
  views.reserve(entries_.size());
  for (const auto& [name, entry] : entries_) views.push_back(entry.view);
  return views;
}

// The entry outlives the swap, so seal_poison and sealed_at pass on to the new view.
Result<SharedView> ViewTable::install_view(const WriteGate& gate, NamespaceView view) {
  KORVEL_ASSERT(view.name == gate.name(), "a view is installed under another namespace's gate");
  const auto installed = std::make_shared<NamespaceView>(std::move(view));
  // Declared before the guard because locals are destroyed in reverse order.
  SharedView replaced;  // freed after the lock, for it may hold the last reference to much
  KORVEL_TRY(guard, lock_.lock());
  // Counted under the lock, so that a higher number means a later install.
  installed->number = ++views_installed_;
  replaced = std::exchange(entries_[gate.name()].view, installed);
  return installed;
}

// Takes the poison and the seal times along with the view. A name without an entry gives an empty
// node and is no error.
Status ViewTable::remove_view(const WriteGate& gate) {
  decltype(entries_)::node_type removed;  // freed after the lock
  KORVEL_TRY(guard, lock_.lock());
  removed = entries_.extract(gate.name());
  return {};
}

Status ViewTable::latch_seal_poison(std::string_view name, const index::DocVersionId& first,
                                    std::string cause) {
  KORVEL_TRY(guard, lock_.lock());
  if (const auto found = entries_.find(name); found != entries_.end())
    found->second.seal_poison = {first, std::move(cause)};
  return {};
}

Status ViewTable::check_seal_latch(std::string_view name) const {
  KORVEL_TRY(guard, lock_.lock_shared());
  const auto found = entries_.find(name);
  if (found == entries_.end() || !found->second.is_latched()) return {};
  return std::unexpected(ServerError::SealPoisoned{found->first, found->second.seal_poison->cause});
}

Result<uint64_t> ViewTable::latched_count() const {
  KORVEL_TRY(guard, lock_.lock_shared());
  return std::ranges::count_if(entries_,
                               [](const auto& named) { return named.second.is_latched(); });
}

Status ViewTable::note_bucket_seals(std::string_view name, std::span<const uint64_t> cluster_keys) {
  const std::chrono::nanoseconds now = clock_.monotonic();
  KORVEL_TRY(guard, lock_.lock());
  if (const auto found = entries_.find(name); found != entries_.end())
    for (const uint64_t key : cluster_keys) found->second.sealed_at[key] = now;
  return {};
}

Result<std::vector<uint64_t>> ViewTable::hot_buckets(const NamespaceView& view,
                                                     std::chrono::nanoseconds window) const {
  std::set<uint64_t> keys;
  for (const SealedSegment& segment : view.sealed())
    keys.insert(segment.record.segment.cluster_key);

  std::vector<uint64_t> hot;
  KORVEL_TRY(guard, lock_.lock_shared());
  const auto entry = entries_.find(view.name);
  if (entry == entries_.end()) return hot;
  // Read with the lock held, so no seal time found here is later than `now`.
  const std::chrono::nanoseconds now = clock_.monotonic();
  const auto& sealed_at = entry->second.sealed_at;
  for (const uint64_t key : keys) {
    const auto seal = sealed_at.find(key);
    // A key without a noted seal counts from the start of the node: opened at 100 s with a window
    // of 60 s, it is hot at 159 s and no longer at 160 s.
    if (now - (seal == sealed_at.end() ? opened_at_ : seal->second) < window) hot.push_back(key);
  }
  return hot;
}

}  // namespace korvel::server
