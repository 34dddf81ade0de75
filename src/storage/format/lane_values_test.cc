// The bytes of every lane value, what their decoders refuse, and that no damage gets past them.
#include <array>
#include <functional>
#include <map>
#include <numeric>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/bytes.h"
#include "storage/format/document_value.h"
#include "storage/format/impact_values.h"
#include "storage/format/pass_values.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/primary_key_map.h"
#include "storage/format/segment_statistics.h"
#include "storage/format/structure_value.h"
#include "storage/format/term_filter.h"
#include "storage/format/vector_values.h"
#include "storage/testing/damaged_values.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

// Writes counts and sizes as the values store them, most significant byte first: be32(7) is 00 00
// 00 07.
std::string be32(uint32_t value) {
  std::string out;
  base::put_be32(out, value);
  return out;
}
std::string zeros(size_t count) { return std::string(count, '\0'); }

// The argument types are deduced from the function alone. So a caller may pass a vector where the
// function takes a span, or braces where it takes a struct, and the usual conversions apply.
template <typename... Arguments>
std::string encoded(void (*put)(std::string&, Arguments...), std::type_identity_t<Arguments>... a) {
  std::string out;
  put(out, a...);
  return out;
}

// The text of a decoder's error; empty when it succeeded.
template <typename T>
std::string error_of(const Result<T>& result) {
  return result ? "" : result.error().message();
}

// Has a timestamp, two fields and text beyond ASCII, so that the optional and the variable parts
// of the value are all there to be damaged.
index::StoredDocument sample_document() {
  index::StoredDocument document;
  document.hlc = {1'700'000'000'000, 3};
  document.text = "Das Café am Hafen";
  document.identity = {2, 70};
  document.length = 4;
  document.fields.set("doc_id", "a/1");
  document.fields.set("colour", "grün");
  return document;
}

// Each of the three optional members is present in at least one span and absent in another, and
// the labels are both empty and beyond ASCII.
std::vector<index::StructureSpan> sample_spans() {
  using Range = index::PositionRange;
  return {{"", std::nullopt, std::nullopt, Range{1, 90}, 1, 0},
          {"Häfen", 0, Range{4, 5}, Range{4, 60}, 1, 2},
          {"", 1, std::nullopt, std::nullopt, 2, 0}};
}

// One entry with a timestamp and one without, since both must take the same number of bytes.
DocMetas sample_metas() {
  DocMetas metas;
  metas.append({1, 2}, 30, index::HlcTimestamp{4, 5});
  metas.append({1, 3}, 31, std::nullopt);
  return metas;
}

// With dimension 2, the two levels of 2 and 6 floats hold one and three centroids.
vector::CentroidModel sample_model() {
  return {.dim = 2,
          .metric = vector::VectorMetric::Euclidean,
          .seed = 99,
          .levels = {{1.5f, -0.0f}, {1, 2, 3, 4, 5, 6}}};
}

// Dimension 65 is one more than a 64-bit word holds, so each bit code needs two words, of which
// the second uses only its lowest bit. Only the middle entry has a scope.
vector::IvfLeaf sample_leaf() {
  vector::IvfLeaf leaf(65);
  for (uint32_t i = 0; i < 3; ++i) {
    leaf.entries.push_back(
        {.key = {.identity = {1, i}, .scope = i == 1 ? std::optional(7u) : std::nullopt},
         .record_index = i,
         .i8 = {0.01f, 1.25f, -3}});
    leaf.rabitq.push_back({0.5f, 0.75f, 1.25f, -3},
                          std::array<uint64_t, 2>{0x0123456789ABCDEFu + i, 1u});
    // The codes run from -32 to 32, so both signs pass through the bytes.
    for (int code = 0; code < 65; ++code) leaf.i8_codes.push_back(static_cast<int8_t>(code - 32));
  }
  return leaf;
}

// The leaf ids 0 and 5 ascend with a gap: the decoder asks for strict ascent, not for consecutive
// numbers.
LeafDirectory sample_directory() { return {.record_count = 3, .leaves = {{0, {}}, {5, {}}}}; }

using Decode = std::function<std::string(std::string_view)>;
// A value that its decoder accepts, and the decoder itself reduced to its error text, which is
// empty on success. That gives decoders with different result types one signature.
struct Codec {
  std::string good;
  Decode error;
};

