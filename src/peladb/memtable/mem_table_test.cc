/*
 * Checks a memtable against known answers and against a sorted map. The first tests put a few
 * records by hand and expect exact lookups, sizes and counts. The parameterised one sends the same
 * random puts to the table and to a std::map under each of four comparators, then compares a full
 * walk, lookups and seeks. The last lets writers, readers and a scanner work on one table at once.
 */
#include "peladb/memtable/mem_table.h"

#include <map>
#include <random>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include <gtest/gtest.h>

namespace peladb {
namespace {

constexpr uint64_t NEWEST = UINT64_MAX;

std::shared_ptr<const Comparator> memcmp_order() { return comparator_by_name("memcmp"); }

TEST(MemTableTest, FindsTheNewestVisibleVersion) {
  MemTable table(memcmp_order());
  EXPECT_FALSE(table.get("k", NEWEST, 0).found);
  EXPECT_TRUE(table.empty());

  table.put({"k", "five", 5, 0, false, false});
  table.put({"k", "nine", 9, 0, false, false});
  table.put({"k", "", 12, 0, true, false});
  table.put({"kk", "expires", 6, 100, false, true});
  // A read at sequence 7 gets version 5, because 9 is newer than the read; a read at 4 is older
  // than every version and finds nothing. The key that expires at 100 still has its value at 99
  // and reads as deleted at 100, with its sequence kept. The last two cases are both the empty
  // key, first with a data pointer and then with a null one.
  const struct {
    std::string_view key;
    uint64_t read_sequence;
    int64_t now;
    MemLookup expected;
  } cases[] = {
      {"k", 4, 0, {}},
      {"k", 7, 0, {true, false, 5, "five"}},
      {"k", 9, 0, {true, false, 9, "nine"}},
      {"k", NEWEST, 0, {true, true, 12, ""}},
      {"kk", NEWEST, 99, {true, false, 6, "expires"}},
      {"kk", NEWEST, 100, {true, true, 6, ""}},
      {"kkk", NEWEST, 0, {}},
      {"", NEWEST, 0, {}},
      {{}, NEWEST, 0, {}},
  };
  for (const auto& [key, read_sequence, now, expected] : cases) {
    const MemLookup found = table.get(key, read_sequence, now);
    EXPECT_EQ(std::tie(found.found, found.deleted, found.sequence, found.value),
              std::tie(expected.found, expected.deleted, expected.sequence, expected.value))
        << key << " " << read_sequence;
  }
  const MemEntry* entry = table.find("kk", NEWEST);
  EXPECT_EQ(entry->flags(), ENTRY_EXPIRES | ENTRY_SPARE);
  EXPECT_EQ(entry->expiry(), 100);
  // The highest sequence belongs to the deletion, and each version counts as an entry: three of
  // the one key and one of the other.
  EXPECT_EQ(table.max_seq(), 12);
  EXPECT_EQ(table.entries(), 4);
}

TEST(MemTableTest, EstimatesItsSize) {
  MemTable table(memcmp_order());
  table.put({"ab", "0123456789", 1, 0, false, false});
  // 2 key bytes and 10 value bytes on top of a fixed 64 make 76. The deletion below has no value,
  // so it adds 2 + 64 = 66.
  EXPECT_EQ(table.approx_bytes(), 76);
  const WriteRecord deletion[] = {{"ab", "", 2, 0, true, false}};
  table.apply_batch(deletion);
  EXPECT_EQ(table.approx_bytes(), 76 + 66);
  table.apply_batch({});
  EXPECT_EQ(table.entries(), 2);
}

TEST(MemTableTest, TakesLargeEntries) {
  MemTable table(memcmp_order());
  for (uint64_t i = 1; i <= 40; ++i) {
    // Keys grow from 997 to 39,880 bytes and values from 1,201 to 1,921,600. The small entries in
    // between show that neither kind damages the other.
    const std::string key(i * 997, static_cast<char>(i));
    table.put({key, std::string(i * i * 1201, 'v'), i, 0, false, false});
    table.put({std::to_string(i), "small", i, 0, false, false});
  }
  for (uint64_t i = 1; i <= 40; ++i) {
    const std::string key(i * 997, static_cast<char>(i));
    EXPECT_EQ(table.get(key, NEWEST, 0).value, std::string(i * i * 1201, 'v'));
    EXPECT_EQ(table.get(std::to_string(i), NEWEST, 0).value, "small");
  }
}

// Keys with long common beginnings, zeros and upper and lower case: whatever an order stumbles
// over.
std::string random_key(std::mt19937_64& random) {
  // The length is given because the first byte is zero: without it the view would end there and be
  // empty.
  static constexpr std::string_view BYTES("\0\1aAbB\x7F\x80\xFF", 9);
  static const std::string PREFIXES[] = {"", "common/prefix", std::string(100, 'p')};
  std::string key = PREFIXES[random() % 3];
  for (uint64_t length = random() % 10; length > 0; --length) key += BYTES[random() % BYTES.size()];
  return key;
}

class MemTableModelTest : public testing::TestWithParam<const char*> {};

TEST_P(MemTableModelTest, AgreesWithASortedMap) {
  const auto comparator = comparator_by_name(GetParam());
  struct InternalOrder {
    // Sequences run downwards within a key, so lower_bound() lands on the newest version that a
    // read may see: with versions 5 and 9, a search for 7 gives 5.
    bool operator()(const std::pair<std::string, uint64_t>& a,
                    const std::pair<std::string, uint64_t>& b) const {
      const int keys = comparator->compare(a.first, b.first);
      return keys < 0 || (keys == 0 && a.second > b.second);
    }
    const Comparator* comparator;
  };
  // The seed differs from run to run; the trace prints it when a check fails.
  const uint64_t seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937_64 random(seed);

  const auto next_key = [&] {
    std::string key = random_key(random);
    // Numbers and other keys have no common order.
    if (comparator->name() == "int64") key.resize(8);
    return key;
  };

  MemTable table(comparator);
  std::map<std::pair<std::string, uint64_t>, std::string, InternalOrder> model(
      InternalOrder{comparator.get()});
  for (int i = 0; i < 4000; ++i) {
    const std::string key = next_key();
    // Now and then the same key and sequence again, which replaces the earlier one.
    const uint64_t sequence = random() % 60;
    const std::string value = std::to_string(i);
    table.put({key, value, sequence, 0, false, false});
    model.insert_or_assign({key, sequence}, value);
  }

  MemTableIter iter(table);
  // A failed ASSERT leaves only this lambda, so the callers look at HasFatalFailure() themselves.
  const auto expect_at = [&](auto at) {
    ASSERT_EQ(iter.valid(), at != model.end());
    if (!iter.valid()) return;
    const InternalEntry& entry = iter.entry();
    // Keys are compared by the comparator and not by their bytes: insert_or_assign() keeps the
    // first spelling of a key, while the table may hold a later one.
    ASSERT_EQ(comparator->compare(entry.key, at->first.first), 0);
    ASSERT_EQ(entry.sequence, at->first.second);
    ASSERT_EQ(entry.value, at->second);
    ASSERT_EQ(entry.key_prefix, key_prefix(entry.key));
  };
  iter.seek_to_first();
  for (auto at = model.begin(); at != model.end(); ++at, iter.next()) {
    expect_at(at);
    if (HasFatalFailure()) return;
  }
  EXPECT_FALSE(iter.valid());

  for (int i = 0; i < 2000; ++i) {
    const std::string key = next_key();
    // Written sequences end at 59, so 60, 61 and NEWEST read from above all of them.
    const uint64_t sequence = i % 5 == 0 ? NEWEST : random() % 62;
    auto at = model.lower_bound({key, sequence});
    // lower_bound() may have gone on to the next key, which means that this one has no version old
    // enough.
    const bool present = at != model.end() && comparator->compare(at->first.first, key) == 0;
    const MemLookup found = table.get(key, sequence, 0);
    ASSERT_EQ(found.found, present);
    if (present) {
      ASSERT_EQ(found.value, at->second);
    }
    iter.seek(key, sequence);
    for (int steps = 0; steps < 5; ++steps) {
      expect_at(at);
      if (HasFatalFailure()) return;
      if (at == model.end()) break;
      ++at;
      iter.next();
    }
  }
}

INSTANTIATE_TEST_SUITE_P(Orders, MemTableModelTest,
                         testing::Values("memcmp", "int64", "case_insensitive", "reverse"));

TEST(MemTableTest, ServesReadersWhileWritersInsert) {
  constexpr uint64_t WRITERS = 4;
  constexpr uint64_t INSERTS = 5000;
  constexpr uint64_t KEYS = 500;
  MemTable table(memcmp_order());
  std::atomic<uint64_t> inserted[WRITERS] = {};
  const auto key_of = [](uint64_t number) { return "key" + std::to_string(number % KEYS); };
  const auto write = [&](uint64_t writer) {
    for (uint64_t i = 0; i < INSERTS; ++i) {
      // Each writer has its own remainder modulo 4, so the 20,000 sequences from 1 on are each
      // used once. All writers go through the same 500 keys, which gives every key 40 versions.
      const uint64_t sequence = 1 + i * WRITERS + writer;
      table.put({key_of(i), std::to_string(sequence), sequence, 0, false, false});
      // The release pairs with the acquire in the reader: whoever sees i + 1 here also sees the
      // put before it.
      inserted[writer].store(i + 1, std::memory_order_release);
    }
  };
  const auto read = [&](uint64_t writer) {
    for (uint64_t i = 0; i < INSERTS;) {
      const uint64_t done = inserted[writer].load(std::memory_order_acquire);
      // What an insert left behind is there as soon as it has returned.
      for (; i < done; ++i) {
        const uint64_t sequence = 1 + i * WRITERS + writer;
        const MemLookup found = table.get(key_of(i), sequence, 0);
        ASSERT_EQ(found.value, std::to_string(sequence));
        ASSERT_EQ(found.sequence, sequence);
      }
    }
  };
  const auto scan = [&] {
    for (uint64_t entries = 0; entries < WRITERS * INSERTS;) {
      // Entries are never removed, so a walk that starts after this count must meet at least as
      // many. The scanner repeats until one walk has met all 20,000.
      const uint64_t before = table.entries();
      entries = 0;
      MemTableIter iter(table);
      std::string last_key;
      uint64_t last_sequence = 0;
      for (iter.seek_to_first(); iter.valid(); iter.next(), ++entries) {
        const InternalEntry& entry = iter.entry();
        ASSERT_TRUE(last_key < entry.key ||
                    (last_key == entry.key && last_sequence > entry.sequence));
        last_key = entry.key;
        last_sequence = entry.sequence;
      }
      ASSERT_GE(entries, before);
    }
  };
  {
    // The threads join at the end of this block, before the totals are checked.
    std::vector<std::jthread> threads;
    for (uint64_t writer = 0; writer < WRITERS; ++writer) {
      threads.emplace_back(write, writer);
      threads.emplace_back(read, writer);
    }
    threads.emplace_back(scan);
  }
  EXPECT_EQ(table.entries(), WRITERS * INSERTS);
  EXPECT_EQ(table.max_seq(), WRITERS * INSERTS);
}

}  // namespace
}  // namespace peladb
