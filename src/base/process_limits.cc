/*
 * Works out how much processor time and memory the process may use from its control group files.
 * The membership text is split into lines, and for each hierarchy that matters the group's path is
 * walked up to the mount, with the smallest limit kept. Processor time and memory share that walk
 * and differ in the controller's name and the function that reads one group. A file that can't be
 * read counts as no limit.
 */
#include "base/process_limits.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include <sys/resource.h>
#include <unistd.h>

namespace korvel::base {
namespace {

constexpr const char* MOUNT = "/sys/fs/cgroup";

// Empty when it can't be read. These files tell no size, so they are read as streams.
std::string text_of(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

std::string memberships_of_process() { return text_of("/proc/self/cgroup"); }

// "QUOTA PERIOD", both in microseconds; a quota of "max" or -1 is none.
std::optional<uint64_t> whole_cpus(const std::string& quota_and_period) {
  // Reading stops at a word such as "max", which leaves both numbers 0, as an empty text does. The
  // check below then reports no limit.
  int64_t quota = 0;
  int64_t period = 0;
  std::istringstream(quota_and_period) >> quota >> period;
  if (quota <= 0 || period <= 0) return std::nullopt;
  // Rounded down, but never to zero: 250000 out of 100000 gives 2, and 20000 out of 100000 gives
  // 1.
  return std::max<int64_t>(quota / period, 1);
}

std::optional<uint64_t> cpus_of_group(const std::string& directory, bool is_unified) {
  return whole_cpus(is_unified ? text_of(directory + "/cpu.max")
                               : text_of(directory + "/cpu.cfs_quota_us") + " " +
                                     text_of(directory + "/cpu.cfs_period_us"));
}

// "max" is no limit.
std::optional<uint64_t> memory_of_group(const std::string& directory, bool is_unified) {
  // Still 0 after a missing file or a word, and so taken as no limit below.
  uint64_t bytes = 0;
  std::istringstream(
      text_of(directory + (is_unified ? "/memory.max" : "/memory.limit_in_bytes"))) >>
      bytes;
  return bytes != 0 ? std::optional(bytes) : std::nullopt;
}

using LimitOfGroup = std::optional<uint64_t> (*)(const std::string& directory, bool is_unified);

std::optional<uint64_t> tightest(std::string_view memberships, const std::string& mount,
                                 const std::string& controller, LimitOfGroup limit_of_group) {
  std::optional<uint64_t> tightest;
  std::istringstream lines{std::string(memberships)};
  // A line is "ID:CONTROLLERS:PATH"; the unified hierarchy names no controllers.
  for (std::string id, controllers, path; std::getline(lines, id, ':') &&
                                          std::getline(lines, controllers, ':') &&
                                          std::getline(lines, path);) {
    const bool is_unified = controllers.empty();
    // The added commas make this a match of whole names: "cpu" is found in "cpu,cpuacct" but not
    // in "cpuset".
    if (!is_unified && !("," + controllers + ",").contains("," + controller + ",")) continue;
    // The directory bears the whole controller list as the line spells it, such as "cpu,cpuacct".
    const std::string root = is_unified ? mount : mount + "/" + controllers;
    // In a container the path may be the host's, and the root is the container's own group.
    for (size_t end = path.size(); end != std::string::npos;
         end = end == 0 ? std::string::npos : path.rfind('/', end - 1)) {
      // For "/a/b" this asks about "/a/b", "/a" and the root, in that order. A group that isn't
      // there gives no limit, and the walk goes on above it.
      const auto limit = limit_of_group(root + path.substr(0, end), is_unified);
      if (limit && (!tightest || *limit < *tightest)) tightest = limit;
    }
  }
  return tightest;
}

}  // namespace

std::optional<size_t> cpu_quota(std::string_view memberships, const std::string& mount) {
  return tightest(memberships, mount, "cpu", cpus_of_group);
}

std::optional<uint64_t> memory_quota(std::string_view memberships, const std::string& mount) {
  return tightest(memberships, mount, "memory", memory_of_group);
}

std::optional<size_t> cpu_quota() { return cpu_quota(memberships_of_process(), MOUNT); }

uint64_t usable_memory() {
  const auto pages = static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES));
  const uint64_t installed = pages * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
  // Set beforehand, so that if getrlimit fails the address space doesn't lower the minimum.
  rlimit address_space{.rlim_cur = RLIM_INFINITY, .rlim_max = RLIM_INFINITY};
  getrlimit(RLIMIT_AS, &address_space);
  return std::min({installed, memory_quota(memberships_of_process(), MOUNT).value_or(UINT64_MAX),
                   uint64_t{address_space.rlim_cur}});
}

}  // namespace korvel::base
