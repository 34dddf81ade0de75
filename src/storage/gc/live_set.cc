/*
 * Works out which slots and channel generations are in use, from the region manifests in both
 * forms and the active channels of the slots they list. refresh() scans the manifests, decodes
 * them if they differ from the last ones, and replaces the cached state; contains() answers from
 * that state without reading the store.
 */
#include "storage/gc/live_set.h"

#include <utility>

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/hex.h"
#include "base/result.h"
#include "storage/channel/active_channel.h"
#include "storage/database/region_manifest.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::gc {

// Checks the length but not the prefix, so the caller must pass a key found under one of the two.
// Their equal sizes let one offset serve both.
Result<uint64_t> parse_region_key(std::string_view key) {
  static_assert(keys::REGION_MANIFEST_V1.size() == keys::REGION_MANIFEST_V2.size());
  if (key.size() != keys::REGION_MANIFEST_V2.size() + sizeof(uint64_t)) {
    return std::unexpected(StorageError::Corrupt{
        fmt::format("region manifest key {} has a malformed region id", base::hex_string(key))});
  }
  return base::load_be64(key.data() + keys::REGION_MANIFEST_V2.size());
}

Status LiveSet::refresh() {
  // The older first: a region that moves to the newer form meanwhile is found at least once.
  KORVEL_TRY(legacy, writer::scan_meta_prefix(db_, keys::REGION_MANIFEST_V1));
  KORVEL_TRY(current, writer::scan_meta_prefix(db_, keys::REGION_MANIFEST_V2));
  if (current == current_ && legacy == legacy_) return {};
  KORVEL_TRY(listed, decode(current, legacy));
  KORVEL_TRY_VOID(add_active_channels(listed));
  // Replaced only once everything has succeeded, so a failed refresh leaves the former answers in
  // place.
  current_ = std::move(current);
  legacy_ = std::move(legacy);
  listed_ = std::move(listed);
  return {};
}

// In a listed slot a generation must itself be named. For an unlisted slot `also_live_` decides,
// for the slot and its generations alike.
bool LiveSet::contains(const LocalQuarantineCandidate& candidate) const {
  const auto slot = listed_.find(candidate.slot);
  if (slot == listed_.end()) return also_live_.contains(candidate.slot);
  return !candidate.generation || slot->second.contains(*candidate.generation);
}

Result<LiveSet::Listed> LiveSet::decode(const Manifests& current, const Manifests& legacy) {
  Listed listed;
  std::set<uint64_t> regions;
  for (const auto& [key, value] : current) {
    KORVEL_TRY(region, parse_region_key(key));
    regions.insert(region);
    KORVEL_TRY(manifest, region_manifest::decode_v2(value));
    for (const ManifestNamespace& entry : manifest.namespaces) {
      for (const SegmentRecord& record : entry.segments) {
        // Creates the entry even if the record names no generation, as the entry alone keeps the
        // slot live.
        std::set<base::ContentDigest>& generations = listed[record.segment];
        if (record.impact) generations.insert(record.impact->digest);
        if (record.vector) generations.insert(record.vector->digest);
      }
    }
  }
  for (const auto& [key, value] : legacy) {
    KORVEL_TRY(region, parse_region_key(key));
    // If region 5 has both forms, the newer one counts and the older is not even decoded.
    if (regions.contains(region)) continue;
    KORVEL_TRY(manifest, region_manifest::decode_v1(value));
    for (const region_manifest::LegacyNamespace& entry : manifest.namespaces) {
      for (const SegmentRef& segment : entry.segments) listed.try_emplace(segment);
    }
  }
  return listed;
}

// Spares a generation that is active in a listed slot though no manifest names its digest.
Status LiveSet::add_active_channels(Listed& listed) const {
  for (auto& [slot, generations] : listed) {
    for (const ChannelKind kind : {ChannelKind::Impact, ChannelKind::Vector}) {
      KORVEL_TRY(active, channels::read_active_channel(db_, slot, kind));
      if (active) generations.insert(active->digest);
    }
  }
  return {};
}

}  // namespace korvel::storage::gc
