/*
 * Pins down the stored form of ColumnFamilyConfig from both sides: the exact bytes that encode()
 * writes, and what decode() makes of whole, cut and altered bytes. Many cases start from CORE and
 * append sections or change single bytes in it. An expected byte string that has to be edited here
 * means that the stored format has changed.
 */
#include <string>

#include <gtest/gtest.h>

#include "base/bytes.h"
#include "base/hex.h"
#include "peladb/common/options.h"

namespace peladb {
namespace {

using korvel::base::hex_string;
using namespace std::string_literals;

// A default configuration needs no tagged section, so this is the bare core.
const std::string CORE = ColumnFamilyConfig().encode();

std::string le64(uint64_t value) {
  std::string out;
  korvel::base::put_le64(out, value);
  return out;
}

class HourScheme final : public PartitionFn {
 public:
  explicit HourScheme(const char* id) : id_(id) {}
  std::string debug_string() const override { return "HourScheme"; }
  size_t prefix_len(std::string_view) const override { return 1; }
  std::optional<std::string> partition_name(std::string_view) const override { return {}; }
  std::optional<std::string> scheme_id() const override {
    // A null id makes a scheme that can't be stored.
    return id_ != nullptr ? std::optional<std::string>(id_) : std::nullopt;
  }

 private:
  const char* id_;
};

TEST(OptionsEncodingTest, WritesExactBytes) {
  // The first byte is the length 6 of "memcmp". Numbers are little-endian, so the write buffer of
  // 64 MiB, 0x04000000, appears as 00000004 and four zero bytes.
  EXPECT_EQ(hex_string(CORE),
            "066d656d636d7000"
            "0000000400000000"
            "0a00000000000000"
            "0002000000000000"
            "017b14ae47e17a843f"
            "0400000014000000"
            "0000"
            "00f4010000000000"
            "0000"
            "0000000000000000"
            "0000000000000000"
            "000000");

  ColumnFamilyConfig config;
  config.data_block_size = 16384;
  EXPECT_EQ(config.encode(), CORE + "PELABLK1" + le64(16384));
  config.partition_fn = std::make_shared<HourScheme>("hour");
  EXPECT_EQ(config.encode(), CORE + "PELAPFN1\4hour" + "PELABLK1" + le64(16384));
  // Neither a scheme without an id nor the default block size leaves a trace in the bytes.
  config.partition_fn = std::make_shared<HourScheme>(nullptr);
  config.data_block_size = 4096;
  EXPECT_EQ(config.encode(), CORE);

  config.level_compression.assign(300, Compression::Zstd);
  const std::string encoded = config.encode();
  // 0x2D is 45, the number of codecs beyond the first 255. The three zeros are the rests of the
  // other lists, and the s suffix keeps them from ending the literal.
  EXPECT_TRUE(encoded.ends_with("PELAOVF1\x2D"s + std::string(45, '\3') + "\0\0\0"s));
  // The core grows by 255 codecs only, as CORE already has the count byte. Then come the tag with
  // 8 bytes, the count with 1, 45 codecs and 3 zero counts.
  EXPECT_EQ(encoded.size(), CORE.size() + 255 + 8 + 1 + 45 + 3);
}

TEST(OptionsEncodingTest, ReadsBackWhatItWrote) {
  ColumnFamilyConfig config;
  config.comparator = "reverse";
  config.compression = Compression::Lz4;
  config.write_buffer_size = 1;
  config.level_size_ratio = 2;
  config.value_log_threshold = 3;
  config.bloom_filter = false;
  config.bloom_fpr = 0.25;
  config.l0_compaction_trigger = 5;
  config.max_immutable_memtables = 6;
  config.btree_index = true;
  config.sync_mode = SyncMode::Interval;
  config.sync_interval = std::chrono::microseconds(2'500'001);
  config.level_compression = {Compression::None, Compression::Deflate};
  config.compaction_style = CompactionStyle::Fifo;
  config.fifo_max_bytes = 7;
  // 2^44 seconds are about 1.76e19 microseconds, too many for a signed 64-bit number but not for
  // an unsigned one.
  config.fifo_max_age = Duration(1ULL << 44, 0);
  // 256 is one more than the core can count, so each of these three lists leaves its last element
  // to the long-list section.
  for (int i = 0; i < 256; ++i) {
    config.prefix_compression.push_back({std::to_string(i), Compression::Snappy});
    config.partition_rules.push_back({std::to_string(i), std::to_string(2 * i)});
    config.tier_rules.push_back({std::to_string(i), "cold", std::chrono::hours(i)});
  }
  config.partition_fn = "hour";
  config.target_file_size = 8;
  config.l1_base_bytes = 9;
  config.soft_pending_compaction_bytes = 10;
  config.hard_pending_compaction_bytes = 0;
  config.data_block_size = 11;

  const std::string encoded = config.encode();
  const ColumnFamilyConfig decoded = ColumnFamilyConfig::decode(encoded);
  // Comparing the encodings covers every stored field, also those that have no check of their own
  // below.
  EXPECT_EQ(decoded.encode(), encoded);
  EXPECT_EQ(decoded.sync_interval, config.sync_interval);
  EXPECT_EQ(decoded.fifo_max_age, config.fifo_max_age);
  EXPECT_EQ(decoded.tier_rules, config.tier_rules);
  EXPECT_EQ(decoded.partition_fn, config.partition_fn);

  // Whatever is cut off keeps its default, and nothing behind the cut is made up.
  for (size_t length = 0; length <= encoded.size(); ++length) {
    const std::string_view cut = std::string_view(encoded).substr(0, length);
    EXPECT_LE(ColumnFamilyConfig::decode(cut).encode().size(), encoded.size());
  }
}

TEST(OptionsEncodingTest, ReadsLeniently) {
  const auto decoded = [](const std::string& bytes) { return ColumnFamilyConfig::decode(bytes); };
  EXPECT_EQ(decoded("").encode(), CORE);
  EXPECT_EQ(decoded("\7reverse").comparator, "reverse");
  // The single byte 0xFF is not valid UTF-8 and comes back as the replacement character.
  EXPECT_EQ(decoded("\1\xFF").comparator, "\uFFFD");

  std::string unknown_codec = CORE;
  // Byte 7 is the codec, behind the length and the six letters of "memcmp"; byte 8 is the lowest
  // of write_buffer_size. The buffer growing by exactly 1 shows that the unknown codec was skipped
  // as one byte.
  unknown_codec[7] = 9;
  unknown_codec[8] = 1;
  EXPECT_EQ(decoded(unknown_codec).compression, Compression::None);
  EXPECT_EQ(decoded(unknown_codec).write_buffer_size, (64 << 20) + 1);

  EXPECT_EQ(decoded(CORE + "PELABLK1" + le64(0)).data_block_size, 4096);
  EXPECT_EQ(decoded(CORE + "PELABLK1" + le64(7) + "rest").data_block_size, 7);
  // Sections are looked for in their order only.
  const std::string compaction = "PELACMP1" + le64(1) + le64(2) + le64(3) + le64(4);
  EXPECT_EQ(decoded(CORE + compaction).l1_base_bytes, 2);
  // Nothing looks for the compaction section once the block size has been read, so the default
  // stays.
  EXPECT_EQ(decoded(CORE + "PELABLK1" + le64(7) + compaction).l1_base_bytes, 256 << 20);
  // A cut section hides the ones behind it; a list in the core is read whole or not at all.
  EXPECT_EQ(decoded(CORE + "PELAPFN1\x7FPELABLK1" + le64(7)).data_block_size, 4096);
  EXPECT_TRUE(decoded(CORE.substr(0, CORE.size() - 20) + "\2\1\6").level_compression.empty());
}

}  // namespace
}  // namespace peladb
