/*
 * Runs the file functions against real files, then checks how log filters are parsed and what the
 * log writes to stderr. The `pwrite` defined here replaces the C library's for the whole test
 * program; it passes calls on to the kernel unless file_takes_nothing is set. That flag is shared
 * by all tests, so a test that sets it must clear it again.
 */
#include "base/file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "base/log_span.h"
#include "base/testing/temp_dir.h"
#include "base/testing/test_environment.h"

// Stands in for the system's function, so that a test can have a file that takes nothing.
static bool file_takes_nothing = false;

extern "C" ssize_t pwrite(int fd, const void* from, size_t length, off_t offset) {
  // Goes to the kernel by number, since calling ::pwrite would come back to this function.
  return file_takes_nothing ? 0 : ::syscall(SYS_pwrite64, fd, from, length, offset);
}

namespace korvel::base {
namespace {

TEST(File, ReplacedFilesHoldTheNewContentAndLeaveNothingBeside) {
  const TempDir directory;
  const std::string path = directory.file("state");
  const std::string large(300'000, 'x');
  // Short, long, then empty: bytes left over from a longer predecessor would show in the last
  // round.
  for (const std::string& content : {std::string("one"), large, std::string()}) {
    ASSERT_TRUE(replace_file(path, content));
    EXPECT_EQ(read_file(path), content);
    EXPECT_NE(::access((path + ".tmp").c_str(), F_OK), 0);
  }
}

TEST(File, ADirectoryThatCannotBeSyncedIsExcused) {
  const auto proc = File::open("/proc", O_RDONLY | O_DIRECTORY);
  ASSERT_TRUE(proc);
  // Makes sure the premise holds: if fsync worked on /proc, the next check would prove nothing.
  ASSERT_NE(::fsync(proc->fd()), 0);
  EXPECT_TRUE(sync_directory("/proc"));
  // Fails when the directory is opened, before the exception for fsync can apply.
  EXPECT_FALSE(sync_directory("/proc/missing"));
}

TEST(File, ErrorsCarryTheSystemsText) {
  const TempDir directory;
  const auto missing = read_file(directory.file("missing"));
  ASSERT_FALSE(missing);
  EXPECT_EQ(missing.error().message(), "No such file or directory (os error 2)");
  // A directory can be opened for reading; it is the read that fails.
  EXPECT_FALSE(read_file(directory.path()));
  // "a" has to exist, so that a path cut at its zero byte would find a file and the next check
  // would notice.
  ASSERT_TRUE(replace_file(directory.file("a"), "other"));
  EXPECT_EQ(read_file(directory.file(std::string_view("a\0b", 3))).error().code, EINVAL);

  // The target is a directory that is not empty: the rename fails and the old state stays.
  ASSERT_EQ(::mkdir(directory.file("taken").c_str(), 0755), 0);
  ASSERT_TRUE(replace_file(directory.file("taken/inner"), "kept"));
  EXPECT_FALSE(replace_file(directory.file("taken"), "new"));
  EXPECT_EQ(read_file(directory.file("taken/inner")), "kept");
  // The temporary file was complete when the rename failed, so this checks the removal after a
  // failure.
  EXPECT_NE(::access(directory.file("taken.tmp").c_str(), F_OK), 0);
}

TEST(File, ReadsFewerBytesOnlyAtTheEnd) {
  const TempDir directory;
  const auto file = File::open(directory.file("data"), O_RDWR | O_CREAT);
  ASSERT_TRUE(file);
  ASSERT_TRUE(file->write_at(2, "cdef"));
  // write_at left the descriptor's own position at 0, so "ab" lands before "cdef" and the file
  // reads "abcdef".
  ASSERT_TRUE(file->write("ab"));
  EXPECT_EQ(file->size(), 6u);
  char bytes[4];
  EXPECT_EQ(file->read_at(1, bytes, 4), 4u);
  EXPECT_EQ(std::string_view(bytes, 4), "bcde");
  EXPECT_EQ(file->read_at(4, bytes, 4), 2u);
  // An offset past the end is no error, just 0 bytes.
  EXPECT_EQ(file->read_at(100, bytes, 4), 0u);
}

TEST(File, AWriteWithoutProgressFails) {
  const TempDir directory;
  const auto file = File::open(directory.file("data"), O_RDWR | O_CREAT);
  ASSERT_TRUE(file);
  file_takes_nothing = true;
  const auto written = file->write_at(0, "x");
  const auto empty = file->write_at(0, "");
  // Cleared before the assertions, because a failing ASSERT leaves the test at once and later
  // tests would inherit the flag.
  file_takes_nothing = false;
  ASSERT_FALSE(written);
  EXPECT_EQ(written.error().message(), "failed to write whole buffer");
  // Empty input succeeds even now: the write loop makes no system call for it.
  EXPECT_TRUE(empty);
}

TEST(File, ParentDirectories) {
  EXPECT_EQ(parent_directory("a/b/c"), "a/b");
  EXPECT_EQ(parent_directory("/a"), "/");
  EXPECT_EQ(parent_directory("a"), ".");
}

TEST(LogFilter, TheLongestMatchingModuleDecides) {
  std::vector<std::string> refused;
  const LogFilter filter =
      LogFilter::parse("warn, storage=debug,storage.merge=off,loud,=info,x=9", &refused);
  EXPECT_EQ(refused, (std::vector<std::string>{"loud", "=info", "x=9"}));
  EXPECT_TRUE(filter.allows(LogLevel::Warn, "server"));
  EXPECT_FALSE(filter.allows(LogLevel::Info, "server"));
  EXPECT_TRUE(filter.allows(LogLevel::Debug, "storage"));
  // Both storage=debug and storage.merge=off fit this module; the longer name wins, so even errors
  // are dropped.
  EXPECT_FALSE(filter.allows(LogLevel::Error, "storage.merge"));
  EXPECT_EQ(filter.lowest(), LogLevel::Debug);
  EXPECT_FALSE(LogFilter::parse("").allows(LogLevel::Error, "server"));
}

TEST(Log, WritesOneLineAnEventOnceStarted) {
  const TestEnvironment environment({{"NO_COLOR", "1"}});
  testing::internal::CaptureStderr();
  log_error("server", "before the start");
  start_logging(LogFilter::parse("info"));
  // The second start changes nothing: under "trace" the debug event at the end would appear in the
  // output.
  start_logging(LogFilter::parse("trace"));
  // log_event keeps the braces of its message as they are, while log_info fills them in.
  log_event(LogLevel::Warn, "storage", "segment {} is unreadable",
            {{"segment", "a \"b\""}, {"attempt", 3}, {"final", false}, {"share", 0.5}});
  {
    const LogSpan span(LogLevel::Info, "server", "open", {{"name", "a"}, {"k", 2}});
    const LogSpan hidden(LogLevel::Debug, "server", "not shown");
    log_info("server", "opened {} segments", 7);
  }
  // The span has ended, so its prefix is gone. The line break and the escape character come out as
  // visible text, which keeps the event on one line.
  log_info("server", "refused {}", "a\nb\x1B");
  log_debug("server", "not shown");
  const std::string lines = testing::internal::GetCapturedStderr();
  EXPECT_THAT(lines,
              testing::MatchesRegex(
                  "[-0-9]+T[:.0-9]+Z warning storage: segment \\{\\} is unreadable "
                  "segment=\"a \\\\\"b\\\\\"\" attempt=3 final=false share=0.5\n"
                  "[-0-9]+T[:.0-9]+Z +info open\\{name=\"a\" k=2\\}: server: opened 7 segments\n"
                  "[-0-9]+T[:.0-9]+Z +info server: refused a\\\\nb\\\\u\\{1b\\}\n"));
}

}  // namespace
}  // namespace korvel::base
