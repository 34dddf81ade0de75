/*
 * Keeps one tenure per namespace and decides whether this process may still write at a given
 * epoch. Requests that take or renew a lease run under the namespace's turn, so they never overlap
 * for one name, while readers copy the term under its own short lock and do not wait for the
 * backend. A term that is still fresh answers from memory; otherwise `acquire` asks the backend
 * and replaces the term. Callers get an epoch from `ensure_writer` and present it again with each
 * later call, which fails once another epoch has taken its place.
 */
#include "server/bucket/tenures.h"

#include <algorithm>

#include "base/log.h"
#include "base/result.h"
#include "server/bucket/resolved_root.h"
#include "server/bucket/tombstone.h"
#include "server/bucket/wal_object.h"
#include "server/common/bucket_errors.h"

namespace korvel::server {
namespace {

// A bucket whose answers keep taking longer than a lease lasts can have no writer.
constexpr int ACQUIRES_MAX = 2;

}  // namespace

Tenures::Term Tenures::Tenure::term() const {
  const std::lock_guard lock(mutex_);
  return term_;
}

void Tenures::Tenure::set_term(Term term) {
  const std::lock_guard lock(mutex_);
  term_ = std::move(term);
}

Result<uint64_t> Tenures::ensure_writer(const std::string& name, CommitMode mode,
                                        uint64_t epoch_floor) {
  // The inner function lets go of the turn and of the tenure before the cleanup below, which is
  // there so that failed attempts do not pile up entries.
  Result<uint64_t> epoch = [&]() -> Result<uint64_t> {
    const auto tenure = tenures_.find_or_create(name);
    KORVEL_TRY(turn, tenure->turn.lock());
    return ensure_in_turn(name, *tenure, mode, epoch_floor);
  }();
  if (!epoch) tenures_.drop_if_idle(name);
  return epoch;
}

Status Tenures::confirm_writer(const std::string& name, uint64_t epoch) {
  const auto tenure = tenures_.find(name);
  if (!tenure) return not_writer(name, "");
  KORVEL_TRY(turn, tenure->turn.lock());
  return confirm_in_turn(name, *tenure, epoch);
}

Status Tenures::renew_writer(const std::string& name, uint64_t epoch) {
  const auto tenure = tenures_.find(name);
  if (!tenure) return not_writer(name, "");
  // A turn that is taken counts as success, since its holder may be waiting for the backend and a
  // renewal need not queue behind it.
  KORVEL_TRY(turn, tenure->turn.try_lock());
  return turn.native().owns_lock() ? confirm_in_turn(name, *tenure, epoch) : Status{};
}

Status Tenures::confirm_in_turn(const std::string& name, Tenure& tenure, uint64_t epoch) {
  const Term term = tenure.term();
  // The holder named is this process if it has moved on to another epoch, and nobody if it has no
  // tenure.
  if (term.epoch != epoch) return not_writer(name, term.epoch ? options_.holder : "");
  // May renew the lease. With the asked epoch as the floor, the answer is that epoch or a later
  // one, and a later one means that the asked tenure is over.
  const Result<uint64_t> current = ensure_in_turn(name, tenure, term.commit_mode, epoch);
  if (current) return *current == epoch ? Status() : not_writer(name, options_.holder);
  if (current.error().is<ServerError::NotWriter>()) return std::unexpected(current.error());
  // Any other error would count against the work that asked, and a seal's would latch its
  // namespace.
  base::log_event(base::LogLevel::Warn, "server", "lease renewal failed",
                  {{"namespace", name}, {"error", current.error().message()}});
  return not_writer(name, "");
}

Status Tenures::check_not_superseded(const std::string& name, uint64_t epoch) {
  const Term term = term_of(name);
  // A fresh lease rules out another epoch, so nothing is read from the backend.
  if (term.epoch == epoch && is_valid_for(term, {})) return {};
  KORVEL_TRY(lease, leases_.read(name));
  // The lease may have run out, but as long as its record still has this epoch, nobody has
  // followed. A missing record counts as superseded.
  if (lease && lease->epoch == epoch) return {};
  end_tenure(name, epoch);
  return not_writer(name, lease ? lease->holder : "");
}

Result<uint64_t> Tenures::ensure_in_turn(const std::string& name, Tenure& tenure, CommitMode mode,
                                         uint64_t epoch_floor) {
  Term term = tenure.term();
  // The margin counts twice, as `valid_until` already leaves it out once. With a lease of 30 s and
  // a margin of 5 s, the term is valid for 25 s but is renewed from 20 s on. The epoch may be read
  // here because a valid term has one.
  if (is_valid_for(term, options_.renew_margin) && *term.epoch >= epoch_floor) {
    const uint64_t epoch = *term.epoch;
    // The new mode is kept even when no request is made, because later confirmations renew with
    // the mode in the term.
    term.commit_mode = mode;
    tenure.set_term(std::move(term));
    return epoch;
  }

  // A grant that has expired on its way says nothing of who is the writer now.
  for (int attempt = 0; attempt < ACQUIRES_MAX; ++attempt) {
    KORVEL_TRY(epoch, acquire(name, tenure, mode, epoch_floor));
    // With the same 30 s and 5 s, an answer that took 26 s brings a term that is already over, so
    // the lease is asked for once more.
    if (is_valid_for(tenure.term(), {})) return epoch;
  }
  return not_writer(name, "");
}

Result<uint64_t> Tenures::acquire(const std::string& name, Tenure& tenure, CommitMode mode,
                                  uint64_t epoch_floor) {
  const Term term = tenure.term();
  // Taken before the request: its answer may have been on the way for any length of time.
  const std::chrono::nanoseconds asked_at = clock_.monotonic();
  const Result<LeaseGrant> grant = leases_.acquire({
      .namespace_name = name,
      .holder = options_.holder,
      .lease_time = options_.lease_time,
      .grace = options_.renew_margin,
      .commit_mode_byte = commit_mode_tag(mode),
      .epoch_floor = epoch_floor,
      .held_epoch = term.epoch,
      .close_log = [&](const LeaseRecord& lease) { return close_wal(bucket_, name, lease); },
      .highest_epoch_used = [&] { return highest_epoch_used(name); },
  });
  if (!grant) {
    // A race can also be lost to a renewal of our own that landed late; the tenure survives that.
    const auto* refusal = grant.error().as<ServerError::NotWriter>();
    // A refusal that names this process leaves the term as it is. Other errors do too, unless the
    // floor puts the epoch in doubt, and the term then simply runs out at its old time.
    const bool lost = refusal != nullptr && refusal->holder_addr != options_.holder;
    // The step up to the floor may have landed, and with it the fence of the held epoch.
    const bool in_doubt = term.epoch && *term.epoch < epoch_floor;
    // Also forgets the lease version, which leaves the tenure idle. Holding epoch 4 and failing
    // with a floor of 6 ends up here.
    if (lost || in_doubt) tenure.set_term({});
    return std::unexpected(grant.error());
  }
  tenure.set_term({.epoch = grant->epoch,
                   .valid_until = asked_at + options_.lease_time - options_.renew_margin,
                   .commit_mode = mode,
                   .lease_version = grant->version});
  return grant->epoch;
}

// Looks at the log, the root with its leaves, and the tombstone, as each may hold an epoch that
// the others lack. Epochs 3, 5 and 4 there give 5, and 0 means that none has any. A failed read
// fails the whole call, because a maximum that is too low could let an epoch be used twice.
Result<uint64_t> Tenures::highest_epoch_used(const std::string& name) const {
  uint64_t highest = 0;
  KORVEL_TRY(wal, list_wal(bucket_, name, "listing WAL"));
  for (const WalKey& object : wal) highest = std::max(highest, object.epoch);
  KORVEL_TRY(tree, load_tree(bucket_, name));
  if (tree) highest = std::max(highest, highest_epoch_in(tree->stored.root, tree->leaves));
  KORVEL_TRY(tombstone, read_tombstone(bucket_, name));
  return tombstone ? std::max(highest, tombstone->incarnation) : highest;
}

// Takes the turn itself, so code that already has it changes the term directly instead. Another
// epoch's tenure is left alone.
void Tenures::end_tenure(const std::string& name, uint64_t epoch) {
  const auto tenure = tenures_.find(name);
  if (!tenure) return;
  const auto turn = tenure->turn.lock();  // a poisoned turn has ended the tenure for good
  Term term = tenure->term();
  if (!turn || term.epoch != epoch) return;
  // Only the epoch goes. The lease version stays, so that `release_writer` can still give the
  // lease back.
  term.epoch.reset();
  tenure->set_term(std::move(term));
}

Status Tenures::release_writer(const std::string& name) {
  Status released;
  // The pointer lives only as long as this statement, so it is gone before the entry may be
  // dropped.
  if (const auto tenure = tenures_.find(name)) released = release_in_turn(name, *tenure);
  tenures_.drop_if_idle(name);
  return released;
}

Status Tenures::release_in_turn(const std::string& name, Tenure& tenure) {
  KORVEL_TRY(turn, tenure.turn.lock());
  // Copied out before the term is cleared. Clearing comes before the request, so that even a
  // failed release leaves no tenure that could go on writing.
  const std::optional<LeaseVersion> version = tenure.term().lease_version;
  tenure.set_term({});
  return version ? leases_.release(name, *version) : Status{};
}

std::optional<uint64_t> Tenures::current_epoch(const std::string& name) const {
  return term_of(name).epoch;
}

bool Tenures::holds_lease(const std::string& name) const { return is_valid_for(term_of(name), {}); }

std::vector<LeasedNamespace> Tenures::leased_namespaces() const {
  std::vector<LeasedNamespace> leased;
  // Each term is read on its own and without a turn, so the list is not a picture of one single
  // moment.
  for (const auto& [name, tenure] : tenures_.snapshot())
    if (const Term term = tenure->term(); is_valid_for(term, {}))
      leased.push_back({name, term.commit_mode});
  return leased;
}

Tenures::Term Tenures::term_of(const std::string& name) const {
  const auto tenure = tenures_.find(name);
  return tenure ? tenure->term() : Term{};
}

bool Tenures::is_valid_for(const Term& term, std::chrono::nanoseconds duration) const {
  // Strict: a term that ends exactly after `duration` is no longer valid, and one without an epoch
  // never is.
  return term.epoch && term.valid_until > clock_.monotonic() + duration;
}

}  // namespace korvel::server
