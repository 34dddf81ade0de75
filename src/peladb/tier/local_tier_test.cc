/*
 * Tests the local tier against real files in a temporary directory, from plain reads and writes to
 * cache eviction and the fallback of the registry. The fixture's cache has room for a single
 * handle, so opening a second path pushes out the first. The durability test watches which
 * descriptors get synced instead of simulating a crash.
 */
#include "peladb/tier/local_tier.h"

#include <filesystem>
#include <memory>
#include <set>
#include <string>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/testing/disk_calls.h"
#include "peladb/testing/tier_cases.h"

namespace peladb {
namespace {

namespace base = korvel::base;

class LocalStorageTest : public testing::Test {
 protected:
  void create(const std::string& path, std::string_view bytes) {
    auto writer = storage_.create(path);
    ASSERT_TRUE(writer);
    ASSERT_TRUE((*writer)->write_all(bytes));
    ASSERT_TRUE((*writer)->flush());
    ASSERT_TRUE((*writer)->sync());
  }

  static std::string read(const TierReader& reader) {
    std::string bytes(*reader.len(), '\0');
    EXPECT_TRUE(reader.read_exact_at(bytes, 0));
    return bytes;
  }

  base::TempDir dir_;
  // Declared before the storage, whose initializer uses it.
  std::shared_ptr<OpenFileCache> files_ = std::make_shared<OpenFileCache>(0);
  LocalStorage storage_{files_, true};
};

TEST_F(LocalStorageTest, FilesComeBackAsWritten) {
  EXPECT_EQ(storage_.debug_string(), "LocalStorage { mmap: true }");
  create(dir_.file("new/folders/a"), "hello");
  const auto reader = *storage_.open(dir_.file("new/folders/a"));
  EXPECT_EQ(read(*reader), "hello");
  EXPECT_TRUE(reader->local_file());
  // The file has 5 bytes, so only one is left at offset 4 and a read of two must fail. The empty
  // read below succeeds although offset 5 is the very end.
  std::string too_long(2, '\0');
  EXPECT_EQ(reader->read_exact_at(too_long, 4).error(), DbError::io("failed to fill whole buffer"));
  EXPECT_TRUE(reader->read_exact_at({}, 5));

  // The byte 0xFF is never valid in UTF-8. The rename keeps it on disk, while the listing shows
  // U+FFFD in its place.
  ASSERT_TRUE(storage_.rename(dir_.file("new/folders/a"), dir_.file("b\xFF")));
  EXPECT_THAT(*storage_.list(dir_.path()), testing::UnorderedElementsAre("new", "b\uFFFD"));
  EXPECT_TRUE(storage_.remove(dir_.file("b\xFF")));
  // The second removal finds no file, which counts as success.
  EXPECT_TRUE(storage_.remove(dir_.file("b\xFF")));
  // "new" is a directory, which unlink refuses with an error other than ENOENT.
  EXPECT_EQ(storage_.remove(dir_.file("new")).error().kind(), DbError::Kind::Io);
  EXPECT_EQ(storage_.open(dir_.file("absent")).error().error_number(), ENOENT);
  EXPECT_EQ(storage_.list(dir_.file("absent")).error().error_number(), ENOENT);
}

TEST_F(LocalStorageTest, PassesTheTierCases) { tier_cases::check_all(storage_, dir_.path()); }

// A published table's only copy may lie there.
TEST_F(LocalStorageTest, DirectoriesAreDurableWithTheirFirstFile) {
  struct Syncs : disk_calls::Observer {
    void created(int) override {}
    void synced(int file) override {
      // The link under /proc/self/fd gives the path behind the descriptor, which is still open
      // during the call. The set merges directories that are synced more than once.
      paths.insert(std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)));
    }
    std::set<std::string> paths;
  } syncs;
  // Those links hold resolved paths, so a temporary directory reached through a symbolic link
  // would not match without this.
  const std::string root = std::filesystem::canonical(dir_.path());
  disk_calls::observe(&syncs);
  create(root + "/a/b/file", "");
  // Making "a" and "a/b" syncs their parents, the root and "a". The writer's sync adds the file
  // and "a/b", which holds its entry.
  EXPECT_THAT(syncs.paths,
              testing::ElementsAre(root, root + "/a", root + "/a/b", root + "/a/b/file"));

  // The directory already exists, so creating directories finds nothing missing. Only the separate
  // sync of the directory's own entry can put the root into the set.
  std::filesystem::create_directory(root + "/of-a-killed-process");
  syncs.paths.clear();
  create(root + "/of-a-killed-process/file", "");
  disk_calls::observe(nullptr);
  EXPECT_THAT(syncs.paths, testing::Contains(root));
}

TEST_F(LocalStorageTest, ANulByteNeverCutsAPath) {
  create(dir_.file("a"), "kept");
  // The length is given because a plain C string would end at the NUL byte. Cut there, the path
  // would name "a", and create() would have emptied it.
  const std::string path = dir_.file("a") + std::string("\0b", 2);
  const DbError expected = DbError::io("file name contained an unexpected NUL byte");
  EXPECT_EQ(storage_.open(path).error(), expected);
  EXPECT_EQ(storage_.create(path).error(), expected);
  EXPECT_EQ(storage_.remove(path).error(), expected);
  EXPECT_EQ(storage_.rename(path, dir_.file("c")).error(), expected);
  EXPECT_EQ(read(**storage_.open(dir_.file("a"))), "kept");
}

// The capacity of 0 acts as 1.
TEST_F(LocalStorageTest, HandlesStayOpenForTheirReadersOnly) {
  create(dir_.file("a"), "first");
  create(dir_.file("b"), "other");
  const auto first = *storage_.open(dir_.file("a"));
  // Equal descriptors show that the second open was served from the cache.
  EXPECT_EQ(first->local_file(), (*storage_.open(dir_.file("a")))->local_file());
  // Takes the only place in the cache, so from here on "a" stays open through `first` alone.
  const auto other = *storage_.open(dir_.file("b"));

  std::filesystem::remove(dir_.file("a"));
  std::filesystem::remove(dir_.file("b"));
  EXPECT_EQ(read(*first), "first");
  EXPECT_FALSE(storage_.open(dir_.file("a")));
  EXPECT_EQ(read(**storage_.open(dir_.file("b"))), "other");  // still cached
  // Eviction makes the next open go to the disk, where the name is gone, while `other` keeps its
  // own share of the handle.
  storage_.evict(dir_.file("b"));
  EXPECT_FALSE(storage_.open(dir_.file("b")));
  EXPECT_EQ(read(*other), "other");
}

TEST_F(LocalStorageTest, TheRegistryFallsBackToTheDatabaseDirectory) {
  const auto storage = std::make_shared<LocalStorage>(files_, false);
  const auto registry =
      TierRegistry::create("/db", {{"cold", dir_.file("cold"), storage}}, storage);
  ASSERT_TRUE(registry);
  EXPECT_TRUE(std::filesystem::is_directory(dir_.file("cold")));
  EXPECT_EQ(registry->resolve("cold").prefix, dir_.file("cold"));
  EXPECT_EQ(registry->resolve("unknown").prefix, "/db");
  EXPECT_EQ(registry->resolve(std::nullopt).prefix, "/db");
  EXPECT_EQ(registry->find("unknown"), nullptr);

  // A regular file stands where a parent directory is needed, so the prefix cannot be created and
  // neither can the registry.
  create(dir_.file("file"), "");
  EXPECT_FALSE(TierRegistry::create("/db", {{"bad", dir_.file("file/below"), storage}}, storage));
}

}  // namespace
}  // namespace peladb
