/*
 * Adds checked reads of counts and strings to the byte cursor and turns a failed check into an
 * error that names the lane. A failed read does not rewind the cursor, so a decoder should return
 * the error and not try again.
 */
#include "storage/format/value_reader.h"

#include "base/utf8.h"

namespace korvel::storage {

std::unexpected<StorageError> ValueReader::malformed(std::string_view what) const {
  return std::unexpected<StorageError>(StorageError::ValueDecode{.cf = lane_, .what = what});
}

std::unexpected<StorageError> ValueReader::over_limit(std::string_view field, uint64_t limit,
                                                      uint64_t actual) const {
  return std::unexpected<StorageError>(StorageError::LimitExceeded{
      .format = lane_, .field = field, .limit = limit, .actual = actual});
}

Result<uint32_t> ValueReader::read_count(std::string_view field, uint64_t limit,
                                         uint64_t entry_bytes_min) {
  uint32_t count = 0;
  if (!read_be32(count)) return truncated();
  if (count > limit) return over_limit(field, limit, count);
  // Divides because a product could overflow, and skips entry size 0, by which it cannot divide.
  // With 23 bytes left and entries of 10, a count of 2 passes and 3 does not.
  if (entry_bytes_min != 0 && count > remaining() / entry_bytes_min) return truncated();
  return count;
}

Result<std::string_view> ValueReader::read_string() {
  uint32_t length = 0;
  std::string_view text;
  if (!read_be32(length) || !read_bytes(length, text)) return truncated();
  if (!base::is_valid_utf8(text)) return malformed("invalid UTF-8");
  return text;
}

Status ValueReader::finish() const {
  if (!at_end()) return malformed("trailing bytes");
  return {};
}

}  // namespace korvel::storage
