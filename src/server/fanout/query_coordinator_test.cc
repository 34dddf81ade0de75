/*
 * Runs a coordinator against real engines that share one store and one clock. Calls to peers are
 * made directly in the process, and a hook in between may change an answer or replace it by an
 * error. A typical test sets a hook, asks, and compares the hits with those that the writer finds
 * alone, and the receipt with the units that should have been lost. Complete answers are cached,
 * so a test that asks again changes k or the terms if it needs a fresh run. Other tests hand
 * requests straight to the peer's side, or take the wire decoding, the deadlines and the
 * statistics cache by themselves.
 */
#include "server/fanout/query_coordinator.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <random>

#include <gmock/gmock.h>

#include "base/hash.h"
#include "canonical/canonical_value.h"
#include "server/bucket/cas_state.h"
#include "server/bucket/membership.h"
#include "server/common/server_metrics.h"
#include "server/fanout/peer_work.h"
#include "server/fanout/peers.h"
#include "server/fanout/prepared_query.h"
#include "server/fanout/wire_plan.h"
#include "server/residency/residency.h"
#include "server/service/model_host.h"
#include "server/service/query_core.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server::fanout {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using wire::ExecuteWorkRequest;
using Work = PeerResult<wire::ExecuteWorkResponse>;
using Stats = PeerResult<wire::ResolveStatsResponse>;
using Documents = PeerResult<wire::MaterializeDocsResponse>;

// An unexpected value converts to the result of any of the three calls, so one constant serves all
// hooks.
const auto SILENCE = std::unexpected<std::string>("deadline");
// One word is given twice, so the tests that ask this also cover duplicate terms.
const QueryParams PUMP{.namespace_name = "docs", .terms = {"pump", "red", "pump"}};

// Real answers of real nodes, which a script may change on their way.
struct ScriptedPeers final : Peers {
  template <typename Response>
  static Reply<Response> reply(Result<Response> real, auto change) {
    // The node does its work here, when the call is made, and the reply merely hands out the
    // stored result. Hooks therefore run on the thread of the coordinator and in the order of its
    // calls, and need no lock.
    PeerResult<Response> answer = must(std::move(real));
    change(answer);
    return [answer](auto&) { return answer; };
  }

  Reply<wire::ExecuteWorkResponse> execute_work(const std::string& address,
                                                const ExecuteWorkRequest& request) override {
    // Recorded before the hook runs, so a hook that looks at the size of the list finds its own
    // request counted already.
    work_requests.push_back(request);
    return reply(exec_service::execute_work(**nodes.at(address), schemas, request),
                 [&](Work& answer) { on_work(request, answer); });
  }
  Reply<wire::ResolveStatsResponse> resolve_stats(
      const std::string& address, const wire::ResolveStatsRequest& request) override {
    return reply(exec_service::resolve_stats(**nodes.at(address), request), on_stats);
  }
  Reply<wire::MaterializeDocsResponse> materialize_docs(
      const std::string& address, const wire::MaterializeDocsRequest& request) override {
    return reply(exec_service::materialize_docs(**nodes.at(address), request), on_documents);
  }

  std::map<std::string, TestEngine*> nodes;
  wire::SchemaCache schemas;
  std::vector<ExecuteWorkRequest> work_requests;
  std::function<void(const ExecuteWorkRequest&, Work&)> on_work = [](auto&, auto&) {};
  std::function<void(Stats&)> on_stats = [](auto&) {};
  std::function<void(Documents&)> on_documents = [](auto&) {};
};

// Three segments of two documents and a tail of one. The writer and the reader hold all segments,
// and the node that is asked none.
class FanOutTest : public BucketTest {
 protected:
  FanOutTest() {
    // Has to be filled first, since beat() goes through this map. The keys are the addresses under
    // which the nodes were started, by which a scripted call finds its engine.
    peers_->nodes = {{"writer", &writer_}, {"reader", &reader_}, {"asked", &asked_}};
    beat();
    clock_.advance(writer_->options().heartbeat_interval);
    writer_.create("docs", CommitMode::S3);
    must(writer_->set_schema("docs", "syntax = 'proto3'; message Doc { int64 year = 1; }"));
    for (int segment = 0; segment < 3; ++segment) add_segment();
    // Written after the last seal, so this document stays in the tail.
    write("tail", "# Fresh\nA red pump.");
    // Comes last, so that the node starts with all three segments in sight.
    restart_asked_node();
  }

