/*
 * Pins down the exact layout of reports and the order of the messages in a chain.
 */
#include "cli/error_chain.h"

#include <gtest/gtest.h>

namespace korvel::cli {
namespace {

TEST(ErrorChain, ReportsFromTheMostGeneralToTheRoot) {
  EXPECT_EQ(ErrorChain("A").report(), "Error: A\n");
  EXPECT_EQ(ErrorChain("B\nmore").context("A").report(),
            "Error: A\n\nCaused by:\n    B\n    more\n");
  // Two causes are numbered from 0, and the second line of a cause lines up under its first.
  EXPECT_EQ(ErrorChain("C\nmore").context("B").context("A").report(),
            "Error: A\n\nCaused by:\n    0: B\n    1: C\n       more\n");
}

TEST(ErrorChain, PutsContextInFrontOfOtherErrors) {
  // Having message() is enough to satisfy DescribedError; no base class is needed.
  struct OtherError {
    std::string message() const { return "no such file"; }
  };
  const std::expected<int, OtherError> failed = std::unexpected(OtherError{});
  const auto result = with_context(failed, "loading {}", "a.yaml");
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().messages(),
            (std::vector<std::string>{"loading a.yaml", "no such file"}));
  EXPECT_EQ(with_context(std::expected<int, OtherError>(3), "loading {}", "a.yaml").value(), 3);
}

}  // namespace
}  // namespace korvel::cli
