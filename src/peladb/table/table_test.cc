/*
 * Checks sorted tables by writing them into a temporary directory and comparing what a reader
 * gives back with the versions that went in. Versions in table order go through write() into a key
 * file and, for long values, a value log beside it; open() then gives a fresh reader, whose point
 * reads and iterator must agree with the input. Tests of the stored layout, of damage and of older
 * tables look at the file bytes or replace them between those two calls. Every write() and open()
 * in a test shares one path, so a later write replaces the earlier table.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/file.h"
#include "base/hash.h"
#include "base/hex.h"
#include "base/testing/temp_dir.h"
#include "peladb/table/block_frame.h"
#include "peladb/table/table_entry.h"
#include "peladb/table/table_format.h"
#include "peladb/table/table_iterator.h"
#include "peladb/table/table_reader.h"
#include "peladb/table/table_writer.h"
#include "peladb/tier/local_tier.h"

namespace peladb {
namespace {

namespace base = korvel::base;

// A version of a key with bytes of its own.
struct Version {
  std::string key;
  uint64_t sequence = 1;
  std::string value = {};
  // Zero means that the version never expires. Any other value is the first instant at which a
  // read treats it as deleted.
  int64_t expiry = 0;
  bool tombstone = false;
  bool spare = false;

  // WriteRecord takes the value before the sequence, the other way round from this struct, so the
  // fields can't simply be passed on in order of declaration.
  WriteRecord record() const { return {key, value, sequence, expiry, tombstone, spare}; }
  friend bool operator==(const Version&, const Version&) = default;
};

// A new file each time: a mapping of the last one must not see the new bytes.
void write_file(const std::string& path, std::string_view bytes) {
  std::filesystem::remove(path);
  // The stream is a temporary that closes at the end of this statement, so its buffer has been
  // handed to the file system before a test opens the path. ASSERT_TRUE returns from this helper
  // only, not from the test that called it.
  ASSERT_TRUE(std::ofstream(path, std::ios::binary).write(bytes.data(), bytes.size()));
}

// GoogleTest builds a new fixture for each test, so no test sees the files of another. Within a
// test, write() has to come before open().
class TableTest : public testing::Test {
 protected:
  std::string path(std::string_view name = "1.klog") const { return dir_.file(name); }

  static TableWriterOptions options(std::string_view comparator = "memcmp") {
    TableWriterOptions options;
    options.comparator = comparator_by_name(comparator);
    return options;
  }

  // Versions have to come in the order of the comparator, and with the newest first among those of
  // one key. The checks are EXPECT because an ASSERT can't be used in a function that returns a
  // value; a failed finish() therefore gives an empty summary and the test goes on.
  TableSummary write(const std::vector<Version>& versions, TableWriterOptions options,
                     bool on_pool = false) {
    auto writer = TableWriter::create(path(), std::move(options));
    EXPECT_TRUE(writer);
    if (on_pool) (*writer)->compress_on_pool();
    for (const Version& version : versions) EXPECT_TRUE((*writer)->add(version.record()));
    auto summary = (*writer)->finish();
    EXPECT_TRUE(summary);
    return summary.value_or(TableSummary());
  }

  // The id is the same for every table, although tests rewrite the file under it. The block cache
  // knows blocks by that id, so each call makes a cache of its own; a shared one could answer with
  // blocks of the table that stood here before.
  Result<std::shared_ptr<const TableReader>> open(bool mmap,
                                                  std::string_view comparator = "memcmp") {
    return TableReader::open(
        {.id = 1,
         .klog_path = path(),
         .storage = std::make_shared<LocalStorage>(std::make_shared<OpenFileCache>(8), mmap),
         .comparator = comparator_by_name(comparator),
         .block_cache = std::make_shared<BlockCache>(1 << 20)});
  }

  base::TempDir dir_;
};

// Everything that an iterator yields from where it stands.
Result<std::vector<Version>> drain(TableIter& iterator) {
  std::vector<Version> versions;
  for (; iterator.valid(); iterator.next()) {
    const InternalEntry& entry = iterator.entry();
    // The key is copied because the entry belongs to the iterator and changes with next(). The
    // value stays empty here and is filled in below, which may take a read of the value log.
    Version version{std::string(entry.key), entry.sequence,    {},
                    entry.expiry,           entry.tombstone(), entry.spare()};
    if (auto read = iterator.append_value(version.value); !read) {
      return std::unexpected(read.error());
    }
    versions.push_back(std::move(version));
  }
  // An iterator also stops being valid when a read fails. Without this check, a table cut short by
  // an error would pass for a shorter table.
  if (iterator.status()) return std::unexpected(*iterator.status());
  return versions;
}

// Pins the encoding byte by byte, since files already written depend on it, and then decodes the
// same bytes again.
TEST(TableEntry, BytesAreFixed) {
  struct Case {
    std::string_view key, value;
    uint64_t sequence;
    int64_t expiry;
    bool tombstone;
    // When set, the entry stores this place in the value log instead of the value, and
    // value_length still gives the full length.
    std::optional<uint64_t> reference;
    std::string_view hex;
  };
  const std::string long_value(1000, 'v');
  // An entry is flags, key length, value length, sequence, the expiry if there is one, the key,
  // and then the value or its reference. In the second case flag 02 announces an expiry, and -1 is
  // stored as 01. In the third, sequence 300 takes two bytes, ac 02. In the last, length 1000 is
  // e8 07 and reference 4096 fills eight bytes, lowest first.
  for (const Case& c : std::vector<Case>{
           {"a", "bc", 7, 0, false, {}, "00010207616263"},
           {"a", "bc", 7, -1, false, {}, "0201020701616263"},
           {"a", "", 300, 0, true, {}, "010100ac0261"},
           {"a", long_value, 1, 0, false, 4096, "0401e80701610010000000000000"},
       }) {
    std::string bytes;
    encode_table_entry(bytes, {c.key, c.value, c.sequence, c.expiry, c.tombstone, false},
                       c.reference);
    EXPECT_EQ(base::hex_string(bytes), c.hex);

    TableEntry entry;
    const char* const end = bytes.data() + bytes.size();
    ASSERT_EQ(decode_table_entry(bytes.data(), end, entry), end);
    EXPECT_EQ(entry.key, c.key);
    EXPECT_EQ(entry.value_length, c.value.size());
    EXPECT_EQ(entry.expiry, c.expiry);
    // Every proper prefix has to be refused, down to the empty one, so that an entry cut off at
    // the end of a block is never taken for a shorter one.
    for (const char* cut = bytes.data(); cut != end; ++cut) {
      EXPECT_EQ(decode_table_entry(bytes.data(), cut, entry), nullptr);
    }
  }
}

TEST_F(TableTest, FilesHaveTheStoredLayout) {
  std::vector<Version> versions;
  // With one-byte keys, empty values and sequence 1, each entry takes five bytes: flags, two
  // lengths, the sequence and the key. Seventeen of them are just enough for a third restart
  // point.
  for (int i = 0; i < 17; ++i) versions.push_back({std::string(1, static_cast<char>('a' + i))});
  const TableSummary summary = write(versions, options());
  EXPECT_EQ(summary.first_key, "a");
  EXPECT_EQ(summary.last_key, "q");
  EXPECT_EQ(summary.entry_count, 17u);
  EXPECT_EQ(summary.value_log_size, 0u);
  EXPECT_FALSE(std::filesystem::exists(path("1.vlog")));

  const std::string file = *base::read_file(path());
  EXPECT_EQ(summary.key_file_size, file.size());
  EXPECT_TRUE(file.ends_with("1TSSPLEK"));
  // The flags start sixteen bytes before the end of the file. Only their lowest byte is compared
  // here.
  EXPECT_EQ(file[file.size() - 16], FLAG_BLOOM | FLAG_RESTARTS | FLAG_FRAMED_VALUES);

  // The first data block starts at offset 0, so the whole file can be handed over and the frame
  // itself tells where it ends. The restart offsets are 0, 8 * 5 = 40 (hex 28) and 16 * 5 = 80
  // (hex 50), each four bytes with the lowest first.
  const std::string block = decode_block_frame(file)->block;
  // Entries of five bytes, then the offsets of the first, ninth and seventeenth, and their number.
  EXPECT_EQ(base::hex_string(std::string_view(block).substr(17 * 5)),
            "00000000"
            "28000000"
            "50000000"
            "03000000");
}

// A value of 512 bytes is separated and one of 511 is not. The tombstone stays inline in spite of
// its 600 bytes, so the log holds just two values.
TEST_F(TableTest, LongValuesGoToTheValueLog) {
  // Random bytes don't compress, so this value has to be stored as it is even though the table
  // asks for Zstd. The fixed seed gives the same bytes on every run.
  const std::string noise = [] {
    std::mt19937 random(1);
    std::string bytes(600, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
  }();
  const std::vector<Version> versions = {
      {"inline", 1, std::string(511, 'x')},
      {"separated", 1, std::string(512, 'x')},
      {"tombstone", 1, std::string(600, 'x'), 0, true},
      {"unshrinkable", 1, noise},
  };
  TableWriterOptions zstd = options();
  zstd.compression = Compression::Zstd;
  const TableSummary summary = write(versions, zstd);

  const std::string log = *base::read_file(path("1.vlog"));
  EXPECT_EQ(summary.value_log_size, log.size());
  EXPECT_EQ(log[4], static_cast<char>(Compression::Zstd));
  // A frame in the log has a header of nine bytes: four bytes, the codec, and the stored length in
  // four more. Adding that length to the header's size gives the start of the second frame, which
  // has codec 0 and length 600 (hex 258). The comparison runs to the end of the log, so it also
  // shows that nothing follows.
  const size_t second = 9 + base::load_le32(log.data() + 5);
  EXPECT_EQ(log.substr(second + 4), std::string(1, '\0') + std::string("\x58\x02\0\0", 4) + noise);

  for (const bool mmap : {true, false}) {
    const auto table = *open(mmap);
    TableIter iterator(table);
    iterator.seek_to_first();
    EXPECT_EQ(drain(iterator), versions);
    std::string value = "kept";
    EXPECT_TRUE(table->get("separated", 1, 0, value)->found);
    EXPECT_EQ(value, versions[1].value);
    // A value that can't be read leaves the buffer as it was.
    TableAccess access;
    // The three reads fail for different reasons: the first starts one byte into a frame, the
    // second lies far outside the log, and the third asks for 511 bytes where 512 were written.
    EXPECT_FALSE(table->read_value_into(second + 1, 600, value, access));
    EXPECT_FALSE(table->read_value_into(1 << 30, 600, value, access));
    EXPECT_FALSE(table->read_value_into(0, 511, value, access));
    EXPECT_EQ(value, versions[1].value);
  }
}

// A block's separator may be shorter than its last key, as long as it sorts at or after that key
// and before the first key of the next block. From "abc" and "abe" it becomes "abd". From "abcd"
// and "abd", raising the c would give "abd", which is the next key itself, so the last key stays.
// Under int64 nothing is shortened, because a bytewise cut says nothing about that order.
TEST_F(TableTest, IndexKeysAreShortUpperBounds) {
  struct Case {
    std::string_view last, next, separator;
    std::string_view comparator = "memcmp";
  };
  for (const Case& c : std::vector<Case>{
           {"abc", "abe", "abd"},
           {"abcd", "abd", "abcd"},
           {"abcd", "abde", "abd"},
           {"ab", "abc", "ab"},
           {"a\xFF", "b", "a\xFF"},
           {"a\xFFz", "bc", "b"},
           {"abc", "abe", "abc", "int64"},
       }) {
    SCOPED_TRACE(testing::Message() << c.last << " | " << c.next << " by " << c.comparator);
    TableWriterOptions tiny_blocks = options(c.comparator);
    // A block is closed as soon as it reaches this size, so each entry gets a block of its own and
    // the two keys meet at a block boundary.
    tiny_blocks.block_size = 1;
    write({{std::string(c.last), 9}, {std::string(c.next), 8}}, tiny_blocks);
    const auto table = *open(true, c.comparator);
    ASSERT_EQ(table->index().size(), 2u);
    EXPECT_EQ(table->index()[0].separator, c.separator);
    // Newer versions sort first, so sequence 0 puts a shortened separator behind every possible
    // version of that key. An unshortened one keeps the sequence of the block's last entry, 9
    // here, since older versions of the same key could begin the next block.
    EXPECT_EQ(table->index()[0].sequence, c.separator == c.last ? 9u : 0u);
    EXPECT_EQ(table->index()[1].separator, c.next);
    EXPECT_EQ(table->index()[1].sequence, 8u);
    EXPECT_TRUE(table->find(c.last, 9, 0)->found);
    EXPECT_TRUE(table->find(c.next, 9, 0)->found);
  }
}

TEST_F(TableTest, BlocksHoldKeysOfOneCodec) {
  TableWriterOptions mixed = options();
  // The longest matching prefix decides: "ab1" matches both entries and gets Lz4, while "ac" falls
  // back to the one for "a".
  mixed.codec_overrides = {{"a", Compression::Zstd}, {"ab", Compression::Lz4}};
  const std::string value(400, 'x');
  std::vector<Version> versions;
  for (const char* key : {"a1", "a2", "ab1", "ab2", "ac", "b"}) versions.push_back({key, 1, value});
  write(versions, mixed);
  const auto table = *open(true);
  const std::string file = *base::read_file(path());
  std::string codecs;
  for (size_t i = 0; i < table->index().size(); ++i) {
    // The first byte of a block's frame is its codec. The result 3230 stands for Zstd with a1 and
    // a2, Lz4 with ab1 and ab2, Zstd again for ac, and no compression for b. A block thus ends
    // wherever the codec changes, however little it holds.
    codecs += static_cast<char>('0' + file[table->index()[i].block.offset]);
  }
  EXPECT_EQ(codecs, "3230");
  for (const Version& version : versions) EXPECT_EQ(table->find(version.key, 1, 0)->value, value);
}

TEST_F(TableTest, CompressingOnThePoolGivesTheSameBytes) {
  TableWriterOptions mixed = options();
  mixed.compression = Compression::Zstd;
  // Blocks of three codecs alternate in key order, so the pool has to put blocks back in their
  // order whatever time each one takes.
  mixed.codec_overrides = {{"15", Compression::None}, {"17", Compression::Lz4}};
  std::vector<Version> versions;
  for (int key = 10'000; key < 20'000; key += 2) {
    versions.push_back({std::to_string(key), 1, std::string(400, static_cast<char>(key))});
  }
  write(versions, mixed);
  const std::string expected = *base::read_file(path());
  write(versions, mixed, /*on_pool=*/true);
  // Compared inside EXPECT_TRUE because EXPECT_EQ would print both files in full when they differ.
  EXPECT_TRUE(*base::read_file(path()) == expected);
}

