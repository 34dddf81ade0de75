/*
 * Binds an object store to the root of one deployment's keys and answers the requests that its
 * users share: reading an object that may be missing, opening a namespace's manifest tree and
 * listing namespaces. Trees are given the content store, whose unconditional puts first remove the
 * quarantine record of the key they write.
 */
#include "server/bucket/bucket.h"

#include <algorithm>

#include "base/result.h"
#include "objstore/forwarding_store.h"
#include "server/bucket/quarantine_record.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

class ContentStore final : public objstore::ForwardingStore {
 public:
  ContentStore(std::shared_ptr<ObjectStore> store, manifest::BucketRoot root)
      : ForwardingStore(std::move(store)), root_(std::move(root)) {}

  objstore::Result<std::string> put(std::string_view key, std::string_view bytes,
                                    const objstore::PutCondition& condition) override {
    // What is put under a condition is a root, which the collector never touches.
    if (std::holds_alternative<objstore::PutCondition::None>(condition.value))
      KORVEL_TRY_VOID(remove(quarantine_record_key(root_, key)));
    // The record has to be gone before the bytes arrive: in the other order a collection could
    // still find it and delete what was just put. A failed removal returns earlier, with nothing
    // written.
    return ForwardingStore::put(key, bytes, condition);
  }

 private:
  const manifest::BucketRoot root_;
};

}  // namespace

// Members are initialised in the order of their declaration, and the parameters are already moved
// from when the content store is made. It therefore takes store_ and root_, which must stay
// declared before it.
Bucket::Bucket(std::shared_ptr<objstore::ObjectStore> store, manifest::BucketRoot root,
               size_t parallel_requests)
    : store_(std::move(store)),
      root_(std::move(root)),
      content_store_(std::make_shared<ContentStore>(store_, root_)),
      parallel_requests_(parallel_requests) {}

Result<std::optional<std::string>> Bucket::get_if_present(const std::string& key,
                                                          std::string_view step) const {
  auto bytes = store_->get(key);
  if (bytes) return std::move(*bytes);
  // Only a missing object counts as none; other errors are failures that carry the step.
  if (bytes.error().is<objstore::ObjectStoreError::NotFound>()) return std::nullopt;
  return store_error(step, bytes.error());
}

Result<manifest::ManifestTree> Bucket::tree(const std::string& namespace_name) const {
  return from_tree(manifest::ManifestTree::create(content_store_, root_, namespace_name));
}

Result<std::vector<std::string>> Bucket::list_namespaces() const {
  KORVEL_TRY(listing, from_store("listing namespaces",
                                 store_->list(manifest::object_keys::namespaces_prefix(root_))));
  return namespaces_in(listing);
}

std::vector<std::string> Bucket::namespaces_in(
    const std::vector<objstore::ListedObject>& listing) const {
  const std::string prefix = manifest::object_keys::namespaces_prefix(root_);
  std::vector<std::string> names;
  for (const objstore::ListedObject& object : listing) {
    // The listing may cover other prefixes too, as the one from scrub can.
    if (!object.key.starts_with(prefix)) continue;
    const std::string_view rest = std::string_view(object.key).substr(prefix.size());
    const size_t slash = rest.find('/');
    if (slash == std::string_view::npos) continue;
    // Comparing with the last name is enough because the listing is in key order: "a/x" and "a/y"
    // are neighbours and give one "a".
    if (names.empty() || names.back() != rest.substr(0, slash))
      names.emplace_back(rest.substr(0, slash));
  }
  std::ranges::sort(names);  // the keys of "a-b" stand before those of "a"
  return names;
}

}  // namespace korvel::server
