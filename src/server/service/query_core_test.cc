/*
 * Drives the query path against real engines, from the model legs through the cache to the hits
 * and the error texts. A small fixture with two sealed documents and one in the tail serves most
 * tests; one subclass adds tiny lookup models, and another fixture sets up a writer and a reader
 * on one bucket. Expected orders follow from the few words and the two-dimensional vectors of the
 * documents, so changing a document can shift results in several tests.
 */
#include "server/service/query_core.h"

#include <map>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "model/testing/sample_models.h"
#include "server/bucket/membership.h"
#include "server/common/engine_call.h"
#include "server/common/server_metrics.h"
#include "server/fanout/query_coordinator.h"
#include "server/query/result_cache.h"
#include "server/service/model_host.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "storage/database/range_scan.h"

namespace korvel::server::service {
namespace {

using ::testing::ElementsAre;
using ::testing::Field;
using ::testing::HasSubstr;
using ::testing::Key;

// Matches d1 and d2 but not d3. Tests copy it and change single fields, which makes a query with a
// cache key of its own or one that isn't cached.
const QueryParams PUMP{.namespace_name = "docs", .query = R"([word="pump"])"};

// The coordinator is made anew for each call, so whatever one call leaves for the next is kept by
// the engine.
CallResult<QueryOutcome> ask_node(Engine& engine, const ModelHost& models,
                                  const QueryParams& params) {
  fanout::QueryCoordinator coordinator(engine);
  return run_query(engine, models, coordinator, params);
}

// d1 and d2 are sealed, d3 is in the tail.
class QueryCoreTest : public ::testing::Test {
 protected:
  // The seal must come between d2 and d3, since it is what splits the documents into segment and
  // tail. The last braces are the vectors, which give the namespace its dimension of 2.
  QueryCoreTest() {
    engine_.create("docs");
    write({"d1", "The red pump leaks oil.", {}, {0, 1}});
    write({"d2", "A blue pump stands beside an old pump.", {}, {1, 1}});
    engine_.seal_all("docs");
    write({"d3", "Nothing to see here.", {}, {1, 0}});
  }

  void write(NewDocument document) {
    must(engine_->write({.namespace_name = "docs", .documents = {std::move(document)}}));
  }
  CallResult<QueryOutcome> ask(const QueryParams& params) {
    return ask_node(*engine_, models_, params);
  }
  bool is_served_from_cache(const QueryParams& params) {
    return ask(params).value().receipt.served_from_cache;
  }

  // Runs `check` while the sealed segment lacks that lane.
  void without_lane(const peladb::ColumnFamilyRef& family, base::FunctionRef<void()> check) {
    storage::StorageDb& db = engine_->storage();
    // The fixture seals once, so the first sealed segment is the only one.
    const storage::SegmentRef segment = engine_.view("docs")->sealed()[0].record.segment;
    // Keys and values are copied out first: removal starts after the scan has gone through the
    // range, and the copies are needed to restore it.
    std::map<std::string, std::string> entries;
    auto scan = storage::scan_range(db, family, storage::keys::segment_range(segment));
    for (; scan.valid(); scan.next()) entries.emplace(scan.key(), scan.value());
    // An ASSERT returns from this helper only, so the test itself would go on after a failure
    // here.
    for (const auto& [key, value] : entries) ASSERT_TRUE(db.remove(family, key));
    // Drops what is held of the segment in memory; otherwise the query could be answered without
    // noticing the missing entries.
    db.evict_segment(segment);
    check();
    // Restored after the check, so that the rest of the test finds the segment whole.
    for (const auto& [key, value] : entries) ASSERT_TRUE(db.write(family, key, value));
  }

