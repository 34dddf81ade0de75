#include "base/cpu_quota.h"

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <sstream>

namespace korvel::base {
namespace {

// Empty when it can't be read. These files tell no size, so they are read as streams.
std::string text_of(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// "QUOTA PERIOD", both in microseconds; a quota of "max" or -1 is none.
std::optional<size_t> whole_cpus(const std::string& quota_and_period) {
  int64_t quota = 0;
  int64_t period = 0;
  std::istringstream(quota_and_period) >> quota >> period;
  if (quota <= 0 || period <= 0) return std::nullopt;
  return static_cast<size_t>(std::max<int64_t>(quota / period, 1));
}

std::optional<size_t> quota_of_group(const std::string& directory, bool is_unified) {
  return whole_cpus(is_unified ? text_of(directory + "/cpu.max")
                               : text_of(directory + "/cpu.cfs_quota_us") + " " +
                                     text_of(directory + "/cpu.cfs_period_us"));
}

}  // namespace

std::optional<size_t> cpu_quota(std::string_view memberships, const std::string& mount) {
  std::optional<size_t> tightest;
  std::istringstream lines{std::string(memberships)};
  // A line is "ID:CONTROLLERS:PATH"; the unified hierarchy names no controllers.
  for (std::string id, controllers, path; std::getline(lines, id, ':') &&
                                          std::getline(lines, controllers, ':') &&
                                          std::getline(lines, path);) {
    const bool is_unified = controllers.empty();
    if (!is_unified && !("," + controllers + ",").contains(",cpu,")) continue;
    const std::string root = is_unified ? mount : mount + "/" + controllers;
    // In a container the path may be the host's, and the root is the container's own group.
    for (size_t end = path.size(); end != std::string::npos;
         end = end == 0 ? std::string::npos : path.rfind('/', end - 1)) {
      const auto quota = quota_of_group(root + path.substr(0, end), is_unified);
      if (quota && (!tightest || *quota < *tightest)) tightest = quota;
    }
  }
  return tightest;
}

std::optional<size_t> cpu_quota() {
  return cpu_quota(text_of("/proc/self/cgroup"), "/sys/fs/cgroup");
}

}  // namespace korvel::base
