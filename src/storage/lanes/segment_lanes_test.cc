// The lanes of a prepared segment: their entries, order and digests.
#include <algorithm>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "index/index_segment.h"
#include "planner/testing/sample_documents.h"
#include "storage/format/bound_blocks.h"
#include "storage/format/document_value.h"
#include "storage/format/lane_root.h"
#include "storage/format/pass_values.h"
#include "storage/format/position_frame.h"
#include "storage/format/posting_frame.h"
#include "storage/format/segment_content.h"
#include "storage/format/structure_value.h"
#include "storage/lanes/base_lanes.h"
#include "storage/lanes/pass_lane.h"
#include "storage/lanes/prepared_base.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

std::string be32(uint32_t value) {
  std::string out;
  base::put_be32(out, value);
  return out;
}
std::string be64(uint64_t value) {
  std::string out;
  base::put_be64(out, value);
  return out;
}

index::IndexDocument document(uint64_t position, std::string text, std::string id = {}) {
  index::IndexDocument document{};
  document.text = std::move(text);
  document.identity = {1, position};
  // Without an id the field is left out altogether, so the document has no primary key.
  if (!id.empty()) document.fields.set("doc_id", std::move(id));
  return document;
}

FieldBitmaps bitmaps_of(const index::IndexSegment& segment) {
  FieldBitmaps bitmaps;
  // Docnos are those of the built segment, so the bitmaps must be made after it and not from the
  // input documents.
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno)
    bitmaps.add_document(docno, segment.docs[docno].fields);
  return bitmaps;
}

PreparedBase prepare(const index::IndexSegment& segment) {
  return prepare_base(segment, bitmaps_of(segment)).value();
}

// Copies keys and values into strings, so that a whole lane can be compared with literals at once.
std::vector<std::pair<std::string, std::string>> pairs(const LaneEntries& lane) {
  std::vector<std::pair<std::string, std::string>> pairs;
  for (const LaneEntry entry : lane) pairs.emplace_back(entry.key_suffix, entry.value);
  return pairs;
}

using Pairs = std::vector<std::pair<std::string, std::string>>;

TEST(SegmentLanes, HoldOneDocumentWithOneTermInKnownBytes) {
  index::IndexDocument only = document(9, "pump", "id");
  only.fields.set("colour", "red");
  const PreparedBase base =
      prepare(index::SegmentBuilder::build(std::vector{only}, index::ANALYZER_VERSION_DEFAULT));

  EXPECT_EQ(base.lane(BaseLane::Documents).size(), 1u);
  // The s suffix matters: without it a literal with a leading NUL would end there and be empty.
  // The term entry is keyed by tag 0 and the text and holds the term id. The frame entry is keyed
  // by tag 1, the term id and the last docno, both 0 here.
  EXPECT_EQ(
      pairs(base.lane(BaseLane::Postings)),
      (Pairs{{"\0pump"s, be32(0)}, {"\1"s + be32(0) + be32(0), be32(1) + be32(0) + be32(1)}}));
  // The key is that of the posting frame without its tag. All words of the value are 1, so the
  // position of the only token is 1: positions do not start at 0.
  EXPECT_EQ(pairs(base.lane(BaseLane::Positions)),
            (Pairs{{be32(0) + be32(0), be32(1) + be32(1) + be32(1)}}));
  // One entry for the whole segment comes first, then one for each term with the number of its
  // postings.
  EXPECT_EQ(
      pairs(base.lane(BaseLane::Statistics)),
      (Pairs{{"\0"s, be32(2) + be32(index::ANALYZER_VERSION_DEFAULT) + be64(1) + be64(1) + be32(1)},
             {"\1"s + be32(0), be64(1)}}));
  EXPECT_EQ(base.lane(BaseLane::Structures)[0].key_suffix, "\0\0\0\0\0\0"s);
  const Pairs filters = pairs(base.lane(BaseLane::FieldBitmaps));
  // The document has two fields, but doc_id gets no bitmap: there is the entry with the empty
  // suffix and the one for colour.
  ASSERT_EQ(filters.size(), 2u);
  EXPECT_EQ(filters[0], (std::pair{""s, "\1"s}));
  // A NUL separates the name of the field from its value.
  EXPECT_EQ(filters[1].first, "colour\0red"s);
}

