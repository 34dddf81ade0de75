// How much processor time and memory a process may use: what a container's limits come down to.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace korvel::base {

// The tightest limits of the process's control group and the groups above it; none where there is
// no limit. `memberships` is the text of /proc/self/cgroup, and `mount` the directory of the
// groups. Both versions of the interface are read.
std::optional<size_t> cpu_quota(std::string_view memberships,
                                const std::string& mount);  // at least 1
std::optional<uint64_t> memory_quota(std::string_view memberships, const std::string& mount);

// In whole CPUs, of this process.
std::optional<size_t> cpu_quota();
// In bytes: the machine's memory, or less by a quota or by the limit on the address space.
uint64_t usable_memory();

}  // namespace korvel::base
