// The write path of a node without a bucket.
#include <cmath>
#include <functional>

#include <gmock/gmock.h>

#include "server/common/server_metrics.h"
#include "server/state/tail_ceiling.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using ::testing::HasSubstr;
using Versions = std::vector<index::DocVersionId>;

WriteRequest write_of(NewDocument document) {
  return {.namespace_name = "ns", .documents = {std::move(document)}};
}

NewDocument with_fields(size_t count) {
  NewDocument document{.doc_id = "wide"};
  for (const std::string& name : numbered_ids("f", count)) document.fields.emplace_back(name, "");
  return document;
}

TEST(Writer, KeepsDocumentsWholeThroughRestartsAndSeals) {
  TestEngine node;
  node.create("ns");
  EXPECT_EQ(node.write("ns", {"a", "b"}).versions, (Versions{{1, 1}, {1, 2}}));
  must(
      node->write(write_of({.doc_id = "x", .text = "é", .fields = {{"z", "1"}, {"doc_id", "c"}}})));
  // An empty batch is a write too: it makes three writes, while the three documents come from the
  // first two.
  EXPECT_EQ(node.write("ns", {}).count, 0);
  EXPECT_EQ(node->metrics().writes_total.value(), 3);
  EXPECT_EQ(node->metrics().documents_written_total.value(), 3);

  // The first round reads the documents back from the tail, the second after a seal has emptied
  // it.
  for (const bool sealed : {false, true}) {
    if (sealed) node.seal_all("ns");
    node.restart();
    const std::vector<FetchedDocument> documents = node.export_all("ns");
    ASSERT_EQ(documents.size(), 3);
    EXPECT_EQ(*documents[0].fields.find("origin"), "a");
    // Written as x, but its field named doc_id takes the place of that id.
    EXPECT_EQ(documents[2].doc_id, "c");
    EXPECT_EQ(documents[2].text, "é");
    EXPECT_EQ(node.view("ns")->tail.size(), sealed ? 0 : 3);
  }
  // Neither the restarts nor the seal reset the numbers: after 1 to 3 comes 4, still in epoch 1.
  EXPECT_EQ(node.write("ns", {"d"}).versions, (Versions{{1, 4}}));
}

