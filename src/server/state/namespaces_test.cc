// The namespaces of a node without a bucket, and reading their documents.
#include <gmock/gmock.h>

#include "server/state/merges.h"
#include "server/state/publisher.h"
#include "server/testing/bucket_fixture.h"
#include "server/testing/engine_fixture.h"
#include "server/view/tail_journal.h"
#include "storage/database/metadata_batch.h"
#include "storage/gc/segment_purge.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using namespace std::string_literals;
using ::testing::HasSubstr;

constexpr std::string_view SCHEMA = "syntax = \"proto3\"; message Doc { int64 year = 1; }";

// The refused calls run in the order in which they are listed, all against the same node. The
// write of "a" matters: set_schema is refused because the namespace is not empty.
TEST(Namespaces, RefusesWhatItCannotDo) {
  TestEngine node;
  node.create("ns");
  node.write("ns", {"a"});
  // The two bad cursors fail in different ways: 22 letters Q are as long as a real cursor but lack
  // its prefix, while "QXEXC2" is the prefix with nothing behind it.
  const std::pair<std::string, std::string> refusals[] = {
      {failure_of(node->create_namespace("ns", {}, 0)), "namespace ns already exists"},
      {failure_of(node->create_namespace("", {}, 0)), "namespace name must be 1..=256 bytes"},
      {failure_of(node->create_namespace(std::string(257, 'n'), {}, 0)), "1..=256 bytes"},
      {failure_of(node->create_namespace("x", {}, 1)), "unknown analyzer_version 1 (supported"},
      {failure_of(node->create_namespace("x", {}, 6)), "unknown analyzer_version 6 (supported"},
      {failure_of(node->create_namespace("x", CommitMode::S3, 0)),
       "(default commit mode: Memory —"},
      {failure_of(node->delete_namespace("ns", false)), "DeleteNamespace requires confirm: true"},
      {failure_of(node->delete_namespace("x", true)), "namespace x not found"},
      {failure_of(node->branch_namespace("ns", "x")), "branch requires an object store (--bucket)"},
      {failure_of(node->set_schema("ns", SCHEMA)), "namespace ns is not empty"},
      {failure_of(node->export_page("ns", std::string(22, 'Q'), {})),
       "not in this server's format"},
      {failure_of(node->export_page("ns", "QXEXC2", {})), "not in this server's format"},
  };
  for (const auto& [message, reason] : refusals) EXPECT_THAT(message, HasSubstr(reason));
  // None of the refused calls that name "x" may have left a namespace behind, and the unconfirmed
  // deletion may not have removed "ns".
  EXPECT_EQ(must(node->list_namespaces()).size(), 1);
}

// The first restart shows that non-default settings are stored. The second, after a deletion and a
// new creation under the same name, shows that no record of the first namespace is read as a
// setting of the second.
TEST(Namespaces, KeepTheirSettingsThroughARestartAndLeaveNoneToTheirSuccessor) {
  TestEngine node;
  must(node->create_namespace("ns", {}, 3));
  const base::ContentDigest digest = must(node->set_schema("ns", SCHEMA));
  must(node->set_retention("ns", 5000, 0));
  node.restart();
  EXPECT_EQ(must(node->get_schema("ns")), digest);
  EXPECT_EQ(node.view("ns")->analyzer_version, 3);
  EXPECT_EQ(node.view("ns")->ttl_ms, 5000);

  const uint64_t first_number = node.view("ns")->number;
  node.write("ns", {"old"}, "m");
  must(node->delete_namespace("ns", true));
  node.create("ns");
  // A different number is not enough. It has to lie beyond first_number + 1, so that nothing kept
  // under the numbers of the deleted namespace can match the new one.
  EXPECT_GT(node.view("ns")->number, first_number + 1) << "cached answers would come back";
  // The same token "m" was used before the deletion, so a deduplicated answer here would mean that
  // the new "ns" had inherited the old one's memory of writes.
  EXPECT_FALSE(node.write("ns", {"new"}, "m").deduplicated);
  // Only a restart reads the stored records. Without it the checks below would see just the view
  // in memory, which was right from its creation.
  node.restart();
  EXPECT_EQ(must(node->get_schema("ns")), std::nullopt);
  EXPECT_EQ(node.view("ns")->analyzer_version, 4);
  EXPECT_EQ(node.view("ns")->ttl_ms, 0);
  EXPECT_EQ(node.exported_ids("ns"), DocIds{"new"});
}

