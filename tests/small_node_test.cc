// A node with little memory takes what a larger one takes, if more slowly. Address space stands for
// memory here: the node counts with whichever of the two is less.

// The sanitizers reserve terabytes for themselves.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "node.h"

namespace korvel::tests {
namespace {

constexpr rlim_t MIB = rlim_t{1} << 20;

// No number of documents makes a seal due, nor does their text, and no sweep looks for tails.
TEST(SmallNodeTest, SealsATailThatWouldFillTheMemory) {
  Node node({.flags = {"--seal-threshold", "1000000"},
             .settings = {{"write.seal_bytes", "0"}, {"write.seal_sweep_interval_ms", "0"}},
             .address_space = 1536 * MIB});
  must(node.client().create_namespace("name: 'docs'"));
  v1::WriteRequest request;
  request.set_namespace_("docs");
  v1::Document& document = *request.add_documents();
  document.set_doc_id("any");
  // Fields take memory as texts do.
  (*document.mutable_fields())["long"] = std::string(12 * MIB, 'x');
  for (int i = 0; i < 4; ++i) must(node.client().write(request));
  EXPECT_LT(node.gauge("tail_docs"), 4);
  EXPECT_EQ(must(node.client().namespace_stats("docs")).info().documents(), 4);
}

// The writer's tail isn't this node's to seal, nor to wait for.
TEST(SmallNodeTest, NamesTheWriterOfALargeTail) {
  const base::TempDir bucket;
  NodeConfig config{.bucket_url = "file://" + bucket.path(),
                    .flags = {"--seal-threshold", "1000000"},
                    .settings = {{"write.seal_bytes", "0"}, {"write.seal_sweep_interval_ms", "0"}}};
  const Node writer(config);
  must(writer.client().create_namespace("name: 'docs' commit_mode: 2"));
  v1::WriteRequest request;
  request.set_namespace_("docs");
  v1::Document& document = *request.add_documents();
  document.set_doc_id("any");
  document.set_text(std::string(12 * MIB, 'x'));
  for (int i = 0; i < 5; ++i) must(writer.client().write(request));
  config.address_space = 1536 * MIB;
  const Node small(config);
  const auto refused = small.client().write("namespace: 'docs' documents { doc_id: 'a' }");
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().status.error_message(),
              testing::HasSubstr("not the writer for docs (holder: " + writer.address()));
}

TEST(SmallNodeTest, TakesManyShortDocumentsInOneWrite) {
  Node node({.address_space = 1024 * MIB});
  must(node.client().create_namespace("name: 'docs'"));
  v1::WriteRequest request;
  request.set_namespace_("docs");
  for (int i = 0; i < 400'000; ++i) {
    v1::Document& document = *request.add_documents();
    document.set_doc_id(std::to_string(i));
    document.set_text("pump");
  }
  EXPECT_EQ(must(node.client().write(request)).documents_written(), 400'000);
}

}  // namespace
}  // namespace korvel::tests

#endif
