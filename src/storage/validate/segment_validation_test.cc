/*
 * Stores a small segment of three documents, damages it and compares the text of the verdict with
 * the one expected. The tables pair a verdict with store edits: expect_verdicts applies the edits
 * of one row, validates the record and lets them lapse before the next row. Helpers build edits
 * from valid values with little changed, so that earlier rules still hold and the intended one is
 * reached. The last test has a store of its own, because it damages table files instead of
 * entries.
 */
#include "storage/validate/segment_validation.h"

#include <numeric>

#include <gtest/gtest.h>

#include "storage/database/segment_markers.h"
#include "storage/format/document_value.h"
#include "storage/format/impact_values.h"
#include "storage/format/lane_root.h"
#include "storage/format/metadata_keys.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/segment_content.h"
#include "storage/format/structure_value.h"
#include "storage/format/vector_values.h"
#include "storage/lanes/base_lanes.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/store_edits.h"
#include "storage/testing/unreadable_table.h"

namespace korvel::storage::validate {
namespace {

using namespace std::string_literals;
using Words = std::vector<uint32_t>;

// Terms 0 to 2 are "ant", "bee" and "cat".
index::IndexSegment three_documents() {
  // The lengths are 2, 3 and 1 tokens, 6 in all, and document i has the identity {1, i + 1}. Shelf
  // "a" holds documents 0 and 2, shelf "b" document 1. The numbers in the tests below follow from
  // this.
  std::vector<index::IndexDocument> documents(3);
  for (uint64_t i = 0; const char* text : {"ant bee", "ant cat cat", "bee"}) {
    documents[i].text = text;
    documents[i].identity = {1, i + 1};
    documents[i].fields.set("shelf", i == 1 ? "b" : "a");
    ++i;
  }
  return index::SegmentBuilder::build(std::move(documents), index::ANALYZER_VERSION_DEFAULT);
}

std::string encoded(const auto& put, const auto&... values) {
  std::string out;
  put(out, values...);
  return out;
}
std::string frame(const Words& docnos, const Words& frequencies) {
  return encoded(put_posting_frame, docnos, frequencies);
}
// List i runs from offsets[i] up to offsets[i + 1], so there is one offset more than lists: {0, 1,
// 2} with {3, 1} gives the first document position 3 and the second position 1.
std::string lists(const Words& offsets, const Words& positions) {
  return encoded(put_position_frame, offsets, positions);
}

// Makes the descriptor agree with changed lanes again. The roots come first because the digest is
// computed from the descriptor that holds them.
void name_anew(PreparedBase& base) {
  for (size_t i = 0; i < BASE_LANES; ++i) {
    base.descriptor.lane_roots[i] = lane_root(static_cast<BaseLane>(i), base.lanes[i]);
  }
  base.descriptor.digest = base_descriptor_digest(base.descriptor);
}

class SegmentValidationTest : public SharedStorageTest {
 protected:
  struct Damage {
    std::string_view verdict;
    std::vector<StoreEdit> edits;
  };

  std::string check(const SegmentRecord& record, ValidationLevel level = ValidationLevel::Full) {
    return verdict(validate_segment_record(*db_, record, level));
  }
  void expect_verdicts(const std::vector<Damage>& table) {
    for (const auto& [expected, edits] : table) {
      const ScopedEdits damage(*db_, edits);
      EXPECT_EQ(check(record_), expected);
    }
    // Shows that the damage was undone and that the sound segment passes; otherwise a verdict
    // could stem from an earlier row.
    EXPECT_EQ(check(record_), "fine");
  }
  SegmentRecord stored(const PreparedBase& base, const MaterializeOptions& options = {}) {
    return materialize_base(*db_, "other", cluster_, base, options).value().record;
  }

