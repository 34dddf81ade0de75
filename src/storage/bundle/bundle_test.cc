// Bundles from one store to another.
#include <random>
#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/hash.h"
#include "storage/bundle/bundle_format.h"
#include "storage/bundle/bundle_install.h"
#include "storage/bundle/bundle_mapping.h"
#include "storage/bundle/bundle_publish.h"
#include "storage/bundle/derived_pass_lane.h"
#include "storage/bundle/text_object.h"
#include "storage/channel/impact_generation.h"
#include "storage/channel/stored_ivf.h"
#include "storage/database/segment_markers.h"
#include "storage/format/metadata_keys.h"
#include "storage/testing/memory_tier.h"
#include "storage/testing/sample_segment.h"
#include "storage/testing/slot_contents.h"
#include "storage/testing/unreadable_table.h"

namespace korvel::storage::cas {
namespace {

using ::testing::HasSubstr;

// Gives a reader the texts out of a published text object, as a node without texts would get them.
// The index comes from the reader's own store; only the compressed frame is cut from the object.
class PublishedTexts final : public TextSource {
 public:
  explicit PublishedTexts(std::string_view object) : object_(object) {}

  Result<std::string> text(const SegmentReader& segment, uint32_t docno) override {
    const auto index = textobj::read_text_object_index(segment.db(), segment.segment()).value();
    // The location has two lengths: the compressed one cuts the frame out of the object, the other
    // one is what decompressing needs.
    const TextLocation at = index.value().locate(docno).value();
    const std::string_view frame = object_.substr(at.frame_offset, at.frame_compressed_len);
    return textobj::document_text(textobj::decompress_frame(frame, at.frame_len).value(), at);
  }

 private:
  // A view only, so the string in the bucket must outlive this source and must not change.
  const std::string_view object_;
};

// The record must have an impact generation, since it is dereferenced unchecked.
std::vector<index::SparseHit> sparse_hits(StorageDb& db, const SegmentRecord& record) {
  const index::SparseTerm terms[] = {{"water", 1.5F}, {"pump", 0.5F}};
  const auto lane = channels::load_impact_generation(db, record.segment, *record.impact).value();
  return index::impact::score_sparse(lane, terms, 10).value();
}

// Probes the vectors as they are stored, loading each leaf on demand, with a query of 0.5 in every
// dimension. Only identity and score are returned, so that the results of two stores can be
// compared with ==.
std::vector<std::pair<index::DocVersionId, double>> vector_hits(StorageDb& db,
                                                                const SegmentRecord& record) {
  const auto reader = open_reader(db, record.segment);
  const vector::IvfProber prober(*channels::load_centroid_model(*reader, record.vector).value());
  const std::vector<float> query(SAMPLE_DIMENSION, 0.5F);
  const auto found = channels::probe_stored_ivf(
      *reader, record.vector, prober, {.query = query, .k = 10}, [&](uint32_t leaf) {
        return channels::load_ivf_leaf(*reader, record.vector, leaf, SAMPLE_DIMENSION);
      });
  std::vector<std::pair<index::DocVersionId, double>> hits;
  for (const auto& hit : found.value().hits) hits.emplace_back(hit.key.identity, hit.score);
  return hits;
}

// `db_` publishes and `other_` installs.
class Bundle : public SharedStorageTest {
 protected:
  // Both stores serve the whole suite, so a test must look at the slot of its own record and not
  // expect an empty store.
  static void SetUpTestSuite() {
    SharedStorageTest::SetUpTestSuite();
    other_directory_ = std::make_unique<base::TempDir>();
    other_ = open_storage(*other_directory_);
  }
  static void TearDownTestSuite() {
    // The store is closed before the directory under it is removed, and the base class goes last,
    // in reverse order of the set-up.
    other_.reset();
    other_directory_.reset();
    SharedStorageTest::TearDownTestSuite();
  }

