/*
 * Installs sample segments in a store, reads them back through SegmentReader and compares the
 * answers with the in-memory index they were made from. The fixture shares one sample among its
 * tests, installs it for each and counts lane cache misses from there. Tests change records
 * through write() and remove(), which also evict the segment from the caches; a reader opened
 * earlier keeps its base, so a change to what the base holds needs a new reader to be seen. Damage
 * must come back as an error that names it, and streams report theirs through stream_status().
 */
#include "storage/read/segment_reader.h"

#include <algorithm>
#include <random>
#include <thread>

#include <gtest/gtest.h>

#include "planner/testing/search_oracle.h"
#include "storage/database/segment_markers.h"
#include "storage/format/bound_blocks.h"
#include "storage/format/pass_values.h"
#include "storage/install/slot_lanes.h"
#include "storage/read/segment_walk.h"
#include "storage/testing/sample_segment.h"

namespace korvel::storage {
namespace {

using index::StructureSpan;

// All reads through UnitReader, of every term and document.
void expect_same_unit(const index::UnitReader& stored, const index::UnitReader& expected) {
  ASSERT_EQ(stored.doc_count(), expected.doc_count());
  EXPECT_EQ(stored.analyzer_version(), expected.analyzer_version());
  const auto stats = stored.stats();
  EXPECT_EQ(stats.total_len, expected.stats().total_len);
  EXPECT_EQ(stats.sections, expected.stats().sections);

  std::vector<StructureSpan> buffer;
  // Runs one past the last docno on purpose: with 400 documents, both sides must also agree on
  // docno 400.
  for (uint32_t docno = 0; docno <= expected.doc_count(); ++docno) {
    ASSERT_EQ(stored.identity(docno), expected.identity(docno));
    ASSERT_EQ(stored.doc_len(docno), expected.doc_len(docno));
    ASSERT_EQ(stored.min_span_len(docno), expected.min_span_len(docno));
    const auto found = stored.spans_of(docno, buffer);
    ASSERT_TRUE(found) << found.error().message();
    std::vector<StructureSpan> none;
    const auto wanted = *expected.spans_of(docno, none);
    ASSERT_TRUE(std::ranges::equal(*found, wanted, [](const auto& a, const auto& b) {
      return a.kind == b.kind && a.level == b.level && a.heading == b.heading && a.body == b.body &&
             a.parent == b.parent;
    })) << docno;
  }

  std::vector<std::string> terms;
  ASSERT_TRUE(expected.visit_terms("", [&](std::string_view term) {
    terms.emplace_back(term);
    return true;
  }));
  std::vector<std::string> stored_terms;
  ASSERT_TRUE(stored.visit_terms("", [&](std::string_view term) {
    stored_terms.emplace_back(term);
    return true;
  }));
  EXPECT_EQ(stored_terms, terms);
  // In neither segment, so the reads below also compare what they say of an absent term.
  terms.push_back("unheard-of");

  const auto expect_same_stream = [](algebra::WindowStream& found, algebra::WindowStream& wanted,
                                     uint32_t step) {
    uint32_t doc = 0;
    do {
      doc = wanted.seek_doc(doc + step);
      // `wanted` starts from 0 and so first seeks `step`; `found` does the same if it stands at
      // NO_DOCUMENT before its first seek. Later both go on from the same document: at 12 with a
      // step of 3, both seek 15.
      ASSERT_EQ(found.seek_doc(found.doc() == algebra::NO_DOCUMENT ? step : found.doc() + step),
                doc);
      ASSERT_TRUE(std::ranges::equal(found.windows().starts, wanted.windows().starts));
    } while (doc != algebra::NO_DOCUMENT);
  };
  std::mt19937 random(1);
  for (const std::string& term : terms) {
    SCOPED_TRACE(term);
    ASSERT_EQ(*stored.doc_freq(term), *expected.doc_freq(term));
    ASSERT_EQ(*stored.docnos(term), *expected.docnos(term));

    const auto cursor = *stored.cursor(term);
    const auto wanted = *expected.cursor(term);
    // Mostly the next document, one time in four a leap: from document 20 the target is 21 or,
    // with the leap, 21 to 1020. A term without documents leaves the loop at once.
    for (uint32_t target = 0; wanted->doc() != index::NO_DOCUMENT;
         target = wanted->doc() + 1 + (random() % 4 == 0 ? random() % 1000 : 0)) {
      ASSERT_TRUE(cursor->seek(target) && wanted->seek(target));
      ASSERT_EQ(cursor->doc(), wanted->doc());
      ASSERT_EQ(cursor->freq(), wanted->freq());
      // About half of the documents leave their positions unread, so later positions must come
      // right though some before them were passed over.
      if (random() % 2 != 0) continue;
      const auto positions = cursor->positions();
      ASSERT_TRUE(positions) << positions.error().message();
      ASSERT_TRUE(std::ranges::equal(*positions, *wanted->positions()));
    }

    std::vector<uint32_t> positions;
    const uint32_t docno = random() % expected.doc_count();
    ASSERT_EQ(*stored.freq(term, docno), *expected.freq(term, docno));
    ASSERT_TRUE(std::ranges::equal(*stored.positions(term, docno, positions),
                                   *expected.positions(term, docno, positions)));
    expect_same_stream(**stored.position_stream(term), **expected.position_stream(term),
                       1 + random() % 3);
  }
  for (uint16_t kind = 0; kind < 4; ++kind) {
    for (const uint32_t step : {1, 50}) {
      expect_same_stream(**stored.structure_starts(kind), **expected.structure_starts(kind), step);
    }
  }
}

void expect_same_walks(const SegmentReader& reader, const index::PostingsMap& postings) {
  TermWalk terms(reader);
  DocumentFrequencyWalk frequencies(reader);
  for (size_t i = 0; i < postings.term_count(); ++i) {
    const auto term = terms.next();
    ASSERT_TRUE(term && *term);
    const auto wanted = postings.postings(i);
    ASSERT_EQ((*term)->term, postings.term(i));
    ASSERT_TRUE(std::ranges::equal((*term)->postings.docnos, wanted.docnos));
    ASSERT_TRUE(std::ranges::equal((*term)->postings.offsets, wanted.offsets));
    ASSERT_TRUE(std::ranges::equal((*term)->postings.positions, wanted.positions));
    const auto frequency = frequencies.next();
    ASSERT_TRUE(frequency && *frequency);
    ASSERT_EQ((*frequency)->term, postings.term(i));
    ASSERT_EQ((*frequency)->document_frequency, wanted.size());
  }
  // Asked twice, since the end must stay the end: neither an error nor a fresh start.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(terms.next().value().has_value(), false);
    EXPECT_EQ(frequencies.next().value().has_value(), false);
  }
}

// Sanitizers make each read ten times slower, and see in few documents what they see in many.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr size_t MANY_DOCUMENTS = 2'000;
#else
constexpr size_t MANY_DOCUMENTS = 10'000;
#endif

TEST(StoredSegment, ReadsLikeTheOneInMemoryAfterARestart) {
  const SampleSegment sample = sample_segment(MANY_DOCUMENTS);
  const base::TempDir directory;
  // The store opened here is closed at the end of this statement, so what is read below comes from
  // the files and not from memory the install filled.
  const SegmentRef segment = install(*open_storage(directory), sample.base);

  const auto db = open_storage(directory);
  const auto reader = open_reader(*db, segment);
  expect_same_unit(*reader, index::MemoryUnitReader(sample.index));
  // A stream that fails just ends, which can pass for a term without further matches. This tells
  // that none did.
  EXPECT_TRUE(reader->stream_status());
  expect_same_walks(*reader, sample.index.postings);
  EXPECT_EQ(reader->scan_documents().value(), sample.index.docs);
  const auto structures = reader->scan_structures().value();
  for (uint32_t docno = 0; docno < structures.size(); ++docno) {
    ASSERT_TRUE(std::ranges::equal(structures[docno], sample.index.structure.spans_of(docno)));
  }
}

TEST(StoredSegment, FindsWhatStandsInTheTexts) {
  const SampleSegment sample = sample_segment(150, 2);
  const base::TempDir directory;
  const auto db = open_storage(directory);
  const auto reader = open_reader(*db, install(*db, sample.base));
  planner::expect_searches_agree(*reader, sample.documents);
  EXPECT_TRUE(reader->stream_status());
}

class SegmentReaderTest : public SharedStorageTest {
 protected:
  static constexpr uint32_t DOCUMENTS = 400;

