// Both merges, held against one seal of all their documents.
#include <algorithm>
#include <numeric>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "storage/channel/generation_store.h"
#include "storage/database/quarantine.h"
#include "storage/database/region_manifest.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/merge/lane_emitter.h"
#include "storage/merge/memory_merge.h"
#include "storage/merge/streaming_merge.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"

namespace korvel::storage {
namespace {

using ::testing::HasSubstr;
using Documents = std::vector<index::IndexDocument>;
using Readers = std::vector<std::unique_ptr<SegmentReader>>;

index::IndexSegment build(Documents documents,
                          uint32_t analyzer_version = index::ANALYZER_VERSION_DEFAULT) {
  return index::SegmentBuilder::build(std::move(documents), analyzer_version);
}

class KnownTexts final : public TextSource {
 public:
  explicit KnownTexts(std::vector<index::StoredDocument> documents)
      : documents_(std::move(documents)) {}
  Result<std::string> text(const SegmentReader&, uint32_t docno) override {
    return documents_[docno].text;
  }

 private:
  const std::vector<index::StoredDocument> documents_;
};

class Merge : public SharedStorageTest {
 protected:
  SegmentRecord seal(std::string_view namespace_name, const index::IndexSegment& segment) {
    return store_segment(*db_, namespace_name, cluster_, segment).value();
  }

  std::unique_ptr<SegmentReader> input(const index::IndexSegment& segment) {
    return open_reader(*db_, seal("inputs", segment).segment);
  }

  // The order of the steps matters. The source copies the texts and the descriptor is taken while
  // the documents still have them; then the texts are cleared and the lanes prepared again.
  // Putting the first descriptor back gives a base whose entries lack the texts but whose digest
  // is that of the full documents.
  std::unique_ptr<SegmentReader> elided_input(index::IndexSegment segment, bool with_source) {
    const auto texts = std::make_shared<KnownTexts>(segment.docs);
    const BaseDescriptor descriptor = prepare_sample(segment).descriptor;
    for (index::StoredDocument& document : segment.docs) document.text.clear();
    PreparedBase base = prepare_sample(segment);
    base.descriptor = descriptor;
    const auto stored = materialize_base(*db_, "inputs", cluster_, base, {.text_elided = true});
    return SegmentReader::open(*db_, stored->record.segment, with_source ? texts : nullptr).value();
  }

  // Their identities interleave.
  static std::vector<Documents> deal(const Documents& documents, size_t count) {
    std::vector<Documents> parts(count);
    for (size_t i = 0; i < documents.size(); ++i) parts[i % count].push_back(documents[i]);
    return parts;
  }

  Readers inputs_of(const Documents& documents, size_t count) {
    Readers inputs;
    for (const Documents& part : deal(documents, count)) inputs.push_back(input(build(part)));
    return inputs;
  }

  Result<merge_stream::StreamedMergeOutcome> stream(const Readers& inputs,
                                                    std::string_view namespace_name = "streamed",
                                                    uint64_t chunk_docs = 64) {
    return merge_stream::merge_segments_streaming(*db_, namespace_name, cluster_, inputs,
                                                  chunk_docs);
  }

  void expect_same(SegmentRecord merged, const SegmentRecord& sealed) {
    EXPECT_EQ(slot_contents(*db_, merged.segment), slot_contents(*db_, sealed.segment));
    EXPECT_EQ(writer::read_base_descriptor(*db_, merged.segment).value(),
              writer::read_base_descriptor(*db_, sealed.segment).value());
    // The namespace is the one field in which the records may differ. It is overwritten only after
    // both slots have been read, since from here on `merged` names the sealed slot and would be
    // compared with itself.
    merged.segment.namespace_name = sealed.segment.namespace_name;
    EXPECT_TRUE(merged == sealed);
  }

