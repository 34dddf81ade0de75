/*
 * Puts accepted batches into the bucket, either at once or through a buffer for each namespace.
 * Every path to a buffer except discard() goes through lock_current(), which first swaps out one
 * left from another tenure. Buffered uploads run under the namespace's flush turn, from a full
 * buffer, flush_namespace() or the periodic flush_due(), and end in flush_object(), which takes
 * batches out, uploads them unlocked, and puts them back on failure. Both modes draw object
 * numbers from the same counter and store through put_object().
 */
#include "server/bucket/wal_writer.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

#include <fmt/core.h>

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/wal_object.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

using std::chrono::milliseconds;

constexpr milliseconds SLOW_FLUSH{500};
// Of a buffer that no tenure owns. Leases begin at 1.
constexpr uint64_t NO_EPOCH = 0;

uint64_t bytes_of(std::span<const std::string> batches) {
  uint64_t bytes = 0;
  for (const std::string& batch : batches) bytes += batch.size();
  return bytes;
}

void warn_abandoned(const std::string& name, std::span<const std::string> batches,
                    uint64_t lost_epoch, uint64_t new_epoch) {
  if (batches.empty()) return;
  const base::LogField count{"abandoned_batches", batches.size()};
  const base::LogField bytes{"abandoned_bytes", bytes_of(batches)};
  if (new_epoch == NO_EPOCH) {
    base::log_event(base::LogLevel::Warn, "server",
                    "released a lease with a non-empty memory-mode WAL buffer",
                    {{"namespace", name}, count, bytes, {"lost_epoch", lost_epoch}});
    return;
  }
  base::log_event(
      base::LogLevel::Warn, "server",
      "lease tenure changed with a non-empty memory-mode WAL buffer; those batches will not reach "
      "the bucket from this node (their ack was the local journal, per QX-001)",
      {{"namespace", name}, count, bytes, {"lost_epoch", lost_epoch}, {"new_epoch", new_epoch}});
}

}  // namespace

// If the buffer is of epoch 4 with three batches and the current epoch is 5, the three are logged
// as abandoned and an empty buffer of epoch 5 starts at number 0. Failure times and byte counts go
// with the old one. Without a tenure the buffer gets NO_EPOCH, which append_wal() refuses.
std::unique_lock<std::mutex> WalWriter::lock_current(const std::string& name, Log& log) {
  std::unique_lock lock(log.mutex);
  const uint64_t epoch = tenures_.current_epoch(name).value_or(NO_EPOCH);
  if (log.buffer.epoch != epoch) {
    warn_abandoned(name, log.buffer.batches, log.buffer.epoch, epoch);
    log.buffer = Buffer{.epoch = epoch};
  }
  return lock;
}

Status WalWriter::append_wal(const std::string& name, uint64_t epoch, CommitMode mode,
                             std::string batch) {
  const auto log = logs_.find_or_create(name);
  auto lock = lock_current(name, *log);
  Buffer& buffer = log->buffer;
  if (buffer.epoch == NO_EPOCH) return not_writer(name, "");
  // This node does have a tenure, only not the caller's, so it names itself as the holder.
  if (buffer.epoch != epoch) return not_writer(name, options_.holder);

  if (mode == CommitMode::S3) {
    // The number is reserved under the lock, which is released before the upload, so appends of
    // one namespace can upload side by side without sharing a key.
    const uint64_t seq = buffer.next_seq++;
    lock.unlock();
    Status stored = put_object(name, epoch, seq, {&batch, 1}, mode);
    // The tenure may have ended during the upload, so a stored object alone isn't yet success.
    if (stored) stored = tenures_.confirm_writer(name, epoch);
    return tenures_.ended_by_failure(name, epoch, std::move(stored));
  }

  // Only the first batch starts the clock; later ones must not postpone the flush.
  if (buffer.batches.empty()) buffer.oldest_buffered_at = clock_.monotonic();
  buffer.bytes += batch.size();
  buffer.batches.push_back(std::move(batch));
  const bool full = buffer.bytes >= options_.flush_bytes;
  lock.unlock();
  // The journal has acknowledged the batch; flush_tuning() answers for uploads that keep failing.
  if (full) std::ignore = flush_wal(name, *log);
  return {};
}

Status WalWriter::flush_namespace(const std::string& name, uint64_t epoch) {
  // The upload comes before the confirmation, which thus speaks for a time after the objects were
  // stored. A namespace without a log has nothing to upload but is still confirmed.
  if (const auto log = logs_.find(name)) KORVEL_TRY_VOID(flush_wal(name, *log));
  return tenures_.confirm_writer(name, epoch);
}

void WalWriter::flush_due() {
  auto due = logs_.snapshot();
  std::erase_if(due, [&](const auto& entry) { return !is_due(entry.first, *entry.second); });
  std::ignore = bucket_.in_parallel(due.size(), [&](size_t i) {
    const auto& [name, log] = due[i];
    // The buffer may have been emptied since is_due() looked; flush_object() then finds nothing
    // and ends the pass.
    auto turn = log->flush_turn.try_lock();
    // A failure holds up no other namespace, and is due again after another interval.
    if (turn && turn->native().owns_lock()) std::ignore = flush_in_turn(name, *log);
    return Status{};
  });
}

bool WalWriter::is_due(const std::string& name, Log& log) {
  const auto lock = lock_current(name, log);
  return !log.buffer.batches.empty() &&
         clock_.monotonic() - log.buffer.oldest_buffered_at >= options_.flush_interval;
}

