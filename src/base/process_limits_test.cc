/*
 * Runs both quota functions over small control group trees. Each case writes its files into a
 * temporary directory that is passed as the mount, so the groups of the machine play no part. The
 * membership text is given too, instead of being read from the process.
 */
#include "base/process_limits.h"

#include <filesystem>
#include <fstream>
#include <map>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"

namespace korvel::base {
namespace {

TEST(ProcessLimits, AreTheTightestOfTheGroupAndThoseAboveIt) {
  // The names in `files` are relative to the mount. No directory exists for "/of/the/host", so
  // only the root's files count there. In the case with named controllers, 600000 out of 100000
  // gives 6, and the root's quota of -1 is no limit.
  const struct {
    std::string memberships;
    std::map<std::string, std::string> files;
    std::optional<size_t> cpus;
    std::optional<uint64_t> memory = std::nullopt;
  } cases[] = {
      {"0::/\n", {}, std::nullopt},
      {"0::/\n", {{"cpu.max", "max 100000\n"}}, std::nullopt},
      {"0::/\n", {{"cpu.max", "250000 100000\n"}}, 2},
      {"0::/\n", {{"cpu.max", "20000 100000\n"}}, 1},
      {"0::/a/b\n", {{"a/cpu.max", "300000 100000\n"}, {"a/b/cpu.max", "800000 100000\n"}}, 3},
      {"0::/of/the/host\n", {{"cpu.max", "400000 100000\n"}, {"memory.max", "max\n"}}, 4},
      {"0::/a/b\n",
       {{"a/memory.max", "1073741824\n"}, {"a/b/memory.max", "2147483648\n"}},
       std::nullopt,
       1 << 30},
      {"5:memory:/x\n4:cpu,cpuacct:/x\n",
       {{"cpu,cpuacct/x/cpu.cfs_quota_us", "600000\n"},
        {"cpu,cpuacct/x/cpu.cfs_period_us", "100000\n"},
        {"cpu,cpuacct/cpu.cfs_quota_us", "-1\n"},
        {"cpu,cpuacct/cpu.cfs_period_us", "100000\n"},
        {"memory/x/memory.limit_in_bytes", "4096\n"}},
       6,
       4096},
      {"nonsense", {{"cpu.max", "100000 100000\n"}}, std::nullopt},
  };
  for (const auto& [memberships, files, cpus, memory] : cases) {
    // A new directory for each case, or the files of one would limit the next.
    const TempDir mount;
    for (const auto& [name, text] : files) {
      const auto path = std::filesystem::path(mount.path()) / name;
      std::filesystem::create_directories(path.parent_path());
      // The stream is a temporary, so it is closed and its text written before the quotas are
      // read.
      std::ofstream(path) << text;
    }
    EXPECT_EQ(cpu_quota(memberships, mount.path()), cpus) << memberships;
    EXPECT_EQ(memory_quota(memberships, mount.path()), memory) << memberships;
  }
}

}  // namespace
}  // namespace korvel::base
