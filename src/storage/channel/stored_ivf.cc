/*
 * Serves the probe of a stored index from single key lookups: the centroid model, one leaf at a
 * time, and the records to be scored exactly. Each lookup builds its key from the generation's
 * digest if there is a reference, and from the bare segment prefix if not. The caller loads the
 * model first, makes a prober from it, and passes probe_stored_ivf() a leaf loader; the prober
 * then decides what is fetched.
 */
#include "storage/channel/stored_ivf.h"

#include <algorithm>
#include <string>
#include <utility>

#include "base/result.h"
#include "storage/format/vector_values.h"
#include "storage/read/stored_vectors.h"

namespace korvel::storage::channels {

Result<std::optional<vector::CentroidModel>> load_centroid_model(
    const SegmentReader& segment, const std::optional<ChannelRef>& ref) {
  const keys::SegmentPrefix& prefix = segment.key_prefix();
  const std::string key =
      ref ? keys::generation_head_key(prefix, ref->digest) : keys::head_key(prefix);
  KORVEL_TRY(value, segment.db().read(segment.db().cf().v_code, key));
  if (!value) return std::nullopt;
  return decode_centroid_model(*value);
}

Result<SharedLeaf> load_ivf_leaf(const SegmentReader& segment, const std::optional<ChannelRef>& ref,
                                 uint32_t leaf, uint32_t dimension) {
  const keys::SegmentPrefix& prefix = segment.key_prefix();
  const std::string key =
      ref ? keys::generation_id_key(prefix, ref->digest, leaf) : keys::id_key(prefix, leaf);
  KORVEL_TRY(value, segment.db().read(segment.db().cf().v_code, key));
  // Leaves that hold nothing are not stored. If a model has 8 leaves and 5 of them are stored,
  // asking for one of the other 3 is normal.
  if (!value) return std::make_shared<const vector::IvfLeaf>(dimension);
  KORVEL_TRY(entries, decode_leaf_entries(*value, dimension));
  return std::make_shared<const vector::IvfLeaf>(std::move(entries));
}

Result<vector::IvfProbeResult> probe_stored_ivf(const SegmentReader& segment,
                                                const std::optional<ChannelRef>& ref,
                                                const vector::IvfProber& prober,
                                                const IvfProbeRequest& request,
                                                LeafLoader load_leaf) {
  std::optional<base::ContentDigest> generation;
  if (ref) generation = ref->digest;
  // Captures by reference, which is enough because it is used during the probe() call below. `to`
  // must have room for as many floats as the model's dimension.
  const auto load_record = [&](uint32_t slot, std::span<float> to) -> Status {
    KORVEL_TRY(record, load_probed_record(segment.db(), segment.segment(), generation, slot,
                                          prober.model().dim));
    std::ranges::copy(record.values, to.begin());
    return {};
  };
  return prober.probe(request.query, request.k, request.selector, request.filter, request.params,
                      load_leaf, load_record);
}

}  // namespace korvel::storage::channels