  TestEngine start(std::string address, uint64_t capacity_bytes = 0) {
    EngineOptions options = bucket_node_options(std::move(address));
    options.replication_factor = 0;
    options.cache_capacity_bytes = capacity_bytes;
    return TestEngine(std::move(options), {clock_, store_});
  }
  void beat() {
    for (int pass = 0; pass < 2; ++pass) {  // the second shows each node the heartbeats of all
      for (const auto& [address, node] : peers_->nodes) (*node)->membership()->beat();
    }
  }
  // The counter gives each document a vector of its own, {1, 1}, {1, 2} and so on. All have two
  // components, which is the dimension that the refusal tests quote, and the year 2001, which the
  // filter of rich_ wants.
  void write(std::string id, std::string text) {
    must(writer_->write(
        {"docs", {{std::move(id), std::move(text), {{"year", "2001"}}, {1, ++written_}}}}));
  }
  // The ids repeat from segment to segment, but each write makes a version with an identity of its
  // own. Three segments thus give six hits for "pump", and the tail a seventh.
  void add_segment() {
    write("red", "# Pumps\n## Red\nThe red pump leaks.");
    write("blue", "A blue pump.");
    writer_.seal_all("docs");
  }
  // Also waits for the segments that earlier queries have missed.
  void restart_coordinator(TestEngine& node) {
    node_ = &*node;
    // Replaces the old coordinator and with it the cache of statistics, so the next query has to
    // resolve them again.
    coordinator_.emplace(*node, peers_);
  }
  // With its capacity, a start shows it all segments and fetches none.
  void restart_asked_node() {
    // The coordinator refers to its engine, so it must be gone before the engine is restarted.
    coordinator_.reset();
    asked_.restart();
    restart_coordinator(asked_);
  }

  // Goes through the service as a client's query does, and so through the cache of answers too.
  CallResult<QueryOutcome> ask(const QueryParams& params = PUMP) {
    return service::run_query(*node_, {}, *coordinator_, params);
  }
  // The yardstick for distributed answers: a plain local run on the writer, which calls no peers
  // and is untouched by the hooks.
  std::vector<MaterializedHit> hits_of_one_node(const QueryParams& params = PUMP) {
    return must(run::run_local(service::run_context(*writer_), *writer_.view("docs"), params)).hits;
  }
  // A query that is answered after all yields a text that matches no expected refusal, so the test
  // fails with a readable difference.
  std::string refusal_of(const QueryParams& params) {
    const CallResult<QueryOutcome> outcome = ask(params);
    return outcome ? "answered" : outcome.error().error_message();
  }

  TestEngine writer_ = start("writer");
  TestEngine reader_ = start("reader");
  TestEngine asked_ = start("asked", 1 << 30);
  const std::shared_ptr<ScriptedPeers> peers_ = std::make_shared<ScriptedPeers>();
  Engine* node_ = nullptr;
  // Declared after the engines and thus destroyed before them, as a coordinator must not outlive
  // its engine.
  std::optional<QueryCoordinator> coordinator_;
  float written_ = 0;
};

TEST_F(FanOutTest, WhatOnePeerLeavesOutGoesToTheNextOrIsCounted) {
  constexpr int ALWAYS = 100;
  // Clears the answer first, so the refusal comes without any outcomes.
  const auto refuse = [](int32_t reason) {
    return [reason](Work& answer) {
      answer->Clear();
      answer->set_refusal(reason);
    };
  };
  const auto silence = [](Work& answer) { answer = SILENCE; };
  const auto omit = [](Work& answer) { answer->clear_outcomes(); };
  // Turns the first outcome into a failure of the same unit. The unit is still mentioned, unlike
  // with omit, where the peer says nothing about it.
  const auto fail = [](Work& answer) {
    answer->add_failures()->set_unit(answer->outcomes(0).unit());
    answer->mutable_outcomes()->DeleteSubrange(0, 1);
  };
  // Adds a second outcome for a unit that was asked for, an unknown unit of the right length, and
  // two whose length is wrong. With a score of 1000, a hit taken from one of them would upset the
  // ranking and show up in the comparison.
  const auto add_foreign = [](Work& answer) {
    const wire::UnitOutcome real = answer->outcomes(0);
    for (const std::string& unit :
         {real.unit(), std::string(32, 'x'), std::string("x"), std::string()}) {
      wire::UnitOutcome& foreign = *answer->add_outcomes();
      foreign.set_unit(unit);
      foreign.add_hits()->set_score(1000);
    }
  };
  // A tail that is silent or unmentioned once is still found on a further request, so nothing is
  // dropped. One failure, or one refusal by the lease's holder, settles it and costs 1. When all
  // peers leave out the segments each time, 3 are dropped and the tail remains.
  const struct {
    const char* name;
    bool of_tail;  // else of segments
    int times;
    std::function<void(Work&)> change;
    uint32_t dropped;
  } cases[] = {
      {"silence", false, 1, silence, 0},
      {"refusal", false, 1, refuse(wire::WORK_UNKNOWN_NAMESPACE), 0},
      {"unmentioned units", false, 1, omit, 0},
      {"a failed unit", false, 1, fail, 0},
      {"foreign units", false, ALWAYS, add_foreign, 0},
      {"foreign units beside the tail", true, ALWAYS, add_foreign, 0},
      {"a tail that is late once", true, 1, silence, 0},
      {"a tail that is late twice", true, 2, silence, 1},
      {"an unmentioned tail", true, 1, omit, 0},
      {"a failed tail", true, 1, fail, 1},
      {"a tail refused by the lease's holder", true, 1, refuse(wire::WORK_NOT_WRITER_TAIL), 1},
      {"nobody has the segments", false, ALWAYS, omit, 3},
  };
  QueryParams params = PUMP;
  // Seven documents match, so the twelve cases, with k from 11 to 22, have the same full answer
  // and differ only in their cache entry.
  params.k = 10;
  for (const auto& [name, of_tail, times, change, dropped] : cases) {
    SCOPED_TRACE(name);
    ++params.k;  // past the cache
    int left = times;
    peers_->on_work = [&](const ExecuteWorkRequest& request, Work& answer) {
      // The order of the two conditions matters: a request of the other kind must not use up one
      // of the changes.
      if (request.include_tail() == of_tail && left-- > 0) change(answer);
    };
    std::vector<MaterializedHit> expected = hits_of_one_node();
    // With dropped units the answer must lack either the tail's document alone or all but that
    // one. For a lost tail, of_tail is true and the hit called "tail" goes; for lost segments it
    // is false and the other six go.
    if (dropped != 0)
      std::erase_if(expected, [&](const auto& hit) { return (hit.doc_id == "tail") == of_tail; });

    const QueryOutcome outcome = ask(params).value();
    // Proves that a request of the wanted kind was sent and changed, since otherwise the case
    // would pass without testing anything.
    EXPECT_LT(left, times);
    EXPECT_EQ(outcome.hits, expected);
    EXPECT_EQ(outcome.receipt.segments_total, 4u);
    // Three segments and the tail make 4 units, so a lost tail leaves 3 searched, and three lost
    // segments leave 1.
    EXPECT_EQ(outcome.receipt.segments_searched, 4 - dropped);
    EXPECT_EQ(outcome.receipt.segments_dropped, dropped);
    // A complete answer is cached and serves the second query, while one with dropped units must
    // be worked out again.
    EXPECT_EQ(ask(params)->receipt.served_from_cache, dropped == 0);
  }
  peers_->on_work = [&](const ExecuteWorkRequest& request, Work& answer) {
    if (!request.include_tail()) omit(answer);
  };
  // Waits for the segments that the last case left unsearched. The node then reads them itself,
  // though its peers still omit them. The same k will do, because the incomplete answer was not
  // cached.
  restart_coordinator(asked_);
  EXPECT_EQ(ask(params)->hits, hits_of_one_node()) << "the orphans have been fetched";
}

