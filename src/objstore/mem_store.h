// A bucket in the memory of this process, gone with it. No other process can reach it.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "objstore/object_store.h"

namespace korvel::objstore {

// Any string is a key. Versions are the decimal numbers of the store's successful puts: "1", "2".
class MemStore final : public ObjectStore {
 public:
  Result<std::string> put(std::string_view key, std::string_view bytes,
                          const PutCondition& condition) override;
  Result<std::string> get(std::string_view key) override;
  Result<VersionedObject> get_with_version(std::string_view key) override;
  Result<std::string> get_range(std::string_view key, uint64_t offset, uint64_t len) override;
  Status remove(std::string_view key) override;
  Result<std::vector<ListedObject>> list(std::string_view prefix) override;
  std::string describe() const override { return "in-process mem: store"; }
  std::optional<std::string> reopen_spec() const override { return std::nullopt; }

 private:
  // Bytes are shared with readers, which copy them after the lock is released.
  struct Object {
    std::shared_ptr<const std::string> bytes;
    uint64_t version;
  };

  Result<Object> find(std::string_view key);

  std::mutex mutex_;  // guards everything below
  std::map<std::string, Object, std::less<>> objects_;
  uint64_t last_version_ = 0;
};

}  // namespace korvel::objstore
