// A node's heartbeat: the small text that it rewrites in the bucket to say that it is alive.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::server {

struct NodeRecord {
  std::string node;  // its id
  std::vector<std::string> roles{};
  std::string addr{};    // where peers reach it; may be empty
  uint64_t wall_ms = 0;  // when it wrote this, by its own clock

  std::string encode() const;
  // None for a text of another form or version. Unknown keys are passed over.
  static std::optional<NodeRecord> parse(std::string_view bytes);

  bool is_no_older_than(std::chrono::milliseconds age, uint64_t now_ms) const;

  bool operator==(const NodeRecord&) const = default;
};

}  // namespace korvel::server
