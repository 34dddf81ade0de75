// The writing half of the bucket's write-ahead log. In s3 mode each batch is put as an object of
// its own; in memory mode batches wait in a buffer and are uploaded together. A buffer belongs to
// the tenure that accepted its batches and is abandoned when that has ended: they stay in the local
// journal, but are never put under another epoch. cas_state.h says what callers may rely on.
//
// Threads: any. A namespace's flush turn is held across its upload, and taken before the lock of
// its buffer, which is not.
#pragma once

#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/named_mutex.h"
#include "server/bucket/tenures.h"
#include "server/bucket/wal_reader.h"

namespace korvel::server {

class WalWriter {
 public:
  WalWriter(const CasOptions& options, const Bucket& bucket, Tenures& tenures, WalReader& reader,
            const base::Clock& clock)
      : options_(options), bucket_(bucket), tenures_(tenures), reader_(reader), clock_(clock) {}

  Status append_wal(const std::string& name, uint64_t epoch, CommitMode mode, std::string batch);
  Status flush_namespace(const std::string& name, uint64_t epoch);
  // Leaves a namespace alone that somebody else is uploading: one upload that isn't answered must
  // not hold up those of the others, for which another pass can run beside this one.
  void flush_due();
  Status flush_tuning(const std::string& name);
  // For a namespace that is being deleted: waits for a running upload and drops what is buffered.
  Status discard(const std::string& name);

 private:
  using Instant = std::chrono::nanoseconds;  // monotonic

  struct Buffer {
    uint64_t epoch = 0;
    uint64_t next_seq = 0;  // of the epoch's next object; none is used twice, also after a failure
    std::vector<std::string> batches{};
    uint64_t bytes = 0;
    Instant oldest_buffered_at{};
    std::optional<Instant> flush_failing_since{};
  };

  struct Log {
    bool idle() {
      const std::lock_guard lock(mutex);
      return buffer.epoch == 0;
    }

    base::NamedMutex flush_turn{"cas ns flush lock"};
    std::mutex mutex;
    Buffer buffer;
  };

  // Locks the log's buffer, which then is that of the current tenure.
  std::unique_lock<std::mutex> lock_current(const std::string& name, Log& log);
  bool is_due(const std::string& name, Log& log);
  Status flush_wal(const std::string& name, Log& log);
  Status flush_in_turn(const std::string& name, Log& log);
  // Uploads the oldest batches that fit into one object. Returns whether that left any behind.
  Result<bool> flush_object(const std::string& name, Log& log);
  Status put_object(const std::string& name, uint64_t epoch, uint64_t seq,
                    std::span<const std::string> batches, CommitMode mode);

  const CasOptions& options_;
  const Bucket& bucket_;
  Tenures& tenures_;
  WalReader& reader_;
  const base::Clock& clock_;
  PerNamespace<Log> logs_;
};

}  // namespace korvel::server
