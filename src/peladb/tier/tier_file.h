// Reading a table's file on a tier where it cannot be mapped, and every read may be a request over
// the network.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>

#include "peladb/common/db_error.h"
#include "peladb/tier/tier.h"

namespace peladb {

// As TierStorage::open(), but a missing file is never NotFound: that would reach the engine's
// callers, to whom it means that a key or a partition does not exist.
Result<std::shared_ptr<TierReader>> open_table_file(TierStorage& storage, const std::string& path);

// A file that is opened when it is first needed. Any number of threads may use it.
class TierFile {
 public:
  TierFile(std::shared_ptr<TierStorage> storage, std::string path)
      : storage_(std::move(storage)), path_(std::move(path)) {}

  // The reader of an object is kept, with the length that it has asked for. That of a local file is
  // not: its tier decides how many descriptors stay open.
  Result<std::shared_ptr<TierReader>> reader() const;

  bool supports_mmap() const { return storage_->supports_mmap(); }

 private:
  const std::shared_ptr<TierStorage> storage_;
  const std::string path_;
  mutable std::mutex mutex_;  // guards `kept_`; not held while the file is opened
  mutable std::shared_ptr<TierReader> kept_;
};

// The reads of one thread in one file. As long as each goes on shortly behind the one before, ever
// larger pieces are fetched; a read elsewhere fetches only what it asks for.
class ReadAhead {
 public:
  // The bytes are valid until the next call. Nothing is fetched ahead beyond `end`.
  Result<std::string_view> read(const TierReader& file, uint64_t offset, uint64_t length,
                                uint64_t end);

 private:
  std::string buffer_;
  uint64_t buffer_offset_ = 0;
};

}  // namespace peladb
