// One write, in the form in which the log, the memtable and the tables take it.
#pragma once

#include <cstdint>
#include <string_view>

namespace peladb {

// The flag byte of an entry; memtables, log records and table entries use the same bits.
inline constexpr uint8_t ENTRY_TOMBSTONE = 0x01;
inline constexpr uint8_t ENTRY_EXPIRES = 0x02;    // set exactly when the expiry is not 0
inline constexpr uint8_t ENTRY_SEPARATED = 0x04;  // the value lies in the value log; only in tables
inline constexpr uint8_t ENTRY_SPARE = 0x10;      // carried through unread

// Key and value are views: whoever takes a record copies what it keeps.
struct WriteRecord {
  std::string_view key;
  std::string_view value;  // empty for a tombstone
  uint64_t sequence = 0;
  int64_t expiry = 0;  // wall-clock nanoseconds since the Unix epoch; 0 = never
  bool tombstone = false;
  bool spare = false;

  uint8_t flags() const {
    return static_cast<uint8_t>((tombstone ? ENTRY_TOMBSTONE : 0) |
                                (expiry != 0 ? ENTRY_EXPIRES : 0) | (spare ? ENTRY_SPARE : 0));
  }
};

// An entry whose time has come reads as deleted at its own sequence.
inline bool is_expired(int64_t expiry, int64_t now) { return expiry != 0 && now >= expiry; }

}  // namespace peladb
