/*
 * Checks how details are packed into a status and read back, and how sendable shortens a status
 * that is too long for a response's headers. Whether the shortened form is short enough is decided
 * by a real gRPC client: a local server answers its calls with the status under test, and code,
 * text and details must arrive unchanged.
 */
#include "proto/codec/status_details.h"

#include <string>

#include <grpcpp/grpcpp.h>
#include <gtest/gtest.h>

#include "base/hex.h"
#include "base/utf8.h"
#include "google/rpc/status.pb.h"
#include "korvel/v1/data_service.grpc.pb.h"

namespace korvel::proto {
namespace {

TEST(StatusDetailsTest, WrapsADetailInTheStandardEnvelope) {
  v1::Overloaded overloaded;
  overloaded.set_resource("engine");
  overloaded.set_retry_after_ms(50);
  const grpc::Status status = overloaded_status("busy", overloaded);
  EXPECT_EQ(status.error_code(), grpc::StatusCode::UNAVAILABLE);
  EXPECT_EQ(status.error_message(), "busy");
  const std::string url = "type.googleapis.com/korvel.v1.Overloaded";
  // 08 0e is code 14, and 1a 36 announces 54 bytes of detail: 2 + 40 for the type's URL and 2 + 10
  // for its value. The literals are split because a hex escape would take in a following letter
  // such as the b of "busy".
  EXPECT_EQ(status.error_details(), std::string("\x08\x0e\x12\x04") + "busy" + "\x1a\x36\x0a\x28" +
                                        url + "\x12\x0a\x0a\x06" + "engine" + "\x10\x32");
  EXPECT_EQ(overloaded_detail(status)->retry_after_ms(), 50);
  EXPECT_FALSE(not_writer_detail(status));

  v1::NotWriter not_writer;
  not_writer.set_namespace_("logs");
  not_writer.set_holder_addr("node-2:7700");
  const grpc::Status other = not_writer_status("", not_writer);
  EXPECT_EQ(other.error_code(), grpc::StatusCode::FAILED_PRECONDITION);
  EXPECT_EQ(not_writer_detail(other)->holder_addr(), "node-2:7700");
  EXPECT_FALSE(overloaded_detail(other));

  // Without a value, the detail is its name alone.
  EXPECT_TRUE(overloaded_detail(overloaded_status("busy", {})));
  // Empty details parse as an envelope that holds nothing; the lone byte below doesn't parse at
  // all. Neither gives a detail.
  EXPECT_FALSE(overloaded_detail(grpc::Status::OK));
  EXPECT_FALSE(overloaded_detail({grpc::StatusCode::UNAVAILABLE, "busy", "\xff"}));
}

// Answers every call with one status.
class Refusal : public grpc::CallbackGenericService {
 public:
  // Set between calls only: the client waits for each answer before the next status is stored.
  grpc::Status status;

 private:
  struct Call : grpc::ServerGenericBidiReactor {
    explicit Call(const grpc::Status& status) { Finish(status); }
    // The last callback of a reactor, so the object made with `new` in CreateReactor can free
    // itself here.
    void OnDone() override { delete this; }
  };
  grpc::ServerGenericBidiReactor* CreateReactor(grpc::GenericCallbackServerContext*) override {
    return new Call(status);
  }
};

TEST(StatusDetailsTest, ClientsAcceptWhatIsCut) {
  // Declared before the server, and so destroyed after it, because the server keeps a pointer to
  // it.
  Refusal refusal;
  int port = 0;
  grpc::ServerBuilder builder;
  builder.AddListeningPort("127.0.0.1:0", grpc::InsecureServerCredentials(), &port);
  builder.RegisterCallbackGenericService(&refusal);
  const auto server = builder.BuildAndStart();
  const auto client = v1::DataService::NewStub(
      grpc::CreateChannel("127.0.0.1:" + std::to_string(port), grpc::InsecureChannelCredentials()));

  v1::Overloaded detail;
  detail.set_resource("engine");
  // Characters that cost 1, 3, 6 and 9 bytes when percent-encoded, and line breaks, which cost 3.
  for (const std::string unit : {"a", "%", "é", "語", "a\n", "\n"}) {
    std::string text = "first line\n";
    for (int i = 0; i < 20'000; ++i) text += unit;
    text += "\nlast line\n";
    for (const grpc::Status& status : {grpc::Status(grpc::StatusCode::INVALID_ARGUMENT, text),
                                       overloaded_status(text, detail)}) {
      refusal.status = sendable(status);
      const std::string cut = refusal.status.error_message();
      EXPECT_TRUE(cut.starts_with("first line\n") && cut.ends_with("\n[...]\nlast line")) << cut;
      EXPECT_TRUE(base::is_valid_utf8(cut));
      // At worst a byte of text costs 3 in the message and 2 more in the details; 7500 bytes then
      // hold somewhat under 1500.
      EXPECT_GT(cut.size(), 1400);

      grpc::ClientContext context;
      v1::HealthResponse response;
      const grpc::Status received = client->Health(&context, {}, &response);
      EXPECT_EQ(received.error_code(), status.error_code()) << unit;
      EXPECT_EQ(received.error_message(), cut);
      EXPECT_EQ(received.error_details(), refusal.status.error_details());
      EXPECT_EQ(overloaded_detail(received).has_value(), !status.error_details().empty());
    }
  }
  server->Shutdown();
}

TEST(StatusDetailsTest, CutsOnlyWhatIsTooLong) {
  // 7000 plain letters cost 7000 bytes, below the limit of 7500.
  const grpc::Status short_status(grpc::StatusCode::NOT_FOUND, std::string(7000, 'a'));
  EXPECT_EQ(sendable(short_status).error_message(), short_status.error_message());

  // One long line keeps its beginning and its end.
  const std::string line = "begin" + std::string(20'000, '-') + "end";
  const std::string cut = sendable({grpc::StatusCode::INTERNAL, line}).error_message();
  EXPECT_TRUE(cut.starts_with("begin---") && cut.ends_with("---end")) << cut;

  // A detail too long for itself is left out.
  v1::NotWriter detail;
  // As base64 this takes more than half of the limit, so sendable gives up the details and keeps
  // the text.
  detail.set_namespace_(std::string(10'000, 'n'));
  const grpc::Status status = sendable(not_writer_status("not the writer", detail));
  EXPECT_EQ(status.error_details(), "");
  EXPECT_EQ(status.error_message(), "not the writer");
}

}  // namespace
}  // namespace korvel::proto
