// The bucket of a simulation, and one process's way to it, on which requests take time, fail, lose
// their answer or land late, and the process freezes or dies.
//
// Threads: the scheduler's actors.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "objstore/forwarding_store.h"
#include "server/testing/dice.h"
#include "server/testing/scheduler.h"

namespace korvel::server {

// In memory. As on S3 a version is a digest of the bytes, so an object that recurs matches again.
class DigestStore final : public objstore::ForwardingStore {
 public:
  using Watcher = std::function<void(std::string_view key, std::string_view bytes)>;

  // `landed` hears of every put that has changed an object.
  explicit DigestStore(Watcher landed);

  objstore::Result<std::string> put(std::string_view key, std::string_view bytes,
                                    const objstore::PutCondition& condition) override;
  objstore::Result<objstore::VersionedObject> get_with_version(std::string_view key) override;

 private:
  const Watcher landed_;
};

// Each strikes one in so many requests, and more of those that decide a namespace's fate.
struct FaultRates {
  uint64_t failure;  // not carried out, or not answered, or carried out after it has failed
  uint64_t freeze;   // of the process, before the request or before it hears the answer
  uint64_t death;
};

class FaultyStore final : public objstore::ForwardingStore {
 public:
  // The message of every failure that is made up here.
  static constexpr std::string_view INJECTED = "injected";
  // Of a freeze, and of the delay of a request that lands late.
  static constexpr std::chrono::milliseconds HOLD_UP_MAX{25'000};

  FaultyStore(std::shared_ptr<ObjectStore> bucket, Scheduler& scheduler, Dice& dice,
              FaultRates rates)
      : ForwardingStore(bucket),
        bucket_(std::move(bucket)),
        scheduler_(scheduler),
        dice_(dice),
        rates_(rates) {}

  // The process has died at a request: that and all later ones fail, and nobody hears its answers.
  bool dead() const { return dead_; }
  // How often the process may still freeze; without limit before the first call.
  void limit_freezes(uint64_t count) { freezes_left_ = count; }
  // From now on requests only take time.
  void end_faults() { faults_ended_ = true; }
  // Runs before each put of a segment's bundle or texts.
  void before_uploads(std::function<void()> meanwhile) { before_upload_ = std::move(meanwhile); }

  objstore::Result<std::string> put(std::string_view key, std::string_view bytes,
                                    const objstore::PutCondition& condition) override;
  objstore::Result<std::string> get(std::string_view key) override;
  objstore::Result<objstore::VersionedObject> get_with_version(std::string_view key) override;
  objstore::Result<std::string> get_range(std::string_view key, uint64_t offset,
                                          uint64_t len) override;
  objstore::Status remove(std::string_view key) override;
  objstore::Result<std::vector<objstore::ListedObject>> list(std::string_view prefix) override;

 private:
  struct Request {
    std::string text;  // for the trace
    bool changes = false;
    bool decides = false;
    bool sent_at_once = false;
    bool answered_at_once = false;
  };

  // `carry_out` may be kept for later.
  template <typename CarryOut>
  auto send(const Request& request, CarryOut carry_out);
  void travel(const Request& request);
  bool strikes(uint64_t rate, const Request& request);

  const std::shared_ptr<ObjectStore> bucket_;
  Scheduler& scheduler_;
  Dice& dice_;
  const FaultRates rates_;
  std::function<void()> before_upload_;
  uint64_t freezes_left_ = UINT64_MAX;
  uint64_t requests_ = 0;
  uint64_t shaken_until_ = 0;  // the number of the first request that is clear of the last fault
  bool dead_ = false;
  bool faults_ended_ = false;
};

}  // namespace korvel::server