  void expect_both_give(const Readers& inputs, const index::IndexSegment& whole) {
    const SegmentRecord sealed = seal("sealed", whole);
    expect_same(seal("in-memory", merge::merge_segments(inputs, IdentityOrder()).value()), sealed);
    // Each chunk size gets a namespace of its own. In a shared one, the second run would find the
    // slot of the first complete and report it as reused instead of writing it.
    for (const uint64_t chunk_docs : {0u, 64u, 8'192u}) {
      const auto merged = stream(inputs, "chunks-" + std::to_string(chunk_docs), chunk_docs);
      ASSERT_TRUE(merged) << failure_of(merged);
      expect_same(merged->record, sealed);
      EXPECT_FALSE(merged->reused);
      EXPECT_EQ(merged->doc_count, whole.docs.size());
      EXPECT_EQ(merged->term_count, whole.postings.term_count());
      EXPECT_GT(merged->peak_bytes, merged->peak_fixed_bytes);
    }
  }

  void expect_both_refuse(const Readers& inputs, const std::string& why) {
    EXPECT_THAT(failure_of(merge::merge_segments(inputs, IdentityOrder())), HasSubstr(why));
    EXPECT_THAT(failure_of(stream(inputs)), HasSubstr(why));
  }
};

// The inputs take different paths through the merges: 175 documents as stored now, 175 whose texts
// come from a source, none at all, 175 whose docnos run against their identities, and 175 in the
// first format. The result must still equal one seal of all 700.
TEST_F(Merge, BothGiveTheBytesOfOneSeal) {
  const SampleSegment whole = sample_segment(700);
  const std::vector<Documents> parts = deal(whole.documents, 4);  // the odd ones have no times
  Readers inputs;
  inputs.push_back(input(build(parts[0])));
  inputs.push_back(elided_input(build(parts[1]), /*with_source=*/true));
  inputs.push_back(input(build({})));
  // As if it came from a reordering merge.
  SuppliedOrder backwards{std::vector<uint32_t>(parts[2].size())};
  // Filling from the back gives 174, 173 and so on down to 0, so the docnos of this input descend
  // where the identities ascend. A merge that took docnos to be in identity order would fail here.
  std::iota(backwards.permutation.rbegin(), backwards.permutation.rend(), 0);
  inputs.push_back(input(merge::merge_segments(inputs_of(parts[2], 1), backwards).value()));
  const PreparedBase old = in_first_format(prepare_sample(build(parts[3])));
  inputs.push_back(open_reader(*db_, install(*db_, old, "inputs", cluster_)));
  expect_both_give(inputs, whole.index);
}

TEST_F(Merge, OfEmptySegmentsIsEmpty) { expect_both_give(inputs_of({}, 2), build({})); }

TEST_F(Merge, KeepsEqualIdentitiesInTheOrderOfItsInputs) {
  Documents documents = sample_segment(2).documents;
  documents[1].identity = documents[0].identity;
  const Readers inputs = inputs_of(documents, 2);
  const index::IndexSegment merged = merge::merge_segments(inputs, IdentityOrder()).value();
  EXPECT_EQ(merged.docs, build(documents).docs);
  EXPECT_EQ(stream(inputs)->record.base_digest, prepare_sample(merged).descriptor.digest);
}

TEST_F(Merge, ReorderedFindsTheSameDocuments) {
  const SampleSegment whole = sample_segment(600);
  const auto merged = merge::merge_segments(inputs_of(whole.documents, 3), BpOrder()).value();
  EXPECT_FALSE(std::ranges::is_sorted(merged.docs, {}, &index::StoredDocument::identity));

  const auto reader = open_reader(*db_, seal("reordered", merged).segment);
  // Equal term counts here and equal document frequencies below rule out extra terms and postings;
  // the loops alone would only show that none of the expected ones is missing.
  ASSERT_EQ(merged.postings.term_count(), whole.index.postings.term_count());
  for (size_t ordinal = 0; ordinal < merged.postings.term_count(); ++ordinal) {
    const std::string_view term = whole.index.postings.term(ordinal);
    const algebra::PostingList expected = whole.index.postings.postings(ordinal);
    ASSERT_EQ(reader->doc_freq(term).value(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i) {
      // Docnos differ between the two segments, so each is translated through its document: from
      // the docno in the whole segment to the identity, and from there to the docno in the
      // reordered one.
      const uint32_t docno =
          reader->docno_of_identity(whole.index.docs[expected.docnos[i]].identity).value();
      ASSERT_TRUE(
          std::ranges::equal(merged.postings.positions(term, docno), expected.positions_of(i)));
    }
  }
  const auto structures = reader->scan_structures().value();
  for (uint32_t rank = 0; rank < whole.index.docs.size(); ++rank) {
    const uint32_t docno = reader->docno_of_identity(whole.index.docs[rank].identity).value();
    ASSERT_EQ(reader->document(docno).value(), whole.index.docs[rank]);
    ASSERT_EQ(structures[docno], whole.index.structure.spans_of(rank));
  }
}

TEST_F(Merge, RefusesWhatIsNoPermutation) {
  const Readers inputs = inputs_of(sample_segment(3).documents, 2);
  // Three documents have the docnos 0 to 2. The first order is too short, the second has the right
  // length but names 0 twice and so leaves out 2, and the third names 3, the first docno past the
  // end.
  const std::pair<SuppliedOrder, std::string> cases[] = {
      {{{0, 1}}, "the supplied order names 2 document(s), the merge holds 3"},
      {{{0, 0, 1}}, "the supplied order names docno 0 twice"},
      {{{0, 3, 1}}, "the supplied order names docno 3, past the 3 document(s) merged"}};
  for (const auto& [order, why] : cases) {
    EXPECT_EQ(failure_of(merge::merge_segments(inputs, order)), "merge refused: " + why);
  }
}

TEST_F(Merge, RefusesInputsThatDoNotGoTogether) {
  const std::vector<Documents> parts = deal(sample_segment(9).documents, 3);
  Readers inputs;
  expect_both_refuse(inputs, "a merge needs at least one input segment");
  inputs.push_back(input(build(parts[0], 4)));
  inputs.push_back(elided_input(build(parts[1], 4), /*with_source=*/false));
  expect_both_refuse(inputs, inputs[1]->segment().to_path_string() + " is text-elided");
  inputs.push_back(input(build(parts[2], 5)));
  // The text-elided input is still among them, so this also holds that the epochs are checked
  // before the texts.
  expect_both_refuse(inputs, "inputs span analyzer epochs 4 and 5");
}

TEST_F(Merge, NeverTakesADamagedInputForASmallerOne) {
  const Readers inputs = inputs_of(sample_segment(40).documents, 2);
  const keys::SegmentPrefix& prefix = inputs[1]->key_prefix();
  // Damages one entry for the time of `check`: a value replaces it, no value removes it. The old
  // value is read first and written back afterwards. Both changes are awaited, so the check reads
  // the damage and the next case starts from whole inputs.
  const auto with_value = [&](const peladb::ColumnFamilyRef& family, const std::string& key,
                              const std::optional<std::string>& value, const auto& check) {
    const std::string good = *db_->read(family, key).value();
    ASSERT_TRUE(value ? db_->write(family, key, *value) : db_->remove(family, key));
    db_->await_visible_commits();
    check();
    ASSERT_TRUE(db_->write(family, key, good));
    db_->await_visible_commits();
  };
  const ColumnFamilies& cf = db_->cf();
  // The 40 documents are dealt into two inputs of 20, so docno 19 is the last of its input.
  // Without it the lane looks like that of a segment with 19 documents, and there is no later
  // entry to reveal the gap.
  with_value(cf.d_doc, keys::document_key(prefix, 19), std::nullopt,
             [&] { expect_both_refuse(inputs, "(d_doc)"); });
  with_value(cf.d_doc, keys::document_key(prefix, 3),
             db_->read(cf.d_doc, keys::document_key(prefix, 4)).value(),
             [&] { expect_both_refuse(inputs, "identity differs from the packed metadata's"); });
  with_value(cf.s_struct, keys::structure_key(prefix, 5), std::nullopt,
             [&] { EXPECT_THAT(failure_of(stream(inputs)), HasSubstr("(s_struct)")); });
  std::string frequency;
  base::put_be64(frequency, 500);
  with_value(cf.t_stat, keys::id_key(prefix, 0), frequency,
             [&] { EXPECT_THAT(failure_of(stream(inputs)), HasSubstr("against a predicted")); });
  EXPECT_TRUE(stream(inputs));
}

TEST_F(Merge, StreamedCompletesWhatTheSlotHolds) {
  const Readers inputs = inputs_of(sample_segment(90).documents, 2);
  const SegmentRecord record = stream(inputs)->record;
  const SegmentRef& slot = record.segment;
  const SlotContents whole = slot_contents(*db_, slot);
  // Waits first, so the merge sees what the caller has just written or removed. `reused` has to be
  // false because a part of the slot was missing, while the record and the contents must come out
  // as after the first merge.
  const auto expect_completed = [&] {
    db_->await_visible_commits();
    const auto again = stream(inputs);
    ASSERT_TRUE(again) << failure_of(again);
    EXPECT_FALSE(again->reused);
    EXPECT_TRUE(again->record == record);
    EXPECT_EQ(slot_contents(*db_, slot), whole);
    EXPECT_TRUE(writer::read_base_descriptor(*db_, slot).value());
  };
  const auto remove_descriptor = [&] {
    ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::base_descriptor_key(slot)));
  };

