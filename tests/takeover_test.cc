// What a bucket promises, on real processes: whatever happens to the writers and their disks, every
// document that was acknowledged in s3 mode comes back, and in memory mode all but the newest.
#include <array>
#include <atomic>
#include <csignal>
#include <map>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "node.h"
#include "proto/codec/status_details.h"
#include "test_bucket.h"

namespace korvel::tests {
namespace {

using namespace std::chrono_literals;

std::string id_of(int number) { return fmt::format("d{}", number); }
std::string text_of(int number) { return fmt::format("pump number {}", number); }

// Writes numbered documents one after the other, each once. It goes where a refusal sends it, and
// to the next node when one doesn't answer.
class SteadyWriter {
 public:
  explicit SteadyWriter(std::vector<std::string> addresses)
      : addresses_(std::move(addresses)), thread_([this](std::stop_token stop) { run(stop); }) {}

  // The place among the addresses of the node that has acknowledged the last of some more writes.
  size_t await_writes() {
    const size_t wanted = count_ + 20;
    if (!eventually([&] { return count_ >= wanted; }))
      throw std::runtime_error("nobody takes writes");
    return writer_;
  }

  // The acknowledged documents' numbers, with the versions that they were given.
  std::map<int, std::string> finish() {
    thread_ = {};
    return acknowledged_;
  }

 private:
  void run(std::stop_token stop) {
    std::vector<NodeClient> clients;
    for (const std::string& address : addresses_) clients.emplace_back("http://" + address, 5s);
    size_t target = 0;
    for (int number = 0; !stop.stop_requested(); ++number) {
      const auto answer = clients[target].write(
          fmt::format("namespace: 'docs' documents {{doc_id: '{}' text: '{}' fields {{key: "
                      "'number' value: '{}'}} vector: [{}, 1]}}",
                      id_of(number), text_of(number), number, number));
      if (answer) {
        acknowledged_[number] = answer->versions(0).ShortDebugString();
        writer_ = target;
        ++count_;
      } else {
        const auto refusal = proto::not_writer_detail(answer.error().status);
        const auto holder = std::ranges::find(addresses_, refusal ? refusal->holder_addr() : "");
        // Past a holder that is dead or frozen, every node has its turn.
        target = holder != addresses_.end() ? holder - addresses_.begin()
                                            : ++unanswered_ % addresses_.size();
      }
      std::this_thread::sleep_for(20ms);
    }
  }

  const std::vector<std::string> addresses_;
  std::map<int, std::string> acknowledged_;
  size_t unanswered_ = 0;
  std::atomic<size_t> count_ = 0;
  std::atomic<size_t> writer_ = 0;
  std::jthread thread_;
};

void expect_all_of(const std::map<int, std::string>& acknowledged, const Node& node) {
  ASSERT_TRUE(eventually([&] { return node.client().namespace_stats("docs").has_value(); }));
  std::map<std::string, ExportedDocument> found;
  for (const ExportedDocument& exported : must(node.client().export_documents("docs"))) {
    EXPECT_TRUE(found.emplace(exported.document.doc_id(), exported).second)
        << "twice: " << exported.document.doc_id();
  }
  for (const auto& [number, version] : acknowledged) {
    ASSERT_TRUE(found.contains(id_of(number))) << number;
    const ExportedDocument& exported = found.at(id_of(number));
    EXPECT_EQ(exported.version.ShortDebugString(), version);
    EXPECT_EQ(exported.document.text(), text_of(number));
    EXPECT_EQ(exported.document.fields().at("number"), std::to_string(number));
    // The former nodes count as live for a while, and their tail as dropped: this asks no peer.
    const auto nearest = must(node.client().batch_query(
        fmt::format("queries {{namespace: 'docs' vector: [{}, 1] k: 1}}", number)));
    EXPECT_EQ(nearest.results(0).response().hits().at(0).doc_id(), id_of(number));
  }
}

// No upload is due for an hour, and the tail never rests.
TEST(Restart, LeavesNothingToTheJournalForLong) {
  for (const int signal : {SIGTERM, SIGKILL}) {
    const TestBucket bucket(TestBucket::Kind::Directory);
    NodeConfig config = bucket.node_config();
    config.flags.insert(config.flags.end(),
                        {"--wal-flush-ms", "3600000", "--seal-threshold", "100000"});
    Node writer(config);
    must(writer.client().create_namespace("name: 'docs' commit_mode: 1"));
    must(
        writer.client().write("namespace: 'docs' documents {doc_id: 'a'} documents {doc_id: 'b'}"));
    ::kill(writer.process().pid(), signal);
    writer.process().wait();
    writer.start();

    ASSERT_TRUE(eventually([&] {
      must(writer.client().write("namespace: 'docs' documents {doc_id: 'later'}"));
      return writer.gauge("sealed_segments") > 0;
    }));
    writer.wipe();
    const Node other(config);
    std::set<std::string> found;
    for (const ExportedDocument& exported : must(other.client().export_documents("docs")))
      found.insert(exported.document.doc_id());
    EXPECT_EQ(found, (std::set<std::string>{"a", "b", "later"}));
  }
}

class Takeover : public testing::TestWithParam<TestBucket::Kind> {};

TEST_P(Takeover, LosesNothingThatWasAcknowledged) {
  const TestBucket bucket(GetParam());
  NodeConfig config = bucket.node_config();
  config.flags.insert(config.flags.end(), {"--seal-threshold", "8"});
  config.settings = {{"vector.metric", "euclidean"}, {"storage.replication_factor", "0"}};
  std::array nodes{Node(config), Node(config), Node(config)};
  must(nodes[0].client().create_namespace("name: 'docs' commit_mode: 2"));
  SteadyWriter client({nodes[0].address(), nodes[1].address(), nodes[2].address()});

  nodes[client.await_writes()].kill();
  Node& successor = nodes[client.await_writes()];
  successor.process().pause();
  EXPECT_NE(&nodes[client.await_writes()], &successor);
  // It wakes up in the middle of a write that it takes itself to be entitled to.
  successor.process().resume();
  client.await_writes();
  const std::map<int, std::string> acknowledged = client.finish();

  for (Node& node : nodes) node.wipe();
  for (const char* text_locality : {"local", "bucket"}) {
    Node& node = nodes[0];
    node.config().settings["storage.text_locality"] = text_locality;
    const size_t logged = node.err().size();
    node.launch();
    ASSERT_TRUE(
        eventually([&] { return node.err().find("open: docs", logged) != std::string::npos; }));
    // It is fetching the segments now.
    node.restart();
    expect_all_of(acknowledged, node);
    node.wipe();
  }
}

INSTANTIATE_TEST_SUITE_P(Buckets, Takeover,
                         testing::Values(TestBucket::Kind::Directory, TestBucket::Kind::S3),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace korvel::tests
