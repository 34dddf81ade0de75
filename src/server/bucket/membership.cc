/*
 * Keeps track of the nodes in the cluster through one record per node in the bucket. Each beat
 * writes this node's record with the current time, reads all records and merges them into known_;
 * now and then it also removes dead ones. Queries for nodes answer from known_ and read the bucket
 * themselves only if it is empty, or if no heartbeat runs and the last reading is too old. The
 * mutex guards the shared state but isn't held while the bucket is read.
 */
#include "server/bucket/membership.h"

#include <algorithm>
#include <cstdio>
#include <tuple>

#include <fmt/core.h>

#include "base/result.h"

namespace korvel::server {
namespace {

constexpr uint64_t BEATS_BETWEEN_REAPS = 60;
// One lost answer must not make this node look dead to the others.
constexpr size_t HEARTBEAT_THREADS = 2;

}  // namespace

void Membership::beat() {
  // Counted before the test, so the first reaping comes with beat 60, not at the start.
  const bool reaps = ++beats_ % BEATS_BETWEEN_REAPS == 0;
  // A failed write is only printed: this node can still learn about the others.
  if (const Status put = put_record(); !put)
    fmt::print(stderr, "korvel: heartbeat publish failed: {}\n", put.error().message());
  const auto stored = read_records();
  if (!stored) return;
  remember(*stored);
  if (reaps) reap_dead(*stored);
}

Result<JobHandle> Membership::start_heartbeat() {
  KORVEL_TRY(job, JobHandle::start(
                      "korvel-heartbeat", interval_, JobHandle::FirstPass::AtOnce,
                      [this](const StopFlag&) { beat(); }, HEARTBEAT_THREADS));
  // From here on must_read() relies on the beats to refresh known_. The job calls back into this
  // object, which must therefore outlive it.
  heartbeat_runs_ = true;
  return job;
}

Status Membership::put_record() const {
  const auto key = manifest::object_keys::node_key(bucket_.root(), self_.node);
  if (!key) return internal_failure(key.error().message());
  NodeRecord record = self_;
  record.wall_ms = clock_.wall_ms();
  // Written without a condition, so a delayed put can replace a newer record. remember() makes up
  // for that.
  const auto put = bucket_.store().put(*key, record.encode(), objstore::PutCondition::None{});
  if (!put) return internal_failure("heartbeat put: " + put.error().message());
  return {};
}

Result<std::vector<Membership::StoredRecord>> Membership::read_records() const {
  auto listing = bucket_.store().list_few(bucket_.root().prefix() + "nodes/");
  if (!listing) return internal_failure("heartbeat list: " + listing.error().message());
  // One slot for each listed key, so the parallel reads write without a lock.
  std::vector<StoredRecord> records(listing->size());
  KORVEL_TRY_VOID(bucket_.in_parallel(records.size(), [&](size_t i) {
    // A record that can't be fetched leaves its slot without a key and is dropped below. One that
    // is fetched but doesn't parse keeps its key, so that reap_dead() can remove it.
    if (const auto stored = bucket_.store().get_with_version((*listing)[i].key))
      records[i] = {std::move((*listing)[i].key), NodeRecord::parse(stored->bytes)};
    return Status{};
  }));
  std::erase_if(records, [](const StoredRecord& stored) { return stored.key.empty(); });
  return records;
}

// What was read before may be newer: a heartbeat that was held up can land after a later one. If it
// lies in the future, though, that node's clock was wrong, and may have been set right.
void Membership::remember(const std::vector<StoredRecord>& stored) {
  std::vector<NodeRecord> nodes;
  for (const auto& [key, record] : stored)
    if (record) nodes.push_back(*record);

  // Taken only now, after the bucket has been read, so queries aren't held up by the store.
  const std::lock_guard lock(mutex_);
  const uint64_t now_ms = clock_.wall_ms();
  for (NodeRecord& known : known_)
    if (known.wall_ms <= now_ms) nodes.push_back(std::move(known));
  // The swapped times sort each node's newest record first, and that is the one unique() keeps.
  // With 100 known and 90 read at time 110, 100 stays; a known 200 was left out above, so 90 wins.
  std::ranges::sort(nodes, [](const NodeRecord& a, const NodeRecord& b) {
    return std::tie(a.node, b.wall_ms) < std::tie(b.node, a.wall_ms);
  });
  nodes.erase(std::ranges::unique(nodes, {}, &NodeRecord::node).begin(), nodes.end());
  known_ = std::move(nodes);
  read_at_ = clock_.monotonic();
  // A node missing from the listing isn't forgotten at once, only when its last record has become
  // too old.
  std::erase_if(known_, [&](const NodeRecord& node) {
    return !node.is_no_older_than(MEMBER_INTERVALS * interval_, now_ms);
  });
}

std::vector<NodeRecord> Membership::discover_nodes() { return known_nodes(MEMBER_INTERVALS); }

std::vector<NodeRecord> Membership::live_nodes() { return known_nodes(LIVE_INTERVALS); }

std::vector<NodeRecord> Membership::known_nodes(uint64_t intervals) {
  if (must_read()) {
    // If the reading fails, the answer comes from what is already known, and read_at_ stays old,
    // so the next call tries again.
    if (const auto stored = read_records()) remember(*stored);
  }
  std::vector<NodeRecord> nodes;
  const std::lock_guard lock(mutex_);
  std::ranges::copy_if(known_, std::back_inserter(nodes), [&](const NodeRecord& node) {
    // Checked again, because records go on aging after remember() has trimmed them, and the caller
    // may want a different limit.
    return node.is_no_older_than(intervals * interval_, clock_.wall_ms());
  });
  return nodes;
}

bool Membership::must_read() {
  const std::lock_guard lock(mutex_);
  return known_.empty() || (!heartbeat_runs_ && clock_.monotonic() - read_at_ >= interval_);
}

void Membership::reap_dead(const std::vector<StoredRecord>& stored) const {
  const uint64_t now_ms = clock_.wall_ms();
  uint64_t reaped = 0;
  for (const auto& [key, record] : stored) {
    // A record that doesn't parse has no age to go by and is removed like a dead one.
    if (record && record->is_no_older_than(DEAD_INTERVALS * interval_, now_ms)) continue;
    // A failed removal doesn't stop the others; the record stays in the bucket for a later
    // reaping.
    if (const auto removed = bucket_.store().remove(key)) {
      ++reaped;
    } else {
      fmt::print(stderr, "korvel: reaping node record {}: {}\n", key, removed.error().message());
    }
  }
  if (reaped > 0) fmt::print(stderr, "korvel: reaped {} dead node record(s)\n", reaped);
}

}  // namespace korvel::server
