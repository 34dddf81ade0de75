/*
 * Appends a separated value to the caller's string after checking its record. append() takes the
 * record from a memory map where the tier allows one, and goes to append_read() where it doesn't
 * or the map is too short. Both end in append_payload(), which decompresses if need be. The map
 * and the set of records already checked are made together on first use and then shared by the
 * threads.
 */
#include "peladb/table/value_log_reader.h"

#include <algorithm>

#include "base/assert.h"
#include "base/bytes.h"
#include "base/hash.h"
#include "base/result.h"
#include "base/saturating.h"
#include "peladb/table/codec.h"
#include "peladb/table/table_format.h"

namespace peladb {

namespace {

namespace base = korvel::base;

constexpr size_t PLAIN_HEADER_BYTES = 4;  // the checksum alone

std::unexpected<DbError> corruption() { return std::unexpected(corrupt_table()); }

}  // namespace

ValueLogReader::VerifiedRecords::VerifiedRecords() {
  // Offset 0 is a real record, so an empty slot can't hold 0: contains(0) would be true before any
  // check.
  for (auto& slot : slots_) slot.store(UINT64_MAX, std::memory_order_relaxed);
}

size_t ValueLogReader::VerifiedRecords::slot_of(uint64_t offset) {
  return ((offset * 0x1B97F4A7C15) >> 32) % SLOTS;
}

bool ValueLogReader::VerifiedRecords::contains(uint64_t offset) const {
  // Offsets that share a slot push each other out, but the whole offset is compared, so the result
  // is a repeated check and not a wrong yes. No other data hangs on the slot, so relaxed order is
  // enough.
  return slots_[slot_of(offset)].load(std::memory_order_relaxed) == offset;
}

void ValueLogReader::VerifiedRecords::add(uint64_t offset) {
  slots_[slot_of(offset)].store(offset, std::memory_order_relaxed);
}

Result<std::string_view> ValueLogReader::mapped_bytes() const {
  if (!is_mapped_.load(std::memory_order_acquire)) {
    const std::lock_guard guard(map_mutex_);
    // Another thread may have made the map while this one waited for the mutex.
    if (!is_mapped_.load(std::memory_order_relaxed)) {
      KORVEL_TRY(file, file_.reader());
      const std::optional<int> fd = file->local_file();
      KORVEL_ASSERT(fd, "a tier reporting supports_mmap() must back reads with a local file");
      KORVEL_TRY(length, file->len());
      KORVEL_TRY_ASSIGN(map_, MappedFile::map(*fd, length));
      verified_ = std::make_unique<VerifiedRecords>();
      // Set last, so that a thread seeing it without the mutex also sees map_ and verified_. After
      // an error it stays false and the next call tries again.
      is_mapped_.store(true, std::memory_order_release);
    }
  }
  return map_.bytes();
}

uint64_t ValueLogReader::header_bytes() const {
  return framed_ ? VALUE_RECORD_HEADER_BYTES : PLAIN_HEADER_BYTES;
}

ValueLogReader::RecordHeader ValueLogReader::parse_header(const char* header,
                                                          uint64_t value_length) const {
  const uint32_t checksum = base::load_le32(header);
  // A plain record stores no length, so the caller's value length stands in.
  if (!framed_) return {checksum, static_cast<uint8_t>(Compression::None), value_length};
  return {checksum, static_cast<uint8_t>(header[4]), base::load_le32(header + 5)};
}

Status ValueLogReader::append(uint64_t offset, uint64_t length, TableAccess& access,
                              std::string& out) const {
  if (!file_.supports_mmap()) return append_read(offset, length, access.value_log, out);
  KORVEL_TRY(bytes, mapped_bytes());
  // An offset past the map, say 5000 in 4096 bytes, gives an empty record instead of an exception
  // from substr, and so leads to append_read().
  const std::string_view record = bytes.substr(std::min<uint64_t>(offset, bytes.size()));
  if (record.size() >= header_bytes()) {
    const RecordHeader header = parse_header(record.data(), length);
    const std::string_view rest = record.substr(header_bytes());
    if (header.payload_length <= rest.size()) {
      const std::string_view payload = rest.substr(0, header.payload_length);
      // With Bypass the checksum is computed even for a record that has passed before.
      if (access.cache_use == CacheUse::Bypass || !verified_->contains(offset)) {
        if (base::crc32(payload) != header.checksum) return corruption();
        verified_->add(offset);
      }
      return append_payload(header, payload, length, out);
    }
  }
  // The file may have been mapped before it had its full length.
  return append_read(offset, length, access.value_log, out);
}

// A payload is never longer than its value, so one read gets the whole record.
Status ValueLogReader::append_read(uint64_t offset, uint64_t length, ReadAhead& reads,
                                   std::string& out) const {
  const auto cut_short = [] { return std::unexpected(DbError::io("failed to fill whole buffer")); };
  KORVEL_TRY(file, file_.reader());
  KORVEL_TRY(file_length, file->len());
  // Allocate for no more than is there: a damaged length may claim anything.
  const uint64_t record_bytes = std::min(base::saturating_add(header_bytes(), length),
                                         file_length - std::min(offset, file_length));
  // An offset at or past the file's end leaves 0 bytes and stops here.
  if (record_bytes < header_bytes()) return cut_short();
  KORVEL_TRY(record, reads.read(*file, offset, record_bytes, file_length));
  const RecordHeader header = parse_header(record.data(), length);
  // A 1000-byte value stored in 300 is read with 700 bytes to spare, which are ignored; a payload
  // above 1000 can't be right.
  if (header.payload_length > length) return corruption();
  const std::string_view payload = record.substr(header_bytes(), header.payload_length);
  if (payload.size() != header.payload_length) return cut_short();
  if (base::crc32(payload) != header.checksum) return corruption();
  return append_payload(header, payload, length, out);
}

Status ValueLogReader::append_payload(const RecordHeader& header, std::string_view payload,
                                      uint64_t length, std::string& out) {
  // The checksum covers the payload alone, so codec and length are tested separately, before the
  // cast and before `out` grows by `length`.
  if (header.codec_id > codec::ID_MAX) return corruption();
  const auto codec = static_cast<Compression>(header.codec_id);
  if (codec == Compression::None) {
    if (payload.size() != length) return corruption();
    out.append(payload);
    return {};
  }
  if (length > codec::raw_length_max(codec, payload.size())) return corruption();
  const size_t before = out.size();
  Result<size_t> written = 0;
  out.resize_and_overwrite(before + length, [&](char* bytes, size_t) {
    written = codec::decompress_into(codec, payload, bytes + before, length);
    // Returning the old size undoes the growth: if `out` held 10 bytes and decompression fails or
    // comes up short, it holds the same 10 again.
    return written && *written == length ? before + length : before;
  });
  if (!written) return std::unexpected(std::move(written).error());
  if (*written != length) return corruption();
  return {};
}

}  // namespace peladb
