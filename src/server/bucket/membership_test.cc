/*
 * Checks which nodes a membership reports as their records age, go unread or hang, and that a data
 * directory keeps one identity. Other nodes are played by records put straight into the bucket,
 * which beat() then reads, or discover_nodes() when no heartbeat runs. The tests step the
 * fixture's clock to either side of a limit by a single millisecond.
 */
#include "server/bucket/membership.h"

#include <latch>
#include <regex>

#include <gmock/gmock.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "server/bucket/node_id.h"
#include "server/testing/bucket_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::IsEmpty;

std::string ids(const std::vector<NodeRecord>& nodes) {
  std::string text;
  for (const NodeRecord& node : nodes) text += node.node;
  return text;
}

class MembershipTest : public BucketTest {
 protected:
  void announce(const std::string& node, uint64_t age_ms) {
    put("c/i/nodes/" + node,
        NodeRecord{.node = node, .wall_ms = clock_.wall_ms() - age_ms}.encode());
  }

  // With an interval of 1 s a node is live up to 3000 ms, a member up to 60,000 and dead past
  // 120,000.
  Membership self_{bucket_, clock_, {"s", {"query"}, "h:1"}, 1s};
};

TEST_F(MembershipTest, NodesAreLiveThenMembersThenDead) {
  for (const auto& [node, age_ms] : {std::pair("a", 3000),
                                     {"b", 3001},
                                     {"c", 60'000},
                                     {"d", 60'001},
                                     {"e", 120'000},
                                     {"f", 120'001}}) {
    announce(node, age_ms);
  }
  // Adding 3000 to this time would wrap to a small number, so the sum must saturate or z would
  // look old. The key sorts first and the id last: the order is by id.
  put("c/i/nodes/0", NodeRecord{.node = "z", .wall_ms = UINT64_MAX - 1}.encode());
  put("c/i/nodes/again", NodeRecord{.node = "a", .wall_ms = clock_.wall_ms()}.encode());
  put("c/i/nodes/malformed", "");
  self_.beat();

  EXPECT_EQ(ids(self_.discover_nodes()), "abcsz");
  EXPECT_EQ(ids(self_.live_nodes()), "asz");
  EXPECT_EQ(self_.live_nodes()[1], (NodeRecord{"s", {"query"}, "h:1", clock_.wall_ms()}));

  // With the pass above these make 59, and nothing is removed yet: six aged records, three odd
  // ones and the node's own.
  for (int beat = 2; beat < 60; ++beat) self_.beat();
  EXPECT_EQ(keys_under("c/i/nodes/").size(), 10u);
  // A record that can't be read is not a malformed one and must outlast the 60th pass, which
  // removes f and the malformed one.
  store_->fail_next("get c/i/nodes/e");
  self_.beat();
  EXPECT_EQ(keys_under("c/i/nodes/").size(), 8u);
  EXPECT_THAT(keys_under("c/i/nodes/f"), IsEmpty());
  EXPECT_THAT(keys_under("c/i/nodes/m"), IsEmpty());
}

TEST_F(MembershipTest, WithoutAHeartbeatTheRecordsAreReadOnceAnInterval) {
  EXPECT_EQ(ids(self_.discover_nodes()), "");
  announce("a", 0);
  EXPECT_EQ(ids(self_.discover_nodes()), "a");
  announce("b", 0);
  clock_.advance(999ms);
  EXPECT_EQ(ids(self_.discover_nodes()), "a");
  clock_.advance(1ms);
  // The next read is due 1000 ms after the last. The call after the failure reads at once, so a
  // failure doesn't use up the interval.
  store_->fail_next("list ");
  EXPECT_EQ(ids(self_.discover_nodes()), "a") << "a failure doesn't replace what is known";
  EXPECT_EQ(ids(self_.discover_nodes()), "ab");
}

TEST_F(MembershipTest, ABucketThatHangsHoldsUpOnlyTheHeartbeat) {
  Membership node(bucket_, clock_, {.node = "s"}, 10ms);
  announce("a", 0);
  node.beat();
  clock_.advance(20ms);

  std::latch hanging(2);
  std::latch released(1);
  const auto hang = [&] {
    hanging.count_down();
    released.wait();
  };
  store_->before_next("put c/i/nodes/s", hang);
  store_->before_next("list ", hang);  // of the next pass, which must have written the record
  const JobHandle heartbeat = must(node.start_heartbeat());
  hanging.wait();
  EXPECT_EQ(NodeRecord::parse(must(store_->get("c/i/nodes/s")))->wall_ms, clock_.wall_ms());

  store_->take_requests();
  // What is known stems from the first pass and is now 30 ms old: exactly three intervals, still
  // live. One more millisecond ends that, while the 600 ms of a member have hardly begun.
  clock_.advance(10ms);
  EXPECT_EQ(ids(node.live_nodes()), "as");
  clock_.advance(1ms);
  EXPECT_EQ(ids(node.live_nodes()), "") << "the records run out by their age";
  EXPECT_EQ(ids(node.discover_nodes()), "as");
  EXPECT_THAT(store_->take_requests(), IsEmpty());
  released.count_down();
}

TEST_F(MembershipTest, AnOldHeartbeatThatLandsLateHidesNobody) {
  announce("a", 0);
  self_.beat();
  announce("a", 5000);
  self_.beat();
  EXPECT_EQ(ids(self_.live_nodes()), "as");
  // The record of a in the bucket is now 8001 ms old, and the newer one remembered from the first
  // pass 3001, just past the limit.
  clock_.advance(3001ms);
  self_.beat();
  EXPECT_EQ(ids(self_.live_nodes()), "s");

  // A remembered time ahead of the clock must not win for ever: the pass after the record is
  // replaced takes the older time.
  put("c/i/nodes/a", NodeRecord{.node = "a", .wall_ms = UINT64_MAX - 1}.encode());
  self_.beat();
  announce("a", 5000);
  EXPECT_EQ(ids(self_.live_nodes()), "as");
  self_.beat();
  EXPECT_EQ(ids(self_.live_nodes()), "s") << "its clock has been set right";
}

TEST(NodeId, IsMintedOnce) {
  const base::TempDir scratch;
  // Neither level of this directory exists yet, so the first call has to create it.
  const std::string directory = scratch.file("new/data");
  const std::string id = must(node_id(directory));
  EXPECT_TRUE(std::regex_match(
      id, std::regex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}")))
      << id;
  EXPECT_EQ(must(base::read_file(directory + "/node-id")), id + "\n");
  EXPECT_EQ(must(node_id(directory)), id);
  EXPECT_NE(must(node_id(scratch.path())), id);

  must(base::replace_file(directory + "/node-id", " \n"));
  EXPECT_EQ(failure_of(node_id(directory)),
            "internal: " + directory +
                "/node-id exists but is empty — refusing to mint a second identity over it");
}

}  // namespace
}  // namespace korvel::server
