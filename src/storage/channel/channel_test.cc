/*
 * Pins down how channel generations are hashed, checked, stored and read back. The first tests
 * need no database: they build lanes by hand and compare digests, refusals and record bytes with
 * values written out in full. The fixture's tests store generations encoded from one sample
 * segment and hold what is loaded against the source in memory. The damage tests edit stored
 * entries and expect the message of the check that has to notice.
 */
#include <gtest/gtest.h>

#include "base/hash.h"
#include "storage/channel/active_channel.h"
#include "storage/channel/generation_digest.h"
#include "storage/channel/generation_store.h"
#include "storage/channel/impact_generation.h"
#include "storage/channel/stored_ivf.h"
#include "storage/channel/vector_generation.h"
#include "storage/format/metadata_keys.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/store_edits.h"
#include "vector/testing/memory_probe.h"

namespace korvel::storage::channels {
namespace {

using namespace std::string_literals;

// Keeps the order given, without sorting, so a case can lay out a lane that is wrong.
LaneEntries entries_of(const std::vector<std::string>& suffixes) {
  LaneEntries entries;
  for (const std::string& suffix : suffixes) entries.add(suffix, "v");
  return entries;
}

std::string be64(uint8_t value) { return std::string(7, '\0') + static_cast<char>(value); }

TEST(GenerationDigest, CoversTheStoredValues) {
  const SegmentRef segment{"docs", 1, 2};
  const std::string value = be64(1) + "v";
  // Hashed in turn: the domain string, the meta value, the term count 1, the term's length 2 with
  // its letters, and the term's value. The ref's 2 bytes are the two values of one byte; keys are
  // not counted.
  EXPECT_EQ(cas::parse_bundle_impact_section(segment, entries_of({"\0"s, "\1to"})).value(),
            (ChannelRef{
                base::blake3("korvel.channel.impact.v2" + value + be64(1) + be64(2) + "to" + value),
                1, 2, ChannelKind::Impact}));

  // The `s` literals keep their zero bytes; a plain literal would end at the first one.
  const LaneEntries records = entries_of({"\0"s, "\1\0\0\0\0"s});
  const std::string start = "korvel.channel.vector.v2" + value + be64(1) + value;
  // The closing zero byte says that there is no index. With a code lane a one stands there, so the
  // same records with and without an index are hashed differently.
  EXPECT_EQ(cas::parse_bundle_vector_sections(segment, records, {}).value(),
            (ChannelRef{base::blake3(start + '\0'), 1, 2, ChannelKind::Vector}));
  // One record but 5 bytes: the summary, the record, the model, leaf 7 and the directory hold one
  // each. The leaf's number is hashed ahead of its value.
  EXPECT_EQ(
      cas::parse_bundle_vector_sections(segment, records, entries_of({"\0"s, "\1\0\0\0\7"s, "\2"}))
          .value(),
      (ChannelRef{base::blake3(start + '\1' + value + be64(1) + "\0\0\0\7"s + value + value), 1, 5,
                  ChannelKind::Vector}));
  EXPECT_EQ(leaf_digest("v"), base::blake3("korvel.channel.vector.leaf.v2" + value));

  // The term count is hashed before the terms and so is promised up front; one term pushed against
  // three promised must fail at the end.
  ImpactGenerationHasher hasher("", 3);
  hasher.push("a", "");
  EXPECT_EQ(hasher.finish().error().as<StorageError::MergeRefused>()->why,
            "impact generation emitted 1 terms against a predicted 3");
}

TEST(BundleSections, MustHaveTheShapeOfAGeneration) {
  // The first byte of a suffix is its tag: 0 for the head, 1 for an entry and 2 for the directory
  // of a code lane.
  const SegmentRef segment{"docs", 1, 2};
  using Suffixes = std::vector<std::string>;
  const auto impacts = [&](const Suffixes& suffixes) {
    return verdict(cas::parse_bundle_impact_section(segment, entries_of(suffixes)));
  };
  EXPECT_EQ(impacts({"\1a"}), "t_imp: bundle impact lane is missing its meta");
  EXPECT_EQ(impacts({"\0"s, "\2"}), "t_imp: bundle impact lane has an unexpected key shape");
  EXPECT_EQ(impacts({"\0"s, "\1\xFF"}), "t_imp: bundle impact term key is not UTF-8");
  EXPECT_EQ(impacts({"\0"s, "\1"}), "fine");

  const auto vectors = [&](const Suffixes& records, const Suffixes& codes) {
    return verdict(
        cas::parse_bundle_vector_sections(segment, entries_of(records), entries_of(codes)));
  };
  EXPECT_EQ(vectors({}, {}), "v_vec: bundle vector lane is missing its summary");
  EXPECT_EQ(vectors({"\0"s, "\1"}, {}), "v_vec: bundle vector lane has an unexpected key shape");
  EXPECT_EQ(vectors({"\0"s, "\1\0\0\0\1"s}, {}),
            "v_vec: bundle vector records are not the contiguous 0..n sequence");
  EXPECT_EQ(vectors({"\0"s}, {"\3"}), "v_code: bundle code lane has an unexpected key shape");
  // A directory alone fails as the first entry, where a model must be. The next case is a model
  // alone, which fails as the last entry.
  EXPECT_EQ(vectors({"\0"s}, {"\2"}), "v_code: bundle code lane is missing the model");
  EXPECT_EQ(vectors({"\0"s}, {"\0"s}), "v_code: bundle code lane is missing the directory");
}

TEST(ActiveChannelRecord, IsFiftyBytesOfItsKeysKind) {
  const std::string value = "\2\1" + std::string(32, 'd') + be64(3) + be64(9);
  EXPECT_EQ(decode_active_channel_record(value, ChannelKind::Vector).value(),
            (ChannelRef{*base::ContentDigest::from_bytes(std::string(32, 'd')), 3, 9,
                        ChannelKind::Vector}));
  // Decodes a Vector record as Impact, so each case has the wrong kind; the first two show that
  // length and version are checked sooner.
  const auto refusal = [](const std::string& bytes) {
    return decode_active_channel_record(bytes, ChannelKind::Impact)
        .error()
        .as<StorageError::Corrupt>()
        ->what;
  };
  EXPECT_EQ(refusal(value + 'x'), "active-channel record (impact): wrong length");
  EXPECT_EQ(refusal('\1' + value.substr(1)),
            "active-channel record (impact): unknown record version");
  EXPECT_EQ(refusal(value), "active-channel record (impact): kind tag disagrees with its key");
  EXPECT_EQ(keys::channel_frontier_key(ChannelKind::Vector, {"n", 1, 2}),
            "channel_frontier/v2/vector\0n\0\0"s + be64(1) + be64(2));
}

class Channels : public SharedStorageTest {
 protected:
  // Flips the lowest bit of the last byte. The length stays as it was, so byte counts still agree
  // and a digest has to notice. The key must exist and its value must not be empty.
  std::string changed(const peladb::ColumnFamilyRef& family, const std::string& key) const {
    std::string value = **db_->read(family, key);
    value.back() ^= 1;
    return value;
  }

