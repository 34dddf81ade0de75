/*
 * Carries out the changes to a whole namespace. A change checks the node's role before it waits
 * for the write gate, then gets from reconciler_ a view that this node may write or a claim to a
 * new name, and ends by publishing a changed copy or, for a deletion or a branch, through records
 * in the bucket. The sealing that a branch needs happens before its gates are taken. Without a
 * bucket cas_ is null, which rules out branches and commit mode s3.
 */
#include "server/state/namespaces.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include <fmt/format.h>

#include "base/hash.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/state/time_bucket.h"
#include "server/state/writer_role.h"

namespace korvel::server {
namespace {

// The limit counts bytes, not characters: 128 letters of two bytes each fill the 256 of the
// message.
Status check_name(std::string_view name) {
  if (!name.empty() && name.size() <= NAMESPACE_NAME_BYTES_MAX) return {};
  return invalid_request("namespace name must be 1..=256 bytes");
}

Result<uint32_t> resolve_analyzer_version(uint32_t asked) {
  if (asked == 0) return index::ANALYZER_VERSION_DEFAULT;
  if (asked >= 2 && asked <= 5) return asked;
  return invalid_request(fmt::format(
      "unknown analyzer_version {} (supported: 2 = classic, 3 = classic + English stemming, 4 = "
      "classic + URL runs not indexed [the default], 5 = both)",
      asked));
}

std::unexpected<ServerError> namespace_exists(std::string_view name) {
  return invalid_request(fmt::format("namespace {} already exists", name));
}

std::unexpected<ServerError> target_exists(std::string_view target) {
  return invalid_request(fmt::format("branch target {} already exists", target));
}

}  // namespace

Status Namespaces::create_namespace(std::string_view name, std::optional<CommitMode> mode,
                                    uint32_t analyzer_version) {
  NamespaceView view{.name = std::string(name), .in_tenure = cas_ != nullptr};
  KORVEL_TRY_ASSIGN(view.analyzer_version, resolve_analyzer_version(analyzer_version));
  KORVEL_TRY_VOID(check_name(name));
  KORVEL_TRY_ASSIGN(view.commit_mode, resolve_commit_mode(mode));
  if (const Status allowed = check_writer_role(options_, cas_, view.name); !allowed) {
    if (cas_ == nullptr) return allowed;
    // The role failure alone would hide that the name is taken. The bucket can tell, so a second
    // creation gets the same answer from a node that may not write.
    KORVEL_TRY(root_token, cas_->root_token(view.name));
    return root_token ? namespace_exists(name) : allowed;
  }

  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(epoch, reconciler_.claim_name(gate, view.commit_mode, view.epoch));
  if (!epoch) return namespace_exists(name);
  view.epoch = *epoch;
  return publisher_.publish(gate, std::move(view));
}

// Nothing asked means the server's default, and that can fail too: with s3 as the default and no
// bucket, a creation without a mode is refused, one that asks for memory isn't.
Result<CommitMode> Namespaces::resolve_commit_mode(std::optional<CommitMode> asked) const {
  const CommitMode mode =
      asked.value_or(options_.default_commit_s3 ? CommitMode::S3 : CommitMode::Memory);
  if (mode == CommitMode::Memory || cas_ != nullptr) return mode;
  return invalid_request(fmt::format(
      "commit mode s3 requires an object store, but serve ran without --bucket (default commit "
      "mode: {} — a namespace asking for s3 cannot be honored zero-loss without a store)",
      options_.default_commit_s3 ? "S3" : "Memory"));
}

Status Namespaces::delete_namespace(std::string_view name, bool confirm) {
  if (!confirm) return invalid_request("DeleteNamespace requires confirm: true");
  KORVEL_TRY_VOID(check_writer_role(options_, cas_, std::string(name)));
  // Without a bucket the name's next namespace has the same identities: a seal that ran on would
  // take its documents for those that it has sealed.
  const SealTurns::Turn turn = seals_.turns().take_turn(name);
  // Taken after the turn, for a seal that has the turn can need the gate to finish.
  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(view, reconciler_.writable_view(gate));
  if (cas_ == nullptr) return reconciler_.remove_local(gate);

  KORVEL_TRY_VOID(check_no_branches(*view));
  // The tombstone goes before the local removal: if publishing it fails, nothing has been removed
  // here yet.
  KORVEL_TRY_VOID(cas_->publish_tombstone(view->name, view->epoch));
  const Status removed = reconciler_.remove_local(gate);
  // In any case: it ends the tenure, so a view that is left is reconciled before its next use.
  const Status finished = cas_->finish_deletion(view->name, view->epoch);
  return removed ? finished : removed;
}

Status Namespaces::check_no_branches(const NamespaceView& view) const {
  KORVEL_TRY(names, cas_->list_namespaces());
  std::vector<std::optional<std::string>> sources(names.size());
  KORVEL_TRY_VOID(cas_->bucket().in_parallel(names.size(), [&](size_t i) -> Status {
    // With many namespaces this takes longer than a lease lasts, and nobody else renews it.
    KORVEL_TRY_VOID(cas_->confirm_writer(view.name, view.epoch));
    KORVEL_TRY_ASSIGN(sources[i], cas_->read_ancestry(names[i]));
    return {};
  }));
  // An empty ancestry equals no name. With dev branched from main and test from dev, deleting main
  // is refused for dev alone; test counts against dev.
  std::vector<std::string> branches;
  for (size_t i = 0; i < names.size(); ++i)
    if (sources[i] == view.name) branches.push_back(std::move(names[i]));
  if (branches.empty()) return {};
  return invalid_request(fmt::format("namespace {} has live branches: {} — delete them first",
                                     view.name, fmt::join(branches, ", ")));
}

Status Namespaces::branch_namespace(const std::string& source, const std::string& target) {
  KORVEL_TRY_VOID(check_name(target));
  if (cas_ == nullptr) return invalid_request("branch requires an object store (--bucket)");
  KORVEL_TRY_VOID(check_writer_role(options_, cas_, source));
  KORVEL_TRY_VOID(seal_present_tail(source));
  // Has to come before the gates: with equal names the second would be waited for while the first
  // is held.
  if (source == target) return target_exists(target);
  // In the order of the names, so that two branchings can't wait for each other.
  KORVEL_TRY(first, views_.write_gate(std::min(source, target)));
  KORVEL_TRY(second, views_.write_gate(std::max(source, target)));
  // Turns the gates back into source and target: for prod branched to dev, first is dev's gate, so
  // second is passed as the source.
  return source < target ? publish_branch(first, second) : publish_branch(second, first);
}

Status Namespaces::seal_present_tail(const std::string& name) {
  KORVEL_TRY(view, writable_view(name));
  if (view->tail.empty()) return {};
  // Sets the end at what is there now, or a steady writer could keep this going for good. With 5,
  // 6 and 7 in the tail it ends as soon as the first one left is 8. It is a copy, since view is
  // replaced in the loop.
  const index::DocVersionId last = view->tail.docs().back()->identity;
  while (!view->tail.empty() && view->tail.docs().front()->identity <= last) {
    KORVEL_TRY_VOID(seals_.seal(name));
    KORVEL_TRY_ASSIGN(view, writable_view(name));
  }
  return {};
}

// The gate is given up on return, so this is a picture of the moment: another can write before the
// caller acts on it.
Result<SharedView> Namespaces::writable_view(const std::string& name) {
  KORVEL_TRY(gate, views_.write_gate(name));
  return reconciler_.writable_view(gate);
}

Status Namespaces::publish_branch(const WriteGate& source, const WriteGate& target) {
  KORVEL_TRY(origin, reconciler_.writable_view(source));
  // The branch takes the source's commit mode and asks for the epoch after the source's: 5 if that
  // is at 4.
  KORVEL_TRY(epoch, reconciler_.claim_name(target, origin->commit_mode, origin->epoch + 1));
  if (!epoch) return target_exists(target.name());
  KORVEL_TRY_VOID(cas_->branch(source.name(), target.name(), *epoch));
  KORVEL_TRY(branch, reconciler_.reconcile(target, *epoch));
  if (!branch) return internal_failure("branch published but did not resolve");
  return {};
}

Result<base::ContentDigest> Namespaces::set_schema(std::string_view name,
                                                   std::string_view proto_source) {
  KORVEL_TRY_VOID(check_writer_role(options_, cas_, std::string(name)));
  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(view, reconciler_.writable_view(gate));
  if (!view->sealed().empty() || !view->tail.empty()) {
    return invalid_request(
        fmt::format("namespace {} is not empty — a schema may only be set before data", name));
  }
  KORVEL_TRY(compiled, schema::Schema::compile("schema.proto", proto_source));
  // Taken before compiled is moved away. It covers the descriptor and not the source text, so
  // get_schema can work it out again from the view.
  const base::ContentDigest digest = base::blake3(compiled.descriptor);
  NamespaceView next = *view;
  next.schema = std::make_shared<const schema::Schema>(std::move(compiled));
  KORVEL_TRY_VOID(publisher_.publish(gate, std::move(next)));
  return digest;
}

Result<std::optional<base::ContentDigest>> Namespaces::get_schema(std::string_view name) {
  KORVEL_TRY(view, reconciler_.view(name));
  if (!view->schema) return std::nullopt;
  return base::blake3(view->schema->descriptor);
}

Result<uint32_t> Namespaces::set_retention(std::string_view name, uint64_t ttl_ms,
                                           uint64_t drop_before_ms) {
  KORVEL_TRY_VOID(check_writer_role(options_, cas_, std::string(name)));
  KORVEL_TRY(gate, views_.write_gate(name));
  KORVEL_TRY(view, reconciler_.writable_view(gate));
  std::vector<SealedSegment> kept;
  std::set<uint64_t> dropped_buckets;
  for (const SealedSegment& segment : view->sealed()) {
    if (ends_by(segment, options_.bucket_width_ms, drop_before_ms)) {
      // Counts buckets, not segments: three dropped from buckets 10, 10 and 11 give 2.
      dropped_buckets.insert(segment.record.segment.cluster_key);
    } else {
      kept.push_back(segment);
    }
  }
  // The copy keeps the tail as it is; the dropped segments and the new ttl_ms take effect in one
  // publication.
  NamespaceView next = *view;
  next.set_sealed(std::move(kept));
  next.ttl_ms = ttl_ms;
  KORVEL_TRY_VOID(publisher_.publish(gate, std::move(next)));
  return static_cast<uint32_t>(dropped_buckets.size());
}

}  // namespace korvel::server