Status WalWriter::flush_tuning(const std::string& name) {
  const auto log = logs_.find(name);
  if (!log) return {};
  const auto lock = lock_current(name, *log);
  const Buffer& buffer = log->buffer;
  // All three must hold before writes are refused. With the default options that is a buffer of 8
  // MiB or more whose uploads have failed for 10 s, and the caller is told to retry after 1000 ms.
  if (!buffer.flush_failing_since || buffer.bytes < options_.flush_bytes ||
      clock_.monotonic() - *buffer.flush_failing_since < options_.backpressure_after) {
    return {};
  }
  return std::unexpected(ServerError::Overloaded{
      .resource = "wal_flush",
      .retry_after_ms = static_cast<uint64_t>(options_.flush_interval.count()),
      .settings = fmt::format(
          "flush_interval={}ms (serve --wal-flush-ms), flush_bytes={}, backpressure_after={}ms",
          options_.flush_interval.count(), options_.flush_bytes,
          options_.backpressure_after.count())});
}

Status WalWriter::discard(const std::string& name) {
  if (const auto log = logs_.find(name)) {
    // Taken before the mutex, so that a running upload has ended and put back any failed batches
    // before the buffer is cleared.
    KORVEL_TRY(turn, log->flush_turn.lock());
    const std::lock_guard lock(log->mutex);
    log->buffer = Buffer{};
  }
  // Stands outside the block so that the turn and the mutex are released by now: Log::idle() locks
  // that mutex. The fresh buffer's epoch 0 is what makes the log idle.
  logs_.drop_if_idle(name);
  return {};
}

Status WalWriter::flush_wal(const std::string& name, Log& log) {
  KORVEL_TRY(turn, log.flush_turn.lock());
  return flush_in_turn(name, log);
}

// The caller must hold the flush turn. A buffer of 70,000 batches goes out as objects of 65,536
// and 4,464. Batches that arrive during the last upload wait for a later flush, since `more` is
// settled when batches are taken.
Status WalWriter::flush_in_turn(const std::string& name, Log& log) {
  for (bool more = true; more;) {
    KORVEL_TRY_ASSIGN(more, flush_object(name, log));
  }
  return {};
}

Result<bool> WalWriter::flush_object(const std::string& name, Log& log) {
  auto lock = lock_current(name, log);
  Buffer& buffer = log.buffer;
  if (buffer.batches.empty()) return false;
  const auto end = buffer.batches.begin() +
                   static_cast<ptrdiff_t>(std::min(buffer.batches.size(), WalObject::BATCHES_MAX));
  std::vector<std::string> taken(std::move_iterator(buffer.batches.begin()),
                                 std::move_iterator(end));
  buffer.batches.erase(buffer.batches.begin(), end);
  buffer.bytes -= bytes_of(taken);
  const bool more = !buffer.batches.empty();
  const uint64_t epoch = buffer.epoch;
  const uint64_t seq = buffer.next_seq++;
  lock.unlock();

  const Status stored = put_object(name, epoch, seq, taken, CommitMode::Memory);

  // The tenure may have changed during the upload. `buffer` still refers to the right object,
  // because lock_current() assigns a new value in place.
  lock = lock_current(name, log);
  if (stored) {
    buffer.flush_failing_since.reset();
    return more;
  }
  // The batches return to the front: if a and b were taken and c arrived meanwhile, the order is
  // a, b, c again. They go out later under a new number. Their age restarts, so flush_due() waits
  // another interval, while `flush_failing_since` keeps the time of the first failure for
  // flush_tuning().
  if (buffer.epoch == epoch) {
    buffer.bytes += bytes_of(taken);
    buffer.batches.insert(buffer.batches.begin(), std::move_iterator(taken.begin()),
                          std::move_iterator(taken.end()));
    buffer.oldest_buffered_at = clock_.monotonic();
    if (!buffer.flush_failing_since) buffer.flush_failing_since = buffer.oldest_buffered_at;
  } else {
    // These batches were outside the buffer when lock_current() replaced it, so its own warning
    // didn't count them.
    warn_abandoned(name, taken, epoch, buffer.epoch);
  }
  return std::unexpected(stored.error());
}

Status WalWriter::put_object(const std::string& name, uint64_t epoch, uint64_t seq,
                             std::span<const std::string> batches, CommitMode mode) {
  KORVEL_TRY(key,
             from_tree(manifest::object_keys::wal_object_key(bucket_.root(), name, epoch, seq)));
  // The fence that shuts out what comes too late lasts for one tenure only.
  KORVEL_TRY_VOID(tenures_.check_not_superseded(name, epoch));
  const std::string bytes = encode_wal_object(epoch, seq, batches);
  const Instant started_at = clock_.monotonic();
  const auto put = bucket_.store().put(key, bytes, objstore::PutCondition::IfNotExists{});
  const auto took = std::chrono::duration_cast<milliseconds>(clock_.monotonic() - started_at);
  if (mode == CommitMode::Memory && took >= SLOW_FLUSH)
    fmt::print(stderr, "korvel: WAL flush PUT of {} bytes took {} ms\n", bytes.size(),
               took.count());
  if (!put) {
    return internal_failure((mode == CommitMode::S3
                                 ? "s3-mode WAL PUT failed (the write fails WITH it — QX-001): "
                                 : "WAL object PUT failed: ") +
                            put.error().message());
  }
  // Only a stored object is noted, which lets truncation judge it later without a download.
  reader_.note_object(name, std::move(key), batches);
  return {};
}

}  // namespace korvel::server