  // Stores the segment with vectors, so the record has both optional channels. Tests that want the
  // base section alone call materialize_base instead.
  void seal(const index::IndexSegment& segment) {
    record_ =
        store_segment(*db_, "docs", cluster_, segment, {.vectors = indexed_sample_vectors(segment)})
            .value();
  }
  // Reads the bundle back from the bucket, so later steps work on what was really written. The
  // ASSERT leaves only this helper; the calling test goes on.
  void publish() {
    const auto published = encode_bundle(bucket_, *db_, record_);
    ASSERT_TRUE(published) << failure_of(published);
    digest_ = published->digest;
    bytes_ = fetch_bundle_bytes(bucket_, digest_).value();
    EXPECT_EQ(published->bytes_written, bytes_.size() + text_object().size());
  }
  void seal_and_publish(size_t doc_count) {
    seal(sample_segment(doc_count).index);
    publish();
  }
  const std::string& text_object() { return bucket_.objects.at(text_object_path(digest_)); }

  // Passes `bytes_` as an lvalue, so it stays intact and a test can install it several times.
  Result<InstallSummary> install(bool text_elided = false) {
    return hydrate_bundle(*other_, record_, digest_, bytes_, {}, text_elided);
  }
  // As a sender would who knows how bundles are named.
  Result<InstallSummary> install_renamed(std::string_view payload) {
    // The payload is named by its own hash, so a damaged one gets past the name check and reaches
    // the checks behind it.
    std::string object;
    put_frame_header(object, payload.size());
    object.append(payload);
    // The vector holds exactly these bytes. A read past the end leaves the allocation, whereas in
    // a string it would still find the terminator.
    const std::vector<char> exact(object.begin(), object.end());
    return hydrate_bundle(*other_, record_, bundle_digest(payload),
                          std::string_view(exact.data(), exact.size()));
  }
  std::string payload() const { return bytes_.substr(FRAME_HEADER_BYTES); }

  // Looks at the lanes, the base descriptor and the mapping, as a failed install could leave any
  // of them. value() comes first on the latter two, so a failed read doesn't pass for absence.
  void expect_not_installed() {
    EXPECT_EQ(slot_contents(*other_, record_.segment), SlotContents());
    EXPECT_FALSE(writer::read_base_descriptor(*other_, record_.segment).value());
    EXPECT_FALSE(read_bundle_mapping(*other_, record_.segment).value());
  }