TEST_F(TableTest, EmptyTables) {
  for (const bool partitioned : {false, true}) {
    TableWriterOptions empty = options();
    empty.partitioned_index = partitioned;
    const TableSummary summary = write({}, empty);
    EXPECT_EQ(summary.entry_count, 0u);
    const auto table = *open(true);
    EXPECT_TRUE(table->index().empty());
    EXPECT_EQ(table->last_key(), "");
    EXPECT_FALSE(table->find("a", 1, 0)->found);
    TableIter iterator(table);
    iterator.seek_to_first();
    EXPECT_FALSE(iterator.valid());
    iterator.seek("a", 1);
    EXPECT_FALSE(iterator.valid());
    // Running off the end of an empty table is not an error, so the status has to stay unset after
    // both seeks.
    EXPECT_FALSE(iterator.status());
  }
}

TEST_F(TableTest, PartitionedIndexIsATreeOfBoundedNodes) {
  // One entry a block: 600 make three leaves under the root, 66,000 need another level.
  for (const auto& [entries, root_entries] : {std::pair(600, 3), std::pair(66000, 2)}) {
    TableWriterOptions tree = options();
    tree.block_size = 1;
    tree.partitioned_index = true;
    std::vector<Version> versions;
    for (int i = 0; i < entries; ++i) versions.push_back({std::to_string(100000 + i)});
    write(versions, tree);

    const std::string file = *base::read_file(path());
    const auto footer = *TableFooter::decode(std::string_view(file).substr(file.size() - 64));
    // The root is the last thing written before the 64-byte footer, and it is the only node that
    // the footer points at.
    EXPECT_EQ(footer.index_offset + footer.index_length, file.size() - 64);
    const std::string root = decode_block_frame(file.substr(footer.index_offset))->block;
    // The root begins with its kind, 0 for a node with children, then the length and bytes of the
    // table's first key, then its number of children.
    EXPECT_EQ(root.substr(0, 9), std::string("\0\x06"
                                             "100000",
                                             8) +
                                     static_cast<char>(root_entries));

    const auto table = *open(true);
    // The reader joins the leaves into one flat index, so it counts data blocks and not the nodes
    // of the tree.
    EXPECT_EQ(table->index().size(), versions.size());
    EXPECT_EQ(table->first_key(), versions.front().key);
    EXPECT_EQ(table->last_key(), versions.back().key);
    TableIter iterator(table);
    iterator.seek_to_first();
    EXPECT_EQ(drain(iterator), versions);
  }
}

