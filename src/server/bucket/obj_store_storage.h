// The bucket as a storage tier of the engine, for code that writes and reads segment bundles. A
// path is a key behind a fixed prefix; a file lands as one object when it is synced, and is read by
// ranges.
//
// Threads: any. It holds no lock and caches nothing.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "objstore/object_store.h"
#include "peladb/tier/tier.h"
#include "server/bucket/bucket.h"

namespace korvel::server {

class ObjStoreStorage : public peladb::TierStorage {
 public:
  // `prefix` ends in "/".
  ObjStoreStorage(std::shared_ptr<objstore::ObjectStore> store, std::string prefix);
  // Where a deployment's bundles are. What is written here is first taken out of quarantine.
  explicit ObjStoreStorage(const Bucket& bucket)
      : ObjStoreStorage(bucket.content_store(), bucket.root().prefix()) {}

  std::string debug_string() const override;

  // Costs a listing. NotFound when there is no such object.
  peladb::Result<std::shared_ptr<peladb::TierReader>> open(const std::string& path) override;
  peladb::Result<std::unique_ptr<peladb::TierWriter>> create(const std::string& path) override;
  peladb::Status create_dir_all(const std::string&) override { return {}; }
  peladb::Status remove(const std::string& path) override;
  // Always refused.
  peladb::Status rename(const std::string& from, const std::string& to) override;
  peladb::Result<std::vector<std::string>> list(const std::string& directory) override;

  bool supports_mmap() const override { return false; }
  void evict(const std::string&) override {}

 private:
  std::string key_of(std::string_view path) const;

  const std::shared_ptr<objstore::ObjectStore> store_;
  const std::string prefix_;
};

}  // namespace korvel::server