  std::unique_ptr<SegmentReader> reader() { return open_reader(*db_, segment_); }
  // Changes what the store holds behind everybody's back.
  void write(const peladb::ColumnFamilyRef& family, std::string_view key, std::string_view value) {
    // The next reader would otherwise be given what is already decoded of the segment and miss the
    // change. Readers still open keep their base.
    ASSERT_TRUE(db_->write(family, key, value));
    db_->evict_segment(segment_);
  }
  void remove(const peladb::ColumnFamilyRef& family, std::string_view key) {
    ASSERT_TRUE(db_->remove(family, key));
    db_->evict_segment(segment_);
  }
  std::string read(const peladb::ColumnFamilyRef& family, std::string_view key) {
    return db_->read(family, key).value().value();
  }
  // Terms are numbered by their place in the sorted list. A term the sample lacks would get the
  // place of its successor.
  uint32_t term_id(std::string_view term) const {
    return static_cast<uint32_t>(sample_.index.postings.lower_bound(term));
  }
  // Of this test.
  uint64_t misses() const { return db_->lane_cache().stats().misses - misses_before_; }

  static const SampleSegment& sample() {
    static const SampleSegment segment = sample_segment(DOCUMENTS);
    return segment;
  }

  // The order of these members matters: the install needs the sample, and the count of misses is
  // taken after it, so that misses() leaves out what the install caused.
  const SampleSegment& sample_ = sample();
  const SegmentRef segment_ = install(*db_, sample_.base, "docs", cluster_);
  const uint64_t misses_before_ = db_->lane_cache().stats().misses;
};

TEST_F(SegmentReaderTest, ReadsDocuments) {
  const auto reader = this->reader();
  const index::StoredDocument& document = sample_.index.docs[7];
  EXPECT_EQ(reader->document(7).value(), document);
  EXPECT_EQ(reader->document_fields(7).value(), document.fields);
  EXPECT_EQ(reader->document_text(7).value(), document.text);
  EXPECT_TRUE(std::ranges::equal(reader->labelled_sections(7).value(),
                                 sample_.index.structure.sections_of(7)));
  EXPECT_EQ(reader->docno_of_identity(document.identity), 7U);
  EXPECT_EQ(reader->docno_of_identity({9, 9}), std::nullopt);

  EXPECT_EQ(reader->document(DOCUMENTS).value(), std::nullopt);
  EXPECT_EQ(reader->document_fields(DOCUMENTS).value(), std::nullopt);
  EXPECT_EQ(reader->document_text(DOCUMENTS).value(), std::nullopt);
  EXPECT_TRUE(reader->labelled_sections(DOCUMENTS).value().empty());

  const auto missing = SegmentReader::open(*db_, {"docs", 31, 5});
  ASSERT_FALSE(missing);
  EXPECT_NE(missing.error().as<StorageError::SegmentNotFound>(), nullptr);
}

TEST_F(SegmentReaderTest, FindsDocumentsByKeyAndFieldValue) {
  const auto reader = this->reader();
  for (uint32_t docno = 0; docno < DOCUMENTS; ++docno) {
    const auto found =
        reader->lookup_primary_key(*sample_.index.docs[docno].fields.find(index::DOC_ID_FIELD));
    ASSERT_EQ(found.value(), std::vector{docno});
  }
  EXPECT_EQ(reader->lookup_primary_key("doc-unheard-of").value(), std::vector<uint32_t>());

  using Values = std::vector<SegmentReader::FieldValue>;
  const auto docnos = [&](const Values& values) {
    const Roaring found = reader->field_bitmap(values).value().value();
    return std::vector<uint32_t>(found.begin(), found.end());
  };
  std::vector<uint32_t> on_shelf;
  for (uint32_t docno = 0; docno < DOCUMENTS; ++docno) {
    if (*sample_.index.docs[docno].fields.find("shelf") == "3") on_shelf.push_back(docno);
  }
  EXPECT_EQ(docnos({{"shelf", "3"}}), on_shelf);
  // Needs at least six documents on the shelf. The volume narrows them to one, so both values must
  // have been applied.
  const std::string& volume = *sample_.index.docs[on_shelf[5]].fields.find("volume");
  EXPECT_EQ(docnos({{"shelf", "3"}, {"volume", volume}}), std::vector{on_shelf[5]});
  EXPECT_EQ(docnos({{"shelf", "3"}, {"volume", "unheard-of"}}), std::vector<uint32_t>());
  // Several values are joined by and: a document stands on one shelf, so no document matches two.
  EXPECT_EQ(docnos({{"shelf", "3"}, {"shelf", "4"}}), std::vector<uint32_t>());
  EXPECT_EQ(docnos({}), std::vector<uint32_t>());

  // Just this record goes, and the bitmaps themselves stay. Without it the reader must answer that
  // it can't tell, not that nothing matches.
  remove(db_->cf().f_bit, keys::segment_prefix(segment_));
  EXPECT_EQ(this->reader()->field_bitmap(Values{{"shelf", "3"}}).value(), std::nullopt);
}

// Filters and look-ups use docnos as indexes.
TEST_F(SegmentReaderTest, NamesDocumentsPastTheEnd) {
  std::string bitmap;
  // Docnos run from 0 to 399, so 400 is the first that doesn't exist. One such docno must fail the
  // whole look-up and not be dropped from the result.
  put_docno_bitmap(bitmap, std::vector<uint32_t>{3, DOCUMENTS});
  write(db_->cf().f_bit, keys::field_bitmap_key(segment_, "shelf", "3"), bitmap);
  const auto reader = this->reader();
  const auto found = reader->field_bitmap(std::vector<SegmentReader::FieldValue>{{"shelf", "3"}});
  ASSERT_FALSE(found);
  EXPECT_NE(found.error().as<StorageError::CorruptSegment>(), nullptr);

  const uint64_t hash = primary_key_hash("doc-1");
  // The false entry must lie in the bucket the look-up reads and carry the hash of the key, or it
  // would be passed over and the check of its docno not reached.
  const uint32_t bucket = reader->base().key_filter->bucket_of(hash);
  std::string entries;
  put_primary_key_bucket(entries, std::vector<PrimaryKeyEntry>{{hash, DOCUMENTS}});
  write(db_->cf().s_pass, keys::pk_bucket_key(segment_, bucket), entries);
  const auto documents = reader->lookup_primary_key("doc-1");
  ASSERT_FALSE(documents);
  EXPECT_NE(documents.error().as<StorageError::CorruptSegment>(), nullptr);
}

TEST_F(SegmentReaderTest, RebuildsDerivedRecords) {
  const SegmentBase complete = reader()->base();
  const auto& family = db_->cf().s_pass;
  const auto expect_same_base = [&] {
    const auto reader = this->reader();
    EXPECT_EQ(reader->base().identities, complete.identities);
    EXPECT_EQ(reader->base().lengths, complete.lengths);
    EXPECT_EQ(reader->base().min_regions, complete.min_regions);
    EXPECT_EQ(reader->base().sections, complete.sections);
  };
  // Of a segment with one document less.
  DocMetas metas;
  // Starts at 1, so it appends 399 entries for 400 documents: a record that is well formed but has
  // the wrong count must be set aside and built anew.
  for (uint32_t docno = 1; docno < DOCUMENTS; ++docno) metas.append({}, 1, {});
  std::string value;
  put_doc_metas(value, metas);
  write(family, keys::doc_metas_key(segment_), value);
  expect_same_base();

  for (const std::string& key :
       {keys::doc_metas_key(segment_), keys::min_regions_key(segment_), keys::head_key(segment_),
        keys::presence_filter_key(segment_), keys::pk_filter_key(segment_)}) {
    remove(family, key);
  }
  expect_same_base();
  const auto reader = this->reader();
  // Without its filter the key map can't be used, and the look-up says so with None. Terms do
  // without theirs: the dictionary answers, as the next two lines check.
  EXPECT_EQ(reader->lookup_primary_key("doc-1").value(), std::nullopt);
  EXPECT_EQ(reader->has_term("pump").value(), true);
  EXPECT_EQ(reader->has_term("unheard-of").value(), false);
}

class FixedText final : public TextSource {
 public:
  Result<std::string> text(const SegmentReader& segment, uint32_t docno) override {
    return segment.segment().to_path_string() + " " + std::to_string(docno);
  }
};

TEST_F(SegmentReaderTest, TakesElidedTextsFromTheirSource) {
  EXPECT_FALSE(this->reader()->text_elided());
  // The marker alone decides. The texts are still stored here, yet they must not be returned while
  // it is set.
  ASSERT_TRUE(writer::write_text_elided_marker(*db_, segment_));
  EXPECT_TRUE(this->reader()->text_elided());
  ASSERT_TRUE(writer::remove_text_elided_marker(*db_, segment_));
  EXPECT_FALSE(this->reader()->text_elided());
  ASSERT_TRUE(writer::write_text_elided_marker(*db_, segment_));
  const auto reader = this->reader();
  const auto text = reader->document_text(3);
  ASSERT_FALSE(text);
  EXPECT_NE(text.error().as<StorageError::TextElided>(), nullptr);
  EXPECT_EQ(text.error().as<StorageError::TextElided>()->docno, 3U);
  EXPECT_FALSE(reader->document(3));
  EXPECT_EQ(reader->document_text(DOCUMENTS).value(), std::nullopt);
  EXPECT_EQ(reader->document_fields(3).value(), sample_.index.docs[3].fields);

  const auto with_source = *SegmentReader::open(*db_, segment_, std::make_shared<FixedText>());
  const std::string expected = segment_.to_path_string() + " 3";
  EXPECT_EQ(with_source->document_text(3).value(), expected);
  EXPECT_EQ(with_source->document(3).value()->text, expected);
}

TEST_F(SegmentReaderTest, RemembersWhatItKnowsOfTerms) {
  const auto reader = this->reader();
  // Ruled out by the filter, without a look at the dictionary.
  EXPECT_EQ(reader->doc_freq("unheard-of").value(), 0U);
  EXPECT_EQ(misses(), 0U);
  const auto frequency = sample_.index.postings.doc_freq("pump");
  EXPECT_EQ(reader->doc_freq("pump").value(), frequency);
  // One miss for the dictionary and one for the document frequency; the bound blocks below make
  // the third.
  EXPECT_EQ(misses(), 2U);
  const auto blocks = reader->bound_blocks("pump").value();
  EXPECT_EQ(misses(), 3U);
  // A second reader finds the frequency, and the first one the blocks, without another miss: what
  // is learned is shared through the lane cache.
  EXPECT_EQ(this->reader()->doc_freq("pump").value(), frequency);
  EXPECT_EQ(reader->bound_blocks("pump").value(), blocks);
  EXPECT_EQ(misses(), 3U);

  // Built anew from the sample's postings, to tell that the blocks are right and not just the same
  // twice.
  BoundBlockBuilder builder(reader->base().lengths, reader->base().min_regions);
  EXPECT_EQ(blocks, builder.build(sample_.index.postings.postings("pump")));
}

TEST_F(SegmentReaderTest, LooksUpATermOnceThoughTheCacheIsFull) {
  const index::PostingsMap& postings = sample_.index.postings;
  for (uint32_t id = 0; id < 100; ++id) reader()->doc_freq(postings.term(id)).value();
  // It still takes in some.
  const uint64_t bytes = db_->lane_cache().stats().bytes;
  // A tenth more than is in use: room for some of the ten terms to come, while the others must go
  // to the reader's own list.
  db_->lane_cache().set_budget(bytes + bytes / 10);
  for (uint32_t id = 100; id < 110; ++id) {
    const auto reader = this->reader();
    for (int time = 0; time < 2; ++time) {
      EXPECT_EQ(reader->doc_freq(postings.term(id)).value(), postings.doc_freq(postings.term(id)));
      // Two misses a term: after term 100 the count is 2 * 101 = 202, and the second look-up must
      // leave it there.
      EXPECT_EQ(misses(), 2 * (id + 1));
    }
  }
  db_->lane_cache().set_budget(LaneCache::DEFAULT_BUDGET_BYTES);
}

TEST_F(SegmentReaderTest, SkipsFramesUnread) {
  // A word of nearly every document: four frames.
  const auto docnos = sample_.index.postings.docnos("the");
  ASSERT_GT(docnos.size(), 3U * POSTINGS_PER_FRAME);
  const auto reader = this->reader();
  const auto cursor = *reader->cursor("the");
  EXPECT_EQ(cursor->blocks_entered(), 1U);
  EXPECT_EQ(cursor->doc(), docnos[0]);
  // The word has at most 400 postings and fills more than three frames, so a frame holds at most
  // 133 and place 300 lies behind the first two. The count still rises by just one: a frame was
  // passed unread.
  EXPECT_EQ(cursor->freq_at(docnos[300]).value(), sample_.index.postings.freq("the", docnos[300]));
  EXPECT_EQ(cursor->blocks_entered(), 2U);
  // Back to 5: a cursor doesn't turn back, so it stays where freq_at() left it.
  ASSERT_TRUE(cursor->seek(5));
  EXPECT_EQ(cursor->doc(), docnos[300]);
  ASSERT_TRUE(cursor->seek(DOCUMENTS));
  EXPECT_EQ(cursor->doc(), index::NO_DOCUMENT);
  EXPECT_EQ(cursor->freq(), 0U);
  EXPECT_TRUE(cursor->positions()->empty());
  EXPECT_EQ(cursor->blocks_entered(), 2U);
}

TEST_F(SegmentReaderTest, ServesManyThreadsWhileCachesForget) {
  const auto reader = this->reader();
  const index::PostingsMap& postings = sample_.index.postings;
  std::vector<std::thread> threads;
  // Threads 0 and 2 take the even terms, 1 and 3 the odd ones, so from term 2 on each term is
  // looked up by two threads.
  for (size_t first = 0; first < 4; ++first) {
    threads.emplace_back([&, first] {
      for (size_t i = first; i < postings.term_count(); i += 2) {
        const std::string_view term = postings.term(i);
        ASSERT_EQ(reader->doc_freq(term).value(), postings.doc_freq(term));
        ASSERT_TRUE(std::ranges::equal(reader->docnos(term).value(), postings.docnos(term)));
      }
    });
  }
  // Evicts and reopens while the threads read. Their reader holds its own reference to the base,
  // so it must go on undisturbed.
  for (int i = 0; i < 20; ++i) {
    db_->evict_segment(segment_);
    EXPECT_EQ(this->reader()->doc_count(), DOCUMENTS);
  }
  for (std::thread& thread : threads) thread.join();
}

TEST_F(SegmentReaderTest, AWrongDocumentFrequencyDoesNotCutThePostingsShort) {
  const std::string key = keys::id_key(segment_, term_id("the"));
  const std::string sound = read(db_->cf().t_stat, key);
  std::string one_frame;
  // Exactly one full frame: a reader that trusted the number would stop at a frame's end and
  // notice nothing. The cursor must fail instead.
  base::put_be64(one_frame, POSTINGS_PER_FRAME);
  write(db_->cf().t_stat, key, one_frame);
  const auto reader = this->reader();
  const auto cursor = reader->cursor("the");
  ASSERT_FALSE(cursor);
  EXPECT_TRUE(cursor.error().message().contains("do not match its document frequency"));
  write(db_->cf().t_stat, key, sound);
}

// What is damaged and how it is called, by the cursor and by the walk over all terms.
TEST_F(SegmentReaderTest, NamesDamage) {
  const uint32_t the = term_id("the");
  const auto docnos = sample_.index.postings.docnos("the");
  // A frame and its positions are stored under the last docno of the frame, so this gives the keys
  // of the first one.
  const uint32_t last = docnos[POSTINGS_PER_FRAME - 1];
  const std::string frame_key = keys::frame_key(segment_, the, last);
  const std::string positions_key = keys::position_lane_key(segment_, the, last);
  const std::string frame = read(db_->cf().t_post, frame_key);
  const std::string positions = read(db_->cf().t_pos, positions_key);
  // Takes the value by copy, so each case starts from the sound record. Words are big-endian and
  // counted from 0: word 3 is bytes 12 to 15.
  const auto with_word = [](std::string value, size_t word, uint32_t number) {
    base::store_be32(value.data() + 4 * word, number);
    return value;
  };
  const uint32_t first_count = base::load_be32(positions.data() + 4);

  struct Case {
    const peladb::ColumnFamilyRef& family;
    const std::string& key;
    std::string value;  // empty: removed
    std::string_view cursor_error;
    std::string_view walk_error;
  };
  const auto& t_post = db_->cf().t_post;
  const auto& t_pos = db_->cf().t_pos;
  // In a frame the docno at place i is word 2 * i + 1, and its frequency is the word after it. So
  // word 3 set to docnos[0] repeats the first docno, word 2 is the first frequency, and word 2 *
  // POSTINGS_PER_FRAME - 1 is the last docno. In the positions, word 1 counts those of the first
  // document and word 2 is the first of them.
  const Case cases[] = {
      {t_post, frame_key, frame.substr(0, 100), "truncated", "truncated"},
      {t_post, frame_key, with_word(frame, 3, docnos[0]), "not strictly ascending",
       "not strictly ascending"},
      {t_post, frame_key, with_word(frame, 2, 0), "frame term frequency is zero",
       "frame term frequency is zero"},
      {t_post, frame_key, with_word(frame, 2 * POSTINGS_PER_FRAME - 1, DOCUMENTS),
       "frame docno beyond the document count", "frame docno beyond the document count"},
      {t_post, frame_key, "", "", "a posting frame has no position lane at the same key"},
      {t_pos, positions_key, "", "not found",
       "a posting frame has no position lane at the same key"},
      {t_pos, positions_key, positions + "x", "trailing bytes", "trailing bytes"},
      {t_pos, positions_key, with_word(positions, 1, first_count - 1),
       "position count does not match the frame's term frequency", "truncated"},
      {t_pos, positions_key, with_word(positions, 2, 1'000'000), "positions are not sorted", ""},
  };
  for (const Case& damage : cases) {
    SCOPED_TRACE(std::string(damage.cursor_error) + " / " + std::string(damage.walk_error));
    const std::string sound = read(damage.family, damage.key);
    damage.value.empty() ? remove(damage.family, damage.key)
                         : write(damage.family, damage.key, damage.value);

    // A new reader for each case, since a reader keeps its first failure.
    const auto reader = this->reader();
    const auto stream = *reader->position_stream("the");
    uint32_t found = 0;
    while (stream->seek_doc(found == 0 ? 0 : stream->doc() + 1) != algebra::NO_DOCUMENT) {
      // Reads the positions as well, or damage to them would go unnoticed.
      stream->windows();
      ++found;
    }
    // To the loop above a failure looks like the end of the postings; the status tells them apart.
    const auto status = reader->stream_status();
    if (!damage.cursor_error.empty()) {
      ASSERT_FALSE(status);
      EXPECT_EQ(status.error().kind(), index::IndexError::Kind::Backing);
      EXPECT_NE(status.error().message().find(damage.cursor_error), std::string::npos)
          << status.error().message();
    }

    if (!damage.walk_error.empty()) {
      TermWalk walk(*reader);
      auto term = walk.next();
      while (term && *term) term = walk.next();
      ASSERT_FALSE(term);
      EXPECT_NE(term.error().message().find(damage.walk_error), std::string::npos)
          << term.error().message();
      // After an error the walk is over and gives None; it doesn't go on with the next term.
      EXPECT_EQ(walk.next().value().has_value(), false);
    }
    write(damage.family, damage.key, sound);
  }
}

}  // namespace
}  // namespace korvel::storage
