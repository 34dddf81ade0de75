/*
 * Changes a namespace's root in four ways: a new tenure claims it, a publication replaces it, a
 * branch copies it under another name, and a deletion removes it. Publishing and branching first
 * gather immutable objects in memory under their digests, then put them, and swap the root last,
 * so that a root never appears before what it names. The lease is confirmed just before the swap
 * or the removal, because the steps before it may have outlasted the lease. A failed swap, claim
 * or removal ends the tenure, and the next writer work has to begin a new epoch.
 */
#include "server/bucket/root_publisher.h"

#include <algorithm>
#include <map>
#include <vector>

#include <fmt/core.h>

#include "base/hash.h"
#include "base/result.h"
#include "server/bucket/tombstone.h"
#include "server/bucket/wal_object.h"
#include "server/common/bucket_errors.h"
#include "storage/database/region_manifest.h"

namespace korvel::server {
namespace {

namespace object_keys = manifest::object_keys;
using manifest::LeafSegment;
using manifest::ManifestNode;
using manifest::RootPointer;

// A former writer has at most one swap under way, so a claim seldom needs a second attempt.
constexpr int CLAIM_ATTEMPTS_MAX = 3;

std::unexpected<ServerError> root_raced(const std::string& name) {
  return std::unexpected(ServerError(ServerError::RootRaced{name}));
}

// The immutable objects of one root. Nothing refers to them before the root does, so they are put
// all at once, in any order.
class RootObjects {
 public:
  RootObjects(const Bucket& bucket, const std::string& name) : bucket_(bucket), name_(name) {}

  // Returns the digest of the index.
  base::ContentDigest add_tree(std::vector<LeafSegment> entries, const PartBuckets& parts) {
    // Sorting makes the leaves, and so their digests, independent of the order in which distinct
    // segments arrive. Entries with the same segment keep the order they came in.
    std::ranges::stable_sort(entries, {}, &LeafSegment::segment);
    // An ordered map, so that the index lists its children by ascending bucket. Segments 7 and 3
    // in bucket 2 and segment 5 in bucket 1 give the leaves [5] and [3, 7], in that order.
    std::map<uint64_t, ManifestNode::Leaf> leaves;
    for (LeafSegment& entry : entries) leaves[entry.bucket].segments.push_back(std::move(entry));
    ManifestNode::Index index;
    for (auto& [cluster_key, leaf] : leaves) {
      // Parts for a bucket that has no segments are left out, since only buckets with an entry
      // have a leaf.
      if (const auto found = parts.find(cluster_key); found != parts.end())
        leaf.parts = found->second;
      // A leaf is encoded before the index, which needs its digest. Without entries the index has
      // no children, but it is still added and gives the root something to name.
      index.children.push_back({cluster_key, add_node({std::move(leaf)})});
    }
    return add_node({std::move(index)});
  }

  // Adds the object unless its digest is `stored`, and returns the digest. `key_of` is one of
  // object_keys; `step` is a literal for the message of a failure.
  Result<base::ContentDigest> add(std::string bytes, decltype(object_keys::stats_key) key_of,
                                  const char* step, const base::ContentDigest& stored = {}) {
    // The key comes from the digest, so equal bytes under one name always share one key. If the
    // root being replaced already names this digest, the object is not put again.
    const base::ContentDigest digest = base::blake3(bytes);
    KORVEL_TRY(key, from_tree(key_of(bucket_.root(), name_, digest)));
    if (digest != stored) others_.push_back({std::move(key), std::move(bytes), step});
    return digest;
  }

  // The nodes go through the tree, which makes their keys, and the other objects go straight to
  // the content store under the keys made in `add`.
  Status put() const {
    KORVEL_TRY(tree, bucket_.tree(name_));
    return bucket_.in_parallel(others_.size() + nodes_.size(), [&](size_t i) -> Status {
      // One index runs over both lists. With 2 objects and 3 nodes, 0 and 1 are the objects and 2
      // to 4 are nodes 0 to 2.
      if (i >= others_.size()) {
        KORVEL_TRY_VOID(from_tree(tree.put_node(nodes_[i - others_.size()])));
        return {};
      }
      // The put needs no condition: a repeat writes the same bytes under the same key.
      const Object& object = others_[i];
      KORVEL_TRY_VOID(from_store(
          object.step,
          bucket_.content_store()->put(object.key, object.bytes, objstore::PutCondition::None{})));
      return {};
    });
  }

 private:
  struct Object {
    std::string key;
    std::string bytes;
    const char* step;
  };

  base::ContentDigest add_node(ManifestNode node) {
    return base::blake3(nodes_.emplace_back(std::move(node)).encode());
  }

