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

constexpr rlim_t ADDRESS_SPACE = rlim_t{5} << 30;
constexpr size_t MIB = size_t{1} << 20;

std::string repeated(std::string_view text, size_t count) {
  std::string all;
  all.reserve(text.size() * count);
  for (size_t i = 0; i < count; ++i) all += text;
  return all;
}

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

// Asks the same question over and over, and wants the same hits each time.
class HonestClient {
 public:
  explicit HonestClient(const Node& node) : client_(node.url()), hits_(ask()) {}
  ~HonestClient() {
    stopped_ = true;
    thread_.join();
    EXPECT_EQ(wrong_answers_, 0);
  }

  // Returns when a question that is put from now on has its answer.
  void await_answer() const {
    const uint64_t before = answers_;
    EXPECT_TRUE(eventually([&] { return answers_ >= before + 2; }));
  }

 private:
  std::string ask() const {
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
  std::thread thread_{[this] { work(); }};
};

class HostileRequestsTest : public testing::Test {
 protected:
  HostileRequestsTest() {
    for (const char* name : {"docs", "long"})
      must(client.create_namespace(fmt::format("name: '{}'", name)));
    v1::WriteRequest request;
    request.set_namespace_("docs");
    for (int i = 0; i < 1000; ++i) {
      v1::Document& document = *request.add_documents();
      document.set_doc_id(std::to_string(i));
      document.set_text(fmt::format("w{} w{} leaks oil, as a pump does.", i, i % 7));
    }
    must(client.write(request));
  }

  Node node{{.address_space = ADDRESS_SPACE}};
  const NodeClient& client = node.client();
};

TEST_F(HostileRequestsTest, AreAnsweredOrRefusedWhileOthersAreServed) {
  write(client, "long", "# " + repeated("heading ", 75'000) + repeated("\n## b\nword", 5000));
  write(client, "long", repeated("a. ", MIB / 2));
  write(client, "long", repeated("pump ", MIB / 4));
  const HonestClient honest(node);

  const auto query = [&](v1::QueryRequest request) {
    return [&, request = std::move(request)] { return code_of(client.query(request)); };
  };
  v1::BatchQueryRequest batch;
  for (int i = 0; i < 500; ++i) *batch.add_queries() = terms_of("long", "pump");
  const std::vector<StatusCode> answered = {StatusCode::OK};
  const std::vector<StatusCode> refused = {StatusCode::INVALID_ARGUMENT};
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
         StatusCode code = StatusCode::OK;
         for (char c = 'a'; c < 'k' && code == StatusCode::OK; ++c)
           code = code_of(client.query(terms_of("docs", std::string(2 * MIB, c))));
         return code;
       },
       answered},
  };
  for (const auto& [name, send, answers] : cases) {
    SCOPED_TRACE(name);
    EXPECT_THAT(answers, testing::Contains(send()));
    honest.await_answer();
  }
}

// Each is answered when it comes alone. Together they would hold some 6 GB.
TEST_F(HostileRequestsTest, AsManyHeavyQueriesAsMayRunLeaveTheNodeServing) {
  for (int i = 0; i < 8; ++i) write(client, "long", "pump", std::string(MIB, 'x'));
  v1::QueryRequest heavy = terms_of("long", "pump");
  heavy.set_explain(true);  // which passes by the result cache
  const auto answer_alone = [&] {
    v1::QueryResponse answer = must(client.query(heavy));
    answer.clear_receipt();
    return answer;
  };
  const v1::QueryResponse expected = answer_alone();
  EXPECT_GT(expected.ByteSizeLong(), 8 * MIB);

  const HonestClient honest(node);
  auto clients = proto::DataServiceClient::connect(node.url()).value();
  clients.max_decoding_message_size(16 * MIB);
  std::vector<proto::PendingResponse<v1::QueryResponse>> calls;
  for (int i = 0; i < 256; ++i) calls.push_back(clients.query(heavy));
  int answered = 0;
  for (auto& call : calls) {
    const StatusCode code = code_of(call.result());
    // The last is this client's own doing, whose buffers the others fill.
    EXPECT_THAT(code,
                testing::AnyOf(StatusCode::OK, StatusCode::UNAVAILABLE, StatusCode::OUT_OF_RANGE));
    answered += code == StatusCode::OK;
  }
  EXPECT_GT(answered, 0);
  honest.await_answer();
  EXPECT_TRUE(google::protobuf::util::MessageDifferencer::Equals(answer_alone(), expected));
}

}  // namespace
}  // namespace korvel::tests

#endif
