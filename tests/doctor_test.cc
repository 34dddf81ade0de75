// Runs `korva doctor` against buckets of each kind.

#include <filesystem>

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "korva_process.h"
#include "objstore/testing/s3_test_server.h"
#include "s3_variables.h"

namespace {

using korvel::base::TempDir;
using korvel::tests::korva;
using korvel::tests::Outcome;
using korvel::tests::s3_variables;

TEST(Doctor, PassesWithoutABucket) {
  const TempDir dir;
  // Neither directory exists yet, so the check has to create both. It must leave no probe file
  // behind, as the last line tests.
  const std::string data = dir.file("new/data");
  const Outcome checked = korva({"doctor", "--data-dir", data});
  EXPECT_EQ(checked.status, 0);
  EXPECT_EQ(checked.err, "");
  EXPECT_EQ(checked.out, "ok    data-dir writable: " + data +
                             "\n"
                             "note  no --bucket: local-only (M1) mode, nothing to probe\n"
                             "doctor: all checks passed\n");
  EXPECT_TRUE(std::filesystem::is_empty(data));
}

TEST(Doctor, PassesOnADirectoryBucketAndCountsItsNamespaces) {
  const TempDir dir;
  const std::string url = "file://" + dir.file("bucket");
  // Two namespaces, a and b: the two objects below ns/a count once, and stats/c lies outside ns.
  for (const char* object : {"ns/a/manifest", "ns/a/wal/1", "ns/b/manifest", "stats/c"}) {
    // Objects lie below the cluster and the instance, here c/i, which the flags must name for the
    // count to find them.
    const std::string path = dir.file("bucket/c/i/" + std::string(object));
    std::filesystem::create_directories(korvel::base::parent_directory(path));
    ASSERT_TRUE(korvel::base::replace_file(path, "x"));
  }
  const Outcome checked = korva(
      {"doctor", "--data-dir", dir.path(), "--bucket", url, "--cluster", "c", "--instance", "i"});
  EXPECT_EQ(checked.status, 0);
  // A directory bucket passes although it reports no compare-and-swap between several writers.
  // That is a note on what it can do, not a failed check.
  EXPECT_EQ(
      checked.out,
      fmt::format("ok    data-dir writable: {}\n"
                  "ok    bucket resolves: {}\n"
                  "ok    capability probe: StoreCapabilities {{ conditional_put_if_none_match: "
                  "true, conditional_put_if_match: true, multi_writer_cas: false }}\n"
                  "ok    namespaces in bucket: 2\n"
                  "doctor: all checks passed\n",
                  dir.path(), url));
}

TEST(Doctor, ProvesAnS3BucketByARaceBetweenProcesses) {
  const TempDir dir;
  korvel::objstore::S3TestServer server;
  const korvel::objstore::S3Config config = server.config();
  // The command line names only the bucket; the rest of the configuration comes from the
  // environment.
  const Outcome checked =
      korva({"doctor", "--data-dir", dir.path(), "--bucket", "s3://" + config.bucket},
            s3_variables(config));
  EXPECT_EQ(checked.status, 0) << checked.out << checked.err;
  EXPECT_NE(checked.out.find("multi_writer_cas: true"), std::string::npos) << checked.out;
  // The key may appear in neither stream, since a report like this gets passed around.
  EXPECT_EQ((checked.out + checked.err).find(config.secret_key), std::string::npos);
}

TEST(Doctor, ReportsEveryFailedCheck) {
  const TempDir dir;
  const std::string file = dir.file("file");
  ASSERT_TRUE(korvel::base::replace_file(file, "x"));
  // A path below a regular file can't be created, whoever runs the test, so this doesn't depend on
  // permissions. The checks of the bucket still run after the failure. Their lines go to stdout,
  // while stderr has only the summary.
  const Outcome no_data = korva({"doctor", "--data-dir", file + "/data", "--bucket", "mem:"});
  EXPECT_EQ(no_data.status, 1);
  EXPECT_TRUE(no_data.out.starts_with(
      "FAIL  data-dir not writable: Not a directory (os error 20)\nok    bucket resolves: mem:\n"))
      << no_data.out;
  EXPECT_TRUE(no_data.out.ends_with("ok    namespaces in bucket: 0\n"));
  EXPECT_EQ(no_data.err, "Error: doctor found failures (see FAIL lines above)\n");

  // Puts a link where the probe file would be written. If the probe followed it, it would
  // overwrite the file behind it; that file must still hold its "x" afterwards. The open fails
  // with ELOOP instead.
  std::filesystem::create_symlink(file, dir.file(".doctor-probe"));
  const Outcome link = korva({"doctor", "--data-dir", dir.path()});
  EXPECT_TRUE(link.out.starts_with("FAIL  data-dir not writable: Too many levels of symbolic"));
  EXPECT_EQ(korvel::base::read_file(file), "x");
  // Left in place, the link would make the next run fail on the directory too, and that one is
  // about the bucket alone.
  std::filesystem::remove(dir.file(".doctor-probe"));

  const Outcome no_bucket = korva({"doctor", "--data-dir", dir.path(), "--bucket", "disk:"});
  EXPECT_EQ(no_bucket.status, 1);
  // One colon belongs to the URL and one to the message, hence "disk::". No probe or count
  // follows, as there is no store to ask.
  EXPECT_EQ(
      no_bucket.out,
      "ok    data-dir writable: " + dir.path() +
          "\n"
          "FAIL  bucket disk:: unrecognized bucket URL disk:: expected mem:, file:///path, or "
          "s3://bucket (s3 requires the `s3` build feature)\n");
}

}  // namespace
