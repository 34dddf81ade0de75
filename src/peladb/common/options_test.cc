/*
 * Checks the rules by which configuration values are interpreted: codec names, validation
 * messages, codecs by level, partition lookup and the limits of Duration. Most tests build a small
 * configuration or scheme in place and compare the answers with literal values; none opens a
 * database. The validation messages are compared as whole texts, so rewording one in validate()
 * means changing it here as well.
 */
#include "peladb/common/options.h"

#include <gtest/gtest.h>

namespace peladb {
namespace {

TEST(Compression, IsNamedInAnyCase) {
  const std::pair<std::string_view, std::optional<Compression>> cases[] = {
      {"none", Compression::None},
      {"Snappy", Compression::Snappy},
      {"lz4", Compression::Lz4},
      {"ZSTD", Compression::Zstd},
      {"Lz4_Fast", Compression::Lz4Fast},
      {"lz4fast", Compression::Lz4Fast},
      {"deflate", Compression::Deflate},
      {"Flate", Compression::Deflate},
      {"lz4-fast", std::nullopt},
      {"gzip", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [name, compression] : cases)
    EXPECT_EQ(parse_compression(name), compression) << name;
}

TEST(ColumnFamilyConfig, NamesWhatMakesItUnusable) {
  // Applies one change to a default configuration, which is valid, so a message can only come from
  // that change. Empty text means that validate() found nothing.
  const auto message = [](auto change) {
    ColumnFamilyConfig config;
    change(config);
    return config.validate().value_or("");
  };
  using Config = ColumnFamilyConfig;
  EXPECT_EQ(message([](Config&) {}), "");
  EXPECT_EQ(message([](Config& c) {
              // The twins need not be neighbours, and "ab" does not clash with "a" although it
              // starts with it. The line break in the second name must come out escaped.
              c.partition_rules = {{"a", "x"}, {"ab", "y"}, {"a", "z\n"}};
            }),
            "duplicate partition prefix \"a\" (rules \"x\" and \"z\\n\")");
  EXPECT_EQ(message([](Config& c) {
              // 0xFF is not valid UTF-8, so the message shows the replacement character, whose
              // three bytes are ef bf bd.
              c.tier_rules = {{"\xff", "t", {}}, {"\xff", "u", {}}};
            }),
            "duplicate tier prefix \"\xef\xbf\xbd\" (tiers \"t\" and \"u\")");
  EXPECT_EQ(message([](Config& c) {
              // Only the prefixes have to differ: a name may repeat, and an empty prefix is
              // allowed.
              c.partition_rules = {{"a", "x"}, {"ab", "x"}, {"", "x"}};
            }),
            "");
  EXPECT_EQ(message([](Config& c) { c.target_file_size = 0; }),
            "target_file_size must be non-zero");
  EXPECT_EQ(message([](Config& c) { c.data_block_size = 0; }), "data_block_size must be non-zero");
  EXPECT_EQ(message([](Config& c) { c.l1_base_bytes = 0; }), "l1_base_bytes must be non-zero");

  const auto limits = [&](uint64_t soft, uint64_t hard) {
    return message([=](Config& c) {
      c.soft_pending_compaction_bytes = soft;
      c.hard_pending_compaction_bytes = hard;
    });
  };
  // In this case and the next, one limit is zero and thus off, so the order of the two doesn't
  // matter.
  EXPECT_EQ(limits(0, 1), "");
  EXPECT_EQ(limits(5, 0), "");
  EXPECT_EQ(limits(5, 5), "");
  EXPECT_EQ(limits(5, 4),
            "soft_pending_compaction_bytes (5) exceeds hard_pending_compaction_bytes (4)");
}

TEST(ColumnFamilyConfig, TakesTheLastCodecForAllDeeperLevels) {
  ColumnFamilyConfig config;
  config.compression = Compression::Snappy;
  // Without a list by level, the family's own codec holds at any level.
  EXPECT_EQ(config.compression_at(3), Compression::Snappy);
  config.level_compression = {Compression::None, Compression::Lz4, Compression::Zstd};
  EXPECT_EQ(config.compression_at(0), Compression::None);
  EXPECT_EQ(config.compression_at(2), Compression::Zstd);
  // Index 9 lies behind the last one, 2, and is cut back to it.
  EXPECT_EQ(config.compression_at(9), Compression::Zstd);
}

TEST(PartitionScheme, PicksTheLongestRuleAndTheLastOfEquals) {
  // The key "abc" fits both "a" and "ab" and must take the longer. The two rules for "b" would
  // fail validate(), but a scheme built directly accepts them and lets the later one win.
  const PartitionScheme scheme({{"a", "A"}, {"ab", "AB"}, {"b", "first"}, {"b", "last"}});
  const struct {
    std::string_view key;
    std::optional<std::string> name;
    std::optional<std::string_view> prefix;
  } cases[] = {
      {"abc", "AB", "ab"},
      {"ax", "A", "a"},
      {"b", "last", "b"},
      {"x", std::nullopt, std::nullopt},
      {"", std::nullopt, std::nullopt},
  };
  // Name and prefix are checked for the same key because they must come from the same rule. The
  // empty key finds none here, as no rule has an empty prefix.
  for (const auto& expected : cases) {
    EXPECT_EQ(scheme.partition_name(expected.key), expected.name) << expected.key;
    EXPECT_EQ(scheme.partition_prefix(expected.key), expected.prefix) << expected.key;
  }
}

TEST(PartitionScheme, BoundsTheDerivedPrefixByTheKey) {
  struct FourBytes : PartitionFn {
    std::string debug_string() const override { return "FourBytes"; }
    // Claims four bytes even for shorter keys, which the interface allows.
    size_t prefix_len(std::string_view) const override { return 4; }
    std::optional<std::string> partition_name(std::string_view key) const override {
      if (key.size() < 4) return std::nullopt;
      return std::string(key.substr(0, 4));
    }
    std::optional<std::string> scheme_id() const override { return "four"; }
  };
  const PartitionScheme scheme(std::make_shared<const FourBytes>());
  EXPECT_EQ(scheme.partition_prefix("abcdef"), "abcd");
  // The prefix is cut to the whole key, while the name below is none: a key can have a prefix
  // without belonging to a partition.
  EXPECT_EQ(scheme.partition_prefix("ab"), "ab");
  EXPECT_EQ(scheme.partition_name("ab"), std::nullopt);
}

TEST(Duration, KeepsWhatConfigurationsStore) {
  EXPECT_EQ(Duration(std::chrono::milliseconds(1500)), Duration(1, 500'000'000));
  // Negative durations become zero.
  EXPECT_TRUE(Duration(std::chrono::seconds(-1)).is_zero());
  EXPECT_EQ(Duration::from_micros(UINT64_MAX).to_micros(), UINT64_MAX);
  // The largest microsecond count survives the way back to microseconds, but in nanoseconds it
  // would overflow, so to_nanos() stops at INT64_MAX.
  EXPECT_EQ(Duration::from_micros(UINT64_MAX).to_nanos(), INT64_MAX);
  // The 999 nanoseconds are cut off, not rounded up to a microsecond.
  EXPECT_EQ(Duration(2, 999).to_micros(), 2'000'000U);
}

}  // namespace
}  // namespace peladb