// Every decoder of the lanes with a value that it accepts.
const std::map<std::string, Codec>& codecs() {
  // Built once and shared by the tests below, which only read it.
  static const std::map<std::string, Codec> all = [] {
    std::map<std::string, Codec> codecs;
    // The decoder is captured by value because the stored function outlives this call. Adding a
    // name twice would replace the earlier codec without a word.
    const auto add = [&](const char* name, std::string good, auto decode) {
      codecs[name] = {std::move(good),
                      [decode](std::string_view value) { return error_of(decode(value)); }};
    };
    // Twenty equal numbers serve as docnos, as frequencies and as regions. The frame decoder
    // accepts them because it does not ask for ascending docnos.
    const std::vector<uint32_t> docnos(20, 4);
    // Four postings with 1, 0, 6 and 2 positions: each lies between two neighbouring offsets, and
    // the last offset, 9, is the number of positions. The second posting is empty on purpose of
    // the layout, as 1 follows 1.
    const std::vector<uint32_t> offsets = {0, 1, 1, 7, 9};
    const std::vector<uint32_t> positions = {3, 1, 2, 5, 8, 9, 12, 1, 4};

    // The second argument is the format version. Version 2 ends with a presence byte for the
    // timestamp, while version 1 below ends after the fields. Its 28 zeros are 16 bytes of
    // identity, 4 of length, 4 of text size and 4 of field count.
    add("document", encoded(put_document, sample_document()),
        [](std::string_view value) { return decode_document(value, 2); });
    add("old document", zeros(28),
        [](std::string_view value) { return decode_document(value, 1); });
    add("frame", encoded(put_posting_frame, docnos, docnos),
        [](std::string_view value) { return PostingFrame().decode(value); });
    add("positions", encoded(put_position_frame, offsets, positions),
        [](std::string_view value) { return PositionFrame().decode(value); });
    add("summary", encoded(put_segment_summary, SegmentSummary{}), decode_segment_summary);
    add("term id", be32(7), decode_term_id);
    add("frequency", zeros(8), decode_document_frequency);
    add("structures", encoded(put_structures, sample_spans()),
        [](std::string_view value) { return decode_structures(value); });
    // Reads the same bytes as the codec above but leaves the labels out, so it also accepts a
    // label that is not UTF-8, as one of the cases below shows.
    add("unlabelled", encoded(put_structures, sample_spans()), [](std::string_view value) {
      std::vector<index::StructureSpan> spans;
      return decode_structures_unlabelled(value, spans);
    });
    add("metas", encoded(put_doc_metas, sample_metas()),
        [](std::string_view value) { return decode_doc_metas(value); });
    add("totals", zeros(16), decode_region_totals);
    add("regions", encoded(put_min_regions, docnos),
        [](std::string_view value) { return decode_min_regions(value); });
    add("bounds", encoded(put_bound_blocks, std::vector<index::BoundBlock>{{1, 2, 3, 4, 5}, {}}),
        [](std::string_view value) { return decode_bound_blocks(value); });
    add("identities", encoded(put_identity_map, std::vector<index::DocVersionId>{{1, 2}, {3, 4}}),
        [](std::string_view value) { return decode_identity_map(value); });
    add("impacts",
        encoded(put_impact_postings, std::vector<index::ImpactPosting>{{1, 255}, {9, 0}}),
        [](std::string_view value) { return decode_impact_postings(value); });
    add("term filter", encoded(put_term_filter, TermFilter::build({{1, 2}, {3, 4}})),
        [](std::string_view value) { return decode_term_filter(value); });
    add("key filter",
        encoded(put_primary_key_filter, PrimaryKeyMap::build({{1, 2}, {3, 4}}).filter()),
        [](std::string_view value) { return decode_primary_key_filter(value); });
    add("key bucket",
        encoded(put_primary_key_bucket, std::vector<PrimaryKeyEntry>{{1, 2}, {1, 3}, {4, 0}}),
        [](std::string_view value) { return decode_primary_key_bucket(value); });
    add("vector summary", encoded(put_vector_summary, VectorSummary{.dimension = 3}),
        [](std::string_view value) { return decode_vector_summary(value); });
    add("vector", encoded(put_vector_record, {{1, 2}, 3}, std::vector<float>{1, 2, 3}),
        [](std::string_view value) { return decode_vector_record(value, 3); });
    add("model", encoded(put_centroid_model, sample_model()),
        [](std::string_view value) { return decode_centroid_model(value); });
    add("directory", encoded(put_leaf_directory, sample_directory()),
        [](std::string_view value) { return decode_leaf_directory(value); });
    add("leaf", encoded(put_leaf_entries, sample_leaf()),
        [](std::string_view value) { return decode_leaf_entries(value, 65); });
    return codecs;
  }();
  return all;
}

