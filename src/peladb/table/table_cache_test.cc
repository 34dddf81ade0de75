/*
 * Exercises the two caches behind table reads: BlockCache, which finds blocks by table id and
 * offset, and TableCache, which finds open readers by table id. The BlockCache tests insert blocks
 * by hand, while the TableCacheTest fixture writes small key files to a temporary directory and
 * opens them through get_or_open(). Both halves check the counters and the budgets, and that a
 * block or reader somebody still holds stays usable after the cache has dropped it. The threaded
 * tests close a scope to join their threads before they look at the final counts.
 */
#include "peladb/table/table_cache.h"

#include <filesystem>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "peladb/table/block_cache.h"
#include "peladb/table/level_iterator.h"
#include "peladb/table/table_writer.h"
#include "peladb/tier/local_tier.h"

namespace peladb {
namespace {

Block::Owner block(std::string_view bytes) {
  Block::Owner made = Block::allocate(static_cast<uint32_t>(bytes.size()));
  bytes.copy(made->bytes(), bytes.size());
  return made;
}

TEST(BlockCache, WithoutABudgetKeepsAndCountsNothing) {
  BlockCache cache(0);
  cache.insert(1, 0, block("a"));
  EXPECT_FALSE(cache.get(1, 0));
  EXPECT_EQ(cache.misses(), 0u);
}

TEST(BlockCache, KeepsTheFirstCopyOfABlock) {
  BlockCache cache(1 << 20);
  cache.insert(1, 0, block("first"));
  cache.insert(1, 0, block("second"));
  EXPECT_EQ(cache.get(1, 0).view(), "first");
  EXPECT_FALSE(cache.get(2, 0));
  EXPECT_EQ(cache.hits(), 1u);
  EXPECT_EQ(cache.misses(), 1u);
}

// 15 bytes give each shard the smallest capacity: one block. Offsets that differ by 16 share a
// shard.
TEST(BlockCache, ABlockReadSinceItsInsertionSurvives) {
  BlockCache cache(15);
  cache.insert(0, 0, block("old"));
  // Nobody has read "old" since its insertion, so it makes room.
  cache.insert(0, 16, block("new"));
  EXPECT_FALSE(cache.get(0, 0));
  const HeldBlock held = cache.get(0, 16);
  EXPECT_EQ(held.view(), "new");
  // The get() above counts as a read of "new", so this time the newcomer is the one that finds no
  // room.
  cache.insert(0, 32, block("newer"));
  EXPECT_FALSE(cache.get(0, 32));
  EXPECT_EQ(cache.get(0, 16).view(), "new");
}

// Each thread holds on to more blocks than it can pin, while all are evicted many times over.
TEST(BlockCache, BlocksStayReadableWhileTheyAreHeld) {
  // The content follows from the number, so a block whose memory was reused while it was held
  // shows up as wrong bytes.
  const auto content = [](uint64_t number) {
    return std::to_string(number) + std::string(350, '.');
  };
  BlockCache cache(200'000);
  {
    std::vector<std::jthread> threads;
    for (uint64_t thread = 0; thread < 4; ++thread) {
      threads.emplace_back([&, thread] {
        std::minstd_rand random(thread + 1);
        std::vector<std::pair<uint64_t, HeldBlock>> held(thread == 0 ? 400 : 10);
        for (size_t i = 0; i < 30'000; ++i) {
          auto& [number, kept] = held[i % held.size()];
          // The slot was filled held.size() rounds ago, 400 in the first thread and 10 in the
          // others, and its block may have been evicted since. The check has to come before the
          // slot is overwritten below.
          ASSERT_TRUE(!kept || kept.view() == content(number));
          number = random() % 1000;
          // The table id is derived from the number, so a number has just one cache key.
          kept = cache.get(number % 3, number);
          if (kept) continue;
          const std::string bytes = content(number);
          Block::Owner fresh =
              cache.allocate(number % 3, number, static_cast<uint32_t>(bytes.size()));
          bytes.copy(fresh->bytes(), bytes.size());
          // Another thread may have inserted the same number since the get(). Whichever copy comes
          // back, its bytes are the same.
          kept = cache.insert(number % 3, number, std::move(fresh));
        }
      });
    }
  }
  EXPECT_GT(cache.hits(), 10'000u);
  size_t cached = 0;
  for (uint64_t number = 0; number < 1000; ++number) cached += bool(cache.get(number % 3, number));
  // A content has at least 351 bytes, so the left side understates what the blocks take. Even if
  // Block itself took nothing, at most 571 of the 1000 could be cached.
  EXPECT_LT(cached * (350 + sizeof(Block)), 200'000u);
}

class TableCacheTest : public testing::Test {
 protected:
  // Of a table with one block: its index entry, key and hint, and one word of the filter.
  static constexpr uint64_t TABLE_BYTES = 48 + 18 + 64 + 8;

  // Writes a key file with a single entry and returns a request for it, without a slot and with a
  // block cache that has no budget.
  TableOpenRequest table(uint64_t id) {
    const std::string path = dir_.file(std::to_string(id) + ".klog");
    TableWriterOptions options;
    options.comparator = comparator_by_name("memcmp");
    auto writer = *TableWriter::create(path, options);
    EXPECT_TRUE(writer->add({.key = "a key of 18 bytes.", .value = "v", .sequence = 1}));
    EXPECT_TRUE(writer->finish());
    return {id, path, storage_, options.comparator, std::make_shared<BlockCache>(0)};
  }

  korvel::base::TempDir dir_;
  std::shared_ptr<LocalStorage> storage_ =
      std::make_shared<LocalStorage>(std::make_shared<OpenFileCache>(8), true);
};

TEST_F(TableCacheTest, OpensATableOnceUntilItIsRemoved) {
  TableCache cache(8, 0);
  const TableOpenRequest request = table(1);
  const auto opened = *cache.get_or_open(request);
  EXPECT_EQ(*cache.get_or_open(request), opened);
  EXPECT_EQ(cache.misses(), 1u);
  EXPECT_EQ(cache.hits(), 1u);
  EXPECT_EQ(cache.resident_bytes(), TABLE_BYTES);

  EXPECT_EQ(cache.remove(1), opened);
  EXPECT_EQ(cache.remove(1), nullptr);
  EXPECT_EQ(cache.resident_bytes(), 0u);
  // The pointer held by the test keeps the reader open after the cache has let go of it.
  EXPECT_TRUE(opened->find("a key of 18 bytes.", 1, 0)->found);

  std::filesystem::remove(request.klog_path);
  // The storage keeps files open; through such a file the deleted table might still be readable.
  storage_->evict(request.klog_path);
  EXPECT_FALSE(cache.get_or_open(request));
  EXPECT_EQ(cache.open_tables(), 0u);
}

TEST_F(TableCacheTest, ASlotHoldsTheTableWhileItIsCached) {
  TableCache cache(1, 0);
  const TableOpenRequest plain = table(1);
  TableOpenRequest first = plain;
  TableOpenRequest second = plain;
  first.slot = std::make_shared<TableSlot>();
  second.slot = std::make_shared<TableSlot>();
  std::weak_ptr<const TableReader> reader;
  {
    const auto opened = *cache.get_or_open(plain);
    reader = opened;
    // The table was opened through a request without a slot, so no slot knows of it yet.
    EXPECT_EQ(first.slot->load(), nullptr);
    EXPECT_EQ(*cache.get_or_open(first), opened);
    EXPECT_EQ(*cache.get_or_open(second), opened);
    EXPECT_EQ(first.slot->load(), opened);
    // Both requests with slots found the table that was already open; filling a slot is not a
    // miss.
    EXPECT_EQ(cache.misses(), 1u);
  }
  cache.remove(1);
  EXPECT_EQ(first.slot->load(), nullptr);
  EXPECT_EQ(second.slot->load(), nullptr);
  // Neither slot may keep a reference of its own, or the reader would outlive its removal.
  EXPECT_TRUE(reader.expired());
  EXPECT_TRUE(cache.get_or_open(first));
  EXPECT_EQ(cache.misses(), 2u);
}

// Another database can publish a table without entries.
TEST_F(TableCacheTest, AnEntryOutlivesTheStepAcrossAnEmptyTable) {
  const auto cache = std::make_shared<TableCache>(8, 0);
  TableList tables;
  for (uint64_t id = 1; id <= 3; ++id) {
    TableOpenRequest request = table(id);
    // table() has already written one entry. The file is written again, with nothing in it for id
    // 2 and with "b" for id 3.
    if (id > 1) {
      TableWriterOptions options;
      options.comparator = request.comparator;
      const auto writer = *TableWriter::create(request.klog_path, options);
      if (id == 3) {
        ASSERT_TRUE(writer->add({.key = "b", .value = "v", .sequence = 1}));
      }
      ASSERT_TRUE(writer->finish());
    }
    tables.push_back(std::make_shared<const Table>(TableMeta(), std::move(request), cache));
  }
  const auto comparator = comparator_by_name("memcmp");
  LevelIterator entries(tables, *comparator);
  entries.seek_to_first();
  // From here on the cache no longer holds table 1, so the view taken next depends on what the
  // iterator keeps alive.
  cache->remove(1);
  const std::string_view key = entries.entry().key;
  entries.next();
  EXPECT_EQ(entries.entry().key, "b");
  EXPECT_EQ(key, "a key of 18 bytes.");
}

TEST_F(TableCacheTest, StaysWithinItsBudgets) {
  // The eviction starts in the shard of the table just opened.
  TableCache one(0, 0);
  const TableOpenRequest a = table(1);
  const TableOpenRequest b = table(2);
  ASSERT_TRUE(one.get_or_open(a));
  ASSERT_TRUE(one.get_or_open(b));
  EXPECT_EQ(one.open_tables(), 1u);
  EXPECT_EQ(one.evictions(), 1u);
  // Table 1 is still cached, so it was table 2 that was evicted during its own opening, although
  // get_or_open() returned it.
  EXPECT_NE(one.remove(1), nullptr);

  // Smaller than any table: the last one stays.
  TableCache small(100, 1);
  ASSERT_TRUE(small.get_or_open(a));
  ASSERT_TRUE(small.get_or_open(b));
  EXPECT_EQ(small.open_tables(), 1u);

  TableCache shrinking(100, 0);
  for (const auto& request : {a, b, table(3), table(4)})
    ASSERT_TRUE(shrinking.get_or_open(request));
  EXPECT_EQ(shrinking.open_tables(), 4u);
  // Four tables take 4 * 138 = 552 bytes and the new limit is 276, so two have to go at once,
  // without waiting for the next open.
  shrinking.set_max_bytes(2 * TABLE_BYTES);
  EXPECT_EQ(shrinking.open_tables(), 2u);
}

TEST_F(TableCacheTest, ThreadsShareTablesWhileTheyAreEvicted) {
  std::vector<TableOpenRequest> requests;
  for (uint64_t id = 1; id <= 6; ++id) {
    requests.push_back(table(id));
    // Tables 2, 4 and 6 have slots and the others do not, so both ways of finding a table run side
    // by side.
    if (id % 2 == 0) requests.back().slot = std::make_shared<TableSlot>();
  }
  TableCache cache(3, 0);
  {
    std::vector<std::jthread> threads;
    for (size_t thread = 0; thread < 4; ++thread) {
      threads.emplace_back([&, thread] {
        for (size_t i = 0; i < 300; ++i) {
          // The stride differs by thread: the first visits the indexes 0, 1, 2 and so on, the
          // second 0, 2, 4, the third 0, 3 and the fourth 0, 4, 2.
          const auto opened = cache.get_or_open(requests[(i * (thread + 1)) % requests.size()]);
          ASSERT_TRUE(opened);
          EXPECT_TRUE((*opened)->find("a key of 18 bytes.", 1, 0)->found);
          // At the rounds 0, 50, 100 and so on this removes the tables 1, 3 and 5 in turn,
          // possibly while other threads are using them.
          if (i % 50 == 0) cache.remove(1 + i % 6);
        }
      });
    }
  }
  EXPECT_LE(cache.open_tables(), 3u);
  for (uint64_t id = 1; id <= 6; ++id) cache.remove(id);
  EXPECT_EQ(cache.open_tables(), 0u);
  EXPECT_EQ(cache.resident_bytes(), 0u);
}

}  // namespace
}  // namespace peladb
