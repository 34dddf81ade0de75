#include "server/state/segment_writer.h"

#include <cstdio>
#include <utility>

#include <fmt/core.h>

#include "base/result.h"
#include "server/bucket/obj_store_storage.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/seal/segment_seal.h"

namespace korvel::server {

std::unexpected<ServerError> vector_channel_failure(const vector::VectorError& cause) {
  return internal_failure("vector channel: " + cause.message());
}

Result<NewSegment> SegmentWriter::materialize_segment(std::string_view name, uint64_t cluster_key,
                                                      const index::IndexSegment& segment,
                                                      vector::VectorSet vectors) {
  metrics_.seals_total.add();
  fmt::print(stderr, "materialize: {} bucket {} docs={}\n", name, cluster_key, segment.docs.size());
  return pin_and_upload(storage::store_segment(
      storage_, name, cluster_key, segment,
      {.impacts = options_.impacts, .vectors = with_settings(std::move(vectors))}));
}

Result<NewSegment> SegmentWriter::finish_segment(storage::SegmentRecord record,
                                                 vector::VectorSet vectors) {
  metrics_.seals_total.add();
  return pin_and_upload(storage::finish_stored_segment(storage_, std::move(record),
                                                       with_settings(std::move(vectors))));
}

storage::SegmentVectors SegmentWriter::with_settings(vector::VectorSet vectors) const {
  return {std::move(vectors), options_.vector_metric, options_.ivf_min_vectors};
}

Result<NewSegment> SegmentWriter::pin_and_upload(storage::Result<storage::SegmentRecord> stored) {
  if (!stored) {
    if (const auto* refused = stored.error().as<storage::StorageError::Vector>())
      return vector_channel_failure(refused->cause);
    return std::unexpected(stored.error());
  }
  KORVEL_TRY(pin, storage::SlotPin::acquire(storage_.slots(), stored->segment));
  NewSegment segment{{std::move(*stored)}, std::move(pin)};
  if (bucket_ != nullptr) {
    ObjStoreStorage tier(*bucket_);
    KORVEL_TRY(bundle, storage::cas::encode_bundle(tier, storage_, segment.sealed.record));
    segment.sealed.bundle = bundle.digest;
  }
  return segment;
}

}  // namespace korvel::server
