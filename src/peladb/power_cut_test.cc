// Cuts the power at random moments: copies what a disk would then hold that keeps its promises and
// nothing more, opens the copy, and compares what is found with what had been acknowledged.
//
// After a cut a file has the content of its last sync and perhaps some of what was written since.
// A directory has either the names of its last sync or those that it had just before the cut, apart
// from what happens to the other directories: a removed file can be back while a new MANIFEST
// stands, and the other way round.

#include <array>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "peladb/db.h"
#include "peladb/testing/disk_calls.h"
#include "peladb/testing/test_environment.h"
#include "peladb/testing/test_lanes.h"
#include "peladb/testing/test_layouts.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;
using korvel::base::File;
using korvel::base::TempDir;
using test_lanes::Content;

std::string read_all(const std::string& path) { return korvel::base::read_file(path).value_or(""); }

void write_all(const std::string& path, std::string_view content) {
  const auto file = File::open(path, O_WRONLY | O_CREAT | O_EXCL);
  ASSERT_TRUE(file && file->write(content));
}

// Records what is durable below one directory.
class ObservedDisk : public disk_calls::Observer {
 public:
  explicit ObservedDisk(std::string root) : root_(std::move(root)) {}

  // Called after each change of what is durable, and before it.
  std::function<void()> at_sync;

  void created(int file) override {
    if (relative_path(file)) files_by_inode_[inode_of(file)] = next_file_++;
  }

  void synced(int file) override {
    const auto path = relative_path(file);
    if (!path) return;
    if (at_sync) at_sync();
    const std::string full_path = root_ + *path;
    if (fs::is_directory(full_path)) {
      synced_names_[*path] = present_names(full_path);
    } else {
      synced_content_[files_by_inode_.at(inode_of(file))] =
          std::make_shared<const std::string>(read_all(full_path));
    }
    if (at_sync) at_sync();
  }

  // What a power cut leaves now.
  void copy_after_power_cut(const std::string& target, std::mt19937_64& random) const {
    copy_directory("", target, random);
  }

  // What the end of the process leaves now, on a disk that has lost nothing yet but still can.
  void copy_after_kill(ObservedDisk& target) const {
    target.synced_names_ = synced_names_;
    target.synced_content_ = synced_content_;
    target.next_file_ = next_file_;
    for (const auto& entry : fs::recursive_directory_iterator(root_)) {
      const std::string path = target.root_ + entry.path().string().substr(root_.size());
      if (entry.is_directory()) {
        fs::create_directory(path);
      } else {
        write_all(path, read_all(entry.path()));
        target.files_by_inode_[inode_of(path)] = files_by_inode_.at(inode_of(entry.path()));
      }
    }
  }

 private:
  using FileNumber = uint64_t;  // never used twice, unlike inodes
  static constexpr FileNumber DIRECTORY = 0;
  using Names = std::map<std::string, FileNumber>;

  static ino_t inode_of(int file) {
    struct stat status {};
    EXPECT_EQ(fstat(file, &status), 0);
    return status.st_ino;
  }
  static ino_t inode_of(const fs::path& path) {
    struct stat status {};
    EXPECT_EQ(stat(path.c_str(), &status), 0);
    return status.st_ino;
  }

  // "" for the root itself, none outside.
  std::optional<std::string> relative_path(int file) const {
    const std::string path = fs::read_symlink(fmt::format("/proc/self/fd/{}", file));
    if (!path.starts_with(root_)) return std::nullopt;
    return path.substr(root_.size());
  }

  Names present_names(const std::string& directory) const {
    Names names;
    for (const auto& entry : fs::directory_iterator(directory)) {
      names.emplace(entry.path().filename(),
                    entry.is_directory() ? DIRECTORY : files_by_inode_.at(inode_of(entry.path())));
    }
    return names;
  }

  void copy_directory(const std::string& path, const std::string& target,
                      std::mt19937_64& random) const {
    fs::create_directory(target);
    const Names present = present_names(root_ + path);
    const auto synced = synced_names_.find(path);
    const Names names = random() % 2 == 0               ? present
                        : synced == synced_names_.end() ? Names()
                                                        : synced->second;
    for (const auto& [name, file] : names) {
      const std::string entry = fmt::format("{}/{}", path, name);
      const std::string copy = fmt::format("{}/{}", target, name);
      if (file == DIRECTORY) {
        copy_directory(entry, copy, random);
        continue;
      }
      const auto content = synced_content_.find(file);
      std::string kept = content == synced_content_.end() ? "" : *content->second;
      if (const auto now = present.find(name); now != present.end() && now->second == file) {
        keep_some_changes(kept, read_all(root_ + entry), random);
      }
      write_all(copy, kept);
    }
  }