TEST_F(FanOutTest, ATailThatAFormerWriterRefusesIsAskedOfTheNewOne) {
  clock_.advance(PAST_THE_LEASE);
  beat();
  ask({.namespace_name = "docs", .terms = {"blue"}}).value();  // learns who writes
  peers_->work_requests.clear();
  // Comes after the query above, so what the asked node has learned about the writer is out of
  // date by now.
  reader_.write("docs", {"newest"});
  const QueryOutcome outcome =
      ask({.namespace_name = "docs", .terms = {"newest", "fresh"}}).value();
  // One request goes to the former writer, which refuses it, and one to the new writer.
  EXPECT_EQ(std::ranges::count_if(peers_->work_requests, &ExecuteWorkRequest::include_tail), 2);
  // "fresh" is in the tail that the former writer left and "newest" in the document just written,
  // so the new writer has to serve both.
  EXPECT_EQ(outcome.hits.size(), 2u);
  EXPECT_TRUE(outcome.receipt.is_complete());
}

TEST_F(FanOutTest, ADeadWriterIsNotAskedAndOneThatHasJustJoinedIs) {
  QueryParams params = PUMP;
  params.k = 10;
  const auto tail_requests = [&] {
    return std::ranges::count_if(peers_->work_requests, &ExecuteWorkRequest::include_tail);
  };
  ask().value();  // learns who writes, and can't learn any more from now on
  // One millisecond beyond the span for which a heartbeat counts. Only the reader beats again, so
  // the writer drops out of the live nodes.
  clock_.advance(Membership::LIVE_INTERVALS * writer_->options().heartbeat_interval + 1ms);
  reader_->membership()->beat();
  store_->fail_next("get c/i/ns/docs/lease");
  peers_->work_requests.clear();
  const QueryOutcome without_writer = ask(params).value();
  EXPECT_EQ(tail_requests(), 0);
  EXPECT_EQ(without_writer.hits, hits_of_one_node(params)) << "its own copy of the tail serves";
  // The hits are complete, but receipt_of takes the tail off again, as the writer may have had
  // more than this copy.
  EXPECT_EQ(without_writer.receipt.segments_dropped, 1u);

  // The writer still sends no heartbeat. As it isn't among the members, find_writer can name it
  // only because its lease has not lapsed.
  write("newest", "A red pump.");
  clock_.advance(writer_->cas()->options().lease_time / 2);
  // The same k can be used again, since the answer before had a dropped unit and was not cached.
  const QueryOutcome whole = ask(params).value();
  EXPECT_EQ(tail_requests(), 1);
  EXPECT_EQ(whole.hits, hits_of_one_node(params));
  EXPECT_TRUE(whole.receipt.is_complete());
}

TEST_F(FanOutTest, TheFirstWriteAfterARestIsFoundAtOnce) {
  writer_.seal_all("docs");
  must(writer_->cas()->release_writer("docs"));
  // Lets the asked node see the segment just sealed and that the namespace is at rest.
  asked_->refresh_roots();
  QueryParams params = PUMP;
  params.k = 10;
  // This query meets a namespace that nobody writes. The next one must find the writer that has
  // come since, and not go by what was learned here.
  EXPECT_EQ(ask(params)->hits, hits_of_one_node(params));
  write("newest", "A red pump.");
  ++params.k;  // past the cache
  const QueryOutcome outcome = ask(params).value();
  EXPECT_EQ(outcome.hits, hits_of_one_node(params));
  EXPECT_TRUE(outcome.receipt.is_complete());
}