// Nodes find a segment by these digests, and stored segments outlive the code that wrote them: they
// may never change, not even together with the decoders.
TEST(SegmentLanes, KeepTheirDigestsForEver) {
  // Filled by hand instead of through SegmentBuilder, so that the digests do not depend on how
  // text is split into terms.
  index::IndexSegment segment;
  algebra::PostingListBuilder everywhere;
  // Two documents more than a frame holds, so the term that stands in all of them gets a full
  // frame of 128 and one of 2.
  for (uint32_t docno = 0; docno < 130; ++docno) {
    index::StoredDocument document;
    document.identity = {1, docno};
    document.text = "text " + std::to_string(docno);
    document.length = docno % 7 + 1;
    // Documents 100 to 129 repeat the keys d0 to d29, which brings duplicate keys into the primary
    // key records.
    document.fields.set("doc_id", "d" + std::to_string(docno % 100));
    document.fields.set("shelf", std::to_string(docno % 3));
    // Only even docnos have a timestamp, so both forms are encoded.
    if (docno % 2 == 0)
      document.hlc = index::HlcTimestamp{.wall_ms = 1'000 + docno, .logical = docno};

    // Each document has one span over its whole body.
    std::vector<index::StructureSpan> spans(1);
    spans[0].kind = 1;
    spans[0].body = {1, document.length};
    // One document also has nested spans: a labelled one with a heading, and below it one with
    // neither. Its length is 6, so the bodies, which end at 4, lie within it.
    if (docno == 5) {
      spans.push_back({.label = "Größe",
                       .parent = 0,
                       .heading = {{1, 2}},
                       .body = {{1, 4}},
                       .kind = 1,
                       .level = 2});
      spans.push_back({.label = {}, .parent = 1, .heading = {}, .body = {{3, 4}}, .kind = 2});
    }
    segment.structure.push_document(std::move(spans));
    // The second position is at least 2, so the two ascend even for docno 0. They are not tied to
    // the length of the document.
    everywhere.append(docno, std::vector{1u, docno + 2});
    segment.total_len += document.length;
    segment.docs.push_back(std::move(document));
  }
  algebra::PostingListBuilder once;
  once.append(5, std::vector{2u});
  index::PostingsMapBuilder postings;
  // Appended in byte order of the terms, as the keys of the postings lane contain the text and
  // must ascend.
  postings.append("all", everywhere.view());
  postings.append("größe", once.view());
  segment.postings = std::move(postings).finish();
  segment.analyzer_version = 4;

  const PreparedBase base = prepare(segment);
  EXPECT_EQ(base.descriptor.digest.to_hex(),
            "5f46e7127f54f459a5562d99d6b9898393d95e920a064ee7c41503d95034189d");
  // The descriptor's digest does not cover these entries, so they need one of their own.
  std::string pass_bytes;
  for (const LaneEntry entry : base.pass_entries)
    pass_bytes.append(entry.key_suffix).append(entry.value);
  EXPECT_EQ(base::blake3(pass_bytes).to_hex(),
            "73815010d8ba28977cc92e195931189b8491c4c9dcde47fc4268188533be03d7");
  EXPECT_EQ(segment_content_digest(segment)->to_hex(),
            "3554031289e1532181e2a3d30da442b8f94f4c738658c2d45789911c9126a055");
}

index::IndexSegment sample_segment(size_t documents) {
  std::vector<index::IndexDocument> sample = planner::sample_documents(documents, 11);
  for (size_t i = 0; i < sample.size(); ++i) {
    // From 90 documents on there are 90 distinct keys, and the rest are duplicates.
    sample[i].fields.set("doc_id", "doc/" + std::to_string(i % 90));
    sample[i].fields.set("shelf", std::to_string(i % 7));
    // Every third document has no timestamp.
    if (i % 3 != 0) sample[i].hlc = {1'000 + i, static_cast<uint32_t>(i)};
  }
  return index::SegmentBuilder::build(std::move(sample), index::ANALYZER_VERSION_DEFAULT);
}

// Everything that the lanes hold, read back through the decoders, is what the index held.
TEST(SegmentLanes, HoldTheWholeIndexInKeyOrder) {
  // 400 documents are more than three frames of 128, so a frequent term can have up to four.
  const index::IndexSegment segment = sample_segment(400);
  const index::PostingsMap& map = segment.postings;
  const PreparedBase base = prepare(segment);

  std::vector<const LaneEntries*> lanes = {&base.pass_entries};
  for (const LaneEntries& lane : base.lanes) lanes.push_back(&lane);
  // The comparison is strict, so a repeated key fails as well as one out of order.
  for (const LaneEntries* lane : lanes) {
    for (size_t i = 1; i < lane->size(); ++i)
      ASSERT_LT((*lane)[i - 1].key_suffix, (*lane)[i].key_suffix);
  }

  ASSERT_EQ(base.lane(BaseLane::Documents).size(), segment.docs.size());
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno) {
    const LaneEntry entry = base.lane(BaseLane::Documents)[docno];
    EXPECT_EQ(entry.key_suffix, be32(docno));
    EXPECT_EQ(decode_document(entry.value, 2).value(), segment.docs[docno]);
    EXPECT_TRUE(
        std::ranges::equal(decode_structures(base.lane(BaseLane::Structures)[docno].value).value(),
                           segment.structure.spans_of(docno)));
  }

  const LaneEntries& postings = base.lane(BaseLane::Postings);
  const LaneEntries& positions = base.lane(BaseLane::Positions);
  std::vector<uint32_t> doc_lengths;
  std::vector<uint32_t> min_regions;
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno) {
    doc_lengths.push_back(segment.docs[docno].length);
    // Taken from the structure index, while pass_lane finds the shortest region by going through
    // the sections itself. Comparing the two below checks one against the other.
    min_regions.push_back(segment.structure.min_span_len(docno));
  }
  BoundBlockBuilder bounds(doc_lengths, min_regions);
  // Counts on across the terms and is not reset for each: the postings lane has all term entries
  // first and then the frames of all terms, while the positions lane has the frames only.
  size_t frame = 0;
  PostingFrame frame_postings;
  PositionFrame frame_positions;
  size_t several_frames = 0;
  for (uint32_t term = 0; term < map.term_count(); ++term) {
    EXPECT_EQ(postings[term].key_suffix, "\0"s.append(map.term(term)));
    EXPECT_EQ(postings[term].value, be32(term));
    const algebra::PostingList list = map.postings(term);
    // Shifted by one, since the entry for the whole segment stands first.
    EXPECT_EQ(base.lane(BaseLane::Statistics)[term + 1].value, be64(list.size()));
    // Three records of documents stand before the bounds.
    EXPECT_EQ(decode_bound_blocks(base.pass_entries[3 + term].value).value(), bounds.build(list));

    several_frames += list.size() > POSTINGS_PER_FRAME;
    // A list of 300 postings gives frames that begin at 0, 128 and 256 and hold 128, 128 and 44.
    for (size_t begin = 0; begin < list.size(); begin += POSTINGS_PER_FRAME, ++frame) {
      const LaneEntry entry = postings[map.term_count() + frame];
      ASSERT_TRUE(frame_postings.decode(entry.value));
      ASSERT_TRUE(frame_positions.decode(positions[frame].value));
      ASSERT_EQ(frame_postings.size(), std::min<size_t>(POSTINGS_PER_FRAME, list.size() - begin));
      ASSERT_EQ(frame_positions.size(), frame_postings.size());
      // The key names the last docno of a frame, so among the frames of a term the first key that
      // is not below a docno is the only one that can hold it.
      EXPECT_EQ(positions[frame].key_suffix, be32(term) + be32(frame_postings.docnos().back()));
      EXPECT_EQ(entry.key_suffix, "\1"s.append(positions[frame].key_suffix));
      for (size_t i = 0; i < frame_postings.size(); ++i) {
        ASSERT_EQ(frame_postings.docnos()[i], list.docnos[begin + i]);
        ASSERT_EQ(frame_postings.frequencies()[i], list.freq(begin + i));
        ASSERT_TRUE(std::ranges::equal(frame_positions[i], list.positions_of(begin + i)));
      }
    }
  }
  // Reading by index would not notice surplus frames at the end; the count does.
  EXPECT_EQ(positions.size(), frame);
  // Makes sure that the sample has a term with more than one frame, or the loop above would not
  // test the split.
  EXPECT_GT(several_frames, 0u);

  EXPECT_EQ(decode_region_totals(base.pass_entries[0].value).value(),
            segment.structure.section_stats(segment.docs.size()));
  EXPECT_EQ(decode_min_regions(base.pass_entries[1].value).value(), min_regions);
  const DocMetas metas = decode_doc_metas(base.pass_entries[2].value).value();
  ASSERT_EQ(metas.size(), segment.docs.size());
  EXPECT_EQ(metas.hlc(1), segment.docs[1].hlc);
  // After the three records of documents come one entry of bounds for each term and the term
  // filter. With 5 terms the primary key filter is entry 9.
  const LaneEntry keys = base.pass_entries[3 + map.term_count() + 1];
  EXPECT_EQ(keys.key_suffix, "\5");
  // Distinct keys are counted, not the 400 documents.
  EXPECT_EQ(decode_primary_key_filter(keys.value)->key_count, 90u);
}

