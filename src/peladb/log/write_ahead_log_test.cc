/*
 * Tests the write-ahead log through real files in a temporary directory: the bytes it writes, what
 * replay returns, and how it behaves when writes, syncs or the files themselves fail. The typical
 * test appends records through a handle, lets the handle close, changes the files if needed, then
 * replays them into a memtable and compares entries. Failures are provoked with a file size limit
 * or with symlinks to device files, which have to exist before the log is opened. Several tests
 * depend on which handle is still open, since an open log's file can be longer than its frames.
 */
#include "peladb/log/write_ahead_log.h"

#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <thread>
#include <vector>

#include <fmt/core.h>
#include <gtest/gtest.h>
#include <sys/resource.h>

#include "base/hex.h"
#include "base/log.h"
#include "base/testing/temp_dir.h"
#include "peladb/common/comparator.h"
#include "peladb/log/damaged_log.h"
#include "peladb/memtable/mem_table.h"

namespace peladb {
namespace {

using korvel::base::read_file;
using korvel::base::TempDir;

WriteRecord put(std::string_view key, std::string_view value, uint64_t sequence,
                int64_t expiry = 0) {
  return {key, value, sequence, expiry, false, false};
}

// The latch and the sync counter belong to the fixture and are shared by the handles opened
// through it, so the counts add up over reopened logs within one test.
class WalTest : public testing::Test {
 protected:
  std::unique_ptr<WalHandle> open(SyncMode mode, Duration interval = {}) {
    auto handle = Wal::open(path, mode, interval, latch, syncs);
    EXPECT_TRUE(handle.has_value()) << handle.error().to_string();
    return std::move(*handle);
  }

  // Appends one record at a time, giving each its own frame. The handle closes on return, so
  // callers find the files as a closed log leaves them.
  void write(SyncMode mode, const std::vector<WriteRecord>& records) {
    const auto handle = open(mode);
    for (const WriteRecord& record : records)
      EXPECT_TRUE(handle->wal()->append({&record, 1}).has_value());
  }

  // Every replayed entry as "key@sequence=value", in table order.
  std::vector<std::string> replayed() {
    // The memtable sorts by key, so the result does not depend on which stripe held a record or on
    // the order in which stripes are read.
    MemTable table(comparator_by_name("memcmp"));
    const auto highest = replay_wal(path, [&](const WriteRecord& record) { table.put(record); });
    EXPECT_TRUE(highest.has_value());
    EXPECT_EQ(*highest, table.max_seq());
    std::vector<std::string> entries;
    MemTableIter iter(table);
    for (iter.seek_to_first(); iter.valid(); iter.next()) {
      const InternalEntry& entry = iter.entry();
      entries.push_back(fmt::format("{}@{}={}", entry.key, entry.sequence, entry.value));
    }
    return entries;
  }

