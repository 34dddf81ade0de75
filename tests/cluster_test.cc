// Three nodes answer as one would, and say what is missing when some of them are lost.

#include "cluster.h"

#include <atomic>
#include <random>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gmock/gmock.h>

namespace korvel::tests {
namespace {

using testing::HasSubstr;

// A full cluster test namespace has 12 * 8 + 5 = 101 documents. The tail must stay smaller than a
// segment: at 8 documents it would be sealed, and `fill` would have no tail to leave.
constexpr int SEGMENTS = 12;
constexpr int SEGMENT_DOCS = 8;
constexpr int TAIL_DOCS = 5;
const std::string PUMPS = "namespace: 'docs' terms: ['pump', 'red']";

// The tail is the last.
int unit_of(const v1::Hit& hit) {
  // Positions begin at 1 and follow the order of writing, so 1 to 8 are unit 0, 9 is the first of
  // unit 1, and 97 to 101 give 12, the tail.
  return static_cast<int>(hit.doc_version().position() - 1) / SEGMENT_DOCS;
}

// Scores with all their digits, fields in order.
std::string text_of(const google::protobuf::RepeatedPtrField<v1::Hit>& hits) {
  std::string text;
  for (const v1::Hit& hit : hits) text += hit.DebugString() + "\n";
  return text;
}

class ClusterTest : public testing::Test {
 protected:
  // Writes one unit at a time, so that a segment holds just the documents of one unit. `unit_of`
  // and the receipt checks count on that.
  void fill(const std::string& name, int analyzer_version = 0) {
    must(writer_.client().create_namespace(
        fmt::format("name: '{}' commit_mode: 2 analyzer_version: {} proto_source: 'syntax = "
                    "\"proto3\"; message Doc {{ int64 year = 1; }}'",
                    name, analyzer_version)));
    for (int unit = 0; unit <= SEGMENTS; ++unit) {
      std::string request = fmt::format("namespace: '{}' flush: true", name);
      for (int i = 0; i < (unit < SEGMENTS ? SEGMENT_DOCS : TAIL_DOCS); ++i)
        request += document(unit, i);
      must(writer_.client().write(request));
      // A full unit leaves the tail when it is sealed, and the last unit stays there with its 5.
      // Without the wait, a seal might take documents of two units.
      ASSERT_TRUE(eventually([&] { return writer_.gauge("tail_docs") < SEGMENT_DOCS; }));
    }
    // Comes after the last write, because the other nodes see what was written when they restart.
    cluster_.spread();
  }

