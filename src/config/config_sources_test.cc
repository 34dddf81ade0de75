/*
 * Follows settings from YAML text and environment variables to their resolved values, then tests
 * the getters and printers that read the result. The flattening tests look only at pairs of key
 * and text; most later ones go through resolved(), which returns either a described setting or an
 * error message, so that one table can hold both outcomes as exact strings.
 */
#include "config/config_sources.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "base/testing/test_environment.h"
#include "config/flatten_yaml.h"

namespace korvel::config {
namespace {

using base::TestEnvironment;

// What `key` resolves to from a file with `yaml` and the environment, or the error's message.
std::string resolved(std::string_view yaml, std::string_view key) {
  auto sources = ConfigSources().with_yaml(yaml, "korvel.yaml");
  if (!sources) return sources.error().message();
  // The real environment is read as well, so a setting variable present in the test run can change
  // a result. The key matters only on success; cases that expect an error can leave it empty.
  const auto settings = std::move(*sources).with_env().resolve();
  return settings ? settings->describe(key) : settings.error().message();
}

TEST(ConfigSources, FlattensYaml) {
  // Pairs keep the order of the text, duplicates included, since resolve() lets the last one win.
  // Nulls vanish, so that the default holds, while a quoted 'null' or '' is text. Unquoted numbers
  // take one form: 0x1F gives 31, -0b101 gives -5, 1e3 gives 1000.0. 18446744073709551616 is 2^64,
  // one past the largest u64, and stays as written. A list gives empty text, which leaves the
  // refusal to resolve().
  const struct {
    std::string_view yaml;
    std::vector<ConfigSources::Entry> expected;
  } CASES[] = {
      {"", {}},
      {"# only a comment\n---\n...\n", {}},
      {"5", {{"", "5"}}},
      {"storage:\n  gc: {apply: TRUE}\n  compression: lz4\nstorage.compression: none\n",
       {{"storage.gc.apply", "true"},
        {"storage.compression", "lz4"},
        {"storage.compression", "none"}}},
      {"a: ~\nb: NULL\nc:\nd: ''\ne: 'null'\n", {{"d", ""}, {"e", "null"}}},
      {"a: {b, c: 1}\n? d\ne: ~\nf:\n", {{"a.c", "1"}}},
      {"a: yes\nb: \"True\"\nc: False\n", {{"a", "yes"}, {"b", "True"}, {"c", "false"}}},
      {"a: 0x1F\nb: -0b101\nc: +0o17\nd: 007\ne: -0\nf: 18446744073709551616\ng: 0x\n",
       {{"a", "31"},
        {"b", "-5"},
        {"c", "15"},
        {"d", "7"},
        {"e", "0"},
        {"f", "18446744073709551616"},
        {"g", "0x"}}},
      {"a: 1e3\nb: -.INF\nc: .nan\nd: inf\ne: 1.10\nf: 127.0.0.1:50051\ng: .\n",
       {{"a", "1000.0"},
        {"b", "-.inf"},
        {"c", ".nan"},
        {"d", "inf"},
        {"e", "1.1"},
        {"f", "127.0.0.1:50051"},
        {"g", "."}}},
      {"a: [1, 2]\nb: !mine x\nc: !!str 5\nd: !mine {e: 1}\n",
       {{"a", ""}, {"b", ""}, {"c", "5"}, {"d", ""}}},
      {"1: {true: x}\n? [k]\n: v\n", {{"1.true", "x"}, {"", "v"}}},
      {"a: &limits {x: 1}\nb: *limits\n", {{"a.x", "1"}, {"b.x", "1"}}},
  };
  for (const auto& test : CASES) {
    const auto entries = flatten_yaml(test.yaml);
    ASSERT_TRUE(entries) << test.yaml << ": " << entries.error();
    EXPECT_EQ(*entries, test.expected) << test.yaml;
  }
}

TEST(ConfigSources, RefusesTextThatIsNotOneDocument) {
  // Two chains of aliases that are short as text but grow when expanded. In doubling each map
  // names the previous one twice, so a39 would hold 2^39 values; in nesting each map holds the
  // previous one once, so a199 would be 200 maps deep.
  std::string doubling = "a0: &a0 {x: 1}\n";
  std::string nesting = doubling;
  for (int i = 1; i < 200; ++i) {
    nesting += fmt::format("a{}: &a{} {{x: *a{} }}\n", i, i, i - 1);
    if (i < 40) doubling += fmt::format("a{}: &a{} {{l: *a{} , r: *a{} }}\n", i, i, i - 1, i - 1);
  }
  const std::string CASES[] = {
      "a: 1\n---\nb: 2\n",
      "a: 1\n---\n",
      "a: [1\n",
      "a: b: c\n",
      "a: &x {b: *x }\n",
      "a: *unknown\n",
      "a: !!int abc\n",
      "a: 1\n\x04"
      "b: 2\n",
      "a: 1\n  b: 2\n",
      "a: 1\n- b\n",
      "a: 1\nlog.level:debug\n",
      "write:\n  x: 1\n  seal_workers",
      "a: \"b\nc: 1\n",
      "a: 'b\n\n",
      "a: \"",
      doubling,
      nesting,
  };
  for (const std::string& yaml : CASES) EXPECT_FALSE(flatten_yaml(yaml)) << yaml.substr(0, 80);
  EXPECT_EQ(resolved("a: 1\n---\nb: 2\n", ""),
            "config file korvel.yaml: more than one document at line 2 column 1");
}

TEST(ConfigSources, ReadsFiles) {
  const base::TempDir directory;
  const std::string path = directory.file("korvel.yaml");
  EXPECT_EQ(ConfigSources().with_file(path).error().message(),
            "config file " + path + ": No such file or directory (os error 2)");
  // The byte 0xff occurs in no valid UTF-8 text, so the file is refused before its YAML is parsed.
  ASSERT_TRUE(base::replace_file(path, "a: \xff"));
  EXPECT_EQ(ConfigSources().with_file(path).error().message(),
            "config file " + path + ": stream did not contain valid UTF-8");
  ASSERT_TRUE(base::replace_file(path, "log: {level: warn}"));
  auto sources = ConfigSources().with_file(path);
  ASSERT_TRUE(sources);
  EXPECT_EQ(std::move(*sources).resolve()->describe("log.level"), "log.level=warn (file)");
}

TEST(ConfigSources, ResolvesFileValues) {
  // A null leaves the default and its source in place, whereas writing 2, which equals the
  // default, still changes the source to file. A list reaches the u64 parser as empty text, hence
  // nothing after "got". 18446744073709551615 is 2^64 - 1, the largest u64. In the last case
  // query.peers is named although it comes second in the file, because resolve() walks its own map
  // when it looks for features that are not built.
  const struct {
    std::string_view yaml;
    std::string_view key;
    std::string_view expected;
  } CASES[] = {
      {"", "write.seal_workers", "write.seal_workers=2 (default)"},
      {"write.seal_workers: ~", "write.seal_workers", "write.seal_workers=2 (default)"},
      {"write.seal_workers: 2", "write.seal_workers", "write.seal_workers=2 (file)"},
      {"write.seal_workers: [1, 2]", "", "setting write.seal_workers expects u64, got "},
      {"merge.enabled: True", "merge.enabled", "merge.enabled=true (file)"},
      {"merge.enabled: yes", "merge.enabled", "merge.enabled=true (file)"},
      {"storage.compression: lz4\nstorage.compression: none", "storage.compression",
       "storage.compression=none (file)"},
      {"storage.compression: Zstd", "",
       R"(setting storage.compression: not one of ["none", "lz4fast", "lz4", "snappy", "zstd", )"
       R"("flate"], got Zstd)"},
      {"storage.max_open_reader_bytes: 18446744073709551615", "storage.max_open_reader_bytes",
       "storage.max_open_reader_bytes=18446744073709551615 (file)"},
      {"write.seal_concurrency: 0", "",
       "setting write.seal_concurrency: must be in [1, 64], got 0"},
      {"Log.level: info", "", "unknown setting Log.level (from yaml); not in the catalog"},
      {"5", "", "unknown setting  (from yaml); not in the catalog"},
      {"tier.cold.root: x\nquery.peers: y", "",
       "setting query.peers (from file) is catalogued but governs nothing yet — the feature it "
       "configures is not built. Remove it rather than rely on it; it is listed in "
       "korvel_config::UNIMPLEMENTED with the subsystem that has to land first."},
  };
  for (const auto& test : CASES)
    EXPECT_EQ(resolved(test.yaml, test.key), test.expected) << test.yaml;
}

TEST(ConfigSources, DerivesKeysFromVariables) {
  EXPECT_EQ(env_key("KORVEL_COORDINATION__KUBERNETES__API_SERVER"),
            "coordination.kubernetes.api_server");
  EXPECT_EQ(env_key("KORVEL_log__level"), "log.level");
  EXPECT_EQ(env_key("KORVEL_A___B"), "a._b");
  EXPECT_EQ(env_key("HOME"), std::nullopt);
  EXPECT_TRUE(is_setting_var("KORVEL_LOG__LEVEL"));
  EXPECT_FALSE(is_setting_var("KORVEL_LEASE_BACKEND"));
  EXPECT_FALSE(is_setting_var("korvel_LOG__LEVEL"));
}

TEST(ConfigSources, EnvironmentWinsOverTheFile) {
  // KORVEL_LOG_LEVEL lacks the double underscore, so the file's warn stays. True is refused here
  // though the file accepts it: flatten_yaml turns an unquoted True into true, while environment
  // text is parsed as it stands.
  const struct {
    const char* name;
    const char* value;
    std::string_view expected;
  } CASES[] = {
      {"KORVEL_LOG__LEVEL", "debug", "log.level=debug (env)"},
      {"KORVEL_LOG_LEVEL", "debug", "log.level=warn (file)"},
      {"KORVEL_LOG__LEVEL", "DEBUG",
       R"(setting log.level: not one of ["error", "warn", "info", "debug", "trace"], got DEBUG)"},
      {"KORVEL_MERGE__ENABLED", "True", "setting merge.enabled expects bool, got True"},
      {"KORVEL_STORAGE__NOPE", "1", "unknown setting storage.nope (from env); not in the catalog"},
      {"KORVEL_SERVER__DATA_DIR", "/d\xff", "setting server.data_dir expects string, got /d\uFFFD"},
  };
  for (const auto& test : CASES) {
    // Must last for one pass only: if the first case's debug stayed set, the second would not see
    // warn.
    const TestEnvironment variable({{test.name, test.value}});
    EXPECT_EQ(resolved("log.level: warn", "log.level"), test.expected) << test.name;
  }
  // Even a value of false is refused, since supplying one at all is what counts.
  const TestEnvironment variable({{"KORVEL_TIER__COLD__ENABLED", "false"}});
  EXPECT_TRUE(resolved("", "").starts_with("setting tier.cold.enabled (from env) is catalogued"));
}

TEST(ConfigSources, CommandLineWinsOverAll) {
  const TestEnvironment variable({{"KORVEL_LOG__LEVEL", "debug"}});
  auto sources = ConfigSources().with_env();
  // A command-line value must have the setting's own kind: log.level takes an EnumWord, and the
  // same word as a plain string is refused below.
  sources.cli.emplace_back("log.level", EnumWord{"trace"});
  EXPECT_EQ(std::move(sources).resolve()->describe("log.level"), "log.level=trace (cli)");

  // resolve() has consumed the object, so it is filled afresh, this time without the environment.
  sources = {};
  sources.cli.emplace_back("log.level", std::string("trace"));
  EXPECT_FALSE(std::move(sources).resolve());
}

TEST(Settings, GettersAnswerOnlyForTheirType) {
  // Without with_env() the variables of the test run play no part, so these are the bare defaults.
  const Settings settings = *ConfigSources().resolve();
  EXPECT_EQ(settings.iter().size(), 88u);
  // get_str answers for a word from a fixed list as well as for free text. A setting of another
  // type and an unknown key both give nullopt.
  EXPECT_EQ(settings.get_str("storage.compression"), "zstd");
  EXPECT_EQ(settings.get_str("server.listen_addr"), "127.0.0.1:50051");
  EXPECT_EQ(settings.get_str("write.seal_threshold"), std::nullopt);
  EXPECT_EQ(settings.get_u64("write.seal_threshold"), 256u);
  EXPECT_EQ(settings.get_u64("storage.compression"), std::nullopt);
  EXPECT_EQ(settings.get_bool("merge.enabled"), false);
  EXPECT_EQ(settings.get_bool("write.seal_threshold"), std::nullopt);
  EXPECT_EQ(settings.get_bool("storage.nope"), std::nullopt);

  const std::string_view keys[] = {"server.advertise_addr", "storage.nope"};
  EXPECT_EQ(settings.describe_keys(keys),
            "server.advertise_addr= (default); storage.nope=<not a catalog key>");
  EXPECT_EQ(settings.describe_keys({}), "");
}

TEST(Settings, EnvLineNeverShowsTheSecret) {
  EXPECT_EQ(env_line("KORVEL_S3_SECRET"), "KORVEL_S3_SECRET=<unset>");
  // Set but empty still counts as set, unlike the case above.
  const TestEnvironment secret({{"KORVEL_S3_SECRET", ""}});
  EXPECT_EQ(env_line("KORVEL_S3_SECRET"), "KORVEL_S3_SECRET=<set, redacted>");
  // Credentials before the host are hidden, but an @ in the path is not taken for their end, so
  // the second case stays whole. A password that itself holds an @ or a slash must still disappear
  // completely.
  const std::pair<const char*, const char*> endpoints[] = {
      {"", ""},
      {"http://host:9000/a@b", "http://host:9000/a@b"},
      {"http://key:p@ss@host:9000/", "http://<redacted>@host:9000/"},
      {"key:pass@host", "<redacted>@host"},
      {"http://key:p/ss@host/", "http://<redacted>@host/"},
  };
  for (const auto& [value, shown] : endpoints) {
    const TestEnvironment endpoint({{"KORVEL_S3_ENDPOINT", value}});
    EXPECT_EQ(env_line("KORVEL_S3_ENDPOINT"), std::string("KORVEL_S3_ENDPOINT=") + shown);
  }
  // A value that is not UTF-8 is reported as if the variable were unset.
  const TestEnvironment damaged({{"KORVEL_S3_BUCKET", "\xff"}});
  EXPECT_EQ(env_line("KORVEL_S3_BUCKET"), "KORVEL_S3_BUCKET=<unset>");
}

}  // namespace
}  // namespace korvel::config