  const Bucket& bucket_;
  // Borrowed, like the bucket: the caller's string has to outlive this object.
  const std::string& name_;
  std::vector<ManifestNode> nodes_;
  std::vector<Object> others_;
};

// Keeps the floor of a namespace whose segments are all gone: below it, what journals and logs
// still hold must not come back. It has a record, for nodes that take it for a segment.
LeafSegment floor_entry(const std::string& name, const RootPublication& publication) {
  // Only the position and the epoch matter here. The entry names no segment or bucket and has no
  // bundle.
  return {.publisher_value = publication.next_position,
          .writer_epoch = publication.epoch,
          .bundle = {},
          .record = storage::region_manifest::encode_standalone_record(
              {.segment = {.namespace_name = name}})};
}

// Every entry takes the position and the epoch of the publication, not those at which its segment
// was first published.
std::vector<LeafSegment> leaf_entries(const std::string& name, const RootPublication& publication) {
  std::vector<LeafSegment> entries;
  entries.reserve(publication.segments.size());
  for (const auto& [record, bundle] : publication.segments) {
    entries.push_back({.segment = record.segment.segment,
                       .bucket = record.segment.cluster_key,
                       .publisher_value = publication.next_position,
                       .doc_count = record.doc_count,
                       .writer_epoch = publication.epoch,
                       .bundle = bundle,
                       .record = storage::region_manifest::encode_standalone_record(record)});
  }
  // With no segments left, a next position of 5 yields the floor entry, while 0 or 1 yields no
  // entry at all, as there is nothing to keep from coming back.
  const bool ever_sealed = publication.next_position > 1;
  if (entries.empty() && ever_sealed) entries.push_back(floor_entry(name, publication));
  return entries;
}

// Takes only the segments. Each keeps its bucket, so `add_tree` groups them as before, but the
// parts of the leaves are not carried along.
std::vector<LeafSegment> leaf_entries(std::vector<BucketLeaf> leaves) {
  std::vector<LeafSegment> entries;
  for (BucketLeaf& bucket : leaves)
    std::ranges::move(bucket.leaf.segments, std::back_inserter(entries));
  return entries;
}

// An absent root is a success without a version, not an error.
Result<std::optional<std::string>> rewrite_root(const Bucket& bucket, const std::string& name,
                                                uint64_t epoch) {
  KORVEL_TRY(tree, bucket.tree(name));
  for (int attempt = 0; attempt < CLAIM_ATTEMPTS_MAX; ++attempt) {
    KORVEL_TRY(stored, from_tree(tree.load_root()));
    if (!stored) return std::nullopt;
    // Already claimed, so calling again with the same epoch writes nothing.
    if (stored->root.incarnation == epoch) return std::move(stored->version);
    // A higher epoch means that a successor has claimed the root. It must not be lowered, so this
    // ends as a lost race.
    if (stored->root.incarnation > epoch) break;
    stored->root.incarnation = epoch;
    // The swap holds only against the version just loaded. If epoch 5 loads a root of epoch 4 and
    // a late swap of epoch 4 lands in between, this one fails, and the next round loads the newer
    // root and rewrites that.
    auto version = tree.swap_root(stored->root, stored->version);
    if (version) return std::move(*version);
    if (!version.error().is<manifest::TreeError::RootAdvanced>())
      return tree_error(version.error());
  }
  return root_raced(name);
}

}  // namespace

Result<std::optional<std::string>> RootPublisher::claim_root(const std::string& name,
                                                             uint64_t epoch) {
  KORVEL_TRY_VOID(tenures_.confirm_writer(name, epoch));
  // The rewrite runs before `ended_by_failure` is entered, and any failure of it, even of the
  // load, ends the tenure.
  return tenures_.ended_by_failure(name, epoch, rewrite_root(bucket_, name, epoch));
}

Result<RootVersion> RootPublisher::publish_root(const std::string& name,
                                                const RootPublication& publication) {
  const RootVersion replaced = publication.replaces.value_or(RootVersion{});
  RootObjects objects(bucket_, name);
  RootPointer root;
  root.incarnation = publication.epoch;
  root.commit_mode = commit_mode_tag(publication.commit_mode);
  root.retention_ttl_ms = publication.ttl_ms;
  root.analyzer_version = publication.analyzer_version;
  root.segments_root = objects.add_tree(leaf_entries(name, publication), publication.buckets);
  KORVEL_TRY_ASSIGN(root.stats,
                    objects.add(encode_stats_snapshot(publication.stats), object_keys::stats_key,
                                "publishing stats snapshot", replaced.stats));
  if (publication.schema) {
    KORVEL_TRY_ASSIGN(root.schema,
                      objects.add(std::string(*publication.schema), object_keys::schema_key,
                                  "publishing schema", replaced.schema));
  }

  // Comes before the puts, so that a publication refused because of a tombstone leaves no objects
  // behind.
  if (!publication.replaces) KORVEL_TRY_VOID(prepare_first_root(name, publication.epoch));
  KORVEL_TRY_VOID(objects.put());
  // Without a version to replace, the swap expects that there is no root yet.
  KORVEL_TRY(token, swap_root(name, root,
                              publication.replaces ? std::optional(replaced.token) : std::nullopt));
  // The digests go back with the token, so that a later publication which replaces this root can
  // skip an unchanged snapshot or schema.
  return RootVersion{std::move(token), root.stats, root.schema};
}

Status RootPublisher::branch(const std::string& source, const std::string& target,
                             uint64_t target_epoch) {
  KORVEL_TRY(tree, load_tree(bucket_, source));
  if (!tree) {
    return invalid_request(
        fmt::format("branch source {} has no published root (write + seal first)", source));
  }
  // Stays valid when the leaves are moved out below, as it refers to the stored root only. If the
  // highest epoch in the source is 7, the target needs at least 8.
  const RootPointer& origin = tree->stored.root;
  // The branch's own documents must come after those that it inherits.
  if (highest_epoch_in(origin, tree->leaves) >= target_epoch) return root_raced(source);

  RootObjects objects(bucket_, target);
  RootPointer root = origin;
  root.incarnation = target_epoch;
  root.segments_root = objects.add_tree(leaf_entries(std::move(tree->leaves)), {});
  // Records the source's name and, on a second line, the digest of its root as loaded, before the
  // epoch is changed for the target.
  KORVEL_TRY_ASSIGN(root.ancestry,
                    objects.add(fmt::format("{}\n{}", source, origin.digest().to_hex()),
                                object_keys::tree_node_key, "writing ancestry"));

  KORVEL_TRY_VOID(prepare_first_root(target, target_epoch));
  KORVEL_TRY_VOID(objects.put());
  // Until the target's root names the segments, only the source's keeps them from the collector.
  KORVEL_TRY_VOID(tenures_.confirm_writer(source, origin.incarnation));
  // Not passed on directly, because a lost race means here that the target already has a root,
  // which is the caller's mistake.
  const Result<std::string> version = swap_root(target, root, std::nullopt);
  if (version) return {};
  if (!version.error().is<ServerError::RootRaced>()) return std::unexpected(version.error());
  return invalid_request(fmt::format("branch target {} already exists", target));
}

Status RootPublisher::publish_tombstone(const std::string& name, uint64_t epoch) {
  KORVEL_TRY_VOID(tenures_.confirm_writer(name, epoch));
  return tenures_.ended_by_failure(name, epoch, remove_root(name, epoch));
}

Status RootPublisher::remove_root(const std::string& name, uint64_t epoch) {
  KORVEL_TRY(key, from_tree(object_keys::root_key(bucket_.root(), name)));
  // The tombstone goes first. If the removal then fails, the deletion is already on record,
  // whereas a root removed first could leave a namespace that looks as if it had never been.
  KORVEL_TRY_VOID(write_tombstone(bucket_, name, {epoch, clock_.wall_ms()}));
  // A removal has no condition: the lease alone keeps it from a successor's root.
  KORVEL_TRY_VOID(tenures_.confirm_writer(name, epoch));
  return from_store("removing the deleted root", bucket_.store().remove(key));
}

Status RootPublisher::prepare_first_root(const std::string& name, uint64_t epoch) {
  KORVEL_TRY(tombstone, read_tombstone(bucket_, name));
  if (!tombstone) return {};
  // After a deletion at incarnation 5, epoch 5 is refused and 6 may go on. The lease is confirmed
  // first, so that a writer that has lost it hears of that instead.
  if (epoch <= tombstone->incarnation) {
    KORVEL_TRY_VOID(tenures_.confirm_writer(name, epoch));
    return invalid_request(fmt::format(
        "namespace {} was deleted (incarnation {}); refusing to                  republish it at "
        "incarnation {}. A namespace recreated                  after a deletion takes a HIGHER "
        "incarnation — this publish is a                  stale view being written back over a "
        "tombstone",
        name, tombstone->incarnation, epoch));
  }
  // Beside a root the log is a living namespace's, and the swap is going to fail.
  KORVEL_TRY(present, load_root(bucket_, name));
  if (present) return {};
  // Cannot wrap around, as the epoch is above the tombstone's and so at least 1. Epoch 6 clears
  // the logs through 5 and leaves its own.
  return remove_wal_through(bucket_, name, epoch - 1);
}

Result<std::string> RootPublisher::swap_root(const std::string& name, const RootPointer& root,
                                             const std::optional<std::string>& expected_version) {
  KORVEL_TRY(tree, bucket_.tree(name));
  KORVEL_TRY_VOID(tenures_.confirm_writer(name, root.incarnation));
  auto version = tree.swap_root(root, expected_version);
  if (version) return std::move(*version);
  // Ended for every kind of error: when no clear answer came, the swap may still have landed, and
  // this epoch no longer knows what the root is.
  tenures_.end_tenure(name, root.incarnation);
  if (version.error().is<manifest::TreeError::RootAdvanced>()) return root_raced(name);
  return tree_error(version.error());
}

}  // namespace korvel::server
