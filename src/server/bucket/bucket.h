// One deployment's share of a bucket: the store, the root of its keys, and the few ways of asking
// that all who work on it have in common. Immutable; any thread may use it.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/side_by_side.h"
#include "manifest/manifest_tree.h"
#include "manifest/object_keys.h"
#include "objstore/object_store.h"
#include "server/common/server_error.h"

namespace korvel::server {

class Bucket {
 public:
  Bucket(std::shared_ptr<objstore::ObjectStore> store, manifest::BucketRoot root,
         size_t parallel_requests = 1);

  const manifest::BucketRoot& root() const { return root_; }
  objstore::ObjectStore& store() const { return *store_; }
  const std::shared_ptr<objstore::ObjectStore>& shared_store() const { return store_; }
  // The store for putting objects that are named by their content, and that a root is about to
  // name. The same name may have been garbage before: a put first takes it out of quarantine.
  const std::shared_ptr<objstore::ObjectStore>& content_store() const { return content_store_; }

  // None when there is no such object. `step` goes into the message of a failure.
  Result<std::optional<std::string>> get_if_present(const std::string& key,
                                                    std::string_view step) const;

  Result<manifest::ManifestTree> tree(const std::string& namespace_name) const;

  // The names under which anything is stored, deleted namespaces included; ascending.
  Result<std::vector<std::string>> list_namespaces() const;
  // The same from a listing in order of keys.
  std::vector<std::string> namespaces_in(const std::vector<objstore::ListedObject>& listing) const;

  // Calls request(i) for every i below `count`, several at once; see run_side_by_side().
  auto in_parallel(size_t count, const auto& request) const {
    return base::run_side_by_side("korvel-bucket", count, parallel_requests_, request);
  }

 private:
  std::shared_ptr<objstore::ObjectStore> store_;
  manifest::BucketRoot root_;
  std::shared_ptr<objstore::ObjectStore> content_store_;
  size_t parallel_requests_;
};

}  // namespace korvel::server