TEST_F(FanOutTest, ATailReadAfterAFailedLookupOfTheWriterCountsAsDropped) {
  // Without an answer from the store, find_writer can't tell who writes. It calls the writer out
  // of reach, and the tail is read on the asked node.
  store_->fail_next("get c/i/ns/docs/lease");
  const Receipt receipt = ask()->receipt;
  // All 4 units are searched, then the tail is taken off: 3 searched, and 4 - 3 = 1 dropped.
  EXPECT_EQ(receipt.segments_searched, 3u);
  EXPECT_EQ(receipt.segments_dropped, 1u);
}

TEST_F(FanOutTest, TheWriterReadsNoLeaseForItsTail) {
  ask().value();
  // Empties the record, so that only the requests of the next query are checked. That one asks for
  // another word, or the cache would answer it without any work.
  store_->take_requests();
  ask({.namespace_name = "docs", .terms = {"blue"}}).value();
  EXPECT_THAT(store_->take_requests(), IsEmpty());
}

TEST_F(FanOutTest, StatisticsComeFromAnyHolderOnceAndThenFromTheCache) {
  int calls = 0;
  peers_->on_stats = [&](Stats& answer) {
    // The first answer has one frequency too many for its first segment, so it can't be used and
    // another holder has to be asked. Each answer also ends with a copy of its first entry, which
    // must not count twice.
    if (calls++ == 0) answer->mutable_segments(0)->add_dfs(7);
    *answer->add_segments() = wire::SegmentStatsEntry(answer->segments(0));
  };
  EXPECT_EQ(ask()->hits, hits_of_one_node());
  // From here on no peer gives statistics. "red" was among the terms of the first query, so the
  // cache knows it for all three segments.
  peers_->on_stats = [](Stats& answer) { answer = SILENCE; };
  const QueryParams known{.namespace_name = "docs", .terms = {"red"}};
  EXPECT_EQ(ask(known)->hits, hits_of_one_node(known));

  const QueryParams unknown{.namespace_name = "docs", .terms = {"red", "blue"}};
  // "blue" has not been asked for before, so the cached figures of the three segments don't cover
  // the query.
  EXPECT_EQ(refusal_of(unknown), ServerError(ServerError::StatsUnresolved{"docs", 3}).message());
  // The refused query has had the three segments fetched, and the restart waits for them. The new
  // cache is empty and the peers are still silent, so the figures now come from the node's own
  // copies.
  restart_coordinator(asked_);
  EXPECT_EQ(ask(unknown)->hits, hits_of_one_node(unknown));
}

TEST_F(FanOutTest, ManySegmentsWithoutStatisticsAreNotFetched) {
  add_segment();
  add_segment();
  restart_asked_node();
  peers_->on_stats = [](Stats& answer) { answer = SILENCE; };
  // Three segments and two more make 5. Had the first attempt fetched them, the restart would have
  // waited for them and the second would be answered, as in the test before.
  for (int attempt = 0; attempt < 2; ++attempt) {
    EXPECT_EQ(refusal_of(PUMP), ServerError(ServerError::StatsUnresolved{"docs", 5}).message());
    restart_coordinator(asked_);
  }
}

TEST_F(FanOutTest, WhatANodeIsAboutToEvictIsSearchedIfNobodyElseHasIt) {
  asked_.options().replication_factor = 1;
  // With one byte allowed, whatever segment the node holds is too much, so a sweep has something
  // to queue.
  asked_.options().cache_capacity_bytes = 1;
  SharedView view;
  const auto queue_evictions = [&] {
    asked_->residency()->evict_sweep(std::vector{NamespaceSegments{"docs", view->sealed()}});
    return asked_->residency()->queued_for_eviction().size();
  };
  // Goes on until a sweep has queued at least one segment, since without that the test would not
  // reach its case.
  do {  // chance decides which segments are placed here
    add_segment();
    restart_asked_node();
    view = asked_.view("docs");
    asked_->residency()->hydrate_for_use({"docs", view->sealed()});
  } while (queue_evictions() == 0);

  // With silent peers, the first run ends in StatsUnresolved. run_distributed then keeps the
  // segments for use and prepares the query again, now with those that were queued.
  peers_->on_stats = [](Stats& answer) { answer = SILENCE; };
  EXPECT_EQ(ask()->hits, hits_of_one_node());
  // The keeping is not for good: a new sweep queues segments again.
  EXPECT_GT(queue_evictions(), 0u);

  wire::ResolveStatsRequest request;
  request.set_namespace_("docs");
  for (const SealedSegment& segment : view->sealed())
    request.add_sealed_units(std::string(segment.record.base_digest.view()));
  // The peer's side likewise gives figures for the queued segments, so another coordinator could
  // still use them.
  EXPECT_EQ(must(exec_service::resolve_stats(*asked_, request)).segments_size(),
            view->sealed().size());
}

