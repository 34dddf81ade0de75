// The storage tier over local directories, and the registry that tells a column family on which
// tier a table lies.
//
// One OpenFileCache serves all local tiers of a database and bounds the descriptors that they hold.
// Everything here may be called from any number of threads.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "base/file.h"
#include "peladb/common/db_error.h"
#include "peladb/tier/tier.h"

namespace peladb {

// Read-only file handles by path, the least recently used one dropped first. A handle that a reader
// still holds stays open until that reader goes.
class OpenFileCache {
 public:
  // A capacity of 0 acts as 1.
  explicit OpenFileCache(uint64_t capacity);

  Result<std::shared_ptr<const korvel::base::File>> open(const std::string& path);
  void evict(const std::string& path);

 private:
  using Handle = std::shared_ptr<const korvel::base::File>;
  struct Entry {
    std::string path;
    Handle file;
  };

  // The cached handle, marked as the last one used, or nullptr. The mutex is held.
  Handle find(const std::string& path);

  const size_t capacity_;
  std::mutex mutex_;          // never held while a file is opened or closed
  std::list<Entry> entries_;  // the last one used first
  std::unordered_map<std::string_view, std::list<Entry>::iterator> by_path_;
};

// A crash must not lose a directory after a file in it was made durable, so every parent that gains
// an entry is synced.
Status create_directories_durably(const std::string& path);

class LocalStorage final : public TierStorage {
 public:
  // With `mmap`, table readers map the files instead of reading them.
  LocalStorage(std::shared_ptr<OpenFileCache> files, bool mmap);

  std::string debug_string() const override;
  Result<std::shared_ptr<TierReader>> open(const std::string& path) override;
  Result<std::unique_ptr<TierWriter>> create(const std::string& path) override;
  Status create_dir_all(const std::string& path) override;
  Status remove(const std::string& path) override;
  Status rename(const std::string& from, const std::string& to) override;
  Result<std::vector<std::string>> list(const std::string& directory) override;
  bool supports_mmap() const override { return mmap_; }
  void evict(const std::string& path) override { files_->evict(path); }

 private:
  // A process that was killed can have made the directory without syncing its entry.
  Status sync_entry_of(const std::string& directory);

  const std::shared_ptr<OpenFileCache> files_;
  const bool mmap_;
  std::mutex mutex_;  // guards the set
  std::unordered_set<std::string> synced_directories_;
};

// The name under which tiers and rules mean the database directory itself.
inline constexpr std::string_view DIRECTORY_TIER = "ssd";

struct Tier {
  std::string name;
  std::string prefix;  // a directory or a key prefix; table paths start with it
  std::shared_ptr<TierStorage> storage;
  bool shared = false;  // other databases read its tables too
};

// The tiers of one database, fixed while it is open.
class TierRegistry {
 public:
  // Creates each tier's prefix directory; the first failure is returned.
  static Result<TierRegistry> create(std::string root, std::vector<Tier> tiers,
                                     std::shared_ptr<TierStorage> default_storage);

  // Where the tables of a tier lie. No name, or one that no tier has, means the database directory.
  const Tier& resolve(const std::optional<std::string>& name) const;
  // The tier declared under this name; nullptr if there is none.
  const Tier* find(std::string_view name) const;

  const std::string& root() const { return default_tier_.prefix; }
  const std::shared_ptr<TierStorage>& default_storage() const { return default_tier_.storage; }
  const std::vector<Tier>& tiers() const { return tiers_; }

 private:
  TierRegistry(Tier default_tier, std::vector<Tier> tiers)
      : default_tier_(std::move(default_tier)), tiers_(std::move(tiers)) {}

  Tier default_tier_;
  std::vector<Tier> tiers_;
};

}  // namespace peladb
