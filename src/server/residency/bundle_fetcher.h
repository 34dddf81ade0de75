// Asks other nodes for bundles, over connections that it keeps. What it returns is unverified.
//
// Threads: any. Fetches from one peer take turns: a peer serves few bundles at once and refuses the
// rest, so a node's own requests would crowd each other out.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <variant>

#include "base/digest.h"
#include "server/residency/bundle_budget.h"
#include "storage/format/decode_limits.h"

namespace korvel::server {

struct BundleRequest {
  std::string_view namespace_name;
  base::ContentDigest bundle_digest;
  base::ContentDigest segment_digest;
};

struct FetchLimits {
  uint64_t bundle_bytes_max = storage::DecodeLimits{}.max_object_bytes;
  // For the connection, and then for the answer's headers: a healthy peer gives both at once.
  std::chrono::milliseconds first_sign{2'000};
  std::chrono::milliseconds patience{20'000};  // for each message
  // How long a peer is left alone whose failure took longer than a first sign may.
  std::chrono::milliseconds pause{30'000};
};

class BundleFetcher {
 public:
  struct Fetched {
    std::unique_ptr<BundleBudget::Share> share;
    std::string bytes;
  };
  struct NotHeld {};
  struct Busy {};
  struct Failed {
    std::string message;
  };
  using Outcome = std::variant<Fetched, NotHeld, Busy, Failed>;

  // A bundle's size is known only at its end. The peer's turn lasts until the budget has room for
  // it, so one bundle a peer is all that the budget does not cover.
  explicit BundleFetcher(BundleBudget& budget, FetchLimits limits = {})
      : budget_(budget), limits_(limits) {}

  // `patience_max` lowers the limits for this call.
  Outcome fetch_bundle(const std::string& url, const BundleRequest& request,
                       std::chrono::milliseconds patience_max = std::chrono::milliseconds::max());

 private:
  class Link;

  struct Peer {
    std::shared_ptr<Link> link;
    // When a new link may take the place of a broken one.
    std::chrono::steady_clock::time_point renewal = std::chrono::steady_clock::time_point::max();
  };

  std::shared_ptr<Link> link_to(const std::string& url);

  BundleBudget& budget_;
  const FetchLimits limits_;

  std::mutex peers_mutex_;
  std::map<std::string, Peer> peers_;  // by URL
};

}  // namespace korvel::server
