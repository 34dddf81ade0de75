// The services on a real engine, without the network: what needs the gate held shut, or the thread
// sanitizer. The methods themselves are tried over gRPC, in tests/.

#include <array>
#include <atomic>
#include <cmath>
#include <functional>
#include <latch>
#include <set>
#include <thread>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/testing/temp_dir.h"
#include "proto/codec/status_details.h"
#include "server/common/engine_call.h"
#include "server/jobs/seal_sweep.h"
#include "server/service/admin_service.h"
#include "server/service/data_service.h"
#include "server/service/model_host.h"
#include "server/service/namespace_service.h"
#include "server/state/engine.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "server/testing/must.h"
#include "storage/gc/segment_purge.h"

namespace korvel::server {
namespace {

using grpc::StatusCode;

// A response stream that hands each message to a function. It accepts them all, so a handler under
// test runs to its own end and not to that of a client.
template <typename Response>
struct Receiver final : proto::ResponseStream<Response> {
  explicit Receiver(std::function<void(const Response&)> take) : take(std::move(take)) {}
  void open() override {}
  bool send(const Response& response) override {
    take(response);
    return true;
  }

  std::function<void(const Response&)> take;
};

// Calls a service method with an empty request and keeps only its status. The types are deduced
// from the method pointer. Budget is an empty pack for a method that takes none, and then no third
// argument is passed.
template <typename Service, typename Request, typename Response, typename... Budget>
grpc::Status call(Service& service,
                  grpc::Status (Service::*method)(Request&, Response&, Budget&...)) {
  Request request;
  Response response;
  return (service.*method)(request, response, static_cast<Budget&>(Budget::unlimited())...);
}

// Takes permits until the gate refuses one, so the size of the result is the number that were
// free. They stay taken as long as the vector holds them.
std::vector<EngineCallPermit> take_every_permit() {
  std::vector<EngineCallPermit> permits;
  while (auto permit = EngineCallPermit::take()) permits.push_back(std::move(*permit));
  return permits;
}

// Checks both the code and the structured detail, from which a client learns what is full and when
// to try again.
void expect_overloaded(const grpc::Status& status, const std::string& resource, uint64_t retry_ms) {
  EXPECT_EQ(status.error_code(), StatusCode::UNAVAILABLE);
  const auto detail = proto::overloaded_detail(status);
  ASSERT_TRUE(detail) << status.error_message();
  EXPECT_EQ(detail->resource(), resource);
  EXPECT_EQ(detail->retry_after_ms(), retry_ms);
}

// With the namespace "docs".
struct TestNode {
  using Ids = std::multiset<std::string>;

  explicit TestNode(EngineOptions options = {}, const EngineEnvironment& environment = {})
      : engine(must(Engine::open(directory.path(), std::move(options), environment))) {
    must(engine->create_namespace("docs", {}, 0));
  }

  // The documents "{prefix}{first}" and on, which all hold the word "pump".
  grpc::Status write(const std::string& name, std::string_view prefix, int first, int count) {
    // All documents go in one request, so a call counts as one write however many it carries. The
    // same prefix and number give the same id again.
    v1::WriteRequest request;
    request.set_namespace_(name);
    for (int i = first; i < first + count; ++i) {
      v1::Document& document = *request.add_documents();
      document.set_doc_id(fmt::format("{}{}", prefix, i));
      document.set_text(fmt::format("pump number {}", i));
    }
    v1::WriteResponse response;
    return data->write(request, response, base::RequestBudget::unlimited());
  }

