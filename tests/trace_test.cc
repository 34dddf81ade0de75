// What a node sends to a collector of traces. The collector here reads by the field numbers that
// OTLP publishes, and not with the node's own message definitions.
#include <atomic>
#include <mutex>
#include <thread>

#include <gmock/gmock.h>
#include <google/protobuf/unknown_field_set.h>
#include <grpcpp/generic/async_generic_service.h>
#include <grpcpp/grpcpp.h>

#include "node.h"

namespace korvel::tests {
namespace {

using google::protobuf::UnknownField;
using testing::HasSubstr;

// The values of one field of a message; integers in decimal.
std::vector<std::string> all(const std::string& message, int number) {
  // No message type is known here, so each field of the encoding lands among the unknown ones,
  // under its number and wire type. Nested messages stay as bytes, which can be passed to this
  // function again.
  google::protobuf::UnknownFieldSet fields;
  EXPECT_TRUE(fields.ParseFromString(message));
  std::vector<std::string> values;
  for (int i = 0; i < fields.field_count(); ++i) {
    const UnknownField& field = fields.field(i);
    if (field.number() != number) continue;
    if (field.type() == UnknownField::TYPE_VARINT) values.push_back(std::to_string(field.varint()));
    if (field.type() == UnknownField::TYPE_FIXED64)
      values.push_back(std::to_string(field.fixed64()));
    if (field.type() == UnknownField::TYPE_LENGTH_DELIMITED)
      values.push_back(field.length_delimited());
  }
  return values;
}

// A missing field makes at() throw, which fails the test instead of passing for an empty value.
std::string one(const std::string& message, int number) { return all(message, number).at(0); }

// Those that are texts or integers.
std::map<std::string, std::string> attributes(const std::string& message, int number) {
  std::map<std::string, std::string> attributes;
  for (const std::string& attribute : all(message, number)) {
    // An OTLP attribute has its key in field 1 and its value in field 2, a message in which field
    // 1 is a text and field 3 an integer. For k=7, field 1 holds "k" and field 3 within field 2
    // holds 7, which gives {"k", "7"}. Values of other types are left out.
    for (const int kind : {1, 3}) {
      for (const std::string& value : all(one(attribute, 2), kind))
        attributes[one(attribute, 1)] = value;
    }
  }
  return attributes;
}

// Takes calls as raw bytes, whatever their method, and keeps each request for spans_named to take
// apart. gRPC delivers them on threads of its own while the test reads, hence the mutex.
class Collector final : grpc::CallbackGenericService {
 public:
  Collector() {
    // Port 0 lets the system pick a free one, which BuildAndStart stores in port_.
    server_ = grpc::ServerBuilder()
                  .AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port_)
                  .RegisterCallbackGenericService(this)
                  .BuildAndStart();
  }
  // The deadline has already come, so calls still open are cancelled at once. Without it the
  // shutdown would wait for the hanging ones.
  ~Collector() override { server_->Shutdown(std::chrono::system_clock::now()); }

  std::string url() const { return "http://127.0.0.1:" + std::to_string(port_); }

  // The way down is request, resource spans (1), scope spans (2), spans (2), with a span's name in
  // field 5. Only the first resource and the first scope of a request are looked at. The spans
  // come back still encoded, for one() and attributes().
  std::vector<std::string> spans_named(const std::string& name) {
    std::lock_guard guard(mutex_);
    std::vector<std::string> spans;
    for (const std::string& request : requests_) {
      const std::string resource_spans = one(request, 1);
      EXPECT_EQ(attributes(one(resource_spans, 1), 1)["service.name"], "korvel");
      const std::string scope_spans = one(resource_spans, 2);
      EXPECT_EQ(one(one(scope_spans, 1), 1), "korvel");
      std::ranges::copy_if(all(scope_spans, 2), std::back_inserter(spans),
                           [&](const std::string& span) { return one(span, 5) == name; });
    }
    return spans;
  }

  // Calls are then read but never answered.
  std::atomic<bool> hangs = false;

 private:
  struct Call final : grpc::ServerGenericBidiReactor {
    // The flag is copied, so that a call keeps to one behaviour. If it changed halfway, a call
    // could be finished twice, or not at all.
    explicit Call(Collector& collector) : collector(collector), hangs(collector.hangs) {
      StartRead(&request);
    }

    void OnReadDone(bool ok) override {
      grpc::Slice bytes;
      if (ok && request.DumpToSingleSlice(&bytes).ok()) {
        std::lock_guard guard(collector.mutex_);
        // A request is kept before the question of an answer comes up, so spans sent to a hanging
        // collector count too.
        collector.requests_.emplace_back(bytes.begin(), bytes.end());
      }
      if (!hangs) StartWriteAndFinish(&response, {}, grpc::Status::OK);
    }
    // A hanging call must still be finished once it is cancelled, or OnDone wouldn't come and the
    // server couldn't shut down. A call that was answered has had its finish already.
    void OnCancel() override {
      if (hangs) Finish(grpc::Status::CANCELLED);
    }
    // This is the last that gRPC calls on a reactor, so nothing uses it afterwards.
    void OnDone() override { delete this; }

