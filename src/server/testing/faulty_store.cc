/*
 * Simulates a bucket and the unreliable way to it. DigestStore holds the objects and names their
 * versions by content, while FaultyStore passes requests on through send, which draws delays,
 * freezes, failures and death from the dice. The order of the draws matters, since the same seed
 * must lead to the same run. A change that is reported as failed may still reach the bucket, at
 * once or later through the scheduler.
 */
#include "server/testing/faulty_store.h"

#include <utility>

#include <fmt/core.h>

#include "base/hash.h"
#include "base/result.h"
#include "objstore/mem_store.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using objstore::ObjectStoreError;
using objstore::PutCondition;

// Rates are divided by this, so a fault that strikes one in 1000 requests strikes one in 50 that
// decide. A rate below 20 would become 0, and the dice cannot take a remainder by 0.
constexpr uint64_t DECISIONS_ARE_RISKIER_BY = 20;
// What a node does about one fault is where a second one hurts most.
constexpr uint64_t AFTERSHOCK_REQUESTS = 5;
constexpr uint64_t AFTERSHOCKS_ARE_LIKELIER_BY = 15;

bool is_root(std::string_view key) { return key.ends_with("/manifest"); }
bool is_quarantine_record(std::string_view key) { return key.contains("/gc/quarantine/"); }

// The promise does not cover a hanging removal of a root, or of what the collector takes for
// garbage.
bool may_be_removed_late(std::string_view key) {
  return key.contains("/wal/") || key.contains("/jobs/") || key.contains("/nodes/") ||
         is_quarantine_record(key);
}

// Nor a hanging tombstone or first root.
bool may_be_put_late(std::string_view key, const PutCondition& condition) {
  return !key.ends_with("/tombstone") && !(is_root(key) && condition.is_if_not_exists());
}

}  // namespace

DigestStore::DigestStore(Watcher landed)
    : ForwardingStore(std::make_shared<objstore::MemStore>()), landed_(std::move(landed)) {}

objstore::Result<std::string> DigestStore::put(std::string_view key, std::string_view bytes,
                                               const PutCondition& condition) {
  // The store beneath does not know digests as versions, so the condition is checked here and the
  // put then goes on without it. If the object is missing, the failure of the read is returned.
  if (const std::string* version = condition.version_to_match()) {
    KORVEL_TRY(stored, get_with_version(key));
    if (stored.version != *version)
      return std::unexpected(ObjectStoreError::PreconditionFailed{std::string(key)});
  }
  KORVEL_TRY_VOID(ForwardingStore::put(
      key, bytes, condition.is_if_not_exists() ? condition : PutCondition::None{}));
  landed_(key, bytes);
  return base::blake3(bytes).to_hex();
}

objstore::Result<objstore::VersionedObject> DigestStore::get_with_version(std::string_view key) {
  KORVEL_TRY(bytes, get(key));
  return objstore::VersionedObject{bytes, base::blake3(bytes).to_hex()};
}

// After a regular hit at request 10, shaken_until_ is 15, and the higher odds hold up to request
// 14. A hit that comes only from those odds does not extend them, so one fault cannot set off an
// endless series.
bool FaultyStore::strikes(uint64_t rate, const Request& request) {
  if (faults_ended_) return false;
  if (!dice_.one_in(request.decides ? rate / DECISIONS_ARE_RISKIER_BY : rate))
    return requests_ < shaken_until_ && dice_.one_in(rate / AFTERSHOCKS_ARE_LIKELIER_BY);
  shaken_until_ = requests_ + AFTERSHOCK_REQUESTS;
  return true;
}

void FaultyStore::travel(const Request& request) {
  // The dice are thrown before the limit is looked at, so a hit raises the odds of aftershocks
  // even when no freeze is left.
  if (strikes(rates_.freeze, request) && freezes_left_ > 0) {
    --freezes_left_;
    scheduler_.note("freezes");
    scheduler_.sleep(dice_.between(dice_.one_in(3) ? 1s : 15s, HOLD_UP_MAX));
  } else {
    scheduler_.sleep(dice_.between(0ms, dice_.one_in(50) ? 500ms : 5ms));
  }
}

