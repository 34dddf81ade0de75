// A node with a bucket whose own disk gives back other bytes than it was given.

#include <filesystem>
#include <fstream>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "node.h"

namespace korvel::tests {
namespace {

namespace fs = std::filesystem;
using ::testing::HasSubstr;

// Flips a bit in the lane's largest table.
void damage(const Node& node, const std::string& lane) {
  fs::directory_entry largest;
  for (const auto& file : fs::recursive_directory_iterator(node.data_dir())) {
    const fs::path& path = file.path();
    if (path.extension() != ".klog" || path.parent_path().filename() != "cf-" + lane) continue;
    if (largest.path().empty() || file.file_size() > largest.file_size()) largest = file;
  }
  ASSERT_FALSE(largest.path().empty());
  std::fstream table(largest.path(), std::ios::in | std::ios::out | std::ios::binary);
  const auto middle = static_cast<std::streamoff>(largest.file_size() / 3);
  const int byte = table.seekg(middle).get();
  table.seekp(middle).put(static_cast<char>(byte ^ 1));
}

TEST(DamageTest, SegmentsComeBackFromTheBucketByThemselves) {
  constexpr int DOCUMENTS = 60;
  const base::TempDir bucket;
  Node node({.bucket_url = "file://" + bucket.path(), .flags = {"--seal-threshold", "10"}});
  for (const std::string name : {"docs", "others"}) {
    must(node.client().create_namespace(fmt::format("name: '{}'", name)));
    for (int i = 0; i < DOCUMENTS; ++i) {
      must(node.client().write(
          fmt::format("namespace: '{}' documents {{ doc_id: 'd{}' text: 'The old pump number {}.' "
                      "vector: [1, {}] fields {{ key: 'n' value: '{}' }} }}",
                      name, i, i, i, i % 3)));
    }
  }
  ASSERT_TRUE(eventually([&] { return node.gauge("tail_docs") == 0; }));

  // Every document, by each of the ways that read another lane.
  const auto is_complete = [&](const std::string& name) {
    for (const std::string_view query :
         {"terms: 'pump'", "terms: ['old', 'pump'] selection: 2", "vector: [1, 5]",
          "terms: 'pump' filters { field: 'n' value: '1' }"}) {
      const auto answer =
          node.client().query(fmt::format("namespace: '{}' {} k: {}", name, query, DOCUMENTS));
      const int expected = query.contains("filters") ? DOCUMENTS / 3 : DOCUMENTS;
      if (!answer || answer->receipt().segments_dropped() != 0 || answer->hits_size() != expected)
        return false;
    }
    const auto exported = node.client().export_documents(name);
    return exported && exported->size() == DOCUMENTS;
  };
  ASSERT_TRUE(is_complete("docs"));
  for (const std::string lane : {"d_doc", "t_post", "s_pass"}) {
    SCOPED_TRACE(lane);
    node.kill();
    damage(node, lane);
    node.start();
    for (const std::string name : {"docs", "others"})
      ASSERT_TRUE(eventually([&] { return is_complete(name); })) << name;
  }
  EXPECT_THAT(node.err(), HasSubstr("rebuilding from bundle"));
}

}  // namespace
}  // namespace korvel::tests
