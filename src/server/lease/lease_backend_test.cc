// What every lease backend must do. A further backend needs one more entry in the list at the end.

#include "server/lease/lease_backend.h"

#include <barrier>
#include <thread>

#include <gtest/gtest.h>

#include "base/env_text.h"
#include "base/hash.h"
#include "base/testing/temp_dir.h"
#include "server/bucket/bucket_url.h"
#include "server/lease/k8s_leases.h"
#include "server/lease/s3_cas_leases.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/kube_test_server.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

struct Backend {
  const char* name;
  // The result also keeps alive whatever holds the leases.
  std::shared_ptr<LeaseBackend> (*open)(const base::Clock& clock, const base::TempDir& scratch);
};

// gtest calls this to print a parameter, and PrintToStringParamName makes the test's suffix from
// it, as in Leases/LeaseBackendTest.BeginsAndRenews/InMemory. So names must be unique and hold
// only letters, digits and underscores.
void PrintTo(const Backend& backend, std::ostream* out) { *out << backend.name; }

class LeaseBackendTest : public ::testing::TestWithParam<Backend> {
 protected:
  // The fence of an epoch is ten times its number.
  Result<LeaseGrant> acquire(std::string holder, uint64_t epoch_floor = 0,
                             std::optional<uint64_t> held_epoch = std::nullopt) {
    // The last callback looks up highest_epoch_used_ when it is called, so a test can replace that
    // member between two acquisitions. A lease lasts 10 s, plus 2 s of grace in which another
    // holder is still refused.
    return leases_->acquire({.namespace_name = name_,
                             .holder = std::move(holder),
                             .lease_time = 10s,
                             .grace = 2s,
                             .commit_mode_byte = 2,
                             .epoch_floor = epoch_floor,
                             .held_epoch = held_epoch,
                             .close_log = [](const LeaseRecord& lease) { return lease.epoch * 10; },
                             .highest_epoch_used = [&] { return highest_epoch_used_(); }});
  }

  LeaseRecord stored() { return must(leases_->read(name_)).value(); }

  base::ManualClock clock_{1'000'000};
  const base::TempDir scratch_;
  // Built from clock_ and scratch_, so it has to be declared after both; it is also destroyed
  // before them.
  const std::shared_ptr<LeaseBackend> leases_ = GetParam().open(clock_, scratch_);
  std::string name_ = "docs";
  std::function<Result<uint64_t>()> highest_epoch_used_ = [] { return 0; };
};

TEST_P(LeaseBackendTest, BeginsAndRenews) {
  EXPECT_EQ(must(leases_->read(name_)), std::nullopt);
  EXPECT_EQ(must(acquire("a")).epoch, 1u);
  // The expiry is 1'000'000 ms plus the 10 s of lease time, without the grace. The fence is zero
  // as no epoch came before.
  EXPECT_EQ(stored(), (LeaseRecord{"a", 1, 1'010'000, {0, 0}, 2}));

  // The caller holds epoch 1, but the floor of 5 is above it, so the lease moves to 5 and the
  // fence of epoch 1 becomes the prior one.
  const LeaseGrant raised = must(acquire("a", 5, 1));
  EXPECT_EQ(raised.epoch, 5u);
  EXPECT_EQ(raised.prior_fence, (Fence{1, 10}));

  clock_.advance(7s);
  // A floor of 3 is under the held 5, so this is a plain renewal: the expiry moves to 1'007'000 +
  // 10'000, while epoch and prior fence stay.
  EXPECT_EQ(must(acquire("a", 3, 5)).epoch, 5u);
  EXPECT_EQ(stored(), (LeaseRecord{"a", 5, 1'017'000, {1, 10}, 2}));
}

TEST_P(LeaseBackendTest, IsLiveUntilItsGraceHasPassed) {
  must(acquire("a", 6));
  const LeaseRecord first = stored();
  // Exactly expiry plus grace, 1'010'000 + 2'000, which still counts as live; the single
  // millisecond further down makes the difference.
  clock_.advance(12s);
  EXPECT_EQ(failure_of(acquire("b")), "not the writer for docs (holder: a)");
  EXPECT_EQ(stored(), first);
  clock_.advance(1ms);
  // The floor of 6 made the first epoch 7. The new one is one above the larger of 7 and the floor
  // of 2, thus 8, and its prior fence is that of epoch 7.
  must(acquire("b", 2));
  EXPECT_EQ(stored(), (LeaseRecord{"b", 8, 1'022'001, {7, 70}, 2}));

  clock_.advance(13s);
  EXPECT_EQ(must(acquire("b", 0, 8)).epoch, 9u) << "an expired lease is not renewed";
}

TEST_P(LeaseBackendTest, RenewsOnlyTheEpochThatTheCallerHolds) {
  must(acquire("a"));
  EXPECT_EQ(must(acquire("a")).epoch, 2u) << "a restart under the same address";
  EXPECT_EQ(must(acquire("a", 0, 1)).epoch, 3u);
  EXPECT_EQ(stored().prior_fence, (Fence{2, 20}));
}

