/*
 * Tests the postings map, the cursor over postings in memory and the validation of segment parts.
 * The merge test writes the same random postings to a Model of nested std::maps and to several
 * runs; expect_equal() then compares the merged map with the model, and once more after
 * renumbering. In the cursor test one cursor goes through a chain of seeks, so each expectation
 * depends on the calls before it. The validation test goes through malformed parts with their
 * messages and ends with parts that pass.
 */
#include "index/postings_map.h"

#include <algorithm>
#include <map>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "index/index_segment.h"

namespace korvel::index {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(MemPostingsCursor, CountsTheBlocksItRestsIn) {
  algebra::PostingListBuilder postings;
  // Posting i belongs to document 10 * i, so the three blocks begin at documents 0, 1280 and 2560.
  for (uint32_t i = 0; i < 300; ++i) {
    postings.append(10 * i, std::vector<uint32_t>{i + 1, i + 5});
  }
  MemPostingsCursor cursor(postings.view());
  EXPECT_EQ(cursor.doc(), 0u);
  // Standing on the first posting is not yet counted; the first seek counts the block, the second
  // finds it unchanged.
  EXPECT_EQ(cursor.blocks_entered(), 0u);
  ASSERT_TRUE(cursor.seek(0));
  ASSERT_TRUE(cursor.seek(0));
  EXPECT_EQ(cursor.blocks_entered(), 1u);
  // Posting 127, the last of the first block; document 1280 below is the first of the second.
  EXPECT_EQ(cursor.freq_at(1270), 2u);
  EXPECT_EQ(cursor.blocks_entered(), 1u);
  EXPECT_THAT(cursor.positions_at(1280).value(), ElementsAre(129, 133));
  EXPECT_EQ(cursor.blocks_entered(), 2u);

  EXPECT_EQ(cursor.freq_at(2559), 0u) << "absent, but the cursor moves on";
  EXPECT_EQ(cursor.doc(), 2560u);
  EXPECT_EQ(cursor.blocks_entered(), 3u);
  // Document 2555 lies behind the cursor, which stays at 2560 and so answers with nothing.
  EXPECT_THAT(cursor.positions_at(2555).value(), IsEmpty());
  ASSERT_TRUE(cursor.seek(7));
  EXPECT_EQ(cursor.doc(), 2560u) << "never moves back";

  // The last document is 2990, so this exhausts the cursor, and running off the end counts no
  // block.
  ASSERT_TRUE(cursor.seek(2991));
  EXPECT_EQ(cursor.doc(), NO_DOCUMENT);
  EXPECT_EQ(cursor.freq(), 0u);
  EXPECT_THAT(cursor.positions().value(), IsEmpty());
  EXPECT_EQ(cursor.blocks_entered(), 3u);