TEST(SegmentLanes, OfAnEmptySegmentStillNameIt) {
  const PreparedBase base =
      prepare(index::SegmentBuilder::build(std::vector<index::IndexDocument>(), 4));
  // Lanes keyed by document have nothing to hold, yet the field bitmaps keep the entry with the
  // empty suffix.
  EXPECT_TRUE(base.lane(BaseLane::Documents).empty());
  EXPECT_EQ(base.lane(BaseLane::FieldBitmaps).size(), 1u);
  // The root of an empty lane hashes the header alone: the label, the number of the lane as one
  // byte and a count of 0. The s suffix keeps that byte, as it is a NUL.
  EXPECT_EQ(base.descriptor.lane_roots[0], base::blake3("korvel.base.lane.v2\0"s + be64(0)));
  // The five records that do not belong to a term or a bucket are written even here; bounds and
  // buckets are absent.
  EXPECT_EQ(pairs(base.pass_entries),
            (Pairs{{"\0"s, std::string(16, '\0')},
                   {"\1", be32(0)},
                   {"\2", be32(0)},
                   {"\4", "\1\7" + be32(0) + be32(8) + std::string(8, '\0')},
                   {"\5", "\1\7" + be32(0) + be32(1) + be32(8) + std::string(8, '\0')}}));
}

