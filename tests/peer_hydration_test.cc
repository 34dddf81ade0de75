// Nodes on one directory bucket that get their segments from each other.

#include <filesystem>
#include <future>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "node.h"

namespace korvel::tests {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

// Each test builds its nodes from config_, so they share one directory bucket, one cluster and one
// instance. holder_ is up before a test body begins and is the node that writes the segments; the
// others have to get them from it or from the bucket.
class PeerHydrationTest : public ::testing::Test {
 protected:
  static constexpr size_t SEGMENTS = 12;

  // The path is made of the cluster "c", the instance "i" and the node's own id, which health()
  // reports.
  void await_heartbeat(const Node& node) const {
    const std::string record = bucket_.file("c/i/nodes/" + must(node.client().health()).node_id());
    ASSERT_TRUE(eventually([&] { return std::filesystem::exists(record); }));
  }
  // A node lists its peers at its start, and then once a heartbeat.
  void introduce(std::initializer_list<Node*> nodes) const {
    // All records have to exist before the first restart, or a node that starts early would list
    // too few peers. With a heartbeat every 300 seconds, it wouldn't look again during the test.
    for (const Node* node : nodes) await_heartbeat(*node);
    for (Node* node : nodes) node->restart();
  }

  // One segment a document.
  void write_segments(const std::string& last_text = "pump") {
    must(holder_.client().create_namespace("name: 'docs'"));
    for (size_t i = 1; i <= SEGMENTS; ++i) {
      must(holder_.client().write(
          fmt::format("namespace: 'docs' documents {{ doc_id: 'd{}' text: '{}' }}", i,
                      i == SEGMENTS ? last_text : "pump")));
    }
    ASSERT_TRUE(eventually([&] { return holder_.gauge("tail_docs") == 0; }));
  }

  // Runs on a thread of its own, so a test can kill the holder or begin a second export meanwhile.
  // The node is captured by reference and must outlive the future.
  static std::future<size_t> begin_export(const Node& node) {
    return std::async(std::launch::async,
                      [&node] { return must(node.client().export_documents("docs")).size(); });
  }

  // Declared ahead of config_ and holder_, which are built from it in this order and destroyed
  // before it.
  const base::TempDir bucket_;
  // Every node keeps everything, and counts as live for as long as a test may take.
  const NodeConfig config_{.bucket_url = "file://" + bucket_.path(),
                           .flags = {"--cluster", "c", "--instance", "i", "--seal-threshold", "1"},
                           .settings = {{"storage.p2p.hydration", "true"},
                                        {"storage.replication_factor", "0"},
                                        {"node.heartbeat_interval_ms", "300000"}}};
  Node holder_{config_};
};

TEST_F(PeerHydrationTest, AnEmptyNodeFillsItselfWithoutTheBucketsBundles) {
  write_segments();
  await_heartbeat(holder_);
  size_t bundle_bytes = 0;
  for (const auto& entry : std::filesystem::directory_iterator(bucket_.file("c/i/segments/v2"))) {
    // Sizes are summed before the files are cut to nothing. After that the bucket still lists its
    // segments but has no content to give, so the documents can only come from the holder.
    if (!entry.path().has_extension()) bundle_bytes += entry.file_size();
    std::filesystem::resize_file(entry.path(), 0);
  }
  const Node empty(config_);
  // No client has asked the node for anything yet: it hydrates of its own accord.
  ASSERT_TRUE(eventually([&] { return empty.counter("hydrations_peer_total") == SEGMENTS; }));
  EXPECT_EQ(begin_export(empty).get(), SEGMENTS);
  EXPECT_EQ(empty.counter("hydration_peer_bytes_total"), bundle_bytes);
  EXPECT_THAT(empty.err(), Not(HasSubstr("failed")));
  EXPECT_EQ(holder_.counter("bundle_serves_total"), SEGMENTS);
  EXPECT_TRUE(
      eventually([&] { return holder_.counter("bundle_serve_bytes_total") == bundle_bytes; }));
}

TEST_F(PeerHydrationTest, APeerKilledWhileItServesLeavesTheRestToTheBucket) {
  Node empty(config_);
  // Takes effect with the restart in introduce().
  holder_.config().settings["storage.p2p.serve_mbps"] = "1";
  introduce({&holder_, &empty});
  write_segments("pump" + std::string(3 << 20, ' '));  // takes that rate 24 seconds

  std::future<size_t> exported = begin_export(empty);
  // The kill has to wait until a serve has begun, or the bucket would supply everything.
  ASSERT_TRUE(eventually([&] { return holder_.counter("bundle_serves_total") > 0; }));
  holder_.kill();
  EXPECT_EQ(exported.get(), SEGMENTS);
  EXPECT_THAT(empty.err(), HasSubstr("could not serve a bundle"));
  EXPECT_GT(empty.counter("hydrations_s3_total"), 0u);
  // Each segment counts once, whichever way it came: 11 from the peer and 1 from the bucket make
  // 12. The s3 counter also counts fetches from a directory bucket.
  EXPECT_EQ(empty.counter("hydrations_s3_total") + empty.counter("hydrations_peer_total"),
            SEGMENTS);
  EXPECT_EQ(empty.counter("hydrations_peer_rejected_total"), 0u);
}

TEST_F(PeerHydrationTest, TwoNodesDiscoverOneNamespaceAtOnce) {
  Node first(config_);
  Node second(config_);
  introduce({&holder_, &first, &second});
  write_segments();

  // Both exports are started before either is awaited, so the two nodes hydrate side by side.
  std::future<size_t> exports[] = {begin_export(first), begin_export(second)};
  for (std::future<size_t>& exported : exports) EXPECT_EQ(exported.get(), SEGMENTS);
  for (const Node* node : {&first, &second}) {
    EXPECT_THAT(node->err(), Not(HasSubstr("p2p:")));  // no fetch ran out of time
    EXPECT_EQ(node->counter("hydrations_peer_total"), SEGMENTS);
  }
}

}  // namespace
}  // namespace korvel::tests
