// Where table files live: the database directory, another local directory, or an object store. The
// engine reads and removes tables only through this interface; an embedding program may supply its
// own implementation.
//
// Paths are what the column family computed from the tier's prefix. Errors are DbError::Io unless
// said otherwise.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "peladb/common/db_error.h"

namespace peladb {

// One opened file. Shared by all its users: reads of any number of threads don't disturb each
// other.
class TierReader {
 public:
  virtual ~TierReader() = default;

  // Fills the whole buffer from `offset`; a file that ends before is an error.
  virtual Status read_exact_at(std::span<char> buffer, uint64_t offset) const = 0;

  virtual Result<uint64_t> len() const = 0;

  // The descriptor of the local file behind the reader, valid as long as the reader; none when
  // there is no such file. Must be present on a tier that supports mmap.
  virtual std::optional<int> local_file() const = 0;
};

// One file being written, by one thread. What was written is durable, and visible on an object
// store, only once sync() succeeded; a writer dropped before that leaves whatever it had written.
class TierWriter {
 public:
  virtual ~TierWriter() = default;

  // A hint, before the first write: how many bytes the file will have.
  virtual void expect(uint64_t /*bytes*/) {}

  virtual Status write_all(std::string_view bytes) = 0;
  virtual Status flush() = 0;

  // Ends the writer, whatever it returns; no other call may follow.
  virtual Status sync() = 0;
};

class TierStorage {
 public:
  virtual ~TierStorage() = default;

  virtual std::string debug_string() const = 0;

  virtual Result<std::shared_ptr<TierReader>> open(const std::string& path) = 0;
  virtual Result<std::unique_ptr<TierWriter>> create(const std::string& path) = 0;
  // Success at once on a tier without directories.
  virtual Status create_dir_all(const std::string& path) = 0;
  // An absent file is success.
  virtual Status remove(const std::string& path) = 0;
  virtual Status rename(const std::string& from, const std::string& to) = 0;
  virtual Result<std::vector<std::string>> list(const std::string& directory) = 0;

  // Readers stand for local files that may be memory-mapped.
  virtual bool supports_mmap() const = 0;

  // Drops whatever the tier keeps open for the path.
  virtual void evict(const std::string& path) = 0;
};

}  // namespace peladb