TEST(LaneValues, DecodersSurviveEveryDamage) {
  for (const auto& [name, codec] : codecs()) {
    SCOPED_TRACE(name);
    // The callback tells whether a damaged value was accepted; what was decoded from it is not
    // looked at.
    decode_damaged(codec.good, [&](std::string_view value) { return codec.error(value).empty(); });
    // One byte too many must be refused by every decoder, even where all that comes before is in
    // order. Only the end of the message is compared, as its beginning names the lane.
    EXPECT_THAT(codec.error(codec.good + "x"), ::testing::EndsWith("trailing bytes"));
  }
}

TEST(LaneValues, NameWhatIsWrong) {
  // Builds the message for a count one above the ceiling. With the ceiling 16777216 for the fields
  // of d_doc it reads: d_doc: fields is 16777217, exceeding the decode limit 16777216.
  const auto limit = [](const char* lane, const char* field, uint64_t ceiling) {
    return std::string(lane) + ": " + field + " is " + std::to_string(ceiling + 1) +
           ", exceeding the decode limit " + std::to_string(ceiling);
  };
  // One more than the default limit on elements, 16777216. The frame cases use both sides: MANY
  // meets the limit, while MANY - 1 passes it and is then found truncated. So the limit is
  // inclusive, and it is checked before the missing bytes are noticed.
  constexpr uint32_t MANY = (1 << 24) + 1;
  // All of a document without text up to its field count: 16 + 4 + 4 bytes.
  const std::string document = zeros(24);
  const struct {
    const char* codec;
    // Mostly zeros up to the byte in question, so that nothing earlier is refused. In the leaf
    // case the tag follows 20 bytes, and 20 + 1 + 113 makes the 134 bytes of an entry of dimension
    // 65.
    std::string value;
    // The whole message, or empty where the value must be accepted. Accepted values often stand
    // beside refused ones to fix a boundary: 65536 buckets pass and 65537 do not, and dimension
    // 16384 passes while 16385 does not.
    std::string error;
  } cases[] = {
      {"document", zeros(29), ""},
      {"document", zeros(28), "malformed value in d_doc: truncated"},
      {"old document", zeros(29), "malformed value in d_doc: trailing bytes"},
      {"document", zeros(28) + "\2", "malformed value in d_doc: unknown HLC presence byte"},
      {"document", zeros(28) + "\1" + zeros(11), "malformed value in d_doc: truncated"},
      {"document", zeros(28) + "\1" + zeros(13), "malformed value in d_doc: trailing bytes"},
      {"document", zeros(20) + be32(9) + "\xFF", "malformed value in d_doc: truncated"},
      {"document", zeros(20) + be32(1) + "\xFF" + zeros(5),
       "malformed value in d_doc: invalid UTF-8"},
      {"document", document + be32(MANY), limit("d_doc", "fields", MANY - 1)},
      {"frame", be32(MANY), limit("t_post/frame", "frame postings", MANY - 1)},
      {"frame", be32(MANY - 1), "malformed value in t_post/frame: truncated"},
      {"positions", be32(MANY), limit("t_pos", "position lanes", MANY - 1)},
      {"positions", be32(1) + be32(MANY), limit("t_pos", "positions", MANY - 1)},
      {"positions", be32(1) + be32(2) + be32(3), "malformed value in t_pos: truncated"},
      {"summary", zeros(27), "malformed value in t_stat/summary: truncated"},
      {"summary", be32(3) + zeros(24), "segment format version 3, expected 2"},
      {"summary", zeros(28), "segment format version 0, expected 2"},
      {"summary", be32(1) + zeros(24), ""},
      {"term id", zeros(3), "malformed value in t_post/dict: truncated"},
      {"frequency", zeros(9), "malformed value in t_stat/df: trailing bytes"},
      {"structures", be32(MANY), limit("s_struct", "structure instances", MANY - 1)},
      {"structures", be32(1) + zeros(6) + be32(1) + "\xFF",
       "malformed value in s_struct: invalid UTF-8"},
      {"unlabelled", be32(1) + zeros(6) + be32(1) + "\xFF", ""},
      {"unlabelled", be32(MANY), limit("s_struct", "structure instances", MANY - 1)},
      {"metas", be32(0), ""},
      {"metas", be32(1) + zeros(20) + "\2" + zeros(12),
       "malformed value in s_pass: doc-meta HLC flag is neither 0 nor 1"},
      {"metas", be32(1) + zeros(20) + "\0x23456789012"s, ""},
      {"metas", be32(MANY), limit("s_pass", "doc metas", MANY - 1)},
      {"totals", zeros(15), "malformed value in s_pass: truncated"},
      {"regions", be32(MANY), limit("s_pass", "min regions", MANY - 1)},
      {"bounds", be32(MANY), limit("s_pass", "bound blocks", MANY - 1)},
      {"identities", be32(MANY), limit("t_imp", "identity map entries", MANY - 1)},
      {"impacts", be32(MANY), limit("t_imp", "impact postings", MANY - 1)},
      {"term filter", zeros(2),
       "malformed value in s_pass: unsupported term-presence filter version"},
      {"term filter", "\1\7" + zeros(7), "malformed value in s_pass: truncated"},
      {"term filter", "\1\7" + zeros(4) + be32((32 << 20) + 1),
       limit("s_pass", "term-presence filter bytes", 32 << 20)},
      {"term filter", "\1\7" + zeros(4) + be32(32 << 20), "malformed value in s_pass: truncated"},
      {"term filter", "\1\x20" + zeros(4) + be32(1) + "x", ""},
      {"term filter", "\1\x21" + zeros(4) + be32(1) + "x",
       "malformed value in s_pass: term-presence filter has no bits or an unusable probe count"},
      {"term filter", "\1\7" + zeros(8),
       "malformed value in s_pass: term-presence filter has no bits or an unusable probe count"},
      {"key filter", "\2", "malformed value in s_pass: unsupported primary-key filter version"},
      {"key filter", "\1\7" + zeros(4) + be32(65'536) + be32(1) + "x", ""},
      {"key filter", "\1\7" + zeros(4) + be32(65'537) + be32(1) + "x",
       "malformed value in s_pass: primary-key filter has no bits, an unusable probe count, or no "
       "buckets"},
      {"key filter", "\1\7" + zeros(8) + be32((32 << 20) + 1),
       limit("s_pass", "primary-key filter bytes", 32 << 20)},
      {"key bucket", "\2", "malformed value in s_pass: unsupported primary-key bucket version"},
      {"key bucket", "\1" + be32(2) + zeros(8) + be32(5) + zeros(8) + be32(5), ""},
      {"key bucket", "\1" + be32(2) + zeros(8) + be32(5) + zeros(8) + be32(4),
       "malformed value in s_pass: primary-key bucket entries are not ascending"},
      {"vector summary", zeros(4), "malformed value in v_vec: truncated"},
      {"vector summary", be32(3) + "\3", "malformed value in v_vec: unknown metric tag"},
      {"vector summary", be32(16'384) + "\2" + be32(MANY - 1), ""},
      {"vector summary", be32(16'385) + "\2" + be32(1), limit("v_vec", "vector dimension", 16'384)},
      {"vector summary", be32(1) + "\2" + be32(MANY), limit("v_vec", "vector records", MANY - 1)},
      {"vector", zeros(16) + "\2" + zeros(4), "malformed value in v_vec: unknown vector scope tag"},
      {"model", zeros(8), "malformed value in v_code: centroid model claims dimension zero"},
      {"model", be32(0) + be32(1), "malformed value in v_code: truncated"},
      {"model", be32(0) + be32(1) + "\3", "malformed value in v_vec: unknown metric tag"},
      {"model", be32(0) + be32(1) + zeros(10), ""},
      {"model", be32(0) + be32(1) + zeros(9) + "\1" + be32(MANY),
       limit("v_code", "centroids per level", MANY - 1)},
      {"directory", zeros(8), ""},
      {"directory", be32(9) + be32(2) + be32(3) + zeros(32) + be32(3) + zeros(32),
       "malformed value in v_code: directory leaf ids are not strictly ascending"},
      {"leaf", be32(MANY), limit("v_code", "leaf entries", MANY - 1)},
      {"leaf", be32(1) + zeros(20) + "\2" + zeros(113),
       "malformed value in v_code: unknown vector scope tag in leaf entry"},
  };
  // A codec name that is not in the map throws here instead of passing unnoticed. On a mismatch
  // the size of the value helps to find the case among those of the same codec.
  for (const auto& [codec, value, error] : cases)
    EXPECT_EQ(codecs().at(codec).error(value), error) << codec << " of " << value.size();
}

TEST(LaneValues, DocumentsRoundTrip) {
  const index::StoredDocument document = sample_document();
  EXPECT_EQ(decode_document(encoded(put_document, document), 2).value(), document);

  index::StoredDocument small;
  small.text = "ab";
  small.identity = {1, 2};
  small.length = 3;
  // Fixes the stored layout byte by byte, which a round trip alone would not: two numbers of 8
  // bytes for the identity, length 3, text size 2, the text, no fields, and presence byte 0. That
  // makes 31 bytes.
  EXPECT_EQ(encoded(put_document, small),
            "\0\0\0\0\0\0\0\1\0\0\0\0\0\0\0\2\0\0\0\3\0\0\0\2ab\0\0\0\0\0"s);

  // Of a name that comes twice the last value counts.
  const std::string field = be32(1) + "n" + be32(1);
  // The suffix s keeps the closing zero, the presence byte. As a plain literal it would end at
  // that zero and add nothing, and the value would be truncated.
  const auto twice = decode_document(zeros(24) + be32(2) + field + "1" + field + "2" + "\0"s, 2);
  ASSERT_TRUE(twice);
  EXPECT_EQ(twice->fields.size(), 1u);
  EXPECT_EQ(*twice->fields.find("n"), "2");

  // Whatever order a bundle has them in.
  DocumentView unordered;
  // The name n comes twice and not side by side, so putting the names in order must still let 4,
  // the later value, win over 2.
  unordered.fields = {{"z", "1"}, {"n", "2"}, {"a", "3"}, {"n", "4"}};
  const index::FieldMap fields = unordered.field_map();
  EXPECT_EQ(std::vector(fields.begin(), fields.end()),
            (std::vector<index::FieldMap::value_type>{{"a", "3"}, {"n", "4"}, {"z", "1"}}));
}

TEST(LaneValues, StructuresRoundTrip) {
  const std::vector<index::StructureSpan> spans = sample_spans();
  const std::string value = encoded(put_structures, spans);
  // The size worked out beforehand must be exactly the size written.
  EXPECT_EQ(structure_bytes(spans), value.size());
  EXPECT_EQ(decode_structures(value).value(), spans);
  // Starts with nine elements to show that a reused vector shrinks to the three spans of the
  // value.
  std::vector<index::StructureSpan> unlabelled(9);
  ASSERT_TRUE(decode_structures_unlabelled(value, unlabelled));
  ASSERT_EQ(unlabelled.size(), 3u);
  EXPECT_EQ(unlabelled[1].label, "");
  // With the one label put back, the comparison covers all other members of the three spans.
  unlabelled[1].label = spans[1].label;
  EXPECT_EQ(unlabelled, spans);

  // Only the last sentences go.
  std::vector<index::StructureSpan> more = spans;
  // The kinds are now 1, 1, 2, 2, 1, 2, 2. Cutting goes from the end and stops at the first span
  // of another kind, so two of the seven go, and the earlier spans of kind 2 stay.
  for (const uint16_t kind : {2, 1, 2, 2}) more.push_back({"", 0, {}, {{1, 2}}, kind, 0});
  std::string cut = encoded(put_structures, more);
  EXPECT_EQ(structure_bytes(more), cut.size());
  cut_last_sentences(cut);
  more.resize(more.size() - 2);
  EXPECT_EQ(decode_structures(cut).value(), more);
  std::string damaged = value + "x";
  // A value that does not decode is left as it was, down to the extra byte.
  cut_last_sentences(damaged);
  EXPECT_EQ(damaged, value + "x");

  // A tag that nobody writes announces nothing.
  const auto odd = decode_structures(be32(1) + "\0\1\3\0\2\0"s + be32(0));
  ASSERT_TRUE(odd) << odd.error().message();
  // The bytes 0 and 1 are kind 1, the 3 is the last member, and 0, 2, 0 are the tags of the
  // optional members. The 2 is read like a 0, so no bytes are expected for it.
  EXPECT_EQ((*odd)[0], (index::StructureSpan{"", {}, {}, {}, 1, 3}));
}

TEST(LaneValues, PassValuesRoundTripInFixedSizes) {
  const DocMetas metas = sample_metas();
  const std::string value = encoded(put_doc_metas, metas);
  // The count, then 33 bytes for each document: 16 of identity, 4 of length, 1 flag and 12 of
  // timestamp. The second document has no timestamp, yet its 12 bytes are still there.
  EXPECT_EQ(value.size(), 4u + 2 * 33);
  EXPECT_EQ(decode_doc_metas(value).value(), metas);
  EXPECT_EQ(metas.hlc(0), (index::HlcTimestamp{4, 5}));
  EXPECT_EQ(metas.hlc(1), std::nullopt);

  std::vector<index::BoundBlock> blocks;
  std::vector<uint32_t> regions;
  for (uint32_t i = 0; i < 37; ++i) {
    // The shifted and inverted numbers fill the upper bytes too, so a swapped byte order or a lost
    // high byte would show.
    blocks.push_back({i, i + 1, i + 2, i << 20, ~i});
    regions.push_back(i << 10);
  }
  // Block 1 alone, written out by hand: 1, 2, 3, 1 << 20 and ~1. It is taken from the middle, so
  // the writer has to respect where the span begins.
  EXPECT_EQ(encoded(put_bound_blocks, std::span(blocks).subspan(1, 1)),
            be32(1) + be32(1) + be32(2) + be32(3) + be32(1 << 20) + be32(~1u));
  EXPECT_EQ(decode_bound_blocks(encoded(put_bound_blocks, blocks)).value(), blocks);
  EXPECT_EQ(decode_min_regions(encoded(put_min_regions, regions)).value(), regions);
}

// Frames of every length around the widths at which vectors of the machine end.
TEST(LaneValues, PostingFramesRoundTrip) {
  // A fixed seed gives the same numbers on every run, so a failing size fails again.
  std::mt19937 random(5);
  PostingFrame frame;
  for (size_t size = 0; size < 300; ++size) {
    std::vector<uint32_t> docnos(size);
    std::vector<uint32_t> frequencies(size);
    // The expected bytes are put together without the encoder: the count, then docno and frequency
    // by turns. The frame hands them out as two separate lists.
    std::string plain = be32(static_cast<uint32_t>(size));
    for (size_t i = 0; i < size; ++i) {
      docnos[i] = static_cast<uint32_t>(random());
      frequencies[i] = static_cast<uint32_t>(random());
      plain += be32(docnos[i]) + be32(frequencies[i]);
    }
    const std::string value = encoded(put_posting_frame, docnos, frequencies);
    ASSERT_EQ(value, plain);
    ASSERT_TRUE(frame.decode(value));
    ASSERT_TRUE(std::ranges::equal(frame.docnos(), docnos));
    ASSERT_TRUE(std::ranges::equal(frame.frequencies(), frequencies));
  }
  // The frame still holds the 299 postings of the last round, so one more makes 300.
  ASSERT_TRUE(frame.append(be32(1) + be32(6) + be32(7)));
  EXPECT_EQ(frame.size(), 300u);
  EXPECT_EQ(frame.docnos().back(), 6u);
  EXPECT_EQ(frame.frequencies().back(), 7u);
  // A refused append does not keep the earlier postings: the whole frame is empty afterwards, and
  // a caller cannot go on with what it had.
  EXPECT_FALSE(frame.append("x"));
  EXPECT_TRUE(frame.empty());
}

TEST(LaneValues, PositionFramesRoundTrip) {
  std::mt19937 random(6);
  PositionFrame frame;
  for (size_t postings = 0; postings < 200; ++postings) {
    // Part of a longer list, as the frames of a term are.
    std::vector<uint32_t> positions(random() % 3);
    // The first offset is 0, 1 or 2, so up to two positions lie ahead of the frame. The encoder
    // must skip them and write counts, not the offsets themselves.
    std::vector<uint32_t> offsets = {static_cast<uint32_t>(positions.size())};
    std::string plain = be32(static_cast<uint32_t>(postings));
    for (size_t i = 0; i < postings; ++i) {
      // About one posting in sixteen gets up to 89 positions and the others 0 to 6, which mixes
      // empty, short and long lists in one frame.
      const uint32_t count = random() % 16 == 0 ? random() % 90 : random() % 7;
      plain += be32(count);
      for (uint32_t k = 0; k < count; ++k) {
        positions.push_back(static_cast<uint32_t>(random()));
        plain += be32(positions.back());
      }
      offsets.push_back(static_cast<uint32_t>(positions.size()));
    }
    ASSERT_EQ(encoded(put_position_frame, offsets, positions), plain);
    ASSERT_TRUE(frame.decode(plain));
    ASSERT_EQ(frame.size(), postings);
    for (size_t i = 0; i < postings; ++i) {
      ASSERT_TRUE(std::ranges::equal(
          frame[i], std::span(positions).subspan(offsets[i], offsets[i + 1] - offsets[i])));
    }
    // Only the positions of this frame count, without those ahead of the first offset.
    ASSERT_EQ(frame.positions().size(), positions.size() - offsets[0]);
  }
  // As with posting frames, a refused value leaves nothing of the previous one behind.
  EXPECT_FALSE(frame.decode("x"));
  EXPECT_EQ(frame.size(), 0u);
}

TEST(LaneValues, VectorValuesRoundTripInFixedSizes) {
  // The last value is a NaN with a payload. It equals nothing, not even itself, so its bits are
  // compared below; they must come back unchanged.
  const std::vector<float> values = {1.5f, -0.0f, std::bit_cast<float>(0x7FC01234u)};
  const std::string record = encoded(put_vector_record, {{1, 2}, 3}, values);
  // 21 bytes of key, namely 16 of identity, 1 tag and 4 of scope, then 4 for each of the three
  // values.
  EXPECT_EQ(record.size(), 21u + 4 * 3);
  const vector::VectorRecord read_back = decode_vector_record(record, 3).value();
  EXPECT_EQ(read_back.key, (vector::VectorKey{{1, 2}, 3}));
  EXPECT_EQ(std::bit_cast<uint32_t>(read_back.values[2]), 0x7FC01234u);
  // Without a scope the tag is 0 and the 4 bytes of the scope are still written, so the key keeps
  // its size.
  EXPECT_EQ(encoded(put_vector_record, {}, {}), zeros(21));

  EXPECT_EQ(decode_centroid_model(encoded(put_centroid_model, sample_model())).value(),
            sample_model());
  EXPECT_EQ(decode_leaf_directory(encoded(put_leaf_directory, sample_directory())).value(),
            sample_directory());
  const std::string leaf = encoded(put_leaf_entries, sample_leaf());
  // The count, then 134 bytes for each of the three entries, of which 65 are the codes of one byte
  // per dimension and 16 the two words of the bit code.
  EXPECT_EQ(leaf.size(), 4u + 3 * 134);
  const auto decoded = decode_leaf_entries(leaf, 65);
  ASSERT_TRUE(decoded);
  EXPECT_EQ(decoded->entries[1].key, sample_leaf().entries[1].key);
  EXPECT_EQ(decoded->rabitq, sample_leaf().rabitq);
  // Encoding again covers what the lines above do not compare, such as the record indexes and the
  // one-byte codes.
  EXPECT_EQ(encoded(put_leaf_entries, *decoded), leaf);
}

}  // namespace
}  // namespace korvel::storage
