/*
 * Pins the wording of storage errors and the checks of the cursor that decodes stored values. One
 * table pairs errors with their full messages and also fixes their order. A second test covers how
 * a failed scan is told from a finished one. The last two feed hand-made byte strings to
 * ValueReader, whose refusals come out as the same error type, so a change of wording or of the
 * order of its checks shows up here.
 */
#include "storage/format/storage_error.h"

#include <gtest/gtest.h>

#include "storage/format/segment_ref.h"
#include "storage/format/value_reader.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

TEST(StorageError, SaysWhatOperatorsLookFor) {
  // The bytes not named are zero, so the digest prints as 01ab followed by the 60 zeros below: 64
  // hex digits for 32 bytes.
  const base::ContentDigest digest{.bytes = {1, 0xAB}};
  const std::string zeros(60, '0');
  const std::string segment = SegmentRef{"docs", 31, 7}.to_path_string();

  // The order of the rows is part of the test: row i must hold the alternative whose index in
  // failure() is i. SegmentNotFound, for instance, stands in row 4 and must have index 4. A new
  // alternative therefore needs its row at the matching place, and moving a row breaks the index
  // check even if its message is right.
  const std::pair<StorageError, std::string> cases[] = {
      {peladb::DbError::not_found(), "peladb: not found"},
      {StorageError::KeyDecode{"unterminated ordval"}, "malformed key: unterminated ordval"},
      {StorageError::ValueDecode{"t_pos", "truncated"}, "malformed value in t_pos: truncated"},
      {canonical::decode("").error(),
       "canonical encoding: " + canonical::decode("").error().message()},
      {StorageError::SegmentNotFound{"docs", 31, 7}, "segment not found: docs/31/7"},
      {StorageError::Corrupt{"x"}, "corrupt region manifest: x"},
      {StorageError::UnsupportedSetting{"storage.compression", "brotli", "none, lz4"},
       "unsupported storage.compression value brotli (expected one of: none, lz4)"},
      {StorageError::UnsafeDurability{"m_meta", peladb::SyncMode::Interval},
       "column family m_meta uses unsafe durability mode Interval; raft requires SyncMode::Full "
       "(recreate the database or migrate it explicitly)"},
      {StorageError::FormatVersion{3, 2}, "segment format version 3, expected 2"},
      {vector::VectorError::dimension_mismatch(4, 3),
       "corrupt vector segment: vector dimension 3 does not match the index dimension 4"},
      {StorageError::ChannelConflict{ChannelKind::Vector, std::nullopt, base::ContentDigest{}},
       "channel Vector publish conflict: expected active generation None, found "
       "Some(ContentDigest([0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, "
       "0, "
       "0, 0, 0, 0, 0, 0, 0, 0]))"},
      {StorageError::CorruptSegment{segment, "t_imp", "generation meta is absent"},
       "corrupt segment docs/31/7 (t_imp): generation meta is absent"},
      {StorageError::SegmentSlotCollision{"docs", 31, 255, digest, {}},
       "segment slot collision in docs/31 at slot 0x00000000000000ff: prepared base digest 01ab" +
           zeros + " but the slot holds 0000" + zeros},
      {StorageError::LimitExceeded{"t_pos", "positions", 10, 11},
       "t_pos: positions is 11, exceeding the decode limit 10"},
      {StorageError::MergeRefused{"why"}, "merge refused: why"},
      {StorageError::TextElided{segment, 12},
       "document 12 of docs/31/7 is text-elided on this node: its text lives in the bucket and no "
       "text source is attached"},
      {StorageError::MergeNondeterministic{segment, "t_post"},
       "streaming merge is not deterministic: lane t_post of docs/31/7 hashed differently in the "
       "write pass than in the hash pass"},
      {StorageError::CheckpointRegression{1, "applied_index", 9, 8},
       "checkpoint regression for region 1: applied_index would move from 9 to 8"},
      {StorageError::DedupRootMismatch{"commit", 4, "aa", "bb"},
       "dedup state root mismatch at commit (manifest generation 4): manifest binds aa, dedup "
       "state "
       "recomputes to bb"},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(cases[i].first.message(), cases[i].second);
    EXPECT_EQ(cases[i].first.failure().index(), i);
  }
}

// No error means that the scan reached its end and passes. An error becomes a Corrupt failure
// whose text keeps the database's own message at the end.
TEST(StorageError, AFailedScanIsNotItsEnd) {
  EXPECT_TRUE(check_scan_complete(std::nullopt));
  EXPECT_EQ(check_scan_complete(peladb::DbError::corruption("x")).error().message(),
            "corrupt region manifest: scan failed before reaching the end of its range (a read "
            "error, not a data mismatch): corruption: x");
}

TEST(ValueReader, ChecksCountsBeforeBytes) {
  // Gives the message of the refusal, or an empty string when the count is accepted.
  const auto error_of = [](std::string_view value, uint64_t limit, uint64_t entry_bytes) {
    const auto count = ValueReader(value, "t_pos").read_count("positions", limit, entry_bytes);
    return count ? "" : count.error().message();
  };
  // Three bytes cannot hold the 32-bit count itself. The s suffix keeps the zero bytes, at which a
  // plain C string would end.
  EXPECT_EQ(error_of("\0\0\0"s, 10, 1), "malformed value in t_pos: truncated");
  // The count 11 has no entries behind it either, yet the limit is what gets reported, because it
  // is checked first.
  EXPECT_EQ(error_of("\0\0\0\x0B"s, 10, 1),
            "t_pos: positions is 11, exceeding the decode limit 10");
  // A count equal to the limit passes that check, and then fails because ten entries of one byte
  // need ten bytes and none are left.
  EXPECT_EQ(error_of("\0\0\0\x0A"s, 10, 1), "malformed value in t_pos: truncated");
  // Here the product of count and entry size would overflow 64 bits; the reader divides instead,
  // and 4 / UINT64_MAX leaves room for 0 entries. The literal is split because a hex escape would
  // otherwise swallow the letters a to d as further digits.
  EXPECT_EQ(error_of("\xFF\xFF\xFF\xFF"
                     "abcd"s,
                     UINT64_MAX, UINT64_MAX),
            "malformed value in t_pos: truncated");
  // Both checks at equality: the count 2 meets the limit 2, and two entries of two bytes fill the
  // four bytes exactly.
  EXPECT_EQ(error_of("\0\0\0\x02"
                     "abcd"s,
                     2, 2),
            "");
}

TEST(ValueReader, ReadsStringsAndRefusesLeftovers) {
  // The length says 2, so the string is "ab" and the "c" is left for finish() to refuse.
  const std::string value = "\0\0\0\x02"s + "abc";
  ValueReader reader(value, "d_doc");
  EXPECT_EQ(reader.read_string().value(), "ab");
  EXPECT_EQ(reader.finish().error().message(), "malformed value in d_doc: trailing bytes");

  // The first announces five bytes and has three; the second has its one byte, but 0xFF occurs
  // nowhere in UTF-8.
  const std::pair<std::string, std::string> cases[] = {{"\0\0\0\x05"s + "abc", "truncated"},
                                                       {"\0\0\0\x01\xFF"s, "invalid UTF-8"}};
  for (const auto& [bytes, what] : cases) {
    EXPECT_EQ(ValueReader(bytes, "d_doc").read_string().error().message(),
              "malformed value in d_doc: " + what);
  }
}

}  // namespace
}  // namespace korvel::storage