TEST(SegmentLanes, HaveDigestsThatDependOnContentOnly) {
  const index::IndexSegment segment = sample_segment(300);
  const PreparedBase base = prepare(segment);
  // Prepared twice, because the jobs run in parallel and their order must not show in the result.
  const PreparedBase again = prepare(segment);
  EXPECT_EQ(base.descriptor, again.descriptor);

  // Spells out the input of the digest by hand: the label, two words, the number of documents in 8
  // bytes, and then the roots in the order of the lanes.
  std::string input =
      "korvel.base.descriptor.v2" + be32(2) + be32(index::ANALYZER_VERSION_DEFAULT) + be64(300);
  for (const base::ContentDigest& root : base.descriptor.lane_roots) input.append(root.view());
  EXPECT_EQ(base.descriptor.digest, base::blake3(input));

  const LaneEntries& lane = base.lane(BaseLane::Postings);
  std::string entries;
  for (const LaneEntry entry : lane) {
    // The lengths keep the borders between strings apart: without them the key "ab" with value "c"
    // would hash like "a" with "bc".
    entries.append(be64(entry.key_suffix.size())).append(entry.key_suffix);
    entries.append(be64(entry.value.size())).append(entry.value);
  }
  // The byte after the label is the number of the lane. The count stands before the entries, which
  // is why a streamed root has to be told it in advance.
  const std::string header = "korvel.base.lane.v2\1" + be64(lane.size());
  EXPECT_EQ(base.descriptor.lane_roots[1], base::blake3(header + entries));

  StreamedLaneRoot streamed(BaseLane::Postings, lane.size());
  for (const LaneEntry entry : lane) streamed.push(entry.key_suffix, entry.value);
  const auto digests = streamed.finish();
  ASSERT_TRUE(digests);
  EXPECT_EQ(digests->root, base.descriptor.lane_roots[1]);
  // Has the same header as the root, but over the digest of the entries instead of the entries
  // themselves, so the two differ.
  EXPECT_EQ(digests->read_back, base::blake3(header + std::string(base::blake3(entries).view())));
  EXPECT_EQ(digests->read_back, read_back_digest(BaseLane::Postings, lane));

  // Announces three entries and pushes one: the header has already promised the wrong count, so
  // finish must refuse.
  StreamedLaneRoot short_lane(BaseLane::Structures, 3);
  short_lane.push("a", "b");
  EXPECT_EQ(short_lane.finish().error().message(),
            "merge refused: lane s_struct emitted 1 entries against a predicted 3; the streamed "
            "root would not be the lane's identity");
}

