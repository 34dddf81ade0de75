// Whatever a client sends, a node answers it or refuses it, and goes on serving the others. The
// nodes here may use a few gigabytes of address space; the requests ask for many times that.

// The address sanitizer reserves terabytes for itself.
#ifndef __SANITIZE_ADDRESS__

#include <atomic>
#include <functional>
#include <thread>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <google/protobuf/util/message_differencer.h>

#include "node.h"
#include "proto/client/data_client.h"

namespace korvel::tests {
namespace {

using grpc::StatusCode;

// 5 GiB. The shift is done in rlim_t, as 5 << 30 doesn't fit an int.
constexpr rlim_t ADDRESS_SPACE = rlim_t{5} << 30;
constexpr size_t MIB = size_t{1} << 20;

std::string repeated(std::string_view text, size_t count) {
  std::string all;
  all.reserve(text.size() * count);
  for (size_t i = 0; i < count; ++i) all += text;
  return all;
}

// All documents get the id "any", and yet they don't replace each other: eight such writes of 1
// MiB give an answer of more than 8 MiB below. An empty `field` leaves the document without
// fields.
void write(const NodeClient& client, const std::string& name, std::string text,
           std::string field = "") {
  v1::WriteRequest request;
  request.set_namespace_(name);
  v1::Document& document = *request.add_documents();
  document.set_doc_id("any");
  document.set_text(std::move(text));
  if (!field.empty()) (*document.mutable_fields())["big"] = std::move(field);
  must(client.write(request));
}

v1::QueryRequest query_of(const std::string& name, std::string text) {
  v1::QueryRequest request;
  request.set_namespace_(name);
  request.set_query(std::move(text));
  return request;
}

// Repeats the whole string as a term of its own. "leaks pump " with a count of 5000 makes 5000
// terms of two words each.
v1::QueryRequest terms_of(const std::string& name, std::string_view terms, size_t count = 1) {
  v1::QueryRequest request;
  request.set_namespace_(name);
  for (size_t i = 0; i < count; ++i) request.add_terms(std::string(terms));
  return request;
}

template <typename Value>
StatusCode code_of(const Answer<Value>& answer) {
  return answer ? StatusCode::OK : answer.error().status.error_code();
}

// How a call ends, once everything that it answers has been read.
template <typename Response>
StatusCode ending_of(proto::PendingResponse<Response>& call) {
  return code_of(call.result());
}
template <typename Response>
StatusCode ending_of(proto::ResponseReader<Response>& call) {
  // Reads on until an error or the empty message that marks the end. Both leave the loop here, the
  // end with OK.
  while (true) {
    const auto message = call.message();
    if (!message || !*message) return code_of(message);
  }
}

// Makes calls that are under way together.
class BusyClient : public proto::RpcClient<BusyClient> {
 public:
  using RpcClient::RpcClient;
  using Ending = std::function<StatusCode()>;
  using Export = proto::ResponseReader<v1::ExportResponse>;

  // Gives the reader back unread, so a test decides when the export goes on.
  Export export_documents(const v1::ExportRequest& request) const {
    return call<Export>("/korvel.v1.DataService/Export", request);
  }

  // Begins one call each time. The request outlives them.
  template <typename Call, typename Request>
  std::function<Ending()> begin(const char* method, const Request& request) const {
    // The outer function begins a call and returns at once; the inner one waits for its end. So
    // many calls can be under way before the first is read. A shared pointer holds the call
    // because std::function needs a target that can be copied.
    return [this, method, &request]() -> Ending {
      const auto begun = std::make_shared<Call>(call<Call>(method, request));
      return [begun] { return ending_of(*begun); };
    };
  }
};

// Asks the same question over and over, and wants the same hits each time.
class HonestClient {
 public:
  // The first answer is the measure for all later ones. It is taken before the thread starts,
  // while the node has nothing else to do.
  explicit HonestClient(const Node& node) : client_(node.url()), hits_(ask()) {}
  ~HonestClient() {
    // The thread must have ended before the count is read and before the members it uses are
    // destroyed.
    stopped_ = true;
    thread_.join();
    EXPECT_EQ(wrong_answers_, 0);
  }

