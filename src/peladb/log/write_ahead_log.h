// A write-ahead log, of one family or of all: every accepted batch of writes is framed, checksummed
// and written here before it reaches the memtable, so that the memtable can be rebuilt after a
// crash.
//
// A log is one file, or four stripes that writers spread over where nobody waits for the disk. It
// is a sequence of frames, one for each append: payload length (u32 little-endian), CRC-32 of the
// payload, and the payload, the records back to back. While a log with synced commits is open,
// bytes 0xFF follow its frames. A log that only belongs to flushed memtables is removed with
// remove_wal_files().
//
// Threads: any number may append at once. The owner of the WalHandle closes it.
#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/file.h"
#include "base/function_ref.h"
#include "base/thread.h"
#include "peladb/common/db_error.h"
#include "peladb/common/duration.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/common/options.h"
#include "peladb/common/write_record.h"

namespace peladb {

class WalHandle;
struct LogDamage;

class Wal {
 public:
  static constexpr size_t STRIPES_MAX = 4;

  // Opens the log at `base_path` for appending, creating its files where they are missing; frames
  // that are already there stay, up to the first damaged one. `sync_interval` counts with
  // SyncMode::Interval only, zero means 128 ms. `latch` is tripped by a failure that loses what was
  // promised, `sync_counter` is raised for every successful sync that a commit or the closing of
  // the log asked for; both may be null.
  static Result<std::unique_ptr<WalHandle>> open(
      std::string base_path, SyncMode sync_mode, Duration sync_interval,
      std::shared_ptr<FailStopLatch> latch, std::shared_ptr<std::atomic<uint64_t>> sync_counter);

  // Writes one frame with all records. With SyncMode::Full it is on disk when this returns; writers
  // that come while a sync runs share the next one. After an error nothing of the frame will be
  // replayed. All records together stay below 4 GiB.
  Status append(std::span<const WriteRecord> records);

  // Size of the log's files, as far as appends have succeeded.
  uint64_t bytes_written() const { return bytes_written_.load(std::memory_order_relaxed); }

 private:
  friend class WalHandle;

  struct Stripe {
    std::mutex mutex;         // guards the rest
    korvel::base::File file;  // not open once the log is closed
    uint64_t good_end = 0;    // where the last acknowledged frame ends
    uint64_t filled_end = 0;  // up to where a synced log has its blocks on disk
    bool damaged = false;     // something may stand behind good_end that replay stops at
    bool is_refused = false;  // the last batch could not be written
  };

  // A writer's frame in the batch that forms. It lives on the writer's stack until the batch is
  // done.
  struct CommitRequest {
    std::string_view frame;
    CommitRequest* next = nullptr;
    int32_t status = 0;
  };

  Wal(SyncMode sync_mode, std::shared_ptr<FailStopLatch> latch,
      std::shared_ptr<std::atomic<uint64_t>> sync_counter);

  size_t stripe_count() const { return sync_mode_ == SyncMode::Full ? 1 : STRIPES_MAX; }
  Status open_stripes(const std::string& base_path);
  Status close();
  void discard();

  Status append_to_stripe(std::string_view frame);
  void cut_back(Stripe& stripe);
  void sync_dirty_stripes();

  // Running out of memory ends the process: the other writers of the batch could never be answered.
  Status commit_in_group(std::string_view frame) noexcept;
  void await_batch(uint32_t batch) const;
  void gather_writers();
  int32_t write_and_sync(const CommitRequest* first);
  static std::expected<void, korvel::base::IoError> write_frames(const Stripe& stripe,
                                                                 const CommitRequest* first);
  static void fill_ahead(Stripe& stripe, uint64_t batch_bytes);

  void poison(std::string_view what, korvel::base::IoError error);
  void count_sync();

  const SyncMode sync_mode_;
  const std::shared_ptr<FailStopLatch> latch_;
  const std::shared_ptr<std::atomic<uint64_t>> sync_counter_;
  std::array<Stripe, STRIPES_MAX> stripes_;
  std::atomic<uint64_t> bytes_written_{0};
  std::atomic<bool> dirty_{false};  // something was written since the last interval sync

  // Group commit. The first writer of a batch leads it: it waits until the batch before is on disk,
  // closes its own to newcomers, writes it and syncs once for all.
  std::mutex forming_mutex_;  // guards the next three
  CommitRequest* forming_first_ = nullptr;
  CommitRequest** forming_end_ = &forming_first_;
  uint32_t forming_batch_ = 1;
  std::atomic<uint32_t> forming_size_{0};
  // The number of the last finished batch, apart for even and odd ones: a batch wakes its own
  // writers and the next leader, and nobody else.
  std::array<std::atomic<uint32_t>, 2> finished_batch_{};
  // Only leaders touch these, one after the other.
  uint32_t writers_expected_ = 1;
  std::chrono::nanoseconds patience_{0};
  uint32_t gathers_failed_ = 0;
  uint32_t gathers_to_skip_ = 0;
};

// The owner's side of a log. Destroying it closes the log and discards the outcome.
class WalHandle {
 public:
  ~WalHandle();
  WalHandle(const WalHandle&) = delete;
  WalHandle& operator=(const WalHandle&) = delete;

  // What writers share. Their appends fail once the log is closed.
  const std::shared_ptr<Wal>& wal() const { return wal_; }

  // Syncs and closes the log's files. Closing twice is harmless.
  Status close();
  // Closes the files without syncing them: for a log whose records are all in durable tables, and
  // whose files are removed next.
  void discard();

 private:
  friend class Wal;
  explicit WalHandle(std::shared_ptr<Wal> wal) : wal_(std::move(wal)) {}
  Status start_sync_thread(std::chrono::nanoseconds interval);
  void stop_sync_thread();

  const std::shared_ptr<Wal> wal_;
  std::mutex mutex_;
  std::condition_variable stopping_;
  bool stop_ = false;  // guarded by mutex_
  korvel::base::Thread sync_thread_;
};

inline constexpr size_t WAL_FRAME_HEADER_BYTES = 8;

// The file of one of the log's stripes. The first has the log's own path.
std::string wal_stripe_path(const std::string& base_path, size_t stripe);

// Inserts every record of the log at `base_path` that was written whole; missing files are skipped,
// and a file ends at its first damaged frame. Returns the highest sequence, 0 if there was no
// record. `damages` gains the files in which a whole frame follows the damaged one.
Result<uint64_t> replay_wal(const std::string& base_path,
                            korvel::base::FunctionRef<void(const WriteRecord&)> insert,
                            std::vector<LogDamage>* damages = nullptr);

// Where the frames at the beginning of this file end that are whole and undamaged.
std::expected<uint64_t, korvel::base::IoError> end_of_wal_frames(const korvel::base::File& file);

// Brings what the log's files hold to disk. The process that wrote them can have ended between a
// write and its sync: what a replay shows to readers must not be lost to a power cut after that.
Status sync_wal_files(const std::string& base_path);

// Removes the log's files, as far as they exist. The first failure is returned, after the rest has
// been tried: what stays is replayed by the next open.
Status remove_wal_files(const std::string& base_path);

// Reads one record, whose key and value point into the reader's bytes. False when the bytes do not
// start with a complete valid one; the reader then stands anywhere in it.
[[nodiscard]] bool decode_wal_record(korvel::base::ByteReader& reader, WriteRecord& out);

}  // namespace peladb
