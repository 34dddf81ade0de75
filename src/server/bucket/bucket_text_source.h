// The texts of segments that this node keeps without them. It fetches from the segment's text
// object only the frame that holds a document, and keeps the last frame of each segment: reading in
// order of document numbers costs one request for 64 texts. Made for one operation, or for one
// view.
//
// Threads: any. The readers of one segment take turns, also while one of them waits for the bucket,
// so that a frame is not fetched twice at once.
#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <unordered_map>

#include "server/bucket/bucket.h"
#include "server/common/sealed_segment.h"
#include "storage/format/text_index.h"
#include "storage/read/segment_reader.h"

namespace korvel::server {

class BucketTextSource final : public storage::TextSource {
 public:
  // It serves these segments only. `bucket` must outlive it.
  BucketTextSource(const Bucket& bucket, std::span<const SealedSegment> segments);

  storage::Result<std::string> text(const storage::SegmentReader& reader, uint32_t docno) override;

 private:
  struct CachedTextObject {
    explicit CachedTextObject(const base::ContentDigest& bundle) : bundle(bundle) {}

    const base::ContentDigest bundle;
    std::mutex mutex;  // guards everything below
    std::optional<storage::TextIndex> index;
    std::optional<uint64_t> frame_offset;
    std::string frame;  // decompressed
  };

  storage::Status fetch_frame(CachedTextObject& object, const storage::TextLocation& location,
                              const storage::SegmentRef& segment, uint32_t docno) const;

  const Bucket& bucket_;
  std::unordered_map<storage::SegmentRef, CachedTextObject> objects_;
};

}  // namespace korvel::server
