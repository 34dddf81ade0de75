// Every method of a node without a bucket over gRPC, and what it refuses.

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "node.h"

namespace korvel::tests {
namespace {

using grpc::StatusCode;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;

// In protobuf's text form, with its own quotes; the printer sorts maps.
std::string text_of(const google::protobuf::Message& message) {
  // Fields at their default are not printed: an empty answer gives "", and a result at index 0
  // shows no index.
  std::string text = message.ShortDebugString();
  std::ranges::replace(text, '"', '\'');
  return text;
}

template <typename Entries>
std::vector<std::string> ids_of(const Entries& entries) {
  std::vector<std::string> ids;
  for (const auto& entry : entries) ids.push_back(entry.doc_id());
  return ids;
}

template <typename Value>
grpc::Status status_of(const Answer<Value>& answer) {
  return answer ? grpc::Status::OK : answer.error().status;
}

// The namespace "docs", with d1 and d2 in a segment and d3 in the tail.
class MethodsTest : public testing::Test {
 protected:
  // Later tests rest on these values. Years 9 and 10 sort differently as numbers and as text,
  // "pump" occurs twice in d2, and d3 has neither vector nor fields. With a threshold of 2, d3
  // alone does not fill a segment.
  MethodsTest() {
    must(client.create_namespace(R"(name: 'docs' proto_source:
        'syntax = "proto3"; message Doc { int64 year = 1; string colour = 2; }')"));
    sealing_write = must(client.write(R"(namespace: 'docs' flush: true mutation_id: 'first'
        documents { doc_id: 'd1' text: 'The red pump leaks oil.' vector: [1, 0]
                    fields { key: 'year' value: '9' } fields { key: 'colour' value: 'red' } }
        documents { doc_id: 'd2' text: 'A blue pump stands beside an old pump.' vector: [0, 1]
                    fields { key: 'year' value: '10' } })"));
    must(client.write("namespace: 'docs' documents { doc_id: 'd3' text: 'Pump the red oil.' }"));
  }

  std::vector<std::string> hits_of(const std::string& query) {
    return ids_of(must(client.query("namespace: 'docs' " + query)).hits());
  }

  // A fixed ceiling, for a slow machine would refuse the writes behind a batch of hundreds.
  Node node{
      {.flags = {"--seal-threshold", "2"},
       .settings = {{"write.seal_sweep_interval_ms", "0"}, {"write.max_tail_docs", "10000"}}}};
  const NodeClient& client = node.client();
  v1::WriteResponse sealing_write;
};

TEST_F(MethodsTest, WriteAnswersARepeatedMutationAsBefore) {
  const std::string rest =
      "versions { epoch: 1 position: 1 } versions { epoch: 1 position: 2 } "
      "sealed_segment: true commit_mode: 1";
  EXPECT_EQ(text_of(sealing_write), "documents_written: 2 " + rest);
  // The repeat carries another document, and one instead of two, yet gets the first answer: the
  // mutation id alone decides. Only the deduplicated flag is added.
  EXPECT_EQ(text_of(must(client.write(
                "namespace: 'docs' mutation_id: 'first' documents { doc_id: 'other' }"))),
            "documents_written: 2 deduplicated: true " + rest);
}

TEST_F(MethodsTest, WriteStreamTalliesItsMessages) {
  EXPECT_EQ(text_of(must(client.write_stream({}))), "commit_mode: 1");

  // The first of the 1500 messages writes d4 and the other 1499 repeat its mutation id.
  // documents_written counts repeats too, so it is 1500 and not 1.
  const auto tally = must(client.write_stream(std::vector<Given<v1::WriteStreamRequest>>(
      1500, "write { namespace: 'docs' mutation_id: 'm' documents { doc_id: 'd4' } }")));
  EXPECT_EQ(tally.messages_received(), 1500u);
  EXPECT_EQ(tally.documents_written(), 1500u);
  EXPECT_EQ(tally.documents_deduplicated(), 1499u);
  EXPECT_TRUE(tally.results_truncated());
  // The tally lists the first 1024 results and marks the rest as cut off, so index 1023 is the
  // last.
  ASSERT_EQ(tally.results_size(), 1024);
  // d4 joined d3 in the tail and reached the threshold of 2, so the first write sealed a segment;
  // its repeats give the same answer.
  EXPECT_EQ(text_of(tally.results(1023)),
            "index: 1023 documents_written: 1 deduplicated: true sealed_segment: true");

  // The empty second message ends the stream with an error, but does not undo the first: d5 stays
  // as the last document, and d6 is never written.
  const auto broken =
      client.write_stream({"write { namespace: 'docs' documents { doc_id: 'd5' } }", "",
                           "write { namespace: 'docs' documents { doc_id: 'd6' } }"});
  EXPECT_EQ(status_of(broken).error_message(), "WriteStreamRequest without write");
  EXPECT_EQ(must(client.export_documents("docs")).back().document.doc_id(), "d5");
}

TEST_F(MethodsTest, QueryTakesEveryPartOfItsRequest) {
  // Expected ids are in the order of the answer. With `selection: 2` only d1 fits, where "red" and
  // "pump" stand side by side; d3 has both words, but apart. The lower bound 9 is exclusive,
  // leaving year 10; compared as text, 10 would come before 9 and nothing would be found. d3 has
  // no year or vector, so the ranges and the vector query leave it out.
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {"terms: 'pump' k: 1", {"d2"}},
      {"terms: ['red', 'pump'] selection: 2", {"d1"}},
      {"query: '+red -leaks' dialect: 2", {"d3"}},
      {"terms: 'pump' filters { field: 'colour' value: 'red' }", {"d1"}},
      {"terms: 'pump' ranges { field: 'year' lower: '9' }", {"d2"}},
      {"terms: 'pump' ranges { field: 'year' upper: '9' upper_inclusive: true }", {"d1"}},
      {"vector: [0.1, 1]", {"d2", "d1"}},
  };
  for (const auto& [query, ids] : cases) EXPECT_EQ(hits_of(query), ids) << query;

  const auto answer = must(client.query("namespace: 'docs' terms: 'LEAKS' explain: true"));
  EXPECT_THAT(answer.analyzed_terms(), ElementsAre("leaks"));
  ASSERT_EQ(answer.hits_size(), 1);
  const v1::Hit& hit = answer.hits(0);
  EXPECT_EQ(text_of(hit.doc_version()), "epoch: 1 position: 1");
  EXPECT_EQ(hit.fields().at("colour"), "red");
  const v1::Passage& passage = hit.passages().at(0);
  const v1::HighlightSpan& word = passage.highlights().at(0);
  // The span counts bytes from the start of the passage, and its end is exclusive.
  EXPECT_EQ(passage.text().substr(word.byte_start(), word.byte_end() - word.byte_start()), "leaks");
  // The tail counts as a segment here: one sealed and one tail make 2.
  EXPECT_EQ(answer.receipt().segments_total(), 2u);
  EXPECT_EQ(answer.receipt().omitted_bound(), 0);
  EXPECT_EQ(answer.receipt().commit_mode(), 1);
  EXPECT_TRUE(answer.receipt().explain().phase_us().contains("execute"));

  const auto bare = must(client.query("namespace: 'docs' terms: 'leaks' omit_fields: true"));
  EXPECT_TRUE(bare.hits().at(0).fields().empty());
  EXPECT_FALSE(bare.receipt().has_explain());
}

TEST_F(MethodsTest, QueryStreamSendsHitsOrIds) {
  const auto hits = client.query_stream("query { namespace: 'docs' terms: 'pump' }");
  const auto unary = must(client.query("namespace: 'docs' terms: 'pump'"));
  // Three hits come first, in the order and form of the unary answer, then one message that closes
  // the stream.
  ASSERT_EQ(hits.messages.size(), 4u);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(text_of(hits.messages[i].hit()), text_of(unary.hits(i)));
  EXPECT_EQ(hits.messages[3].terminal().total_streamed(), 3u);

  // Each expected text is the header, the ids and the closing total. With a k, the default order
  // is by score; without one it is by document number. Asking for score order without a k is
  // refused after the header, so ids and total are missing.
  const std::pair<std::string, std::string> cases[] = {
      {"k: 2", "order: ID_ORDER_SCORE_DESC d2 d3 2"},
      {"k: 3 id_order: ID_ORDER_DOCNO_ASC", "order: ID_ORDER_DOCNO_ASC d1 d2 d3 3"},
      {"", "order: ID_ORDER_DOCNO_ASC d1 d2 d3 3"},
      {"id_order: ID_ORDER_SCORE_DESC", "order: ID_ORDER_DOCNO_ASC"},  // and then a refusal
  };
  for (const auto& [options, expected] : cases) {
    const auto stream = client.query_stream(
        "query { namespace: 'docs' terms: 'pump' ids_only: true " + options + " }");
    std::string frames;
    for (const v1::QueryStreamResponse& frame : stream.messages) {
      frames += text_of(frame.header());
      for (const std::string& id : frame.ids().doc_ids()) frames += " " + id;
      if (frame.has_terminal()) frames += fmt::format(" {}", frame.terminal().total_streamed());
    }
    EXPECT_EQ(frames, expected);
    EXPECT_EQ(stream.status.ok(), stream.messages.back().has_terminal());
  }
}

TEST_F(MethodsTest, MultiQueryFusesAndBatchQueryDoesNot) {
  const auto fused = must(client.multi_query(R"(namespace: 'docs' k: 2
      variants { terms: 'blue' } variants { query: 'leaks' dialect: 2 } variants { terms: 'old' })"));
  ASSERT_THAT(ids_of(fused.hits()), ElementsAre("d2", "d1"));
  // d2 comes first for 'blue' and for 'old', d1 for 'leaks'. The fused score depends on places and
  // not on the variants' own scores, so two first places are worth exactly twice one.
  EXPECT_DOUBLE_EQ(fused.hits(0).score(), 2 * fused.hits(1).score());
  EXPECT_EQ(fused.hits(0).fields().at("year"), "10");

  // Each query fails or succeeds by itself: the unknown namespace and the stream-only mode become
  // errors in their places, coded 5 for NOT_FOUND and 3 for INVALID_ARGUMENT, and the middle one
  // still gets its hits.
  const auto batch = must(client.batch_query(R"(queries { namespace: 'none' terms: 'a' }
      queries { namespace: 'docs' terms: 'oil' } queries { namespace: 'docs' ids_only: true })"));
  ASSERT_EQ(batch.results_size(), 3);
  EXPECT_EQ(text_of(batch.results(0)), "error { code: 5 message: 'namespace none not found' }");
  EXPECT_THAT(ids_of(batch.results(1).response().hits()), UnorderedElementsAre("d1", "d3"));
  EXPECT_EQ(text_of(batch.results(2)),
            "index: 2 error { code: 3 message: 'ids_only is a QueryStream mode' }");
  EXPECT_EQ(node.counter("queries_total"), 3u);
}

TEST_F(MethodsTest, DocumentsComeBackByIdByVersionAndPageByPage) {
  // Documents found by id come first, then those found by version; what is missing is listed in
  // the same order. Epoch and position are enough to find d1, and the assigned_at given with them
  // does not hinder it.
  EXPECT_EQ(text_of(must(client.get_documents(R"(namespace: 'docs' omit_fields: true
                doc_ids: ['d3', 'none'] doc_versions { epoch: 3 position: 17 }
                doc_versions { epoch: 1 position: 1 assigned_at { wall_ms: 5 } })"))),
            "documents { doc_id: 'd3' text: 'Pump the red oil.' } "
            "documents { doc_id: 'd1' text: 'The red pump leaks oil.' } "
            "missing: 'none' missing: 'epoch=3 position=17'");
  const auto without_text =
      must(client.get_documents("namespace: 'docs' doc_ids: 'd2' omit_text: true"));
  EXPECT_EQ(without_text.documents().at(0).text(), "");
  EXPECT_EQ(without_text.documents().at(0).fields().at("year"), "10");

  std::string batch = "namespace: 'docs'";
  // Three documents exist, and i runs from 3 to 511 for 509 more: 512 in all, exactly one page.
  // They share the id 'more', yet the export keeps each of them.
  for (int i = 3; i < 512; ++i) batch += " documents { doc_id: 'more' }";
  must(client.write(batch));
  const auto pages = client.export_pages("namespace: 'docs' include_text: true");
  ASSERT_EQ(pages.messages.size(), 2u);
  EXPECT_EQ(pages.messages[0].versions_size(), 512);
  EXPECT_EQ(text_of(pages.messages[0].documents(0)),
            "doc_id: 'd1' text: 'The red pump leaks oil.'");
  EXPECT_EQ(text_of(pages.messages[1]), "");

  // Written after the first page was sent. A cursor taken from that page continues behind the
  // 512th document and so yields only this one.
  must(client.write("namespace: 'docs' documents { doc_id: 'last' }"));
  v1::ExportRequest resumed = Given<v1::ExportRequest>("namespace: 'docs'").message;
  resumed.set_cursor(pages.messages[0].cursor());
  EXPECT_THAT(ids_of(client.export_pages(resumed).messages.at(0).documents()), ElementsAre("last"));
}

TEST_F(MethodsTest, NamespacesAreListedChangedAndDeleted) {
  must(client.create_namespace("name: 'b' analyzer_version: 3"));
  // 'do' is a prefix of 'docs', so the listing and the deletes below would show a mix-up of the
  // two.
  must(client.create_namespace("name: 'do' commit_mode: 1"));
  must(client.set_retention("namespace: 'do' policy { ttl_ms: 86400000 }"));
  const auto digest = must(client.set_schema(
      R"(namespace: 'b' proto_source: 'syntax = "proto3"; message B { string s = 1; }')"));
  // What is checked below has to survive the restart: schema, retention, analyzer version and the
  // document still in the tail.
  node.restart();

  EXPECT_EQ(digest.schema_digest().value().size(), 32u);
  EXPECT_EQ(text_of(must(client.get_schema("namespace: 'b'"))), text_of(digest));
  EXPECT_EQ(text_of(must(client.get_schema("namespace: 'do'"))), "");
  // `documents: 3` includes d3, which is in the tail; only the segment count leaves it out.
  const std::string docs =
      "name: 'docs' commit_mode: 1 documents: 3 segments: 1 analyzer_version: 4";
  EXPECT_EQ(text_of(must(client.list_namespaces("prefix: 'do'"))),
            "namespaces { name: 'do' commit_mode: 1 retention { ttl_ms: 86400000 } "
            "analyzer_version: 4 } namespaces { " +
                docs + " }");
  EXPECT_EQ(text_of(must(client.namespace_stats("docs"))),
            "info { " + docs + " } tail_documents: 1");

  must(client.delete_namespace("name: 'docs' confirm: true"));
  must(client.delete_namespace("name: 'do' confirm: true"));
  EXPECT_EQ(text_of(must(client.list_namespaces())),
            "namespaces { name: 'b' commit_mode: 1 analyzer_version: 3 }");
}

TEST_F(MethodsTest, TheNodeDescribesItself) {
  EXPECT_TRUE(must(client.is_serving()));
  const auto stats = must(client.server_stats());
  EXPECT_EQ(text_of(must(client.health())),
            "version: '0.1.0' roles: 'query' roles: 'writer' roles: 'indexer' "
            "namespaces { key: 'docs' value: 1 } node_id: '" +
                stats.node_id() + "' mode: 'local'");
  // A new counter changes this number.
  EXPECT_EQ(stats.counters().size(), 27u);
  // Counts calls, not documents: the fixture made two writes with three documents.
  EXPECT_EQ(stats.counters().at("writes_total"), 2u);
  EXPECT_EQ(stats.gauges().at("sealed_segments"), 1);
  EXPECT_EQ(stats.gauges().at("tail_docs"), 1);
  EXPECT_FALSE(stats.gauges().contains("peers_live"));

  const auto cluster = must(client.cluster_stats());
  ASSERT_EQ(cluster.nodes_size(), 1);
  EXPECT_TRUE(cluster.nodes(0).reachable());
  EXPECT_EQ(cluster.nodes(0).node_id(), stats.node_id());
}

TEST_F(MethodsTest, RefusalsHaveTheirCodeAndText) {
  const auto write = [&](const std::string& documents) {
    return status_of(client.write("namespace: 'docs' " + documents));
  };
  const auto query = [&](const std::string& rest) {
    return status_of(client.query("namespace: 'docs' " + rest));
  };
  const auto create = [&](const std::string& request) {
    return status_of(client.create_namespace(request));
  };
  std::string variants;
  for (int i = 0; i < 17; ++i) variants += "variants { terms: 'a' } ";

  // All calls are made while the array is filled, from top to bottom, so a row sees what the rows
  // above it left behind. Each text need only be the beginning of a message, which lets rows leave
  // out endings.
  const std::pair<grpc::Status, std::string> invalid[] = {
      {write("documents {}"), "empty doc_id"},
      {write("documents { doc_id: 'a' vector: 1 } documents { doc_id: 'b' vector: [1, 2] }"),
       "vector dimension mismatch in one request: 1 vs 2"},
      {write("documents { doc_id: 'a' vector: 1 }"),
       "vector dimension 1 does not match the namespace's established 2"},
      {query("ids_only: true"), "ids_only is a QueryStream mode (QX-021); unary Query mater"},
      {query("vector: 1 vector_text: 'a'"), "vector and vector_text are mutually exclusive"},
      {query("vector: 1"), "query vector dimension 1 does not match the namespace's 2"},
      {query("terms: '...'"), "the query analyzed to zero terms"},
      {query("terms: 'a' k: 10001"), "top-k exceeded: 10001 > 10000"},
      {query("terms: 'a' ranges { field: 'x' lower: '1' }"), "range on undeclared field x"},
      {client.query_stream("").status, "QueryStreamRequest without query"},
      {status_of(client.multi_query("")), "no variants"},
      {status_of(client.multi_query(variants)), "more than 16 variants"},
      {client.export_pages("namespace: 'docs' cursor: 'x'").status, "export cursor is not in this"},
      {status_of(client.set_schema("namespace: 'docs'")), "namespace docs is not empty"},
      {create("name: 'a' commit_mode: 257"), "unknown commit_mode 257"},
      {create("name: 'a' commit_mode: -1"), "unknown commit_mode -1"},
      {create("name: 'a' commit_mode: 2"), "commit mode s3 requires an object store"},
      {create("name: 'a' analyzer_version: 1"), "unknown analyzer_version 1 (supported: "},
      {create(""), "namespace name must be 1..=256 bytes"},
      {create("name: 'a' proto_source: 'oops'"), "schema: "},
      {create("name: 'a'"), "namespace a already exists"},
      {status_of(client.delete_namespace("name: 'a'")), "DeleteNamespace requires confirm: true"},
      {status_of(client.branch_namespace("source: 'docs' branch_name: 'b'")),
       "branch requires an object store (--bucket)"},
  };
  for (const auto& [status, text] : invalid) {
    EXPECT_EQ(status.error_code(), StatusCode::INVALID_ARGUMENT) << text;
    EXPECT_THAT(status.error_message(), StartsWith(text));
  }

  // Some of these requests lack more than a namespace, such as a schema or a policy. The answer is
  // still NOT_FOUND, so the namespace is looked up first.
  for (const grpc::Status& status : {
           status_of(client.write("namespace: 'none' documents { doc_id: 'a' }")),
           status_of(client.query("namespace: 'none' terms: 'a'")),
           status_of(client.get_documents("namespace: 'none'")),
           status_of(client.export_documents("none")),
           status_of(client.set_schema("namespace: 'none'")),
           status_of(client.set_retention("namespace: 'none'")),
           status_of(client.namespace_stats("none")),
           status_of(client.delete_namespace("name: 'none' confirm: true")),
       }) {
    EXPECT_EQ(status.error_code(), StatusCode::NOT_FOUND);
    EXPECT_EQ(status.error_message(), "namespace none not found");
  }
}

TEST_F(MethodsTest, WhatCouldNeverBeSealedOrReadBackIsRefused) {
  // A namespace without documents has no established vector dimension, so no refusal below can
  // come from a mismatch with one.
  must(client.create_namespace("name: 'new'"));
  const auto with = [](const std::string& document) {
    return Given<v1::WriteRequest>("namespace: 'new' documents { doc_id: 'a' " + document + " }")
        .message;
  };
  // The first three are made too large below; the other three are refused for a value that is not
  // finite or for a key with a NUL byte, which the text form writes as \0.
  std::vector<v1::WriteRequest> requests = {with(""),
                                            with(""),
                                            with(""),
                                            with("vector: inf"),
                                            with("vector: nan"),
                                            with("fields { key: 'a\\0b' }")};
  for (int i = 0; i < 1 << 20; ++i) requests[0].add_documents()->set_doc_id("a");
  for (int i = 0; i < 1 << 16; ++i)
    (*requests[1].mutable_documents(0)->mutable_fields())[std::to_string(i)];
  // Resize fills the new places with 1, so only the length, 16,385, can be the reason for a
  // refusal.
  requests[2].mutable_documents(0)->mutable_vector()->Resize(16'385, 1);
  for (const v1::WriteRequest& request : requests)
    EXPECT_EQ(status_of(client.write(request)).error_code(), StatusCode::INVALID_ARGUMENT);

  must(client.write(
      "namespace: 'new' flush: true documents { doc_id: 'a' } documents { doc_id: 'b' }"));
  node.restart();
  // Just the 2 documents of the last write, in 1 segment, show that none of the refused requests
  // left anything behind.
  EXPECT_THAT(text_of(must(client.namespace_stats("new"))), HasSubstr("documents: 2 segments: 1"));
}

}  // namespace
}  // namespace korvel::tests
