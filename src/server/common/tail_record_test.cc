/*
 * Pins the stored form of a tail record byte for byte and checks that damaged input is refused
 * with the right reason. One 66-byte sample record is the base of most cases: they compare it with
 * written-out hex, cut it short or overwrite a number at a fixed offset. If the sample changes in
 * size, those offsets move.
 */
#include "server/common/tail_record.h"

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hex.h"
#include "server/testing/bucket_fixture.h"
#include "storage/testing/damaged_values.h"

namespace korvel::server {
namespace {

// Version 2, namespace "n", one document (3, 9) stamped (5, 6) with text "hi", and a field a=b.
constexpr std::string_view UP_TO_THE_VECTOR =
    "02010000006e01000000"
    "03000000000000000900000000000000050000000000000006000000"
    "020000006869"
    "0100000001000000610100000062";

TailDoc sample_doc() {
  TailDoc doc{index::HlcTimestamp{5, 6}, "hi", {1.0F}, {3, 9}, {}};
  doc.fields.set("a", "b");
  return doc;
}

std::string sample_record() { return encode_tail_record("n", std::vector{sample_doc()}); }

TEST(TailRecord, HasItsStoredForm) {
  EXPECT_EQ(base::hex_string(sample_record()), std::string(UP_TO_THE_VECTOR) + "010000000000803f");

  const TailRecord record = must(decode_tail_record(sample_record() + "trailing"));
  EXPECT_EQ(record.namespace_name, "n");
  EXPECT_EQ(encode_tail_record("n", record.docs), sample_record());
}

TEST(TailRecord, TheFirstVersionHasNoVectors) {
  std::string bytes = *base::parse_hex(UP_TO_THE_VECTOR);
  // The hex ends where a version 1 document does, so changing the version byte makes it a whole
  // record.
  bytes[0] = 1;
  const TailRecord record = must(decode_tail_record(bytes));
  ASSERT_EQ(record.docs.size(), 1u);
  EXPECT_EQ(record.docs[0].fields, sample_doc().fields);
  EXPECT_TRUE(record.docs[0].vector.empty());
}

TEST(TailRecord, NamesWhatIsWrong) {
  // Offsets into the sample: 6 document count, 38 text length, 42 text, 44 field count, 58 vector
  // dimension. The UTF-8 case writes ff ff 01 00 at 42, which spoils the two bytes of text and
  // leaves the field count at 1.
  const auto with_u32 = [](size_t offset, uint32_t value) {
    std::string bytes = sample_record();
    base::store_le32(&bytes[offset], value);
    return bytes;
  };
  // A document count at the limit itself is accepted, so that case fails later, at the missing
  // second document.
  const std::pair<std::string, std::string> cases[] = {
      {"", "empty record"},
      {"\x03", "unknown version"},
      {sample_record().substr(0, 8), "truncated u32"},
      {sample_record().substr(0, 20), "truncated u64"},
      {with_u32(6, TailRecord::DOCS_MAX + 1), "doc count over limit"},
      {with_u32(6, TailRecord::DOCS_MAX), "truncated u64"},
      {with_u32(38, 1000), "string overruns the record"},
      {with_u32(42, 0x1FFFF), "string is not UTF-8"},
      {with_u32(44, TailRecord::FIELDS_MAX + 1), "field count over limit"},
      {with_u32(58, TailRecord::DIMENSION_MAX + 1), "vector dimension over limit"},
      {with_u32(58, 2), "truncated u32"},
  };
  for (const auto& [bytes, reason] : cases)
    EXPECT_EQ(failure_of(decode_tail_record(bytes)),
              "internal: w_tail journal record corrupt: " + reason);
}

TEST(TailRecord, SurvivesDamageAndIsSummarizedAlike) {
  storage::decode_damaged(sample_record(), [](std::string_view bytes) {
    const Result<TailRecord> record = decode_tail_record(bytes);
    // Both readers must give the same verdict on the same bytes, however they are damaged.
    EXPECT_EQ(failure_of(summarize_tail_record(bytes)), failure_of(record));
    return record.has_value();
  });
  const TailRecordSummary summary = must(summarize_tail_record(sample_batch(1, 5, 9)));
  EXPECT_EQ(summary.doc_count, 5u);
  EXPECT_EQ(summary.seq_max, 9u);
}

}  // namespace
}  // namespace korvel::server