TEST_F(FanOutTest, AWinnerThatNoHolderReadsIsShippedBareAndNotCached) {
  peers_->on_documents = [](Documents& answer) { answer->clear_docs(); };
  const QueryOutcome bare = ask().value();
  const std::vector<MaterializedHit> whole = hits_of_one_node();
  // Two documents in each of three segments. The tail's hit is not among them, as it comes with
  // its document id.
  EXPECT_EQ(bare.receipt.hits_unmaterialized, 6u);
  EXPECT_EQ(asked_->metrics().hits_unmaterialized_total.value(), 6u);
  ASSERT_EQ(bare.hits.size(), whole.size());
  for (size_t i = 0; i < whole.size(); ++i) {
    // A bare hit keeps what the search itself told, which is the identity and the heading path.
    // The document id of a sealed hit is empty, since it would have come with the document.
    EXPECT_EQ(bare.hits[i].identity, whole[i].identity);
    EXPECT_EQ(bare.hits[i].doc_id, whole[i].doc_id == "tail" ? "tail" : "");
    EXPECT_EQ(bare.hits[i].passages.at(0).heading_path, whole[i].passages.at(0).heading_path);
  }

  int calls = 0;
  peers_->on_documents = [&](Documents& answer) {
    if (calls++ == 0) answer = SILENCE;
  };
  // Had the bare answer been cached, it would come back here. Instead the documents are asked for
  // again, and when the first call fails, another holder provides them.
  EXPECT_EQ(ask()->hits, whole);
}

TEST_F(FanOutTest, ASealDuringTheQueryHidesNothingOnTheWriter) {
  restart_coordinator(writer_);
  const std::vector<MaterializedHit> before = hits_of_one_node();
  // Prepared by hand, so that the seal falls between taking the view and running the query. PUMP
  // lives long enough for the reference that the prepared query keeps.
  PreparedQuery prepared = must(prepare_query(*writer_, writer_.view("docs"), PUMP));
  writer_.seal_all("docs");
  EXPECT_EQ(must(coordinator_->run_distributed(std::move(prepared))).hits, before);
}

TEST_F(FanOutTest, ADocumentBothSealedAndInTheTailIsOneHit) {
  std::optional<wire::WireHit> sealed;
  peers_->on_work = [&](const ExecuteWorkRequest& request, Work& answer) {
    // A request for segments has to come before the one for the tail. Otherwise value() throws
    // below, and the test can't pass by accident.
    if (!request.include_tail()) sealed = answer->outcomes(0).hits(0);
    if (request.include_tail()) *answer->mutable_outcomes(0)->add_hits() = sealed.value();
  };
  EXPECT_EQ(ask()->hits, hits_of_one_node());
}

TEST_F(FanOutTest, LaterRoundsCarryTheFloorOfEarlierOnes) {
  QueryParams params = PUMP;
  params.k = 1;
  peers_->on_work = [&](auto&, Work& answer) {
    // Silences the very first request, so its units are left for a later round. By then the other
    // units have given a hit, and with k = 1 that is enough for a floor.
    if (peers_->work_requests.size() == 1) answer = SILENCE;
  };
  EXPECT_EQ(ask(params)->hits, hits_of_one_node(params));
  // The first request is sent before any hit is known and so can't carry a floor.
  EXPECT_FALSE(peers_->work_requests.front().has_theta0());
  EXPECT_TRUE(peers_->work_requests.back().has_theta0());
}

TEST_F(FanOutTest, AQueryThatEveryUnitWouldFailIsRefusedBeforeAnyCall) {
  // The vectors of the documents have two components, and this query has three.
  EXPECT_EQ(refusal_of({.namespace_name = "docs", .vector = {1, 2, 3}}),
            "query vector dimension 3 does not match the namespace's 2");
  EXPECT_THAT(refusal_of({.namespace_name = "docs", .query = "-pump", .lucene = true}),
              StartsWith("query plan"));
  EXPECT_THAT(refusal_of({.namespace_name = "docs", .terms = {"?"}}), HasSubstr("zero terms"));
  // A sparse query is not lowered by check_text, so this refusal has to come from another step,
  // such as the trial run on an empty unit.
  EXPECT_THAT(refusal_of({.namespace_name = "docs", .query = "[]", .sparse = true}),
              HasSubstr("worker failed"));
  EXPECT_THAT(refusal_of({.namespace_name = "docs",
                          .terms = {"pump"},
                          .k = 10'001,
                          .selection = coordinator::SelectionKind::Phrase}),
              HasSubstr("10001 > 10000"));
  // The list holds requests for work alone, so this shows that no unit was searched for a refused
  // query.
  EXPECT_THAT(peers_->work_requests, IsEmpty());
}

TEST_F(FanOutTest, AWrongVectorIsRefusedByANodeThatFetchedItsSegmentsAfterItsView) {
  writer_.seal_all("docs");
  restart_coordinator(reader_);
  // Makes sure that the case is met: if the view knew the dimension, known_vector_dim would return
  // it and look into no segment.
  ASSERT_FALSE(reader_.view("docs")->vector_dim);
  EXPECT_EQ(refusal_of({.namespace_name = "docs", .vector = {1, 2, 3}}),
            "query vector dimension 3 does not match the namespace's 2");
}

TEST_F(FanOutTest, ExplainGivesTheFourPhases) {
  QueryParams params = PUMP;
  params.explain = true;
  using testing::Key;
  // The order counts too, and is that in which run() ends its phases.
  EXPECT_THAT(ask(params)->receipt.explain.value().phase_us,
              testing::ElementsAre(Key("stats"), Key("exec"), Key("merge"), Key("materialize")));
}

