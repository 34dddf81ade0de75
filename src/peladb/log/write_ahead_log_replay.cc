/*
 * Reads write-ahead log files back, and syncs or removes them as a set. A log is a base path plus
 * numbered stripe files, each a run of frames: a header with payload length and CRC-32, then a
 * payload of records. Replay opens the stripes in turn, pulls frames through one forward buffer,
 * checks them and hands their records to the caller. A bad frame ends its own file, while the next
 * file is still read. The same walk without decoding finds where a file's good frames end.
 */
#include <algorithm>
#include <string>
#include <string_view>

#include <fcntl.h>
#include <fmt/core.h>
#include <unistd.h>

#include "base/bytes.h"
#include "base/file.h"
#include "base/hash.h"
#include "base/result.h"
#include "peladb/log/damaged_log.h"
#include "peladb/log/write_ahead_log.h"

namespace peladb {

namespace {

using korvel::base::ByteReader;
using korvel::base::File;
using korvel::base::IoError;

constexpr size_t READ_BYTES = size_t{64} << 10;

// Reads a file from front to back through one buffer, which grows to the largest piece asked for.
class ForwardReader {
 public:
  // The file outlives the reader.
  ForwardReader(const File& file, uint64_t size) : file_(file), unread_(size) {}

  // The next `length` bytes, valid until the next call; empty when the file ends before them. The
  // length is checked against the file before memory is taken for it.
  std::expected<std::string_view, IoError> take(size_t length) {
    // Bytes from begin_ to end_ are read but not yet handed out. With a 20-byte file, take(8)
    // reads all 20 and leaves 12; take(15) then lacks 3 with nothing unread, so it returns empty.
    const size_t buffered = end_ - begin_;
    if (length > buffered) {
      if (length - buffered > unread_) return std::string_view();
      buffer_.erase(0, begin_);
      begin_ = 0;
      buffer_.resize(std::max(length, READ_BYTES));
      const size_t wanted = std::min<uint64_t>(buffer_.size() - buffered, unread_);
      KORVEL_TRY(got, file_.read_at(offset_, buffer_.data() + buffered, wanted));
      offset_ += got;
      // A short read means the file ended before its reported size, so later calls must not count
      // on more.
      unread_ = got < wanted ? 0 : unread_ - got;
      end_ = buffered + got;
      if (length > end_) return std::string_view();
    }
    const std::string_view piece(buffer_.data() + begin_, length);
    begin_ += length;
    return piece;
  }

 private:
  const File& file_;
  uint64_t unread_;
  uint64_t offset_ = 0;
  std::string buffer_;
  size_t begin_ = 0;
  size_t end_ = 0;
};

// Hands every payload to `visit`, until that returns false or a frame is damaged. Returns where the
// last good frame ends.
template <typename Visit>
std::expected<uint64_t, IoError> for_each_frame(const File& file, const Visit& visit) {
  KORVEL_TRY(size, file.size());
  ForwardReader reader(file, size);
  uint64_t end = 0;
  while (true) {
    KORVEL_TRY(header, reader.take(WAL_FRAME_HEADER_BYTES));
    if (header.empty()) return end;
    // Both numbers are copied out now because the next take may overwrite the buffer that the
    // header points into.
    const uint32_t length = korvel::base::load_le32(header.data());
    const uint32_t checksum = korvel::base::load_le32(header.data() + 4);
    KORVEL_TRY(payload, reader.take(length));
    // The size test tells a payload cut off by the end of the file from a zero-length one, which
    // is a good frame if its checksum matches.
    if (payload.size() != length || korvel::base::crc32(payload) != checksum) return end;
    if (!visit(payload)) return end;
    end += WAL_FRAME_HEADER_BYTES + length;
  }
}

// Calls `visit` with the path and the opened file of each stripe that exists.
template <typename Visit>
Status for_each_file(const std::string& base_path, const Visit& visit) {
  for (size_t stripe = 0; stripe < Wal::STRIPES_MAX; ++stripe) {
    const std::string path = wal_stripe_path(base_path, stripe);
    auto file = File::open(path, O_RDONLY);
    // Gaps are allowed: stripe 2 is read even if stripe 1 is missing. Any other open error ends
    // the walk, as does an error from the visitor.
    if (!file && file.error().code == ENOENT) continue;
    if (!file) return std::unexpected(DbError::os(file.error().code));
    KORVEL_TRY_VOID(visit(path, *file));
  }
  return {};
}

}  // namespace

std::string wal_stripe_path(const std::string& base_path, size_t stripe) {
  return stripe == 0 ? base_path : fmt::format("{}.s{}", base_path, stripe);
}

// Lengths and sequence come before the key and value bytes: 00 01 02 07 61 62 63 is key "a", value
// "bc", sequence 7, no expiry. On false, the record may be partly overwritten.
bool decode_wal_record(ByteReader& reader, WriteRecord& out) {
  uint8_t flags = 0;
  uint64_t key_bytes = 0;
  uint64_t value_bytes = 0;
  if (!reader.read_u8(flags) || !reader.read_varint(key_bytes) ||
      !reader.read_varint(value_bytes) || !reader.read_varint(out.sequence)) {
    return false;
  }
  out.expiry = 0;
  if ((flags & ENTRY_EXPIRES) != 0) {
    uint64_t expiry = 0;
    if (!reader.read_varint(expiry)) return false;
    out.expiry = korvel::base::zigzag_decode(expiry);
  }
  out.tombstone = (flags & ENTRY_TOMBSTONE) != 0;
  out.spare = (flags & ENTRY_SPARE) != 0;
  return reader.read_bytes(key_bytes, out.key) && reader.read_bytes(value_bytes, out.value);
}

Result<uint64_t> replay_wal(const std::string& base_path,
                            korvel::base::FunctionRef<void(const WriteRecord&)> insert,
                            std::vector<LogDamage>* damages) {
  uint64_t highest = 0;
  const auto replay_frame = [&](std::string_view payload) {
    ByteReader records(payload);
    while (!records.at_end()) {
      WriteRecord record;
      // Records ahead of a bad one in the same frame have been inserted by now. Returning false
      // ends this file, not the replay.
      if (!decode_wal_record(records, record)) return false;
      insert(record);
      highest = std::max(highest, record.sequence);
    }
    return true;
  };
  const auto replay_file = [&](const std::string& path, const File& file) -> Status {
    KORVEL_TRY(end, for_each_frame(file, replay_frame));
    if (damages == nullptr) return {};
    KORVEL_TRY(has_lost_frames, has_wal_frame_behind(file, end));
    if (has_lost_frames) damages->push_back({path, end});
    return {};
  };
  KORVEL_TRY_VOID(for_each_file(base_path, replay_file));
  return highest;
}

// Checks frames by length and checksum alone, so a frame counts here even if its records would not
// decode.
std::expected<uint64_t, IoError> end_of_wal_frames(const File& file) {
  return for_each_frame(file, [](std::string_view) { return true; });
}

Status sync_wal_files(const std::string& base_path) {
  return for_each_file(base_path, [](const std::string&, const File& file) { return file.sync(); });
}

// Goes on after a failure, so that one file that can't be removed does not keep the others, and
// returns the first error. A missing file counts as removed, which lets the call be repeated.
Status remove_wal_files(const std::string& base_path) {
  Status removed;
  for (size_t stripe = 0; stripe < Wal::STRIPES_MAX; ++stripe) {
    if (::unlink(wal_stripe_path(base_path, stripe).c_str()) == 0 || errno == ENOENT) continue;
    if (removed) removed = std::unexpected(DbError::os(errno));
  }
  return removed;
}

}  // namespace peladb