  // Returns when a question that is put from now on has its answer.
  void await_answer() const {
    const uint64_t before = answers_;
    // One question may already be under way, and its answer says nothing about the node's present
    // state. The second answer counted from here belongs to a question put after the call.
    EXPECT_TRUE(eventually([&] { return answers_ >= before + 2; }));
  }

 private:
  std::string ask() const {
    // With `explain` the result cache is passed by, so each answer costs the node real work. A
    // refused question returns its message, which differs from the hits and counts as wrong.
    const auto answer = client_.query("namespace: 'docs' terms: 'pump' explain: true");
    if (!answer) return answer.error().message();
    std::string hits;
    for (const v1::Hit& hit : answer->hits()) hits += hit.ShortDebugString();
    return hits;
  }
  void work() {
    while (!stopped_) {
      wrong_answers_ += ask() != hits_;
      ++answers_;
    }
  }

  const NodeClient client_;
  const std::string hits_;
  std::atomic<bool> stopped_ = false;
  std::atomic<uint64_t> answers_ = 0;
  std::atomic<int> wrong_answers_ = 0;
  // Members are built in the order of declaration. The thread comes last, because it uses all the
  // others at once.
  std::thread thread_{[this] { work(); }};
};

class HostileRequestsTest : public testing::Test {
 protected:
  HostileRequestsTest() {
    for (const char* name : {"docs", "long"})
      must(client.create_namespace(fmt::format("name: '{}'", name)));
    v1::WriteRequest request;
    request.set_namespace_("docs");
    // Every document has "pump", so the honest client's question matches all 1000, and the
    // numbered words give the patterns below many words to match.
    for (int i = 0; i < 1000; ++i) {
      v1::Document& document = *request.add_documents();
      document.set_doc_id(std::to_string(i));
      document.set_text(fmt::format("w{} w{} leaks oil, as a pump does.", i, i % 7));
    }
    must(client.write(request));
  }