  static inline std::unique_ptr<base::TempDir> other_directory_;
  static inline std::shared_ptr<StorageDb> other_;
  // New for each test, unlike `other_`, so what it contains was put there by the test itself.
  MemoryTier bucket_;
  SegmentRecord record_;
  base::ContentDigest digest_;
  std::string bytes_;
};

// Builds the expected object by hand instead of with the bundle writer, so a change of the format
// fails here even if writer and reader still agree with each other.
TEST_F(Bundle, HasTheBytesAndTheNameOfItsFormat) {
  const SampleSegment sample = sample_segment(3);
  record_ = materialize_base(*db_, "docs", cluster_, sample.base)->record;
  publish();

  std::string entries;
  uint32_t count = 0;
  for (uint8_t lane = 0; lane < BASE_LANES; ++lane) {
    for (const auto [suffix, value] : sample.base.lanes[lane]) {
      // An entry is the lane's byte, then suffix and value, each after a 4-byte length. A suffix
      // of 4 bytes with a value of 100 takes 1 + 4 + 4 + 4 + 100 = 113 bytes.
      base::put_u8(entries, lane);
      for (const std::string_view field : {suffix, value}) {
        base::put_be32(entries, static_cast<uint32_t>(field.size()));
        entries.append(field);
      }
      ++count;
    }
  }
  std::string record;
  region_manifest::encode_segment_record(record, record_);
  std::string expected;
  base::put_be32(expected, static_cast<uint32_t>(record.size()));
  expected += record;
  base::put_be32(expected, count);
  // The two zero bytes say that the impact and the vector section are absent. The base section has
  // a count but no such byte.
  expected += entries + std::string(2, '\0');
  // The explicit 8 keeps the zeros inside the literal; without it the string would end after four
  // characters. With the 8-byte length behind it the header has 16 bytes.
  std::string header("QXB2\0\0\0\1", 8);
  base::put_be64(header, expected.size());

  // The name covers a domain string and the payload. The header is left out.
  EXPECT_EQ(digest_, base::blake3("korvel.cas.bundle.v2" + expected));
  EXPECT_EQ(bucket_.objects.at("segments/v2/" + digest_.to_hex()), header + expected);
  EXPECT_TRUE(bucket_.objects.contains("segments/v2/" + digest_.to_hex() + ".text"));
  EXPECT_EQ(read_bundle_mapping(*db_, record_.segment).value(), digest_);
  ASSERT_TRUE(install());
  EXPECT_EQ(slot_contents(*other_, record_.segment), slot_contents(*db_, record_.segment));
}

// The parameter says whether the receiving store leaves out the texts.
class BundleByLocality : public Bundle, public ::testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(TextElided, BundleByLocality, ::testing::Bool());

TEST_P(BundleByLocality, GivesAnotherStoreTheSameSegment) {
  const bool text_elided = GetParam();
  std::vector<index::IndexDocument> documents = sample_segment(900).documents;
  // More than 65,535 bytes, so a length held in 16 bits anywhere on the way would show.
  documents[5].fields.set("abstract", std::string(70'000, 'a'));
  const auto segment = index::SegmentBuilder::build(documents, index::ANALYZER_VERSION_DEFAULT);
  seal(segment);
  publish();
  ASSERT_GT(bytes_.size(), 1 << 20);  // several pieces

  const auto installed = install(text_elided);
  ASSERT_TRUE(installed) << failure_of(installed);
  EXPECT_TRUE(installed->record == record_);
  EXPECT_EQ(read_bundle_mapping(*other_, record_.segment).value(), digest_);
  const SlotContents contents = slot_contents(*other_, record_.segment);
  for (const auto& [family, expected] : slot_contents(*db_, record_.segment)) {
    // Works in both directions: without texts these two families must differ from the publisher's,
    // and all others must be equal.
    const bool differs = text_elided && (family == "d_doc" || family == "s_pass");
    EXPECT_EQ(contents.at(family) != expected, differs) << family;
  }

  const auto texts = std::make_shared<PublishedTexts>(text_object());
  const auto reader = SegmentReader::open(*other_, record_.segment, texts).value();
  EXPECT_EQ(reader->text_elided(), text_elided);
  // The documents must come out complete in both cases; an elided copy gets its texts through
  // `texts`.
  for (uint32_t docno = 0; docno < segment.docs.size(); ++docno) {
    ASSERT_EQ(reader->document(docno).value(), segment.docs[docno]);
  }
  EXPECT_EQ(sparse_hits(*other_, record_), sparse_hits(*db_, record_));
  EXPECT_EQ(vector_hits(*other_, record_), vector_hits(*db_, record_));
  // Without this, two empty results would count as equal above.
  EXPECT_EQ(vector_hits(*other_, record_).size(), 10);

  const ServedBundle served = serve_bundle(*other_, record_).value();
  // A copy without texts can still be packed, but under another name, by which a caller can tell
  // that it must not be sent.
  EXPECT_EQ(served.digest != digest_, text_elided);
  EXPECT_EQ(served.bytes != bytes_, text_elided);
  MemoryTier elsewhere;
  EXPECT_THAT(failure_of(encode_bundle(elsewhere, *other_, record_)),
              HasSubstr(text_elided ? "text-elided (QX-145)" : "no failure"));
  // A full copy publishes the same objects under the same paths as the first store. An elided one
  // is refused before anything is written.
  EXPECT_TRUE(text_elided ? elsewhere.objects.empty() : elsewhere.objects == bucket_.objects);

  // A good copy stays as it is, whatever the setting says now.
  ASSERT_TRUE(install(!text_elided));
  // The second install asked for the opposite setting, and yet not a byte of the slot has changed.
  EXPECT_EQ(slot_contents(*other_, record_.segment), contents);
}

// A segment in the first format must pass through publishing and installing unconverted, and its
// texts must still be found. Document 69 is the last of the 70.
TEST_P(BundleByLocality, KeepsTheFormatOfOlderSegments) {
  const auto segment =
      index::SegmentBuilder::build(planner::sample_documents(70), index::ANALYZER_VERSION_DEFAULT);
  record_ =
      materialize_base(*db_, "docs", cluster_, in_first_format(prepare_sample(segment)))->record;
  publish();
  ASSERT_EQ(failure_of(install(GetParam())), "no failure");
  const auto texts = std::make_shared<PublishedTexts>(text_object());
  EXPECT_EQ(SegmentReader::open(*other_, record_.segment, texts).value()->document(69).value(),
            segment.docs[69]);
}

// Damages one key at a time in a different place and installs again. The slot must then equal the
// first good copy, which also means that keys which don't belong there are gone.
TEST_P(BundleByLocality, RepairsADamagedCopy) {
  seal_and_publish(80);
  ASSERT_TRUE(install(GetParam()));
  const SlotContents good = slot_contents(*other_, record_.segment);
  const keys::SegmentPrefix prefix(record_.segment);
  const ColumnFamilies& cf = other_->cf();
  const auto impact_key = keys::generation_term_key(prefix, record_.impact->digest, "stray");
  // Some of these overwrite an entry and some add one. Which s_pass key is hit depends on the
  // parameter: the text index for an elided copy, the min regions for a full one.
  const std::pair<peladb::ColumnFamilyRef, std::string> damaged[] = {
      {cf.d_doc, keys::document_key(prefix, 7)},
      {cf.t_post, keys::dictionary_key(prefix, "zzz")},
      {cf.t_stat, keys::head_key(prefix)},
      {cf.s_pass, keys::doc_metas_key(prefix)},
      {cf.s_pass, GetParam() ? keys::text_index_key(prefix) : keys::min_regions_key(prefix)},
      {cf.t_imp, impact_key},
      {cf.v_code, keys::generation_directory_key(prefix, record_.vector->digest)}};
  for (const auto& [family, key] : damaged) {
    ASSERT_TRUE(other_->write(family, key, "damage"));
    // Otherwise the install might still see the undamaged state, and the case would prove nothing.
    other_->await_visible_commits();
    const auto repaired = install(GetParam());
    ASSERT_TRUE(repaired) << failure_of(repaired);
    EXPECT_EQ(slot_contents(*other_, record_.segment), good);
    EXPECT_EQ(read_bundle_mapping(*other_, record_.segment).value(), digest_);
  }

  // Not from under a reader.
  auto reader = open_reader(*other_, record_.segment);
  ASSERT_TRUE(other_->remove(cf.d_doc, keys::document_key(prefix, 7)));
  other_->await_visible_commits();
  // A repair would replace entries that the open reader may still use, so it is refused as busy.
  // Once the reader is gone, the same call succeeds.
  EXPECT_TRUE(is_busy(install(GetParam()).error()));
  reader.reset();
  EXPECT_TRUE(install(GetParam()));
}

// Where it can't be read now, it may be readable again in a moment.
TEST_F(Bundle, KeepsACopyThatItCannotRead) {
  // A store of its own, since this test closes it and moves its files, which the shared ones must
  // not suffer.
  const base::TempDir directory;
  auto store = open_storage(directory);
  record_ = store_segment(*store, "docs", 1, sample_segment(300).index).value();
  // Publishing also writes the mapping into this store. It therefore counts as a copy already in
  // place, though nothing was ever installed.
  digest_ = encode_bundle(bucket_, *store, record_)->digest;
  bytes_ = fetch_bundle_bytes(bucket_, digest_).value();
  const SlotContents good = slot_contents(*store, record_.segment);
  for (const std::string_view lane : {"d_doc", "t_pos", "t_imp"}) {
    store.reset();  // and with it the open tables
    store = open_storage(directory);
    // Were it the file alone, that would count as damage.
    const std::filesystem::path tables = table_of_lane(directory.path(), lane).parent_path();
    // The whole directory is moved, so opening a table fails. It is moved back before the first
    // assertion, which could otherwise end the test with the files still away.
    std::filesystem::rename(tables, directory.file("away"));
    const auto refused = hydrate_bundle(*store, record_, digest_, bytes_);
    std::filesystem::rename(directory.file("away"), tables);
    ASSERT_FALSE(refused) << lane;
    // The kind of error matters: a failed read must be reported as such and not as corruption, and
    // the descriptor, the mapping and every lane must survive it.
    EXPECT_TRUE(refused.error().is<StorageError::Pela>()) << failure_of(refused);
    EXPECT_TRUE(writer::read_base_descriptor(*store, record_.segment).value()) << lane;
    EXPECT_EQ(read_bundle_mapping(*store, record_.segment).value(), digest_) << lane;
    EXPECT_EQ(slot_contents(*store, record_.segment), good) << lane;
  }
}

// All four install the same segment into the same slot, and each must report success, including
// those that find the work under way or already done.
TEST_F(Bundle, InstallsFromManyThreadsAtOnce) {
  seal_and_publish(80);
  {
    // The threads are joined at the end of this block, so the comparison below sees the finished
    // slot.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] { EXPECT_EQ(failure_of(install()), "no failure"); });
    }
  }
  EXPECT_EQ(slot_contents(*other_, record_.segment), slot_contents(*db_, record_.segment));
}

// Damages a tiny bundle in every position. The documents are kept short because each length and
// each byte costs at least one install.
TEST_F(Bundle, EveryTruncationAndRandomFlipsAreRefused) {
  std::vector<index::IndexDocument> documents = sample_segment(2).documents;
  documents[0].text = "# Pumps\n\nThe old pump.";
  documents[1].text = "A new pump.";
  seal(index::SegmentBuilder::build(documents, index::ANALYZER_VERSION_DEFAULT));
  publish();

  const std::string good = payload();
  // Every proper prefix under its own correct name, so the parser and the proofs have to refuse it
  // and not the hash.
  for (size_t length = 0; length < good.size(); ++length) {
    ASSERT_FALSE(install_renamed(good.substr(0, length))) << length;
  }
  // The same for the whole object under its real name, starting with lengths that don't even hold
  // the header.
  for (size_t length = 0; length < bytes_.size(); ++length) {
    const std::vector<char> exact(bytes_.data(), bytes_.data() + length);
    const std::string_view begin(exact.data(), length);
    ASSERT_FALSE(hydrate_bundle(*other_, record_, digest_, begin)) << length;
  }
  // The fixed seed makes a failure repeatable. In each byte one bit is flipped: the shift is 0 to
  // 7, and it binds tighter than the xor.
  std::mt19937 random(1);
  for (size_t at = 0; at < bytes_.size(); ++at) {
    std::string damaged = bytes_;
    damaged[at] = static_cast<char>(damaged[at] ^ 1 << random() % 8);
    ASSERT_FALSE(hydrate_bundle(*other_, record_, digest_, damaged)) << at;
    // A flip in the header doesn't change the payload, which would then be the good one and
    // install.
    if (at < FRAME_HEADER_BYTES) continue;
    ASSERT_FALSE(install_renamed(damaged.substr(FRAME_HEADER_BYTES))) << at;
  }
  expect_not_installed();
  // Shows that the refusals were due to the damage: the same path accepts the payload when it is
  // whole.
  EXPECT_TRUE(install_renamed(good));
}

// Each case breaks one thing and expects the message of the check meant for it, so a check that is
// lost or reached too late shows, even if another one still refuses the object.
TEST_F(Bundle, NamesWhatIsWrongWithAnObject) {
  seal_and_publish(5);
  const PackedLanes lanes = parse_bundle(bytes_, digest_)->lanes;
  // The parsed lanes are views into `bytes_`, so subtracting the pointers gives an offset. Without
  // the header's bytes it fits the payload.
  const auto begin_of = [&](size_t lane) {
    return static_cast<size_t>(lanes[lane].bytes.data() - bytes_.data()) - FRAME_HEADER_BYTES;
  };
  const auto end_of = [&](size_t lane) { return begin_of(lane) + lanes[lane].bytes.size(); };
  const auto changed = [](std::string bytes, size_t at, int flipped_bits) {
    bytes[at] = static_cast<char>(bytes[at] ^ flipped_bits);
    return bytes;
  };
  const std::string good = payload();

  // These keep the real name and fail at the frame or the hash. In the second change the version's
  // last byte goes from 1 to 1 ^ 3 = 2, as the message says.
  const std::pair<std::string, std::string> objects[] = {
      {bytes_.substr(0, 15), "frame shorter than its fixed header"},
      {changed(bytes_, 0, 1), "wrong magic"},
      {changed(bytes_, 7, 3), "segment format version 2, expected 1"},
      {bytes_ + "x", "frame length disagrees with the declared payload length"},
      {changed(bytes_, 99, 1), "content does not hash to the requested object name"}};
  for (const auto& [object, why] : objects) {
    EXPECT_THAT(failure_of(hydrate_bundle(*other_, record_, digest_, object)), HasSubstr(why));
  }

  // These are renamed, so the hash fits. Flipping bit 0 of byte 0 adds 16,777,216 to the record's
  // length, which runs past the end; bit 1 of byte 2 adds 512, which takes in bytes behind the
  // record. A presence tag of 1 becomes 1 ^ 3 = 2, which is neither absent nor present. Changing
  // the last byte of a lane leaves the structure valid, so only the proof against the record can
  // notice it.
  const std::pair<std::string, std::string> payloads[] = {
      {"", "region manifest truncated"},
      {changed(good, 0, 1), "embedded record is truncated"},
      {changed(good, 2, 2), "trailing bytes after the embedded record"},
      {changed(good, begin_of(0), 6), "entry names a lane its section does not declare"},
      {changed(good, begin_of(0), 1), "entries are not strictly ascending by (lane, suffix)"},
      {changed(good, begin_of(0) + 8, 1), "duplicate or misordered"},
      {changed(good, end_of(5), 3), "unknown impact-section presence tag"},
      {changed(good, end_of(IMPACT_LANE), 3), "unknown vector-section presence tag"},
      {good + "x", "trailing bytes after the bundle payload"},
      {good.substr(0, end_of(IMPACT_LANE)) + '\0', "section presence disagrees"},
      {changed(good, 9, 1), "embedded record differs from the expected record"},
      {changed(good, end_of(2) - 1, 1), "(t_pos): bundle lane root differs"},
      {changed(good, end_of(IMPACT_LANE) - 1, 1), "bundle impact generation differs"},
      {changed(good, end_of(VECTOR_LANE) - 1, 1), "bundle vector generation differs"}};
  for (const auto& [damaged, why] : payloads) {
    EXPECT_THAT(failure_of(install_renamed(damaged)), HasSubstr(why));
  }
  expect_not_installed();
}

// Publishing, serving and installing must refuse with the same reason, or a node could send out
// what its peers with equal limits can't take.
TEST_F(Bundle, IsNotWrittenIfAReaderWouldRefuseIt) {
  seal_and_publish(5);
  // The first two cases are the boundary: an object of exactly the limit passes, and one byte less
  // is refused. The size includes the frame header.
  const std::pair<DecodeLimits, std::string> cases[] = {
      {{.max_object_bytes = bytes_.size()}, "no failure"},
      {{.max_object_bytes = bytes_.size() - 1}, "object bytes is " + std::to_string(bytes_.size())},
      {{.max_elements = 20}, "section entries is "},
      {{.max_value_bytes = 100}, "value bytes is "},
      {{.max_string_bytes = 3}, "exceeding the decode limit 3"}};
  for (const auto& [limits, why] : cases) {
    MemoryTier bucket;
    EXPECT_THAT(failure_of(encode_bundle(bucket, *db_, record_, limits)), HasSubstr(why));
    // The bucket must be empty in exactly the refused cases.
    EXPECT_EQ(bucket.objects.empty(), why != "no failure");
    EXPECT_THAT(failure_of(serve_bundle(*db_, record_, limits)), HasSubstr(why));
    EXPECT_THAT(failure_of(hydrate_bundle(*other_, record_, digest_, bytes_, limits)),
                HasSubstr(why));
  }
  // Fetching checks the size too, so an object that is too large is refused even before it gets to
  // hydrate_bundle.
  EXPECT_THAT(failure_of(fetch_bundle_bytes(bucket_, digest_, cases[1].first)),
              HasSubstr(cases[1].second));
  EXPECT_TRUE(fetch_bundle_bytes(bucket_, {}).error().is<StorageError::Pela>());
}

TEST_F(Bundle, IsFetchedWholeAlsoInSeveralPieces) {
  std::string& object = bucket_.objects[bundle_object_path({})];
  // Five bytes over 64 MiB, so the end doesn't fall on a round size and a short last piece must be
  // fetched as well.
  object.resize((64 << 20) + 5);
  // The byte changes every 4,096 positions, so the content is compared and not just the length. It
  // need not be a valid bundle, since fetching doesn't parse it.
  for (size_t i = 0; i < object.size(); ++i) object[i] = static_cast<char>(i >> 12);
  EXPECT_TRUE(fetch_bundle_bytes(bucket_, {}) == object);
}

TEST_F(Bundle, IsFreedWhileItIsUnpackedByWhoHasNoMoreUseForIt) {
  std::vector<index::IndexDocument> documents = sample_segment(5).documents;
  // Adds 2 MiB of spaces to each of the five texts, so there is something substantial to free.
  for (index::IndexDocument& document : documents) document.text.append(2 << 20, ' ');
  seal(index::SegmentBuilder::build(documents, index::ANALYZER_VERSION_DEFAULT));
  publish();
  std::string given = bytes_;
  ASSERT_TRUE(hydrate_bundle(*other_, record_, digest_, std::move(given)));
  // Looks at the moved-from string on purpose: it must no longer hold the bundle, which shows that
  // its memory was given up.
  EXPECT_TRUE(given != bytes_);
  EXPECT_EQ(slot_contents(*other_, record_.segment), slot_contents(*db_, record_.segment));
}

// Each case but the last changes only a copy of the record; the last one changes the store. That
// one must stay at the end, because the removed document is not put back.
TEST_F(Bundle, IsNotWrittenUnlessTheStoreMatchesTheRecord) {
  seal(sample_segment(5).index);
  const auto failure = [&](const auto& change) {
    SegmentRecord record = record_;
    change(record);
    // Needed for the case that removes a document: the snapshot of encode_bundle must already see
    // the removal.
    db_->await_visible_commits();
    return failure_of(encode_bundle(bucket_, *db_, record));
  };
  EXPECT_THAT(failure([](auto& record) { record.format_version = 0; }), HasSubstr("legacy (v1)"));
  EXPECT_THAT(failure([](auto& record) { ++record.segment.segment; }), HasSubstr("physical slot"));
  // The lanes are intact, so their roots pass and the base digest is what fails. This happens in
  // prove_and_name, before the count is compared for the text object.
  EXPECT_THAT(failure([](auto& record) { ++record.doc_count; }), HasSubstr("base digest differs"));
  EXPECT_THAT(failure([](auto& record) { ++record.vector->bytes; }),
              HasSubstr("vector generation differs"));
  // Removes the last of the five documents, so the store is now what doesn't match, and the
  // message names the lane.
  EXPECT_THAT(failure([](auto& record) {
                EXPECT_TRUE(db_->remove(db_->cf().d_doc, keys::document_key(record.segment, 4)));
              }),
              HasSubstr("(d_doc): bundle lane root differs"));
  EXPECT_TRUE(bucket_.objects.empty());
  EXPECT_FALSE(read_bundle_mapping(*db_, record_.segment).value());
}

// Makes first one object and then the other unwritable, and checks how far encode_bundle got each
// time.
TEST_F(Bundle, IsMappedOnlyOnceBothObjectsAreWritten) {
  seal(sample_segment(5).index);
  // Serving gives the name without writing anything, so the paths are known before the first
  // attempt.
  digest_ = serve_bundle(*db_, record_)->digest;
  bucket_.unwritable_path = text_object_path(digest_);
  EXPECT_THAT(failure_of(encode_bundle(bucket_, *db_, record_)), HasSubstr("text object: "));
  EXPECT_TRUE(bucket_.objects.empty());
  // Now the text object can be written and the bundle can't. There must still be no mapping, as it
  // would promise a bundle that isn't there.
  bucket_.unwritable_path = bundle_object_path(digest_);
  EXPECT_THAT(failure_of(encode_bundle(bucket_, *db_, record_)), HasSubstr("cas write: "));
  EXPECT_FALSE(read_bundle_mapping(*db_, record_.segment).value());

  // A stored mapping of 5 bytes must be reported as an error, not taken for a digest or for no
  // mapping.
  ASSERT_TRUE(db_->write(db_->cf().m_meta, keys::bundle_mapping_key(record_.segment), "short"));
  EXPECT_THAT(failure_of(read_bundle_mapping(*db_, record_.segment)),
              HasSubstr("is not a 32-byte digest"));
}

// A sender can be wrong and consistent at once. All digests fit here, so only the check of the
// segment's own rules can refuse it, and what was written until then must be gone.
TEST_F(Bundle, ThatMatchesItsRecordButBreaksARuleIsNotKept) {
  SampleSegment sample = sample_segment(5);
  // Changed before prepare_sample, so the record and its digests are made from the wrong total and
  // publishing finds nothing to object to.
  ++sample.index.total_len;
  record_ = materialize_base(*db_, "docs", cluster_, prepare_sample(sample.index))->record;
  publish();
  EXPECT_TRUE(install().error().is<StorageError::CorruptSegment>());
  expect_not_installed();
}

TEST(DerivedPassLane, RefusesKeysOfNoKnownForm) {
  // The first byte of a suffix is its kind. The cases are a term of kind 0, no byte at all, kind 1
  // with one byte too few, and the right length with kind 2. The literals are split because digits
  // right after \1 would be read as part of the octal escape.
  const std::pair<std::string, std::string> cases[] = {
      {std::string("\0\xFF", 2), "t_post dictionary term: "},
      {"", "suffix is 0 bytes with kind None, expected 9 and 1"},
      {"\1"
       "1234567",
       "suffix is 8 bytes with kind Some(1), expected 9 and 1"},
      {"\2"
       "12345678",
       "suffix is 9 bytes with kind Some(2), expected 9 and 1"}};
  for (const auto& [suffix, why] : cases) {
    // The only entry there is, with nothing in the other inputs, so the refusal can come from its
    // key alone.
    LaneEntries postings;
    postings.add(suffix, "");
    EXPECT_THAT(failure_of(derive_pass_lane({}, {}, postings, SEGMENT_FORMAT_VERSION)),
                HasSubstr(why));
  }
}

}  // namespace
}  // namespace korvel::storage::cas
