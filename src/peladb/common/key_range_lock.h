// Keeps work that replaces the tables of a key range apart from other such work on an overlapping
// range of the same column family: compactions, and moving or attaching a part. Disjoint ranges do
// not wait for each other. Reads and writes never take it.
//
// Any thread may call. A thread that holds a range must not lock() an overlapping one: it would
// wait for itself.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "peladb/common/comparator.h"

namespace peladb {

// Both bounds belong to the range; an absent one means no bound on that side.
struct KeyRange {
  std::optional<std::string> start;
  std::optional<std::string> end;
};

class KeyRangeLock;

// Holds a range until it is released or destroyed. Keeps the lock alive.
class [[nodiscard]] KeyRangeGuard {
 public:
  KeyRangeGuard(KeyRangeGuard&& other) noexcept = default;
  KeyRangeGuard& operator=(KeyRangeGuard&& other) noexcept;
  ~KeyRangeGuard() { release(); }

  void release();

 private:
  friend class KeyRangeLock;
  KeyRangeGuard(std::shared_ptr<KeyRangeLock> lock, uint64_t id)
      : lock_(std::move(lock)), id_(id) {}

  std::shared_ptr<KeyRangeLock> lock_;
  uint64_t id_;
};

class KeyRangeLock : public std::enable_shared_from_this<KeyRangeLock> {
 public:
  static std::shared_ptr<KeyRangeLock> create(std::shared_ptr<const Comparator> comparator) {
    return std::shared_ptr<KeyRangeLock>(new KeyRangeLock(std::move(comparator)));
  }

  // Waits until no held range overlaps this one.
  KeyRangeGuard lock(KeyRange range);
  // None at once when a held range overlaps.
  std::optional<KeyRangeGuard> try_lock(KeyRange range);

 private:
  friend class KeyRangeGuard;

  struct Held {
    uint64_t id;
    KeyRange range;
  };

  explicit KeyRangeLock(std::shared_ptr<const Comparator> comparator)
      : comparator_(std::move(comparator)) {}

  bool is_free(const KeyRange& range) const;
  KeyRangeGuard hold(KeyRange range);
  void release(uint64_t id);

  const std::shared_ptr<const Comparator> comparator_;
  std::mutex mutex_;
  std::condition_variable released_;
  std::vector<Held> ranges_;  // guarded by mutex_, as is next_id_
  uint64_t next_id_ = 0;
};

}  // namespace peladb