  // The slot is whole, so the next run must not write, and the marker put into s_pass has to
  // survive it. The quarantine must be lifted all the same; `install` does that before it decides
  // to reuse the slot.
  ASSERT_TRUE(gc::write_quarantine_record(*db_, {.candidate = {.slot = slot}}));
  // Every write pass would put the record back.
  ASSERT_TRUE(db_->write(db_->cf().s_pass, keys::min_regions_key(slot), "untouched"));
  const auto repeated = stream(inputs).value();
  EXPECT_TRUE(repeated.reused && repeated.record == record);
  EXPECT_EQ(db_->read(db_->cf().s_pass, keys::min_regions_key(slot)).value(), "untouched");
  EXPECT_FALSE(gc::is_quarantined(*db_, {.slot = slot}).value());

  ASSERT_TRUE(
      channels::delete_generation(*db_, SlotLock(db_->slots(), slot), record.impact->digest));
  expect_completed();
  // Now the lanes are whole and the descriptor is gone, as after a merge that stopped just before
  // its last step. The lanes match the digests and are adopted.
  remove_descriptor();
  expect_completed();

  remove_descriptor();
  // The merged docnos end at 89, so this entry belongs to none of the documents, and the d_doc
  // lane no longer matches its digest.
  ASSERT_TRUE(db_->write(db_->cf().d_doc, keys::document_key(slot, 999), "left over"));
  RegionManifest manifest;
  // A slot that a manifest lists may not be purged, so the merge has to fail. Once the manifest is
  // removed, the same leftovers are purged and the lanes written anew.
  manifest.namespaces.push_back({.name = slot.namespace_name, .segments = {record}});
  ASSERT_TRUE(
      db_->write(db_->cf().m_meta, keys::manifest_key(1), region_manifest::encode(manifest)));
  db_->await_visible_commits();
  EXPECT_THAT(failure_of(stream(inputs)), HasSubstr("holds an unmarked, non-matching base"));
  ASSERT_TRUE(db_->remove(db_->cf().m_meta, keys::manifest_key(1)));
  expect_completed();

