// Nodes with --shared-tier, on a directory and on S3.

#include <optional>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "node.h"
#include "test_bucket.h"

namespace korvel::tests {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Both the seal threshold and the number of documents in one write, so that each call of
// write_segment() fills exactly one segment.
constexpr int SEGMENT_DOCS = 8;

// All that a client can tell of the namespace.
std::string answers_of(const Node& node) {
  std::string answers;
  // Terms, a phrase with a further term, a filter, a range and a vector: each reads the segments
  // in another way. The result is compared as text, so the order of hits and every field they
  // carry count too.
  for (const std::string query :
       {"terms: 'pump' k: 100", "query: '\"pump number\" +w3' dialect: 2",
        "terms: 'pump' filters { field: 'colour' value: 'red' }",
        "terms: 'pump' ranges { field: 'year' lower: '2004' }", "vector: [1, 5]"}) {
    const auto answer = must(node.client().query("namespace: 'docs' " + query));
    // Two nodes that both find nothing would give equal answers, so a query without hits fails
    // here.
    EXPECT_THAT(answer.hits(), Not(IsEmpty())) << query;
    for (const v1::Hit& hit : answer.hits()) answers += hit.ShortDebugString() + '\n';
  }
  for (const ExportedDocument& exported : must(node.client().export_documents("docs")))
    answers += exported.document.ShortDebugString() + '\n';
  return answers;
}

void await_seal(const Node& node) {
  EXPECT_TRUE(eventually([&] { return node.gauge("tail_docs") == 0; }));
}

// Starts from 0 with each process. Zero after a start means that the node read the tables in place
// and copied no bundle.
uint64_t bundles_fetched(const Node& node) { return node.counter("hydrations_s3_total"); }

class SharedTierTest : public testing::TestWithParam<TestBucket::Kind> {
 protected:
  void SetUp() override {
    // The cluster and the instance give the "c/i/" with which the keys of the tests begin.
    // collect_garbage() has to name the same two.
    config_.flags = {"--shared-tier",
                     "--cluster",
                     "c",
                     "--instance",
                     "i",
                     "--seal-threshold",
                     std::to_string(SEGMENT_DOCS)};
    config_.settings = {{"storage.replication_factor", "0"},
                        {"write.seal_sweep_interval_ms", "100"}};
  }

  std::vector<std::string> keys_under(const std::string& prefix) {
    std::vector<std::string> keys;
    const std::vector<objstore::ListedObject> objects = bucket_.store().list(prefix).value();
    for (const objstore::ListedObject& object : objects) keys.push_back(object.key);
    return keys;
  }

  static void create(const Node& node, const std::string& name) {
    // The filter and the range in answers_of() need these typed fields.
    must(node.client().create_namespace("name: '" + name + R"(' proto_source:
        'syntax = "proto3"; message Doc { int64 year = 1; string colour = 2; }')"));
  }

  // Its first text is long enough for a table's value log.
  Answer<v1::WriteResponse> write_segment(const Node& node, const std::string& name = "docs") {
    std::string request = "namespace: '" + name + "' flush: true";
    // written_ runs on from call to call, whatever the namespace: the first call writes d0 to d7,
    // the next d8 to d15. The rest repeats with i, so each segment has a w3, four red documents
    // and four from 2004 on, and every query of answers_of() has hits in it.
    for (int i = 0; i < SEGMENT_DOCS; ++i, ++written_) {
      request += fmt::format(
          R"( documents {{ doc_id: 'd{0}' text: 'The pump number {0} has w{1}.{2}' vector: [1, {0}]
              fields {{ key: 'year' value: '{3}' }} fields {{ key: 'colour' value: '{4}' }} }})",
          written_, i, std::string(i == 0 ? 20'000 : 0, ' '), 2000 + i, i % 2 ? "red" : "blue");
    }
    return node.client().write(request);
  }

  // Each write is sealed before the next, so documents of two writes never share a segment.
  void seal(const Node& node, int segments, const std::string& name = "docs") {
    for (int i = 0; i < segments; ++i) {
      must(write_segment(node, name));
      await_seal(node);
    }
  }

  // The first run only puts garbage into quarantine.
  void collect_garbage() {
    // With a grace period of 0 the second run can delete at once what the first one set aside.
    for (int run = 0; run < 2; ++run) {
      const Outcome outcome = korva({"storage", "gc", "--grace-secs", "0", "--cluster", "c",
                                     "--instance", "i", "--bucket", *config_.bucket_url},
                                    config_.variables);
      EXPECT_EQ(outcome.status, 0) << outcome.err;
    }
  }

