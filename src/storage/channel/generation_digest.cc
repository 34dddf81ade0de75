/*
 * Names a generation by hashing a domain string and then its stored values in one fixed order,
 * while adding up the sizes of those values. A hasher is constructed with the head value and a
 * count, fed entry by entry and finished once; finish() puts the digest into the reference
 * collected so far. The scans in impact_generation.cc and vector_generation.cc feed what they read
 * through the same hashers and compare the outcome with check_generation_content().
 */
#include "storage/channel/generation_digest.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "storage/format/digest_input.h"

namespace korvel::storage::channels {
namespace {

// Each kind of digest starts from its own string, so equal bytes in different roles get different
// names. Changing a string renames what is stored: existing generations would no longer verify.
constexpr std::string_view IMPACT_DOMAIN = "korvel.channel.impact.v2";
constexpr std::string_view VECTOR_DOMAIN = "korvel.channel.vector.v2";
constexpr std::string_view LEAF_DOMAIN = "korvel.channel.vector.leaf.v2";

constexpr char WITHOUT_INDEX = 0x00;
constexpr char WITH_INDEX = 0x01;

}  // namespace

ImpactGenerationHasher::ImpactGenerationHasher(std::string_view meta, uint64_t predicted_terms)
    : predicted_terms_(predicted_terms),
      ref_{.digest = {}, .bytes = meta.size(), .kind = ChannelKind::Impact} {
  hash_.update(IMPACT_DOMAIN);
  hash_sized(hash_, meta);
  hash_u64(hash_, predicted_terms);
}

void ImpactGenerationHasher::push(std::string_view term, std::string_view value) {
  hash_sized(hash_, term);
  hash_sized(hash_, value);
  ++ref_.count;
  // Terms are hashed but not counted: a term of 5 bytes with a value of 40 adds 40.
  ref_.bytes += value.size();
}

Result<ChannelRef> ImpactGenerationHasher::finish() {
  if (ref_.count != predicted_terms_) {
    return std::unexpected(StorageError::MergeRefused{
        fmt::format("impact generation emitted {} terms against a predicted {}", ref_.count,
                    predicted_terms_)});
  }
  ref_.digest = hash_.finish();
  return ref_;
}

VectorGenerationHasher::VectorGenerationHasher(std::string_view summary, uint64_t record_count)
    : ref_{.digest = {}, .count = record_count, .kind = ChannelKind::Vector} {
  hash_.update(VECTOR_DOMAIN);
  push_value(summary);
  hash_u64(hash_, record_count);
}

void VectorGenerationHasher::push_record(std::string_view value) { push_value(value); }

void VectorGenerationHasher::begin_index(std::string_view model, uint64_t stored_leaves) {
  has_index_ = true;
  hash_.update({&WITH_INDEX, 1});
  push_value(model);
  hash_u64(hash_, stored_leaves);
}

void VectorGenerationHasher::push_leaf(uint32_t leaf, std::string_view value) {
  char id[sizeof(leaf)];
  // A fixed width and byte order make the digest independent of the machine.
  base::store_be32(id, leaf);
  hash_.update({id, sizeof(id)});
  push_value(value);
}

void VectorGenerationHasher::end_index(std::string_view directory) { push_value(directory); }

ChannelRef VectorGenerationHasher::finish() {
  // One byte, 0 or 1, follows the records either way, so having no index is part of the digest
  // too.
  if (!has_index_) hash_.update({&WITHOUT_INDEX, 1});
  ref_.digest = hash_.finish();
  return ref_;
}

void VectorGenerationHasher::push_value(std::string_view value) {
  hash_sized(hash_, value);
  ref_.bytes += value.size();
}

Status check_generation_content(const SegmentRef& segment, const ChannelRef& found,
                                const ChannelRef& expected) {
  const std::string_view lane = expected.kind == ChannelKind::Impact ? "t_imp" : "v_vec";
  if (found.digest != expected.digest) {
    return corrupt_segment(segment, lane, "generation content disagrees with its digest");
  }
  if (found.bytes != expected.bytes) {
    return corrupt_segment(segment, lane, "generation byte count differs from the channel ref");
  }
  return {};
}

base::ContentDigest leaf_digest(std::string_view value) {
  base::Blake3 hash;
  hash.update(LEAF_DOMAIN);
  hash_sized(hash, value);
  return hash.finish();
}

}  // namespace korvel::storage::channels
