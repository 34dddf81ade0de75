/*
 * Writes objects through the real writer into a string and reads them back as a reader of the
 * bucket would: locate, cut the range, decompress, slice. The expected bytes are spelled out for
 * an empty object and, for the others, the trailer is rebuilt from the encoded index, which ties
 * the two formats together. The refusal cases change the numbers of a sound location, or damage a
 * sound index value, and look for the message.
 */
#include "storage/bundle/text_object.h"

#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/hex.h"
#include "storage/testing/damaged_values.h"
#include "storage/testing/slot_contents.h"

namespace korvel::storage {
namespace {

using ::testing::HasSubstr;

struct TextObject {
  std::string bytes;
  TextIndex index;

  Result<std::string> text(const TextLocation& at) const {
    const auto frame = textobj::decompress_frame(
        std::string_view(bytes).substr(at.frame_offset, at.frame_compressed_len), at.frame_len);
    return frame ? textobj::document_text(*frame, at) : frame;
  }
};

TextObject write_object(const std::vector<std::string>& texts) {
  TextObject object;
  // The sink holds a reference to `object`, which therefore has to outlive the writer.
  TextObjectWriter writer([&](std::string_view bytes) {
    object.bytes.append(bytes);
    return peladb::Status();
  });
  for (const std::string& text : texts) EXPECT_TRUE(writer.push_document(text));
  object.index = writer.finish().value();
  EXPECT_EQ(writer.bytes_written(), object.bytes.size());
  return object;
}

TEST(TextObject, WithoutDocumentsIsHeaderAndTrailer) {
  const TextObject object = write_object({});
  // The header of 16 bytes, no tables, then 0x10 as the trailer's start and the magic again.
  EXPECT_EQ(base::hex_string(object.bytes),
            "51585458000000010000000000000040000000000000001051585458");
  EXPECT_EQ(textobj::encode_text_index(object.index), std::string(8, '\0'));
  EXPECT_FALSE(object.index.locate(0));
}

TEST(TextObject, GivesEveryTextBack) {
  // The last has more than the writer holds at once.
  for (const auto& [count, frames] : {std::pair(1u, 1u), {64, 1}, {65, 2}, {6'000, 94}}) {
    std::vector<std::string> texts(count);
    for (size_t i = 0; i < count; ++i) {
      // Documents 128 to 191 stay empty, so in the largest case the whole third frame is without
      // text.
      if (i / 64 != 2) texts[i] = std::string(i % 997, 'x') + "ü" + std::to_string(i);
    }
    const TextObject object = write_object(texts);
    ASSERT_EQ(object.index.frames.size(), frames);
    for (uint32_t docno = 0; docno < count; ++docno) {
      ASSERT_EQ(object.text(*object.index.locate(docno)).value(), texts[docno]) << docno;
    }
    EXPECT_FALSE(object.index.locate(count));

    const std::string value = textobj::encode_text_index(object.index);
    EXPECT_EQ(textobj::decode_text_index(value).value(), object.index);
    const TextFrame last = object.index.frames.back();
    // The encoded value has a four-byte count ahead of each table and the trailer has none, so
    // bytes 0 to 3 and the four after the 12-byte frame entries are left out.
    std::string trailer = value.substr(4, 12 * frames) + value.substr(8 + 12 * frames);
    base::put_be64(trailer, last.offset + last.compressed_len);
    EXPECT_EQ(object.bytes.substr(last.offset + last.compressed_len), trailer + "QXTX");
  }
}

TEST(TextObject, RefusesWhatItsIndexDoesNotPredict) {
  // The frame is 5 bytes long: two for the accented letter and three for the other text.
  const TextObject object = write_object({"é", "two"});
  const auto failure = [&](uint64_t frame_len, uint64_t offset, uint32_t length) {
    TextLocation at = *object.index.locate(0);
    at.frame_len = frame_len;
    at.offset_in_frame = offset;
    at.length = length;
    return failure_of(object.text(at));
  };
  EXPECT_THAT(failure(4, 0, 2), HasSubstr("text object: decompressing a frame: "));
  EXPECT_THAT(failure(6, 0, 2), HasSubstr("a size the index does not predict"));
  EXPECT_THAT(failure(1ULL << 40, 0, 2), HasSubstr("a size the index does not predict"));
  EXPECT_THAT(failure(5, 2, 4), HasSubstr("document slice runs past its frame"));
  // Added up, this offset and length would wrap to 1 and seem to fit.
  EXPECT_THAT(failure(5, UINT64_MAX, 2), HasSubstr("document slice runs past its frame"));
  EXPECT_THAT(failure(5, 1, 2), HasSubstr("document text is not UTF-8"));
}

TEST(TextIndexValue, RefusesDamage) {
  const TextIndex good = write_object(std::vector<std::string>(65, "text")).index;
  const std::string value = textobj::encode_text_index(good);
  decode_damaged(value, [](auto bytes) { return textobj::decode_text_index(bytes).has_value(); });

  const auto failure = [](std::string_view bytes, uint64_t max_elements = 100) {
    return failure_of(textobj::decode_text_index(bytes, {.max_elements = max_elements}));
  };
  // Two frames need 4 + 2 * 12 = 28 bytes, so 27 end one short of the table.
  EXPECT_THAT(failure(value.substr(0, 27)), HasSubstr("truncated frame table"));
  EXPECT_THAT(failure(value + "x"), HasSubstr("length table does not fill the value"));
  EXPECT_THAT(failure(value, 1), HasSubstr("frames is 2"));
  EXPECT_THAT(failure(value, 64), HasSubstr("documents is 65"));
  // 64 lengths call for one frame, while the table still lists two.
  TextIndex short_one = good;
  short_one.lengths.pop_back();
  EXPECT_THAT(failure(textobj::encode_text_index(short_one)),
              HasSubstr("frame count does not follow from the document count"));
}

}  // namespace
}  // namespace korvel::storage
