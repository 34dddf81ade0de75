/*
 * Sends single requests for Lease objects to the Kubernetes API server. from_settings() gathers
 * address, namespace, token path and CA bundle from the options, the environment and the service
 * account's files, and fails before any request if one is missing. Afterwards get, create and
 * replace all go through call(), which tells three outcomes apart: a stored Lease, none for the
 * one status that its caller names, and a failure for all else. Only the token is read again for
 * each request.
 */
#include "server/lease/kube_client.h"

#include <fmt/core.h>
#include <nlohmann/json.hpp>
#include <openssl/err.h>
#include <openssl/pem.h>

#include "base/env_text.h"
#include "base/file.h"
#include "base/result.h"
#include "base/unicode.h"
#include "base/utf8.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

constexpr size_t ANSWER_BYTES_MAX = 1 << 20;
constexpr size_t SHOWN_CHARACTERS_MAX = 512;
constexpr int NOT_FOUND = 404;
constexpr int CONFLICT = 409;

std::unexpected<ServerError> lacks(std::string_view what, std::string_view why) {
  return internal_failure(
      fmt::format("lease backend k8s-lease needs {}, and it is not available: {}. This node is not "
                  "running with a Kubernetes service account. There is no fallback to another "
                  "lease backend by design (QX-067) — set coordination.lease_backend=s3-cas if "
                  "this node's store has sound multi-writer conditional writes.",
                  what, why));
}

Result<std::string> read_account_file(const std::string& path, std::string_view what) {
  const auto bytes = base::read_file(path);
  if (!bytes) return lacks(what, path + ": " + bytes.error().message());
  return std::string(base::trim_white_space(*bytes));
}

Result<std::string> api_base_url(const std::string& setting) {
  // call() puts a slash after this, so those at the end go.
  if (!setting.empty()) return setting.substr(0, setting.find_last_not_of('/') + 1);
  auto host = base::env_text("KUBERNETES_SERVICE_HOST");
  if (!host) return lacks("an API server", "KUBERNETES_SERVICE_HOST unset");
  // A bare IPv6 address needs brackets before a port: `fd00::1` becomes `[fd00::1]`, then
  // `[fd00::1]:443`.
  if (host->contains(':') && !host->starts_with('[')) host = "[" + *host + "]";
  return fmt::format("https://{}:{}", *host,
                     base::env_text("KUBERNETES_SERVICE_PORT").value_or("443"));
}

// Else a damaged bundle would show only at the first call, as a server that can't be trusted.
Status check_certificates(const std::string& path, std::string_view pem) {
  const std::unique_ptr<BIO, decltype(&BIO_free)> input(
      BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free);
  size_t certificates = 0;
  // Reads until a certificate fails. At the end of the input that failure is PEM_R_NO_START_LINE,
  // so only another reason means damage.
  for (; X509* certificate = PEM_read_bio_X509(input.get(), nullptr, nullptr, nullptr);
       ++certificates)
    X509_free(certificate);
  const unsigned long error = ERR_peek_last_error();
  // The error queue belongs to the thread; what stays in it could be taken for the failure of a
  // later OpenSSL call.
  ERR_clear_error();
  if (ERR_GET_REASON(error) != PEM_R_NO_START_LINE) {
    const char* reason = ERR_reason_error_string(error);
    return lacks("a parseable cluster CA bundle",
                 fmt::format("{}: {}", path, reason != nullptr ? reason : "not PEM"));
  }
  // Text without a PEM block ends with the same reason as a bundle read to its end; only the count
  // tells them apart.
  if (certificates == 0)
    return lacks("at least one CA certificate", path + " held no certificates");
  return {};
}

std::string shown_part(std::string_view body) {
  const std::string text = base::to_valid_utf8(body);
  size_t characters = 0;
  for (size_t at = 0; at < text.size(); ++at) {
    // True at the start of character 513: the 512 before it are kept whole, however many bytes
    // they have.
    if (!base::is_utf8_continuation(text[at]) && characters++ == SHOWN_CHARACTERS_MAX)
      return text.substr(0, at) + "…";
  }
  return text;
}

std::optional<std::string> resource_version_of(const std::string& body) {
  const auto json = nlohmann::json::parse(body, nullptr, false);
  const nlohmann::json::json_pointer place("/metadata/resourceVersion");
  // False at a missing level, and for a body that is no JSON.
  if (!json.contains(place) || !json[place].is_string()) return std::nullopt;
  return json[place].get<std::string>();
}

std::optional<std::string> version_of(std::optional<KubeClient::StoredLease> stored) {
  if (!stored) return std::nullopt;
  return std::move(stored->resource_version);
}

}  // namespace