  // The limit goes to the node. The client is a reference into it and has to be declared after it.
  Node node{{.address_space = ADDRESS_SPACE}};
  const NodeClient& client = node.client();
};

TEST_F(HostileRequestsTest, AreAnsweredOrRefusedWhileOthersAreServed) {
  // The heading has 600,000 bytes and stands above 5000 sections. Repeated for each section, it
  // would take 3 GB.
  write(client, "long", "# " + repeated("heading ", 75'000) + repeated("\n## b\nword", 5000));
  // Half a million sentences in 1.5 MiB, then a text of 262,144 times the same word.
  write(client, "long", repeated("a. ", MIB / 2));
  write(client, "long", repeated("pump ", MIB / 4));
  const HonestClient honest(node);

  const auto query = [&](v1::QueryRequest request) {
    // The request moves into the returned function, which runs much later, in the loop over the
    // cases.
    return [&, request = std::move(request)] { return code_of(client.query(request)); };
  };
  v1::BatchQueryRequest batch;
  // The matching text has 1.25 MiB, so 500 copies of it come to 625 MiB.
  for (int i = 0; i < 500; ++i) *batch.add_queries() = terms_of("long", "pump");
  v1::GetDocumentsRequest documents;
  documents.set_namespace_("long");
  for (int i = 0; i < 500; ++i) documents.add_doc_ids("any");
  v1::WriteStreamRequest large_batch;
  // The batch is sent up to 24 times, 720 MiB in all, under one mutation id, so that it is stored
  // once and the stream itself is the load.
  large_batch.mutable_write()->set_namespace_("long");
  large_batch.mutable_write()->set_mutation_id("stored once");
  v1::Document& large = *large_batch.mutable_write()->add_documents();
  large.set_doc_id("large");
  (*large.mutable_fields())["big"] = std::string(30 * MIB, 'x');
  const std::vector<StatusCode> answered = {StatusCode::OK};
  const std::vector<StatusCode> refused = {StatusCode::INVALID_ARGUMENT};
  // Either code may end a call whose answer is too big; what matters is that the node lives on.
  const std::vector<StatusCode> too_large = {StatusCode::RESOURCE_EXHAUSTED,
                                             StatusCode::UNAVAILABLE};
  const struct {
    const char* name;
    std::function<StatusCode()> send;
    std::vector<StatusCode> answers;
  } cases[] = {
      {"a long heading above each of many sections", query(terms_of("long", "word")), too_large},
      {"a document of short sentences", query(terms_of("long", "a")), answered},
      {"a long document for each query of a batch",
       [&] { return code_of(client.batch_query(batch)); }, too_large},
      {"the same long documents, many times",
       [&] { return code_of(client.get_documents(documents)); }, too_large},
      {"one term, many times", query(terms_of("docs", "pump", 10'000)), answered},
      {"two terms in turns", query(terms_of("docs", "leaks pump ", 5000)), answered},
      {"a repetition of repetitions", query(query_of("docs", R"(([word!="pump"]{250}){250})")),
       answered},
      {"repeated patterns of many words",
       query(query_of("docs", R"([word="w1[0-8].*"]{10} [word="w2[0-8].*"] [word="w[3-9].*"])")),
       {StatusCode::OK, StatusCode::INVALID_ARGUMENT, StatusCode::INTERNAL}},
      {"a pattern of many classes",
       query(query_of("docs", "[word=\"" + repeated(R"(\pL|)", 10'000) + "a\"]")), refused},
      {"a slow pattern",
       query(query_of("docs", R"([word="\pL{400}"])")),
       {StatusCode::OK, StatusCode::INVALID_ARGUMENT}},
      {"words of megabytes",
       [&] {
         // Ten words of 2 MiB, 'a' to 'j', one query after the other. The first that isn't
         // answered ends the loop and gives the result.
         StatusCode code = StatusCode::OK;
         for (char c = 'a'; c < 'k' && code == StatusCode::OK; ++c)
           code = code_of(client.query(terms_of("docs", std::string(2 * MIB, c))));
         return code;
       },
       answered},
      {"a stream of large batches",
       [&] {
         // `send` fails once the stream has been ended from the other side; `result` then tells
         // why, so the loop needs no check of its own.
         auto stream = proto::DataServiceClient::connect(node.url())->write_stream();
         for (int i = 0; i < 24 && stream.send(large_batch); ++i) {
         }
         return code_of(stream.result());
       },
       answered},
  };
  for (const auto& [name, send, answers] : cases) {
    SCOPED_TRACE(name);
    EXPECT_THAT(answers, testing::Contains(send()));
    // A good ending isn't enough: the node must also answer a question that was put after it.
    honest.await_answer();
  }
}

// Each is answered when it comes alone. Together those of one kind would hold 6 GB and more.
TEST_F(HostileRequestsTest, AsManyHeavyRequestsAsMayRunLeaveTheNodeServing) {
  // Each query below finds these eight documents and returns their fields, about 8 MiB. An export
  // carries 48 MiB.
  for (int i = 0; i < 8; ++i) write(client, "long", "pump", std::string(MIB, 'x'));
  must(client.create_namespace("name: 'exported'"));
  for (int i = 0; i < 48; ++i) write(client, "exported", "", std::string(MIB, 'x'));

  v1::QueryRequest query = terms_of("long", "pump");
  query.set_explain(true);  // which passes by the result cache
  v1::ExportRequest everything;
  everything.set_namespace_("exported");
  everything.set_include_fields(true);
  v1::WriteRequest empty_documents;
  // An empty document takes a few bytes in the message but a whole object in the node's memory, so
  // a small request grows when it is parsed.
  for (int i = 0; i < 1'100'000; ++i) empty_documents.add_documents();
  const auto answer_alone = [&] {
    v1::QueryResponse answer = must(client.query(query));
    // The receipt tells how the query ran, not what it found, and would disturb the comparison at
    // the end.
    answer.clear_receipt();
    return answer;
  };
  const v1::QueryResponse expected = answer_alone();
  EXPECT_GT(expected.ByteSizeLong(), 8 * MIB);

  const HonestClient honest(node);
  auto clients = BusyClient::connect(node.url()).value();
  // By default a gRPC client accepts messages of up to 4 MiB, less than one of these answers.
  clients.max_decoding_message_size(64 * MIB);
  // Each on a connection of its own: those that rest until they are read would fill the buffers of
  // a common one, which ends them then.
  const auto begin_export = [&]() -> BusyClient::Ending {
    const auto client = BusyClient::connect(node.url()).value();
    const auto begun = std::make_shared<BusyClient::Export>(client.export_documents(everything));
    return [begun] { return ending_of(*begun); };
  };
  // 256 answers of 8 MiB are 2 GiB, and 256 exports of 48 MiB are 12 GiB, against an address space
  // of 5 GiB. The last column is how a call ends when it comes alone.
  const struct {
    const char* method;
    std::function<BusyClient::Ending()> begin;
    int calls;
    StatusCode answer;
  } cases[] = {
      {"Query",
       clients.begin<proto::PendingResponse<v1::QueryResponse>>("/korvel.v1.DataService/Query",
                                                                query),
       256, StatusCode::OK},
      {"Export", begin_export, 256, StatusCode::OK},
      {"Write",
       clients.begin<proto::PendingResponse<v1::WriteResponse>>("/korvel.v1.DataService/Write",
                                                                empty_documents),
       50, StatusCode::INVALID_ARGUMENT},
  };
  for (const auto& [method, begin, calls, answer] : cases) {
    SCOPED_TRACE(method);
    std::vector<BusyClient::Ending> endings;
    // All calls begin before the first ending is awaited; one after the other they would never
    // compete for memory.
    for (int i = 0; i < calls; ++i) endings.push_back(begin());
    int answered = 0;
    for (const auto& ending : endings) {
      const StatusCode code = ending();
      // The last is this client's own doing, whose buffers the others fill.
      EXPECT_THAT(code, testing::AnyOf(answer, StatusCode::UNAVAILABLE, StatusCode::OUT_OF_RANGE));
      answered += code == answer;
    }
    // Some calls may be turned away, but a node that turned all away would have served nobody.
    EXPECT_GT(answered, 0);
    honest.await_answer();
  }
  // After all this the heavy query must give the same answer as before, with nothing lost or cut
  // short.
  EXPECT_TRUE(google::protobuf::util::MessageDifferencer::Equals(answer_alone(), expected));
}

// Their clients rest as long as they like, and have nothing to try again but an export that hasn't
// begun.
TEST(ExportsOfASmallNodeTest, EndWholeAndLeaveRoomForWritesWhileTheyRest) {
  // 3200 texts of 64 KiB are 200 MiB for each export. Four of them side by side would come to 800
  // MiB of the node's 1 GiB.
  constexpr int DOCUMENTS = 3200;
  constexpr size_t EXPORTS = 4;
  const Node node{{.address_space = rlim_t{1} << 30}};
  const NodeClient& client = node.client();
  for (const char* name : {"texts", "other"})
    must(client.create_namespace(fmt::format("name: '{}'", name)));
  // The inner loop moves `i` on, 100 documents to a write. The number of documents must be a
  // multiple of 100, or the last write would go beyond it.
  for (int i = 0; i < DOCUMENTS;) {
    v1::WriteRequest request;
    request.set_namespace_("texts");
    for (const int end = i + 100; i < end; ++i) {
      v1::Document& document = *request.add_documents();
      document.set_doc_id(std::to_string(i));
      document.set_text(std::string(MIB / 16, 'x'));
    }
    must(client.write(request));
  }

  auto clients = BusyClient::connect(node.url()).value();
  clients.max_decoding_message_size(64 * MIB);
  v1::ExportRequest everything;
  everything.set_namespace_("texts");
  everything.set_include_text(true);
  std::vector<BusyClient::Export> exports;
  std::vector<int> received;
  for (size_t i = 0; i < EXPORTS; ++i) {
    exports.push_back(clients.export_documents(everything));
    // The first page shows that the export has begun. From then on it holds its place in the node,
    // though nobody reads on.
    received.push_back(must(exports.back().message()).value().documents_size());
  }
  exports.push_back(clients.export_documents(everything));  // waits for one of the others
  // Its first page isn't awaited here: it comes when another export ends, and only this thread
  // could read one to its end.
  received.push_back(0);
  // 32 MiB of writes while the exports rest; `must` lets none of them be refused.
  for (int i = 0; i < 4; ++i) write(client, "other", "pump", std::string(8 * MIB, 'x'));

  // Reads one export to its end before the next. The waiting one is last, so the others have made
  // room by then.
  for (size_t i = 0; i < exports.size(); ++i) {
    while (const auto page = must(exports[i].message())) received[i] += page->documents_size();
  }
  // Also the one that had to wait must be whole, and so must those that rested after their first
  // page.
  EXPECT_THAT(received, testing::Each(DOCUMENTS));
}

}  // namespace
}  // namespace korvel::tests

#endif
