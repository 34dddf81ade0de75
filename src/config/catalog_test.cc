/*
 * Holds the catalog to its own rules and to the example configuration kept with the sources.
 * Entries are first checked one by one; then the generated example text is compared with the
 * checked-in file, and finally uncommented and sent through ConfigSources, so that catalog,
 * example, parser and resolver have to agree.
 */
#include "config/catalog.h"

#include <set>

#include <gtest/gtest.h>
#include <sched.h>

#include "base/file.h"
#include "config/config_sources.h"
#include "config/example_file.h"

namespace korvel::config {
namespace {

// Both sizes are pinned, so adding or removing a setting means changing them here, and the 88 also
// in the Settings tests. A duplicate key shows as a failed insert.
TEST(Catalog, IsConsistent) {
  ASSERT_EQ(catalog().size(), 88u);
  std::set<std::string_view> keys;
  for (const CatalogEntry& entry : catalog()) {
    EXPECT_TRUE(keys.insert(entry.key).second) << entry.key;
    EXPECT_EQ(kind_of(entry.default_value), entry.kind) << entry.key;
    EXPECT_FALSE(entry.help.empty()) << entry.key;
    // 0 seals at once stands for a number that the node works out.
    EXPECT_EQ(check(entry.constraint, entry.default_value).has_value(),
              entry.key != "write.seal_concurrency")
        << entry.key;
  }
  EXPECT_EQ(UNIMPLEMENTED.size(), 28u);
  for (const std::string_view key : UNIMPLEMENTED) EXPECT_TRUE(keys.contains(key)) << key;
}

// The expected value follows the affinity mask of the process, not the machine's CPU count:
// confined to 3 CPUs, the default must be 6.
TEST(Catalog, AllowsTwoSegmentsForEachUsableCpu) {
  cpu_set_t cpus;
  ASSERT_EQ(sched_getaffinity(0, sizeof cpus, &cpus), 0);
  EXPECT_EQ(find_entry("merge.max_segments")->default_value,
            SettingValue(uint64_t{2} * CPU_COUNT(&cpus)));
}

// After a change of the catalog, KORVEL_UPDATE_EXAMPLE=1 writes the file anew.
TEST(Catalog, MatchesTheExampleFile) {
  const std::string path = KORVEL_SOURCE_DIR "/config/korvel.example.yaml";
  if (std::getenv("KORVEL_UPDATE_EXAMPLE") != nullptr) {
    ASSERT_TRUE(base::replace_file(path, example_file()));
  }
  const auto file = base::read_file(path);
  ASSERT_TRUE(file) << file.error().message();
  EXPECT_TRUE(*file == example_file()) << path << " is out of date; run this test with "
                                       << "KORVEL_UPDATE_EXAMPLE=1";
}

TEST(Catalog, ExampleLinesAreValidOnceUncommented) {
  std::string uncommented;
  size_t count = 0;
  const std::string text = example_file();
  for (size_t start = 0; start < text.size();) {
    const size_t end = text.find('\n', start);
    const std::string line = text.substr(start, end - start);
    start = end + 1;
    EXPECT_LE(line.size(), 100u);
    // A setting's line has no space after the #, while prose has one. In "#a.b: 1" the colon is at
    // index 4, so the key is the three characters from index 1.
    if (line.size() < 2 || line[0] != '#' || line[1] == ' ') continue;
    ++count;
    if (!is_unimplemented(line.substr(1, line.find(':') - 1))) uncommented += line.substr(1) + "\n";
  }
  EXPECT_EQ(count, catalog().size());

  auto sources = ConfigSources().with_yaml(uncommented, "example");
  ASSERT_TRUE(sources) << sources.error().message();
  const auto settings = std::move(*sources).resolve();
  ASSERT_TRUE(settings) << settings.error().message();
  for (const CatalogEntry& entry : catalog()) {
    const ResolvedSetting& setting = settings->iter().at(entry.key);
    if (is_unimplemented(entry.key)) continue;
    EXPECT_EQ(setting.source, SettingSource::File) << entry.key;
    // The example cannot give write.seal_concurrency its default of 0, which the constraint
    // refuses, and the default of merge.max_segments varies with the CPUs.
    if (entry.key != "merge.max_segments" && entry.key != "write.seal_concurrency") {
      EXPECT_EQ(setting.value, entry.default_value) << entry.key;
    }
  }
}

}  // namespace
}  // namespace korvel::config