  // Adds what it finds to ids and does not clear it first. The multiset keeps duplicates, so a
  // document sent twice is seen twice.
  grpc::Status search(const std::string& name, bool ids_only, Ids& ids) {
    v1::QueryStreamRequest request;
    v1::QueryRequest& query = *request.mutable_query();
    query.set_namespace_(name);
    query.add_terms("pump");
    query.set_ids_only(ids_only);
    // For hits, k is far above the number of documents in these tests, so it cuts nothing off. The
    // stream of ids is asked with 0, and the tests expect all matches from it.
    query.set_k(ids_only ? 0 : 10'000);
    Receiver<v1::QueryStreamResponse> frames([&](const auto& frame) {
      if (frame.has_hit()) ids.insert(frame.hit().doc_id());
      // On a frame without ids this reads protobuf's empty default message and adds nothing.
      ids.insert(frame.ids().doc_ids().begin(), frame.ids().doc_ids().end());
    });
    return data->query_stream(request, frames, base::RequestBudget::unlimited());
  }

  grpc::Status export_ids(
      const std::string& name, Ids& ids, const std::function<void()>& after_page = [] {}) {
    v1::ExportRequest request;
    request.set_namespace_(name);
    Receiver<v1::ExportResponse> pages([&](const auto& page) {
      for (const v1::Document& document : page.documents()) ids.insert(document.doc_id());
      // Runs inside send(), after the page's ids were taken and before the export can go on to its
      // next page.
      after_page();
    });
    return data->export_documents(request, pages, base::RequestBudget::unlimited());
  }

  // The order of the members matters: the engine opens in this directory, and the services are
  // built from the engine and the models. Destruction goes the other way, so the engine is gone
  // before its directory.
  base::TempDir directory;
  std::unique_ptr<Engine> engine;
  ModelHost models;
  std::shared_ptr<proto::DataService> data = make_data_service(*engine, models);
  std::shared_ptr<proto::NamespaceService> namespaces = make_namespace_service(*engine);
};

// The message must come through unchanged as well as the code. For NotWriter the namespace and the
// holder's address must also survive in the detail.
TEST(ServiceTest, EveryKindOfErrorHasItsCode) {
  const std::pair<ServerError, StatusCode> cases[] = {
      {ServerError::NamespaceUnserveable{}, StatusCode::FAILED_PRECONDITION},
      {ServerError::QueryPlan{}, StatusCode::INVALID_ARGUMENT},
      {ServerError::NotWriter{}, StatusCode::FAILED_PRECONDITION},
      {ServerError::StatsUnpinned{}, StatusCode::FAILED_PRECONDITION},
      {ServerError::StatsUnresolved{}, StatusCode::UNAVAILABLE},
      {ServerError::RootRaced{}, StatusCode::ABORTED},
      {ServerError::SealPoisoned{}, StatusCode::FAILED_PRECONDITION},
      {ServerError::Internal{}, StatusCode::INTERNAL},
  };
  for (const auto& [error, code] : cases) {
    EXPECT_EQ(into_status(error).error_code(), code) << error.message();
    EXPECT_EQ(into_status(error).error_message(), error.message());
  }
  const auto detail = proto::not_writer_detail(into_status(ServerError::NotWriter{"docs", "a:1"}));
  ASSERT_TRUE(detail);
  EXPECT_EQ(detail->namespace_(), "docs");
  EXPECT_EQ(detail->holder_addr(), "a:1");
}

TEST(ServiceTest, WorkThatThrowsFailsItsCallAndReturnsItsPermit) {
  const auto result = engine_call([]() -> Status { throw std::runtime_error("oops"); });
  EXPECT_EQ(status_of(result).error_code(), StatusCode::INTERNAL);
  EXPECT_EQ(status_of(result).error_message(), "engine task panicked: oops");
  // All permits can be taken again, so the call that threw has given its own back.
  EXPECT_EQ(take_every_permit().size(), ENGINE_CALLS);
}

TEST(ServiceTest, AFullGateRefusesAllButIdStreamsAndStatistics) {
  using Data = proto::DataService;
  using Namespaces = proto::NamespaceService;
  TestNode node;
  ASSERT_TRUE(node.write("docs", "d", 0, 1100).ok());

  // An export holds no permit between two pages, and needs none for its second.
  std::vector<EngineCallPermit> permits;
  TestNode::Ids ids;
  // The new permits are taken before the assignment frees the old ones. A page that finds the gate
  // full thus leaves the vector empty and opens the gate again: over three pages it would hold
  // 256, none and 256. The size checked below is that of the last page.
  EXPECT_TRUE(node.export_ids("docs", ids, [&] { permits = take_every_permit(); }).ok());
  EXPECT_EQ(ids.size(), 1100u);
  ASSERT_EQ(permits.size(), ENGINE_CALLS);

  // The calls run one by one while the list is built, with all permits held. Their empty requests
  // do no harm here, because the refusal for lack of a permit is what comes back.
  for (const grpc::Status& status :
       {node.export_ids("docs", ids), node.search("docs", false, ids),
        call(*node.data, &Data::write), call(*node.data, &Data::batch_query),
        call(*node.data, &Data::get_documents), call(*node.data, &Data::set_schema),
        call(*node.data, &Data::get_schema), call(*node.data, &Data::health),
        call(*node.namespaces, &Namespaces::create_namespace),
        call(*node.namespaces, &Namespaces::delete_namespace),
        call(*node.namespaces, &Namespaces::list_namespaces),
        call(*node.namespaces, &Namespaces::branch_namespace),
        call(*node.namespaces, &Namespaces::set_retention),
        call(*node.namespaces, &Namespaces::get_namespace_stats)}) {
    expect_overloaded(status, "engine", 50);
    EXPECT_EQ(status.error_message(),
              "overloaded: engine (retry after 50ms; concurrent engine calls capped at 256)");
  }
  EXPECT_TRUE(node.search("docs", true, ids).ok());
  // The statistics answer with the gate still full. The count is 1 for the one request with 1100
  // documents; the write refused above is not in it.
  EXPECT_EQ(make_admin_service(*node.engine)->server_stats().counters().at("writes_total"), 1u);

  // One free place must be enough for a call to succeed again.
  permits.pop_back();
  EXPECT_TRUE(call(*node.data, &Data::health).ok());
}

class SlowBucketTest : public BucketTest {
 protected:
  // Each of the calls waits for the answer to this one request.
  void expect_places_left(const std::string& request, const std::function<grpc::Status()>& waits) {
    // Holds back the answer to the named request until the latch opens, so the calls that need it
    // pile up.
    std::latch answered(1);
    store_->before_next(request, [&] { answered.wait(); });
    std::atomic<uint32_t> done = 0;
    std::atomic<uint32_t> refused = 0;
    std::vector<std::jthread> callers;
    // Starts one call more than there are permits, so that at least one has to be refused and the
    // wait below can end.
    for (uint32_t i = 0; i <= ENGINE_CALLS; ++i)
      callers.emplace_back([&] { ++(waits().ok() ? done : refused); });
    while (refused == 0) std::this_thread::yield();
    // Made while the others still wait. It succeeds only if they were refused before they had
    // taken all the places.
    const grpc::Status other = call(*node_.data, &proto::DataService::health);
    answered.count_down();
    // Joins the threads, so the counts are final and nothing uses the latch or the counters any
    // more.
    callers.clear();
    EXPECT_TRUE(other.ok()) << other.error_message();
    EXPECT_GE(done, ENGINE_WRITES);
  }