  const TempDir dir;
  const std::string path = dir.file("wal-0.log");
  const std::shared_ptr<FailStopLatch> latch = std::make_shared<FailStopLatch>();
  const std::shared_ptr<std::atomic<uint64_t>> syncs = std::make_shared<std::atomic<uint64_t>>();
};

using Strings = std::vector<std::string>;

// Pins the on-disk format byte by byte; a change that breaks this test also makes existing logs
// unreadable or misread.
TEST_F(WalTest, WritesExactFrames) {
  const auto handle = open(SyncMode::Full);
  Wal& wal = *handle->wal();
  ASSERT_TRUE(wal.append({}).has_value());
  const WriteRecord records[] = {
      put("a", "bc", 7),
      put("a", "bc", 7, -1),
      {"a", "", 300, 0, true, false},
      {"a", "", 1, 0, false, true},
  };
  ASSERT_TRUE(wal.append({records, 1}).has_value());
  ASSERT_TRUE(wal.append({records + 1, 3}).has_value());
  // One sync for each append in this mode, the empty one included.
  EXPECT_EQ(*syncs, 3);
  ASSERT_TRUE(handle->close().has_value());
  const std::string bytes = *read_file(path);
  // Skips the empty frame (8 bytes), the frame of the first record (8 + 7) and the header of the
  // frame under test (8).
  const std::string payload = bytes.substr(8 + 15 + 8);
  EXPECT_EQ(korvel::base::hex_string(bytes.substr(0, 23)),
            "0000000000000000"
            "07000000d2ff427b00010207616263");
  // One payload holds three records. In the first, flags 02 announce an expiry, stored after
  // sequence 07 as 01, the zigzag form of -1. In the second, ac 02 is the varint for 300. An
  // expiry of 0 is not stored, so the others have no such field.
  EXPECT_EQ(korvel::base::hex_string(payload),
            "0201020701616263"
            "010100ac0261"
            "1001000161");
  EXPECT_EQ(wal.bytes_written(), bytes.size());
}

TEST_F(WalTest, DecodesOnlyWholeRecords) {
  // The values are chosen so that cuts fall inside multi-byte numbers: length 200 takes two varint
  // bytes, the sequence nine and the expiry ten. With flags, value length, key and value the
  // payload is 228 bytes, and each shorter prefix has to be refused.
  const std::string key(200, 'k');
  write(SyncMode::Full, {put(key, "value", 1ULL << 60, INT64_MIN)});
  const std::string payload = read_file(path)->substr(8);
  for (size_t length = 0; length <= payload.size(); ++length) {
    korvel::base::ByteReader reader(std::string_view(payload).substr(0, length));
    WriteRecord record;
    ASSERT_EQ(decode_wal_record(reader, record), length == payload.size()) << length;
    if (length < payload.size()) continue;
    EXPECT_EQ(record.key, key);
    EXPECT_EQ(record.value, "value");
    EXPECT_EQ(record.sequence, 1ULL << 60);
    EXPECT_EQ(record.expiry, INT64_MIN);
  }
}

TEST_F(WalTest, EveryModeReplaysWhatItAcknowledged) {
  for (const SyncMode mode : {SyncMode::None, SyncMode::Full, SyncMode::Interval}) {
    constexpr int THREADS = 6;
    constexpr int COMMITS = 40;
    {
      // Declared before the threads, so the threads are joined first when the block ends and the
      // handle closes after their last append.
      const auto handle = open(mode, std::chrono::milliseconds(1));
      std::vector<std::jthread> threads;
      for (int thread = 0; thread < THREADS; ++thread) {
        threads.emplace_back([&, thread] {
          for (int i = 0; i < COMMITS; ++i) {
            const std::string key = fmt::format("{}-{}", thread, i);
            const std::string other_key = key + '+';
            // Gives each commit its own sequence: thread 2 with i = 5 gets 1 + 80 + 5 = 86. The
            // two records of a commit share it and differ by key.
            const auto sequence = static_cast<uint64_t>(1 + thread * COMMITS + i);
            const WriteRecord records[] = {put(key, "x", sequence), put(other_key, "y", sequence)};
            EXPECT_TRUE(handle->wal()->append(records).has_value());
          }
        });
      }
    }
    EXPECT_EQ(replayed().size(), 2 * THREADS * COMMITS) << to_string(mode);
    // Full mode keeps to the base file, while the other modes spread over four.
    for (const char* stripe : {".s1", ".s2", ".s3"})
      EXPECT_EQ(std::filesystem::exists(path + stripe), mode != SyncMode::Full);
    EXPECT_TRUE(remove_wal_files(path));
    // The second call finds nothing to remove and still succeeds. The empty directory afterwards
    // gives the next mode a fresh start.
    EXPECT_TRUE(remove_wal_files(path));
    EXPECT_TRUE(std::filesystem::is_empty(dir.path()));
  }
}

TEST_F(WalTest, ReplayEndsAtTheFirstDamagedFrame) {
  write(SyncMode::Full, {put("a", "1", 1), put("b", "2", 2), put("c", "3", 3)});
  const std::string whole = *read_file(path);
  // The three records encode to the same size, 8 header bytes and 6 of payload, so a frame is 14
  // bytes and the file 42.
  const size_t frame = whole.size() / 3;
  // The other stripes are read in full.
  std::filesystem::copy_file(path, path + ".s2");
  // Replaces the base file and returns how many entries replay took from it. The intact copy in
  // stripe 2 adds three each time, which are subtracted.
  const auto with = [&](std::string_view bytes) {
    EXPECT_TRUE(korvel::base::replace_file(path, bytes).has_value());
    MemTable table(comparator_by_name("memcmp"));
    EXPECT_TRUE(
        replay_wal(path, [&](const WriteRecord& record) { table.put(record); }).has_value());
    return table.entries() - 3;
  };
  // A cut at 27 bytes leaves 27 / 14 = 1 whole frame.
  for (size_t length = 0; length <= whole.size(); ++length)
    EXPECT_EQ(with(whole.substr(0, length)), length / frame) << length;
  // A flipped bit in a length, checksum or payload costs its own frame and those after it: bit 112
  // is in byte 14, the start of the second frame, so one entry is left.
  for (size_t bit = 0; bit < 8 * whole.size(); ++bit) {
    std::string damaged = whole;
    damaged[bit / 8] = static_cast<char>(damaged[bit / 8] ^ 1 << bit % 8);
    EXPECT_EQ(with(damaged), bit / 8 / frame) << bit;
  }
  // A length that only a much larger file could hold costs no memory.
  EXPECT_EQ(with(whole + std::string("\xF0\xFF\xFF\xFF____payload", 15)), 3);
}

// Each of the value's bytes could be the first of 16 MiB of records.
TEST_F(WalTest, ATornFrameIsSearchedForOthersWithinBounds) {
  write(SyncMode::Full, {put("a", std::string(20 << 20, '\x01'), 1)});
  // Cutting one byte makes the only frame incomplete, so no record is inserted and the highest
  // sequence stays 0.
  std::filesystem::resize_file(path, std::filesystem::file_size(path) - 1);
  std::vector<LogDamage> damages;
  EXPECT_EQ(replay_wal(
                path, [](const WriteRecord&) {}, &damages),
            0U);
  // Only one frame was ever written, so an entry here does not prove that an intact frame follows
  // the damage.
  EXPECT_EQ(damages.size(), 1U);  // to be on the safe side
}

TEST_F(WalTest, LargeFramesAndReopening) {
  // Larger than the replay buffer's 64 KiB, so reading has to grow the buffer and carry over bytes
  // left from the previous read.
  const std::string large(300'000, 'v');
  write(SyncMode::None, {put("a", large, 1), put("b", "small", 2), put("c", large, 3)});
  uint64_t size = 0;
  // Summed over the directory because this mode has several stripe files; a reopened log counts
  // the bytes already in all of them.
  for (const auto& file : std::filesystem::directory_iterator(dir.path())) size += file.file_size();
  {
    const auto handle = open(SyncMode::None);
    EXPECT_EQ(handle->wal()->bytes_written(), size);
  }
  write(SyncMode::None, {put("d", "4", 4)});
  EXPECT_EQ(replayed(), (Strings{"a@1=" + large, "b@2=small", "c@3=" + large, "d@4=4"}));
}

TEST_F(WalTest, FramesAppendedBehindADamagedEndAreReplayed) {
  const std::string left_by_kill = dir.file("left");
  {
    const auto handle = open(SyncMode::Full);
    const std::string value(100, 'v');
    for (uint64_t i = 1; i <= 100; ++i) {
      const WriteRecord record = put("key", value, i);
      ASSERT_TRUE(handle->wal()->append({&record, 1}).has_value());
    }
    // Copied while the log is still open, which gives the file that a killed process would leave.
    // Closing then shortens the original.
    std::filesystem::copy_file(path, left_by_kill);
  }
  const uint64_t good_bytes = std::filesystem::file_size(path);
  EXPECT_GT(std::filesystem::file_size(left_by_kill), good_bytes);
  std::filesystem::rename(left_by_kill, path);
  EXPECT_EQ(replayed().size(), 100);

  const WriteRecord last = put("last", "", 101);
  // The passes build on each other. The first opens the file left by the kill and appends a
  // 16-byte frame; the second tears one byte off that frame. Both times the log must resume at the
  // same good end, or replay would stop before the new frame.
  for (const size_t torn_bytes : {0, 1}) {
    std::filesystem::resize_file(path, std::filesystem::file_size(path) - torn_bytes);
    const auto handle = open(SyncMode::Full);
    EXPECT_EQ(handle->wal()->bytes_written(), good_bytes);
    ASSERT_TRUE(handle->wal()->append({&last, 1}).has_value());
    EXPECT_EQ(replayed().size(), 101);
  }
}

TEST_F(WalTest, ClosedLogsRefuse) {
  const WriteRecord record = put("a", "1", 1);
  for (const SyncMode mode : {SyncMode::None, SyncMode::Full}) {
    const auto handle = open(mode);
    EXPECT_TRUE(handle->close().has_value());
    EXPECT_TRUE(handle->close().has_value());
    const Status appended = handle->wal()->append({&record, 1});
    EXPECT_EQ(appended.error(), DbError::invalid_db(mode == SyncMode::None ? "wal closed" : ""));
  }
  // Four files without syncing on append and one in Full mode; the second close of each handle
  // adds none.
  EXPECT_EQ(*syncs, 5);  // one a file
  EXPECT_TRUE(
      Wal::open(dir.file("none/wal"), SyncMode::Full, {}, {}, {}).error().is(DbError::Kind::Io));
}

TEST_F(WalTest, AFailedWriteDoesNotHideLaterFrames) {
  // Ignoring the signal makes a write beyond the size limit fail with an error instead of killing
  // the test process.
  std::signal(SIGXFSZ, SIG_IGN);
  for (const SyncMode mode : {SyncMode::None, SyncMode::Full}) {
    const auto handle = open(mode);
    const std::string large(100'000, 'v');
    const WriteRecord records[] = {put("a", "1", 1), put("b", large, 2), put("c", "3", 3)};
    ASSERT_TRUE(handle->wal()->append({records, 1}).has_value());

    rlimit limit;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &limit), 0);
    // Only the soft limit drops, because a lowered hard limit could not be raised again without
    // privilege.
    const rlimit low = {5'000, limit.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &low), 0);
    const Status failed = handle->wal()->append({records + 1, 1});
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &limit), 0);
    EXPECT_TRUE(!failed && failed.error().is(DbError::Kind::Io));

    // Replay stops at a damaged frame, so this record is found only if nothing of the failed one
    // is left in front of it.
    ASSERT_TRUE(handle->wal()->append({records + 2, 1}).has_value());
    EXPECT_EQ(replayed(), (Strings{"a@1=1", "c@3=3"}));
    // A failed write that leaves the log usable must not trip the latch, in contrast to a failed
    // sync.
    EXPECT_TRUE(latch->check().has_value());
    remove_wal_files(path);
  }
  std::signal(SIGXFSZ, SIG_DFL);
}

// The writers of a batch are told no reason. On a full disk they keep trying.
TEST(WalDeathTest, ASyncedLogTellsTheOperatorOnceWhyItTakesNothing) {
  // Runs the child as a fresh execution of the test binary rather than continuing a fork of a
  // process that may have threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto write = [] {
    korvel::base::start_logging(korvel::base::LogFilter::parse("error"));
    std::signal(SIGXFSZ, SIG_IGN);
    // The hard limit can drop too, since this process ends after the test.
    const rlimit low = {5'000, 5'000};
    if (setrlimit(RLIMIT_FSIZE, &low) != 0) std::abort();
    const TempDir dir;
    const auto handle = Wal::open(dir.file("wal-0.log"), SyncMode::Full, {}, {}, {}).value();
    const std::string large(10'000, 'v');
    const WriteRecord record = put("a", large, 1);
    for (int attempt = 0; attempt < 3; ++attempt) {
      if (handle->wal()->append({&record, 1}).error() != DbError::from_status(-4)) std::abort();
    }
  };
  // The pattern spans the whole error output and allows a single line, so three failed attempts
  // must log one message. The lambda returns before the exit, which lets its temporary directory
  // be cleaned up.
  EXPECT_EXIT((write(), std::exit(0)), testing::ExitedWithCode(0),
              "^[^\n]*peladb: wal write failed: File too large \\(os error 27\\)\n$");
}

TEST_F(WalTest, AFailedSyncTripsTheLatchAndStopsTheLog) {
  // The system takes writes to this file and refuses to sync it.
  std::filesystem::create_symlink("/dev/null", path);
  const auto handle = open(SyncMode::Full);
  const WriteRecord record = put("a", "1", 1);
  // The second attempt shows that the log keeps refusing after the failed sync.
  for (int attempt = 0; attempt < 2; ++attempt)
    EXPECT_EQ(handle->wal()->append({&record, 1}).error(), DbError::from_status(-4));
  EXPECT_EQ(latch->check().error().message(),
            "wal group-commit fsync failed: Invalid argument (os error 22)");
  // Syncs that fail are not counted.
  EXPECT_EQ(*syncs, 0);
}

TEST_F(WalTest, AFailedIntervalSyncTripsTheLatch) {
  std::filesystem::create_symlink("/dev/null", path + ".s1");
  const auto handle = open(SyncMode::Interval, std::chrono::milliseconds(1));
  const WriteRecord record = put("a", "1", 1);
  // Succeeds because the sync happens later, on the interval; its failure can reach the caller
  // only through the latch, awaited below.
  ASSERT_TRUE(handle->wal()->append({&record, 1}).has_value());
  while (!latch->poisoned()) std::this_thread::yield();
  EXPECT_EQ(latch->check().error().message(),
            "wal interval fsync failed: Invalid argument (os error 22)");
}

TEST_F(WalTest, ADamagedEndThatStaysStopsTheLog) {
  // Neither takes the frame nor lets itself be cut.
  std::filesystem::create_symlink("/dev/full", path);
  const auto handle = open(SyncMode::Full);
  const WriteRecord record = put("a", "1", 1);
  EXPECT_FALSE(handle->wal()->append({&record, 1}).has_value());
  // A failed write trips the latch here because the damaged end can't be cut off, and later frames
  // behind it would be lost to replay.
  EXPECT_TRUE(latch->poisoned());
}

}  // namespace
}  // namespace peladb
