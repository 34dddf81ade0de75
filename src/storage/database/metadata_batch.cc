/*
 * Commits a batch of metadata changes in one transaction and then brings the state in memory up to
 * it. commit_meta_batch() builds a StagedBatch, whose constructor takes the checkpoint mutex and
 * the locks of the namespaces with dedup changes, drops or a place in the manifest. commit()
 * stages the manifest, dedup changes, times to live and drops in that order, and calls remember()
 * only once the transaction is in. The locks stay held until all of that is done, so roots
 * computed under them still hold at the commit.
 */
#include "storage/database/metadata_batch.h"

#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "base/hash.h"
#include "base/result.h"
#include "storage/database/mutation_dedup.h"
#include "storage/database/namespace_records.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage {
namespace {

using Checkpoint = StorageDb::Checkpoint;

// Begins the preimage of each digest. With another value here, manifests whose root was computed
// with this one would fail the comparison in stage_manifest().
constexpr std::string_view ROOT_DOMAIN = "korvel.manifest.dedup-root.v2";

const DedupChange NO_CHANGE;

const DedupChange& change_of(const DedupChanges& changes, std::string_view namespace_name) {
  const auto found = changes.find(namespace_name);
  return found == changes.end() ? NO_CHANGE : found->second;
}

std::set<std::string_view> names_of(const RegionManifest& manifest) {
  std::set<std::string_view> names;
  for (const ManifestNamespace& entry : manifest.namespaces) names.insert(entry.name);
  return names;
}

// `root_of` gives the dedup state root of a namespace.
template <typename RootOf>
Result<base::ContentDigest> digest_roots(const RegionManifest& manifest, RootOf root_of) {
  // The set is sorted and free of duplicates, so the digest does not depend on the order of the
  // manifest's entries.
  const std::set<std::string_view> names = names_of(manifest);
  std::string preimage(ROOT_DOMAIN);
  base::put_be64(preimage, names.size());
  for (const std::string_view name : names) {
    KORVEL_TRY(root, root_of(name));
    // The length tells where a name ends: for the single namespace "docs" the preimage is the
    // domain, 1, 4, "docs" and its root.
    base::put_be64(preimage, name.size());
    preimage.append(name).append(root.view());
  }
  return base::blake3(preimage);
}

// A batch on its way into a transaction, with the locks of all namespaces that it names. The locks
// keep writers apart: a checked transaction would also refuse keys whose last commit is not visible
// yet, because an earlier commit of somebody else is still being written.
class StagedBatch {
 public:
  StagedBatch(StorageDb& db, const MetaBatch& batch)
      : db_(db), batch_(batch), checkpoint_(db.checkpoint_mutex()) {
    std::set<std::string_view> names;
    for (const auto& [name, change] : batch.dedup) names.insert(name);
    names.insert(batch.dropped_namespaces.begin(), batch.dropped_namespaces.end());
    if (batch.manifest) names.merge(names_of(batch.manifest->second));
    // A name that is both changed and dropped is in the set once: locking its mutex a second time
    // on this thread would be undefined behaviour.
    for (const std::string_view name : names) {
      DedupStates::Entry& entry = db.dedup_states().entry(name);
      locks_.emplace_back(entry.mutex);
      entries_.emplace(name, &entry);
    }
  }

  Status commit() {
    peladb::Txn txn = db_.engine().begin_txn(peladb::IsolationLevel::ReadCommitted);
    if (batch_.manifest) KORVEL_TRY_VOID(stage_manifest(txn));
    for (const auto& [name, change] : batch_.dedup) {
      KORVEL_TRY(root, root_of(name));
      dedup::stage(txn, db_, name, change, root);
      roots_.emplace(name, root);
    }
    for (const auto& [name, ttl_ms] : batch_.ttl_ms) meta::stage_ttl_ms(txn, db_, name, ttl_ms);
    // After the dedup changes and times to live, so that the removals follow what this batch
    // writes under the same keys.
    for (const std::string& name : batch_.dropped_namespaces)
      KORVEL_TRY_VOID(stage_drop(txn, name));
    // A commit that fails may have stored the manifest all the same: the next one reads it then.
    if (batch_.manifest) db_.checkpoints().erase(batch_.manifest->first);
    KORVEL_TRY_VOID(txn.commit());
    remember();
    // The next checkpoint, on whatever thread, must find this one's manifest.
    db_.await_visible_commits();
    return {};
  }

 private:
  // The root with this batch's dedup change counted in, if there is one. The constructor already
  // holds the entry's mutex; a name without an entry makes at() throw.
  Result<base::ContentDigest> root_of(std::string_view name) {
    return dedup::locked_root(db_, name, *entries_.at(name), change_of(batch_.dedup, name));
  }