// The peer's side, with requests that no sound coordinator sends.
class PeerWorkTest : public FanOutTest {
 protected:
  // For all units.
  ExecuteWorkRequest request_of(const QueryParams& params) {
    ask(params).value();
    // The last request of a query is the one for the tail. With the three segments added it names
    // 4 units, as AUnitFailsByItself counts.
    ExecuteWorkRequest request = peers_->work_requests.back();
    for (const SealedSegment& segment : writer_.view("docs")->sealed()) {
      request.add_sealed_units(std::string(segment.record.base_digest.view()));
    }
    return request;
  }
  Result<wire::ExecuteWorkResponse> execute(const ExecuteWorkRequest& request) {
    return exec_service::execute_work(*writer_, peers_->schemas, request);
  }

  // Fills many parts of a plan at once: a query tree with a pattern, a filter, a range and a
  // vector of the right dimension. "red pump" matches the pattern, and the year 2001 meets both
  // filter and range.
  const QueryParams rich_{.namespace_name = "docs",
                          .query = R"([word="red"] []{0,2} [word="pu.*"])",
                          .filters = {{"year", "2001"}},
                          .ranges = {{.field = "year", .lower = "2000"}},
                          .vector = {1, 2}};
};

TEST_F(PeerWorkTest, SaysWhatIsWrongWithARequest) {
  using Request = ExecuteWorkRequest;
  const std::pair<void (*)(Request&), const char*> cases[] = {
      {[](Request& r) { r.clear_plan(); }, "ExecuteWorkRequest without a plan"},
      {[](Request& r) { r.clear_stats(); }, "ExecuteWorkRequest without stats"},
      {[](Request& r) { r.mutable_stats()->add_dfs(1); },
       "wire stats: terms and dfs disagree in length"},
      {[](Request& r) { r.add_sealed_units("short"); }, "sealed unit digest is not 32 bytes"},
      {[](Request& r) { *r.mutable_plan()->mutable_dsl_canonical() += "x"; },
       "wire DSL canonical bytes: 1 trailing byte(s) after value"},
      {[](Request& r) { r.mutable_plan()->set_dsl_canonical(must(canonical::encode({true}))); },
       "wire DSL decode: "},
      {[](Request& r) { r.mutable_plan()->mutable_dsl_digest()->pop_back(); },
       "wire DSL digest does not match the decoded tree"},
      {[](Request& r) { r.mutable_plan()->set_schema_descriptor("x"); }, "wire schema: "},
      {[](Request& r) { r.mutable_plan()->clear_schema_descriptor(); }, "needs a schema"},
      {[](Request& r) { r.mutable_plan()->mutable_selection()->set_kind(5); },
       "unknown wire selection kind 5"},
      {[](Request& r) { r.mutable_plan()->set_mode(0); }, "unknown wire score mode 0"},
  };
  // Each case damages one part of a fresh copy, so the text must come from that damage alone.
  // Several cases need the query tree or the schema that the rich plan brings along.
  const Request sound = request_of(rich_);
  for (const auto& [damage, text] : cases) {
    Request request = sound;
    damage(request);
    const auto response = execute(request);
    EXPECT_THAT(failure_of(response), HasSubstr(text));
    EXPECT_TRUE(!response && response.error().is<ServerError::InvalidRequest>()) << text;
  }
}

TEST_F(PeerWorkTest, AUnitFailsByItself) {
  ExecuteWorkRequest request = request_of(rich_);
  // A digest of the right length passes the check of the request, so it is the unit that fails and
  // not the call. The other 4 units are answered as usual.
  request.add_sealed_units(std::string(32, 'x'));
  auto response = must(execute(request));
  EXPECT_EQ(response.outcomes_size(), 4);
  ASSERT_EQ(response.failures_size(), 1);
  EXPECT_EQ(response.failures(0).kind(), 2);
  EXPECT_THAT(response.failures(0).detail(), HasSubstr("this worker does not hold the unit"));

  // The damage adds up from here on. The vector still has three components when a term without
  // statistics is added, and yet the first failure changes from kind 3 to kind 1.
  request.mutable_plan()->add_vector(3);
  EXPECT_EQ(must(execute(request)).failures(0).kind(), 3);
  request.mutable_plan()->add_terms("unpinned");
  EXPECT_EQ(must(execute(request)).failures(0).kind(), 1);

  // The reader doesn't hold the lease, and so refuses the request as a whole, even the segments
  // that it could search.
  EXPECT_EQ(must(exec_service::execute_work(*reader_, peers_->schemas, request)).refusal(),
            wire::WORK_NOT_WRITER_TAIL);
  request.set_namespace_("other");
  EXPECT_EQ(must(execute(request)).refusal(), wire::WORK_UNKNOWN_NAMESPACE);
}