TEST(Writer, RefusesWhatCouldNotBeReadBackOrSealed) {
  TestEngine node;
  node.create("ns");
  must(node->write(write_of(sample_document("first", {1, 2, 3}))));
  // The document b has no vector and is passed over, so the message compares the 3 of a with the 4
  // of c.
  WriteRequest mixed = write_of(sample_document("a", {1, 2, 3}));
  mixed.documents.push_back(sample_document("b"));
  mixed.documents.push_back(sample_document("c", {1, 2, 3, 4}));

  // The long vector has one value too many, 16,385 against 16,384, and 65,536 fields are refused
  // as 65,537, one more than given. The explicit length keeps the zero byte in the field name,
  // where a plain literal would end.
  const std::pair<WriteRequest, std::string> refusals[] = {
      {write_of({.doc_id = ""}), "empty doc_id"},
      {mixed, "vector dimension mismatch in one request: 3 vs 4"},
      {write_of(sample_document("a", {1})),
       "vector dimension 1 does not match the namespace's established 3"},
      {write_of(sample_document("a", {1, INFINITY, 3})), "not finite"},
      {write_of(sample_document("a", std::vector<float>(16'385))), "16385 > 16384"},
      {write_of({.doc_id = "a", .fields = {{std::string("a\0b", 3), ""}}}), "zero byte"},
      {write_of({.doc_id = "a", .text = "\xFF"}), "not UTF-8"},
      {write_of(with_fields(65'536)), "65537 fields"},
      {{.namespace_name = "ns", .documents = std::vector<NewDocument>(1'048'577)},
       "1048577 documents"},
  };
  for (const auto& [request, reason] : refusals) {
    const Result<WriteAck> ack = node->write(request);
    EXPECT_THAT(failure_of(ack), HasSubstr(reason));
    EXPECT_TRUE(!ack && ack.error().is<ServerError::InvalidRequest>()) << reason;
  }
  EXPECT_EQ(failure_of(node->write(sample_write("other", {"a"}))), "namespace other not found");

  // The most fields that pass: with the one that is counted on top they make 65,536.
  must(node->write(write_of(with_fields(65'535))));
  for (const bool sealed : {false, true}) {
    if (sealed) node.seal_all("ns");
    node.restart();
    EXPECT_EQ(node.exported_ids("ns"), (DocIds{"first", "wide"}));
    EXPECT_EQ(node.view("ns")->vector_dim, 3);
  }
}

TEST(Writer, AnswersAMutationIdAsAtFirstUntilASealTrimsIt) {
  TestEngine node({.seal_threshold = 3, .dedup_history = 2});
  node.create("ns");
  node.write("ns", {"a"}, "m1");
  const WriteAck first = node.write("ns", {"b", "c"}, "m2");
  EXPECT_TRUE(first.seal_triggered);
  node.restart();
  // The request's own document is dropped: versions and count are those of b and c.
  const WriteAck again = node.write("ns", {"ignored"}, "m2");
  EXPECT_TRUE(again.deduplicated && again.seal_triggered);
  EXPECT_EQ(again.versions, first.versions);
  EXPECT_EQ(again.count, 2);

  node.write("ns", {"d"}, "m3");
  // Three ids are known although the history is 2, since trimming waits for a seal.
  EXPECT_TRUE(node.write("ns", {"a"}, "m1").deduplicated);
  node.seal_all("ns");
  // A larger limit can't bring back what the seal has already trimmed, so m1 is new again and its
  // document is stored a second time.
  node.options().dedup_history = 100;
  node.restart();
  EXPECT_TRUE(node.write("ns", {"d"}, "m3").deduplicated);
  EXPECT_FALSE(node.write("ns", {"a"}, "m1").deduplicated);
  EXPECT_EQ(node.exported_ids("ns"), (DocIds{"a", "b", "c", "d", "a"}));
}

TEST(TailCeiling, FollowsTheSettingsAndTheSealRate) {
  const EngineOptions adaptive{.tail_drain_window = 30s};
  EXPECT_EQ(tail_ceiling({}, 100), 0);
  EXPECT_EQ(tail_ceiling({.max_tail_docs = 7, .tail_drain_window = 30s}, 100), 7);
  EXPECT_EQ(tail_ceiling(adaptive, std::nullopt), 1024);
  // 30 s at 100 documents a second give 3000. At 1 a second the product is only 30, and the floor
  // of 512 holds, as it does for NaN.
  EXPECT_EQ(tail_ceiling(adaptive, 100), 3000);
  EXPECT_EQ(tail_ceiling(adaptive, 1), 512);
  EXPECT_EQ(tail_ceiling(adaptive, NAN), 512);
  // The product is too large for 64 bits, so it stops at the maximum.
  EXPECT_EQ(tail_ceiling(adaptive, 1e300), UINT64_MAX);
  EXPECT_EQ(throttle_delay(512, 1024), 0ms);
  // Half full costs no delay, three quarters full 100 ms.
  EXPECT_EQ(throttle_delay(768, 1024), 100ms);
}

TEST(TailCeiling, ShedsWritesUntilASealMakesRoom) {
  TestEngine node({.seal_wait = 0ms, .max_tail_docs = 4});
  node.create("ns");
  node.write("ns", numbered_ids("d", 4));
  // Four of four places are taken and the wait is 0 ms, so the write is shed at once and doesn't
  // count in writes_total.
  const Result<WriteAck> shed = node->write(sample_write("ns", {"late"}));
  EXPECT_THAT(failure_of(shed), HasSubstr("tail_backlog (retry after 0ms; 4 documents are waiting "
                                          "to be sealed (ceiling 4)"));
  EXPECT_EQ(node->metrics().writes_shed_total.value(), 1);
  EXPECT_EQ(node->metrics().writes_total.value(), 1);

  // A write that waits at the ceiling gets the sealer to work.
  node.options().seal_wait = 10min;
  node.restart();
  must(node->start_sealer(1, 1));
  // The four documents are still in the tail after the restart, so this returns only once the
  // sealer has made a segment of them.
  node.write("ns", {"late"});
  EXPECT_EQ(node.view("ns")->sealed().size(), 1);
}

}  // namespace
}  // namespace korvel::server
