/*
 * Runs the command in-process with both output streams captured, and checks status, output and
 * errors together. The tests cover the full print, the agreement of the two dialects and the
 * report of a syntax error.
 */
#include "cli/parse_command.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace korvel::cli {
namespace {

struct Outcome {
  int status;
  std::string output;
  std::string errors;
};

// GoogleTest allows one capture of a stream at a time, so each run ends its captures before the
// next begins.
Outcome run(const Parse& arguments) {
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  const int status = run_parse(arguments);
  std::fflush(stdout);
  return {status, testing::internal::GetCapturedStdout(), testing::internal::GetCapturedStderr()};
}

TEST(ParseCommand, PrintsTheTreeAndItsKey) {
  const auto [status, output, errors] = run({R"([word="pump"])", Dialect::Cqp, false});
  EXPECT_EQ(status, 0);
  EXPECT_EQ(errors, "");
  EXPECT_THAT(output, testing::StartsWith("Token(\n    TokenConstraint {\n"));
  // The tree's closing parenthesis stands alone on its line, and the key is 64 lowercase hex
  // digits, which is 32 bytes.
  EXPECT_THAT(output, testing::ContainsRegex("\n\\)\ncache_key: [0-9a-f]{64}\n$"));
}

TEST(ParseCommand, OneQueryHasOneKeyInBothDialects) {
  const Outcome cqp = run({R"([word="pump"])", Dialect::Cqp, true});
  const Outcome lucene = run({"pump", Dialect::Lucene, true});
  EXPECT_THAT(cqp.output, testing::MatchesRegex("[0-9a-f]{64}\n"));
  EXPECT_EQ(cqp.output, lucene.output);
  // A different word must change the key; otherwise a constant key would pass the comparison
  // above.
  EXPECT_NE(cqp.output, run({"valve", Dialect::Lucene, true}).output);
}

TEST(ParseCommand, ShowsWhereAQueryIsWrong) {
  const auto [status, output, errors] = run({"a AND", Dialect::Lucene, true});
  EXPECT_EQ(status, 1);
  EXPECT_EQ(output, "");
  // AND starts at byte 2, so with the indent of two the marker stands four columns in, under its
  // three letters.
  EXPECT_EQ(errors,
            "error: unexpected end of input: expected a clause after the boolean operator\n"
            "  a AND\n"
            "    ^^^ at byte 2 (line 1)\n");
}

}  // namespace
}  // namespace korvel::cli
