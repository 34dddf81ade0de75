// A Kubernetes API server for tests, as far as Leases go: HTTPS on a free port, with a certificate
// authority of its own, checking tokens, versions and the form of times as a real one does.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "server/common/cas_options.h"

struct ssl_ctx_st;

namespace korvel::server {

class KubeTestServer {
 public:
  struct Answer {
    int status;
    std::string body;
  };

  KubeTestServer();
  ~KubeTestServer();

  // With a service account's directory that is good for this server.
  KubernetesOptions options() const;

  // From now on only this token is accepted; it is also put into the account's directory.
  void rotate_token(const std::string& token);
  // The next request gets this answer, and nothing else happens.
  void answer_next(Answer answer);
  // A stored Lease's JSON.
  std::string lease(const std::string& name) const;

 private:
  void serve();
  Answer handle(const std::string& head, const std::string& body);
  Answer store(const std::string& body, bool replaces);

  base::TempDir account_;
  std::shared_ptr<ssl_ctx_st> tls_;
  base::File listener_;
  uint16_t port_ = 0;

  mutable std::mutex mutex_;  // guards the four below
  std::string token_;
  std::optional<Answer> next_answer_;
  std::map<std::string, std::string> leases_;
  uint64_t last_version_ = 0;

  std::jthread thread_;
};

}  // namespace korvel::server
