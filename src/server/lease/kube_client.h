// The Kubernetes API server, as far as Lease objects go, reached with a pod's service account.
//
// Threads: any number may call at once; a call blocks for at most the request timeout, and is never
// repeated.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "objstore/http_client.h"
#include "server/common/cas_options.h"
#include "server/common/server_error.h"

namespace korvel::server {

class KubeClient {
 public:
  struct StoredLease {
    std::string json;
    std::string resource_version;
  };

  // Fails, naming what is missing, where there is no service account.
  static Result<KubeClient> from_settings(const KubernetesOptions& options);

  std::string describe() const;

  Result<std::optional<StoredLease>> get_lease(const std::string& name) const;
  // These two give the new resource version, or none if the Lease has appeared or changed
  // meanwhile. For a replacement `json` carries the version that it replaces.
  Result<std::optional<std::string>> create_lease(std::string_view json) const;
  Result<std::optional<std::string>> replace_lease(const std::string& name,
                                                   std::string_view json) const;

 private:
  KubeClient() = default;

  // None for an answer with `status_of_none`. `name` is empty for the collection.
  Result<std::optional<StoredLease>> call(std::string method, const std::string& name,
                                          std::string_view body, int status_of_none) const;

  std::string base_url_;
  std::string lease_namespace_;
  std::string token_path_;  // read for each call: tokens are rotated
  std::unique_ptr<objstore::HttpClient> http_;
};

}  // namespace korvel::server