  // Every unit has a word of its own.
  std::string document(int unit, int i) {
    // Argument 0 stands in both the id and the text: unit 12 has 'd12-0' and the word 'only12'.
    // The compiler chooses the order in which the arguments draw random numbers, so the texts may
    // differ between compilers. The tests bear this, as they compare nodes with each other and not
    // with fixed texts.
    return fmt::format(
        R"( documents {{ doc_id: 'd{0}-{1}' text: 'only{0} {2}\n# Part {1}\n{3}\n## Notes\n{4}'
            fields {{ key: 'year' value: '{5}' }} fields {{ key: 'shelf' value: 's{6}' }} vector: [{7}, {8}, 1] }})",
        unit, i, sentence(), sentence(), sentence(), 2000 + random_() % 20, i % 3, random_() % 100,
        random_() % 100);
  }
  std::string sentence() {
    // "the" is listed three times among 16 words, which makes it the most frequent. A sentence has
    // two to six words.
    static constexpr const char* WORDS[] = {"the",  "the",  "the",     "pump",  "pumps", "red",
                                            "blue", "oil",  "leaking", "valve", "old",   "runs",
                                            "tank", "hose", "dry",     "seal"};
    std::string text;
    for (auto words = 2 + random_() % 5; words > 0; --words)
      text += fmt::format(" {}", WORDS[random_() % std::size(WORDS)]);
    return text + ".";
  }

  // A batch is never fanned out, and the writer holds everything.
  v1::QueryResponse answer_of_one_node(const std::string& request) {
    // `results(0)` refers into the response of the batch, so `auto` makes a copy that outlasts
    // this statement.
    const auto result = must(writer_.client().batch_query("queries {" + request + "}")).results(0);
    EXPECT_TRUE(result.has_response()) << result.DebugString();
    return result.response();
  }

  // On a busy machine a sound peer may miss a deadline, so it asks until the receipt is right.
  static v1::QueryResponse answer_dropping(uint32_t dropped, const Node& node,
                                           const std::string& request) {
    // Declared outside the lambda, so that the caller gets the very answer whose receipt was right
    // and not that of one more query. Hits without their documents are asked for again too.
    Answer<v1::QueryResponse> answer;
    EXPECT_TRUE(eventually([&] {
      answer = node.client().query(request);
      return answer && answer->receipt().segments_dropped() == dropped &&
             answer->receipt().hits_unmaterialized() == 0;
    }));
    return must(std::move(answer));
  }

  void expect_whole_answer(const Node& node, const std::string& request) {
    SCOPED_TRACE(request);
    const v1::QueryResponse expected = answer_of_one_node(request);
    // Two empty answers would be equal and prove nothing, so each query given here must match
    // something.
    EXPECT_GT(expected.hits_size(), 0);
    EXPECT_EQ(text_of(answer_dropping(0, node, request).hits()), text_of(expected.hits()));
  }

  // `ranking` has every match of the query. The hits must be its first `k` but for whole units, and
  // no more of those than the receipt admits.
  static void expect_honest(const v1::QueryResponse& answer, const v1::QueryResponse& ranking,
                            int k) {
    // Walks the ranking and the hits side by side. A unit without a single hit in the answer is
    // taken as lost, and its entries in the ranking are passed over; each other entry must be the
    // next hit, with the same score. Say the ranking's units are 3, 5, 3, 7 and k is 3: hits from
    // 3, 3, 7 are honest if the receipt admits at least one dropped segment, for unit 5.
    const v1::Receipt& receipt = answer.receipt();
    EXPECT_EQ(receipt.segments_total(), SEGMENTS + 1);
    // A segment is searched, skipped by its bloom filter or dropped, and counts once. The tail
    // counts as a segment, which makes 13.
    EXPECT_EQ(
        receipt.segments_searched() + receipt.segments_skipped_bloom() + receipt.segments_dropped(),
        SEGMENTS + 1);
    std::set<int> searched;
    for (const v1::Hit& hit : answer.hits()) searched.insert(unit_of(hit));
    std::set<int> passed_over;
    uint32_t bare = 0;
    int matched = 0;
    for (const v1::Hit& best : ranking.hits()) {
      // Stops before it looks at the next entry, so that a unit that ranks only behind the first k
      // isn't held against the answer.
      if (matched == k) break;
      if (!searched.contains(unit_of(best))) {
        passed_over.insert(unit_of(best));
        continue;
      }
      // Must end the check here, since the next line would read past the last hit.
      ASSERT_LT(matched, answer.hits_size());
      const v1::Hit& hit = answer.hits(matched++);
      EXPECT_EQ(hit.doc_version().position(), best.doc_version().position());
      EXPECT_EQ(hit.score(), best.score());
      // A hit whose document could not be fetched keeps its position and score but has no id.
      bare += hit.doc_id().empty();
    }
    EXPECT_EQ(matched, answer.hits_size());
    // Not an equality: a dropped segment may have had no match among the best.
    EXPECT_LE(passed_over.size(), receipt.segments_dropped());
    EXPECT_EQ(bare, receipt.hits_unmaterialized());
  }

  // The seal threshold is the size of a unit, so each full unit can become a segment. Without a
  // result cache a repeated query is worked out anew, also after a node was lost.
  Cluster cluster_{
      3,
      {.flags = {"--seal-threshold", std::to_string(SEGMENT_DOCS)},
       .settings = {{"write.seal_sweep_interval_ms", "0"}, {"query.result_cache_mb", "0"}}}};
  // These refer into the cluster's deque, so they must be declared after it. They stay valid
  // through kills and starts, which act on the same Node objects.
  Node& writer_ = cluster_.writer();
  Node& second_ = cluster_.nodes()[1];
  Node& third_ = cluster_.nodes()[2];
  // A fixed seed, for the same documents in each run of a build.
  std::mt19937 random_{7};
};

