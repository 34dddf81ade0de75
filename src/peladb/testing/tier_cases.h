// What the engine and the bundle code expect of every storage tier, as one table of cases.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/result.h"
#include "peladb/tier/tier.h"

namespace peladb::tier_cases {

// Writes in two halves with a flush between them, so a tier has to join the pieces: 3 bytes go as
// 1 and 2, an empty file as two empty writes.
inline Status write(TierStorage& tier, const std::string& path, std::string_view bytes) {
  KORVEL_TRY(writer, tier.create(path));
  KORVEL_TRY_VOID(writer->write_all(bytes.substr(0, bytes.size() / 2)));
  KORVEL_TRY_VOID(writer->flush());
  KORVEL_TRY_VOID(writer->write_all(bytes.substr(bytes.size() / 2)));
  return writer->sync();
}

// A tier may notice an absent file only when it is asked about it.
inline Result<std::string> read(TierStorage& tier, const std::string& path) {
  tier.evict(path);
  KORVEL_TRY(reader, tier.open(path));
  KORVEL_TRY(length, reader->len());
  std::string bytes(length, '\0');
  KORVEL_TRY_VOID(reader->read_exact_at(bytes, 0));
  return bytes;
}

inline void files_come_back_as_written(TierStorage& tier, const std::string& dir) {
  // All three go to one path, so each shorter file must fully replace the longer one before it.
  // The explicit length 3 keeps the text from ending at its zero byte.
  for (const std::string& bytes :
       {std::string(3 << 20, '\xFF'), std::string("a\0b", 3), std::string()}) {
    ASSERT_TRUE(write(tier, dir + "/a b+c.klog", bytes));
    // Compared outside the macro, so that a failure prints the size and not 3 MiB of content.
    EXPECT_TRUE(read(tier, dir + "/a b+c.klog") == bytes) << bytes.size();
  }
}

inline void reads_are_whole_or_fail(TierStorage& tier, const std::string& dir) {
  ASSERT_TRUE(write(tier, dir + "/a", "0123456789"));
  const auto reader = tier.open(dir + "/a").value();
  // A tier that supports mmap has to offer a local file.
  EXPECT_TRUE(!tier.supports_mmap() || reader->local_file());
  const auto at = [&](uint64_t offset, size_t length) {
    std::string bytes(length, '\0');
    // The word stands for an error, so one comparison covers both outcomes.
    return reader->read_exact_at(bytes, offset) ? bytes : "failed";
  };
  EXPECT_EQ(at(3, 4), "3456");
  EXPECT_EQ(at(9, 1), "9");
  // An empty read succeeds even past the end.
  EXPECT_EQ(at(99, 0), "");
  // One byte is there and one is not: this must be an error, not a shorter result.
  EXPECT_EQ(at(9, 2), "failed");
  EXPECT_EQ(at(10, 1), "failed");
}

inline void removed_files_are_absent(TierStorage& tier, const std::string& dir) {
  ASSERT_TRUE(write(tier, dir + "/a", "gone"));
  // Begins with the name that is removed, so a tier that removes by prefix fails the last check.
  ASSERT_TRUE(write(tier, dir + "/a1", "kept"));
  EXPECT_TRUE(tier.remove(dir + "/a"));
  // Removing an absent file succeeds.
  EXPECT_TRUE(tier.remove(dir + "/a"));
  EXPECT_FALSE(read(tier, dir + "/a"));
  EXPECT_EQ(read(tier, dir + "/a1"), "kept");
}

inline void listings_give_bare_names(TierStorage& tier, const std::string& dir) {
  const std::vector<std::string> names{"1.klog", "1.vlog", "2.klog", "3 +.klog", "4.klog"};
  for (const std::string& name : names) ASSERT_TRUE(write(tier, dir + "/" + name, "x"));
  EXPECT_THAT(tier.list(dir).value(), testing::UnorderedElementsAreArray(names));
  // A trailing slash must make no difference.
  EXPECT_THAT(tier.list(dir + "/").value(), testing::UnorderedElementsAreArray(names));
}

// A tier may refuse to rename at all.
inline void a_rename_moves_or_changes_nothing(TierStorage& tier, const std::string& dir) {
  ASSERT_TRUE(write(tier, dir + "/from +", "new"));
  ASSERT_TRUE(write(tier, dir + "/to", "old"));
  // A missing source must be an error and leave the target as it is.
  EXPECT_FALSE(tier.rename(dir + "/absent", dir + "/to"));
  const bool renamed = tier.rename(dir + "/from +", dir + "/to").has_value();
  EXPECT_EQ(read(tier, dir + "/to"), renamed ? "new" : "old");
  // The source is still there exactly when the rename failed.
  EXPECT_NE(read(tier, dir + "/from +").has_value(), renamed);
}

// Runs every case in a directory of its own below `root`, and removes the files afterwards.
inline void check_all(TierStorage& tier, const std::string& root) {
  const std::pair<const char*, void (*)(TierStorage&, const std::string&)> cases[] = {
      {"written", files_come_back_as_written},        {"ranges", reads_are_whole_or_fail},
      {"removed", removed_files_are_absent},          {"listed", listings_give_bare_names},
      {"renamed", a_rename_moves_or_changes_nothing},
  };
  for (const auto& [name, check] : cases) {
    SCOPED_TRACE(name);
    const std::string dir = root + "/" + name;
    ASSERT_TRUE(tier.create_dir_all(dir));
    // An ASSERT that fails inside returns from that case only, so the files are still removed
    // below.
    check(tier, dir);
    const std::vector<std::string> files = tier.list(dir).value();
    for (const std::string& file : files) EXPECT_TRUE(tier.remove(dir + "/" + file));
  }
}

}  // namespace peladb::tier_cases