  Status stage_manifest(peladb::Txn& txn) {
    const uint64_t region = batch_.manifest->first;
    RegionManifest manifest = batch_.manifest->second;
    KORVEL_TRY_VOID(region_manifest::validate(manifest));
    KORVEL_TRY(current, current_checkpoint(region));
    KORVEL_TRY_VOID(check_progress(region, current, manifest));
    KORVEL_TRY(root, digest_roots(manifest, [&](std::string_view name) { return root_of(name); }));
    if (batch_.fill_in_dedup_root) manifest.dedup_root = root;
    if (root != manifest.dedup_root) {
      return std::unexpected(
          StorageError::DedupRootMismatch{.context = "commit",
                                          .generation = manifest.checkpoint_generation,
                                          .expected = manifest.dedup_root.to_hex(),
                                          .found = root.to_hex()});
    }
    // One beyond the decoders' ceilings would keep the node from starting again.
    KORVEL_TRY(value, region_manifest::encode_checked(std::move(manifest)));
    txn.stage_write(db_.cf().m_meta, keys::manifest_key(region), value);
    return {};
  }

  // None before the first.
  Result<std::optional<Checkpoint>> current_checkpoint(uint64_t region) const {
    const auto known = db_.checkpoints().find(region);
    if (known != db_.checkpoints().end()) return known->second;
    KORVEL_TRY(stored, region_manifest::load(db_, region));
    if (!stored) return std::nullopt;
    return Checkpoint{stored->checkpoint_generation, stored->applied_index};
  }

  // The generation must grow, while the applied index may stay. After generation 7 at index 120, 8
  // at 120 passes; 7 at 130 and 8 at 119 are refused. A region's first manifest has nothing to be
  // compared with.
  static Status check_progress(uint64_t region, const std::optional<Checkpoint>& current,
                               const RegionManifest& proposed) {
    if (!current) return {};
    const auto regression = [&](std::string_view field, uint64_t from, uint64_t to) {
      return std::unexpected<StorageError>(StorageError::CheckpointRegression{
          .region = region, .field = field, .current = from, .proposed = to});
    };
    if (proposed.checkpoint_generation <= current->generation) {
      return regression("checkpoint_generation", current->generation,
                        proposed.checkpoint_generation);
    }
    if (proposed.applied_index < current->applied_index) {
      return regression("applied_index", current->applied_index, proposed.applied_index);
    }
    return {};
  }

  Status stage_drop(peladb::Txn& txn, const std::string& name) {
    KORVEL_TRY(state, dedup::locked_state(db_, name, *entries_.at(name)));
    const auto remove = [&](const std::string& key) {
      txn.stage_write(db_.cf().m_meta, key, {}, 0, true);
    };
    const std::string prefix = keys::dedup_record_prefix(name);
    for (const std::string& id : state->mutation_ids()) remove(prefix + id);
    // These are not yet in the state, which takes them up only in remember(): with a and b in the
    // state and c in the batch, all three are removed.
    for (const DedupRecord& record : change_of(batch_.dedup, name).puts) {
      remove(prefix + record.mutation_id);
    }
    remove(keys::dedup_watermark_key(name));
    remove(keys::dedup_root_key(name));
    remove(keys::schema_key(name));
    remove(keys::ttl_key(name));
    txn.stage_write(db_.cf().m_meta, keys::deletion_key(name), {});
    return {};
  }

  // Brings what is kept in memory up to what was committed.
  void remember() {
    if (batch_.manifest) {
      const auto& [region, manifest] = *batch_.manifest;
      db_.checkpoints()[region] = {manifest.checkpoint_generation, manifest.applied_index};
    }
    for (const auto& [name, root] : roots_) {
      DedupStates::Entry& entry = *entries_.at(name);
      // A state that is not in memory needs no update here, but the root is kept either way.
      if (entry.state) entry.state->apply(change_of(batch_.dedup, name));
      entry.root = root;
    }
    // After the loop above, so that a namespace both changed and dropped ends up empty and without
    // a root.
    for (const std::string& name : batch_.dropped_namespaces) {
      entries_.at(name)->state.emplace(name, std::vector<DedupRecord>(), std::nullopt);
      entries_.at(name)->root.reset();
    }
  }

  StorageDb& db_;
  const MetaBatch& batch_;
  std::unique_lock<std::mutex> checkpoint_;
  std::vector<std::unique_lock<std::mutex>> locks_;  // taken in the order of the names
  // The keys here and in roots_ are views into the batch, which must outlive this object.
  std::map<std::string_view, DedupStates::Entry*> entries_;
  std::map<std::string_view, base::ContentDigest> roots_;
};

}  // namespace

Status commit_meta_batch(StorageDb& db, const MetaBatch& batch) {
  if (batch.dedup.empty() && batch.ttl_ms.empty() && batch.dropped_namespaces.empty() &&
      !batch.manifest)
    return {};
  return StagedBatch(db, batch).commit();
}

Result<base::ContentDigest> region_manifest::dedup_root_digest(StorageDb& db,
                                                               const RegionManifest& manifest,
                                                               const DedupChanges& changes) {
  // No lock is held here from one namespace to the next, so a write may make the digest stale;
  // stage_manifest() computes it again under the locks.
  return digest_roots(manifest, [&](std::string_view name) {
    return dedup::state_root(db, name, change_of(changes, name));
  });
}

}  // namespace korvel::storage