  // Any of the sectors written since the last sync can be on disk, and some of what was appended.
  static void keep_some_changes(std::string& kept, std::string_view written,
                                std::mt19937_64& random) {
    constexpr size_t SECTOR_BYTES = 512;
    const size_t common = std::min(kept.size(), written.size());
    for (size_t at = 0; at < common; at += SECTOR_BYTES) {
      const std::string_view sector = written.substr(at, std::min(SECTOR_BYTES, common - at));
      if (random() % 2 == 0) kept.replace(at, sector.size(), sector);
    }
    if (written.size() > kept.size())
      kept += written.substr(kept.size(), random() % (written.size() - kept.size() + 1));
  }

  const std::string root_;
  std::map<ino_t, FileNumber> files_by_inode_;
  FileNumber next_file_ = DIRECTORY + 1;
  std::map<FileNumber, std::shared_ptr<const std::string>> synced_content_;
  std::map<std::string, Names> synced_names_;  // by directory
};

constexpr size_t LANES = 2;

class PowerCutTest : public testing::Test {
 protected:
  explicit PowerCutTest(WalLayout layout) : layout_(layout) {}

  // A directory as a cut or a kill left it, and what it has to hold.
  struct Remains {
    std::string directory;
    std::array<uint64_t, LANES> acknowledged;  // commits of each lane
    std::unique_ptr<ObservedDisk> disk;        // after a kill
  };

  std::string new_directory() { return directory_.file(fmt::format("{}", ++directories_)); }

  static Content content_after(size_t lane, uint64_t commits) {
    Content content;
    for (uint64_t commit = 1; commit <= commits; ++commit) test_lanes::apply(lane, commit, content);
    return content;
  }

  std::shared_ptr<Db> open(const std::string& directory) {
    Options options = test_layouts::options(directory, layout_, SyncMode::Full);
    options.tiers = {{.name = "cold", .prefix = directory + "/cold", .backend = LocalTier()}};
    options.tier_move_interval = std::chrono::milliseconds(2);
    if (migrates_) options.unified_memtable = options.migrate_to_unified = true;
    auto db = Db::open(std::move(options));
    EXPECT_TRUE(db) << db.error().to_string();
    return db ? *db : nullptr;
  }

  // Those that each lane spreads over: only the unified log keeps a commit over two whole.
  std::vector<ColumnFamilyRef> families_of(const Db& db) const {
    if (layout_ == WalLayout::Unified) return {db.cf_handle("full"), db.cf_handle("second")};
    return {db.cf_handle("full")};
  }

  // How many commits of each lane the database holds: all that were acknowledged, and perhaps one
  // more. Fails when it is neither.
  std::array<uint64_t, LANES> commits_found(Db& db,
                                            const std::array<uint64_t, LANES>& acknowledged) {
    std::array<uint64_t, LANES> commits = acknowledged;
    const std::vector<ColumnFamilyRef> families = families_of(db);
    for (size_t lane = 0; lane < LANES; ++lane) {
      if (families.front() == nullptr) {
        EXPECT_EQ(acknowledged[lane], 0u) << "the column family is gone";
        continue;
      }
      const auto found = test_lanes::read_lane(db, families, lane);
      if (!found) {
        ADD_FAILURE() << found.error().to_string();
        continue;
      }
      Content expected = content_after(lane, acknowledged[lane]);
      if (*found == expected) continue;
      test_lanes::apply(lane, ++commits[lane], expected);
      EXPECT_TRUE(*found == expected)
          << "lane " << lane << " is neither before nor after commit " << commits[lane] << ": "
          << test_lanes::first_difference(*found, expected);
    }
    return commits;
  }

