#include "server/bucket/bucket_text_source.h"

#include <fmt/core.h>

#include "base/result.h"
#include "storage/bundle/text_object.h"
#include "storage/database/storage_db.h"

namespace korvel::server {
namespace {

using storage::StorageError;

std::unexpected<StorageError> corrupt(std::string what) {
  return std::unexpected(StorageError(StorageError::Corrupt{std::move(what)}));
}

storage::Result<storage::TextIndex> read_text_index(const storage::SegmentReader& reader) {
  const storage::StorageDb& db = reader.db();
  KORVEL_TRY(value, db.read(db.cf().s_pass, storage::keys::text_index_key(reader.key_prefix())));
  if (value) return storage::textobj::decode_text_index(*value);
  return corrupt(fmt::format("{} is text-elided but carries no local text-object index",
                             reader.segment().to_path_string()));
}

}  // namespace

BucketTextSource::BucketTextSource(const Bucket& bucket, std::span<const SealedSegment> segments)
    : bucket_(bucket) {
  objects_.reserve(segments.size());
  for (const auto& [record, bundle] : segments)
    if (bundle) objects_.try_emplace(record.segment, *bundle);
}

storage::Result<std::string> BucketTextSource::text(const storage::SegmentReader& reader,
                                                    uint32_t docno) {
  const storage::SegmentRef& segment = reader.segment();
  const auto found = objects_.find(segment);
  if (found == objects_.end()) {
    return corrupt(
        fmt::format("no bundle digest known for {}: its text object's key cannot be derived",
                    segment.to_path_string()));
  }
  CachedTextObject& object = found->second;
  const std::lock_guard lock(object.mutex);
  if (!object.index) {
    KORVEL_TRY_ASSIGN(object.index, read_text_index(reader));
  }
  const std::optional<storage::TextLocation> location = object.index->locate(docno);
  if (!location) return std::unexpected(StorageError::TextElided{segment.to_path_string(), docno});
  if (object.frame_offset != location->frame_offset)
    KORVEL_TRY_VOID(fetch_frame(object, *location, segment, docno));
  return storage::textobj::document_text(object.frame, *location);
}

storage::Status BucketTextSource::fetch_frame(CachedTextObject& object,
                                              const storage::TextLocation& location,
                                              const storage::SegmentRef& segment,
                                              uint32_t docno) const {
  const std::string key =
      manifest::object_keys::segment_text_key(bucket_.root(), object.bundle.to_hex());
  const auto compressed =
      bucket_.store().get_range(key, location.frame_offset, location.frame_compressed_len);
  if (!compressed) {
    return corrupt(fmt::format("reading {} for {} doc {}: {}", key, segment.to_path_string(), docno,
                               compressed.error().message()));
  }
  KORVEL_TRY_ASSIGN(object.frame,
                    storage::textobj::decompress_frame(*compressed, location.frame_len));
  object.frame_offset = location.frame_offset;
  return {};
}

}  // namespace korvel::server
