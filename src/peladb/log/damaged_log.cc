#include "peladb/log/damaged_log.h"

#include <filesystem>
#include <string_view>

#include <fcntl.h>
#include <fmt/format.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/log.h"
#include "base/result.h"
#include "peladb/log/write_ahead_log.h"
#include "peladb/tier/mapped_file.h"

namespace peladb {

namespace {

namespace base = korvel::base;
namespace fs = std::filesystem;

// What the search in one file may look at, over and over: about a second's work. Values can consist
// of what reads as records from every byte on.
constexpr uint64_t SEARCH_BYTES_MAX = 1ULL << 30;
constexpr uint64_t RECORD_HEADER_BYTES = 8;

// Raises `searched_bytes` by what it had to look at. The records come before the checksum: bytes
// that only happen to begin with a possible length mostly fail within a few of them.
bool starts_with_frame(std::string_view bytes, uint64_t& searched_bytes) {
  const uint32_t length = base::load_le32(bytes.data());
  if (length == 0 || length > bytes.size() - WAL_FRAME_HEADER_BYTES) return false;
  const std::string_view payload = bytes.substr(WAL_FRAME_HEADER_BYTES, length);
  for (base::ByteReader records(payload); !records.at_end();) {
    WriteRecord record;
    searched_bytes += RECORD_HEADER_BYTES;
    if (!decode_wal_record(records, record) || record.sequence == 0) return false;
  }
  searched_bytes += length;
  return base::crc32(payload) == base::load_le32(bytes.data() + 4);
}

// Returns the second name. A link takes no room on a disk that may be full.
Result<std::string> keep_aside(const std::string& path) {
  std::error_code error;
  std::string aside = path + ".damaged";
  for (int number = 2; fs::exists(aside, error); ++number) {
    if (fs::equivalent(path, aside, error)) return aside;  // an earlier open has kept it
    aside = fmt::format("{}.damaged-{}", path, number);
  }
  fs::create_hard_link(path, aside, error);
  if (error) fs::copy_file(path, aside, error);
  if (error) return std::unexpected(DbError::os(error.value()));
  KORVEL_TRY(file, base::File::open(aside, O_RDONLY));
  KORVEL_TRY_VOID(file.sync());
  KORVEL_TRY_VOID(base::sync_directory(base::parent_directory(aside)));
  return aside;
}

}  // namespace

// The damaged bytes may be the frame's length, so every offset is tried.
Result<bool> has_wal_frame_behind(const base::File& file, uint64_t offset) {
  KORVEL_TRY(size, file.size());
  if (size <= offset + WAL_FRAME_HEADER_BYTES) return false;
  KORVEL_TRY(map, MappedFile::map(file.fd(), size));
  uint64_t searched_bytes = 0;
  for (uint64_t at = offset + 1; at + WAL_FRAME_HEADER_BYTES < size; ++at) {
    if (starts_with_frame(map.bytes().substr(at), searched_bytes)) return true;
    if (searched_bytes > SEARCH_BYTES_MAX) return true;
  }
  return false;
}

Status report_log_damage(const LogDamage& damage, bool read_only) {
  std::string kept_as = damage.path;
  if (!read_only) {
    KORVEL_TRY_ASSIGN(kept_as, keep_aside(damage.path));
  }
  base::log_warn("peladb",
                 "log {} is damaged at offset {}: the commits from there on are not replayed; the "
                 "file is kept as {}",
                 damage.path, damage.offset, kept_as);
  return {};
}

}  // namespace peladb
