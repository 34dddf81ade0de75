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

// Flips a bit in the lane's largest table, or removes the file.
void damage(const Node& node, const std::string& lane, bool removes) {
  // An empty path means that no table has been found yet.
  fs::directory_entry largest;
  for (const auto& file : fs::recursive_directory_iterator(node.data_dir())) {
    const fs::path& path = file.path();
    // A lane's tables are the .klog files right inside the directory cf-<lane>.
    if (path.extension() != ".klog" || path.parent_path().filename() != "cf-" + lane) continue;
    if (largest.path().empty() || file.file_size() > largest.file_size()) largest = file;
  }
  ASSERT_FALSE(largest.path().empty());
  if (removes) {
    fs::remove(largest);
    return;
  }
  std::fstream table(largest.path(), std::ios::in | std::ios::out | std::ios::binary);
  // A third of the way in: in a file of 3000 bytes, byte 1000. The length stays the same, so only
  // the content can give the damage away.
  const auto middle = static_cast<std::streamoff>(largest.file_size() / 3);
  // Reading moves the position on by one, so it is set again before the write. A file stream needs
  // such a seek between reading and writing anyway. XOR with 1 always changes the byte, 0x41 to
  // 0x40 for example.
  const int byte = table.seekg(middle).get();
  table.seekp(middle).put(static_cast<char>(byte ^ 1));
}

TEST(DamageTest, SegmentsComeBackFromTheBucketAndWritesGoOn) {
  const base::TempDir bucket;
  // The threshold divides every count of documents written below, so the tail can run empty.
  Node node({.bucket_url = "file://" + bucket.path(), .flags = {"--seal-threshold", "10"}});
  const std::string namespaces[] = {"docs", "others"};
  int documents = 0;
  // Continues the numbering from the last call, so no id is used twice in a namespace. A failed
  // write is tried again with the same ids and must not add a second document, as `is_complete`
  // wants exact counts.
  const auto write_more = [&](int count) {
    for (const int end = documents + count; documents < end; ++documents) {
      for (const std::string& name : namespaces) {
        const std::string request = fmt::format(
            "namespace: '{}' mutation_id: 'm{}' documents {{ doc_id: 'd{}' text: 'The old pump "
            "number {}.' vector: [1, {}] fields {{ key: 'n' value: '{}' }} }}",
            name, documents, documents, documents, documents, documents % 3);
        ASSERT_TRUE(eventually([&] { return node.client().write(request).has_value(); })) << name;
      }
    }
  };
  for (const std::string& name : namespaces)
    must(node.client().create_namespace(fmt::format("name: '{}'", name)));
  write_more(60);
  ASSERT_TRUE(eventually([&] { return node.gauge("tail_docs") == 0; }));

  // Every document, by each of the ways that read another lane.
  const auto is_complete = [&](const std::string& name) {
    for (const std::string_view query :
         {"terms: 'pump'", "terms: ['old', 'pump'] selection: 2", "vector: [1, 5]",
          "terms: 'pump' filters { field: 'n' value: '1' }"}) {
      const auto answer =
          node.client().query(fmt::format("namespace: '{}' {} k: {}", name, query, documents));
      // The field has the values 0, 1 and 2 in turn. A third has '1' only while the total is a
      // multiple of 3: 20 of 60, 30 of 90.
      const int expected = query.contains("filters") ? documents / 3 : documents;
      if (!answer || answer->receipt().segments_dropped() != 0 || answer->hits_size() != expected)
        return false;
    }
    const auto exported = node.client().export_documents(name);
    return exported && exported->size() == static_cast<size_t>(documents);
  };
  ASSERT_TRUE(is_complete("docs"));
  // The damage adds up on one node: each round starts from the disk the last one left, and the
  // documents grow from 60 to 180.
  for (const auto& [lane, removes] : {std::pair("d_doc", false), std::pair("t_post", false),
                                      std::pair("s_pass", false), std::pair("t_post", true)}) {
    SCOPED_TRACE(fmt::format("{}, removed: {}", lane, removes));
    // The files are changed while no process uses them, so the node meets the damage after its
    // start.
    node.kill();
    damage(node, lane, removes);
    node.start();
    write_more(30);
    // Segments are restored while the node serves, so an answer may be incomplete at first.
    for (const std::string& name : namespaces)
      ASSERT_TRUE(eventually([&] { return is_complete(name); })) << name;
  }
  // Shows that damage was noticed at least once; otherwise complete answers could mean that it had
  // missed the data.
  EXPECT_THAT(node.err(), HasSubstr("rebuilding from bundle"));
}

}  // namespace
}  // namespace korvel::tests