TEST_F(PeerWorkTest, ALeaseThatWasGivenBackNamesNoWriter) {
  const ExecuteWorkRequest request = request_of(PUMP);
  clock_.advance(PAST_THE_LEASE);
  beat();
  // As a node does that has merged the namespace.
  must(reader_->cas()->ensure_writer("docs", CommitMode::S3, 0));
  must(reader_->cas()->release_writer("docs"));
  // The lease passed to the reader and was given back, so no other node is the writer now, and the
  // former one may still answer for its tail.
  EXPECT_EQ(must(execute(request)).refusal(), 0);

  // No peer will give the tail, so a complete answer shows that the coordinator reads it from its
  // own copy. As nobody writes, that copy isn't counted as dropped.
  peers_->on_work = [](const ExecuteWorkRequest& sent, Work& answer) {
    if (sent.include_tail()) answer = SILENCE;
  };
  QueryParams params = PUMP;
  params.k = 10;  // past the cache
  const QueryOutcome outcome = ask(params).value();
  EXPECT_EQ(outcome.hits, hits_of_one_node(params));
  EXPECT_TRUE(outcome.receipt.is_complete());
}

TEST_F(PeerWorkTest, ADocumentFailsByItself) {
  const std::string segment(writer_.view("docs")->sealed()[0].record.base_digest.view());
  wire::MaterializeDocsRequest request;
  request.set_namespace_("docs");
  request.set_omit_fields(true);
  const index::DocVersionId held = hits_of_one_node({.terms = {"blue"}}).at(0).identity;
  // These three fail in different ways: a unit that is no digest, a digest that no segment has,
  // and a real segment with no version set. The fourth reference, added below, is sound and must
  // be answered all the same.
  for (const std::string& unit : {std::string(), std::string(32, 'x'), segment})
    request.add_docs()->set_unit(unit);
  request.add_docs()->set_unit(segment);
  wire::set_identity(*request.mutable_docs(3), held);

  const auto response = must(exec_service::materialize_docs(*writer_, request));
  ASSERT_EQ(response.docs_size(), 1);
  EXPECT_EQ(response.docs(0).doc_id(), "blue");
  EXPECT_THAT(response.docs(0).fields(), IsEmpty());
  std::vector<std::string> details;
  for (const auto& failure : response.failures()) details.push_back(failure.detail());
  // The failures keep the order of the references in the request.
  EXPECT_THAT(details, testing::ElementsAre("unit is not a 32-byte segment digest",
                                            "segment not openable on this node",
                                            "segment does not hold that document version"));
}

// A short request can name a long document, or many words of a segment, any number of times.
TEST_F(PeerWorkTest, NoAnswerOutgrowsWhatACoordinatorTakes) {
  constexpr int TIMES = 1000;
  constexpr uint64_t TAKEN = 5000;
  const std::string segment(writer_.view("docs")->sealed()[0].record.base_digest.view());
  wire::MaterializeDocsRequest documents;
  documents.set_namespace_("docs");
  wire::ResolveStatsRequest stats;
  stats.set_namespace_("docs");
  const index::DocVersionId held = hits_of_one_node({.terms = {"blue"}}).at(0).identity;
  // Names the same short document and the same segment a thousand times. The twelve characters of
  // "A blue pump." alone would come to 12,000 bytes, more than the 5000 allowed.
  for (int i = 0; i < TIMES; ++i) {
    wire::DocRef& document = *documents.add_docs();
    document.set_unit(segment);
    wire::set_identity(document, held);
    stats.add_sealed_units(segment);
  }
  ExecuteWorkRequest work = request_of(PUMP);
  // Written after the request was made, which runs a query of its own. The text has 5005
  // characters, so a single hit with its text is over the limit.
  write("long", "pump " + std::string(TAKEN, 'x'));

  // One GiB is far more than these answers need, so it is the limit on the answer that ends a call
  // and not the memory.
  base::MemoryPurse purse(uint64_t{1} << 30);
  const auto end_of = [&](auto run) {
    base::RequestBudget budget(purse);
    budget.limit_answer(TAKEN);
    const auto response = run(budget);
    // Where there is still a response, it may pass the limit somewhat but must stay below 100,000
    // bytes. An error counts as 0.
    EXPECT_LT(response ? response->ByteSizeLong() : 0, 20 * TAKEN);
    return budget.end();
  };
  using End = base::RequestBudget::End;
  EXPECT_EQ(end_of([&](auto& budget) {
              return exec_service::materialize_docs(*writer_, documents, budget);
            }),
            End::AnswerTooLarge);
  EXPECT_EQ(
      end_of([&](auto& budget) { return exec_service::resolve_stats(*writer_, stats, budget); }),
      End::AnswerTooLarge);
  EXPECT_EQ(end_of([&](auto& budget) {
              return exec_service::execute_work(*writer_, peers_->schemas, work, budget);
            }),
            End::AnswerTooLarge);
}

