/*
 * Collects the keys of the objects that the namespaces in the bucket still refer to. Each
 * namespace found by listing gets a mark of its own, which adds its fixed keys and its log, then
 * follows its root through the index of buckets to their leaves, and on to the bundles and tables
 * these name. All marks add to one set, where a shared object appears once. The first failure ends
 * the whole mark, and the partly filled set is dropped.
 */
#include "server/bucket/live_objects.h"

#include "base/result.h"
#include "server/bucket/resolved_root.h"

namespace korvel::server::bucket_gc {
namespace {

namespace object_keys = manifest::object_keys;
using manifest::RootPointer;

// Holds only references, so the bucket, the name and the set must outlive it. It is made for a
// single run().
class NamespaceMark {
 public:
  NamespaceMark(const Bucket& bucket, const std::string& name, LiveSet& live)
      : bucket_(bucket), root_(bucket.root()), name_(name), live_(live) {}

  Status run() {
    KORVEL_TRY_VOID(keep("root key", object_keys::root_key(root_, name_)));
    KORVEL_TRY_VOID(keep("lease key", object_keys::lease_key(root_, name_)));
    KORVEL_TRY_VOID(keep("tombstone key", object_keys::tombstone_key(root_, name_)));
    KORVEL_TRY_VOID(keep_wal());
    KORVEL_TRY(tree, in_step("ns store",
                             manifest::ManifestTree::create(bucket_.shared_store(), root_, name_)));
    KORVEL_TRY(stored, in_step("resolving " + name_, tree.load_root()));
    // A namespace without a root keeps the three keys and the log added above, and has no tree to
    // follow.
    if (!stored) return {};
    for (const RootPointer::ObjectRef& object : stored->root.object_refs())
      KORVEL_TRY_VOID(keep_object(object));
    return keep_tree(tree, stored->root);
  }

 private:
  // The way in for keys whose construction can fail. Such a failure goes up through run(), as a
  // key left out would make a live object look like garbage.
  Status keep(std::string_view step, manifest::Result<std::string> built) {
    KORVEL_TRY(key, in_step(step, std::move(built)));
    live_.insert(std::move(key));
    return {};
  }

  Status keep_node(const base::ContentDigest& digest) {
    return keep("tree key", object_keys::tree_node_key(root_, name_, digest));
  }

  // Keeps whatever lies under the log's prefix, without asking whether the root still needs it.
  Status keep_wal() {
    KORVEL_TRY(prefix, in_step("wal prefix", object_keys::wal_prefix(root_, name_)));
    KORVEL_TRY(listing, in_step("listing wal", bucket_.store().list(prefix)));
    for (objstore::ListedObject& object : listing) live_.insert(std::move(object.key));
    return {};
  }

  Status keep_object(const RootPointer::ObjectRef& object) {
    switch (object.kind) {
      case RootPointer::ObjectRef::Kind::Stats:
        // Statistics are kept under two keys made from the same digest, one as a tree node and one
        // of their own.
        KORVEL_TRY_VOID(keep_node(object.digest));
        return keep("Statistics key", object_keys::stats_key(root_, name_, object.digest));
      case RootPointer::ObjectRef::Kind::Schema:
        return keep("Schema key", object_keys::schema_key(root_, name_, object.digest));
      case RootPointer::ObjectRef::Kind::Ancestry:
        return keep_node(object.digest);
    }
    return {};
  }

  // Goes from the top down: the root's own node, the node of its segment index, then every leaf
  // that the index leads to. Nodes are kept by digest, while what the leaves name is kept by
  // bundle or table name.
  Status keep_tree(const manifest::ManifestTree& tree, const RootPointer& root) {
    KORVEL_TRY_VOID(keep_node(root.digest()));
    KORVEL_TRY_VOID(keep_node(root.segments_root));
    KORVEL_TRY(index, in_step("buckets", read_index(tree, root.segments_root)));
    KORVEL_TRY(leaves, in_step("closure of " + name_, read_leaves(bucket_, tree, index)));
    for (const BucketLeaf& bucket : leaves) {
      KORVEL_TRY_VOID(keep_node(bucket.digest));
      for (const manifest::LeafSegment& entry : bucket.leaf.segments)
        if (entry.bundle) keep_bundle(entry.bundle->to_hex());
      for (const manifest::PartRecord& part : bucket.leaf.parts)
        for (const std::string& table : part.object_names) keep_table(table);
    }
    return {};
  }

  // Adds both keys without asking the store whether the objects exist.
  void keep_bundle(const std::string& bundle_name) {
    live_.insert(object_keys::segment_key(root_, bundle_name));
    live_.insert(object_keys::segment_text_key(root_, bundle_name));
  }

  // A leaf names a table of the storage engine; its two files add their endings to that.
  void keep_table(const std::string& table) {
    // The empty ending keeps the bare name as well, so a table "t" adds parts/t, parts/t.klog and
    // parts/t.vlog under the root's prefix.
    for (const char* ending : {"", ".klog", ".vlog"})
      live_.insert(fmt::format("{}parts/{}{}", root_.prefix(), table, ending));
  }

  const Bucket& bucket_;
  const manifest::BucketRoot& root_;
  const std::string& name_;
  LiveSet& live_;
};

}  // namespace

Result<LiveSet> mark_live(const Bucket& bucket) {
  KORVEL_TRY(listing, in_step("listing namespaces",
                              bucket.store().list(object_keys::namespaces_prefix(bucket.root()))));
  LiveSet live;
  // Namespaces are marked one after another into the same set, which is returned only when all of
  // them succeeded.
  for (const std::string& name : bucket.namespaces_in(listing))
    KORVEL_TRY_VOID(NamespaceMark(bucket, name, live).run());
  return live;
}

}  // namespace korvel::server::bucket_gc
