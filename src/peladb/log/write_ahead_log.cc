#include "peladb/log/write_ahead_log.h"

#include <algorithm>
#include <limits>
#include <thread>
#include <utility>

#include <fcntl.h>
#include <fmt/core.h>
#include <sys/uio.h>
#include <unistd.h>

#include "base/hash.h"
#include "base/log.h"
#include "base/result.h"
#include "peladb/common/striped.h"

namespace peladb {

namespace {

using korvel::base::File;
using korvel::base::IoError;
using std::chrono::steady_clock;

constexpr size_t PAYLOAD_BYTES_MAX = std::numeric_limits<uint32_t>::max();
// Buffers of larger frames are given back after the append.
constexpr size_t KEPT_BUFFER_BYTES = size_t{1} << 20;
// The longest that a batch waits for writers who are likely to come.
constexpr auto GATHER_MAX = std::chrono::microseconds(200);
constexpr auto DEFAULT_SYNC_INTERVAL = std::chrono::milliseconds(128);

// How far a synced log is filled ahead of its frames: as much as it holds, within these bounds.
constexpr uint64_t FILL_BYTES_MIN = uint64_t{4} << 10;
constexpr uint64_t FILL_BYTES_MAX = uint64_t{128} << 10;
// Eight of these are the header of a frame that no file could hold, where replay ends. Zeros would
// read as empty frames and lead it across a hole that a power cut left, to whatever stands behind.
constexpr char FILL = '\xFF';

// What a leader hands to the writers of its batch: see DbError::from_status().
constexpr int32_t STATUS_IO = -4;
constexpr int32_t STATUS_CLOSED = -10;

// Flags and four varints, then key and value.
size_t record_bytes_max(const WriteRecord& record) {
  return 1 + 4 * korvel::base::VARINT_BYTES_MAX + record.key.size() + record.value.size();
}

char* store_record(char* to, const WriteRecord& record) {
  *to++ = static_cast<char>(record.flags());
  to += korvel::base::store_varint(to, record.key.size());
  to += korvel::base::store_varint(to, record.value.size());
  to += korvel::base::store_varint(to, record.sequence);
  if (record.expiry != 0)
    to += korvel::base::store_varint(to, korvel::base::zigzag_encode(record.expiry));
  to = std::copy(record.key.begin(), record.key.end(), to);
  return std::copy(record.value.begin(), record.value.end(), to);
}

// False when the payload would be too long for its length field.
bool encode_frame(std::span<const WriteRecord> records, std::string& frame) {
  size_t bytes_max = WAL_FRAME_HEADER_BYTES;
  for (const WriteRecord& record : records) bytes_max += record_bytes_max(record);
  if (bytes_max > PAYLOAD_BYTES_MAX) return false;
  frame.resize_and_overwrite(bytes_max, [&](char* begin, size_t) {
    char* end = begin + WAL_FRAME_HEADER_BYTES;
    for (const WriteRecord& record : records) end = store_record(end, record);
    return static_cast<size_t>(end - begin);
  });
  const std::string_view payload = std::string_view(frame).substr(WAL_FRAME_HEADER_BYTES);
  korvel::base::store_le32(frame.data(), static_cast<uint32_t>(payload.size()));
  korvel::base::store_le32(frame.data() + 4, korvel::base::crc32(payload));
  return true;
}

}  // namespace

Wal::Wal(SyncMode sync_mode, std::shared_ptr<FailStopLatch> latch,
         std::shared_ptr<std::atomic<uint64_t>> sync_counter)
    : sync_mode_(sync_mode), latch_(std::move(latch)), sync_counter_(std::move(sync_counter)) {}

Result<std::unique_ptr<WalHandle>> Wal::open(std::string base_path, SyncMode sync_mode,
                                             Duration sync_interval,
                                             std::shared_ptr<FailStopLatch> latch,
                                             std::shared_ptr<std::atomic<uint64_t>> sync_counter) {
  std::shared_ptr<Wal> wal(new Wal(sync_mode, std::move(latch), std::move(sync_counter)));
  KORVEL_TRY_VOID(wal->open_stripes(base_path));
  std::unique_ptr<WalHandle> handle(new WalHandle(std::move(wal)));
  if (sync_mode == SyncMode::Interval) {
    KORVEL_TRY_VOID(handle->start_sync_thread(sync_interval.is_zero() ? DEFAULT_SYNC_INTERVAL
                                                                      : sync_interval.to_chrono()));
  }
  return handle;
}

Status Wal::open_stripes(const std::string& base_path) {
  const auto open = [&]() -> std::expected<void, IoError> {
    for (size_t i = 0; i < stripe_count(); ++i) {
      KORVEL_TRY(file, File::open(wal_stripe_path(base_path, i), O_RDWR | O_CREAT, 0666));
      KORVEL_TRY(size, file.size());
      KORVEL_TRY(end, end_of_wal_frames(file));
      // Whatever stands behind would hide the frames that follow it.
      if (end < size && ::ftruncate(file.fd(), static_cast<off_t>(end)) != 0)
        return std::unexpected(IoError{errno});
      stripes_[i].file = std::move(file);
      stripes_[i].good_end = end;
      stripes_[i].filled_end = end;
      bytes_written_ += end;
    }
    // A synced commit is lost all the same when the log's name is not on disk.
    if (sync_mode_ != SyncMode::None)
      return korvel::base::sync_directory(korvel::base::parent_directory(base_path));
    return {};
  };
  if (const auto opened = open(); !opened) return std::unexpected(DbError::os(opened.error().code));
  return {};
}

Status Wal::append(std::span<const WriteRecord> records) {
  thread_local std::string frame;
  if (!encode_frame(records, frame))
    return std::unexpected(DbError::too_large("wal: a batch must stay below 4 GiB"));
  const Status appended =
      sync_mode_ == SyncMode::Full ? commit_in_group(frame) : append_to_stripe(frame);
  if (frame.capacity() > KEPT_BUFFER_BYTES) frame = std::string();
  return appended;
}

Status Wal::append_to_stripe(std::string_view frame) {
  Stripe& stripe = stripes_[thread_stripe() % stripe_count()];
  {
    const std::lock_guard lock(stripe.mutex);
    if (!stripe.file.is_open()) return std::unexpected(DbError::invalid_db("wal closed"));
    if (stripe.damaged) return std::unexpected(DbError::io("wal damaged by a failed write"));
    if (const auto written = stripe.file.write_at(stripe.good_end, frame); !written) {
      cut_back(stripe);
      return std::unexpected(DbError::os(written.error().code));
    }
    stripe.good_end += frame.size();
  }
  if (sync_mode_ == SyncMode::Interval) dirty_.store(true, std::memory_order_release);
  bytes_written_.fetch_add(frame.size(), std::memory_order_relaxed);
  return {};
}

// Replay stops at a torn frame. It must not stay in front of frames that are acknowledged later.
void Wal::cut_back(Stripe& stripe) {
  stripe.filled_end = stripe.good_end;
  if (::ftruncate(stripe.file.fd(), static_cast<off_t>(stripe.good_end)) == 0) return;
  const IoError error{errno};
  stripe.damaged = true;
  poison("wal cut after a failed write failed", error);
}

Status Wal::commit_in_group(std::string_view frame) noexcept {
  CommitRequest request{frame};
  std::unique_lock lock(forming_mutex_);
  const uint32_t batch = forming_batch_;
  const bool leads = forming_first_ == nullptr;
  *forming_end_ = &request;
  forming_end_ = &request.next;
  forming_size_.fetch_add(1, std::memory_order_relaxed);
  lock.unlock();

  if (!leads) {
    await_batch(batch);
  } else {
    await_batch(batch - 1);
    gather_writers();

    lock.lock();
    CommitRequest* const first = std::exchange(forming_first_, nullptr);
    forming_end_ = &forming_first_;
    ++forming_batch_;
    const uint32_t size = forming_size_.exchange(0, std::memory_order_relaxed);
    lock.unlock();

    const int32_t status = write_and_sync(first);
    for (CommitRequest* each = first; each != nullptr; each = each->next) each->status = status;
    writers_expected_ = size + forming_size_.load(std::memory_order_relaxed);

    // From here on the other requests may be gone.
    std::atomic<uint32_t>& finished = finished_batch_[batch % 2];
    finished.store(batch, std::memory_order_release);
    finished.notify_all();
  }
  if (request.status != 0) return std::unexpected(DbError::from_status(request.status));
  return {};
}

void Wal::await_batch(uint32_t batch) const {
  const std::atomic<uint32_t>& finished = finished_batch_[batch % 2];
  while (true) {
    const uint32_t last = finished.load(std::memory_order_acquire);
    // The numbers wrap around.
    if (static_cast<int32_t>(last - batch) >= 0) return;
    finished.wait(last, std::memory_order_acquire);
  }
}

// Writers of the last batch mostly come straight back with their next commit. Without a short wait
// for them the writers fall into two halves that take turns, each seeing only every other sync.
// Where waiting turns out to be in vain it is tried ever more rarely.
void Wal::gather_writers() {
  const auto all_here = [&] {
    return forming_size_.load(std::memory_order_relaxed) >= writers_expected_;
  };
  if (all_here()) return;
  if (gathers_to_skip_ > 0) {
    --gathers_to_skip_;
    return;
  }
  const auto deadline = steady_clock::now() + patience_;
  while (!all_here()) {
    if (steady_clock::now() >= deadline) {
      gathers_failed_ = std::min(gathers_failed_ + 1, 5U);
      gathers_to_skip_ = (1U << gathers_failed_) - 2;
      return;
    }
    std::this_thread::yield();
  }
  gathers_failed_ = 0;
}

int32_t Wal::write_and_sync(const CommitRequest* first) {
  Stripe& stripe = stripes_[0];
  const std::lock_guard lock(stripe.mutex);
  if (!stripe.file.is_open()) return STATUS_CLOSED;
  if (stripe.damaged) return STATUS_IO;

  uint64_t bytes = 0;
  for (const CommitRequest* each = first; each != nullptr; each = each->next)
    bytes += each->frame.size();
  const auto written = write_frames(stripe, first);
  const bool was_refused = std::exchange(stripe.is_refused, !written);
  if (!written) {
    // The writers learn only that it failed. On a full disk they keep trying: one line is enough.
    if (!was_refused)
      korvel::base::log_error("peladb", "wal write failed: {}", written.error().message());
    cut_back(stripe);
    return STATUS_IO;
  }
  if (stripe.good_end + bytes > stripe.filled_end) fill_ahead(stripe, bytes);
  const auto start = steady_clock::now();
  if (const auto synced = stripe.file.sync(); !synced) {
    // What reached the disk is unknown: the log takes nothing more, and as far as possible nobody
    // sees a commit again that was reported as failed.
    poison("wal group-commit fsync failed", synced.error());
    cut_back(stripe);
    stripe.damaged = true;
    return STATUS_IO;
  }
  patience_ = std::min<std::chrono::nanoseconds>(steady_clock::now() - start, GATHER_MAX);
  stripe.good_end += bytes;
  bytes_written_.fetch_add(bytes, std::memory_order_relaxed);
  count_sync();
  return 0;
}

// A sync of what was written over bytes that are on disk already changes neither the size nor the
// blocks of the file, and saves the file system a commit of its own. So the log is filled ahead, by
// the first sync that would have to extend it anyway. Where that fails, syncs only take longer.
void Wal::fill_ahead(Stripe& stripe, uint64_t batch_bytes) {
  const uint64_t end = stripe.good_end + batch_bytes;
  const uint64_t fill_bytes = std::clamp(end, FILL_BYTES_MIN, FILL_BYTES_MAX);
  stripe.filled_end = end;
  // Large batches would use it up at once.
  if (batch_bytes > fill_bytes / 4) return;
  if (stripe.file.write_at(end, std::string(fill_bytes, FILL))) stripe.filled_end += fill_bytes;
}

// Writes the frames of a batch back to back, in one call where they are few.
std::expected<void, IoError> Wal::write_frames(const Stripe& stripe, const CommitRequest* first) {
  std::array<iovec, 64> parts;
  uint64_t end = stripe.good_end;
  while (first != nullptr) {
    size_t count = 0;
    for (; first != nullptr && count < parts.size(); first = first->next)
      parts[count++] = {const_cast<char*>(first->frame.data()), first->frame.size()};

    for (size_t at = 0; at < count;) {
      const ssize_t result = ::pwritev(stripe.file.fd(), &parts[at], static_cast<int>(count - at),
                                       static_cast<off_t>(end));
      if (result < 0 && errno == EINTR) continue;
      if (result < 0) return std::unexpected(IoError{errno});
      if (result == 0) return std::unexpected(IoError{IoError::NO_PROGRESS});
      auto written = static_cast<size_t>(result);
      end += written;
      while (at < count && written >= parts[at].iov_len) written -= parts[at++].iov_len;
      if (at < count) {
        parts[at].iov_base = static_cast<char*>(parts[at].iov_base) + written;
        parts[at].iov_len -= written;
      }
    }
  }
  return {};
}

// Without the stripes' locks, so that nobody's append waits for the disk: the files are closed only
// after the thread that calls this has ended.
void Wal::sync_dirty_stripes() {
  if (!dirty_.exchange(false, std::memory_order_acquire)) return;
  for (size_t i = 0; i < stripe_count(); ++i) {
    if (const auto synced = stripes_[i].file.sync(); !synced)
      poison("wal interval fsync failed", synced.error());
  }
}

Status Wal::close() {
  Status closed;
  for (size_t i = 0; i < stripe_count(); ++i) {
    Stripe& stripe = stripes_[i];
    const std::lock_guard lock(stripe.mutex);
    const File file = std::exchange(stripe.file, File());
    if (!file.is_open()) continue;
    // Replay ends at the fill all the same, should it stay.
    if (stripe.filled_end > stripe.good_end)
      (void)::ftruncate(file.fd(), static_cast<off_t>(stripe.good_end));
    if (const auto synced = file.sync(); synced) {
      count_sync();
    } else {
      // Commits that were promised a sync within the interval have just missed it.
      if (sync_mode_ == SyncMode::Interval) poison("wal interval fsync failed", synced.error());
      if (closed) closed = std::unexpected(DbError::os(synced.error().code));
    }
  }
  return closed;
}

void Wal::poison(std::string_view what, IoError error) {
  if (latch_ != nullptr) latch_->poison(fmt::format("{}: {}", what, error.message()));
}

void Wal::count_sync() {
  if (sync_counter_ != nullptr) sync_counter_->fetch_add(1, std::memory_order_relaxed);
}

void Wal::discard() {
  for (size_t i = 0; i < stripe_count(); ++i) {
    const std::lock_guard lock(stripes_[i].mutex);
    stripes_[i].file = File();
  }
}

WalHandle::~WalHandle() { static_cast<void>(close()); }

Status WalHandle::close() {
  stop_sync_thread();
  return wal_->close();
}

void WalHandle::discard() {
  stop_sync_thread();
  wal_->discard();
}

Status WalHandle::start_sync_thread(std::chrono::nanoseconds interval) {
  auto thread = korvel::base::Thread::start("pela-wal-sync", [this, interval] {
    std::unique_lock lock(mutex_);
    while (!stopping_.wait_for(lock, interval, [this] { return stop_; })) {
      lock.unlock();
      wal_->sync_dirty_stripes();
      lock.lock();
    }
  });
  if (!thread) return std::unexpected(DbError::io("wal sync thread: " + thread.error()));
  sync_thread_ = std::move(*thread);
  return {};
}

void WalHandle::stop_sync_thread() {
  {
    const std::lock_guard lock(mutex_);
    stop_ = true;
  }
  stopping_.notify_all();
  sync_thread_.join();
}

}  // namespace peladb
