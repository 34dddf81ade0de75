// The published state of one namespace in the bucket. A writer puts the new nodes first and then
// swaps the root pointer against the version that it read; readers load the root and fetch nodes by
// digest.
//
// Threads: any number at once. Writers are serialised by the bucket's conditional put alone.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "manifest/manifest_node.h"
#include "manifest/object_keys.h"
#include "manifest/root_pointer.h"
#include "objstore/object_store.h"

namespace korvel::manifest {

class ManifestTree {
 public:
  // Refuses a name that is not key-safe.
  static Result<ManifestTree> create(std::shared_ptr<objstore::ObjectStore> store, BucketRoot root,
                                     std::string namespace_name);

  Result<base::ContentDigest> put_node(const ManifestNode& node) const;
  Result<ManifestNode> get_node(const base::ContentDigest& digest) const;

  // Publishes `root` in place of the version that was read, or as the first root of the namespace
  // when there is no version. Returns the new version; RootAdvanced when another writer was faster.
  Result<std::string> swap_root(const RootPointer& root,
                                const std::optional<std::string>& expected_version) const;

  struct VersionedRoot {
    std::string version;
    RootPointer root;
  };
  // None when the namespace has no root.
  Result<std::optional<VersionedRoot>> load_root() const;

 private:
  ManifestTree(std::shared_ptr<objstore::ObjectStore> store, BucketRoot root,
               std::string namespace_name)
      : store_(std::move(store)),
        root_(std::move(root)),
        namespace_name_(std::move(namespace_name)) {}

  std::shared_ptr<objstore::ObjectStore> store_;
  BucketRoot root_;
  std::string namespace_name_;
};

}  // namespace korvel::manifest