TEST(Namespaces, ADeletionThatStoppedBeforeTheJournalIsFinishedFirst) {
  TestEngine node;
  // Leaves what a crash in the middle of a deletion leaves: the drop is committed, but the journal
  // still has a tail record for "ns".
  const auto leave_half_deleted = [&] {
    TailDoc doc;
    doc.identity = {1, 7};
    must(TailJournal(node->storage()).append("ns", {&doc, 1}, encode_tail_record("ns", {&doc, 1})));
    must(storage::commit_meta_batch(node->storage(), {.dropped_namespaces = {"ns"}}));
  };
  // In the first round the restart itself meets the leftover record, and must not make a namespace
  // of it.
  leave_half_deleted();
  node.restart();
  EXPECT_FALSE(node->view("ns"));

  // In the second round the name is taken again without a restart in between, so the creation has
  // to deal with the record. Otherwise the later restart would read the old document into the new
  // namespace.
  leave_half_deleted();
  node.create("ns");
  node.write("ns", {"new"});
  node.restart();
  EXPECT_EQ(node.exported_ids("ns"), DocIds{"new"});
}

// A stored manifest that is ahead of the node refuses so many checkpoints.
void fail_next_checkpoints(Engine& engine, uint64_t count) {
  // The node counts its own generations up by one for each attempt. If both stand at 10 and count
  // is 4, the stored one becomes 14: the offers 11 to 14 are refused and 15 is accepted.
  storage::RegionManifest manifest =
      *must(storage::region_manifest::load(engine.storage(), NODE_REGION));
  manifest.checkpoint_generation += count;
  storage::MetaBatch batch{.fill_in_dedup_root = true};
  batch.manifest.emplace(NODE_REGION, std::move(manifest));
  must(storage::commit_meta_batch(engine.storage(), batch));
}

TEST(Namespaces, AChangeWhoseCheckpointFailsChangesNothing) {
  TestEngine node;
  node.create("ns");
  node.write("ns", {"sealed"});
  node.seal_all("ns");
  node.write("ns", {"unsealed"}, "m");

  // One refusal for each of the four calls below. Each is a lone change, which is not attempted a
  // second time, so each uses up exactly one generation.
  fail_next_checkpoints(*node, 4);
  for (const std::string& failure :
       {failure_of(node->seal("ns")), failure_of(node->set_retention("ns", 5000, UINT64_MAX)),
        failure_of(node->delete_namespace("ns", true)),
        failure_of(node->create_namespace("other", {}, 0))}) {
    EXPECT_THAT(failure, HasSubstr("checkpoint_generation"));
  }
  // The write in here repeats the token "m", so it adds nothing as long as the first write is
  // remembered, and the check can run again and again.
  const auto expect_unchanged = [&] {
    EXPECT_EQ(must(node->list_namespaces()).size(), 1);
    EXPECT_EQ(node.view("ns")->ttl_ms, 0);
    EXPECT_TRUE(node.write("ns", {"unsealed"}, "m").deduplicated);
    EXPECT_EQ(node.exported_ids("ns"), (DocIds{"sealed", "unsealed"}));
  };
  expect_unchanged();
  // The first check looked at the views in memory. After the restart the same must hold for what
  // is stored.
  node.restart();
  expect_unchanged();

  // A seal that failed must leave the tail in such a state that the next seal can take it.
  fail_next_checkpoints(*node, 1);
  EXPECT_FALSE(node->seal("ns"));
  node.seal_all("ns");
  node.restart();
  expect_unchanged();
}

TEST(Documents, AFullLastPageIsFollowedByAnEmptyOne) {
  TestEngine node({.seal_threshold = 300});
  node.create("ns");
  node.write("ns", numbered_ids("d", 512));
  // The 512 documents fill the page exactly, so it comes with a cursor although nothing follows. A
  // caller has to go on until the cursor is empty and must not stop at a page that happens to be
  // the last with documents.
  const ExportPage full = must(node->export_page("ns", "", {.fields = true, .text = false}));
  ASSERT_EQ(full.documents.size(), 512);
  // Index 299 is the 300th document, right at the seal threshold. Its text was not asked for and
  // is empty, while its fields are there.
  EXPECT_EQ(full.documents[299].text, "");
  EXPECT_EQ(full.documents[299].fields.size(), 2);
  // The suffix s is needed: the cursor contains zero bytes, and a plain literal would be cut off
  // at the first of them.
  EXPECT_EQ(full.next_cursor, "QXEXC2\0\0\0\0\0\0\0\1\0\0\0\0\0\0\2\0"s);
  const ExportPage last = must(node->export_page("ns", full.next_cursor, {}));
  EXPECT_TRUE(last.documents.empty() && last.next_cursor.empty());
}