  TestNode node_{bucket_node_options("a"), {clock_, store_}};
};

TEST_F(SlowBucketTest, WritesThatWaitForALeaseLeavePlacesToOtherCalls) {
  // Once the clock is past the lease, the next write has to ask the bucket for it, and that is the
  // request held back.
  clock_.advance(PAST_THE_LEASE);
  expect_places_left("get c/i/ns/docs/lease", [&] { return node_.write("docs", "d", 0, 1); });
}

TEST_F(SlowBucketTest, ReadsThatWaitForASegmentLeavePlacesToOtherCalls) {
  ASSERT_TRUE(node_.write("docs", "d", 0, 1).ok());
  // Sealing moves the document out of the tail into a segment. The purge below then removes that
  // segment while the view still refers to it, so a search has to go to the bucket.
  must(node_.engine->seal("docs"));
  const storage::SegmentRef lost = must(node_.engine->view("docs"))->sealed()[0].record.segment;
  must(storage::gc::purge_segment(node_.engine->storage(), lost));
  expect_places_left("list c/i/segments/", [&] {
    // Each call has its own set, since many threads run this at once and a multiset does not allow
    // concurrent inserts.
    TestNode::Ids ids;
    return node_.search("docs", false, ids);
  });
}

// Four documents fill the tail, so the fifth is refused, with the 7 ms of seal_wait as the delay
// to retry after. Sealing empties the tail, and the same write then succeeds.
TEST(ServiceTest, ATailAtItsCeilingShedsWrites) {
  TestNode node({.seal_wait = std::chrono::milliseconds(7), .max_tail_docs = 4});
  ASSERT_TRUE(node.write("docs", "d", 0, 4).ok());
  expect_overloaded(node.write("docs", "d", 4, 1), "tail_backlog", 7);
  must(node.engine->seal("docs"));
  EXPECT_TRUE(node.write("docs", "d", 4, 1).ok());
}

TEST(ServiceTest, AnExportSendsWhatItCanReadAndEndsWithWhatItCannot) {
  TestNode node({.seal_threshold = 10});
  ASSERT_TRUE(node.write("docs", "d", 0, 600).ok());
  const storage::SegmentRef lost = must(node.engine->view("docs"))->sealed()[0].record.segment;
  must(storage::gc::purge_segment(node.engine->storage(), lost));

  TestNode::Ids ids;
  const grpc::Status status = node.export_ids("docs", ids);
  // The lost segment held 10 of the 600 documents; the other 590 must arrive before the error
  // does.
  EXPECT_EQ(ids.size(), 590u);
  EXPECT_EQ(status.error_code(), StatusCode::FAILED_PRECONDITION);
  EXPECT_TRUE(status.error_message().starts_with("namespace docs references 1 segment(s)"));

  // Here the gate also fills up during the export, so there are two reasons to fail. The one about
  // the missing segment must be the one reported.
  std::vector<EngineCallPermit> permits;
  EXPECT_EQ(node.export_ids("docs", ids, [&] { permits = take_every_permit(); }).error_message(),
            status.error_message())
      << "a later refusal must not hide the gap";
}

TEST(ServiceTest, LongDocumentsEndAPageOfAnExportEarly) {
  TestNode node;
  // Three such values fill a page by their bytes, long before a count of documents would, so the
  // fourth document has to wait for the next page.
  const std::string third(ExportPage::BYTES_MAX / 3, 'x');
  for (const char* id : {"a", "b", "c", "d"}) {
    must(node.engine->write(
        {.namespace_name = "docs", .documents = {{.doc_id = id, .fields = {{"long", third}}}}}));
  }
  const ExportPage first = must(node.engine->export_page("docs", "", {}));
  EXPECT_EQ(first.documents.size(), 3u);
  // Goes on from the first page's cursor; getting only "d" shows that nothing was repeated or
  // skipped.
  const ExportPage last = must(node.engine->export_page("docs", first.next_cursor, {}));
  ASSERT_EQ(last.documents.size(), 1u);
  EXPECT_EQ(last.documents[0].doc_id, "d");
  EXPECT_EQ(last.next_cursor, "");
}

TEST(ServiceTest, ADistanceOfZeroHasNoSign) {
  TestNode node({.vector_metric = vector::VectorMetric::Euclidean});
  must(node.engine->write(
      {.namespace_name = "docs", .documents = {{.doc_id = "a", .vector = {1}}}}));
  v1::QueryRequest request;
  request.set_namespace_("docs");
  request.add_vector(1);
  v1::QueryResponse response;
  ASSERT_TRUE(node.data->query(request, response, base::RequestBudget::unlimited()).ok());
  ASSERT_EQ(response.hits_size(), 1);
  EXPECT_EQ(response.hits(0).score(), 0);
  // Needed besides the comparison above, because -0.0 equals 0 and would pass it. Only the sign
  // bit tells them apart.
  EXPECT_FALSE(std::signbit(response.hits(0).score()));
}

// Writers, seals and readers on "docs", while "other" is created, written and deleted under its
// readers.
class BusyNodeTest : public testing::Test {
 protected:
  using Read = std::function<grpc::Status(const std::string& name, TestNode::Ids& ids)>;

