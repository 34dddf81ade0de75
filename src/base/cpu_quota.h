// How much processor time the control groups of a process allow it: what a container's CPU limit
// comes down to.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace korvel::base {

// The tightest quota of the process's group and the groups above it, in whole CPUs and at least 1.
// None when there is no quota. `memberships` is the text of /proc/self/cgroup, and `mount` the
// directory of the groups. Both versions of the interface are read.
std::optional<size_t> cpu_quota(std::string_view memberships, const std::string& mount);

// That of this process.
std::optional<size_t> cpu_quota();

}  // namespace korvel::base
