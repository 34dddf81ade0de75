// Runs the built executable as a user would and compares what it prints and its exit status.

#include <algorithm>

#include <gtest/gtest.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"
#include "korva_process.h"

namespace {

using korvel::tests::korva;
using korvel::tests::Outcome;

// Steps from one line start to the next and counts those where the prefix stands; an empty prefix
// counts them all. In "a\nb\n" `start` goes 0, 2, 4, and 4 is the size, which ends the loop.
size_t count_lines(const std::string& text, std::string_view prefix = "") {
  size_t count = 0;
  for (size_t start = 0; start < text.size(); start = text.find('\n', start) + 1)
    count += text.compare(start, prefix.size(), prefix) == 0;
  return count;
}

TEST(Korva, AnswersForHelpVersionAndUsageErrors) {
  const Outcome version = korva({"--version"});
  EXPECT_EQ(version.status, 0);
  EXPECT_EQ(version.out, "korvel 0.1.0\n");

  const Outcome help = korva({"--help"});
  EXPECT_EQ(help.status, 0);
  EXPECT_TRUE(
      help.out.starts_with("korvel — CAS-native search engine\n\nUsage: korva <COMMAND>\n"));

  // Without a command the help goes to stderr with status 2, so a script that reads stdout gets
  // nothing.
  const Outcome nothing = korva({});
  EXPECT_EQ(nothing.status, 2);
  EXPECT_EQ(nothing.out, "");
  EXPECT_EQ(nothing.err, help.out);

  // A wrong command line ends with 2, a command that fails at its work with 1.
  const Outcome usage_error = korva({"query", "--k", "x"});
  EXPECT_EQ(usage_error.status, 2);
  EXPECT_EQ(usage_error.out, "");
  EXPECT_TRUE(usage_error.err.starts_with("error: invalid value 'x' for '--k <K>'"));
}

TEST(Korva, ShowsTheConfiguration) {
  const Outcome defaults = korva({"config", "show"});
  EXPECT_EQ(defaults.status, 0);
  // One line for each setting; the manual's test below expects as many headings.
  EXPECT_EQ(count_lines(defaults.out), 88u);
  EXPECT_TRUE(defaults.out.starts_with("analyzer.patterns.file = Str(\"\") (Default)\n"));
  EXPECT_NE(defaults.out.find("\nstorage.block_cache_mb = U64(512) (Default)\n"),
            std::string::npos);

  const korvel::base::TempDir directory;
  const std::string path = directory.file("korvel.yaml");
  ASSERT_TRUE(korvel::base::replace_file(path, "log: {level: warn}\nwrite.seal_workers: 3\n"));
  // The level is set twice and the environment wins over the file, while the worker count, set in
  // the file alone, keeps that value. The double underscore stands for the dot: LOG__LEVEL is
  // log.level. A variable with the prefix but no double underscore doesn't make the command fail.
  const Outcome layered =
      korva({"config", "show", "--config", path}, {"KORVEL_LOG__LEVEL=debug", "KORVEL_S3_KEY=x"});
  EXPECT_EQ(layered.status, 0);
  EXPECT_NE(layered.out.find("\nlog.level = Enum(\"debug\") (Env)\n"), std::string::npos);
  EXPECT_NE(layered.out.find("\nwrite.seal_workers = U64(3) (File)\n"), std::string::npos);
}

TEST(Korva, ReportsWhyACommandFailed) {
  // 9 is the first value above the range. The settings are checked before any is printed, so
  // stdout stays empty.
  const Outcome out_of_range = korva({"config", "show"}, {"KORVEL_WRITE__SEAL_WORKERS=9"});
  EXPECT_EQ(out_of_range.status, 1);
  EXPECT_EQ(out_of_range.out, "");
  EXPECT_EQ(out_of_range.err, "Error: setting write.seal_workers: must be in [1, 8], got 9\n");

  const Outcome no_file = korva({"config", "show", "--config", "/none.yaml"});
  EXPECT_EQ(no_file.status, 1);
  EXPECT_EQ(no_file.err,
            "Error: loading /none.yaml\n\nCaused by:\n"
            "    config file /none.yaml: No such file or directory (os error 2)\n");

  // On Linux a write to /dev/full fails with ENOSPC. The command has to notice that its output was
  // lost and not end with 0.
  const Outcome disk_full = korva({"manual"}, {}, "/dev/full");
  EXPECT_EQ(disk_full.status, 1);
  EXPECT_NE(disk_full.err.find("No space left on device"), std::string::npos) << disk_full.err;
}

TEST(Korva, PrintsTheManual) {
  const Outcome manual = korva({"manual"});
  EXPECT_EQ(manual.status, 0);
  EXPECT_EQ(count_lines(manual.out, "## "), 88u);
  // Four lines for each setting, 352 in all.
  EXPECT_EQ(count_lines(manual.out), 4 * 88u);
  EXPECT_TRUE(manual.out.starts_with(
      "## node.heartbeat_interval_ms\ntype: U64   scope: Startup   default: U64(5000)\n"));
}

TEST(Korva, IsAContenderBeforeAnythingElse) {
  // An empty value counts as set. The process then ends with 12 and prints nothing, even when
  // asked for help.
  for (const char* variable : {"KORVEL_CAS_CONTENDER=", "KORVEL_CAS_CONTENDER=if-match"}) {
    const Outcome contender = korva({"--help"}, {variable});
    EXPECT_EQ(contender.status, 12);
    EXPECT_EQ(contender.out + contender.err, "");
  }
  // The byte 0xff is not valid UTF-8; with such a value the help is answered as usual.
  EXPECT_EQ(korva({"--help"}, {"KORVEL_CAS_CONTENDER=\xff"}).status, 0);
}

}  // namespace