  MemPostingsCursor none{algebra::PostingList()};
  ASSERT_TRUE(none.seek(0));
  EXPECT_EQ(none.doc(), NO_DOCUMENT);
  EXPECT_EQ(none.blocks_entered(), 0u);
}

using Model = std::map<std::string, std::map<uint32_t, std::vector<uint32_t>>>;

// std::map orders its strings by unsigned bytes, as the map under test does, so ordinals can
// advance along with the model.
void expect_equal(const PostingsMap& map, const Model& model) {
  ASSERT_EQ(map.term_count(), model.size());
  size_t ordinal = 0;
  for (const auto& [term, postings] : model) {
    ASSERT_EQ(map.term(ordinal), term);
    const algebra::PostingList list = map.postings(ordinal++);
    ASSERT_EQ(list.size(), postings.size());
    ASSERT_EQ(map.doc_freq(term), postings.size());
    size_t i = 0;
    for (const auto& [docno, positions] : postings) {
      ASSERT_EQ(list.docnos[i], docno);
      ASSERT_THAT(list.positions_of(i++), testing::ElementsAreArray(positions));
      ASSERT_THAT(map.positions(term, docno), testing::ElementsAreArray(positions));
      ASSERT_EQ(map.freq(term, docno), positions.size());
    }
  }
}

TEST(PostingsMap, MergesPartsWhateverTheOrderOfTheirDocuments) {
  const uint32_t seed = std::random_device()();
  // The seed differs from run to run; a failure prints it, so that the same data can be made
  // again.
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  constexpr uint32_t DOCS = 60;
  // Each run holds documents of its own, as the inputs of a merge do.
  constexpr uint32_t RUNS = 4;
  Model model;
  std::vector<std::map<std::string, algebra::PostingListBuilder>> runs(RUNS);
  for (uint32_t docno = 0; docno < DOCS; ++docno) {
    // 37 and 60 have no common divisor, so each number comes up exactly once, but out of order: 0,
    // 37, 14, 51 and so on.
    const uint32_t shuffled = docno * 37 % DOCS;
    for (uint32_t count = random() % 30; count > 0; --count) {
      // Terms that share long beginnings, and bytes above 0x7F.
      const std::string term =
          std::string(random() % 12, 'x') + static_cast<char>(random() % 4 * 85);
      auto& positions = model[term][shuffled];
      // The same term was drawn before for this document; a second append would give the run two
      // postings where the model has one.
      if (!positions.empty()) continue;
      // Gives one to three ascending positions, from 1 up: the bound changes with p but lies
      // between 1 and 3.
      for (uint32_t p = 1 + random() % 5; positions.size() < 1 + p % 3; p += 1 + random() % 9) {
        positions.push_back(p);
      }
      runs[docno % RUNS][term].append(shuffled, positions);
    }
  }
  std::vector<PostingsMap> parts;
  for (const auto& run : runs) {
    PostingsMapBuilder builder;
    // The std::map of a run yields its terms in the ascending order that append() asks for.
    for (const auto& [term, postings] : run) builder.append(term, postings.view());
    parts.push_back(std::move(builder).finish());
  }
  PostingsMap map = PostingsMap::merge(std::move(parts));
  expect_equal(map, model);

  std::vector<uint32_t> new_docnos(DOCS);
  // Reverses the documents, 0 becoming 59, so that each list of two or more postings has to be
  // sorted again.
  for (uint32_t d = 0; d < DOCS; ++d) new_docnos[d] = DOCS - 1 - d;
  Model renumbered;
  for (const auto& [term, postings] : model) {
    for (const auto& [docno, positions] : postings) renumbered[term][new_docnos[docno]] = positions;
  }
  map.renumber(new_docnos);
  expect_equal(map, renumbered);
}

TEST(PostingsMap, UnknownTermsHaveNoPostings) {
  const PostingsMap map = PostingsMap::merge({});
  EXPECT_EQ(map.doc_freq("a"), 0u);
  EXPECT_EQ(map.freq("a", 0), 0u);
  EXPECT_THAT(map.docnos("a"), IsEmpty());
  EXPECT_EQ(map.cursor("a")->doc(), NO_DOCUMENT);
  EXPECT_EQ(map.position_stream("a")->seek_doc(0), NO_DOCUMENT);
}

// Lets malformed lists through: building sorts by document but drops no repeated document, empty
// row or bad position, which the cases below need.
PostingsMap map_of(std::string_view term,
                   const std::vector<std::pair<uint32_t, std::vector<uint32_t>>>& postings) {
  algebra::PostingListBuilder list;
  for (const auto& [docno, positions] : postings) list.append(docno, positions);
  PostingsMapBuilder builder;
  builder.append(term, list.view());
  return std::move(builder).finish();
}

TEST(ValidateParts, NamesTheFirstViolation) {
  struct Case {
    size_t structures;
    PostingsMap postings;
    std::string message;
  };
  // Several cases break more than one rule, to fix which is reported: the fourth has an empty row
  // at document 0, yet the docno out of range is named; the fifth names that empty row before the
  // repeated position in document 1.
  const std::vector<Case> cases = {
      {1, map_of("b", {{0, {1}}, {0, {}}}),
       "structure index covers 1 document(s), metadata covers 2"},
      {2, map_of("a", {}), "term a has no posting rows"},
      {2, map_of("b", {{1, {1}}, {1, {2}}}), "term b rows are not ascending by docno"},
      {2, map_of("b", {{0, {}}, {2, {1}}}), "term b names docno 2, past the 2 document(s) present"},
      {2, map_of("b", {{0, {}}, {1, {5, 5}}}), "term b has an empty row at docno 0"},
      {2, map_of("b", {{0, {3}}, {1, {5, 5}}}), "term b positions at docno 1 are not ascending"},
      {2, map_of("b", {{0, {1}}, {1, {0, 5}}}), "term b has position 0 at docno 1"},
  };
  for (const auto& [structures, postings, message] : cases) {
    SegmentParts parts{
        .docs = std::vector<StoredDocument>(2), .structure = {}, .postings = postings};
    // Decides how many documents the structure covers, against the two in the metadata.
    for (size_t i = 0; i < structures; ++i) parts.structure.push_document({});
    const auto result = validate_parts(std::move(parts));
    ASSERT_FALSE(result) << message;
    EXPECT_EQ(result.error().message(), "malformed segment parts: " + message);
  }

  SegmentParts good{.docs = std::vector<StoredDocument>(2),
                    .structure = {},
                    .postings = map_of("b", {{1, {3, 4}}}),
                    .analyzer_version = 5};
  good.docs[0].length = 3;
  good.docs[1].length = 4;
  good.structure.push_document({});
  good.structure.push_document({});
  const auto segment = validate_parts(std::move(good));
  ASSERT_TRUE(segment);
  // Not set above, so validation has to add up the document lengths, 3 + 4.
  EXPECT_EQ(segment->total_len, 7u);
  EXPECT_EQ(segment->analyzer_version, 5u);
  // Parts without documents and terms are valid.
  EXPECT_TRUE(validate_parts({}));
}

}  // namespace
}  // namespace korvel::index
