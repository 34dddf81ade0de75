/*
 * Turns each kind of storage failure into its message, and holds the helpers that make errors from
 * corrupt segments, ended scans and point reads. The helpers only store the parts of a failure;
 * the text is put together when message() visits the failure with MessageOf. Errors of the layers
 * below keep their own text behind a short prefix.
 */
#include "storage/format/storage_error.h"

#include <fmt/format.h>

#include "storage/format/segment_ref.h"

namespace korvel::storage {
namespace {

// An absent digest prints as "None", so a channel without a generation can be told from one that
// has any digest.
std::string debug_text(const std::optional<base::ContentDigest>& digest) {
  return digest ? fmt::format("Some({})", digest->debug_text()) : "None";
}

// One overload for each alternative of Failure. A new alternative needs one here too, or the
// std::visit in message() does not compile.
struct MessageOf {
  std::string operator()(const StorageError::Pela& e) const {
    return fmt::format("peladb: {}", e.cause.to_string());
  }
  std::string operator()(const StorageError::KeyDecode& e) const {
    return fmt::format("malformed key: {}", e.what);
  }
  std::string operator()(const StorageError::ValueDecode& e) const {
    return fmt::format("malformed value in {}: {}", e.cf, e.what);
  }
  std::string operator()(const StorageError::Canonical& e) const {
    return fmt::format("canonical encoding: {}", e.cause.message());
  }
  // The same form as SegmentRef::to_path_string(), built from the separate fields: "docs/31/7".
  std::string operator()(const StorageError::SegmentNotFound& e) const {
    return fmt::format("segment not found: {}/{}/{}", e.namespace_name, e.cluster_key, e.segment);
  }
  std::string operator()(const StorageError::Corrupt& e) const {
    return fmt::format("corrupt region manifest: {}", e.what);
  }
  std::string operator()(const StorageError::UnsupportedSetting& e) const {
    return fmt::format("unsupported {} value {} (expected one of: {})", e.setting, e.value,
                       e.expected);
  }
  std::string operator()(const StorageError::UnsafeDurability& e) const {
    return fmt::format(
        "column family {} uses unsafe durability mode {}; raft requires SyncMode::Full (recreate "
        "the database or migrate it explicitly)",
        e.column_family, to_string(e.actual));
  }
  std::string operator()(const StorageError::FormatVersion& e) const {
    return fmt::format("segment format version {}, expected {}", e.found, e.expected);
  }
  std::string operator()(const StorageError::Vector& e) const {
    return fmt::format("corrupt vector segment: {}", e.cause.message());
  }
  std::string operator()(const StorageError::ChannelConflict& e) const {
    return fmt::format("channel {} publish conflict: expected active generation {}, found {}",
                       to_string(e.kind), debug_text(e.expected), debug_text(e.found));
  }
  std::string operator()(const StorageError::CorruptSegment& e) const {
    return fmt::format("corrupt segment {} ({}): {}", e.segment, e.lane, e.invariant);
  }
  // The width of 18 counts the "0x", which leaves 16 digits with leading zeros: slot 31 prints as
  // 0x000000000000001f.
  std::string operator()(const StorageError::SegmentSlotCollision& e) const {
    return fmt::format(
        "segment slot collision in {}/{} at slot {:#018x}: prepared base digest {} but the slot "
        "holds {}",
        e.namespace_name, e.cluster_key, e.slot, e.expected.to_hex(), e.found.to_hex());
  }
  // The value found comes before the limit in the text, the other way round than in the struct.
  std::string operator()(const StorageError::LimitExceeded& e) const {
    return fmt::format("{}: {} is {}, exceeding the decode limit {}", e.format, e.field, e.actual,
                       e.limit);
  }
  std::string operator()(const StorageError::MergeRefused& e) const {
    return fmt::format("merge refused: {}", e.why);
  }
  std::string operator()(const StorageError::TextElided& e) const {
    return fmt::format(
        "document {} of {} is text-elided on this node: its text lives in the bucket and no text "
        "source is attached",
        e.docno, e.segment);
  }
  std::string operator()(const StorageError::MergeNondeterministic& e) const {
    return fmt::format(
        "streaming merge is not deterministic: lane {} of {} hashed differently in the write pass "
        "than in the hash pass",
        e.lane, e.segment);
  }
  std::string operator()(const StorageError::CheckpointRegression& e) const {
    return fmt::format("checkpoint regression for region {}: {} would move from {} to {}", e.region,
                       e.field, e.current, e.proposed);
  }
  std::string operator()(const StorageError::DedupRootMismatch& e) const {
    return fmt::format(
        "dedup state root mismatch at {} (manifest generation {}): manifest binds {}, dedup state "
        "recomputes to {}",
        e.context, e.generation, e.expected, e.found);
  }
};

}  // namespace

std::string StorageError::message() const { return std::visit(MessageOf{}, failure()); }

// The segment is stored as its path text, so the error doesn't depend on the life of the
// SegmentRef. Lane and invariant stay views and are not copied, which is why they must be
// literals.
std::unexpected<StorageError> corrupt_segment(const SegmentRef& segment, std::string_view lane,
                                              std::string_view invariant) {
  return std::unexpected<StorageError>(StorageError::CorruptSegment{
      .segment = segment.to_path_string(), .lane = lane, .invariant = invariant});
}

// No status means that the iterator ran to its end, and the scan's results may be used. Otherwise
// they are only a part of the range, and the engine's text goes into the error.
Status check_scan_complete(const std::optional<peladb::DbError>& status) {
  if (!status) return {};
  return std::unexpected(StorageError::Corrupt{
      fmt::format("scan failed before reaching the end of its range (a read error, not a data "
                  "mismatch): {}",
                  status->to_string())});
}

// Three outcomes: true for a value, false for an absent key, an error for any other failure, which
// StorageError's implicit constructor wraps as Pela. Callers must test the result and then the
// bool inside it, because a Result that holds false is itself true in a condition.
Result<bool> check_found(const peladb::Status& read) {
  if (read) return true;
  if (read.error().is_not_found()) return false;
  return std::unexpected(read.error());
}

}  // namespace korvel::storage