  BaseDescriptor other = *writer::read_base_descriptor(*db_, slot).value();
  other.digest.bytes.back() ^= 1;
  ASSERT_TRUE(writer::write_base_descriptor(*db_, slot, other));
  EXPECT_TRUE(stream(inputs).error().is<StorageError::SegmentSlotCollision>());
}

TEST_F(Merge, StreamedLanesDoNotDependOnTheRangesOfTerms) {
  const SampleSegment whole = sample_segment(300);
  const Readers inputs = inputs_of(whole.documents, 3);
  const SegmentRecord sealed = seal("sealed", whole.index);
  const DocumentPlan plan = plan_documents(inputs).value();
  // A limit of 200 cuts the terms of this sample into many small ranges, which the next check
  // makes sure of. The sealed segment comes from one index of all documents, so a trace of the
  // cuts in the merged lanes would show.
  const merge_stream::Prewalk terms = merge_stream::prewalk(inputs, 200).value();
  ASSERT_GT(terms.range_ends.size(), 20);

  merge_stream::HashSink hashes;
  ASSERT_TRUE(merge_stream::emit_lanes(inputs, plan, terms, 64, hashes));
  merge_stream::MergedDigests digests = hashes.finish().value();
  const auto write_to = [&](const SegmentRef& slot) {
    merge_stream::WriteSink sink(*db_, slot, digests, /*skip_base=*/false);
    EXPECT_TRUE(merge_stream::emit_lanes(inputs, plan, terms, 64, sink));
    return sink.finish();
  };
  const SegmentRef written{"written", cluster_, 1};
  ASSERT_TRUE(write_to(written));
  EXPECT_EQ(slot_contents(*db_, written), slot_contents(*db_, sealed.segment));

  // A second pass that differs from the first leaves nothing.
  digests.base_lanes[std::to_underlying(BaseLane::Positions)].root = {};
  // A slot of its own, since the first one already holds lanes and could not show that a refused
  // pass leaves none behind. The error has to name the lane whose expected root was cleared above.
  const SegmentRef refused{"written", cluster_, 2};
  EXPECT_EQ(write_to(refused).error().as<StorageError::MergeNondeterministic>()->lane, "t_pos");
  EXPECT_EQ(slot_contents(*db_, refused), SlotContents());
}

}  // namespace
}  // namespace korvel::storage
