/*
 * Builds segments from small hand-made batches and from a large random one, and compares
 * documents, postings and structure with what each text yields by itself. The random test
 * recomputes its expectation with the same analyzer and structure builder, so it checks how runs
 * are split and merged, not how text is tokenized. The last test reads a segment back through
 * MemoryUnitReader.
 */
#include <map>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "index/index_segment.h"
#include "index/unit_reader.h"

namespace korvel::index {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

IndexDocument document(uint64_t region, uint64_t position, std::string text) {
  IndexDocument doc;
  doc.text = std::move(text);
  doc.identity = {region, position};
  return doc;
}

TEST(SegmentBuilder, OrdersDocumentsByIdentityAndKeepsTies) {
  // Handed in out of order, with two documents of identity {1, 9} whose order must survive the
  // sort.
  std::vector<IndexDocument> docs = {document(2, 0, "d"), document(1, 9, "b first"),
                                     document(1, 9, "b second"), document(1, 2, "a b a")};
  docs[0].hlc = HlcTimestamp{7, 1};
  // Set out of byte order and with one name twice: the map has to sort them and keep the later
  // value.
  docs[0].fields.set("z", "1");
  docs[0].fields.set(DOC_ID_FIELD, "old");
  docs[0].fields.set(DOC_ID_FIELD, "new");
  docs[0].vector = {1, 2};

  const IndexSegment segment = SegmentBuilder::build(docs, 4);
  ASSERT_EQ(segment.docs.size(), 4u);
  EXPECT_EQ(segment.docs[0].text, "a b a");
  EXPECT_EQ(segment.docs[1].text, "b first");
  EXPECT_EQ(segment.docs[2].text, "b second");
  const StoredDocument& last = segment.docs[3];
  EXPECT_EQ(last.hlc, (HlcTimestamp{7, 1}));
  EXPECT_THAT(last.fields, ElementsAre(testing::Pair("doc_id", "new"), testing::Pair("z", "1")));
  EXPECT_EQ(last.fields.find("y"), nullptr);

  // 3 + 2 + 2 + 1 tokens.
  EXPECT_EQ(segment.total_len, 8u);
  EXPECT_EQ(segment.doc_len(0), 3u);
  // A docno past the end has length 0.
  EXPECT_EQ(segment.doc_len(4), 0u);
  EXPECT_EQ(segment.analyzer_version, 4u);
  EXPECT_THAT(segment.postings.docnos("b"), ElementsAre(0, 1, 2));
  EXPECT_THAT(segment.postings.positions("a", 0), ElementsAre(1, 3));

  // The first build received a copy of `docs`, so the same documents can go through the overload
  // for pointers.
  std::vector<const IndexDocument*> references;
  for (const IndexDocument& doc : docs) references.push_back(&doc);
  const IndexSegment copy = SegmentBuilder::build(references, 4);
  EXPECT_EQ(copy.docs, segment.docs);
  EXPECT_EQ(docs[0].text, "d");
}

TEST(SegmentBuilder, EmptyBatchesAndTextsAreFine) {
  const IndexSegment none = SegmentBuilder::build(std::vector<IndexDocument>(), 3);
  EXPECT_EQ(none.postings.term_count(), 0u);
  EXPECT_EQ(none.structure.doc_count(), 0u);
  EXPECT_EQ(none.analyzer_version, 3u);

  // Two default documents share the identity {0, 0} and have no text.
  const IndexSegment silent = SegmentBuilder::build(std::vector<IndexDocument>(2), 4);
  EXPECT_EQ(silent.total_len, 0u);
  // Even an empty text keeps the span of the document itself.
  EXPECT_EQ(silent.structure.spans_of(1).size(), 1u);
}

// Large enough for several runs of documents side by side.
TEST(SegmentBuilder, PostingsAreThoseOfEachDocumentsTokens) {
  const uint32_t seed = std::random_device()();
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  std::vector<IndexDocument> docs;
  for (uint64_t i = 0; i < 60; ++i) {
    std::string text;
    for (size_t words = random() % 9000; words > 0; --words) {
      text += 'w';
      // The upper bound is random too, which favours small numbers: some terms become frequent
      // while others stay rare.
      text += std::to_string(random() % (1 + random() % 5000));
      text += random() % 9 == 0 ? ". " : " ";
    }
    // Identities ascend with `i`, so docnos equal the indices used below.
    docs.push_back(document(1, i, std::move(text)));
  }
  const IndexSegment segment = SegmentBuilder::build(docs, 4);

  // Ordered maps, because terms are compared by ordinal and postings by place, both ascending.
  std::map<std::string, std::map<uint32_t, std::vector<uint32_t>>> expected;
  for (uint32_t docno = 0; docno < docs.size(); ++docno) {
    const TokenList tokens = analyze::analyze(4, docs[docno].text);
    ASSERT_EQ(segment.doc_len(docno), tokens.size());
    ASSERT_THAT(segment.structure.spans_of(docno),
                testing::ElementsAreArray(structure::build(docs[docno].text, tokens).spans()));
    for (size_t i = 0; i < tokens.size(); ++i) {
      expected[std::string(tokens.text(i))][docno].push_back(tokens[i].position);
    }
  }
  ASSERT_EQ(segment.postings.term_count(), expected.size());
  size_t ordinal = 0;
  for (const auto& [term, postings] : expected) {
    // The ordinal moves on only in the next statement, so term and postings are read at the same
    // one.
    ASSERT_EQ(segment.postings.term(ordinal), term);
    const algebra::PostingList list = segment.postings.postings(ordinal++);
    ASSERT_EQ(list.size(), postings.size());
    size_t i = 0;
    for (const auto& [docno, positions] : postings) {
      ASSERT_EQ(list.docnos[i], docno);
      const auto found = list.positions_of(i++);
      ASSERT_TRUE(std::equal(found.begin(), found.end(), positions.begin(), positions.end()));
    }
  }
}

TEST(MemoryUnitReader, ReadsTheSegment) {
  const IndexSegment segment = SegmentBuilder::build(
      std::vector{document(1, 1, "# Title\npump valve pump"), document(1, 2, "valve")}, 4);
  const MemoryUnitReader unit(segment);
  EXPECT_EQ(unit.stats().doc_count, 2u);
  EXPECT_EQ(unit.stats().total_len, 5u);
  // The first document counts 4 tokens, its section under the heading 3, and the second document
  // 1.
  EXPECT_EQ(unit.stats().sections, (SectionStats{4 + 3 + 1, 3}));
  EXPECT_EQ(unit.identity(1), (DocVersionId{1, 2}));
  EXPECT_EQ(unit.identity(2), std::nullopt);
  EXPECT_EQ(unit.doc_freq("valve"), 2u);
  EXPECT_EQ(unit.freq("pump", 0), 2u);
  // The spans of document 0 hold 4 tokens, 3 for the section and 3 for its sentence.
  EXPECT_EQ(unit.min_span_len(0), 3u);
  std::vector<uint32_t> buffer;
  // "title" takes position 1.
  EXPECT_THAT(unit.positions("pump", 0, buffer).value(), ElementsAre(2, 4));
  EXPECT_THAT(unit.positions("pump", 1, buffer).value(), IsEmpty());

  std::vector<std::string> terms;
  // "q" is not a term: the visit starts at the next one in order, past "pump", and the visitor
  // ends it by returning false.
  ASSERT_TRUE(unit.visit_terms("q", [&](std::string_view term) {
    terms.emplace_back(term);
    return terms.size() < 2;
  }));
  EXPECT_THAT(terms, ElementsAre("title", "valve"));
}

}  // namespace
}  // namespace korvel::index
