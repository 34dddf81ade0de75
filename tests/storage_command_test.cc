// Runs `korva storage scrub` and `korva storage gc` on a directory bucket.

#include <filesystem>

#include <gtest/gtest.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "korva_process.h"

namespace {

using korvel::base::TempDir;
using korvel::tests::korva;
using korvel::tests::Outcome;

// An object that no namespace refers to passes through quarantine before it goes: one run marks it
// and a later one may delete it.
TEST(StorageCommands, CollectAnOrphanInTwoRuns) {
  const TempDir bucket;
  const auto storage = [&](std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "storage");
    arguments.insert(arguments.end(),
                     {"--bucket", "file://" + bucket.path(), "--cluster", "c", "--instance", "i"});
    const Outcome outcome = korva(arguments);
    EXPECT_EQ(outcome.status, 0) << outcome.err;
    return outcome.out;
  };
  std::filesystem::create_directories(bucket.file("c/i/stats"));
  // The path begins with the cluster c and the instance i that each command is given. The five
  // bytes come back below as unreachable_bytes=5 and deleted_bytes=5.
  ASSERT_TRUE(korvel::base::replace_file(bucket.file("c/i/stats/orphan"), "12345"));

  // Scrub only reports: the gc after it still counts the orphan as newly quarantined.
  EXPECT_EQ(storage({"scrub"}),
            "namespaces=0 scanned=1 reachable=0 unreachable=1 unreachable_bytes=5 quarantined=0\n");
  // Even without any grace, the run that quarantines an object doesn't delete it.
  EXPECT_EQ(storage({"gc", "--grace-secs", "0"}),
            "scanned=1 reachable=0 newly_quarantined=1 rescued=0 deleted=0 deleted_bytes=0 "
            "waiting=0\n");
  const std::string waiting =
      "scanned=1 reachable=0 newly_quarantined=0 rescued=0 deleted=0 deleted_bytes=0 waiting=1\n";
  EXPECT_EQ(storage({"gc"}), waiting);
  // This is 2^64 - 1, the largest unsigned 64-bit number. Added to a time it would wrap round, and
  // the orphan would seem overdue.
  EXPECT_EQ(storage({"gc", "--grace-secs", "18446744073709551615"}), waiting);
  EXPECT_EQ(storage({"gc", "--grace-secs", "0"}),
            "scanned=1 reachable=0 newly_quarantined=0 rescued=0 deleted=1 deleted_bytes=5 "
            "waiting=0\n");
  EXPECT_EQ(storage({"scrub"}),
            "namespaces=0 scanned=0 reachable=0 unreachable=0 unreachable_bytes=0 quarantined=0\n");
}

TEST(StorageCommands, PrintNoReportWithoutABucket) {
  const Outcome outcome = korva({"storage", "gc", "--bucket", "ftp://x"});
  EXPECT_EQ(outcome.status, 1);
  EXPECT_EQ(outcome.out, "");
  EXPECT_NE(outcome.err.find("unrecognized bucket URL ftp://x"), std::string::npos);
}

}  // namespace