  // Takes any suffix, well formed or not. The default value is an empty one, which is stored; an
  // edit without a value removes the key instead.
  StoreEdit stray(std::string_view lane, std::string_view suffix, std::string value = "") const {
    return {lane, prefix_.bytes() + std::string(suffix), std::move(value)};
  }
  StoreEdit summary(const auto& change) const {
    SegmentSummary changed{.analyzer_version = index_.analyzer_version,
                           .doc_count = 3,
                           .total_doc_length = 6,
                           .term_count = 3};
    change(changed);
    return {"t_stat", keys::head_key(prefix_), encoded(put_segment_summary, changed)};
  }
  StoreEdit document(uint32_t docno, const auto& change) const {
    index::StoredDocument changed = index_.docs[docno];
    change(changed);
    return {"d_doc", keys::document_key(prefix_, docno), encoded(put_document, changed)};
  }
  // `last` is the docno in the frame's key, which must equal the last docno inside. An absent
  // value removes the frame.
  StoreEdit postings(uint32_t term, uint32_t last, std::optional<std::string> value) const {
    return {"t_post", keys::frame_key(prefix_, term, last), std::move(value)};
  }
  StoreEdit positions(uint32_t term, uint32_t last, std::optional<std::string> value) const {
    return {"t_pos", keys::position_lane_key(prefix_, term, last), std::move(value)};
  }
  StoreEdit spans(uint32_t docno, std::optional<index::PositionRange> body,
                  std::optional<uint32_t> parent = {}) const {
    const std::vector<index::StructureSpan> one = {
        {.label = "", .parent = parent, .heading = {}, .body = body}};
    return {"s_struct", keys::structure_key(prefix_, docno), encoded(put_structures, one)};
  }
  StoreEdit shelf_a(const Words& docnos) const {
    // The suffix is a std::string, as a plain literal would end at the zero byte. The true bitmap
    // of this key is {0, 2}.
    return stray("f_bit", "shelf\0a"s, encoded(put_docno_bitmap, docnos));
  }

