/*
 * Digests a lane in two arrangements, both built from the same header and entry helpers. The root
 * hashes the header with the entry count first and then the entries; the read-back digest hashes
 * the entries on their own and joins the result to the header at the end, when the count is known.
 * StreamedLaneRoot feeds each entry to both. A streamed root equals lane_root over the same
 * entries, provided that the count was foretold correctly.
 */
#include "storage/format/lane_root.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/digest_input.h"

namespace korvel::storage {
namespace {

// The domains keep lane and descriptor digests apart; a change to either changes every digest made
// with it.
constexpr std::string_view LANE_DOMAIN = "korvel.base.lane.v2";
constexpr std::string_view DESCRIPTOR_DOMAIN = "korvel.base.descriptor.v2";

// What roots and read-back digests begin with.
void hash_header(base::Blake3& hash, BaseLane lane, uint64_t entry_count) {
  const char number = static_cast<char>(lane);
  hash.update(LANE_DOMAIN);
  hash.update({&number, 1});
  hash_u64(hash, entry_count);
}

void hash_entry(base::Blake3& hash, std::string_view key_suffix, std::string_view value) {
  hash_sized(hash, key_suffix);
  hash_sized(hash, value);
}

}  // namespace

base::ContentDigest lane_root(BaseLane lane, const LaneEntries& entries) {
  base::Blake3 hash;
  hash_header(hash, lane, entries.size());
  for (const LaneEntry entry : entries) hash_entry(hash, entry.key_suffix, entry.value);
  return hash.finish();
}

base::ContentDigest base_descriptor_digest(const BaseDescriptor& descriptor) {
  std::string input(DESCRIPTOR_DOMAIN);
  base::put_be32(input, descriptor.format_version);
  base::put_be32(input, descriptor.analyzer_version);
  base::put_be64(input, descriptor.doc_count);
  // The roots go in by their order in the descriptor, so the same roots in another order give
  // another digest.
  for (const base::ContentDigest& root : descriptor.lane_roots) input.append(root.view());
  return base::blake3(input);
}

void LaneReadBack::push(std::string_view key_suffix, std::string_view value) {
  hash_entry(entries_, key_suffix, value);
  ++entry_count_;
  value_bytes_ += value.size();
}

base::ContentDigest LaneReadBack::finish(BaseLane lane) {
  base::Blake3 hash;
  hash_header(hash, lane, entry_count_);
  // The digest of the entries goes in, not the entries themselves, which is why this never stands
  // in for a root.
  hash.update(entries_.finish().view());
  return hash.finish();
}

base::ContentDigest read_back_digest(BaseLane lane, const LaneEntries& entries) {
  LaneReadBack read_back;
  for (const LaneEntry entry : entries) read_back.push(entry.key_suffix, entry.value);
  return read_back.finish(lane);
}

LaneRootHasher::LaneRootHasher(BaseLane lane, uint64_t predicted_entries)
    : lane_(lane), predicted_entries_(predicted_entries) {
  hash_header(hash_, lane, predicted_entries);
}

void LaneRootHasher::push(std::string_view key_suffix, std::string_view value) {
  hash_entry(hash_, key_suffix, value);
  ++entry_count_;
}

Result<base::ContentDigest> LaneRootHasher::finish() {
  // The predicted count was hashed before the first entry and cannot be changed any more, so a
  // difference can only be refused.
  if (entry_count_ != predicted_entries_) {
    return std::unexpected(StorageError::MergeRefused{fmt::format(
        "lane {} emitted {} entries against a predicted {}; the streamed root would not be the "
        "lane's identity",
        to_string(lane_), entry_count_, predicted_entries_)});
  }
  return hash_.finish();
}

StreamedLaneRoot::StreamedLaneRoot(BaseLane lane, uint64_t predicted_entries)
    : lane_(lane), root_(lane, predicted_entries) {}

void StreamedLaneRoot::push(std::string_view key_suffix, std::string_view value) {
  root_.push(key_suffix, value);
  read_back_.push(key_suffix, value);
}

Result<StreamedLaneRoot::Digests> StreamedLaneRoot::finish() {
  // A refused root returns here, before the read-back hash is finished.
  KORVEL_TRY(root, root_.finish());
  return Digests{.root = root, .read_back = read_back_.finish(lane_)};
}

}  // namespace korvel::storage
