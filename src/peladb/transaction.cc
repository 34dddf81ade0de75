/*
 * Stages a transaction's writes in memory and applies them in one step at commit. Reads look at
 * the staged writes first, then at the database, either at the snapshot taken at the start or at a
 * current sequence. Commit checks the latch, the size and the room in every family, then for the
 * checked isolation levels looks for newer versions of the keys, and last reserves sequences,
 * writes and publishes them. The snapshot stays registered until commit, rollback or destruction
 * releases it.
 */
#include <string>
#include <thread>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/result.h"
#include "peladb/common/fail_stop_latch.h"
#include "peladb/db.h"
#include "peladb/db_internal.h"
#include "peladb/family/column_family.h"
#include "peladb/staged_writes.h"

namespace peladb {

namespace {

// The longest that a snapshot waits for the thread's own commits to become visible.
constexpr std::chrono::seconds OWN_COMMITS_WAIT{1};

// A thread that reads after it wrote expects its writes, also while an earlier commit of another
// thread is still being written.
void await_own_commits(const DbCore& db) {
  // Waits by yielding. When the deadline passes it returns without an error, and the caller goes
  // on with what is visible by then.
  const uint64_t own = db.open_number.last_commit();
  if (db.sequences.visible() >= own) return;
  const auto deadline = std::chrono::steady_clock::now() + OWN_COMMITS_WAIT;
  while (db.sequences.visible() < own && std::chrono::steady_clock::now() < deadline) {
    std::this_thread::yield();
  }
}

std::string conflict_message(std::string_view key) {
  std::string message = "write-write conflict on key [";
  for (size_t i = 0; i < key.size(); ++i) {
    if (i != 0) message += ", ";
    // The key may hold any bytes, so they are printed as numbers: "ab" gives [97, 98]. Without the
    // unsigned cast a byte of 255 could print as -1.
    message += std::to_string(static_cast<unsigned char>(key[i]));
  }
  return message + "]";
}

}  // namespace

struct Txn::ReadSet {
  std::unordered_map<ColumnFamilyRef, std::unordered_set<std::string>> keys;
};

Txn::Txn(std::shared_ptr<DbCore> db, IsolationLevel isolation)
    : db_(std::move(db)), isolation_(isolation) {
  if (!reads_snapshot()) return;
  // The wait must come before the snapshot is acquired, as the snapshot's sequence doesn't move
  // afterwards.
  await_own_commits(*db_);
  const SnapshotRegistry::Snapshot snapshot = db_->snapshots.acquire();
  snapshot_seq_ = snapshot.sequence;
  snapshot_stripe_ = snapshot.stripe;
  snapshot_registered_ = true;
}

Txn::Txn(Txn&&) noexcept = default;

// Destroying the old value first releases its snapshot and staged writes. The move constructor is
// noexcept, so no destroyed object can be left behind.
Txn& Txn::operator=(Txn&& other) noexcept {
  if (this != &other) {
    std::destroy_at(this);
    std::construct_at(this, std::move(other));
  }
  return *this;
}

Txn::~Txn() { release(); }

void Txn::release_snapshot() {
  if (!snapshot_registered_) return;
  // Cleared so that a commit followed by the destructor releases the snapshot once.
  snapshot_registered_ = false;
  db_->snapshots.release({snapshot_seq_, snapshot_stripe_});
}

void Txn::release() {
  // A moved-from transaction has no database. Its registered flag may still be set, so this check
  // is what keeps the snapshot from being released twice.
  if (db_ == nullptr) return;
  StagedWrites::recycle(std::move(writes_));
  release_snapshot();
}

Result<std::string> Txn::get(const ColumnFamilyRef& family, std::string_view key) {
  std::string value;
  KORVEL_TRY_VOID(get(family, key, value));
  return value;
}

Status Txn::get(const ColumnFamilyRef& family, std::string_view key, std::string& value) {
  if (writes_ != nullptr) {
    if (const StagedWrites::Write* own = writes_->find(family.get(), key)) {
      if (own->tombstone) return std::unexpected(DbError::not_found());
      value.assign(writes_->value(*own));
      return {};
    }
  }
  // Only keys that the staged writes did not answer are recorded, and before the lookup, so that a
  // key found missing is checked at commit too.
  if (isolation_ == IsolationLevel::Serializable) {
    if (reads_ == nullptr) reads_ = std::make_unique<ReadSet>();
    reads_->keys[family].emplace(key);
  }
  const CfStateRef state = family->state();
  const uint64_t sequence = reads_snapshot() ? snapshot_seq_ : db_->read_sequence();
  return family->get(*state, key, sequence, value);
}

Status Txn::put(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
                Duration ttl) {
  if (finished_) return std::unexpected(DbError::invalid_args("transaction already finished"));
  stage_write(family, key, value, expiry_after(ttl));
  return {};
}

void Txn::stage_write(const ColumnFamilyRef& family, std::string_view key, std::string_view value,
                      int64_t expiry, bool tombstone, bool spare) {
  if (writes_ == nullptr) writes_ = StagedWrites::take();
  writes_->stage(family, key, value, expiry, tombstone, spare);
}

DbIterator Txn::range(const ColumnFamilyRef& family, Bound lower, Bound upper, CacheUse cache_use) {
  const auto scan = [&](uint64_t sequence) {
    auto own = writes_ == nullptr ? nullptr : writes_->iterate(family.get(), sequence);
    return family->new_iterator(family->state(), sequence, std::move(own), lower, upper, cache_use);
  };
  if (reads_snapshot()) return scan(snapshot_seq_);
  // Up to where others' commits are complete as well, or the scan could show half of one.
  await_own_commits(*db_);
  // Registered until the iterator holds its tables: from then on they can't lose a version.
  const RegisteredSnapshot now(db_->snapshots, db_->open_number.last_commit());
  return scan(now.sequence());
}

Status Txn::commit() {
  if (finished_) return std::unexpected(DbError::invalid_args("transaction already finished"));
  KORVEL_TRY_VOID(db_->shared->latch->check());
  // Nothing to write means no sequence and no conflict check.
  if (writes_ == nullptr || writes_->empty()) {
    finished_ = true;
    release_snapshot();
    return {};
  }
  KORVEL_TRY_VOID(check_commit_size(writes_->buffer_bytes(), writes_->size()));
  // Before anything is locked or reserved that other commits would have to wait for.
  for (const ColumnFamilyRef& family : writes_->families()) {
    KORVEL_TRY_VOID(family->wait_for_room());
  }

  // Up to here a failure leaves the transaction open, to be committed again or rolled back. From
  // here on it is finished, even if the write fails.
  finished_ = true;
  const Status written = write();
  release_snapshot();
  if (written) StagedWrites::recycle(std::move(writes_));
  return written;
}

Status Txn::write() {
  const std::span<const uint32_t> distinct = writes_->distinct();
  // Declared outside the branch so that the lock is held until the write is published. Otherwise
  // two checked commits could both pass the check and then overwrite each other.
  std::unique_lock<std::mutex> checked_commits;
  if (is_checked()) {
    checked_commits = std::unique_lock(db_->commit_lock);
    KORVEL_TRY_VOID(find_conflicts());
  }
  // One sequence for each distinct key of a family: writing k, l and k again takes two. They are
  // published only after the write has succeeded.
  ReservedSequences sequences(db_->sequences, distinct.size());
  KORVEL_TRY_VOID(db_->write(writes_->by_family(sequences.first())));
  sequences.publish();
  db_->open_number.record_commit(sequences.last());
  return {};
}

Status Txn::find_conflicts() {
  for (const uint32_t position : writes_->distinct()) {
    const StagedWrites::Write& write = writes_->write(position);
    const std::string_view key = writes_->key(write);
    KORVEL_TRY(latest, writes_->families()[write.family]->latest_seq(key));
    // With a snapshot at 10, a key last written at 10 passes and one written at 11 is a conflict.
    if (latest > snapshot_seq_) return std::unexpected(DbError::conflict(conflict_message(key)));
  }
  if (reads_ == nullptr) return {};
  for (const auto& [family, keys] : reads_->keys) {
    for (const std::string& key : keys) {
      KORVEL_TRY(latest, family->latest_seq(key));
      if (latest > snapshot_seq_) return std::unexpected(DbError::conflict("read-set changed"));
    }
  }
  return {};
}

Status Txn::rollback() {
  if (finished_) return {};
  finished_ = true;
  release();
  return {};
}

}  // namespace peladb