TEST_F(ClusterTest, EveryNodeGivesTheAnswersOfOneThatHoldsEverything) {
  fill("docs");
  // Each needs at least one hit, so 'nowhere', a word of no document, stands beside words that
  // occur. Years are int64 values, and '02003' has to find 2003.
  std::vector<std::string> queries = {
      "terms: ['pump', 'red']",
      "terms: ['pump', 'red', 'pump'] score_mode: 1 k: 25",
      "terms: ['the', 'oil', 'nowhere'] k: 200 omit_fields: true",
      "terms: ['red', 'pump'] selection: 2",
      "terms: ['red', 'oil'] selection: 4",
      R"(query: '[word="red"] []{0,3} [word="pump"]')",
      R"(query: '[word="pum.*"]')",
      R"(query: '"red pump" valve -oil' dialect: 2)",
      "query: 'the nowhere' dialect: 2",
      "terms: 'pump' filters { field: 'shelf' value: 's1' }",
      "query: 'pump' dialect: 2 ranges { field: 'year' lower: '2005' upper: '2012' "
      "lower_inclusive: true }",
      "vector: [3, 90, 1] k: 40",
      "vector: [3, 90, 1] filters { field: 'year' value: '02003' }",
      "terms: ['only12', 'oil'] sparse: true",
      "terms: ['pump', 'red'] vector: [50, 2, 1] k: 30",
      "query: 'valve' dialect: 2 vector: [50, 2, 1] fusion: 2",
      "terms: 'hose' sparse: true vector: [50, 2, 1] fusion: 3",
  };
  // Words that only other nodes have, the last one in the tail.
  for (int unit = 0; unit <= SEGMENTS; ++unit)
    queries.push_back(fmt::format("query: 'only{} pump' dialect: 2", unit));
  for (const Node& node : cluster_.nodes()) {
    for (const std::string& query : queries)
      expect_whole_answer(node, "namespace: 'docs' " + query);
  }
  // Read after all queries, when each node must have done a part of the work for some answer.
  for (const Node& node : cluster_.nodes()) EXPECT_GT(node.counter("exec_work_total"), 0u);
  // Which node is asked for statistics and documents depends on the placement.
  for (const char* name : {"exec_work_response_bytes_total", "exec_stats_total",
                           "materialize_docs_total", "materialize_docs_documents_total"}) {
    EXPECT_GT(writer_.counter(name) + second_.counter(name) + third_.counter(name), 0u) << name;
  }
  // Queries must not make a node fetch segments beyond its share.
  for (const Node* node : {&second_, &third_}) {
    EXPECT_EQ(node->gauge("segments_resident"), node->gauge("segments_owned"));
  }
  // At 24 both nodes would own all 12 segments, and nothing would be shared out.
  EXPECT_LT(second_.gauge("segments_owned") + third_.gauge("segments_owned"), 2 * SEGMENTS);
}

TEST_F(ClusterTest, WordsAreStemmedAlikeOnEveryNode) {
  // The texts have "pump", "pumps" and "leaking" but neither "pumping" nor "leaks", so there are
  // hits only if the query and the documents are stemmed alike.
  fill("stems", 3);
  for (const Node& node : cluster_.nodes()) {
    expect_whole_answer(node, "namespace: 'stems' terms: ['pumping', 'leaks']");
    expect_whole_answer(node, "namespace: 'stems' query: 'running valves' dialect: 2");
  }
}

TEST_F(ClusterTest, TheReceiptSaysWhatLostNodesTakeAlong) {
  fill("docs");
  // 1000 is more than the 101 documents, so this ranking has every match, as `expect_honest`
  // requires. It is taken while the writer still runs.
  const v1::QueryResponse ranking = answer_of_one_node(PUMPS + " k: 1000");
  second_.kill();
  // The loss of one query node costs nothing, since the writer holds all segments.
  for (const Node* node : {&writer_, &third_}) expect_whole_answer(*node, PUMPS);
  second_.start();

  // The tail is on the writer alone. Without it one unit is dropped, and no hit may come from
  // there.
  writer_.kill();
  for (int repeat = 0; repeat < 2; ++repeat) {
    const v1::QueryResponse answer = answer_dropping(1, third_, PUMPS + " k: 1000");
    expect_honest(answer, ranking, 1000);
    for (const v1::Hit& hit : answer.hits()) EXPECT_NE(unit_of(hit), SEGMENTS);
  }

  // The last node fetches what only the other two held.
  const auto foreign = static_cast<uint32_t>(SEGMENTS - third_.gauge("segments_owned"));
  // `foreign` is read before this kill, since the last node may own more afterwards.
  second_.kill();
  // The first query may come before anything was fetched. If the node owned 7 segments, 5 are
  // foreign, and with the tail up to 6 may be dropped. Later only the tail may be missing.
  const v1::QueryResponse partial = must(third_.client().query(PUMPS));
  expect_honest(partial, ranking, 10);
  EXPECT_LE(partial.receipt().segments_dropped(), foreign + 1);
  expect_honest(answer_dropping(1, third_, PUMPS), ranking, 10);

  // Brings the tail back; the second node stays down and isn't needed.
  writer_.start();
  expect_whole_answer(third_, PUMPS);
}

