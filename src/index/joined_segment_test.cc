/*
 * Checks a JoinedSegment over several runs against one segment built in a single go from the same
 * documents. The test keeps two views of the index in step: `runs`, which the joined side gets,
 * and `held`, the flat list of documents that is rebuilt into a whole segment at each step.
 * expect_same() then puts the same questions to both readers, from statistics and documents to
 * term visits, cursors and streams. The RunTerms object is made once and handed to the joined
 * segment of each step, so it goes through added and replaced runs alike.
 */
#include "index/joined_segment.h"

#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "index/testing/natural_text.h"

namespace korvel::index {
namespace {

// The callback returns false once `limit` terms are collected, and visit_terms() must report
// success for such an early end too.
std::vector<std::string> terms_from(const UnitReader& reader, std::string_view from,
                                    size_t limit = SIZE_MAX) {
  std::vector<std::string> terms;
  EXPECT_TRUE(reader.visit_terms(from, [&](std::string_view term) {
    terms.emplace_back(term);
    return terms.size() < limit;
  }));
  return terms;
}

void expect_same_stream(algebra::WindowStream& actual, algebra::WindowStream& expected,
                        uint32_t step) {
  EXPECT_EQ(actual.cost(), expected.cost());
  for (uint32_t target = 0;; target += step) {
    const uint32_t docno = actual.seek_doc(target);
    ASSERT_EQ(docno, expected.seek_doc(target));
    if (docno == NO_DOCUMENT) break;
    ASSERT_TRUE(std::ranges::equal(actual.windows().starts, expected.windows().starts));
    // Goes on from the document found, not from the one asked for: with step 3, a seek to 0 that
    // lands on 4 is followed by a seek to 7, which jumps over 5 and 6.
    target = std::max(target, docno);
  }
}

void expect_same(const JoinedSegment& actual, const MemoryUnitReader& expected,
                 const IndexSegment& segment, std::mt19937& random) {
  ASSERT_EQ(actual.doc_count(), expected.doc_count());
  EXPECT_EQ(actual.stats().total_len, expected.stats().total_len);
  EXPECT_EQ(actual.stats().sections, expected.stats().sections);
  EXPECT_TRUE(std::ranges::equal(actual.lengths().whole, expected.lengths().whole));
  EXPECT_TRUE(
      std::ranges::equal(actual.lengths().shortest_section, expected.lengths().shortest_section));
  std::vector<uint32_t> positions;
  std::vector<StructureSpan> spans;
  // Runs one past the last document on purpose: identity and spans must agree there too, and the
  // break below comes before segment.docs would be read out of range.
  for (uint32_t docno = 0; docno <= actual.doc_count(); ++docno) {
    ASSERT_EQ(actual.identity(docno), expected.identity(docno));
    // Both readers get the same scratch vector, so the result is copied before the other reader
    // can overwrite it.
    const auto spans_of = [&](const UnitReader& reader) {
      const auto found = *reader.spans_of(docno, spans);
      return std::vector(found.begin(), found.end());
    };
    ASSERT_EQ(spans_of(actual), spans_of(expected));
    if (docno == actual.doc_count()) break;
    ASSERT_EQ(actual.document(docno), segment.docs[docno]);
    ASSERT_EQ(actual.docno_of_identity(segment.docs[docno].identity), docno);
  }
  for (const StructureKind kind : {StructureKind::Section, StructureKind::Sentence}) {
    const auto code = static_cast<uint16_t>(kind);
    expect_same_stream(**actual.structure_starts(code), **expected.structure_starts(code),
                       1 + random() % 5);
  }

  const std::vector<std::string> terms = terms_from(expected, "");
  ASSERT_EQ(terms_from(actual, ""), terms);
  for (int i = 0; i < 50; ++i) {
    const std::string& term = terms[random() % terms.size()];
    // A start between terms: "cat" may give "ca\x7f", which sorts after "cat" and any other ASCII
    // term that begins with "ca".
    const std::string from = term.substr(0, 1 + random() % term.size()) + "\x7f";
    EXPECT_EQ(terms_from(actual, from, 3), terms_from(expected, from, 3));
    EXPECT_EQ(*actual.doc_freq(term), *expected.doc_freq(term));
    EXPECT_EQ(*actual.docnos(term), *expected.docnos(term));
    expect_same_stream(**actual.position_stream(term), **expected.position_stream(term),
                       1 + random() % 9);
    // May equal doc_count(), so a document that does not exist is asked for as well.
    const auto docno = static_cast<uint32_t>(random() % (actual.doc_count() + 1));
    EXPECT_EQ(*actual.freq(term, docno), *expected.freq(term, docno));
    EXPECT_TRUE(std::ranges::equal(*actual.positions(term, docno, positions),
                                   *expected.positions(term, docno, positions)));
  }
  EXPECT_EQ(*actual.doc_freq("no such term"), 0u);
  EXPECT_EQ((*actual.cursor("no such term"))->doc(), NO_DOCUMENT);
}

// As a tail does: runs are added, the last one is replaced, and sometimes an older state goes on.
TEST(JoinedSegment, AnswersLikeOneSegment) {
  std::mt19937 random(5);
  const std::vector<IndexDocument> documents = natural_documents(0, 120, 200);
  const auto terms = std::make_shared<RunTerms>();
  std::vector<SharedRun> runs;
  std::vector<IndexDocument> held;
  for (int step = 0; step < 40; ++step) {
    if (!runs.empty() && random() % 3 == 0) {
      // The documents of the last run are the tail of `held`, so cutting off as many keeps both
      // views equal.
      held.resize(held.size() - runs.back()->segment.docs.size());
      runs.pop_back();
    }
    std::vector<IndexDocument> added;
    for (size_t left = 1 + random() % 7; left > 0; --left) {
      added.push_back(documents[random() % documents.size()]);
      // A text can be drawn repeatedly, so each copy gets its own identity. The size already
      // counts the new document: after 10 held ones the first added gets 11.
      added.back().identity = {1, held.size() + added.size()};
    }
    // Has to copy before the build below moves `added` away.
    held.insert(held.end(), added.begin(), added.end());
    runs.push_back(std::make_shared<const SegmentRun>(
        SegmentBuilder::build(std::move(added), ANALYZER_VERSION_DEFAULT)));

    const IndexSegment whole = SegmentBuilder::build(held, ANALYZER_VERSION_DEFAULT);
    const MemoryUnitReader expected(whole);
    expect_same(JoinedSegment(runs, terms), expected, whole, random);
    // A failed ASSERT only leaves the helper it stands in, so the loop must be ended here.
    if (HasFatalFailure()) FAIL() << "in step " << step;
  }
}

}  // namespace
}  // namespace korvel::index
