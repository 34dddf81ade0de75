/*
 * Checks that a segment and a tail holding the same documents give the same answers, and that
 * unreadable documents surface as errors. The fixture stores one list of five documents both ways,
 * so a docno is also a place in documents_, and one set of expectations can run over both units.
 */
#include "server/view/query_unit.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "server/testing/unit_fixture.h"
#include "storage/testing/sample_segment.h"

namespace korvel::server {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;

class QueryUnitTest : public storage::SharedStorageTest {
 protected:
  // Two versions of "a"; the last document has no fields at all.
  QueryUnitTest() {
    const char* const ids[] = {"a", "b", "c", "a"};
    // "Red" differs from "red" in case alone, which shows that values are compared byte for byte.
    const char* const colours[] = {"red", "red", "Red", "red"};
    for (uint64_t i = 0; i < 4; ++i) {
      documents_.push_back(test_document(10 + i, ids[i], "text " + std::to_string(i)));
      documents_.back().fields.set("colour", colours[i]);
      // Document 1 goes without a size, so that a filter on it has a missing field to meet.
      if (i != 1) documents_.back().fields.set("size", "L");
    }
    documents_.push_back(test_document(20, "", "bare"));
    // Clears whatever fields the helper set, so that the document has no id field rather than an
    // empty id.
    documents_.back().fields = {};
    fixture_.add_segment(documents_);
    fixture_.set_tail(documents_);
  }

  std::vector<index::IndexDocument> documents_;
  UnitFixture fixture_{*db_};
};

std::vector<uint32_t> matching(const QueryUnit& unit,
                               const std::vector<coordinator::FieldFilter>& filters) {
  const Roaring docnos = unit.docnos_matching(filters).value();
  return {docnos.begin(), docnos.end()};
}

TEST_F(QueryUnitTest, ASegmentAndATailFindTheSameDocuments) {
  const OpenUnits opened = fixture_.open();
  for (const QueryUnit& unit : opened.units) {
    SCOPED_TRACE(unit.is_tail() ? "tail" : "segment");
    EXPECT_EQ(unit.doc_id(1).value()->doc_id, "b");
    EXPECT_EQ(unit.doc_id(1).value()->fields, documents_[1].fields);
    EXPECT_EQ(unit.doc_id(4).value()->doc_id, "");
    // Docno 5 is the first past the end: the call succeeds and holds no document.
    EXPECT_FALSE(unit.doc_id(5).value());
    EXPECT_EQ(unit.stored_document(2).value(), "text 2");
    EXPECT_FALSE(unit.stored_document(5).value());
    // The fixture numbers the first four documents 10 to 13 and the last 20, so 13 is docno 3 and
    // 14 falls in the gap.
    EXPECT_EQ(unit.docno_of_identity({1, 13}), 3u);
    EXPECT_FALSE(unit.docno_of_identity({1, 14}));

    using enum IdLookup::Path;
    EXPECT_THAT(unit.docnos_for_id("a")->docnos, ElementsAre(0, 3));
    EXPECT_EQ(unit.docnos_for_id("a")->path, unit.is_tail() ? TailScan : KeyMapHit);
    EXPECT_THAT(unit.docnos_for_id("z")->docnos, IsEmpty());
    EXPECT_EQ(unit.docnos_for_id("z")->path, unit.is_tail() ? TailScan : KeyMapMiss);

    // Document 1 is red but has no size, and document 2 has the size but is "Red"; only 0 and 3
    // pass both.
    EXPECT_THAT(matching(unit, {{"colour", "red"}, {"size", "L"}}), ElementsAre(0, 3));
    EXPECT_THAT(matching(unit, {{"shape", "red"}}), IsEmpty());
    EXPECT_THAT(matching(unit, {{"doc_id", "a"}}), ElementsAre(0, 3));
    EXPECT_THAT(matching(unit, {{"doc_id", "b"}, {"colour", "red"}}), ElementsAre(1));
    EXPECT_THAT(matching(unit, {{"doc_id", "b"}, {"size", "L"}}), IsEmpty());
    EXPECT_THAT(matching(unit, {{"doc_id", "a"}, {"doc_id", "b"}}), IsEmpty());
    // Document 4 has no id, which is not the same as having the empty one.
    EXPECT_THAT(matching(unit, {{"doc_id", ""}}), IsEmpty());
  }
}

TEST_F(QueryUnitTest, FindsIdentitiesInAReorderedSegment) {
  // The order of seqs becomes 13, 11, 12, 10, 20, so a search that took identities to ascend with
  // the docno would miss some.
  std::swap(documents_[0], documents_[3]);
  UnitFixture reordered(*db_);
  reordered.add_segment(documents_);
  const OpenUnits opened = reordered.open();
  for (uint32_t docno = 0; docno < documents_.size(); ++docno) {
    EXPECT_EQ(opened.units[0].docno_of_identity(documents_[docno].identity), docno);
  }
  EXPECT_FALSE(opened.units[0].docno_of_identity({1, 14}));
  EXPECT_FALSE(opened.units[0].docno_of_identity({2, 0}));
}

TEST_F(QueryUnitTest, ADocumentThatCannotBeReadIsAnErrorAndNotAbsent) {
  const OpenUnits opened = fixture_.open();
  const QueryUnit& unit = opened.units[0];
  // Takes away the stored document 3 beneath a unit that is already open.
  ASSERT_TRUE(
      db_->remove(db_->cf().d_doc, storage::keys::document_key(unit.segment()->key_prefix(), 3)));
  EXPECT_FALSE(unit.doc_id(3));
  EXPECT_THAT(unit.stored_document(3).error().message(), HasSubstr("backing store: "));
  // The candidates for "a" are 0 and 3. Returning 0 alone would hide the loss, so the whole
  // look-up fails.
  EXPECT_FALSE(unit.docnos_for_id("a"));
  EXPECT_FALSE(unit.docnos_passing(unit.all_docnos(), [](const StoredFields&) { return true; }));
  // Only document 1 is read for "b", so the damage elsewhere doesn't matter.
  EXPECT_TRUE(unit.docnos_for_id("b"));
}

}  // namespace
}  // namespace korvel::server
