// Segments on their way into the store: a bundle from the bucket or from a peer becomes a local
// copy of its segment. Nothing in the bytes is trusted, and the store is untouched until all of
// them are proved against the record that the namespace's manifest holds.
//
// Threads: any number, also for one segment; the work is shared with the fork-join pool.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "peladb/tier/tier.h"
#include "storage/format/decode_limits.h"
#include "storage/format/segment_record.h"
#include "storage/format/storage_error.h"

namespace korvel::storage {

class StorageDb;

namespace cas {

// The whole object, unverified. Paths on the tier are relative to the bucket's root.
Result<std::string> fetch_bundle_bytes(peladb::TierStorage& tier, const base::ContentDigest& digest,
                                       const DecodeLimits& limits = {});

struct InstallSummary {
  SegmentRecord record;
  // What was found in the store and what validation read there.
  uint64_t keys = 0;
  uint64_t value_bytes = 0;
};

// With `text_elided` the texts stay in the bucket, and the index of their text object is stored in
// their place. A good copy that is there already stays as it is, with or without texts; a damaged
// one is replaced. On success the segment is durable, validated and has its bundle mapping.
//
// StorageError::Pela is a failure of this node, among them Busy while a damaged copy still has
// readers. Every other error says that the bytes or the stored copy don't match the record.
Result<InstallSummary> hydrate_bundle(StorageDb& db, const SegmentRecord& expected,
                                      const base::ContentDigest& digest, std::string_view bytes,
                                      const DecodeLimits& limits = {}, bool text_elided = false);
// The same for who has no more use for the bytes. They are freed while they are unpacked, so that a
// large bundle is in memory once, not twice.
Result<InstallSummary> hydrate_bundle(StorageDb& db, const SegmentRecord& expected,
                                      const base::ContentDigest& digest, std::string&& bytes,
                                      const DecodeLimits& limits = {}, bool text_elided = false);

}  // namespace cas

}  // namespace korvel::storage
