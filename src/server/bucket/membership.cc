#include "server/bucket/membership.h"

#include <algorithm>
#include <cstdio>

#include <fmt/core.h>

#include "base/result.h"

namespace korvel::server {
namespace {

constexpr uint64_t BEATS_BETWEEN_REAPS = 60;

struct StoredRecord {
  std::string key;
  std::optional<NodeRecord> record;  // none if it is malformed
};

// Those that can be read now, in order of their keys. `step` goes in front of a listing's failure.
Result<std::vector<StoredRecord>> read_records(const Bucket& bucket, std::string_view step) {
  auto listing = bucket.store().list(bucket.root().prefix() + "nodes/");
  if (!listing) return internal_failure(fmt::format("{}: {}", step, listing.error().message()));
  std::vector<StoredRecord> records(listing->size());
  KORVEL_TRY_VOID(bucket.in_parallel(records.size(), [&](size_t i) {
    if (const auto bytes = bucket.store().get((*listing)[i].key))
      records[i] = {std::move((*listing)[i].key), NodeRecord::parse(*bytes)};
    return Status{};
  }));
  std::erase_if(records, [](const StoredRecord& stored) { return stored.key.empty(); });
  return records;
}

}  // namespace

void Membership::beat() {
  if (const Status put = put_record(); !put)
    fmt::print(stderr, "korvel: heartbeat publish failed: {}\n", put.error().message());
  if (++beats_ % BEATS_BETWEEN_REAPS != 0) return;
  if (const uint64_t reaped = reap_dead().value_or(0); reaped > 0)
    fmt::print(stderr, "korvel: reaped {} dead node record(s)\n", reaped);
}

Result<JobHandle> Membership::start_heartbeat() {
  return JobHandle::start("korvel-heartbeat", interval_, JobHandle::FirstPass::AtOnce,
                          [this](const StopFlag&) { beat(); });
}

Status Membership::put_record() const {
  const auto key = manifest::object_keys::node_key(bucket_.root(), self_.node);
  if (!key) return internal_failure(key.error().message());
  NodeRecord record = self_;
  record.wall_ms = clock_.wall_ms();
  const auto put = bucket_.store().put(*key, record.encode(), objstore::PutCondition::None{});
  if (!put) return internal_failure("heartbeat put: " + put.error().message());
  return {};
}

std::vector<NodeRecord> Membership::discover_nodes() {
  std::unique_lock lock(mutex_);
  if (!discovered_.empty() && clock_.monotonic() - discovered_at_ < interval_)
    return retain_live_nodes(discovered_, MEMBER_INTERVALS);
  lock.unlock();
  std::vector<NodeRecord> nodes = list_nodes().value_or(std::vector<NodeRecord>{});
  lock.lock();
  discovered_ = nodes;
  discovered_at_ = clock_.monotonic();
  return nodes;
}

std::vector<NodeRecord> Membership::live_nodes() {
  return retain_live_nodes(discover_nodes(), LIVE_INTERVALS);
}

Result<std::vector<NodeRecord>> Membership::list_nodes() const {
  KORVEL_TRY(stored, read_records(bucket_, "heartbeat list"));
  std::vector<NodeRecord> nodes;
  for (auto& [key, record] : stored)
    if (record) nodes.push_back(std::move(*record));
  nodes = retain_live_nodes(std::move(nodes), MEMBER_INTERVALS);
  std::ranges::stable_sort(nodes, {}, &NodeRecord::node);
  nodes.erase(std::ranges::unique(nodes, {}, &NodeRecord::node).begin(), nodes.end());
  return nodes;
}

std::vector<NodeRecord> Membership::retain_live_nodes(std::vector<NodeRecord> records,
                                                      uint64_t intervals) const {
  const uint64_t now_ms = clock_.wall_ms();
  std::erase_if(records, [&](const NodeRecord& record) {
    return !record.is_no_older_than(intervals * interval_, now_ms);
  });
  return records;
}

Result<uint64_t> Membership::reap_dead() const {
  const uint64_t now_ms = clock_.wall_ms();
  KORVEL_TRY(stored, read_records(bucket_, "reap list"));
  uint64_t reaped = 0;
  for (const auto& [key, record] : stored) {
    if (record && record->is_no_older_than(DEAD_INTERVALS * interval_, now_ms)) continue;
    if (const auto removed = bucket_.store().remove(key)) {
      ++reaped;
    } else {
      fmt::print(stderr, "korvel: reaping node record {}: {}\n", key, removed.error().message());
    }
  }
  return reaped;
}

}  // namespace korvel::server
