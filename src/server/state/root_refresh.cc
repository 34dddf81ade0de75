/*
 * Each pass lists the namespaces whose lease this node does not hold and visits a bounded number
 * of them, going on where the last pass stopped. A visit compares root tokens first, and takes the
 * write gate only if something has moved.
 */
#include "server/state/root_refresh.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include <fmt/core.h>

#include "base/result.h"
#include "server/bucket/cas_state.h"

namespace korvel::server {

uint64_t RootRefresh::refresh_roots() {
  std::vector<std::string> names;
  for (const SharedView& view : views_.list().value_or(std::vector<SharedView>()))
    if (!cas_.holds_lease(view->name)) names.push_back(view->name);

  uint64_t refreshed = 0;
  for (size_t left = std::min(names.size(), ROOTS_PER_PASS_MAX); left > 0; --left) {
    // Wrapped before each use, as the list may have shrunk since. With 40 names, one pass visits 0
    // to 31, the next 32 to 39 and then 0 to 23.
    cursor_ %= names.size();
    refreshed += refresh(names[cursor_++]).value_or(false);
  }
  return refreshed;
}

Result<bool> RootRefresh::has_moved(const NamespaceView& view) const {
  KORVEL_TRY(token, cas_.root_token(view.name));
  if (view.root) return token != view.root->token;
  if (token) return true;
  // A view without a root can also be outdated because its namespace was deleted, which only the
  // tombstone shows.
  KORVEL_TRY(tombstone, read_tombstone(cas_.bucket(), view.name));
  return tombstone.has_value();
}

Result<bool> RootRefresh::refresh(const std::string& name) {
  KORVEL_TRY(before, views_.find(name));
  if (!before) return false;
  KORVEL_TRY(moved, has_moved(*before));
  if (!moved) return false;

  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(current, views_.find(name));
  // Whoever had the gate meanwhile has reconciled, if that was needed.
  if (current != before || cas_.holds_lease(name)) return false;
  KORVEL_TRY(after, reconciler_.reconcile(gate, std::nullopt));
  if (after && !std::ranges::equal(before->sealed(), after->sealed())) {
    fmt::print(stderr, "refresh: {} sealed {} -> {} (root advanced)\n", name,
               before->sealed().size(), after->sealed().size());
  }
  return true;
}

}  // namespace korvel::server
