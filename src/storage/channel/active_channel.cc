/*
 * Looks up a segment's record for one channel and decodes its fixed layout into a ChannelRef, with
 * an absent record giving an empty result and a malformed one an error.
 */
#include "storage/channel/active_channel.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/metadata_keys.h"

namespace korvel::storage::channels {
namespace {

// Version and kind of one byte each, a 32-byte digest, then two big-endian numbers: 1 + 1 + 32 + 8
// + 8.
constexpr size_t RECORD_BYTES = 50;
constexpr char RECORD_VERSION = 2;

}  // namespace

Result<ChannelRef> decode_active_channel_record(std::string_view value, ChannelKind kind) {
  const auto refuse = [&](std::string_view reason) {
    return std::unexpected(StorageError::Corrupt{
        fmt::format("active-channel record ({}): {}", keys::channel_word(kind), reason)});
  };
  // Must come first: the reads below index into the value unchecked, and the digest is
  // dereferenced on the strength of this length.
  if (value.size() != RECORD_BYTES) return refuse("wrong length");
  if (value[0] != RECORD_VERSION) return refuse("unknown record version");
  if (value[1] != static_cast<char>(kind)) return refuse("kind tag disagrees with its key");
  const std::string_view digest = value.substr(2, base::ContentDigest::SIZE);
  const char* const numbers = digest.data() + digest.size();
  return ChannelRef{.digest = *base::ContentDigest::from_bytes(digest),
                    .count = base::load_be64(numbers),
                    .bytes = base::load_be64(numbers + sizeof(uint64_t)),
                    .kind = kind};
}

Result<std::optional<ChannelRef>> read_active_channel(const StorageDb& db,
                                                      const SegmentRef& segment, ChannelKind kind) {
  KORVEL_TRY(value, db.read(db.cf().m_meta, keys::channel_frontier_key(kind, segment)));
  if (!value) return std::nullopt;
  return decode_active_channel_record(*value, kind);
}

}  // namespace korvel::storage::channels