  const SampleSegment sample_ = sample_segment(200);
  const SegmentRef segment_ = install(*db_, sample_.base, "docs", cluster_);
  const index::ImpactLane lane_ = index::ImpactLane::from_term_frequencies(sample_.index);
  const vector::IvfIndex index_ = *vector::IvfIndex::build(
      indexed_sample_vectors(sample_.index).records, vector::VectorMetric::Dot, 12, 7);
};

TEST_F(Channels, ImpactsComeBackAsTheyWereWritten) {
  const EncodedImpactGeneration encoded = encode_impact_generation(sample_.index);
  const ChannelRef ref = write_impact_generation(*db_, segment_, encoded).value();
  // One encoder derives the impacts from the postings and the other is given them; both must
  // arrive at the same bytes.
  EXPECT_EQ(encode_impact_generation(lane_).ref, ref);
  EXPECT_EQ(encode_impact_generation(load_impact_generation(*db_, segment_, ref).value()).ref, ref);

  const auto reader = open_reader(*db_, segment_);
  // One term comes twice and another is not in the segment, so four query terms load two postings
  // lists.
  const std::vector<index::SparseTerm> query = {{"the", 0.5}, {"pump", 2}, {"nil", 1}, {"the", 1}};
  const index::ImpactPostings postings = load_impact_terms(*reader, ref, query).value();
  EXPECT_EQ(postings.term_count(), 2U);
  const auto identity_of = [&](uint32_t docno) { return reader->base().identities[docno]; };
  EXPECT_EQ(index::impact::score_sparse(postings, identity_of, query, 20).value(),
            index::impact::score_sparse(lane_, query, 20).value());
  EXPECT_EQ(load_impact_terms(*reader, ref, {&query[2], 1}).value().term_count(), 0U);

  // The reader was opened before the deletion and still has to report the absence.
  ASSERT_TRUE(delete_generation(*db_, SlotLock(db_->slots(), segment_), ref.digest));
  EXPECT_EQ(verdict(load_impact_terms(*reader, ref, query)), "t_imp: generation meta is absent");
}

TEST_F(Channels, DamagedImpactsAreRefusedAndWrittenAgain) {
  const EncodedImpactGeneration encoded = encode_impact_generation(sample_.index);
  const ChannelRef ref = write_impact_generation(*db_, segment_, encoded).value();
  const auto term = [&](std::string_view name) {
    return keys::generation_term_key(segment_, ref.digest, name);
  };
  const StoreEdit stray{"t_imp", term("stray"), std::string(4, '\0')};
  for (const auto& [expected, edit] : std::vector<std::pair<std::string, StoreEdit>>{
           {"generation meta is absent",
            {"t_imp", keys::generation_head_key(segment_, ref.digest)}},
           {"term key is not UTF-8", {"t_imp", term("\xFF"), ""}},
           {"term count differs from the channel ref", stray},
           {"generation content disagrees with its digest",
            {"t_imp", term("pump"), changed(db_->cf().t_imp, term("pump"))}}}) {
    // Undone at the end of each round; otherwise the missing meta of the first case would hide the
    // later ones.
    const ScopedEdits damage(*db_, {edit});
    EXPECT_EQ(verdict(load_impact_generation(*db_, segment_, ref)), "t_imp: " + expected);
  }
  // The digest stays right, so only the byte count can disagree.
  ChannelRef longer = ref;
  ++longer.bytes;
  EXPECT_EQ(verdict(verify_impact_generation(*db_, segment_, longer)),
            "t_imp: generation byte count differs from the channel ref");
  EXPECT_EQ(verdict(verify_vector_generation(*db_, segment_, ref)),
            "v_vec: channel ref kind is not Vector");

  // With the stray term in place the generation does not load, yet writing it once more must
  // succeed.
  const ScopedEdits damage(*db_, {stray});
  EXPECT_EQ(verdict(write_impact_generation(*db_, segment_, encoded)), "fine");
}

TEST_F(Channels, VectorsComeBackAsTheyWereWritten) {
  const ChannelRef ref =
      write_vector_generation(*db_, segment_, encode_vector_generation(index_)).value();
  const VectorGeneration loaded = load_vector_generation(*db_, segment_, ref).value();
  ASSERT_TRUE(loaded.index);
  EXPECT_EQ(loaded.index->leaves(), index_.leaves());
  EXPECT_EQ(encode_vector_generation(*loaded.index).ref, ref);
  EXPECT_EQ(load_vector_summary(*db_, segment_, ref).value(),
            (VectorSummary{SAMPLE_DIMENSION, vector::VectorMetric::Dot, 200}));

  // The same vectors without an index: no code lane, hence another digest and a second generation
  // beside the first.
  const EncodedVectorGeneration exact =
      encode_vector_generation(load_generation_vectors(*db_, segment_, ref).value());
  ASSERT_TRUE(write_vector_generation(*db_, segment_, exact));
  EXPECT_FALSE(load_vector_generation(*db_, segment_, exact.ref).value().index);
  EXPECT_EQ(load_centroid_model(*open_reader(*db_, segment_), exact.ref).value(), std::nullopt);
}

TEST_F(Channels, AStoredIndexFindsWhatTheOneInMemoryDoes) {
  const ChannelRef ref =
      write_vector_generation(*db_, segment_, encode_vector_generation(index_)).value();
  const auto reader = open_reader(*db_, segment_);
  const vector::IvfProber prober(*load_centroid_model(*reader, ref).value());
  const auto load_leaf = [&](uint32_t leaf) {
    return load_ivf_leaf(*reader, ref, leaf, SAMPLE_DIMENSION);
  };
  const std::vector<float> query = {0.5F, -1, 0, 0.25F, 1, 0, -0.5F, 0.75F};
  const auto odd = [](const index::DocVersionId& document) {
    return document.log_position % 2 != 0;
  };
  using Filter = std::optional<vector::IvfProber::Filter>;
  for (const Filter& filter : {Filter(), Filter(odd)}) {
    const IvfProbeRequest request{.query = query, .k = 10, .filter = filter};
    const auto hits = probe_stored_ivf(*reader, ref, prober, request, load_leaf).value().hits;
    // Without this, two empty results would count as equal.
    EXPECT_EQ(hits.size(), 10U);
    EXPECT_EQ(hits, probe_memory(prober, index_.leaves(), index_.records(), query, 10,
                                 request.selector, filter, {})
                        .hits);
  }
  // Leaves without vectors are not stored, so an absent one reads as empty.
  EXPECT_EQ(load_leaf(99).value()->size(), 0U);
}

TEST_F(Channels, DamagedVectorsAreRefused) {
  const ChannelRef ref =
      write_vector_generation(*db_, segment_, encode_vector_generation(index_)).value();
  const std::string head = keys::generation_head_key(segment_, ref.digest);
  const std::string directory = keys::generation_directory_key(segment_, ref.digest);
  // Entry 0 of either family: records and leaves share this key form, and the family named in an
  // edit decides which is hit.
  const std::string first = keys::generation_id_key(segment_, ref.digest, 0);
  // An edit without a value removes the key. Eight zero bytes make a directory that counts 0
  // records instead of 200, and a replaced model shows up as a digest mismatch.
  for (const auto& [expected, edit] : std::vector<std::pair<std::string, StoreEdit>>{
           {"v_vec: generation summary is absent", {"v_vec", head}},
           {"v_vec: record slots are not the gapless 0..count sequence", {"v_vec", first}},
           {"v_vec: generation content disagrees with its digest",
            {"v_vec", first, changed(db_->cf().v_vec, first)}},
           {"v_code: model present without a directory", {"v_code", directory}},
           {"v_code: directory record count differs from the generation's records",
            {"v_code", directory, std::string(8, '\0')}},
           {"v_code: directory present but the model is absent", {"v_code", head}},
           {"v_vec: generation content disagrees with its digest", {"v_code", head, "no model"}},
           {"v_code: unlisted leaf is present in the generation",
            {"v_code", keys::generation_id_key(segment_, ref.digest, 99), ""}},
           {"v_code: leaf bytes disagree with the directory digest",
            {"v_code", first, changed(db_->cf().v_code, first)}},
           {"v_code: directory-listed leaf is absent", {"v_code", first}}}) {
    const ScopedEdits damage(*db_, {edit});
    EXPECT_EQ(verdict(verify_vector_generation(*db_, segment_, ref)), expected);
  }

  // Intact, but its leaves are those of other vectors.
  EncodedVectorGeneration mixed = encode_vector_generation(index_);
  vector::VectorSet others(SAMPLE_DIMENSION);
  for (uint64_t i = 0; i < ref.count; ++i) others.append({{9, i}, std::nullopt});
  mixed.records = encode_vector_generation(*vector::FlatVectorIndex::create(others, {})).records;
  // The ref is computed over the mixed parts, so count, bytes and digest all agree; the leaves
  // have to be compared with the records to find the mismatch.
  mixed.ref = cas::parse_bundle_vector_sections(segment_, mixed.records, mixed.codes).value();
  EXPECT_EQ(verdict(write_vector_generation(*db_, segment_, mixed)),
            "v_code: persisted index parts are inconsistent");
}

}  // namespace
}  // namespace korvel::storage::channels
