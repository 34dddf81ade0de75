// A bucket in memory for what publishes and fetches bundles. As in a real one, an object appears
// when its writer is synced.
//
// Threads: one at a time.
#pragma once

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "peladb/tier/tier.h"

namespace korvel::storage {

// Keeps objects as strings in a map by path. A writer gathers bytes in a buffer of its own and
// puts them into the map on sync, replacing what was at that path; a reader is a view of a stored
// string and copies ranges out of it. Writers refer back to the tier, which must outlive them.
class MemoryTier final : public peladb::TierStorage {
 public:
  std::map<std::string, std::string> objects;
  std::string unwritable_path;  // writes to it fail
  bool discards = false;        // what is written, so that a benchmark does not measure keeping it

  std::string debug_string() const override { return "MemoryTier"; }

  peladb::Result<std::shared_ptr<peladb::TierReader>> open(const std::string& path) override {
    if (!objects.contains(path)) return std::unexpected(peladb::DbError::not_found());
    // The reader doesn't own the bytes: the object must not be replaced or erased while the reader
    // is in use. Adding other paths does no harm, as a map's nodes stay where they are.
    return std::make_shared<Reader>(objects[path]);
  }
  peladb::Result<std::unique_ptr<peladb::TierWriter>> create(const std::string& path) override {
    return std::make_unique<Writer>(*this, path);
  }

  peladb::Status create_dir_all(const std::string&) override { return {}; }
  peladb::Status remove(const std::string&) override { return unsupported(); }
  peladb::Status rename(const std::string&, const std::string&) override { return unsupported(); }
  peladb::Result<std::vector<std::string>> list(const std::string&) override {
    return unsupported();
  }
  bool supports_mmap() const override { return false; }
  void evict(const std::string&) override {}

 private:
  static std::unexpected<peladb::DbError> unsupported() {
    return std::unexpected(peladb::DbError::io("not supported"));
  }

  class Reader final : public peladb::TierReader {
   public:
    explicit Reader(std::string_view object) : object_(object) {}

    peladb::Status read_exact_at(std::span<char> buffer, uint64_t offset) const override {
      // A read that crosses the end fails as a whole: 4 bytes at offset 8 of a 10-byte object copy
      // 2 and give the error.
      if (object_.copy(buffer.data(), buffer.size(), offset) == buffer.size()) return {};
      return std::unexpected(peladb::DbError::io("short read"));
    }
    peladb::Result<uint64_t> len() const override { return object_.size(); }
    std::optional<int> local_file() const override { return std::nullopt; }

   private:
    const std::string_view object_;
  };

  class Writer final : public peladb::TierWriter {
   public:
    Writer(MemoryTier& tier, std::string path) : tier_(tier), path_(std::move(path)) {}

    peladb::Status write_all(std::string_view bytes) override {
      // create() accepts this path too; the failure shows at the first write.
      if (path_ == tier_.unwritable_path) return std::unexpected(peladb::DbError::io("no room"));
      // With `discards` set, sync still creates the object, but empty.
      if (!tier_.discards) written_.append(bytes);
      return {};
    }
    peladb::Status flush() override { return {}; }
    peladb::Status sync() override {
      // Gives the buffer away, so sync once, after the last write.
      tier_.objects[path_] = std::move(written_);
      return {};
    }

   private:
    MemoryTier& tier_;
    const std::string path_;
    std::string written_;
  };
};

}  // namespace korvel::storage
