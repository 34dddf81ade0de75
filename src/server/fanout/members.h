// The live nodes as one query sees them, and the order in which it asks them for a segment: that of
// placement, so that the first are those that should hold it.
//
// Threads: one query's own.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "base/digest.h"
#include "server/bucket/node_record.h"

namespace korvel::server::fanout {

// A node's place among the members.
using Member = size_t;

class Members {
 public:
  // `live` ascend by id. This node is added if they lack it.
  Members(std::vector<NodeRecord> live, const std::string& own_id);

  size_t size() const { return ids_.size(); }
  Member self() const { return self_; }
  const std::string& address(Member member) const { return addresses_[member]; }
  bool has_address(std::string_view address) const;

  // All but this node, the first to ask first. Ranked once; valid as long as the members.
  const std::vector<Member>& peer_holders(const base::ContentDigest& segment);

 private:
  std::vector<std::string> ids_;
  std::vector<std::string> addresses_;
  Member self_;
  std::unordered_map<base::ContentDigest, std::vector<Member>> ranked_;
};

}  // namespace korvel::server::fanout