  // Declared before config_, which is made from it.
  const TestBucket bucket_{GetParam()};
  NodeConfig config_ = bucket_.node_config();
  int written_ = 0;
};

// One namespace goes through four stages: a blank node mounts it, its segments are merged and
// garbage is collected, the writer comes back with nothing of its own, and at last the reader
// writes in its place. After each stage the answers have to agree and no bundle may have been
// fetched.
TEST_P(SharedTierTest, ABlankNodeReadsInPlaceFollowsTheWriterAndTakesOver) {
  Node writer(config_);
  create(writer, "docs");
  seal(writer, 2);
  Node reader(config_);
  EXPECT_EQ(answers_of(reader), answers_of(writer));
  EXPECT_THAT(reader.err(), HasSubstr("mounted by reference (2 segments)\n"));
  EXPECT_EQ(bundles_fetched(reader), 0u);

  // Now there are four segments, which the restarted writer has to merge down to two at most.
  seal(writer, 2);
  writer.config().settings.insert({{"merge.enabled", "true"},
                                   {"merge.sweep_interval_ms", "50"},
                                   {"merge.quiet_window_ms", "0"},
                                   {"merge.max_segments", "2"}});
  writer.restart();
  ASSERT_TRUE(eventually([&] { return writer.gauge("sealed_segments") <= 2; }));
  // Taken before the namespace that is deleted again, whose parts must all be gone after the
  // collection. Only a subset is asked for, since parts replaced by the merge may go as well.
  const std::vector<std::string> parts = keys_under("c/i/parts/");
  create(writer, "gone");
  seal(writer, 1, "gone");
  must(writer.client().delete_namespace("name: 'gone' confirm: true"));
  EXPECT_GT(keys_under("c/i/parts/").size(), parts.size());
  collect_garbage();
  EXPECT_THAT(keys_under("c/i/parts/"), testing::IsSubsetOf(parts));

  const std::string merged = answers_of(writer);
  reader.restart();
  EXPECT_EQ(answers_of(reader), merged);
  writer.wipe();
  // Drops the merge settings, so that from here on no merge changes the segments.
  writer.config() = config_;
  writer.start();
  EXPECT_EQ(answers_of(writer), merged);
  EXPECT_EQ(bundles_fetched(writer), 0u);
  writer.wipe();

  // The reader isn't accepted as the writer at once, so the write is tried until it succeeds. A
  // refused try uses up its ids, which does no harm, as only the number of documents is checked.
  ASSERT_TRUE(eventually([&] { return write_segment(reader).has_value(); }));
  await_seal(reader);
  collect_garbage();
  writer.start();
  EXPECT_EQ(answers_of(writer), answers_of(reader));
  // Four segments from the first writer and one from the reader, of 8 documents each: 40.
  EXPECT_EQ(must(writer.client().export_documents("docs")).size(), 5u * SEGMENT_DOCS);
  EXPECT_EQ(bundles_fetched(writer), 0u);
}

TEST_P(SharedTierTest, ADamagedOrMissingPartFallsBackToBundles) {
  Node node(config_);
  create(node, "docs");
  seal(node, 2);
  const std::string answers = answers_of(node);
  node.kill();

  const std::string table = keys_under("c/i/parts/cf-t_stat/").at(0);
  const std::string bytes = bucket_.store().get(table).value();
  std::string flipped = bytes;  // in the first block, which is read only after the mount
  flipped[20] ^= 1;
  // The damage and the line that the log must show for it. A table cut in half or missing is
  // noticed at the mount; the flipped bit only when its block is read, after the mount has
  // succeeded.
  const std::pair<std::optional<std::string>, const char*> cases[] = {
      {flipped, "mounted but segments remain unreadable"},
      {bytes.substr(0, bytes.size() / 2), "falling back to bundle hydration"},
      {std::nullopt, "falling back to bundle hydration"}};
  for (const auto& [damaged, line] : cases) {
    // Each damage is met by a blank node and by one that has mounted the intact table before.
    for (const bool was_mounted : {false, true}) {
      SCOPED_TRACE(fmt::format("{} bytes, mounted: {}", damaged.value_or("").size(), was_mounted));
      node.wipe();
      if (was_mounted) {
        // The round before left the table damaged or removed, so it is put back first.
        ASSERT_TRUE(bucket_.store().put(table, bytes, objstore::PutCondition::None{}));
        node.start();
        node.kill();
      }
      ASSERT_TRUE(
          damaged ? bucket_.store().put(table, *damaged, objstore::PutCondition::None{}).has_value()
                  : bucket_.store().remove(table).has_value());
      // The log runs on over restarts, so only what this start adds is searched. Otherwise a line
      // from an earlier round could satisfy the check.
      const size_t logged = node.err().size();
      node.start();
      EXPECT_EQ(answers_of(node), answers);
      // One damaged table is enough for both segments to be fetched as bundles.
      EXPECT_EQ(bundles_fetched(node), 2u);
      EXPECT_THAT(node.err().substr(logged), HasSubstr(line));
    }
  }
}

TEST_P(SharedTierTest, ANodeWithTablesOnTheTierDoesNotStartWithoutTheFlag) {
  Node node(config_);
  create(node, "docs");
  seal(node, 1);
  // Changes only the node's own configuration; config_ keeps the flag.
  std::erase(node.config().flags, "--shared-tier");
  EXPECT_THROW(node.restart(), std::runtime_error);
  EXPECT_THAT(node.err(), HasSubstr("start the node with --shared-tier"));
}

// The suite has no prefix, and the printed kind of bucket becomes part of each test's name, so a
// new kind needs a printed form that is valid there.
INSTANTIATE_TEST_SUITE_P(, SharedTierTest,
                         testing::Values(TestBucket::Kind::Directory, TestBucket::Kind::S3),
                         testing::PrintToStringParamName());

}  // namespace
}  // namespace korvel::tests
