// Reads the values that a table keeps apart from their keys.
//
// Owned by the table's reader; any number of threads may read at once. On a tier that supports it
// the whole value log is mapped at the first read, so a table whose long values nobody asks for
// never opens that file.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "peladb/common/db_error.h"
#include "peladb/table/table_access.h"
#include "peladb/tier/mapped_file.h"
#include "peladb/tier/tier_file.h"

namespace peladb {

class ValueLogReader {
 public:
  // `framed`: records name their codec; older tables keep plain values behind a checksum.
  ValueLogReader(std::string path, std::shared_ptr<TierStorage> storage, bool framed)
      : file_(std::move(storage), std::move(path)), framed_(framed) {}

  // Appends the value of `length` bytes whose record begins at `offset`. On an error `out` is as
  // before.
  Status append(uint64_t offset, uint64_t length, TableAccess& access, std::string& out) const;

 private:
  // The mapped records whose checksums have held before, by a hash of their offset. A lost update
  // only costs one more checksum.
  class VerifiedRecords {
   public:
    VerifiedRecords();
    bool contains(uint64_t offset) const;
    void add(uint64_t offset);

   private:
    static constexpr size_t SLOTS = 1024;
    static size_t slot_of(uint64_t offset);
    std::array<std::atomic<uint64_t>, SLOTS> slots_;
  };

  struct RecordHeader {
    uint32_t checksum;  // of the payload
    uint8_t codec_id;
    uint64_t payload_length;
  };

  uint64_t header_bytes() const;
  RecordHeader parse_header(const char* header, uint64_t value_length) const;
  Result<std::string_view> mapped_bytes() const;
  Status append_read(uint64_t offset, uint64_t length, ReadAhead& reads, std::string& out) const;
  static Status append_payload(const RecordHeader& header, std::string_view payload,
                               uint64_t length, std::string& out);

  const TierFile file_;
  const bool framed_;

  mutable std::mutex map_mutex_;  // held while the file is mapped, so that it happens once
  mutable std::atomic<bool> is_mapped_ = false;
  mutable MappedFile map_;                             // fixed once is_mapped_ is set
  mutable std::unique_ptr<VerifiedRecords> verified_;  // made with the map
};

}  // namespace peladb