TEST(SegmentLanes, HaveAContentDigestOverWhatDocumentsSay) {
  const auto digest = [](std::vector<index::IndexDocument> documents) {
    return segment_content_digest(index::SegmentBuilder::build(std::move(documents), 4)).value();
  };
  const std::vector<index::IndexDocument> documents = {document(1, "one", "a"),
                                                       document(2, "two", "b")};
  std::vector<index::IndexDocument> stamped = documents;
  // A timestamp alone leaves the content digest as it was, while a changed field below does not.
  stamped[0].hlc = {5, 6};
  EXPECT_EQ(digest(documents), digest(stamped));
  std::vector<index::IndexDocument> renamed = documents;
  renamed[0].fields.set("doc_id", "c");
  EXPECT_NE(digest(documents), digest(renamed));
}

TEST(BoundBlocks, CoverRunsOf128Postings) {
  // Docnos 0 to 199 have a length, so docno 200 further down lies just past the end.
  const std::vector<uint32_t> lengths(200, 40);
  const std::vector<uint32_t> regions = {0, 5, 3};
  BoundBlockBuilder builder(lengths, regions);
  for (uint32_t docno = 0; docno < 128; ++docno) builder.add(docno, docno == 1 ? 7 : 1);
  // A block holds its first and last docno, the highest frequency, the shortest length and the
  // shortest region. Region 0 of docno 0 means none and is passed over, so 3 wins over 5; docnos
  // from 3 on have no region at all.
  EXPECT_EQ(builder.blocks(), (std::vector<index::BoundBlock>{{0, 127, 7, 40, 3}}));
  builder.add(150, 2);
  // The 129th posting opens a new block, which can be seen before it is full. None of its
  // documents has a region, so that bound is 0.
  EXPECT_EQ(builder.blocks().back(), (index::BoundBlock{150, 150, 2, 40, 0}));
  builder.add(200, 1);
  // The same block grows to docno 200 and keeps its highest frequency of 2. A document without a
  // known length counts as 0, which pulls the shortest length from 40 down to 0.
  EXPECT_EQ(builder.blocks().back(), (index::BoundBlock{150, 200, 2, 0, 0}));
  builder.clear();
  EXPECT_TRUE(builder.blocks().empty());
}

}  // namespace
}  // namespace korvel::storage