TEST_F(ClusterTest, AnswersStayHonestWhileNodesAreKilledAndPaused) {
  fill("docs");
  const v1::QueryResponse ranking = answer_of_one_node(PUMPS + " k: 1000");
  // Another seed in each run varies the victims and the pauses, and the trace names it when a
  // check fails. It is set after `fill`, so the documents remain those of the fixed seed.
  const auto seed = std::random_device()();
  SCOPED_TRACE(seed);
  random_.seed(seed);

  std::atomic<uint64_t> asked = 0;
  const auto keep_asking = [&](const std::stop_token& stop) {
    // All callers ask the third node, which is never a victim, so a broken connection to it is no
    // excuse for an error.
    while (!stop.stop_requested()) {
      // A word that changes no score, and whose statistics are not cached.
      const auto answer = third_.client().query(fmt::format("{} terms: 'w{}'", PUMPS, ++asked));
      if (answer) {
        expect_honest(*answer, ranking, 10);
      } else {
        // A node that can't get the statistics may refuse, as scores without them would differ. No
        // other error is accepted.
        EXPECT_THAT(answer.error().message(), HasSubstr("statistics"));
      }
    }
  };
  // `asked` counts queries as they begin, not as they end. The random sleep of less than 3 ms
  // moves the next step to varying points within the running queries.
  const auto let_queries_run = [&](uint64_t count) {
    const uint64_t goal = asked + count;
    EXPECT_TRUE(eventually([&] { return asked >= goal; }));
    std::this_thread::sleep_for(std::chrono::microseconds(random_() % 3000));
  };
  {
    // The scope ends the threads: a jthread asks its function to stop and joins it. That has to
    // happen before the last check and while `ranking` and `asked` still exist.
    const std::jthread callers[] = {std::jthread(keep_asking), std::jthread(keep_asking),
                                    std::jthread(keep_asking)};
    for (int round = 0; round < 4; ++round) {
      Node& victim = cluster_.nodes()[random_() % 2];
      // The first round pauses its victim, which goes on later with the state it had; the others
      // kill it, and it starts anew.
      const bool pauses = round == 0;
      let_queries_run(5);
      pauses ? victim.process().pause() : victim.kill();
      // Three callers and four new queries: one caller must have begun two, so at least one query
      // has begun and ended since the victim was stopped.
      let_queries_run(std::size(callers) + 1);
      pauses ? victim.process().resume() : victim.start();
    }
  }
  // No loss may leave a trace once all nodes are back.
  for (const Node& node : cluster_.nodes()) expect_whole_answer(node, PUMPS);
}

TEST_F(ClusterTest, APausedNodeIsUnreachableAndOthersTakeItsShare) {
  fill("docs");
  // Asked before the pause, as a paused node can't tell its id.
  const std::string paused = must(second_.client().health()).node_id();
  second_.process().pause();
  expect_whole_answer(writer_, PUMPS);
  admin::v1::ClusterStatsResponse report;
  // An assertion, since the next line reads the first entry of the list.
  ASSERT_TRUE(eventually([&] {
    report = must(writer_.client().cluster_stats());
    return report.unreachable_size() == 1;
  }));
  EXPECT_EQ(report.unreachable(0), paused);
  // The paused node is still listed, because its last heartbeat counts for five minutes; only the
  // attempt to reach it tells the difference.
  EXPECT_EQ(report.nodes_size(), 3);
  for (const auto& node : report.nodes()) EXPECT_EQ(node.reachable(), node.node_id() != paused);
}

}  // namespace
}  // namespace korvel::tests
