// Background merges of a running node, and the collection of what they leave behind.

#include <set>

#include <fmt/core.h>
#include <gmock/gmock.h>

#include "node.h"

namespace korvel::tests {
namespace {

using ::testing::ContainsRegex;
using ::testing::HasSubstr;
using ::testing::Not;

// Each document gets a write of its own, and the wait for an empty tail makes sure all are sealed.
// At a threshold of 1, `count` documents become `count` segments.
void write_sealed(const Node& node, const std::string& name, int first, int count) {
  for (int i = first; i < first + count; ++i) {
    must(node.client().write(fmt::format(
        "namespace: '{0}' documents {{ doc_id: '{0}{1}' text: 'pump number {1}' vector: [1, {1}] "
        "fields {{ key: 'n' value: '{1}' }} }}",
        name, i)));
  }
  ASSERT_TRUE(eventually([&] { return node.gauge("tail_docs") == 0; }));
}

// Versions, ids, texts and fields.
std::set<std::string> contents(const Node& node, const std::string& name) {
  // The version is part of each text, so a merge that gave a document a new version would show.
  std::set<std::string> documents;
  for (const auto& [document, version] : must(node.client().export_documents(name)))
    documents.insert(version.ShortDebugString() + document.ShortDebugString());
  return documents;
}

TEST(MergeTest, ABranchKeepsWhatItsSourceMergesAwayAndCollects) {
  const base::TempDir bucket;
  const std::string url = "file://" + bucket.path();
  const auto storage = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "storage");
    arguments.insert(arguments.end(), {"--bucket", url});
    const Outcome outcome = korva(arguments);
    EXPECT_EQ(outcome.status, 0) << outcome.err;
    return outcome.out;
  };
  // The source comes to have more segments than this, the branch never.
  Node node({.bucket_url = url,
             .flags = {"--seal-threshold", "1"},
             .settings = {{"merge.max_segments", "5"},
                          {"merge.quiet_window_ms", "0"},
                          {"merge.sweep_interval_ms", "50"}}});
  must(node.client().create_namespace("name: 'source'"));
  write_sealed(node, "source", 0, 4);
  must(node.client().branch_namespace("source: 'source' branch_name: 'branch'"));
  write_sealed(node, "source", 4, 4);
  // The source now has 8 segments, above the limit of 5. The branch has the 4 it shares and 1 of
  // its own, which is not above it.
  write_sealed(node, "branch", 4, 1);
  const std::set<std::string> source = contents(node, "source");
  const std::set<std::string> branch = contents(node, "branch");
  ASSERT_EQ(source.size(), 8u);
  ASSERT_EQ(branch.size(), 5u);
  EXPECT_THAT(node.err(), Not(HasSubstr("merge")));

  // Switched on only now, so that the merge meets all eight segments at once. Had it run from the
  // start, it could have begun at the sixth, and the exact counts below would not be fixed.
  node.config().settings["merge.enabled"] = "true";
  node.config().settings["storage.gc.interval_ms"] = "50";
  node.restart();
  EXPECT_THAT(node.err(),
              HasSubstr("merge sweep: every 50 ms (merge.enabled=true)\n"
                        "storage gc: every 50 ms, grace 3600000 ms, apply=false (report only)\n"));
  // Of the eight inputs, the branch still lists four.
  ASSERT_TRUE(eventually([&] { return node.counter("local_gc_orphans") == 4; }));
  // Eight documents, one per input: the source was rewritten once and the branch not at all.
  EXPECT_EQ(node.counter("merge_documents_rewritten_total"), 8u);
  EXPECT_EQ(contents(node, "source"), source);

  storage({"gc", "--grace-secs", "0"});
  EXPECT_THAT(storage({"gc", "--grace-secs", "0"}), ContainsRegex(" deleted=[1-9]"));
  EXPECT_THAT(storage({"scrub"}), HasSubstr(" unreachable=0 unreachable_bytes=0 quarantined=0"));
  // After the wipe the contents are read again, so an object collected while still in use would
  // show as a lost document.
  node.wipe();
  node.start();
  EXPECT_EQ(contents(node, "source"), source);
  EXPECT_EQ(contents(node, "branch"), branch);
  // An export has no vectors, so they are checked by search: [1, 2] is the vector of source2.
  const auto nearest = must(node.client().query("namespace: 'source' vector: [1, 2] k: 1"));
  ASSERT_EQ(nearest.hits_size(), 1);
  EXPECT_EQ(nearest.hits(0).doc_id(), "source2");
}

}  // namespace
}  // namespace korvel::tests
