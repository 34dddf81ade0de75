// A bucket in a directory: each object is one file, and the components of its key are the
// directories on the way to it. What is acknowledged is on disk, and a crash at any moment leaves
// whole objects only.
//
// Several stores, also of other processes on the same machine, may share the directory: conditional
// puts stay exclusive between them.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "objstore/fs_dir.h"
#include "objstore/object_store.h"

namespace korvel::objstore {

// The version of an object is the BLAKE3 digest of its bytes, so that it can be had from the file
// at any time.
//
// Keys are split at "/"; empty components don't count. "." and "..", backslashes and keys without a
// component are refused. Objects whose name ends in an extension that begins with "tmp-" are hidden
// from listings, as temporary files are.
class FsStore final : public ObjectStore {
 public:
  // Creates the directory, and those above it, where they are missing.
  static Result<std::shared_ptr<FsStore>> open(
      std::string_view root, std::shared_ptr<FsHooks> hooks = std::make_shared<FsHooks>());

  // The open root directory for a path as a user writes it. The part of the path that exists may
  // lead through symbolic links, but the directory itself must not be one.
  static Result<std::shared_ptr<const FsDir>> resolve_root(std::string_view path,
                                                           std::shared_ptr<FsHooks> hooks);

  Result<std::string> put(std::string_view key, std::string_view bytes,
                          const PutCondition& condition) override;
  Result<std::string> get(std::string_view key) override;
  Result<VersionedObject> get_with_version(std::string_view key) override;
  Result<std::string> get_range(std::string_view key, uint64_t offset, uint64_t len) override;
  Status remove(std::string_view key) override;
  Result<std::vector<ListedObject>> list(std::string_view prefix) override;
  std::string describe() const override;
  std::optional<std::string> reopen_spec() const override;

 private:
  struct Place {
    std::shared_ptr<const FsDir> dir;
    std::string leaf;
  };
  enum class Missing : bool { Stop, Create };
  class SwapGuard;

  explicit FsStore(std::shared_ptr<const FsDir> root) : root_(std::move(root)) {}

  // Where the key's object lies. A directory missing on the way is NotFound, or is created.
  Result<Place> find_place(std::string_view key, Missing missing);
  IoResult<std::shared_ptr<const FsDir>> enter(const FsDir& parent, const std::string& name,
                                               Missing missing);
  Result<FsDir::OpenObject> open_object(std::string_view key);

  Status replace(std::string_view key, std::string_view bytes);
  Status create(std::string_view key, std::string_view bytes);
  Status swap(std::string_view key, std::string_view bytes, const std::string& version);

  const std::shared_ptr<const FsDir> root_;

  std::mutex synced_dirs_mutex_;
  // Directories whose own entry is known to be on disk: each parent is synced once, when the
  // directory is first passed. Never held during a sync.
  std::set<FsDir::Id> synced_dirs_;

  // Held from the look at an object's version to its replacement, and by whatever else replaces or
  // removes an object. SwapGuard also holds the lock that other processes see.
  std::mutex swap_mutex_;
};

}  // namespace korvel::objstore