Result<KubeClient> KubeClient::from_settings(const KubernetesOptions& options) {
  const std::string& directory = options.service_account_dir;
  KubeClient client;
  KORVEL_TRY_ASSIGN(client.base_url_, api_base_url(options.api_server));
  client.lease_namespace_ = options.lease_namespace;
  if (client.lease_namespace_.empty()) {
    KORVEL_TRY_ASSIGN(client.lease_namespace_,
                      read_account_file(directory + "/namespace", "its own Kubernetes namespace"));
  }
  client.token_path_ = directory + "/token";
  // Read only to fail early; the text is dropped, since call() reads the file anew.
  KORVEL_TRY_VOID(read_account_file(client.token_path_, "a service account token"));
  const std::string bundle_path = directory + "/ca.crt";
  KORVEL_TRY(bundle, read_account_file(bundle_path, "the cluster CA bundle"));
  KORVEL_TRY_VOID(check_certificates(bundle_path, bundle));

  // Zero and less mean the default of 5 s. The one limit holds for connecting, for waiting and for
  // the whole request.
  const std::chrono::milliseconds timeout =
      options.request_timeout > 0ms ? options.request_timeout : 5s;
  // Trimming took the newline at the end of the bundle, hence the one added here.
  auto http = objstore::HttpClient::create(
      {.connect = timeout, .wait = timeout, .whole = timeout, .body_bytes_max = ANSWER_BYTES_MAX},
      objstore::HttpClient::Connections::OnePerRequest, bundle + "\n");
  if (!http) return lacks("an HTTPS client", http.error());
  client.http_ = std::move(*http);
  return client;
}

std::string KubeClient::describe() const {
  return fmt::format("{} namespace {}", base_url_, lease_namespace_);
}

Result<std::optional<KubeClient::StoredLease>> KubeClient::call(std::string method,
                                                                const std::string& name,
                                                                std::string_view body,
                                                                int status_of_none) const {
  // Trimmed below, since a newline from the file would break the header.
  const auto token = base::read_file(token_path_);
  if (!token)
    return internal_failure(fmt::format("reading the service account token ({}): {}", token_path_,
                                        token.error().message()));
  objstore::HttpRequest request{
      .method = std::move(method),
      .url = fmt::format("{}/apis/coordination.k8s.io/v1/namespaces/{}/leases{}{}", base_url_,
                         lease_namespace_, name.empty() ? "" : "/", name),
      .headers = {{"Authorization", fmt::format("Bearer {}", base::trim_white_space(*token))},
                  {"Accept", "application/json"}},
      .body = body};
  if (!body.empty()) request.headers.push_back({"Content-Type", "application/json"});
  // Takes the method from `request`, as `method` has been moved from.
  const auto failed = [&](std::string_view cause) {
    return internal_failure(
        fmt::format("kubernetes ({}), {} {}: {}", describe(), request.method, request.url, cause));
  };

  auto answer = http_->send(request);
  if (!answer) {
    const objstore::HttpFailure& failure = answer.error();
    return failed(failure.cause.empty() ? failure.message : failure.message + ": " + failure.cause);
  }
  // Comes before the check for success, as 404 and 409 would fail there. Only the caller's own
  // status counts: a PUT answered with 404 is a failure, not none.
  if (answer->status == status_of_none) return std::nullopt;
  // 201 is accepted only for a request with a body, as a GET creates nothing.
  if (answer->status != 200 && (answer->status != 201 || body.empty()))
    return failed(fmt::format("HTTP {}: {}", answer->status, shown_part(answer->body)));
  auto version = resource_version_of(answer->body);
  if (!version) return failed("response has no metadata.resourceVersion");
  return StoredLease{std::move(answer->body), std::move(*version)};
}

Result<std::optional<KubeClient::StoredLease>> KubeClient::get_lease(
    const std::string& name) const {
  return call("GET", name, "", NOT_FOUND);
}

Result<std::optional<std::string>> KubeClient::create_lease(std::string_view json) const {
  // The name stands in `json`, and the request goes to the collection; 409 means that a Lease of
  // that name exists.
  KORVEL_TRY(stored, call("POST", "", json, CONFLICT));
  return version_of(std::move(stored));
}

Result<std::optional<std::string>> KubeClient::replace_lease(const std::string& name,
                                                             std::string_view json) const {
  // Here 409 means that the version in `json` is no longer the stored one.
  KORVEL_TRY(stored, call("PUT", name, json, CONFLICT));
  return version_of(std::move(stored));
}

}  // namespace korvel::server
