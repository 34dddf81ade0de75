/*
 * Turns the flags and settings of the serve command into one plan, or into the first refusal met
 * on the way. The engine options come from the settings, a bucket section is added when a bucket
 * is named, and the lease backend is chosen; two checks then hold these parts against each other.
 * After them the remaining flags are copied over the engine options. The order matters: the tail
 * check has to see the threshold of the settings, and the Kubernetes options go into a bucket
 * section whose presence the mode check has established.
 */
#include "cli/serve_plan.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include <fmt/format.h>

#include "base/env_text.h"
#include "base/result.h"
#include "base/text.h"
#include "base/unicode.h"

namespace korvel::cli {
namespace {

using config::Settings;

// In the order of LeaseBackendKind.
constexpr std::string_view LEASE_BACKENDS[] = {"s3-cas", "k8s-lease"};
constexpr const char* LEASE_BACKEND_VARIABLE = "KORVEL_LEASE_BACKEND";
constexpr std::string_view LEASE_BACKEND_KEY = "coordination.lease_backend";

// Compared as plain text with the host part of the listen address; no name is resolved.
constexpr std::string_view UNREACHABLE_HOSTS[] = {"",        "::",        "[::]",
                                                  "0.0.0.0", "127.0.0.1", "localhost"};

// The result converts to a std::expected of whatever value type, as long as its error is an
// ErrorChain, so functions with different results can share it. The format string is checked
// against the arguments at compile time.
template <typename... Arguments>
std::unexpected<ErrorChain> refuse(fmt::format_string<Arguments...> format,
                                   Arguments&&... arguments) {
  return std::unexpected(ErrorChain(fmt::format(format, std::forward<Arguments>(arguments)...)));
}

// An empty flag counts as not given, so a flag can't blank out a setting. A setting without a
// value yields an empty string.
std::string flag_or_setting(const std::string& flag, const Settings& settings,
                            std::string_view key) {
  return flag.empty() ? std::string(settings.get_str(key).value_or("")) : flag;
}

// Where peers reach this node.
std::expected<std::string, ErrorChain> advertised_address(const Serve& arguments,
                                                          const Settings& settings,
                                                          const std::string& listen) {
  std::string address = flag_or_setting(arguments.advertise, settings, "server.advertise_addr");
  // An address that was given is not held against the list of unreachable hosts.
  if (!address.empty()) return address;
  if (std::ranges::count(UNREACHABLE_HOSTS, listen.substr(0, listen.rfind(':'))) == 0)
    return listen;
  return refuse(
      "--bucket without --advertise: peers would dial {}, which is not reachable from another "
      "host. Pass --advertise <host:port> (the address peers can reach), or set "
      "server.advertise_addr.",
      base::quoted(listen));
}

std::expected<LeaseBackendChoice, ErrorChain> lease_backend_named(std::string_view text,
                                                                  std::string source) {
  // White space around the name is ignored, but case counts: K8S-lease is refused.
  const auto* found = std::ranges::find(LEASE_BACKENDS, base::trim_white_space(text));
  if (found == std::end(LEASE_BACKENDS)) {
    return refuse("unknown lease backend {} (from {}); valid: {}", base::quoted(text), source,
                  fmt::join(LEASE_BACKENDS, ", "));
  }
  // The position in the array becomes the enumerator: k8s-lease is found at 1, which is K8sLease.
  // A new backend needs the same place in both.
  return LeaseBackendChoice{static_cast<LeaseBackendKind>(found - LEASE_BACKENDS),
                            std::move(source)};
}

std::expected<LeaseBackendChoice, ErrorChain> choose_lease_backend(const Serve& arguments,
                                                                   const Settings& settings) {
  if (!arguments.lease_backend.empty())
    return lease_backend_named(arguments.lease_backend, "--lease-backend");
  // An empty variable counts as unset, and the setting decides. One that holds only blanks does
  // not: lease_backend_named trims it to nothing and refuses it.
  if (const std::string text = base::env_text(LEASE_BACKEND_VARIABLE).value_or(""); !text.empty())
    return lease_backend_named(text, LEASE_BACKEND_VARIABLE);
  return lease_backend_named(settings.get_str(LEASE_BACKEND_KEY).value_or(LEASE_BACKENDS[0]),
                             settings.describe(LEASE_BACKEND_KEY));
}

// Call this only when a bucket was given, because *arguments.bucket is read without a test.
std::expected<server::CasOptions, ErrorChain> bucket_options(const Serve& arguments,
                                                             const Settings& settings,
                                                             const std::string& listen) {
  KORVEL_TRY(holder, advertised_address(arguments, settings, listen));
  // An interval is added to readings of the clock in nanoseconds; a year is as good as never.
  constexpr uint64_t FLUSH_MS_MAX = uint64_t{365} * 24 * 3600 * 1000;
  // A wal_flush_ms above 31,536,000,000 is cut to that number, which is about 3.2e16 nanoseconds
  // and leaves ample room in 64 bits for the addition.
  return server::CasOptions{
      .bucket_url = *arguments.bucket,
      .cluster = arguments.cluster,
      .instance = arguments.instance,
      .holder = std::move(holder),
      .flush_interval = std::chrono::milliseconds(std::min(arguments.wal_flush_ms, FLUSH_MS_MAX))};
}

server::KubernetesOptions kubernetes_options(const Settings& settings) {
  const auto text = [&](std::string_view key) {
    return std::string(settings.get_str(key).value_or(""));
  };
  return {.api_server = text("coordination.kubernetes.api_server"),
          .lease_namespace = text("coordination.kubernetes.lease_namespace"),
          .request_timeout = std::chrono::milliseconds(
              settings.get_u64("coordination.kubernetes.request_timeout_ms").value_or(0))};
}

CommandResult check_mode(bool has_bucket, const LeaseBackendChoice& backend,
                         const Settings& settings) {
  if (!has_bucket && backend.kind == LeaseBackendKind::K8sLease) {
    return refuse(
        "lease backend {} was selected (from {}) but no --bucket is configured: without a bucket "
        "this node holds no writer leases at all, so the setting would do nothing. Pass --bucket, "
        "or leave the backend at s3-cas.",
        backend.name(), backend.source);
  }
  // A setting without a value is refused just like false.
  if (has_bucket && settings.get_bool("node.accept_known_defects") != true) {
    return refuse(
        "bucket mode is refused: it has known limits to the safety of data, which docs/bucket.md "
        "lists. Set node.accept_known_defects to true (KORVEL_NODE__ACCEPT_KNOWN_DEFECTS=true) to "
        "start the node anyway.");
  }
  return {};
}

// The setting is what counts here, also where --seal-threshold replaces it.
CommandResult check_tail_ceiling(const server::EngineOptions& from_settings) {
  // 0 means that no fixed ceiling is set. With a threshold of 256, a ceiling of 257 passes and one
  // of 256 is refused.
  if (from_settings.max_tail_docs == 0 ||
      from_settings.max_tail_docs > from_settings.seal_threshold)
    return {};
  return refuse(
      "write.max_tail_docs ({0}) must exceed write.seal_threshold{2:34}({1}): a tail ceiling at or "
      "below the seal trigger{2:34}can never drain, so writes would be refused permanently",
      from_settings.max_tail_docs, from_settings.seal_threshold, "");
}

}  // namespace

// The view points into a constant array, so it stays valid after this object is gone.
std::string_view LeaseBackendChoice::name() const {
  return LEASE_BACKENDS[std::to_underlying(kind)];
}

std::expected<ServePlan, ErrorChain> plan_serve(const Serve& arguments, server::Roles roles,
                                                const Settings& settings) {
  std::string listen = flag_or_setting(arguments.listen, settings, "server.listen_addr");
  auto options = server::EngineOptions::from_settings(settings);
  if (arguments.bucket) {
    KORVEL_TRY_ASSIGN(options.bucket, bucket_options(arguments, settings, listen));
  }
  KORVEL_TRY(lease_backend, choose_lease_backend(arguments, settings));
  KORVEL_TRY_VOID(check_mode(arguments.bucket.has_value(), lease_backend, settings));
  // Has to run before the flag replaces seal_threshold further down.
  KORVEL_TRY_VOID(check_tail_ceiling(options));

  // check_mode has refused this backend without a bucket, so options.bucket holds a value here.
  if (lease_backend.kind == LeaseBackendKind::K8sLease)
    options.bucket->kubernetes = kubernetes_options(settings);
  options.roles = std::move(roles);
  options.shared_tier = arguments.shared_tier;
  // 0 means that the flag was not given, and the threshold of the settings stays.
  if (arguments.seal_threshold != 0) options.seal_threshold = arguments.seal_threshold;
  return ServePlan{.data_dir = flag_or_setting(arguments.data_dir, settings, "server.data_dir"),
                   .listen = std::move(listen),
                   .otlp_endpoint = arguments.otlp_endpoint,
                   .lease_backend = std::move(lease_backend),
                   .options = std::move(options)};
}

}  // namespace korvel::cli
