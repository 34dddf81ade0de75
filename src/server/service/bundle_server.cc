/*
 * Serves a sealed segment to a peer by encoding the local copy anew and streaming the bytes. A
 * request passes the check of its digests, takes a slot, finds its segment in the view known so
 * far, and is answered with data only if the new encoding has the digest it asked for. The chunks
 * go through a metered stream, which waits as the token bucket demands and breaks off once the
 * server is stopped. The slot stays taken through both encoding and sending.
 */
#include "server/service/bundle_server.h"

#include <algorithm>
#include <cstdio>
#include <optional>
#include <string>
#include <utility>

#include <fmt/core.h>

#include "server/common/engine_call.h"
#include "server/common/server_metrics.h"
#include "server/residency/residency.h"
#include "server/state/engine.h"
#include "server/view/units.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/database/segment_markers.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {
namespace {

using base::ContentDigest;

// Gives a slot back at the end of its scope but does not acquire it. Create one only after
// try_acquire() has succeeded, or the semaphore would count more slots than there are.
struct TakenSlot {
  ~TakenSlot() { free_slots.release(); }

  std::counting_semaphore<>& free_slots;
};

// Slows a stream down and counts the bytes that got through. The meter belongs to the server, so
// its rate holds for the sum of all streams, not for each.
class MeteredStream final : public proto::BundleStream {
 public:
  MeteredStream(proto::BundleStream& responses, TokenBucket& meter, const StopFlag& stop,
                Counter& bytes_sent)
      : responses_(responses), meter_(meter), stop_(stop), bytes_sent_(bytes_sent) {}

  void open() override { responses_.open(); }

  bool send(const internal::v1::FetchBundleResponse& chunk) override {
    const size_t bytes = chunk.data().size();
    // The chunk is charged to the meter first, then waited for, then sent. A stop during the wait
    // or a failed send returns false, and the chunk is not counted as sent.
    if (stop_.wait_for(meter_.take(bytes)) || !responses_.send(chunk)) return false;
    bytes_sent_.add(bytes);
    return true;
  }

 private:
  proto::BundleStream& responses_;
  TokenBucket& meter_;
  const StopFlag& stop_;
  Counter& bytes_sent_;
};

// With its texts, and not on its way out.
bool is_held_whole(Engine& engine, const SealedSegment& segment) {
  const storage::SegmentRef& slot = segment.record.segment;
  const Residency* residency = engine.residency();
  // The binary search relies on the queue being sorted by SegmentRef. Without a Residency there is
  // no queue to look at.
  if (residency != nullptr && std::ranges::binary_search(residency->queued_for_eviction(), slot))
    return false;
  // A marker that can't be read counts as not set. The comparison of digests in encode_as still
  // stands between such a segment and the peer.
  return engine.units().open_segment(segment) &&
         !storage::writer::read_text_elided_marker(engine.storage(), slot).value_or(false);
}

// Returns the bytes only if they have the digest that the peer asked for. A failed encoding and a
// different digest are both printed here and become nullopt, so the peer gets NOT_HELD and not an
// error.
std::optional<std::string> encode_as(const ContentDigest& bundle_digest, storage::StorageDb& db,
                                     std::string_view namespace_name,
                                     const storage::SegmentRecord& record) {
  auto bundle = storage::cas::serve_bundle(db, record);
  if (!bundle) {
    fmt::print(stderr, "p2p: cannot re-encode {} segment {} to serve it: {}\n", namespace_name,
               record.segment.segment, bundle.error().message());
    return std::nullopt;
  }
  if (bundle->digest == bundle_digest) return std::move(bundle->bytes);
  fmt::print(stderr,
             "p2p: REFUSING to serve {} segment {}: the local closure encodes to {} but the "
             "manifest names {} — this node's copy has diverged (scrub finding)\n",
             namespace_name, record.segment.segment, bundle->digest.to_hex(),
             bundle_digest.to_hex());
  return std::nullopt;
}

std::optional<std::string> serve_bundle(Engine& engine, std::string_view namespace_name,
                                        const ContentDigest& segment_digest,
                                        const ContentDigest& bundle_digest) {
  // A discovery would fetch bundles, perhaps from the very node that is waiting for this answer.
  const SharedView view = engine.known_view(namespace_name).value_or(nullptr);
  // A failed lookup has become a null view above and ends here as well, as "not held".
  if (!view) return std::nullopt;
  for (const SealedSegment& segment : view->sealed()) {
    if (segment.record.base_digest == segment_digest && is_held_whole(engine, segment))
      return encode_as(bundle_digest, engine.storage(), namespace_name, segment.record);
  }
  return std::nullopt;
}

}  // namespace

// A concurrency of 0 is raised to 1, for without a slot each request would be refused as busy.
BundleServer::BundleServer(Engine& engine)
    : engine_(engine),
      free_slots_(std::max<ptrdiff_t>(engine.options().p2p_serve_concurrency, 1)),
      meter_(engine.options().p2p_serve_mbps, engine.clock()) {}

grpc::Status BundleServer::fetch_bundle(const internal::v1::FetchBundleRequest& request,
                                        proto::BundleStream& responses) {
  const auto bundle_digest = ContentDigest::from_bytes(request.bundle_digest());
  const auto segment_digest = ContentDigest::from_bytes(request.segment_digest());
  if (!bundle_digest || !segment_digest) {
    return {grpc::StatusCode::INVALID_ARGUMENT,
            "bundle_digest and segment_digest must each be 32 bytes"};
  }
  // From here on BUSY and NOT_HELD travel as messages within the stream, under an OK status. An
  // error status is left for a task that fails.
  responses.open();
  if (!free_slots_.try_acquire()) {
    engine_.metrics().bundle_serves_shed_total.add();
    proto::refuse_bundle(responses, proto::BUNDLE_BUSY);
    return {};
  }
  const TakenSlot slot{free_slots_};

  const auto bundle = run_task("bundle task", [&]() -> Result<std::optional<std::string>> {
    return serve_bundle(engine_, request.namespace_(), *segment_digest, *bundle_digest);
  });
  // Two layers: an error means that the task failed, while an empty optional is a regular answer.
  if (!bundle) return bundle.error();
  if (*bundle) {
    send(**bundle, responses);
  } else {
    proto::refuse_bundle(responses, proto::BUNDLE_NOT_HELD);
  }
  return {};
}

void BundleServer::send(std::string_view bundle, proto::BundleStream& responses) {
  // Counted at the start, so a stream that breaks off later is also a serve. Its bytes are counted
  // chunk by chunk.
  engine_.metrics().bundle_serves_total.add();
  MeteredStream metered(responses, meter_, stop_, engine_.metrics().bundle_serve_bytes_total);
  proto::BundleChunks chunks(metered);
  // After a failed append the final chunk must not follow: its absence tells the peer that the
  // bundle is incomplete, as the status is OK either way.
  if (chunks.append(bundle)) chunks.finish();
}

}  // namespace korvel::server
