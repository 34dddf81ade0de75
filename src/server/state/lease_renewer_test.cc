// Which namespaces a writer keeps the leases of. reconciler_test.cc has how it does that.
#include <thread>

#include <gmock/gmock.h>

#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Key;
using ::testing::Not;

class LeaseRenewerTest : public BucketTest {
 protected:
  // Both nodes get the same clock and the same store: advancing clock_ ages the leases of both,
  // and what one publishes the other can find.
  TestEngine start(std::string holder) {
    return TestEngine(bucket_node_options(std::move(holder)), {clock_, store_});
  }

  static void renew_for(std::chrono::seconds time, TestEngine& node, base::ManualClock& clock) {
    // Renews first and advances then, so the last pass comes 3 seconds before the end: for 90s
    // there are 30 passes, at 0 to 87 seconds, and the clock stops at 90.
    for (auto passed = 0s; passed < time; passed += 3s) {
      node->renew_leases();
      clock.advance(3s);
    }
  }
  static std::map<std::string, CommitMode> written_by(TestEngine& node) {
    return must(node->namespace_names());
  }

  TestEngine a_ = start("a");
  TestEngine b_ = start("b");
};

TEST_F(LeaseRenewerTest, ANamespaceAtRestIsLetGoUntilItsNextWrite) {
  for (const char* name : {"sealed", "unsealed"}) {
    a_.create(name, CommitMode::S3);
    a_.write(name, {"a1"});
  }
  a_.seal_all("sealed");
  renew_for(90s, a_, clock_);
  EXPECT_THAT(written_by(a_), ElementsAre(Key("sealed"), Key("unsealed")));
  // "sealed" had rested for 87 seconds at the last pass above and has for 117 at the last of
  // these: the time allowed lies between. "unsealed" has rested as long and stays.
  renew_for(30s, a_, clock_);
  EXPECT_THAT(written_by(a_), ElementsAre(Key("unsealed")));
  a_.restart();
  renew_for(30s, a_, clock_);
  EXPECT_THAT(written_by(a_), ElementsAre(Key("unsealed")));

  a_.write("sealed", {"a2"});
  renew_for(120s, a_, clock_);
  EXPECT_THAT(written_by(a_), ElementsAre(Key("sealed"), Key("unsealed")));
}

TEST_F(LeaseRenewerTest, ALeaseThatWasTakenForAnythingButAWriteGoesBackSoon) {
  for (const char* name : {"ns", "bare"}) a_.create(name);
  a_.write("ns", {"a1"});
  a_.seal_all("ns");
  renew_for(120s, a_, clock_);
  EXPECT_THAT(written_by(a_), IsEmpty());

  b_->refresh_roots();
  must(b_->set_retention("ns", 1'000'000, 0));
  must(b_->set_schema("bare", "syntax = \"proto3\"; message Doc { int64 year = 1; }"));
  must(b_->branch_namespace("ns", "branch"));
  b_.create("new");
  EXPECT_THAT(written_by(b_), ElementsAre(Key("bare"), Key("branch"), Key("new"), Key("ns")));
  // The clock stands still from here on, so a lease that names no writer below was given back and
  // has not just run out.
  b_->renew_leases();
  b_.stop();
  // Nobody waits for documents of a node that has none.
  for (const char* name : {"bare", "branch", "new", "ns"})
    EXPECT_FALSE(must(a_->cas()->leases().read(name))->names_writer()) << name;
}

TEST_F(LeaseRenewerTest, AFormerWriterDoesNotTakeTheLeaseBackUnasked) {
  a_.create("ns", CommitMode::S3);
  a_.write("ns", {"a1"});
  clock_.advance(PAST_THE_LEASE);
  b_.write("ns", {"b1"});
  a_->refresh_roots();
  a_->renew_leases();
  // Drops the record of what came before. The lease of b_ runs out next, so it no longer stands in
  // the way of a_, which still must not ask for it.
  store_->take_requests();
  clock_.advance(PAST_THE_LEASE);
  a_->renew_leases();
  EXPECT_THAT(store_->take_requests(), IsEmpty());
  // Nor after a restart, when it finds the documents in the log.
  a_.restart();
  a_->renew_leases();
  EXPECT_THAT(written_by(a_), IsEmpty());
}

TEST_F(LeaseRenewerTest, ARequestThatIsNotAnsweredHoldsUpItsOwnNamespaceOnly) {
  for (const char* name : {"ns", "other"}) {
    a_.create(name);
    a_.write(name, {"a1"});
  }
  // Of a renewal, and of the beginning of a tenure.
  for (const auto& [passed, request] : {std::pair(7'000ms, "put c/i/ns/ns/lease"),
                                        std::pair(PAST_THE_LEASE, "put c/i/ns/ns/manifest")}) {
    // 7 seconds make a lease due for renewal but don't end it; past the lease a new tenure has to
    // begin, which writes the manifest.
    clock_.advance(passed);
    store_->before_next(request, [&] {
      // The outer pass is in the middle of its request for "ns" here. This one must pass over "ns"
      // and go on to "other": if it waited, the join would never return.
      std::jthread([&] { a_->renew_leases(); }).join();
      store_->take_requests();
      a_.write("other", {"a2"});
      EXPECT_THAT(store_->take_requests(), IsEmpty()) << "it is the writer already";
    });
    a_->renew_leases();
    EXPECT_THAT(written_by(a_), ElementsAre(Key("ns"), Key("other")));
  }
}

TEST_F(LeaseRenewerTest, AFormerWriterWaitsWithDocumentsThatOnlyItHas) {
  for (const bool restarts : {false, true}) {
    const std::string name = restarts ? "restarted" : "running";
    a_.create(name);
    a_.write(name, {"a1"});
    clock_.advance(PAST_THE_LEASE);
    b_.write(name, {"b1"});
    if (restarts) a_.restart();
    a_->refresh_roots();
    a_->renew_leases();
    // b_ still has the lease here, so a_ can do no more than hold on to a1; it exports it once
    // that lease has run out.
    EXPECT_THAT(a_.exported_ids(name), Not(Contains("a1")));
    clock_.advance(PAST_THE_LEASE);
    a_->renew_leases();
    EXPECT_THAT(written_by(a_), Contains(Key(name)));
    EXPECT_THAT(a_.exported_ids(name), Contains("a1"));
  }
}

}  // namespace
}  // namespace korvel::server
