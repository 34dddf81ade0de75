// What is particular to Kubernetes; what every backend must do is in lease_backend_test.cc.
#include "server/lease/k8s_leases.h"

#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>
#include <nlohmann/json.hpp>

#include "base/testing/manual_clock.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/kube_test_server.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using Json = nlohmann::json;
using ::testing::HasSubstr;

const manifest::BucketRoot ROOT{"korvel", "dev"};

class K8sLeasesTest : public ::testing::Test {
 protected:
  Result<std::unique_ptr<LeaseBackend>> open(const KubernetesOptions& options) {
    return K8sLeases::from_settings(options, ROOT, clock_);
  }
  // Without a held epoch, each call begins a new one, even under the same holder.
  Result<LeaseGrant> acquire(std::optional<uint64_t> held_epoch = {}) {
    return leases_->acquire({.namespace_name = "docs",
                             .holder = "a:1",
                             .lease_time = 10'200ms,
                             .grace = 2s,
                             .commit_mode_byte = 2,
                             .held_epoch = held_epoch,
                             .close_log = [](const LeaseRecord&) { return 0; },
                             .highest_epoch_used = [] { return 0; }});
  }
  Json stored() { return Json::parse(server_.lease(lease_name(ROOT, "docs"))); }

  base::ManualClock clock_{1'700'000'000'007};
  KubeTestServer server_;
  // Declared after the server and the clock, as it is opened from both.
  std::unique_ptr<LeaseBackend> leases_ = must(open(server_.options()));
};

TEST(LeaseName, IsReadableAndUnique) {
  EXPECT_EQ(lease_name(ROOT, "Orders.EU"), "korvel-korvel-dev-orders-eu-c93b07fbde760017");
  // No ASCII letter or digit is left in any of these, so `ns` takes the place of the readable
  // part.
  EXPECT_THAT(lease_name({"_", "é"}, "--"), ::testing::StartsWith("korvel-ns-"));
  // `korvel-dev-` leaves room for 29 of the 60 letters, so the `y` at the end of the other name
  // can show only in the hash.
  const std::string long_name(60, 'x');
  EXPECT_EQ(lease_name(ROOT, long_name).size(), 64);
  EXPECT_NE(lease_name(ROOT, long_name), lease_name(ROOT, long_name + "y"));
}

TEST_F(K8sLeasesTest, WritesLeasesThatToolsUnderstand) {
  must(acquire());
  EXPECT_EQ(stored()["spec"], Json::parse(R"({"holderIdentity": "a:1", "leaseDurationSeconds": 11,
      "renewTime": "2023-11-14T22:13:20.007000Z", "acquireTime": "2023-11-14T22:13:20.007000Z"})"));
  // 1'700'000'000'007 plus the lease time of 10'200.
  EXPECT_EQ(stored()["metadata"]["annotations"]["lease.korvel.io/expires-at-ms"], "1700000010207");

  server_.rotate_token("second-secret");
  // The first acquire began epoch 1, one above the 0 that highest_epoch_used gives. Holding it
  // makes this a renewal, which writes no acquireTime.
  const LeaseGrant renewed = must(acquire(1));
  EXPECT_FALSE(stored()["spec"].contains("acquireTime"));
  must(leases_->release("docs", renewed.version));
  EXPECT_EQ(stored()["spec"]["leaseDurationSeconds"], 1);
}

TEST_F(K8sLeasesTest, SaysWhatItCouldNotUse) {
  // Has a resource version, so that the answer passes KubeClient and fails only in decode_lease().
  const auto foreign = [](std::string annotations) {
    return R"({"metadata": {"resourceVersion": "1", "annotations": )" + annotations + "}}";
  };
  // The order of decode_lease() matters here: `+1` passes as a commit mode, so the failure is that
  // of the epoch, `-1`. The last body is one byte longer than the client accepts.
  const std::pair<KubeTestServer::Answer, std::string> cases[] = {
      {{200, foreign("null")}, "is not a korvel lease: no metadata.annotations. Refusing to guess"},
      {{200, foreign("{}")}, "missing annotation lease.korvel.io/commit-mode"},
      {{200, foreign(R"({"lease.korvel.io/commit-mode": "300"})")},
       "commit-mode out of range: 300"},
      {{200, foreign(R"({"lease.korvel.io/commit-mode": "+1", "lease.korvel.io/epoch": "-1"})")},
       "annotation lease.korvel.io/epoch: not a decimal"},
      {{200, "<html>"}, "response has no metadata.resourceVersion"},
      {{403, std::string(2000, 'x')}, "HTTP 403: " + std::string(512, 'x') + "…"},
      {{200, std::string((1 << 20) + 1, ' ')}, "reading the response body: "},
  };
  for (const auto& [answer, message] : cases) {
    server_.answer_next(answer);
    const std::string failure = failure_of(acquire());
    EXPECT_THAT(failure, HasSubstr(message));
    EXPECT_THAT(failure, ::testing::Not(HasSubstr("secret")));
  }
}

TEST_F(K8sLeasesTest, TrustsOnlyTheAuthorityOfItsAccount) {
  const KubeTestServer other;
  KubernetesOptions options = server_.options();
  // Now the CA bundle is that of one server and the address that of another. Opening still
  // succeeds, since it sends no request; the read fails at the handshake.
  options.api_server = other.options().api_server;
  EXPECT_THAT(failure_of(must(open(options))->read("docs")), HasSubstr("certificate"));
}

TEST_F(K8sLeasesTest, NamesWhatTheAccountLacks) {
  const KubernetesOptions options = server_.options();
  const auto file = [&](const char* name) { return options.service_account_dir + "/" + name; };
  // Framed as PEM but with broken content, this is damage; text without any frame, as below,
  // counts as no certificates.
  std::ofstream(file("ca.crt")) << "-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n";
  EXPECT_THAT(failure_of(open(options)), HasSubstr("needs a parseable cluster CA bundle"));
  std::ofstream(file("ca.crt")) << "nothing\n";
  EXPECT_THAT(failure_of(open(options)), HasSubstr("ca.crt held no certificates"));
  for (const auto& [name, what] : {std::pair{"ca.crt", "needs the cluster CA bundle"},
                                   {"token", "needs a service account token"},
                                   {"namespace", "needs its own Kubernetes namespace"}}) {
    // from_settings() reads the namespace, then the token, then the bundle. Removing the files in
    // the opposite order makes each newly missing one the first that it comes upon.
    std::filesystem::remove(file(name));
    EXPECT_THAT(failure_of(open(options)), HasSubstr(what));
  }
  // This backend was opened while the files were there; the token is read again for each call.
  EXPECT_THAT(failure_of(acquire()), HasSubstr("reading the service account token"));
}

}  // namespace
}  // namespace korvel::server
