#include "objstore/s3_store.h"

#include <cstdlib>
#include <optional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/file.h"
#include "base/testing/test_environment.h"
#include "objstore/s3_bucket.h"
#include "objstore/testing/s3_test_server.h"
#include "objstore/testing/store_contract.h"

namespace korvel::objstore {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Fault = S3TestServer::Fault;
using None = PutCondition::None;
using IfNotExists = PutCondition::IfNotExists;
using IfMatch = PutCondition::IfMatch;

// The stores that tests open in other processes take their credentials from the environment.
void export_credentials(const S3Config& config) {
  ::setenv("KORVEL_S3_KEY", config.access_key.c_str(), 1);
  ::setenv("KORVEL_S3_SECRET", config.secret_key.c_str(), 1);
}

// A real service, if the environment names one when the tests start.
const std::optional<S3Config> REAL_SERVICE = S3Config::from_env();

std::shared_ptr<ObjectStore> open_real_bucket() {
  const auto bucket = S3Bucket::create(*REAL_SERVICE).value();
  const auto http = HttpClient::create({}).value();
  const bool exists = bucket.send(*http, {.method = "HEAD", .key = ""}).has_value();
  if (!exists) (void)bucket.send(*http, {.method = "PUT", .key = ""});
  export_credentials(*REAL_SERVICE);
  return open_s3_store(*REAL_SERVICE).value();
}

std::shared_ptr<ObjectStore> open_bucket() {
  if (REAL_SERVICE) return open_real_bucket();
  static const S3TestServer server;
  S3Config config = server.config();
  export_credentials(config);
  config.root = "/a root//of two levels/";
  return open_s3_store(config).value();
}

INSTANTIATE_TEST_SUITE_P(S3, StoreContract, testing::Values(Backend{open_bucket}));

std::string text_of(const Result<std::string>& result) {
  return result ? *result : result.error().message();
}

class S3Store : public testing::Test {
 protected:
  // Doesn't wait between attempts.
  std::shared_ptr<ObjectStore> open(S3StoreOptions options = {}) {
    options.first_pause = {};
    return open_s3_store(server_.config(), options).value();
  }

  S3TestServer server_;
  std::shared_ptr<ObjectStore> store_ = open();
};

TEST_F(S3Store, RecognisesItsOwnPutWhenTheFirstAnswerWasLost) {
  server_.fail_next({Fault::LostAnswer});
  const auto created = store_->put("k", "one", IfNotExists{});
  ASSERT_TRUE(created) << created.error().message();
  server_.fail_next({Fault::LostAnswer, Fault::LostAnswer});
  const auto replaced = store_->put("k", "two", IfMatch{*created});
  ASSERT_TRUE(replaced) << replaced.error().message();
  EXPECT_EQ(store_->get_with_version("k")->version, *replaced);
  server_.fail_next({Fault::LostAnswer, Fault::LostAnswer, Fault::LostAnswer, Fault::LostAnswer});
  const auto never_answered = store_->put("other", "one", IfNotExists{});
  ASSERT_TRUE(never_answered) << never_answered.error().message();
  EXPECT_EQ(store_->get_with_version("other")->version, *never_answered);

  // It comes to the same whether the connection breaks or the answer is waited for in vain.
  const auto hasty = open({.quick_limits = {.wait = std::chrono::seconds(1)}});
  server_.fail_next({Fault::NoAnswer});
  const auto given_up = hasty->put("k", "two again", IfMatch{*replaced});
  ASSERT_TRUE(given_up) << given_up.error().message();
  EXPECT_EQ(store_->get_with_version("k")->version, *given_up);

  // Somebody else's object stays a refusal.
  server_.fail_next({Fault::Unavailable});
  const auto refused = store_->put("k", "three", IfNotExists{});
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().is<ObjectStoreError::PreconditionFailed>());
  // Without a doubt about an earlier attempt, equal bytes are no success either.
  EXPECT_FALSE(store_->put("k", "two again", IfNotExists{}));
}

TEST_F(S3Store, RetriesTemporaryFailuresThreeTimes) {
  ASSERT_TRUE(store_->put("k", "text", None{}));
  server_.take_requests();
  server_.fail_next({Fault::Unavailable, Fault::LostAnswer, Fault::Unavailable});
  EXPECT_EQ(text_of(store_->get("k")), "text");
  EXPECT_EQ(server_.take_requests().size(), 4u);

  server_.fail_next(
      {Fault::Unavailable, Fault::Unavailable, Fault::Unavailable, Fault::Unavailable});
  EXPECT_EQ(text_of(store_->get("k")),
            "object-store error: get: the service answered 503 | caused by: SlowDown: told & "
            "tested");
  EXPECT_EQ(server_.take_requests().size(), 4u);

  server_.fail_next({Fault::Unavailable});
  EXPECT_FALSE(store_->get_with_version("k"));
  EXPECT_THAT(server_.take_requests(), ElementsAre("GET /bucket/k"));
  store_->set_patient(true);
  server_.fail_next({Fault::Unavailable});
  EXPECT_TRUE(store_->get_with_version("k"));
}