  // The later members are built from the earlier ones, so the order of declaration matters.
  const index::IndexSegment index_ = three_documents();
  const PreparedBase base_ = prepare_sample(index_);
  const SegmentRecord record_ = materialize_base(*db_, "docs", cluster_, base_).value().record;
  const keys::SegmentPrefix prefix_ = record_.segment;
};

TEST_F(SegmentValidationTest, CountsWhatItRead) {
  // The descriptor alone: one record of 241 bytes. The loop adds the lanes, whose keys don't count
  // towards the bytes.
  uint64_t records = 1;
  uint64_t bytes = 241;
  for (const LaneEntries& lane : base_.lanes) {
    records += lane.size();
    for (const LaneEntry entry : lane) bytes += entry.value.size();
  }
  const auto plain = validate_segment_record(*db_, record_, ValidationLevel::Full).value();
  EXPECT_EQ(plain.records, records);
  EXPECT_EQ(plain.bytes, bytes);

  // Three vectors get two leaves.
  const SegmentRecord record =
      store_segment(*db_, "docs", cluster_, index_, {.vectors = indexed_sample_vectors(index_)})
          .value();
  const auto whole = validate_segment_record(*db_, record, ValidationLevel::Full).value();
  // Impacts add 4 records and vectors 8, on top of what the base had without them.
  EXPECT_EQ(whole.records, records + (1 + 3) + (1 + 3 + 2 + 2));
  EXPECT_EQ(whole.bytes, bytes + record.impact->bytes + record.vector->bytes);
  EXPECT_EQ(whole.vector_generation, record.vector->digest);
  EXPECT_EQ(check(stored(sample_segment(0).base)), "fine");
}

TEST_F(SegmentValidationTest, NamesDamageToStatisticsAndDocuments) {
  const std::string df_1 = keys::id_key(prefix_, 1);
  // Without document 1 the docnos have a gap; without document 2 they read 0, 1, and only the
  // count tells. One token more for document 2 makes the sum 7 against 6. With "wasp" for "bee"
  // the length, identity and fields stay as they were, so the root alone can notice.
  expect_verdicts({
      {"t_stat: segment summary is absent", {{"t_stat", keys::head_key(prefix_)}}},
      {"t_stat: segment summary is absent", {stray("t_stat", "")}},
      {"t_stat: summary doc count differs from the descriptor",
       {summary([](auto& s) { s.doc_count = UINT64_MAX; })}},
      {"t_stat: summary analyzer version differs from the descriptor",
       {summary([](auto& s) { ++s.analyzer_version; })}},
      {"t_stat: summary format version differs from the descriptor",
       {summary([](auto& s) { s.format_version = 1; })}},
      {"t_stat: unexpected key shape in the statistics lane", {stray("t_stat", "\x02")}},
      {"t_stat: df term ids are not the contiguous 0..term_count sequence", {{"t_stat", df_1}}},
      {"t_stat: df count differs from the summary term count",
       {summary([](auto& s) { s.term_count = UINT32_MAX; })}},
      {"t_stat: df differs from the term's distinct posting docnos",
       {{"t_stat", df_1, std::string(8, '\xFF')}}},
      {"d_doc: unexpected key shape in the document lane", {stray("d_doc", "x")}},
      {"d_doc: docnos are not the contiguous 0..doc_count sequence",
       {{"d_doc", keys::document_key(prefix_, 1)}}},
      {"d_doc: document count differs from the summary",
       {{"d_doc", keys::document_key(prefix_, 2)}}},
      {"d_doc: duplicate document identity",
       {document(2,
                 [](auto& d) {
                   // The identity of document 0. The two aren't neighbours, so has_duplicates has
                   // to sort to find them.
                   d.identity = {1, 1};
                 })}},
      {"d_doc: total stored token length differs from the summary",
       {document(2, [](auto& d) { ++d.length; })}},
      {"d_doc: recomputed lane root differs from the descriptor root",
       {document(2, [](auto& d) { d.text = "wasp"; })}},
  });
}

TEST_F(SegmentValidationTest, NamesDamageToPostingsAndPositions) {
  // 129 docnos are more than FRAME_DOCS. They also go beyond the three documents, so the verdict
  // shows that the size is judged before the docnos.
  Words many(129);
  std::iota(many.begin(), many.end(), 1);
  // Positions count from 1 in each document. Document 1 has three tokens, so its range is 1 to 3:
  // {0, 2} starts before it and {2, 4} ends past it.
  const std::string out_of_range = "t_pos: position outside the document's token range";
  // One row takes away the positions of a frame that exists, the other adds positions for a frame
  // that doesn't: "cat" has its only frame under docno 1.
  const std::string misaddressed =
      "t_pos: position lanes do not co-address the posting frames one to one";
  // The stored frame of "ant" holds docnos 0 and 1 under the key docno 1; a further one under 2
  // that begins with docno 1 overlaps it. "cat" stands at 2 and 3 in document 1. {3, 3} is in
  // range, not descending and of the right number, so nothing but the root can refuse it.
  expect_verdicts({
      {"t_post: dictionary term is not valid UTF-8", {stray("t_post", "\0\xFF"s)}},
      {"t_post: term ids do not ascend contiguously with term order",
       {{"t_post", keys::dictionary_key(prefix_, "bee")}}},
      {"t_post: dictionary size differs from the summary term count",
       {{"t_post", keys::dictionary_key(prefix_, "cat")}}},
      {"t_post: unexpected key shape in the posting lane", {stray("t_post", "\x02")}},
      {"t_post: frame term id outside the dictionary", {postings(3, 0, frame({0}, {1}))}},
      {"t_post: empty posting frame", {postings(0, 1, frame({}, {}))}},
      {"t_post: frame holds more than FRAME_DOCS documents", {postings(0, 1, frame(many, many))}},
      {"t_post: frame docnos are not strictly ascending", {postings(0, 1, frame({1, 1}, {1, 1}))}},
      {"t_post: frame docno beyond the document count", {postings(0, 1, frame({0, 3}, {1, 1}))}},
      {"t_post: frame term frequency is zero", {postings(0, 1, frame({0, 1}, {1, 0}))}},
      {"t_post: frame key docno differs from its last entry",
       {postings(0, 1, frame({0, 2}, {1, 1}))}},
      {"t_post: frames of one term overlap", {postings(0, 2, frame({1, 2}, {1, 1}))}},
      {"t_pos: unexpected key shape in the position lane", {stray("t_pos", "x")}},
      {misaddressed, {positions(2, 1, std::nullopt)}},
      {misaddressed, {positions(2, 2, lists({0, 1}, {1}))}},
      {"t_pos: position lane length does not match its frame",
       {positions(0, 1, lists({0, 1}, {1}))}},
      {"t_pos: position count does not match the frame's term frequency",
       {positions(2, 1, lists({0, 1}, {2}))}},
      {"t_pos: positions are not sorted", {positions(2, 1, lists({0, 2}, {3, 2}))}},
      {out_of_range, {positions(2, 1, lists({0, 2}, {0, 2}))}},
      {out_of_range, {positions(2, 1, lists({0, 2}, {2, 4}))}},
      {"t_pos: recomputed lane root differs from the descriptor root",
       {positions(2, 1, lists({0, 2}, {3, 3}))}},
  });
}

TEST_F(SegmentValidationTest, NamesDamageToStructuresAndFilters) {
  // Document 0 has the range 1 to 2: {2, 1} is inverted and {1, 3} ends one past it.
  const std::string outside =
      "s_struct: structure span is inverted or outside the document's token range";
  // Goes both ways: a fourth block is refused inside the loop of check_structures, a missing last
  // one only after it.
  const std::string miscounted = "s_struct: structure block count differs from the document count";
  // Without the marker the first filter entry has a suffix, which gives the loss away. Shelf "a"
  // with {0} is a valid bitmap but lacks document 2, so it takes the comparison with the rebuilt
  // lane to find it.
  expect_verdicts({
      {"s_struct: unexpected key shape in the structure lane", {stray("s_struct", "x")}},
      {"s_struct: structure blocks are not exactly one per document",
       {{"s_struct", keys::structure_key(prefix_, 0, 1), ""}}},
      {miscounted, {spans(3, {})}},
      {miscounted, {{"s_struct", keys::structure_key(prefix_, 2)}}},
      {outside, {spans(0, {{2, 1}})}},
      {outside, {spans(0, {{1, 3}})}},
      {"s_struct: structure parent link does not precede its instance", {spans(0, {}, 0)}},
      {"f_bit: filter lane marker is absent", {{"f_bit", prefix_.bytes()}}},
      {"f_bit: unexpected key shape in the filter lane", {stray("f_bit", "x")}},
      {"f_bit: filter key is not valid UTF-8", {stray("f_bit", "x\0\xC3"s)}},
      {"f_bit: corrupt roaring bitmap", {stray("f_bit", "shelf\0a"s, "junk")}},
      {"f_bit: filter bitmap docno beyond the document count", {shelf_a({0, 3})}},
      {"f_bit: stored filter bitmaps differ from bitmaps rebuilt from stored fields",
       {shelf_a({0})}},
  });
}

TEST_F(SegmentValidationTest, OfTwoFaultsNamesTheEarlierStep) {
  // Gives document 0, which has two tokens, the position 3. Position 1 for document 1 is right.
  const StoreEdit past_the_end = positions(0, 1, lists({0, 1, 2}, {3, 1}));
  // The verdict must follow the order of the steps, not that of the edits or of whichever scan is
  // quicker. In the last row document 0 is read before document 1, so its span wins over the bad
  // parent link.
  expect_verdicts({
      {"d_doc: unexpected key shape in the document lane",
       {stray("d_doc", "x"), postings(0, 1, frame({}, {})), shelf_a({0})}},
      {"t_post: empty posting frame", {past_the_end, postings(2, 1, frame({}, {}))}},
      {"t_pos: unexpected key shape in the position lane", {past_the_end, stray("t_pos", "x")}},
      // The first shows only once the lengths are known.
      {"t_pos: position outside the document's token range",
       {past_the_end, positions(2, 1, lists({0, 2}, {3, 2})), spans(0, {}, 0)}},
      {"s_struct: structure span is inverted or outside the document's token range",
       {spans(0, {{1, 3}}), spans(1, {}, 0), shelf_a({0})}},
  });
}

TEST_F(SegmentValidationTest, ChecksChannelsThatLieUnderTheSegmentItself) {
  const auto identities = [&](std::vector<index::DocVersionId> list) {
    return StoreEdit{"t_imp", keys::head_key(prefix_), encoded(put_identity_map, list)};
  };
  const auto vector_of = [&](index::DocVersionId identity) {
    return StoreEdit{"v_vec", keys::id_key(prefix_, 0),
                     encoded(put_vector_record, vector::VectorKey{identity, {}}, std::vector{1.F})};
  };
  const StoreEdit head{
      "v_vec", keys::head_key(prefix_),
      encoded(put_vector_summary, VectorSummary{.dimension = 1, .record_count = 1})};
  // One level with one centroid makes one leaf, so the only valid leaf id is 0.
  const StoreEdit model{
      "v_code", keys::head_key(prefix_),
      encoded(put_centroid_model, vector::CentroidModel{.dim = 1, .levels = {{1.F}}})};
  // In the first row just one document has a vector, which is allowed. The second has the right
  // identities at the wrong docnos. {1, 4} belongs to none of the three documents.
  expect_verdicts({
      {"fine", {identities({{1, 1}, {1, 2}, {1, 3}}), head, vector_of({1, 2})}},
      {"t_imp: impact identity map differs from the base document identities",
       {identities({{1, 1}, {1, 3}, {1, 2}})}},
      {"t_imp: persisted lane violates its invariants",
       {identities({{1, 1}}), stray("t_imp", "\x01x", "\0\0\0\1\0\0\0\1\xFF"s)}},
      {"v_vec: vector record identity is not a base document identity", {head, vector_of({1, 4})}},
      {"v_code: persisted index parts are inconsistent", {head, vector_of({1, 2}), model}},
      {"v_code: leaf id beyond the model's leaf count",
       {head, vector_of({1, 2}), model, {"v_code", keys::id_key(prefix_, 1), ""}}},
  });
}

TEST_F(SegmentValidationTest, ChecksTheRecordAgainstItsSlot) {
  expect_verdicts({{"base: record's slot has no v2 descriptor marker",
                    {{"m_meta", keys::base_descriptor_key(record_.segment)}}}});
  SegmentRecord record = record_;
  record.lane_roots[2].bytes[0] ^= 1;
  EXPECT_EQ(check(record), "base: on-disk descriptor differs from the record");
  // The altered root is still there, so this shows that the version is judged before the
  // descriptors are compared.
  record.format_version = 3;
  EXPECT_EQ(check(record), "segment format version 3, expected 2");
  record.format_version = 0;
  EXPECT_EQ(check(record), "base: legacy record's slot carries a v2 descriptor marker");

  record = record_;
  // The next slot number gets the same descriptor, so that record and store agree and only the
  // number is wrong.
  ++record.segment.segment;
  ASSERT_TRUE(writer::write_base_descriptor(*db_, record.segment, base_.descriptor));
  EXPECT_EQ(check(record), "base: physical slot does not derive from the base digest");

  PreparedBase misnamed = base_;
  // Spoiled before it is stored, so that record, descriptor and slot agree on the wrong digest.
  // Only computing it again finds the fault.
  misnamed.descriptor.digest.bytes.back() ^= 1;
  EXPECT_EQ(check(stored(misnamed)),
            "base: recomputed base digest differs from the descriptor digest");
}

TEST_F(SegmentValidationTest, KnowsALegacySegmentByItsContent) {
  SegmentRecord legacy = record_;
  legacy.format_version = 0;
  const ScopedEdits old(*db_, {{"m_meta", keys::base_descriptor_key(record_.segment)}});
  EXPECT_EQ(check(legacy), "base: recomputed v1 digest differs from the record digest");
  // The digest of record_ is taken from its descriptor; a legacy record is named by one computed
  // from the content.
  legacy.base_digest = segment_content_digest(index_).value();
  EXPECT_EQ(check(legacy), "fine");
  // With the marker in place, check_elided gets past its first rule to the one for legacy records.
  ASSERT_TRUE(writer::write_text_elided_marker(*db_, legacy.segment));
  EXPECT_EQ(check(legacy, ValidationLevel::TextElided),
            "base: legacy (v1) identity is the stored text — it cannot be validated text-elided");
}

TEST_F(SegmentValidationTest, ForgivesMissingTextsOnlyWhereTheyWereElided) {
  // Stays in force for the whole test: document 0 keeps its length but has no text, so the root of
  // d_doc no longer fits.
  const ScopedEdits elided(*db_, {document(0, [](auto& d) { d.text.clear(); })});
  EXPECT_EQ(check(record_, ValidationLevel::TextElided),
            "d_doc: text-elided validation asked for a segment this store did not declare elided");
  ASSERT_TRUE(writer::write_text_elided_marker(*db_, record_.segment));
  EXPECT_EQ(check(record_, ValidationLevel::TextElided), "fine");
  EXPECT_EQ(check(record_), "d_doc: recomputed lane root differs from the descriptor root");
}

// Their number can't be foretold from the document frequencies.
TEST_F(SegmentValidationTest, AcceptsShortFrames) {
  LaneEntries terms;
  LaneEntries places;
  // The dictionary goes in before the frames because name_anew hashes the entries in list order,
  // while a scan meets them in key order.
  for (uint32_t term = 0; term < 3; ++term) {
    add_dictionary_entry(terms, index_.postings.term(term), term);
  }
  for (uint32_t term = 0; term < 3; ++term) {
    const algebra::PostingList all = index_.postings.postings(term);
    for (size_t i = 0; i < all.size(); ++i) {
      algebra::PostingList one = all;
      // One document for each frame; its two offsets are the start and end of its list. "ant" thus
      // gets two frames, for documents 0 and 1, where base_ has one.
      one.docnos = all.docnos.subspan(i, 1);
      one.offsets = all.offsets.subspan(i, 2);
      add_term_frames(terms, places, term, one);
    }
  }
  PreparedBase base = base_;
  base.lanes[static_cast<size_t>(BaseLane::Postings)] = std::move(terms);
  base.lanes[static_cast<size_t>(BaseLane::Positions)] = std::move(places);
  name_anew(base);
  EXPECT_EQ(check(stored(base)), "fine");
}

TEST(SegmentValidation, NeverTakesAReadErrorForAMismatch) {
  const base::TempDir directory;
  const auto db = open_storage(directory);
  const index::IndexSegment index = sample_segment(300).index;
  const SegmentRecord record = store_segment(*db, "docs", 1, index).value();
  // A damaged table can end a scan early, which looks like missing entries. The verdict has to
  // name the read error instead.
  for (const std::string_view lane : {"d_doc", "t_post", "t_pos", "s_struct", "f_bit", "t_imp"}) {
    flip_a_byte_of(table_of_lane(directory.path(), lane));
    const std::string found = verdict(validate_segment_record(*db, record, ValidationLevel::Full));
    EXPECT_NE(found.find("a read error, not a data mismatch"), std::string::npos)
        << lane << ": " << found;
    // A second flip restores the byte, so the next turn damages just its own lane.
    flip_a_byte_of(table_of_lane(directory.path(), lane));
  }
}

}  // namespace
}  // namespace korvel::storage::validate
