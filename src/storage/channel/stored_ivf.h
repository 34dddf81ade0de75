// Searches the stored index of a segment's vectors, reading only the leaves that the search visits
// and the vectors that it scores exactly. `ref` names the generation; without one the index lies
// directly under the segment's prefix.
//
// An absent leaf is an empty one. That is why all of these take a reader: it keeps purges away.
//
// Functions without state; any thread may call them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

#include "base/function_ref.h"
#include "storage/format/channel_ref.h"
#include "storage/read/segment_reader.h"
#include "vector/ivf/ivf_probe.h"

namespace korvel::storage::channels {

// None: the vectors have no index.
Result<std::optional<vector::CentroidModel>> load_centroid_model(
    const SegmentReader& segment, const std::optional<ChannelRef>& ref);

using SharedLeaf = std::shared_ptr<const vector::IvfLeaf>;

// Never nullptr. `dimension` is the model's.
Result<SharedLeaf> load_ivf_leaf(const SegmentReader& segment, const std::optional<ChannelRef>& ref,
                                 uint32_t leaf, uint32_t dimension);

struct IvfProbeRequest {
  std::span<const float> query;
  uint64_t k = 0;
  vector::ScopeSelector selector{};
  std::optional<vector::IvfProber::Filter> filter{};
  vector::IvfSearchParams params{};
};

// load_ivf_leaf() for the generation searched, or a cache in front of it.
using LeafLoader = base::FunctionRef<Result<SharedLeaf>(uint32_t leaf)>;

Result<vector::IvfProbeResult> probe_stored_ivf(const SegmentReader& segment,
                                                const std::optional<ChannelRef>& ref,
                                                const vector::IvfProber& prober,
                                                const IvfProbeRequest& request,
                                                LeafLoader load_leaf);

}  // namespace korvel::storage::channels
