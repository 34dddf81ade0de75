/*
 * Turns quarantine candidates into keys of m_meta and back, and writes, looks up and deletes the
 * records under them. A key is the prefix, a tag byte, the segment prefix of the slot and, for a
 * generation, the 32 raw bytes of its digest; the value is a version byte and the time in
 * big-endian order. quarantine_key() and decode_candidate() must change together, for the one
 * undoes the other.
 */
#include "storage/database/quarantine.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/result.h"
#include "storage/format/segment_keys.h"

namespace korvel::storage::gc {
namespace {

// Sorted by bytes, keys with this tag come before those of generations, which is also the order of
// operator<=>.
constexpr char SLOT_TAG = 0;
constexpr char GENERATION_TAG = 1;
constexpr char RECORD_VERSION = 1;

std::unexpected<StorageError> malformed(std::string_view reason) {
  return std::unexpected<StorageError>(
      StorageError::Corrupt{fmt::format("gc quarantine record: {}", reason)});
}

// Peels the key from the front. What is left after the slot must fit the tag: exactly one digest
// for a generation, nothing at all for a slot.
Result<LocalQuarantineCandidate> decode_candidate(std::string_view key) {
  if (!key.starts_with(QUARANTINE_PREFIX)) return malformed("key outside the quarantine prefix");
  key.remove_prefix(QUARANTINE_PREFIX.size());
  if (key.empty()) return malformed("empty key");
  const char tag = key.front();
  if (tag != SLOT_TAG && tag != GENERATION_TAG) return malformed("unknown candidate kind tag");
  KORVEL_TRY(decoded, keys::decode_segment_prefix(key.substr(1)));

  LocalQuarantineCandidate candidate{.slot = std::move(decoded.segment)};
  if (tag == GENERATION_TAG) {
    candidate.generation = base::ContentDigest::from_bytes(decoded.rest);
    if (!candidate.generation) return malformed("generation digest is not 32 bytes");
  } else if (!decoded.rest.empty()) {
    return malformed("trailing bytes after the slot ref");
  }
  return candidate;
}

}  // namespace

std::string LocalQuarantineCandidate::to_string() const {
  if (!generation) return fmt::format("segment slot {}", slot.to_path_string());
  return fmt::format("channel generation {} of {}", generation->to_hex(), slot.to_path_string());
}

std::strong_ordering LocalQuarantineCandidate::operator<=>(
    const LocalQuarantineCandidate& other) const {
  if (const auto order = generation.has_value() <=> other.generation.has_value(); order != 0) {
    return order;
  }
  if (const auto order = slot <=> other.slot; order != 0) return order;
  // Here both have a generation or neither has; two empty optionals are equal.
  return generation <=> other.generation;
}

std::string quarantine_key(const LocalQuarantineCandidate& candidate) {
  std::string key(QUARANTINE_PREFIX);
  key.push_back(candidate.generation ? GENERATION_TAG : SLOT_TAG);
  key.append(keys::segment_prefix(candidate.slot));
  if (candidate.generation) key.append(candidate.generation->view());
  return key;
}

Result<LocalQuarantineRecord> decode_quarantine_record(std::string_view key,
                                                       std::string_view value) {
  KORVEL_TRY(candidate, decode_candidate(key));
  // Nine bytes in all. The size is tested first, so front() is not called on an empty value and
  // the load below stays inside.
  if (value.size() != 1 + sizeof(uint64_t) || value.front() != RECORD_VERSION) {
    return malformed("malformed record value");
  }
  return LocalQuarantineRecord{.candidate = std::move(candidate),
                               .first_seen_ms = base::load_be64(value.data() + 1)};
}

Status write_quarantine_record(StorageDb& db, const LocalQuarantineRecord& record) {
  std::string value(1, RECORD_VERSION);
  base::put_be64(value, record.first_seen_ms);
  return db.write(db.cf().m_meta, quarantine_key(record.candidate), value);
}

// Only presence counts: the value is not decoded, so a record of another version quarantines as
// well.
Result<bool> is_quarantined(const StorageDb& db, const LocalQuarantineCandidate& candidate) {
  std::string value;
  return db.read(db.cf().m_meta, quarantine_key(candidate), value);
}

Status release_from_quarantine(StorageDb& db, const LocalQuarantineCandidate& candidate) {
  KORVEL_TRY(has_record, is_quarantined(db, candidate));
  if (!has_record) return {};
  KORVEL_TRY_VOID(db.remove(db.cf().m_meta, quarantine_key(candidate)));
  // A sweep on another thread looks for the record as soon as it has the slot's lock.
  db.await_visible_commits();
  return {};
}

}  // namespace korvel::storage::gc
