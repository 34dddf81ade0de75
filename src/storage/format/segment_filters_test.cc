// The two filters of a segment, its primary-key map and the bitmaps of its field values.
#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hash.h"
#include "base/testing/temp_dir.h"
#include "storage/format/docno_bitmap.h"
#include "storage/format/primary_key_map.h"
#include "storage/format/segment_keys.h"
#include "storage/format/term_filter.h"
#include "storage/lanes/base_lanes.h"
#include "storage/lanes/field_bitmaps.h"
#include "storage/testing/damaged_values.h"

namespace korvel::storage {
namespace {

using std::string_literals::operator""s;

TEST(TermFilter, FindsEveryTermAndFewOthers) {
  std::vector<FilterHash> hashes;
  for (int i = 0; i < 10'000; ++i) hashes.push_back(term_hash("term" + std::to_string(i)));
  hashes.push_back(term_hash(""));
  // The repeated hash must not be counted again: 10,000 terms and the empty one make 10,001.
  hashes.push_back(hashes.front());
  const TermFilter filter = TermFilter::build(hashes);
  EXPECT_EQ(filter.term_count, 10'001u);
  for (const FilterHash& hash : hashes) EXPECT_TRUE(filter.may_contain(hash));
  int wrong = 0;
  for (int i = 0; i < 10'000; ++i) wrong += filter.may_contain("other" + std::to_string(i));
  // Allows fewer than 2 in 100 of the absent terms to pass. A filter may err this way, but never
  // by missing a term that was added.
  EXPECT_LT(wrong, 200);

  const TermFilter empty = TermFilter::build({});
  // Even without terms there are eight bytes of bits, all zero, so nothing can be found.
  EXPECT_EQ(empty.filter.bits(), std::string(8, '\0'));
  EXPECT_FALSE(empty.may_contain(""));
}

// Stored filters are asked by other builds, so the positions of the bits are fixed.
TEST(TermFilter, PlacesItsBitsByTheHashOfTheTerm) {
  // The term follows the domain directly, with no separator, and only the first 16 bytes of the
  // digest are used.
  const std::string digest(base::blake3("korvel.s_pass.term-presence.v1pump").view());
  const uint64_t first = base::load_be64(digest.data());
  const uint64_t step = base::load_be64(digest.data() + 8);
  std::string bits(8, '\0');
  for (uint64_t i = 0; i < 7; ++i) {
    // The top six of 64 bits choose among the 64 bits of the filter, and the sum may wrap. A
    // result of 13 sets bit 5 of byte 1.
    const uint64_t bit = (first + i * step) >> 58;
    bits[bit / 8] = static_cast<char>(bits[bit / 8] | 1 << bit % 8);
  }
  EXPECT_EQ(TermFilter::build({term_hash("pump")}).filter.bits(), bits);

  // A long term must hash like a short one, as the domain followed by the whole term.
  const std::string long_term(600, 'x');
  EXPECT_EQ(
      term_hash(long_term).first,
      base::load_be64(base::blake3("korvel.s_pass.term-presence.v1" + long_term).view().data()));
}

// The sizes come to ten bits an entry, rounded up to bytes: 7 entries need 70 bits, so 9 bytes.
// Eight bytes is the least and 32 MiB the most; the largest possible count shows that the
// calculation does not overflow on the way.
TEST(HashFilter, SizesFollowTheEntriesUpToWhatReadersAccept) {
  EXPECT_EQ(HashFilter(0).bits().size(), 8u);
  EXPECT_EQ(HashFilter(7).bits().size(), 9u);
  EXPECT_EQ(HashFilter(100).bits().size(), 125u);
  EXPECT_EQ(HashFilter(~uint64_t{0}).bits().size(), size_t{32} << 20);
}

TEST(PrimaryKeyMap, ListsTheDocumentsOfEachKeyInOneBucket) {
  std::vector<PrimaryKeyEntry> entries;
  // Gives 100 keys three documents each: key 7 has docnos 7, 107 and 207.
  for (uint32_t docno = 0; docno < 300; ++docno)
    entries.push_back({primary_key_hash("key" + std::to_string(docno % 100)), docno});
  // Reversed order and one repeated entry make build sort and remove; without the removal 301
  // entries would be listed below.
  std::ranges::reverse(entries);
  entries.push_back(entries.back());
  const PrimaryKeyMap map = PrimaryKeyMap::build(entries);
  EXPECT_EQ(map.filter().key_count, 100u);
  EXPECT_EQ(map.filter().bucket_count, 4u);
  EXPECT_EQ(map.filter().filter.bits().size(), 125u);
  size_t listed = 0;
  for (uint32_t bucket = 0; bucket < 4; ++bucket) listed += map.bucket(bucket).size();
  EXPECT_EQ(listed, 300u);
  for (uint32_t key = 0; key < 100; ++key) {
    const uint64_t hash = primary_key_hash("key" + std::to_string(key));
    ASSERT_TRUE(map.filter().may_contain(hash));
    EXPECT_EQ(docnos_of_key(map.bucket(map.filter().bucket_of(hash)), hash),
              (std::vector<uint32_t>{key, key + 100, key + 200}));
  }
  // A hash that the bucket does not list gives no documents rather than an error.
  EXPECT_EQ(docnos_of_key(map.bucket(0), 1), std::vector<uint32_t>());
  EXPECT_EQ(primary_key_hash("a"),
            base::load_be64(base::blake3("korvel.s_pass.pk-map.v1a").view().data()));

  const PrimaryKeyMap none = PrimaryKeyMap::build({});
  // A map of nothing has the filter of a default-constructed one, with its single, empty bucket.
  EXPECT_EQ(none.filter(), PrimaryKeyFilter{});
  EXPECT_TRUE(none.bucket(0).empty());
}

// Arrays, bitsets and what lies between them, in several containers.
std::vector<uint32_t> sample_docnos() {
  // A Roaring container spans 65,536 docnos and stays an array up to 4,096 entries. So the groups
  // are a sparse container, the fullest array, the smallest bitset, a full container and the
  // largest docno there is.
  std::vector<uint32_t> docnos = {0, 5, 65'535};
  for (uint32_t i = 0; i < 4'096; ++i) docnos.push_back((1 << 16) + i * 3);
  for (uint32_t i = 0; i < 4'097; ++i) docnos.push_back((2 << 16) + i * 5);
  for (uint32_t i = 0; i < 65'536; ++i) docnos.push_back((7 << 16) + i);
  docnos.push_back(~0u);
  return docnos;
}

std::string library_form(const Roaring& bitmap) {
  std::string bytes(bitmap.getSizeInBytes(), '\0');
  bitmap.write(bytes.data());
  return bytes;
}

TEST(DocnoBitmap, HasThePortableForm) {
  const std::vector<uint32_t> docnos = sample_docnos();
  // The prefixes end within or after a container: 3 takes the first one whole, 4,099 the second as
  // well.
  for (const size_t size : {size_t{0}, size_t{1}, size_t{3}, size_t{4'099}, docnos.size()}) {
    Roaring expected(size, docnos.data());
    std::string value;
    put_docno_bitmap(value, std::span(docnos).first(size));
    EXPECT_EQ(value, library_form(expected));
    const auto decoded = decode_docno_bitmap(value);
    ASSERT_TRUE(decoded);
    EXPECT_TRUE(*decoded == expected);

    // Run containers are a form that put_docno_bitmap did not produce above, but decoding must
    // accept them and find the same docnos.
    expected.runOptimize();
    const auto with_runs = decode_docno_bitmap(library_form(expected));
    ASSERT_TRUE(with_runs);
    EXPECT_TRUE(*with_runs == expected);
  }
}

// What passes must be safe to combine with other bitmaps.
TEST(DocnoBitmap, LetsNoDamagePass) {
  const Roaring other = Roaring::bitmapOf(4, 0, 5, 70'000, 140'000);
  // Tells whether the value was accepted. An accepted bitmap is also combined with another,
  // because damage inside a container may show only there: an intersection with four docnos cannot
  // have more than four, and a union cannot be smaller than either side.
  const auto decode = [&](std::string_view value) {
    const auto bitmap = decode_docno_bitmap(value);
    if (!bitmap) return false;
    EXPECT_LE((*bitmap & other).cardinality(), 4u);
    EXPECT_GE((*bitmap | other).cardinality(), bitmap->cardinality());
    return true;
  };
  const std::vector<uint32_t> small = {0, 5, 9, 65'535, 70'000, 70'001, 1 << 20};
  std::string value;
  put_docno_bitmap(value, small);
  decode_damaged(value, decode);

  Roaring runs;
  // The starts fall in containers 0, 1, 4 and 6, the first of them with two runs.
  for (const uint32_t start : {3u, 200u, 70'000u, 300'000u, 400'000u})
    runs.addRange(start, start + 50);
  runs.runOptimize();
  decode_damaged(library_form(runs), decode);

  // A bitset whose number of documents is wrong.
  std::vector<uint32_t> dense(5'000);
  // 5,000 docnos in one container are too many for an array, so the value ends with a bitset.
  for (uint32_t i = 0; i < dense.size(); ++i) dense[i] = i * 2;
  value.clear();
  put_docno_bitmap(value, dense);
  EXPECT_TRUE(decode(value));
  // Flips the bit of docno 65,528, which was not set. The bitset then holds 5,001 docnos while its
  // header still says 5,000.
  value.back() ^= 1;
  EXPECT_FALSE(decode(value));
  EXPECT_EQ(decode_docno_bitmap("").error().message(),
            "malformed value in f_bit: corrupt roaring bitmap");
}

index::FieldMap fields(std::initializer_list<std::pair<std::string, std::string>> pairs) {
  index::FieldMap map;
  for (const auto& [name, value] : pairs) map.set(name, value);
  return map;
}

TEST(FieldBitmaps, ListTheDocumentsOfEveryValueInKeyOrder) {
  FieldBitmaps bitmaps;
  std::map<std::string, std::vector<uint32_t>> expected;
  std::mt19937 random(3);
  for (uint32_t docno = 0; docno < 500; ++docno) {
    // Covers a field that differs in each document and one with an empty value that all of them
    // share.
    index::FieldMap document = fields({{"doc_id", std::to_string(docno)}, {"only", ""}});
    for (const char* name : {"a", "ab", "long name"}) {
      // Values share up to 13 characters and end in a byte from 0 to 3, so some are prefixes of
      // others and some contain a zero byte. Together with the names "a" and "ab" this tries the
      // order of the keys where it is easiest to get wrong.
      if (random() % 4 != 0)
        document.set(name, "common prefix"s.substr(0, random() % 14) + char(random() % 4));
    }
    for (const auto& [name, value] : document) {
      // The field "doc_id" must get no bitmaps; the primary-key map covers it.
      if (name != "doc_id") expected[name + '\0' + value].push_back(docno);
    }
    bitmaps.add_document(docno, document);
  }
  std::map<std::string, std::vector<uint32_t>> found;
  std::string last;
  ASSERT_TRUE(bitmaps.visit([&](std::string_view key, std::span<const uint32_t> docnos) {
    // Strict comparison also catches a key that is visited twice.
    EXPECT_LT(last, key);
    last = key;
    found[last].assign(docnos.begin(), docnos.end());
  }));
  EXPECT_EQ(found, expected);
  EXPECT_EQ(bitmaps.size(), expected.size());
}

TEST(FieldBitmaps, RefuseNamesThatWouldRunIntoTheValue) {
  FieldBitmaps bitmaps;
  // With the zero byte allowed, this field with value "c" would get the same key as a field "a"
  // with value "b\0c".
  bitmaps.add_document(0, fields({{"a\0b"s, "c"}}));
  const auto lane = field_bitmap_lane(bitmaps);
  ASSERT_FALSE(lane);
  EXPECT_EQ(lane.error().message(), "malformed value in f_bit: a field name contains a zero byte");
}

TEST(FieldBitmaps, AreReadBackByFieldAndValue) {
  const base::TempDir directory;
  const auto db = *StorageDb::open({.directory = directory.path()});
  const SegmentRef segment{"docs", 1, 2};

  FieldBitmaps bitmaps;
  // The zero byte at the end belongs to the value, so this is not the value "red".
  bitmaps.add_document(0, fields({{"colour", "red\0"s}}));
  bitmaps.add_document(7, fields({{"colour", "red\0"s}}));
  const LaneEntries lane = field_bitmap_lane(bitmaps).value();
  ASSERT_EQ(lane.size(), 2u);
  // Entries carry only the part of the key behind the segment's prefix, so the writer puts the
  // prefix in front.
  for (const LaneEntry entry : lane) {
    ASSERT_TRUE(db->write(db->cf().f_bit, keys::segment_prefix(segment).append(entry.key_suffix),
                          entry.value));
  }
  const auto red = read_field_bitmap(*db, segment, "colour", "red\0"s).value();
  ASSERT_TRUE(red);
  EXPECT_EQ(red->toString(), "{0,7}");
  EXPECT_FALSE(read_field_bitmap(*db, segment, "colour", "red").value());
  // Joined with a zero byte, this name and the empty value spell the very key stored for "colour"
  // and "red\0". The reader must not be misled into returning that bitmap.
  EXPECT_FALSE(read_field_bitmap(*db, segment, "colour\0red"s, "").value());
}

}  // namespace
}  // namespace korvel::storage
