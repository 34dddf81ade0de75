/*
 * Fetches bundles from peers over one reused connection per URL. fetch_bundle looks up the peer's
 * Link, waits for its turn, and lets the Link connect if needed, send the request and gather the
 * chunks. What the peer answers, refusals included, comes back as an Outcome and leaves the link
 * usable. A transfer error marks the link as failed, and whoever gets that link afterwards
 * receives the same failure until link_to replaces it.
 */
#include "server/residency/bundle_fetcher.h"

#include <algorithm>
#include <expected>
#include <optional>
#include <tuple>
#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "base/text.h"
#include "proto/client/query_exec_client.h"
#include "proto/server/bundle_chunks.h"

namespace korvel::server {
namespace {

using Outcome = BundleFetcher::Outcome;
using Instant = std::chrono::steady_clock::time_point;
using proto::FetchBundleStream;
using proto::QueryExecServiceClient;

// The error says how the connection or the call broke.
template <typename T>
using Transferred = std::expected<T, std::string>;

constexpr size_t MESSAGE_BYTES_MAX = 8 << 20;

Instant in(std::chrono::milliseconds wait) { return std::chrono::steady_clock::now() + wait; }

internal::v1::FetchBundleRequest to_wire(const BundleRequest& request) {
  internal::v1::FetchBundleRequest wire;
  wire.set_namespace_(std::string(request.namespace_name));
  wire.set_bundle_digest(std::string(request.bundle_digest.view()));
  wire.set_segment_digest(std::string(request.segment_digest.view()));
  return wire;
}

// A refusal is an answer over a working connection, so even an unknown one does not break the
// link.
Outcome refused(const std::string& url, std::string_view refusal) {
  if (refusal == proto::BUNDLE_BUSY) return BundleFetcher::Busy{};
  if (refusal == proto::BUNDLE_NOT_HELD) return BundleFetcher::NotHeld{};
  return BundleFetcher::Failed{fmt::format("{}: unknown refusal {}", url, base::quoted(refusal))};
}

Transferred<Outcome> receive(FetchBundleStream& stream, const std::string& url,
                             const FetchLimits& limits) {
  const auto broken = [&](std::string_view how) {
    return std::unexpected(fmt::format("{}: {}", url, how));
  };
  if (!stream.wait_for_headers(in(limits.first_sign))) return broken("idle before first chunk");
  std::string bytes;
  // Patience starts anew for each message, so it bounds the silence between chunks and not the
  // whole transfer.
  while (stream.wait_until(in(limits.patience))) {
    const auto next = stream.message();
    if (!next) return broken(next.error().message());
    if (!*next)
      return broken(fmt::format("stream ended after {} bytes without a final chunk", bytes.size()));
    const internal::v1::FetchBundleResponse& chunk = **next;
    if (!chunk.refusal().empty()) return refused(url, chunk.refusal());
    // `bytes` never grows past the maximum, so the subtraction cannot wrap. With a limit of 100
    // and 90 bytes held, a chunk of 10 passes and one of 11 fails.
    if (chunk.data().size() > limits.bundle_bytes_max - bytes.size()) {
      return broken(
          fmt::format("bundle exceeds the {}-byte decode ceiling", limits.bundle_bytes_max));
    }
    bytes += chunk.data();
    // The share stays null until fetch_bundle has reserved the room.
    if (chunk.last()) return BundleFetcher::Fetched{nullptr, std::move(bytes)};
  }
  return broken(fmt::format("idle for {} after {} bytes",
                            base::duration_text(std::chrono::nanoseconds(limits.patience).count()),
                            bytes.size()));
}

}  // namespace

// The connection to one peer, up to its first failure.
class BundleFetcher::Link {
 public:
  Transferred<Outcome> fetch(const std::string& url, const BundleRequest& request,
                             const FetchLimits& limits) {
    if (!client_) {
      auto connected = QueryExecServiceClient::connect(url, limits.first_sign);
      if (!connected) return std::unexpected(fmt::format("connect {}: {}", url, connected.error()));
      client_ = connected->max_decoding_message_size(MESSAGE_BYTES_MAX);
    }
    FetchBundleStream stream = client_->fetch_bundle(to_wire(request));
    // A transfer error returns from here, without the wait for the stream's end.
    KORVEL_TRY(outcome, receive(stream, url, limits));
    // Until the stream has ended, it counts as one of those that the peer serves.
    std::ignore = stream.wait_until(in(limits.patience));
    return outcome;
  }

  std::mutex turn;  // held across a fetch; guards the rest
  // All who come before the link's renewal share it, and so a peer that hangs is waited for once.
  std::optional<Failed> failure;

 private:
  std::optional<QueryExecServiceClient> client_;
};

Outcome BundleFetcher::fetch_bundle(const std::string& url, const BundleRequest& request,
                                    std::chrono::milliseconds patience_max) {
  FetchLimits limits = limits_;
  limits.first_sign = std::min(limits.first_sign, patience_max);
  limits.patience = std::min(limits.patience, patience_max);
  // link_to gives up peers_mutex_ before the turn is taken. The failure path locks it again under
  // the turn, so taking a turn while holding peers_mutex_ could deadlock.
  const std::shared_ptr<Link> link = link_to(url);
  const std::lock_guard turn(link->turn);
  if (link->failure) return *link->failure;
  const Instant started_at = std::chrono::steady_clock::now();
  Transferred<Outcome> outcome = link->fetch(url, request, limits);
  if (!outcome) {
    const Instant now = std::chrono::steady_clock::now();
    // Measured against the configured first sign, not the one that `patience_max` lowered. With
    // the default limits, a fetch that fails after 500 ms lets a new link be made at once, while
    // one that fails after 2,100 ms leaves the peer alone for 30 seconds.
    const bool cost_time = now - started_at >= limits_.first_sign;
    const std::lock_guard lock(peers_mutex_);
    // The entry is still this link's: its renewal stays at the maximum until here, so link_to
    // cannot have erased it.
    peers_[url].renewal = cost_time ? now + limits_.pause : now;
    return link->failure.emplace(Failed{std::move(outcome.error())});
  }
  // The wait for room in the budget comes on top of the transfer and is not bounded by
  // `patience_max`.
  if (auto* fetched = std::get_if<Fetched>(&*outcome))
    fetched->share = std::make_unique<BundleBudget::Share>(budget_, fetched->bytes.size());
  return std::move(*outcome);
}

std::shared_ptr<BundleFetcher::Link> BundleFetcher::link_to(const std::string& url) {
  const std::lock_guard lock(peers_mutex_);
  // Sweeps out all peers whose link failed and whose pause is over, not just this one. Links
  // without a failure have the maximum as renewal and stay. A fetch that still uses an erased link
  // keeps it alive through its own shared_ptr.
  std::erase_if(peers_, [now = std::chrono::steady_clock::now()](const auto& peer) {
    return peer.second.renewal <= now;
  });
  std::shared_ptr<Link>& link = peers_[url].link;
  if (!link) link = std::make_shared<Link>();
  return link;
}

}  // namespace korvel::server
