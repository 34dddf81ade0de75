// How a node uses its bucket.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace korvel::server {

// Empty texts stand for what the pod itself knows.
struct KubernetesOptions {
  std::string api_server{};
  std::string lease_namespace{};
  std::chrono::milliseconds request_timeout{0};  // 0 for the default
  std::string service_account_dir = "/var/run/secrets/kubernetes.io/serviceaccount";
};

struct CasOptions {
  std::string bucket_url{};
  std::string cluster = "korvel";
  std::string instance = "dev";
  std::string holder{};  // the node's advertised address
  // With these, leases lie in Kubernetes and not in the bucket.
  std::optional<KubernetesOptions> kubernetes{};

  std::chrono::milliseconds lease_time{10'000};
  // A holder renews twice this long before its lease expires, and others wait this long after it.
  std::chrono::milliseconds renew_margin{2'000};

  // Batches of memory mode are uploaded once the oldest has waited this long, or they are this big.
  std::chrono::milliseconds flush_interval{1'000};
  uint64_t flush_bytes = 8 << 20;
  // Writes are refused when a full buffer has failed to upload for this long.
  std::chrono::milliseconds backpressure_after{10'000};

  // Of one operation that puts or fetches many objects. With 1 it starts no thread and makes its
  // requests in a fixed order.
  size_t parallel_requests = 16;
};

}  // namespace korvel::server