TEST_F(S3Store, MapsWhatAPutIsAnswered) {
  server_.fail_next({Fault::Conflict});
  EXPECT_EQ(text_of(store_->put("k", "", IfNotExists{})), "object-store conflict for key k");
  server_.fail_next({Fault::Conflict});
  EXPECT_EQ(text_of(store_->put("k", "", None{})),
            "object-store error: put_if: the service answered 409 | caused by: "
            "ConditionalRequestConflict: told & tested");
  EXPECT_EQ(text_of(store_->put("k", "", IfMatch{"e1"})), "object not found: k");

  S3Config config = server_.config();
  config.bucket = "missing";
  const auto missing = open_s3_store(config).value();
  EXPECT_EQ(text_of(missing->put("k", "", None{})), "object-store conflict for key k");
  EXPECT_FALSE(missing->remove("k"));
  config = server_.config();
  config.secret_key = "wrong";
  EXPECT_THAT(text_of(open_s3_store(config).value()->put("k", "", None{})),
              HasSubstr("answered 403 | caused by: SignatureDoesNotMatch"));
}

TEST_F(S3Store, CopesWithServicesThatLeaveThingsOut) {
  server_.fail_next({Fault::NoETag});
  EXPECT_EQ(text_of(store_->put("k", "0123456789", None{})), "");
  server_.fail_next({Fault::NoETag});
  EXPECT_EQ(store_->get_with_version("k").error().message(),
            "object-store error: get_with_version: successful read for k returned no ETag");

  server_.fail_next({Fault::WebPage});
  EXPECT_EQ(store_->list("").error().message(),
            "object-store error: list: the answer is no whole listing");

  const auto whole_object_for = [&](uint64_t offset, uint64_t len) {
    server_.fail_next({Fault::NoRanges});
    return text_of(store_->get_range("k", offset, len));
  };
  EXPECT_EQ(whole_object_for(3, 4), "3456");
  EXPECT_EQ(whole_object_for(8, 4), "range 8+4 out of bounds for object k (10 bytes)");
  EXPECT_EQ(whole_object_for(12, 1), "range 12+1 out of bounds for object k (10 bytes)");
}

TEST_F(S3Store, LimitsEachWaitForTheService) {
  ASSERT_TRUE(store_->put("k", "text", None{}));
  // The message tells which limits held.
  constexpr HttpLimits THESE{.wait = std::chrono::milliseconds(50)};
  constexpr HttpLimits OTHERS{.whole = std::chrono::milliseconds(50)};
  const auto quick = open({.limits = OTHERS, .quick_limits = THESE, .bulk_limits = OTHERS});
  const auto usual = open({.limits = THESE, .quick_limits = OTHERS, .bulk_limits = OTHERS});
  const auto bulk = open({.limits = OTHERS, .quick_limits = OTHERS, .bulk_limits = THESE});
  const std::string middling(S3StoreOptions::SMALL_BODY_BYTES, 'x');
  const std::string large(S3StoreOptions::BULK_BODY_BYTES, 'x');
  const auto read = [](ObjectStore& store) {
    const auto stored = store.get_with_version("k");
    return stored ? stored->bytes : stored.error().message();
  };
  const auto listed = [](const Result<std::vector<ListedObject>>& objects) {
    return objects ? "" : objects.error().message();
  };

  server_.fail_all(Fault::HalfABody);
  EXPECT_THAT(read(*quick), HasSubstr("the service did not answer in time"));
  server_.fail_all(Fault::Silence);
  for (const std::string& failure :
       {read(*quick), text_of(quick->put("k", "", None{})), listed(quick->list_few("")),
        listed(usual->list("")), text_of(usual->get("k")),
        text_of(usual->put("k", middling, IfNotExists{})), text_of(bulk->put("k", large, None{}))})
    EXPECT_THAT(failure, HasSubstr("the service did not answer in time"));
}

// It takes longer in all than the service may be silent.
TEST_F(S3Store, GoesOnWithAnUploadForAsLongAsItMoves) {
  const auto store = open({.limits = {.wait = std::chrono::seconds(2)}});
  server_.receive_slowly(std::chrono::milliseconds(50));
  const auto stored = store->put("k", std::string(4 << 20, 'x'), None{});
  EXPECT_TRUE(stored) << stored.error().message();
}