template <typename CarryOut>
auto FaultyStore::send(const Request& request, CarryOut carry_out) {
  using Answer = decltype(carry_out(*bucket_));
  const Answer injected = objstore::other_failure(std::string(INJECTED));
  if (dead_) return injected;
  ++requests_;
  // Holds the bucket and the request by value, because it may run after send has returned. The
  // scheduler is held by pointer and must outlive it.
  const auto land = [carry_out, bucket = bucket_,
                     scheduler = &scheduler_](const std::string& text) {
    Answer answer = carry_out(*bucket);
    scheduler->note(fmt::format("  {}{}", text, answer ? "" : ": no"));
    return answer;
  };

  if (!request.sent_at_once) travel(request);
  dead_ = strikes(rates_.death, request);
  if (!dead_ && !strikes(rates_.failure, request)) {
    Answer answer = land(request.text);
    if (!request.answered_at_once) travel(request);
    return answer;
  }

  scheduler_.note(fmt::format("{} {}", dead_ ? "dies at" : "fails to", request.text));
  // Of the changes that may land late, a third never happen, a third land at once and a third land
  // later. Those that must not hang land at once in two of three cases. A failed read is not
  // carried out at all.
  if (!request.changes || dice_.one_in(3)) return injected;
  if (request.sent_at_once || dice_.one_in(2)) {
    std::ignore = land(request.text);
  } else {
    scheduler_.after(dice_.between(0ms, dice_.one_in(2) ? 1s : HOLD_UP_MAX),
                     [land, text = "(late) " + request.text] { std::ignore = land(text); });
  }
  return injected;
}

objstore::Result<std::string> FaultyStore::put(std::string_view key, std::string_view bytes,
                                               const PutCondition& condition) {
  if (before_upload_ && key.contains("/segments/")) before_upload_();
  return send({.text = fmt::format("put {}", key),
               .changes = true,
               .decides = is_root(key) || key.ends_with("/tombstone") || key.contains("/wal/"),
               .sent_at_once = !may_be_put_late(key, condition)},
              [key = std::string(key), bytes = std::string(bytes), condition](ObjectStore& bucket) {
                return bucket.put(key, bytes, condition);
              });
}

objstore::Status FaultyStore::remove(std::string_view key) {
  return send({.text = fmt::format("remove {}", key),
               .changes = true,
               .sent_at_once = !may_be_removed_late(key)},
              [key = std::string(key)](ObjectStore& bucket) { return bucket.remove(key); });
}

// The collector's last look at a quarantine record is part of its deletion.
objstore::Result<std::string> FaultyStore::get(std::string_view key) {
  // Capturing the view is enough for a read, because send keeps only changes for later.
  return send({.text = fmt::format("get {}", key), .answered_at_once = is_quarantine_record(key)},
              [key](ObjectStore& bucket) { return bucket.get(key); });
}

objstore::Result<objstore::VersionedObject> FaultyStore::get_with_version(std::string_view key) {
  return send({fmt::format("get {}", key)},
              [key](ObjectStore& bucket) { return bucket.get_with_version(key); });
}

objstore::Result<std::string> FaultyStore::get_range(std::string_view key, uint64_t offset,
                                                     uint64_t len) {
  return send({fmt::format("range {}", key)},
              [=](ObjectStore& bucket) { return bucket.get_range(key, offset, len); });
}

objstore::Result<std::vector<objstore::ListedObject>> FaultyStore::list(std::string_view prefix) {
  return send({fmt::format("list {}", prefix)},
              [prefix](ObjectStore& bucket) { return bucket.list(prefix); });
}

}  // namespace korvel::server