// Random tables in every form, against a sorted list.
TEST_F(TableTest, ReadsAgreeWithAModel) {
  // The seed is new in each run. To repeat a failure, put the number from the trace in its place.
  const uint32_t seed = std::random_device{}();
  SCOPED_TRACE(testing::Message() << "seed " << seed);
  std::mt19937 random(seed);
  for (int round = 0; round < 60; ++round) {
    const char* const comparator = round % 5 == 4   ? "reverse"
                                   : round % 5 == 3 ? "case_insensitive"
                                                    : "memcmp";
    const auto order = comparator_by_name(comparator);
    // The order of entries in a table: by key as the comparator sees it, then from the highest
    // sequence down. A seek to a key and a sequence thereby lands on the newest version that is
    // not above that sequence.
    const auto is_before = [&](const Version& a, const Version& b) {
      const int difference = order->compare(a.key, b.key);
      return difference < 0 || (difference == 0 && a.sequence > b.sequence);
    };
    TableWriterOptions form = options(comparator);
    form.compression = static_cast<Compression>(random() % 6);
    form.block_size = 1 + random() % (round % 2 == 0 ? 500 : 8000);
    // Values are 0 to 59 bytes long, so this low threshold sends some of them to the value log and
    // leaves others inline.
    form.separation_threshold = 40;
    form.restart_interval = random() % 4 == 0 ? 0 : 8;
    form.partitioned_index = random() % 2 == 0;

    const auto random_key = [&] {
      std::string key = random() % 2 == 0 ? "a common beginning/" : "";
      // So few letters and such short lengths make keys repeat, which gives keys several versions
      // and lets many lookups hit. The letters in both cases matter to the case-insensitive order.
      for (size_t length = random() % 5; length != 0; --length) key += "abAB\xFF"[random() % 5];
      return key;
    };
    std::vector<Version> versions;
    for (int i = random() % 300; i >= 0; --i) {
      versions.push_back({random_key(), 1 + random() % 1000, std::string(random() % 60, 'v'),
                          random() % 4 == 0 ? 50 : 0, random() % 5 == 0, random() % 3 == 0});
    }
    std::ranges::sort(versions, is_before);
    // In a sorted list, a neighbour that is not strictly later is equal. Under the
    // case-insensitive order "ab" and "AB" with one sequence count as the same version, so the
    // comparison goes through is_before and not through the bytes.
    const auto repeated = std::ranges::unique(
        versions, [&](const Version& a, const Version& b) { return !is_before(a, b); });
    versions.erase(repeated.begin(), repeated.end());
    write(versions, form);

    for (const bool mmap : {true, false}) {
      const auto table = *open(mmap, comparator);
      EXPECT_EQ(table->entry_count(), versions.size());
      TableIter iterator(table);
      iterator.seek_to_first();
      ASSERT_EQ(drain(iterator), versions);
      for (int i = 0; i < 100; ++i) {
        // Stored sequences run from 1 to 1000 and targets from 0 to 1001, so some reads lie below
        // every version and some above. The largest sequence is tried as well.
        const Version target{random_key(), i % 10 == 0 ? UINT64_MAX : random() % 1002};
        const auto expected = std::ranges::lower_bound(versions, target, is_before);
        iterator.seek(target.key, target.sequence);
        ASSERT_EQ(drain(iterator), std::vector(expected, versions.end()));

        // Entries that expire do so at 50, so a time of 49 or 50 falls on either side of that
        // edge: at 50 the version already counts as deleted.
        const int64_t now = 49 + static_cast<int64_t>(random() % 2);
        const bool found =
            expected != versions.end() && order->compare(expected->key, target.key) == 0;
        // Checked in one direction only, since a bloom filter may say yes to a key that is absent
        // but must not say no to one that is there.
        ASSERT_TRUE(!found || table->may_contain(target.key));
        std::string value;
        const auto lookup = table->get(target.key, target.sequence, now, value);
        ASSERT_TRUE(lookup);
        ASSERT_EQ(lookup->found, found);
        if (!found) continue;
        ASSERT_EQ(lookup->sequence, expected->sequence);
        ASSERT_EQ(lookup->deleted,
                  expected->tombstone || (expected->expiry != 0 && now >= expected->expiry));
        ASSERT_EQ(value, lookup->deleted ? "" : expected->value);
      }
    }
  }
}

