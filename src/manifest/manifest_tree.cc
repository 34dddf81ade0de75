/*
 * Keeps a namespace's nodes and its root pointer in an object store. Nodes lie under keys made
 * from their digest and are put without a condition; the root has one key and changes only by a
 * conditional put. put_node() returns the digest by which an index or the root can name the node,
 * so nodes come before the root that leads to them.
 */
#include "manifest/manifest_tree.h"

#include "base/hash.h"
#include "base/result.h"

namespace korvel::manifest {
namespace {

using objstore::ObjectStoreError;
using objstore::PutCondition;

std::unexpected<TreeError> store_failure(const ObjectStoreError& error) {
  return std::unexpected<TreeError>(TreeError::Store{error.message()});
}

// Only people can repair damage: they must find the object.
template <typename T>
Result<T> decoded_from(const std::string& key, Result<T> decoded) {
  // Only Corrupt gets the key added. A digest mismatch or other error passes through unchanged.
  const auto* damage = decoded ? nullptr : decoded.error().template as<TreeError::Corrupt>();
  if (damage == nullptr) return decoded;
  return corrupt(damage->what + " (" + key + ")");
}

}  // namespace

Result<ManifestTree> ManifestTree::create(std::shared_ptr<objstore::ObjectStore> store,
                                          BucketRoot root, std::string namespace_name) {
  KORVEL_TRY_VOID(check_key_safe(namespace_name));
  return ManifestTree(std::move(store), std::move(root), std::move(namespace_name));
}

Result<base::ContentDigest> ManifestTree::put_node(const ManifestNode& node) const {
  const std::string bytes = node.encode();
  const base::ContentDigest digest = base::blake3(bytes);
  // A node beyond the format's bounds could be written but never read again.
  KORVEL_TRY_VOID(ManifestNode::decode(bytes, digest));
  KORVEL_TRY(key, object_keys::tree_node_key(root_, namespace_name_, digest));
  // No condition is needed: whoever writes this key writes the bytes of the same digest, so a
  // repeated put changes nothing.
  const auto put = store_->put(key, bytes, PutCondition::None{});
  if (!put) return store_failure(put.error());
  return digest;
}

Result<ManifestNode> ManifestTree::get_node(const base::ContentDigest& digest) const {
  KORVEL_TRY(key, object_keys::tree_node_key(root_, namespace_name_, digest));
  const auto bytes = store_->get(key);
  if (bytes) return decoded_from(key, ManifestNode::decode(*bytes, digest));
  if (bytes.error().is<ObjectStoreError::NotFound>())
    return std::unexpected(TreeError::Missing{digest});
  return store_failure(bytes.error());
}

Result<std::string> ManifestTree::swap_root(
    const RootPointer& root, const std::optional<std::string>& expected_version) const {
  KORVEL_TRY(key, object_keys::root_key(root_, namespace_name_));
  // Without a version the put may only create the root; with one it may only replace that very
  // version.
  PutCondition condition = PutCondition::IfNotExists{};
  if (expected_version) condition = PutCondition::IfMatch{*expected_version};
  const auto put = store_->put(key, root.encode(), condition);
  if (put) return *put;
  // NotFound means here that the root which was read has since been removed, so the caller's state
  // is just as stale as after a lost race.
  if (put.error().is_lost_race() || put.error().is<ObjectStoreError::NotFound>())
    return std::unexpected(TreeError::RootAdvanced{put.error().message()});
  return store_failure(put.error());
}

Result<std::optional<ManifestTree::VersionedRoot>> ManifestTree::load_root() const {
  KORVEL_TRY(key, object_keys::root_key(root_, namespace_name_));
  // Bytes and version come from one read, so the version fits a later swap_root() against this
  // root.
  const auto stored = store_->get_with_version(key);
  if (!stored && stored.error().is<ObjectStoreError::NotFound>()) return std::nullopt;
  if (!stored) return store_failure(stored.error());
  KORVEL_TRY(root, decoded_from(key, RootPointer::decode(stored->bytes)));
  return VersionedRoot{stored->version, root};
}

}  // namespace korvel::manifest
