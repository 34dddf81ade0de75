// The records in m_meta by which local garbage collection remembers when it first found a leftover.
// Whoever writes to a slot deletes its records: what was just written is wanted, whatever an
// earlier pass thought of it.
//
// Functions without state; any thread may call them.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/digest.h"
#include "storage/database/storage_db.h"

namespace korvel::storage::gc {

inline constexpr std::string_view QUARANTINE_PREFIX = "gc_quarantine/v1/";

// A whole slot, or one channel generation of a slot that stays.
struct LocalQuarantineCandidate {
  SegmentRef slot;
  std::optional<base::ContentDigest> generation{};

  // "segment slot docs/7/42", "channel generation 3f…9a of docs/7/42"
  std::string to_string() const;

  // All slots come before all generations.
  std::strong_ordering operator<=>(const LocalQuarantineCandidate& other) const;
  bool operator==(const LocalQuarantineCandidate&) const = default;
};

struct LocalQuarantineRecord {
  LocalQuarantineCandidate candidate;
  uint64_t first_seen_ms = 0;  // since the Unix epoch
};

std::string quarantine_key(const LocalQuarantineCandidate& candidate);
Result<LocalQuarantineRecord> decode_quarantine_record(std::string_view key,
                                                       std::string_view value);

Status write_quarantine_record(StorageDb& db, const LocalQuarantineRecord& record);
Result<bool> is_quarantined(const StorageDb& db, const LocalQuarantineCandidate& candidate);
// Costs no commit when there is no record.
Status release_from_quarantine(StorageDb& db, const LocalQuarantineCandidate& candidate);

}  // namespace korvel::storage::gc