  // The names serve as id prefixes, so the two writers do not write the same document.
  static constexpr std::array WRITERS = {"a", "b"};
  static constexpr int BATCH_DOCS = 5;
  // Makes 80 requests for each writer, and far more documents than the seal threshold, so seals
  // fall in the middle of the writing.
  static constexpr int DOCS_PER_WRITER = 400;

  void write_all(size_t writer) {
    for (int next = 0; next < DOCS_PER_WRITER; next += BATCH_DOCS) {
      const grpc::Status status = node.write("docs", WRITERS[writer], next, BATCH_DOCS);
      ASSERT_TRUE(status.ok()) << status.error_message();
      // Moved on only after the write has succeeded. Documents 0 up to this number, not included,
      // are therefore ones that a reader must find.
      acknowledged[writer] = next + BATCH_DOCS;
    }
  }

  void read_both(const Read& read) {
    // Copied before the read starts. A document acknowledged during the read may or may not be in
    // it, so only those from before are demanded.
    const std::array<int, 2> before = {acknowledged[0], acknowledged[1]};
    TestNode::Ids ids;
    const grpc::Status status = read("docs", ids);
    ASSERT_TRUE(status.ok()) << status.error_message();
    // The multiset is sorted, so equal ids are neighbours and this finds a document that was
    // returned twice.
    ASSERT_EQ(std::ranges::adjacent_find(ids), ids.end());
    for (size_t writer = 0; writer < WRITERS.size(); ++writer) {
      for (int i = 0; i < before[writer]; ++i)
        ASSERT_TRUE(ids.contains(fmt::format("{}{}", WRITERS[writer], i))) << writer << " " << i;
    }

    // This namespace may be deleted at any moment, so NOT_FOUND is accepted besides success, but
    // no other error. The ids are not looked at.
    const grpc::Status other = read("other", ids);
    EXPECT_TRUE(other.ok() || other.error_code() == StatusCode::NOT_FOUND) << other.error_message();
  }