TEST_F(PeerWorkTest, AnyPlanIsRefusedOrAnsweredUnitByUnit) {
  // An error or a refusal is fine. Otherwise each unit must be accounted for once, as an outcome
  // or a failure; the flag for the tail adds 1, so three segments and the tail give 4.
  const auto expect_sound_answer = [&](const ExecuteWorkRequest& request) {
    const auto response = execute(request);
    if (!response || response->refusal() != 0) return;
    EXPECT_EQ(response->outcomes_size() + response->failures_size(),
              request.sealed_units_size() + request.include_tail());
  };
  QueryParams phrase = PUMP;
  phrase.selection = coordinator::SelectionKind::Phrase;
  QueryParams sparse = PUMP;
  sparse.sparse = true;
  // A fixed seed gives the same bits in each run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const QueryParams& params : {rich_, PUMP, phrase, sparse}) {
    const ExecuteWorkRequest sound = request_of(params);
    // Four numbers and three values of k make 12 requests for each plan, and each is tried twice,
    // the second time with more damage.
    for (const double number : {std::nan(""), HUGE_VAL, -1.0, 0.0}) {
      for (const uint64_t k : {uint64_t{0}, uint64_t{1}, UINT64_MAX}) {
        ExecuteWorkRequest request = sound;
        request.mutable_plan()->set_k(k);
        request.mutable_stats()->set_avg_passage_len(number);
        request.set_has_theta0(true);
        request.set_theta0(number);
        expect_sound_answer(request);
        request.mutable_plan()->mutable_pff()->set_k1(number);
        request.mutable_stats()->set_doc_count(0);
        // Does nothing for the plans without a vector.
        for (float& component : *request.mutable_plan()->mutable_vector())
          component = static_cast<float>(number);
        expect_sound_answer(request);
      }
    }
    ExecuteWorkRequest request = sound;
    request.mutable_plan()->clear_schema_descriptor();  // most of the bytes, and tested by itself
    // A range needs the schema that was just removed. If it stayed, the request would be refused
    // for that, and the flipped bits would test little else.
    request.mutable_plan()->clear_ranges();
    const std::string bytes = request.SerializeAsString();
    const google::protobuf::LogSilencer bad_utf8_is_expected;
    for (size_t at = 0; at < bytes.size(); ++at) {
      std::string damaged = bytes;
      // Flips one bit in each byte in turn, always starting from the sound bytes.
      damaged[at] = static_cast<char>(damaged[at] ^ (1 << random() % 8));
      // Parsing replaces the whole message, so nothing is left over from the round before. Bytes
      // that no longer parse are passed over.
      if (request.ParseFromString(damaged)) expect_sound_answer(request);
    }
  }
}

TEST(WireStatsTest, TheLaterFrequencyOfATermHolds) {
  wire::WireStats message;
  for (const char* term : {"b", "a", "b"}) {
    message.add_terms(term);
    // The frequency is the number of terms so far: 1 for the first "b", 2 for "a" and 3 for the
    // second "b", so 3 must win over 1.
    message.add_dfs(message.terms_size());
  }
  using testing::Pair;
  EXPECT_THAT(must(wire::decode_stats(message)).dfs,
              testing::ElementsAre(Pair("a", 2), Pair("b", 3)));
}

TEST(PeersTest, ADeadlineGrowsWithTheWorkAndNeverOverflows) {
  ExecuteWorkRequest request;
  request.set_namespace_(std::string(4950, 'n'));
  for (int unit = 0; unit < 2; ++unit) request.add_sealed_units(std::string(32, 'x'));
  request.set_include_tail(true);
  EXPECT_EQ(time_allowed(request).count(), 2065);
  request.mutable_plan()->set_k(UINT64_MAX);
  const auto now = std::chrono::steady_clock::now();
  // An allowance that overflowed would put the deadline in the past or close to now. It must lie
  // more than a day ahead, even with the largest k.
  EXPECT_GT(now + time_allowed(request), now + std::chrono::hours(24));
}

TEST(PeersTest, ANodeThatCannotBeDialledFailsItsCall) {
  const auto peers = make_network_peers();
  base::RequestBudget& budget = base::RequestBudget::unlimited();
  // The call itself still returns a reply, and the error comes out when that is waited for. A
  // coordinator thus handles a bad address like any other peer that fails.
  EXPECT_EQ(peers->execute_work("", {})(budget).error(), "owner has no advertised address");
  EXPECT_THAT(peers->resolve_stats("https://a", {})(budget).error(),
              StartsWith("connect https://a: "));
}

TEST(SegmentStatsCacheTest, KeepsTheFirstFiguresAndAllTermsUntilItIsFull) {
  using Terms = std::vector<std::string>;
  const auto digest = [](size_t number) { return base::blake3(std::to_string(number)); };
  SegmentStatsCache cache;
  const auto knows = [&](const Terms& terms) {
    return must(cache.cached_segment_stats(digest(0), terms));
  };
  // Fills the cache to its limit, each segment with one term and the figures 1 and 5, so that one
  // more segment is too many.
  for (size_t i = 0; i < SegmentStatsCache::SEGMENTS_MAX; ++i)
    must(cache.store_segment_stats(digest(i), Terms{"a"}, {{1}, {5}}));
  // One unknown term is enough for a miss, even though "a" is known.
  EXPECT_FALSE(knows({"b", "a"}));
  must(cache.store_segment_stats(digest(0), Terms{"b"}, {{2}, {6}}));
  // The terms of both calls are kept, and the frequencies come in the order asked for: 6 for "b",
  // then 5 for "a".
  EXPECT_EQ(knows({"b", "a"}).value().dfs, (std::vector<uint64_t>{6, 5}));
  // The second call brought a document count of 2, but the 1 of the first one holds. Asking for no
  // terms gives the figures alone.
  EXPECT_EQ(knows({}).value().figures.doc_count, 1u);
  must(cache.store_segment_stats(digest(SegmentStatsCache::SEGMENTS_MAX), {}, {}));
  // The segment beyond the limit has pushed out the first one, so not even its figures are left.
  EXPECT_FALSE(knows({}));
}

}  // namespace
}  // namespace korvel::server::fanout