TEST_F(TableTest, ValuesOfOlderTablesHaveNoFrames) {
  const std::string value(600, 'x');
  write({{"a", 1, value}}, options());
  std::string file = *base::read_file(path());
  // Clearing this flag makes the reader expect the older form of the log, a checksum and then the
  // bare value. The key file needs no other change, because the footer has no checksum and the
  // only value still starts at offset 0.
  file[file.size() - 16] &= ~FLAG_FRAMED_VALUES;
  write_file(path(), file);
  std::string log;
  base::put_le32(log, base::crc32(value));
  log += value;
  write_file(path("1.vlog"), log);
  // Changes only the string in memory. The first loop still reads the intact log from disk, and
  // the damaged one is written after it.
  log.back() ^= 1;
  for (const bool mmap : {true, false}) {
    std::string read;
    ASSERT_TRUE((*open(mmap))->get("a", 1, 0, read));
    EXPECT_EQ(read, value);
  }
  write_file(path("1.vlog"), log);
  for (const bool mmap : {true, false}) {
    std::string read = "as before";
    TableAccess access;
    EXPECT_EQ((*open(mmap))->read_value_into(0, 600, read, access).error(), corrupt_table());
    EXPECT_EQ(read, "as before");
  }
}

// Whatever happens to the files, readers report an error or return what was written.
TEST_F(TableTest, DamagedFilesNeverReadAsOtherData) {
  std::vector<Version> versions;
  for (int i = 0; i < 40; ++i) {
    // Every seventh value is 60 bytes long and goes to the value log, the others stay inline, so
    // damage to either file can reach values.
    versions.push_back({"key" + std::to_string(100 + i), 5, std::string(i % 7 == 0 ? 60 : 9, 'v')});
  }
  TableWriterOptions small = options();
  small.block_size = 200;
  small.separation_threshold = 50;

  // A table that won't open is a valid outcome, and so is a read that reports an error. A read
  // that succeeds must give exactly the old data; a key reported as missing is as wrong as a
  // changed value, and the bloom filter must not deny a key either.
  const auto expect_sound = [&](bool mmap) {
    const auto table = open(mmap);
    if (!table) return;
    TableIter iterator(*table);
    iterator.seek_to_first();
    const auto read = drain(iterator);
    ASSERT_TRUE(!read || *read == versions);
    for (const Version& version : versions) {
      std::string value;
      const auto lookup = (*table)->get(version.key, 9, 0, value);
      ASSERT_TRUE(!lookup || (lookup->found && value == version.value));
      ASSERT_TRUE((*table)->may_contain(version.key));
    }
  };

  const uint32_t seed = std::random_device{}();
  SCOPED_TRACE(testing::Message() << "seed " << seed);
  std::mt19937 random(seed);
  for (const Compression codec : {Compression::None, Compression::Lz4}) {
    small.compression = codec;
    // Ties the index form to the codec, so that two passes cover both the flat and the partitioned
    // index.
    small.partitioned_index = codec == Compression::Lz4;
    write(versions, small);
    for (const char* name : {"1.klog", "1.vlog"}) {
      const std::string intact = *base::read_file(path(name));
      const auto check = [&](std::string_view damaged, bool mmap) {
        write_file(path(name), damaged);
        expect_sound(mmap);
      };
      for (size_t length = 0; length < intact.size(); ++length) {
        SCOPED_TRACE(testing::Message() << name << " cut to " << length);
        check(std::string_view(intact).substr(0, length), length % 2 == 0);
        // A failed ASSERT leaves only the lambda it stands in. Without this check the loop would
        // go on and report the same failure thousands of times.
        if (HasFatalFailure()) return;
      }
      for (int round = 0; round < 1500; ++round) {
        std::string damaged = intact;
        // The footer has no checksum: it gets a good share.
        const size_t at = round % 4 == 0
                              ? intact.size() - 1 - random() % std::min<size_t>(64, intact.size())
                              : random() % intact.size();
        // Flips exactly one bit, so the byte is sure to differ from the intact one.
        damaged[at] ^= static_cast<char>(1 << random() % 8);
        SCOPED_TRACE(testing::Message() << name << " changed at " << at << " of " << intact.size());
        check(damaged, round % 2 == 0);
        if (HasFatalFailure()) return;
      }
      // Puts the file back, so that the next one is damaged beside an intact partner.
      write_file(path(name), intact);
    }
  }
}