    Collector& collector;
    const bool hangs;
    // It must stand before response, which is built from it. The empty slice is a valid answer,
    // since a protobuf message with no field set takes no bytes.
    const grpc::Slice nothing;
    grpc::ByteBuffer request;
    grpc::ByteBuffer response{&nothing, 1};
  };

  grpc::ServerGenericBidiReactor* CreateReactor(
      grpc::GenericCallbackServerContext* context) override {
    EXPECT_EQ(context->method(), "/opentelemetry.proto.collector.trace.v1.TraceService/Export");
    // Metadata keys travel in lower case, and the header setting is percent-encoded: Api-Key=a%20b
    // has to arrive as api-key with "a b".
    const auto key = context->client_metadata().find("api-key");
    EXPECT_TRUE(key != context->client_metadata().end() && key->second == "a b");
    return new Call(*this);
  }

  std::mutex mutex_;
  std::vector<std::string> requests_;
  int port_ = 0;
  std::unique_ptr<grpc::Server> server_;
};

class Traces : public testing::Test {
 protected:
  // Two nodes, so that a query fans out; the first one exports.
  void start(std::vector<std::string> variables) {
    // The delay is in milliseconds; a short one lets spans arrive while a test waits for them.
    variables.insert(variables.end(),
                     {"OTEL_BSP_SCHEDULE_DELAY=20", "OTEL_EXPORTER_OTLP_HEADERS=Api-Key=a%20b"});
    const std::string bucket = "file://" + bucket_.path();
    peer_.emplace(NodeConfig{.bucket_url = bucket});
    node_.emplace(
        NodeConfig{.bucket_url = bucket,
                   .flags = {"--otlp-endpoint", collector_.url(), "--seal-threshold", "1"},
                   .variables = variables});
    must(node_->client().create_namespace("name: 'docs'"));
    must(node_->client().write(
        "namespace: 'docs' flush: true documents {doc_id: 'd1' text: 'pump'}"));
  }

  // Never the same twice, for the cache.
  void query() {
    must(node_->client().query("namespace: 'docs' k: 7 terms: ['pump', 'w" +
                               std::to_string(++queries_) + "']"));
  }
  bool a_fanout_arrives() {
    // Spans are sent in the background, after the answer to their query. Each turn asks anew, so
    // it doesn't matter which query's span comes first.
    return eventually([&] {
      query();
      return !collector_.spans_named("fanout").empty();
    });
  }

  // Members are destroyed in reverse, so the nodes stop before the collector and the bucket that
  // they use.
  Collector collector_;
  base::TempDir bucket_;
  std::optional<Node> peer_;
  std::optional<Node> node_;
  int queries_ = 0;
};

TEST_F(Traces, AFanOutIsASpan) {
  start({"OTEL_EXPORTER_OTLP_TRACES_COMPRESSION=gzip"});
  ASSERT_TRUE(a_fanout_arrives());
  const std::string span = collector_.spans_named("fanout")[0];
  EXPECT_EQ(attributes(span, 9),
            (std::map<std::string, std::string>{
                {"namespace", "docs"}, {"sealed", "1"}, {"nodes", "2"}, {"k", "7"}}));
  // These are the trace id and the span id, as raw bytes.
  EXPECT_EQ(one(span, 1).size(), 16);
  EXPECT_EQ(one(span, 2).size(), 8);
  // Kind 1 is an internal span.
  EXPECT_EQ(one(span, 6), "1");
  // Start and end are nanoseconds since 1970, compared here as texts. That orders them rightly
  // because both have 19 digits.
  EXPECT_LT(one(span, 7), one(span, 8));
  EXPECT_EQ(node_->out(), "");
}

TEST_F(Traces, AHungCollectorHoldsUpNoQueryAndCostsOnlySpans) {
  // This has to come before the node starts, as each call copies the flag when it begins.
  collector_.hangs = true;
  start({"OTEL_BSP_MAX_QUEUE_SIZE=4", "OTEL_EXPORTER_OTLP_TIMEOUT=0", "OTEL_BSP_EXPORT_TIMEOUT=0"});
  for (int i = 0; i < 50; ++i) query();
  // All fifty queries were answered, or must() would have failed. The queue holds four spans, so
  // no more than four may have gone out in the batch that hangs; the others are dropped.
  EXPECT_LE(collector_.spans_named("fanout").size(), 4);
}

TEST(TraceSettings, BadOnesRefuseTheStartWithoutShowingHeaders) {
  const base::TempDir data;
  const auto refusal = [&](std::string endpoint, std::string variable) {
    const Outcome outcome = korva({"serve", "--data-dir", data.path(), "--listen", "127.0.0.1:0",
                                   "--otlp-endpoint", endpoint},
                                  {variable});
    EXPECT_EQ(outcome.status, 1);
    EXPECT_THAT(outcome.err, HasSubstr("building the OTLP exporter"));
    return outcome.err;
  };
  EXPECT_THAT(refusal("collector", "A=b"), HasSubstr("invalid URL"));
  // %0A stands for a line break, which a header's value can't contain. The refusal may say so, but
  // not quote the value.
  EXPECT_THAT(refusal("http://collector", "OTEL_EXPORTER_OTLP_HEADERS=key=secret%0A"),
              testing::Not(HasSubstr("secret")));
}

}  // namespace
}  // namespace korvel::tests
