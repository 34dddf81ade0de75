/*
 * Opens a table's file through its storage and serves reads that run forward from a buffer that
 * grows. A missing file becomes an I/O error. Under the lock only the kept reader is looked up or
 * set, so two threads may open the same file at once and the later one's reader is kept.
 */
#include "peladb/tier/tier_file.h"

#include <algorithm>

#include "base/result.h"

namespace peladb {

namespace {

constexpr uint64_t GROWTH = 4;
constexpr uint64_t READ_AHEAD_BYTES_MAX = 1 << 20;

}  // namespace

Result<std::shared_ptr<TierReader>> open_table_file(TierStorage& storage, const std::string& path) {
  auto file = storage.open(path);
  if (file || !file.error().is_not_found()) return file;
  return std::unexpected(DbError::io("table file " + path + " is missing from its tier"));
}

Result<std::shared_ptr<TierReader>> TierFile::reader() const {
  {
    const std::lock_guard lock(mutex_);
    if (kept_ != nullptr) return kept_;
  }
  KORVEL_TRY(opened, open_table_file(*storage_, path_));
  if (!opened->local_file()) {
    const std::lock_guard lock(mutex_);
    kept_ = opened;
  }
  return opened;
}

Result<std::string_view> ReadAhead::read(const TierReader& file, uint64_t offset, uint64_t length,
                                         uint64_t end) {
  const uint64_t buffered = buffer_.size();
  const uint64_t distance = offset >= buffer_offset_ ? offset - buffer_offset_ : UINT64_MAX;
  if (distance <= buffered && length <= buffered - distance) {
    return std::string_view(buffer_).substr(distance, length);
  }
  // A read that starts within about two buffer lengths of the buffer's start counts as going on.
  // With 100 bytes buffered from 0, one at 150 fetches 400, one at 200 only what it asks for.
  // Halving the distance, not doubling the size, avoids overflow.
  const uint64_t ahead = distance / 2 < buffered ? buffered * GROWTH : 0;
  buffer_.resize(
      std::max(length, std::min({ahead, READ_AHEAD_BYTES_MAX, end - std::min(offset, end)})));
  buffer_offset_ = offset;
  if (Status filled = file.read_exact_at(buffer_, offset); !filled) {
    buffer_.clear();
    return std::unexpected(std::move(filled).error());
  }
  return std::string_view(buffer_).substr(0, length);
}

}  // namespace peladb