  void make_and_delete_other(int generation) {
    must(node.engine->create_namespace("other", {}, 0));
    // Each generation has its own prefix, so a document left over from a deleted namespace of the
    // same name would be noticed below.
    const std::string prefix = fmt::format("g{}-", generation);
    ASSERT_TRUE(node.write("other", prefix, 0, 40).ok());
    TestNode::Ids ids;
    ASSERT_TRUE(node.search("other", false, ids).ok());
    ASSERT_EQ(ids.size(), 40u);
    for (const std::string& id : ids) ASSERT_TRUE(id.starts_with(prefix)) << id;
    must(node.engine->delete_namespace("other", true));
  }

  TestNode node{{.seal_threshold = 16, .seal_wait = std::chrono::minutes(5)}};
  // One slot for each writer, which alone stores to it, while the readers load it from other
  // threads.
  std::array<std::atomic<int>, 2> acknowledged{};
};

TEST_F(BusyNodeTest, ReadersSeeEveryAcknowledgedDocumentOnce) {
  must(node.engine->start_sealer(2, 1));
  // The handle has to be kept: it stays in scope until the last reads are over.
  const JobHandle sweep = must(start_seal_sweep(*node.engine, std::chrono::milliseconds(5)));
  const Read reads[] = {
      [&](const auto& name, auto& ids) { return node.search(name, false, ids); },
      [&](const auto& name, auto& ids) { return node.search(name, true, ids); },
      [&](const auto& name, auto& ids) { return node.export_ids(name, ids); },
  };
  {
    // Declared before the second writer, and so destroyed after it. The readers are asked to stop
    // only when both writers are done.
    std::vector<std::jthread> others;
    for (const Read& read : reads) {
      // A failure anywhere also ends the loop, so the test does not go on after it is lost.
      others.emplace_back([&](std::stop_token stop) {
        while (!stop.stop_requested() && !HasFailure()) read_both(read);
      });
    }
    others.emplace_back([&](std::stop_token stop) {
      for (int i = 0; !stop.stop_requested() && !HasFailure(); ++i) make_and_delete_other(i);
    });
    const std::jthread second_writer([&] { write_all(1); });
    // The first writer runs on the test's own thread, and the block is left only when it has
    // finished.
    write_all(0);
  }
  // All writes are acknowledged by now, so each kind of read must return all 800 documents, once
  // each.
  for (const Read& read : reads) read_both(read);
}

}  // namespace
}  // namespace korvel::server