  // Writes until every lane has that many commits, while `disk` loses its power now and then.
  void write_and_cut(const std::string& directory, ObservedDisk& disk,
                     std::array<uint64_t, LANES> start, uint64_t commits, uint64_t cut_every,
                     uint64_t kill_every) {
    std::array<std::atomic<uint64_t>, LANES> acknowledged{};
    for (size_t lane = 0; lane < LANES; ++lane) acknowledged[lane] = start[lane];
    disk.at_sync = [&] {
      const bool cut = random_() % cut_every == 0;
      const bool kill = kill_every != 0 && random_() % kill_every == 0;
      for (const bool killed : {false, true}) {
        if (!(killed ? kill : cut)) continue;
        Remains remains{new_directory(), {}, nullptr};
        for (size_t lane = 0; lane < LANES; ++lane) remains.acknowledged[lane] = acknowledged[lane];
        if (killed) {
          fs::create_directory(remains.directory);
          remains.disk = std::make_unique<ObservedDisk>(remains.directory);
          disk.copy_after_kill(*remains.disk);
        } else {
          disk.copy_after_power_cut(remains.directory, random_);
        }
        remains_.push_back(std::move(remains));
      }
    };
    disk_calls::observe(&disk);
    {
      const auto db = open(directory);
      ASSERT_NE(db, nullptr);
      start = commits_found(*db, start);
      // Somebody has seen them now.
      for (size_t lane = 0; lane < LANES; ++lane) acknowledged[lane] = start[lane];
      if (db->cf_handle("full") == nullptr) {
        const ColumnFamilyConfig config = test_lanes::partitioned_config(SyncMode::Full, LANES);
        const auto created = db->create_column_families({{"full", config}, {"second", config}});
        ASSERT_TRUE(created) << created.error().to_string();
      }
      const std::vector<ColumnFamilyRef> families = families_of(*db);
      std::vector<std::thread> writers;
      for (size_t lane = 0; lane < LANES; ++lane) {
        writers.emplace_back([&, lane] {
          for (uint64_t commit = start[lane] + 1; commit <= start[lane] + commits; ++commit) {
            const Status committed = test_lanes::commit(*db, families, lane, commit);
            ASSERT_TRUE(committed) << committed.error().to_string();
            acknowledged[lane] = commit;
            if (commit % 100 == 50) {
              EXPECT_TRUE(db->flush_column_family(families.back()));
              EXPECT_TRUE(db->compact_column_family(families.back()));
            }
          }
        });
      }
      for (std::thread& writer : writers) writer.join();
    }
    disk_calls::observe(nullptr);
    disk.at_sync = nullptr;
  }

  // Opens everything that the cuts left so far.
  void check_cuts() {
    for (Remains& remains : std::exchange(remains_, {})) {
      if (remains.disk != nullptr) {
        kills_.push_back(std::move(remains));
        continue;
      }
      SCOPED_TRACE(remains.directory);
      for (const bool again : {false, true}) {
        SCOPED_TRACE(again ? "second open" : "first open");
        const auto db = open(remains.directory);
        ASSERT_NE(db, nullptr);
        commits_found(*db, remains.acknowledged);
      }
      ++cuts_;
      if (!HasFailure()) fs::remove_all(remains.directory);
      ASSERT_FALSE(HasFailure());
    }
  }

  // A new database that meets a cut at one moment in `cut_every`, and a kill at one in
  // `kill_every`.
  void write_new_database(uint64_t commits, uint64_t cut_every, uint64_t kill_every) {
    const std::string directory = new_directory();
    fs::create_directory(directory);
    ObservedDisk disk(directory);
    ASSERT_NO_FATAL_FAILURE(write_and_cut(directory, disk, {}, commits, cut_every, kill_every));
    check_cuts();
  }

  // The processes that were killed have successors, which meet the cut.
  void cut_after_kills(uint64_t cut_every) {
    for (Remains& killed : std::exchange(kills_, {})) {
      SCOPED_TRACE("after a kill");
      ASSERT_NO_FATAL_FAILURE(
          write_and_cut(killed.directory, *killed.disk, killed.acknowledged, 3, cut_every, 0));
      ASSERT_NO_FATAL_FAILURE(check_cuts());
      fs::remove_all(killed.directory);
    }
  }

  const WalLayout layout_;
  bool migrates_ = false;
  const uint64_t seed_ = test_seed();
  std::mt19937_64 random_{seed_};
  TempDir directory_;
  uint64_t directories_ = 0;
  std::vector<Remains> remains_;
  std::vector<Remains> kills_;
  uint64_t cuts_ = 0;
};

class PowerCut : public PowerCutTest, public testing::WithParamInterface<WalLayout> {
 protected:
  PowerCut() : PowerCutTest(GetParam()) {}
};

INSTANTIATE_TEST_SUITE_P(Layouts, PowerCut, test_layouts::both(), test_layouts::name);

TEST_P(PowerCut, LosesNothingThatWasAcknowledgedOrSeen) {
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed_));
  ASSERT_NO_FATAL_FAILURE(write_new_database(70 * test_scale(), 16, 100));
  ASSERT_NO_FATAL_FAILURE(cut_after_kills(4));
  EXPECT_GT(cuts_, 0u);
}

class MigrationPowerCut : public PowerCutTest {
 protected:
  MigrationPowerCut() : PowerCutTest(WalLayout::PerColumnFamily) {}
};

TEST_F(MigrationPowerCut, LosesNothingAndCanBeRepeated) {
  SCOPED_TRACE("KORVEL_TEST_SEED=" + std::to_string(seed_));
  ASSERT_NO_FATAL_FAILURE(write_new_database(40, UINT64_MAX, 8));
  ASSERT_FALSE(kills_.empty());
  std::swap(kills_.front(), kills_[kills_.size() / 2]);  // most likely with tables and logs
  kills_.resize(std::min<size_t>(kills_.size(), test_scale()));
  migrates_ = true;
  ASSERT_NO_FATAL_FAILURE(cut_after_kills(1));
  EXPECT_GT(cuts_, 0u);
}

}  // namespace
}  // namespace peladb