// Damage that checksums can't show, because whoever wrote it computed them.
TEST_F(TableTest, RefusesAnIndexThatDoesNotHoldTogether) {
  const std::string one_key(
      "\x01"
      "a",
      2);
  const auto varint = [](uint64_t value) {
    std::string bytes;
    base::put_varint(bytes, value);
    return bytes;
  };
  struct Case {
    std::string_view what;
    uint8_t flags;
    std::string index;
  };
  // Each index sits in a well-formed frame at offset 0, so only the checks on its contents can
  // refuse it. The huge numbers test the arithmetic of those checks: UINT64_MAX + 32 wraps around
  // to 31, which would seem to lie inside the file if offset and length were simply added.
  for (const Case& c : std::vector<Case>{
           {"nothing", 0, ""},
           {"no entry count", 0, one_key},
           {"more entries than bytes", 0, one_key + varint(UINT64_MAX)},
           {"a key longer than the index", 0, one_key + "\x01" + varint(UINT64_MAX) + "aaaa"},
           {"a block outside the file", 0,
            one_key + "\x01" + one_key + "\x01" + varint(1 << 20) + "\x20"},
           {"a block that wraps around", 0,
            one_key + "\x01" + one_key + "\x01" + varint(UINT64_MAX) + "\x20"},
           {"a block shorter than its header", 0, one_key + "\x01" + one_key + "\x01\x01\x01"},
           {"a node of an unknown kind", FLAG_PARTITIONED_INDEX, "\x02" + one_key},
           // The frame begins at 0 and is 13 + 9 bytes long.
           {"a node that is its own child", FLAG_PARTITIONED_INDEX,
            std::string("\0\x01"
                        "a\x01\x01"
                        "a\0\x16\0",
                        9)},
       }) {
    SCOPED_TRACE(c.what);
    std::string file;
    ASSERT_TRUE(encode_block_frame(file, Compression::None, c.index));
    TableFooter footer;
    footer.index_length = file.size();
    footer.flags = c.flags;
    file += footer.encode();
    write_file(path(), file);
    for (const bool mmap : {true, false}) {
      const auto table = open(mmap);
      ASSERT_FALSE(table);
      EXPECT_EQ(table.error(), corrupt_table());
    }
  }
  // One byte less than a footer, so there is nothing to decode.
  write_file(path(), std::string(63, '\0'));
  EXPECT_EQ(open(true).error(), corrupt_table());
}

TEST_F(TableTest, ManyThreadsReadOneTable) {
  std::vector<Version> versions;
  for (int i = 0; i < 2000; ++i) {
    versions.push_back({std::to_string(10000 + i), 1, std::string(i % 100, 'v')});
  }
  // Without compression the threads read blocks in place from the mapping; with Lz4 they meet in
  // the block cache. All start at the first key of a newly opened table, so they are likely to
  // reach blocks that none has read yet at the same time.
  for (const Compression codec : {Compression::None, Compression::Lz4}) {
    TableWriterOptions small = options();
    small.block_size = 512;
    small.separation_threshold = 50;
    small.compression = codec;
    write(versions, small);
    const auto table = *open(true);
    // Declared after the table, so it is destroyed first: each jthread joins there, and no thread
    // outlives the reader it uses by reference.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread) {
      threads.emplace_back([&versions, &table] {
        std::string value;
        for (const Version& version : versions) {
          EXPECT_TRUE(table->get(version.key, 1, 0, value)->found);
          EXPECT_EQ(value, version.value);
        }
      });
    }
  }
}

}  // namespace
}  // namespace peladb
