/*
 * Tests the lowering steps that need no unit, the capture table and the two document filters, on
 * streams built by hand. documents() makes a stream from document numbers, and collect_docnos
 * drains a stream into a list to compare. The filter by boundaries needs windows wider than one
 * position, which two small stream classes provide.
 */
#include "planner/lower.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algebra/position_list_stream.h"
#include "planner/doc_set.h"

namespace korvel::planner {
namespace {

using index::StructureKind;
using testing::ElementsAre;
using testing::IsEmpty;

std::unique_ptr<algebra::WindowStream> documents(const std::vector<uint32_t>& docnos) {
  algebra::PostingListBuilder postings;
  // One position is enough, as the tests that use this look at document numbers only.
  for (const uint32_t docno : docnos) postings.append(docno, std::vector<uint32_t>{1});
  return std::make_unique<algebra::PositionListStream>(std::move(postings));
}

TEST(Lower, ResolvesStructureNames) {
  for (const auto& [name, kind] : std::vector<std::pair<std::string_view, StructureKind>>{
           {"s", StructureKind::Section},
           {"DIV", StructureKind::Section},
           {"SENT", StructureKind::Sentence},
           {"Sentence", StructureKind::Sentence},
           {"Pat", StructureKind::Pattern}}) {
    EXPECT_EQ(lower::structure_kind(name).value(), kind) << name;
  }
  // The lookup ignores case, but the message repeats the name as it was written.
  EXPECT_EQ(lower::structure_kind("Para").error().message(),
            "unknown structure type `Para` (known: s, sec, section, div, sent, sentence, pat, "
            "pattern; design/05 §5)");
}

TEST(Lower, AnalyzesLiterals) {
  // The two versions differ in stemming: 5 cuts "engines" to "engin", 4 leaves it whole.
  EXPECT_THAT(lower::analyze_literal(4, "Fire-Engines").value(), ElementsAre("fire", "engines"));
  EXPECT_THAT(lower::analyze_literal(5, "Fire-Engines").value(), ElementsAre("fire", "engin"));
  EXPECT_EQ(lower::analyze_literal(5, " ?! ").error().message(),
            "literal ` ?! ` analyzes to zero tokens under analyzer v5");
}

TEST(Lower, JoinsAnyNumberOfStreams) {
  // With groups of 256, one stream needs no round, 256 need one, 257 and 513 need two, and 65,537
  // need three: they shrink to 257, then 2, then 1.
  for (const uint32_t count : {1u, 256u, 257u, 513u, 65'537u}) {
    algebra::StreamList streams;
    std::vector<uint32_t> expected;
    for (uint32_t docno = 0; docno < count; ++docno) {
      streams.push_back(documents({docno}));
      expected.push_back(docno);
    }
    const auto joined = lower::build_streams(std::move(streams));
    EXPECT_EQ(doc_set::collect_docnos(**joined), expected);
  }
}

TEST(CaptureTable, NumbersDistinctNames) {
  CaptureTable table;
  EXPECT_EQ(table.intern("a"), 0);
  EXPECT_EQ(table.intern("b"), 1);
  EXPECT_EQ(table.intern("a"), 0);
  // Unlike structure names, capture names are told apart by case.
  EXPECT_EQ(table.intern("A"), 2);
  EXPECT_THAT(table.names(), ElementsAre("a", "b", "A"));
}

TEST(DocSet, ExcludesDocuments) {
  // 4 is only in the negative stream, which has to be passed over without effect.
  const auto rest = doc_set::exclude(documents({1, 2, 3, 5}), documents({2, 3, 4}));
  EXPECT_THAT(doc_set::collect_docnos(*rest), ElementsAre(1, 5));
  EXPECT_THAT(doc_set::collect_docnos(*doc_set::exclude(documents({1, 2}), documents({}))),
              ElementsAre(1, 2));
  EXPECT_THAT(doc_set::collect_docnos(*documents({})), IsEmpty());
}

// The same windows in the documents 1 and 4.
class WindowsStream final : public algebra::WindowStream {
 public:
  WindowsStream() : WindowStream(2) {
    buffer_.append(3, 3);
    // A window of width 0 comes out of the filter with length 1.
    buffer_.append(7, 0);
    buffer_.append(9, 2);
  }

 protected:
  uint32_t find_doc(uint32_t target) override {
    // The first of the two documents at or after the target: 0 and 1 give 1, while 2 to 4 give 4.
    return target <= 1 ? 1 : target <= 4 ? 4 : algebra::NO_DOCUMENT;
  }
  algebra::WindowList load_windows() override { return buffer_.view(); }

 private:
  algebra::WindowBuffer buffer_;
};

TEST(WindowDocSet, DropsWindowsThatCrossABoundary) {
  algebra::PostingListBuilder boundaries;
  // The window at 3 covers 3 to 5. The boundary at 3 is its own start and allowed, but the one at
  // 5 removes it. The window at 9 covers 9 and 10 and stays, since its only boundary is at its
  // start.
  boundaries.append(1, std::vector<uint32_t>{1, 3, 5, 9});
  boundaries.append(2, std::vector<uint32_t>{4});
  WindowDocSet set(std::make_unique<WindowsStream>(),
                   std::make_unique<algebra::PositionListStream>(std::move(boundaries)));
  ASSERT_EQ(set.seek_doc(0), 1u);
  EXPECT_THAT(set.windows().starts, ElementsAre(7, 9));
  EXPECT_THAT(set.windows().lengths, ElementsAre(1, 2));
  EXPECT_EQ(set.advance_window(8), 9u);
  // Seeking the current document again goes back to its first window, 7, after advance_window had
  // moved on to 9.
  ASSERT_EQ(set.seek_doc(1), 1u);
  EXPECT_EQ(set.window_start(), 7u);
  ASSERT_EQ(set.seek_doc(2), 4u);
  EXPECT_THAT(set.windows().starts, ElementsAre(3, 7, 9)) << "a document without boundaries";
  EXPECT_EQ(set.seek_doc(5), algebra::NO_DOCUMENT);
}

TEST(WindowDocSet, SkipsDocumentsWithoutSurvivors) {
  class Wide final : public algebra::WindowStream {
   public:
    // The documents 0, 1 and 2 each have one window, over the positions 2 and 3.
    Wide() : WindowStream(1) { buffer_.append(2, 2); }

   protected:
    uint32_t find_doc(uint32_t target) override {
      return target < 3 ? target : algebra::NO_DOCUMENT;
    }
    algebra::WindowList load_windows() override { return buffer_.view(); }

   private:
    algebra::WindowBuffer buffer_;
  };
  algebra::PostingListBuilder boundaries;
  // The boundary at 3 falls on the second position of the window, so the documents 0 and 2 lose
  // their only one. Document 1 has no boundaries and remains.
  boundaries.append(0, std::vector<uint32_t>{3});
  boundaries.append(2, std::vector<uint32_t>{1, 3});
  WindowDocSet set(std::make_unique<Wide>(),
                   std::make_unique<algebra::PositionListStream>(std::move(boundaries)));
  EXPECT_THAT(doc_set::collect_docnos(set), ElementsAre(1));
}

}  // namespace
}  // namespace korvel::planner
