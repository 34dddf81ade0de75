/*
 * Numbers the nodes of a query by their place in two parallel vectors, and ranks them for a
 * segment on the first request, keeping the result for later ones.
 */
#include "server/fanout/members.h"

#include <algorithm>
#include <utility>

#include "coordinator/placement.h"

namespace korvel::server::fanout {

Members::Members(std::vector<NodeRecord> live, const std::string& own_id) {
  // An absent node gets the index one past the end, just where push_back then puts it: 3 after
  // three others.
  self_ = std::ranges::find(live, own_id, &NodeRecord::node) - live.begin();
  if (self_ == live.size()) live.push_back({.node = own_id});
  for (NodeRecord& record : live) {
    ids_.push_back(std::move(record.node));
    addresses_.push_back(std::move(record.addr));
  }
}

bool Members::has_address(std::string_view address) const {
  return std::ranges::find(addresses_, address) != addresses_.end();
}

const std::vector<Member>& Members::peer_holders(const base::ContentDigest& segment) {
  const auto [holders, is_new] = ranked_.try_emplace(segment);
  if (is_new) {
    holders->second = coordinator::placement::rank(segment, ids_);
    // Erases the value self_, not the element at that index.
    std::erase(holders->second, self_);
  }
  return holders->second;
}

}  // namespace korvel::server::fanout
