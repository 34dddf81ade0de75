/*
 * Turns a heartbeat record into lines of key=value and back, and judges its age against a time
 * that the caller passes in.
 */
#include "server/bucket/node_record.h"

#include <map>

#include <fmt/format.h>

#include "base/number_text.h"
#include "base/saturating.h"
#include "base/utf8.h"
#include "server/bucket/text_lines.h"

namespace korvel::server {

std::string NodeRecord::encode() const {
  return fmt::format("v=1\nnode={}\nwall_ms={}\nroles={}\naddr={}\n", node, wall_ms,
                     fmt::join(roles, ","), addr);
}

std::optional<NodeRecord> NodeRecord::parse(std::string_view bytes) {
  if (!base::is_valid_utf8(bytes)) return std::nullopt;
  std::map<std::string_view, std::string_view> values;
  while (!bytes.empty()) {
    std::string_view line = take_line(bytes);
    if (!line.contains('=')) return std::nullopt;
    const std::string_view key = take_until(line, '=');
    // The last of several equal keys wins.
    values[key] = line;
  }
  // Looking up a missing key gives an empty value, so an absent wall_ms is treated like an empty
  // one.
  const std::optional<uint64_t> wall_ms = base::parse_u64(values["wall_ms"]);
  if (values["v"] != "1" || !values.contains("node") || !wall_ms) return std::nullopt;

  NodeRecord record{std::string(values["node"]), {}, std::string(values["addr"]), *wall_ms};
  for (std::string_view roles = values["roles"]; !roles.empty();)
    if (const std::string_view role = take_until(roles, ','); !role.empty())
      record.roles.emplace_back(role);
  return record;
}

bool NodeRecord::is_no_older_than(std::chrono::milliseconds age, uint64_t now_ms) const {
  // Adding to the record's time, not subtracting it from now, keeps a time ahead of now from
  // wrapping. With wall_ms 1000 and an age of 3000 this holds up to a now of 4000.
  return base::saturating_add(wall_ms, age.count()) >= now_ms;
}

}  // namespace korvel::server