// Merges the first and the third segment in reverse order, so that neither the order of the
// segments nor that of the rows inside them is the order of the documents.
TEST(Documents, AreExportedInOrderFromAReorderedSegment) {
  TestEngine node({.seal_threshold = 400});
  node.create("ns");
  const DocIds ids = numbered_ids("d", 1300);
  node.write("ns", ids);
  for (int seal = 0; seal < 2; ++seal) must(node->seal("ns"));
  // With a threshold of 400, the 1300 documents are now three sealed segments and a tail of 100.
  // This view keeps the references to the inputs of the merge.
  const SharedView before = node.view("ns");
  storage::SuppliedOrder backwards;
  // Yields the ranks 799 down to 0. The comparison comes before the decrement, so the unsigned
  // counter ends the loop at 0.
  for (uint32_t rank = 800; rank-- > 0;) backwards.permutation.push_back(rank);
  const storage::SegmentRef first = before->sealed()[0].record.segment;
  must(node->merges().execute_merge({.order = backwards,
                                     .namespace_name = "ns",
                                     .inputs = {first, before->sealed()[2].record.segment},
                                     .cluster_key = first.cluster_key,
                                     .doc_count = 800}));
  // Three segments less two inputs plus one output. The untouched middle segment lies between the
  // two halves of the merged one, so the export has to interleave them.
  EXPECT_EQ(node.view("ns")->sealed().size(), 2);
  EXPECT_EQ(node.exported_ids("ns"), ids);
}

TEST(Documents, AreFoundByIdAndVersionOrElseTheAnswerSaysWhatIsMissing) {
  TestEngine node;
  node.create("ns");
  node.write("ns", {"a", "b"});
  node.seal_all("ns");
  // A second version of "a" at position 3, in the tail. The first one stays in the sealed segment,
  // which also holds "b" at position 2.
  node.write("ns", {"a"});
  const DocIds ids{"nobody", "a"};
  const index::DocVersionId versions[] = {{3, 17}, {1, 2}, {1, 3}};
  const FetchedDocuments fetched =
      must(node->get_documents("ns", ids, versions, {.fields = false}));
  // Of the five things asked for, "nobody" and version 3/17 do not exist. The id "a" gives two
  // documents, one for each version, and 1/2 and 1/3 give one each.
  ASSERT_EQ(fetched.documents.size(), 4);
  EXPECT_EQ(fetched.documents[1].version, (index::DocVersionId{1, 3}));
  EXPECT_EQ(fetched.documents[2].text, "text of b");
  EXPECT_EQ(fetched.documents[3].text, "text of a");
  EXPECT_TRUE(fetched.documents[2].fields.empty() && fetched.documents[3].fields.empty());
  EXPECT_EQ(fetched.misses, (DocIds{"nobody", "epoch=3 position=17"}));

  const SharedView view = node.view("ns");
  // Removes the records of the segment while the view goes on naming it.
  must(storage::gc::purge_segment(node->storage(), view->sealed()[0].record.segment));
  const std::string unserveable = "namespace ns references 1 segment(s) this node cannot read";
  EXPECT_THAT(failure_of(node->get_documents("ns", ids, {}, {})), HasSubstr(unserveable));
  EXPECT_THAT(failure_of(node->namespace_stats(*view)), HasSubstr(unserveable));
  // Unlike the two calls above, an export does not fail as a whole: it hands out the one document
  // in the tail and reports the unreadable segment beside it.
  const ExportPage page = must(node->export_page("ns", "", {}));
  EXPECT_EQ(page.documents.size(), 1);
  ASSERT_TRUE(page.incomplete);
  EXPECT_THAT(page.incomplete->message(), HasSubstr(unserveable));
}

}  // namespace
}  // namespace korvel::server