TEST_P(LeaseBackendTest, BeginsAboveEveryEpochInUse) {
  highest_epoch_used_ = [] { return 41; };
  EXPECT_EQ(must(acquire("a")).epoch, 42u);
  highest_epoch_used_ = [] { return internal_failure("unknown"); };
  // A renewal has to work although the lookup fails; only the start of a new epoch, as in the next
  // line, depends on it.
  EXPECT_EQ(must(acquire("a", 0, 42)).epoch, 42u);
  EXPECT_EQ(failure_of(acquire("a")), "internal: unknown");
  // One above the largest number would wrap to 0, so the request must fail and leave the stored
  // epoch alone.
  highest_epoch_used_ = [] { return UINT64_MAX; };
  EXPECT_FALSE(acquire("a"));
  EXPECT_EQ(stored().epoch, 42u);
}

TEST_P(LeaseBackendTest, ReleasesOnlyTheCallersOwnLease) {
  const LeaseGrant first = must(acquire("a"));
  must(leases_->release("unknown", first.version));
  // Release sets the expiry to 0 but keeps the record, so "b" can begin at once and still gets
  // epoch 2, not 1.
  must(leases_->release(name_, first.version));
  EXPECT_EQ(stored(), (LeaseRecord{"a", 1, 0, {0, 0}, 2}));

  EXPECT_EQ(must(acquire("b")).epoch, 2u);
  const LeaseRecord successor = stored();
  // This version is outdated since "b" wrote. That is no error for the caller, but the successor's
  // record must not change.
  must(leases_->release(name_, first.version));
  EXPECT_EQ(stored(), successor);

  using Kind = LeaseVersion::Kind;
  const Kind other = leases_->is_kubernetes() ? Kind::ObjectVersion : Kind::ResourceVersion;
  EXPECT_TRUE(failure_of(leases_->release(name_, {other, "7"})).ends_with("backends were crossed"));
}

TEST_P(LeaseBackendTest, LosesToWhoeverWroteSinceItsRead) {
  for (const uint64_t epoch : {1, 2}) {  // no lease, then an expired one
    // Runs between the read and the write of "slow", so the lease of "fast" lands in the gap. The
    // flag is set before the nested acquire, which calls this function again and would otherwise
    // recurse without end.
    highest_epoch_used_ = [this, overtaken = false]() mutable {
      if (!std::exchange(overtaken, true)) must(acquire("fast"));
      return 0;
    };
    EXPECT_EQ(failure_of(acquire("slow")), "not the writer for docs (holder: fast)");
    EXPECT_EQ(stored().epoch, epoch);
    clock_.advance(13s);
  }
}

TEST_P(LeaseBackendTest, ARaceHasOneWinner) {
  constexpr int CONTENDERS = 4;
  for (uint64_t round = 1; round <= 10; ++round) {
    std::barrier start(CONTENDERS);
    std::atomic<int> winners = 0;
    const auto contend = [&](int number) {
      start.arrive_and_wait();
      const Result<LeaseGrant> grant = acquire(std::to_string(number));
      EXPECT_TRUE(grant || grant.error().is<ServerError::NotWriter>()) << failure_of(grant);
      winners += grant.has_value();
    };
    std::vector<std::jthread> contenders;
    for (int i = 0; i < CONTENDERS; ++i) contenders.emplace_back(contend, i);
    contenders.clear();
    EXPECT_EQ(winners, 1);
    EXPECT_EQ(stored().epoch, round);
    clock_.advance(13s);
  }
}

std::shared_ptr<LeaseBackend> leases_in(const std::string& url, const base::Clock& clock) {
  return std::make_shared<S3CasLeases>(must(open_bucket(url)), manifest::BucketRoot{"c", "i"},
                                       clock);
}

// In a real cluster if the environment names one, and a service account's directory for it.
std::shared_ptr<LeaseBackend> leases_in_kubernetes(const base::Clock& clock,
                                                   const base::TempDir& scratch) {
  const auto account = base::env_text("KORVEL_TEST_SERVICE_ACCOUNT");
  const bool is_real = account && base::env_text("KUBERNETES_SERVICE_HOST");
  const auto server = is_real ? nullptr : std::make_shared<KubeTestServer>();
  const KubernetesOptions options =
      is_real ? KubernetesOptions{.service_account_dir = *account} : server->options();
  // Leases are never deleted, so each test has an instance of its own.
  const std::string instance =
      base::blake3(scratch.path() + std::to_string(base::wall_clock_ns())).to_hex().substr(0, 12);
  // The deleter holds the test server, so the server outlives the backend that talks to it; in a
  // real cluster that pointer is null.
  return {must(K8sLeases::from_settings(options, {"test", instance}, clock)).release(),
          [server](LeaseBackend* leases) { delete leases; }};
}

const Backend BACKENDS[] = {
    {"InMemory", [](const auto& clock, const auto&) { return leases_in("mem:", clock); }},
    {"InADirectory",
     [](const auto& clock, const auto& scratch) {
       return leases_in("file://" + scratch.path(), clock);
     }},
    {"InKubernetes", leases_in_kubernetes},
};

INSTANTIATE_TEST_SUITE_P(Leases, LeaseBackendTest, ::testing::ValuesIn(BACKENDS),
                         ::testing::PrintToStringParamName());

}  // namespace
}  // namespace korvel::server