// It looks like a machine that has gone: nothing takes what is sent.
TEST(HttpClient, GivesUpOnAMachineThatShowsNoSignOfLife) {
  const base::File listener(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t length = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  ASSERT_TRUE(::bind(listener.fd(), any, length) == 0 && ::listen(listener.fd(), 1) == 0 &&
              ::getsockname(listener.fd(), any, &length) == 0);
  const auto client = HttpClient::create({.vanished = std::chrono::seconds(1)}).value();
  const std::string body(S3StoreOptions::BULK_BODY_BYTES, 'x');
  const auto answer =
      client->send({.method = "PUT",
                    .url = fmt::format("http://127.0.0.1:{}/", ntohs(address.sin_port)),
                    .headers = {},
                    .body = body});
  ASSERT_FALSE(answer);
  EXPECT_TRUE(answer.error().is_temporary);
  EXPECT_THAT(answer.error().cause, HasSubstr("timed out"));
}

TEST_F(S3Store, RefusesKeysThatNameNoObject) {
  ASSERT_TRUE(store_->put("dir/object", "text", None{}));
  const auto bucket = S3Bucket::create(server_.config());
  ASSERT_TRUE(bucket->send(**HttpClient::create({}), {.method = "PUT", .key = "dir/"}));
  server_.take_requests();
  for (const char* key : {"", "dir/"}) {
    EXPECT_FALSE(store_->put(key, "text", None{}));
    EXPECT_FALSE(store_->get(key));
    EXPECT_FALSE(store_->get_with_version(key));
    EXPECT_FALSE(store_->get_range(key, 0, 1));
  }
  EXPECT_FALSE(store_->remove(""));
  EXPECT_THAT(server_.take_requests(), ElementsAre());
  EXPECT_THAT(*store_->list(""), ElementsAre(ListedObject{"dir/object", 4}));
}

TEST_F(S3Store, AddressesEveryKeyAsItStands) {
  const std::string keys[] = {"/x", "a//b", "a/../b", "a b+c%20%d&e=f?#\\", "line\r\nfeed\x01",
                              "é~"};
  for (const std::string& key : keys) {
    ASSERT_EQ(text_of(store_->put(key, key, IfNotExists{})).size(), 32u) << key;
    EXPECT_EQ(text_of(store_->get(key)), key);
    EXPECT_THAT(*store_->list(key), ElementsAre(ListedObject{key, key.size()}));
  }
  EXPECT_EQ(store_->list("")->size(), std::size(keys));
  // A version that could end its header never gets that far.
  EXPECT_EQ(text_of(store_->put("é~", "", IfMatch{"v\r\nx-amz-acl: public-read"})),
            "object-store precondition failed for key é~");
}

TEST(S3StoreConfig, ReadsTheEnvironment) {
  base::TestEnvironment environment;
  for (const char* name : {"BUCKET", "REGION", "KEY", "SECRET", "ROOT", "ENDPOINT"})
    environment.set(std::string("KORVEL_S3_") + name, std::nullopt);
  environment.set("KORVEL_S3_BUCKET", "b");
  EXPECT_FALSE(S3Config::from_env());
  environment.set("KORVEL_S3_BUCKET", std::nullopt);

  environment.set("KORVEL_S3_ENDPOINT", "http://e:9000");
  auto config = S3Config::from_env().value();
  const auto described = [&] { return open_s3_store(config).value()->describe(); };
  EXPECT_EQ(described(),
            "s3 bucket korvel-wal at http://e:9000 (region us-east-1, path-style, access key id )");

  environment.set("KORVEL_S3_ROOT", "");
  environment.set("KORVEL_S3_KEY", "k1");
  environment.set("KORVEL_S3_SECRET", "s3cret");
  environment.set("KORVEL_S3_REGION", "\xFF");
  config = S3Config::from_env().value();
  EXPECT_EQ(config.secret_key, "s3cret");
  EXPECT_EQ(config.root, "");
  EXPECT_EQ(described(),
            "s3 bucket korvel-wal at http://e:9000 (region us-east-1, path-style, access key id "
            "k1)");
  config.root = "data";
  config.path_style = false;
  EXPECT_EQ(described(),
            "s3 bucket korvel-wal/data at http://e:9000 (region us-east-1, virtual-host, access "
            "key id k1)");
}

TEST(S3StoreConfig, RefusesWhatCannotBeAddressed) {
  const struct {
    const char* endpoint;
    const char* bucket;
    bool path_style;
    const char* refusal;
  } cases[] = {
      {"localhost:9000", "b", true, ""},
      {"https://[::1]:9000/gateway/", "b c", true, ""},
      {"", "b", true, "the endpoint is not a plain http or https URL"},
      {"ftp://e", "b", true, "the endpoint is not a plain http or https URL"},
      {"http://user:password@e", "b", true, "the endpoint is not a plain http or https URL"},
      {"http://e/?x=1", "b", true, "the endpoint is not a plain http or https URL"},
      {"http://e", "", true, "the bucket has no name"},
      {"http://e", "x/y", false, "the bucket's name can't be part of a host name"},
  };
  for (const auto& [endpoint, bucket, path_style, refusal] : cases) {
    const auto store =
        open_s3_store({.endpoint = endpoint, .bucket = bucket, .path_style = path_style});
    EXPECT_EQ(store ? "" : store.error().message(),
              *refusal == '\0' ? "" : std::string("object-store error: build operator: ") + refusal)
        << endpoint;
  }
}

}  // namespace
}  // namespace korvel::objstore
