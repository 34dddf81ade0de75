/*
 * Damages one of three tables, by a flipped bit or a removed file, and follows it through a
 * reopening, a failing read, its listing and its removal. The second test moves the family's whole
 * directory away and back, and shows that a failed read alone doesn't get a table listed. The
 * checks go by what reads return, so the order of the reads matters: a table is listed only once
 * one has met the damage.
 */
#include <filesystem>
#include <fstream>
#include <string>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/db.h"

namespace peladb {
namespace {

namespace fs = std::filesystem;
using korvel::base::TempDir;

// Three tables hold "k" and a key of their own each; the second one is damaged.
TEST(DamagedTable, IsKnownAfterTheFirstReadAndCanBeDropped) {
  struct Case {
    const char* file;
    int at;  // where a bit flips; below 0 counted from the end
    bool is_gone = false;
  };
  for (const auto& [ending, at, is_gone] :
       {Case{".klog", 20}, Case{".klog", -65}, Case{".vlog", -1}, Case{".klog", 0, true},
        Case{".vlog", 0, true}}) {
    SCOPED_TRACE(std::string(ending) + " " + (is_gone ? "gone" : std::to_string(at)));
    const TempDir dir;
    ColumnFamilyConfig config;
    // The values have 18 bytes, more than these 10, so they go to the value log and there is a
    // .vlog file to damage.
    config.value_log_threshold = 10;
    ColumnFamilyRef family;
    const auto open = [&] {
      std::shared_ptr<Db> db = Db::open(Options(dir.path())).value();
      family = db->cf_handle("f");
      // Creates the family at the first opening; later ones find it by its name.
      if (family == nullptr) family = db->create_column_families({{"f", config}})->front();
      return db;
    };
    std::shared_ptr<Db> db = open();
    std::string damaged_file;
    for (const std::string number : {"1", "2", "3"}) {
      const std::string value = "a value of table " + number;
      // Table 1 spans "k" to "k1" and table 2 "k" to "k2", while table 3 holds "k3" alone. So a
      // read of "k3" passes by the damaged table, and "k" has an older version to fall back on.
      if (number != "3") {
        ASSERT_TRUE(db->put(family, "k", value));
      }
      ASSERT_TRUE(db->put(family, "k" + number, value));
      ASSERT_TRUE(db->flush_column_family(family));
      if (number != "2") continue;
      for (const auto& file : fs::directory_iterator(dir.file("cf-f"))) {
        const std::string path = file.path();
        // The directory comes in no particular order. Two tables exist by now, and the greatest
        // path is taken for the newer one's.
        if (path.ends_with(ending)) damaged_file = std::max(damaged_file, path);
      }
    }
    db.reset();
    if (is_gone) {
      fs::remove(damaged_file);
    } else {
      std::fstream file(damaged_file, std::ios::in | std::ios::out);
      const auto from = at < 0 ? std::ios::end : std::ios::beg;
      const int byte = file.seekg(at, from).get();
      // Reading has moved the position, so it is set again to overwrite the same byte.
      file.seekp(at, from).put(static_cast<char>(byte ^ 1));
    }

    db = open();
    EXPECT_EQ(db->get(family, "k3"), "a value of table 3");
    EXPECT_TRUE(db->damaged_tables(family).empty());
    EXPECT_EQ(db->get(family, "k2").error().kind(),
              is_gone ? DbError::Kind::Io : DbError::Kind::Corruption);
    const std::vector<DamagedTable> damaged = db->damaged_tables(family);
    ASSERT_EQ(damaged.size(), 1u);
    EXPECT_EQ(damaged[0].smallest, "k");
    EXPECT_EQ(damaged[0].largest, "k2");

    ASSERT_TRUE(db->drop_table(family, damaged[0].id));
    EXPECT_TRUE(db->drop_table(family, damaged[0].id)) << "it has gone already";
    for (int round = 0; round < 2; ++round) {
      EXPECT_TRUE(db->damaged_tables(family).empty());
      EXPECT_EQ(db->get(family, "k"), "a value of table 1");
      EXPECT_TRUE(db->get(family, "k2").error().is_not_found());
      EXPECT_EQ(db->get(family, "k3"), "a value of table 3");
      EXPECT_TRUE(db->compact_column_family(family));
      EXPECT_FALSE(fs::exists(damaged_file));
      family.reset();
      // Closes the database before the next line: the assignment alone would open the directory a
      // second time while the old handle still held it.
      db.reset();
      db = open();
    }
  }
}

// Nothing is wrong with the table.
TEST(DamagedTable, AFileThatCantBeReadIsNone) {
  const TempDir dir;
  std::shared_ptr<Db> db = Db::open(Options(dir.path())).value();
  ColumnFamilyRef family = db->create_column_families({{"f", {}}})->front();
  ASSERT_TRUE(db->put(family, "k", "v"));
  ASSERT_TRUE(db->flush_column_family(family));
  // Here the directory is missing too, not just one file in it as above: the error is Io in both
  // cases, but only the lone missing file counts as damage.
  fs::rename(dir.file("cf-f"), dir.file("away"));
  EXPECT_EQ(db->get(family, "k").error().kind(), DbError::Kind::Io);
  EXPECT_TRUE(db->damaged_tables(family).empty());
  fs::rename(dir.file("away"), dir.file("cf-f"));
  EXPECT_EQ(db->get(family, "k"), "v");
}

}  // namespace
}  // namespace peladb