  TestEngine engine_;
  // Has no model slots by default, which is why queries that need an embedder or a reranker are
  // refused in this fixture.
  ModelHost models_;
};

// Asks the same query twice, then once with explain, then once more after a write. Only the second
// answer may come from the cache.
TEST_F(QueryCoreTest, RepeatsAnAnswerUntilTheNamespaceChanges) {
  const QueryOutcome first = ask(PUMP).value();
  ASSERT_EQ(first.hits.size(), 2u);
  EXPECT_NEAR(first.hits[0].score, 0.5792, 1e-4);
  EXPECT_FALSE(first.receipt.served_from_cache);
  const QueryOutcome second = ask(PUMP).value();
  EXPECT_TRUE(second.receipt.served_from_cache);
  EXPECT_EQ(second.hits, first.hits);

  // An explained query goes past the cache but reports on it: the single entry it counts is the
  // first answer, so neither the second ask nor this one added any.
  QueryParams explained = PUMP;
  explained.explain = true;
  EXPECT_THAT(
      ask(explained).value().receipt.explain->cache_hits,
      ElementsAre(Key("lane_bytes"), Key("lane_segments"), Key("lane_hits"), Key("lane_reads"),
                  Key("lane_evictions"), std::pair<std::string, uint64_t>("result_entries", 1),
                  Key("result_bytes"), Key("result_budget")));
  // Three asks so far count as queries, the cached one included; only that one counts as cached.
  EXPECT_EQ(engine_->metrics().queries_total.value(), 3u);
  EXPECT_EQ(engine_->metrics().queries_cached_total.value(), 1u);

  // The write gives the namespace a new view, so the old entry no longer matches and d4 joins d1
  // and d2.
  write({"d4", "One more pump."});
  EXPECT_EQ(ask(PUMP).value().hits.size(), 3u);
}

// Each round deletes and remakes the namespace under the same name and asks the same query. In the
// second round the answer "first" has already been cached, so a key that confused the two
// namespaces would bring it back.
TEST_F(QueryCoreTest, ANamespaceMadeAgainHasNoneOfTheOldAnswers) {
  for (const std::string id : {"first", "second"}) {
    ASSERT_TRUE(engine_->delete_namespace("docs", true));
    engine_.create("docs");
    write({id, "pump"});
    EXPECT_THAT(ask(PUMP).value().hits, ElementsAre(Field(&MaterializedHit::doc_id, id)));
  }
}

TEST_F(QueryCoreTest, CachesNeitherAPartialAnswerNorAFailure) {
  // Without its statistics the segment is dropped and the query still succeeds. Asking again must
  // run again, as an incomplete receipt keeps the answer out of the cache.
  without_lane(engine_->storage().cf().t_stat, [&] {
    EXPECT_EQ(ask(PUMP).value().receipt.segments_dropped, 1u);
    EXPECT_FALSE(is_served_from_cache(PUMP));
  });
  // Without the documents the query fails as a whole, and a failure leaves run_query before the
  // insert.
  without_lane(engine_->storage().cf().d_doc, [&] { EXPECT_FALSE(ask(PUMP)); });
  EXPECT_EQ(engine_->result_cache().stats()->entries, 0u);
  // With the entries back, the same query finds both documents and is cached as usual, so the
  // earlier asks left no trace.
  EXPECT_EQ(ask(PUMP).value().hits.size(), 2u);
  EXPECT_TRUE(is_served_from_cache(PUMP));
}

TEST_F(QueryCoreTest, AFullGateRefusesRunsButNotCachedAnswersOrIdStreams) {
  // Puts the answer into the cache while permits are still to be had.
  ASSERT_TRUE(ask(PUMP));
  // Takes permits until none is left and holds them to the end of the test.
  std::vector<EngineCallPermit> permits;
  while (auto permit = EngineCallPermit::take()) permits.push_back(*std::move(permit));
  EXPECT_TRUE(is_served_from_cache(PUMP));
  // This query has not been asked before, so it needs a run, and with no live peers the run needs
  // a permit.
  EXPECT_EQ(ask({.namespace_name = "docs", .terms = {"oil"}}).error().error_code(),
            grpc::StatusCode::UNAVAILABLE);
  EXPECT_TRUE(stream_query(*engine_, PUMP, [](std::vector<IdScore>) { return true; }));
}

TEST_F(QueryCoreTest, IdsComeInTheOrderThatIsReported) {
  // The bars show how often the sink was called. With k = 1 the order asked for doesn't change the
  // choice: d2 is the best by score, though d1 comes first by docno. With k = 0 all matches come
  // in docno order, and the second of the two calls brings no pairs.
  const struct {
    uint64_t k;
    IdOrder asked;
    IdOrder reported;
    std::string ids;  // a bar ends each list
  } cases[] = {
      {5, IdOrder::Unspecified, IdOrder::ScoreDescending, "d2 d1 |"},
      {5, IdOrder::DocnoAscending, IdOrder::DocnoAscending, "d1 d2 |"},
      {1, IdOrder::DocnoAscending, IdOrder::DocnoAscending, "d2 |"},
      {0, IdOrder::Unspecified, IdOrder::DocnoAscending, "d1 d2 ||"},
  };
  for (const auto& test : cases) {
    QueryParams params = PUMP;
    params.k = test.k;
    params.id_order = test.asked;
    std::string ids;
    const auto outcome = stream_query(*engine_, params, [&](std::vector<IdScore> pairs) {
      for (const IdScore& pair : pairs) ids += pair.doc_id + " ";
      ids += "|";
      return true;
    });
    EXPECT_EQ(ids, test.ids);
    EXPECT_EQ(outcome.value().order, test.reported);
  }
}

// Each case states the code and a part of the message. Several requests have two things wrong,
// which fixes the order of the checks: a k over the limit is reported before the missing
// namespace.
TEST_F(QueryCoreTest, RefusesWithCodeAndText) {
  engine_.create("typed");
  // The schema declares only year, so in this namespace a range on year passes where a range on
  // other is refused. In docs, which has no schema, the range on year is already refused.
  ASSERT_TRUE(engine_->set_schema("typed", R"(syntax = "proto3"; message D { int64 year = 1; })"));
  using enum grpc::StatusCode;
  // The defaults suit the common case, so a row names a vector text or the ids-only path only
  // where it matters.
  const struct {
    QueryParams params;
    grpc::StatusCode code;
    std::string text;
    std::string vector_text = "";
    bool ids_only = false;
  } cases[] = {
      {{.namespace_name = "nowhere", .terms = {"a"}}, NOT_FOUND, "namespace nowhere not found"},
      {{.namespace_name = "nowhere", .k = 10'001},
       INVALID_ARGUMENT,
       "top-k exceeded: 10001 > 10000 (raise the setting `limits.max_top_k`)"},
      {{.terms = {"?!"}}, INVALID_ARGUMENT, "the query analyzed to zero terms"},
      {{.query = "pump AND", .lucene = true},
       INVALID_ARGUMENT,
       "expected a clause after the boolean operator\n  pump AND\n"},
      {{.query = "title:x", .lucene = true}, INTERNAL, "has no posting family"},
      {{.query = "-a", .lucene = true}, INTERNAL, "boolean query has only negative clauses"},
      {{.terms = {"unknown"}, .sparse = true}, INTERNAL, "): sparse search: query has no terms"},
      {{.vector = {1, 2, 3}},
       INVALID_ARGUMENT,
       "query vector dimension 3 does not match the namespace's 2"},
      {{.terms = {"a"}, .ranges = {{"year"}, {"other"}}},
       INVALID_ARGUMENT,
       "a range filter on year needs a schema: without a declared type there is no defensible "
       R"(order (lexicographically "10" < "9"))"},
      {{.namespace_name = "typed", .terms = {"a"}, .ranges = {{"year"}, {"other"}}},
       INVALID_ARGUMENT,
       "range on undeclared field other"},
      {{.namespace_name = "typed", .terms = {"a"}, .ranges = {{"year", "soon"}}},
       INVALID_ARGUMENT,
       "does not parse as int64"},
      {{.terms = {"a"}, .rerank_depth = 5},
       FAILED_PRECONDITION,
       "rerank_depth needs a rerank slot (model.rerank.artifact_dir on a --roles model node)"},
      {{.vector = {1, 0}}, INVALID_ARGUMENT, "vector and vector_text are mutually exclusive", "a"},
      {{}, INVALID_ARGUMENT, "vector_text needs an embed slot", "a"},
      {.params = {.namespace_name = "nowhere", .id_order = IdOrder::ScoreDescending},
       .code = INVALID_ARGUMENT,
       .text = "ids_only with k = 0 (unbounded) cannot be ordered by score",
       .ids_only = true},
      {.params = {.terms = {"a"}, .k = 10'001},
       .code = INVALID_ARGUMENT,
       .text = "top-k exceeded",
       .ids_only = true},
      {.params = {.vector = {1, 0}},
       .code = INVALID_ARGUMENT,
       .text = "the query analyzed to zero terms (ids_only is the lexical bulk path — QX-021; "
               "channel queries use Query/QueryStream)",
       .ids_only = true},
      {.params = {.query = "-a", .lucene = true},
       .code = INVALID_ARGUMENT,
       .text = "boolean query has only negative clauses",
       .ids_only = true},
  };
  for (const auto& test : cases) {
    QueryParams params = test.params;
    // An empty name stands for docs, so that most cases can leave it out.
    if (params.namespace_name.empty()) params.namespace_name = "docs";
    // The legs run first and may fill in the params, as run_query and stream_query expect. A
    // failure here is the result of a case that doesn't stream.
    grpc::Status status = status_of(apply_model_legs(models_, params, test.vector_text));
    if (test.ids_only) {
      const auto streamed = stream_query(*engine_, params, [](auto) { return true; });
      if (!streamed) status = into_status(streamed.error());
    } else if (status.ok()) {
      // Asked only when the legs succeeded, so their error isn't hidden by a later one.
      if (const auto outcome = ask(params); !outcome) status = outcome.error();
    }
    // The expected text is printed along with a failure, to tell which case it was.
    EXPECT_EQ(status.error_code(), test.code) << test.text;
    EXPECT_THAT(status.error_message(), HasSubstr(test.text));
  }
}

// Each model looks the words of its input up in a table.
class QueryCoreWithModelsTest : public QueryCoreTest {
 protected:
  QueryCoreWithModelsTest() {
    using namespace model::samples;
    // A word's place in the list is its row in the tables below: pump is 1, oil 2 and grease 3,
    // and all other words share row 0.
    const std::string words = word_tokenizer({"[UNK]", "pump", "oil", "grease"});
    // Oil and grease have the same vector, the one of d1, while pump has that of d3.
    const Table vectors = {{0, 0}, {1, 0}, {0, 1}, {0, 1}};
    // One row per input word and one column per output word. The row of grease gives 1 to oil and
    // 3 to grease itself, so a search for grease can also find oil.
    const Table related = {{0, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 1, 3}};
    // Writes one model directory under the test's temporary directory. All three models share the
    // tokenizer; the last number is the output size: 2 for the vectors, 4 for the words and 1 for
    // a score.
    const auto artifact = [&](const char* name, std::string graph, uint64_t dim) {
      return Artifact{std::move(graph), words, dim}.write(artifacts_.file(name));
    };
    // Replaces the empty host of the base class. In the rerank table pump is worth 1 and oil 5, so
    // d1 with one of each beats d2 with pump twice, the reverse of the plain text score.
    models_ = must(
        ModelHost::open({.embed_artifact_dir = artifact("embed", lookup_model(vectors), 2),
                         .embed_endpoint = "",
                         .sparse_artifact_dir = artifact("sparse", lookup_model(related), 4),
                         .rerank_artifact_dir = artifact("rerank", summing_model({0, 1, 5, 0}), 1),
                         .relevant_settings = "",
                         .model_role = true}));
  }

  // Goes the whole way, legs and query, and joins the document ids without a separator in the
  // order of the hits.
  std::string ids_of(QueryParams params, std::string_view vector_text = "") {
    params.namespace_name = "docs";
    EXPECT_TRUE(apply_model_legs(models_, params, vector_text));
    std::string ids;
    const QueryOutcome outcome = ask(params).value();
    for (const MaterializedHit& hit : outcome.hits) ids += hit.doc_id;
    return ids;
  }

  base::TempDir artifacts_;
};

TEST_F(QueryCoreWithModelsTest, ModelsMakeTheVectorAndTheSparseWeights) {
  // The text becomes {1, 0}: d3 has that very vector, d2 with {1, 1} lies halfway, and d1 with {0,
  // 1} is at a right angle. For grease the order turns round.
  EXPECT_EQ(ids_of({}, "pump"), "d3d2d1");
  EXPECT_EQ(ids_of({}, "grease"), "d1d2d3");
  // No document contains grease; d1 is found through the oil that the expansion adds.
  EXPECT_EQ(ids_of({.terms = {"grease"}, .sparse = true}), "d1");

  // Looks at the params themselves: grease is not added to the terms a second time, yet it is
  // among the weighted terms.
  QueryParams params{.terms = {"grease"}, .sparse = true};
  ASSERT_TRUE(apply_model_legs(models_, params, ""));
  EXPECT_THAT(params.terms, ElementsAre("grease", "oil"));
  EXPECT_THAT(*params.sparse_terms, ElementsAre(Field(&index::SparseTerm::term, "grease"),
                                                Field(&index::SparseTerm::term, "oil")));
}

TEST_F(QueryCoreWithModelsTest, RerankingLooksDeeperThanKAndAnswersWithK) {
  // The baseline: by text score d2 wins, as it has pump twice.
  EXPECT_EQ(ids_of({.terms = {"pump"}, .k = 1}), "d2");
  // Depth 20 lets d1 into the candidates although k is 1; the reranker puts it first and the
  // answer is cut back to one hit.
  EXPECT_EQ(ids_of({.terms = {"pump"}, .k = 1, .rerank_depth = 20}), "d1");
  EXPECT_EQ(ids_of({.terms = {"pump"}, .k = 2, .rerank_depth = 20}), "d1d2");
  // k = 0 stands for the default, which has room for both hits. Depth 1 reranks only the first,
  // d2, so d1 can't overtake it.
  EXPECT_EQ(ids_of({.terms = {"pump"}, .k = 0, .rerank_depth = 1}), "d2d1");
}

TEST_F(QueryCoreTest, ANodeWithoutTheRoleSaysWhichItHas) {
  EXPECT_TRUE(require_query_role(*engine_));
  // The roles are options of the engine, so it is restarted for the change to take hold.
  engine_.options().roles = {{"writer", "indexer"}};
  engine_.restart();
  const grpc::Status status = status_of(require_query_role(*engine_));
  EXPECT_EQ(status.error_code(), grpc::StatusCode::FAILED_PRECONDITION);
  // The message lists the node's own roles in quotes and says so when no query node is known to be
  // live.
  EXPECT_EQ(status.error_message(), R"(this node does not serve queries (roles: ["writer", )"
                                    R"("indexer"]); query nodes: none live)");
}

// One node writes and seals; another, which leaves the texts in the bucket, is asked.
class QueryCoreOnABucketTest : public BucketTest {
 protected:
  // The two engines share nothing but the clock and the object store, so the reader gets the
  // document through the bucket alone.
  QueryCoreOnABucketTest()
      : writer_(options("writer:1", "writer"), {clock_, store_}),
        reader_(options("reader:1", "query"), {clock_, store_}) {
    writer_.create("docs", CommitMode::S3);
    must(writer_->write({.namespace_name = "docs", .documents = {{"d1", "The red pump leaks."}}}));
    // Sealing puts the document into a segment, whose objects the test below takes out of the
    // bucket and puts back.
    writer_.seal_all("docs");
  }

  static EngineOptions options(std::string address, std::string role) {
    EngineOptions options = bucket_node_options(std::move(address));
    options.roles = {{std::move(role)}};
    // Set only for the query role, so the reader leaves the texts in the bucket.
    options.text_locality_bucket = options.roles.has(Roles::QUERY);
    return options;
  }

  TestEngine writer_;
  TestEngine reader_;
};

TEST_F(QueryCoreOnABucketTest, FetchesWhatItLacksAndRefusesToScoreWithoutIt) {
  // The objects are saved before they are removed, so that the same bytes can be put back later.
  std::map<std::string, std::string> objects;
  for (const std::string& key : keys_under("c/i/segments/")) objects[key] = must(store_->get(key));
  for (const auto& [key, bytes] : objects) must(store_->remove(key));
  // With the one segment out of reach the reader must fail; a score worked out without its
  // statistics would be wrong.
  EXPECT_EQ(ask_node(*reader_, {}, PUMP).error().error_message(),
            ServerError(ServerError::StatsUnpinned{"docs", 1, 0}).message());

  for (const auto& [key, bytes] : objects) put(key, bytes);
  clock_.advance(std::chrono::hours(1));
  const QueryOutcome outcome = ask_node(*reader_, {}, PUMP).value();
  // The passage ends before the full stop of the written text.
  EXPECT_EQ(outcome.hits.at(0).passages.at(0).text, "The red pump leaks");
  EXPECT_EQ(outcome.receipt.commit_mode, CommitMode::S3);
  // Shows that the segment is held here without its text, so the passage above had to be fetched
  // from the bucket.
  EXPECT_EQ(reader_->text_elided_segment_count(), 1u);

  // The next query asks for red rather than PUMP, whose answer is cached by now and would need no
  // read from the bucket.
  store_->fail_next("range c/i/segments/");
  EXPECT_THAT(
      ask_node(*reader_, {}, {.namespace_name = "docs", .terms = {"red"}}).error().error_message(),
      HasSubstr("bucket-side doc text: "));
}

TEST_F(QueryCoreOnABucketTest, ANodeWithoutTheRoleNamesThoseThatHaveIt) {
  clock_.advance(std::chrono::minutes(1));
  // Both nodes report themselves live at the same moment. Only the reader may be named, since the
  // writer lacks the query role.
  reader_->membership()->beat();
  writer_->membership()->beat();
  EXPECT_THAT(status_of(require_query_role(*writer_)).error_message(),
              HasSubstr("; query nodes: reader:1"));
  // A minute without a new beat is enough for the reader to stop counting as live.
  clock_.advance(std::chrono::minutes(1));
  EXPECT_THAT(status_of(require_query_role(*writer_)).error_message(),
              HasSubstr("; query nodes: none live"));
}

}  // namespace
}  // namespace korvel::server::service
