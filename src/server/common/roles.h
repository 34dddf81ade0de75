// The roles that a node runs. They decide which calls it accepts and which jobs it starts, and its
// heartbeat names them to its peers.
#pragma once

#include <algorithm>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::server {

struct Roles {
  static constexpr std::string_view QUERY = "query";
  static constexpr std::string_view WRITER = "writer";
  static constexpr std::string_view INDEXER = "indexer";
  static constexpr std::string_view MODEL = "model";

  std::vector<std::string> names{std::string(QUERY), std::string(WRITER), std::string(INDEXER)};

  // An unknown name is refused with a message for the user.
  static std::expected<Roles, std::string> parse(std::vector<std::string> names);

  bool has(std::string_view role) const { return std::ranges::find(names, role) != names.end(); }
};

}  // namespace korvel::server
