/*
 * Pins the exact text that the helpers for literals, numbers, durations and exceeded limits
 * produce, so a change of a single character fails. The number and limit tests walk tables of an
 * input with its expected text. Some numbers are also parsed back, which shows that the short
 * digits still name the same value.
 */
#include "base/text.h"

#include <cmath>
#include <cstdlib>
#include <limits>
#include <vector>

#include <gtest/gtest.h>

#include "base/limits.h"

namespace korvel::base {
namespace {

TEST(Text, QuotedLiteralsEscapeWhatCannotBeSeen) {
  EXPECT_EQ(quoted("plain 'text'"), R"("plain 'text'")");
  EXPECT_EQ(quoted("a\"b\\c"), R"("a\"b\\c")");
  // The explicit length of 6 is needed because the text begins with a NUL, at which a view made
  // from the bare literal would end with nothing in it. The first four bytes have short escapes;
  // 0x1B and 0x7F fall back to their number in hexadecimal.
  EXPECT_EQ(quoted(std::string_view("\0\t\n\r\x1B\x7F", 6)), R"("\0\t\n\r\u{1b}\u{7f}")");
  EXPECT_EQ(quoted("é日本😀"), "\"é日本😀\"");
  // A combining accent, a no-break space, a zero-width space and a private-use character.
  EXPECT_EQ(quoted("e\u0301 \u00A0\u200B\uE000"), R"("e\u{301} \u{a0}\u{200b}\u{e000}")");
  // A byte that is not UTF-8 can't be shown as itself, so it comes out as U+FFFD, which is not
  // escaped in turn.
  EXPECT_EQ(quoted("a\xFFz"), "\"a\uFFFDz\"");
  // The quote that delimits the literal is the one that needs a backslash: ' within a character, "
  // within a string.
  EXPECT_EQ(quoted_char('\''), R"('\'')");
  EXPECT_EQ(quoted_char('"'), R"('"')");
  EXPECT_EQ(quoted_list(std::vector<std::string>{"a", "b\n"}), R"(["a", "b\n"])");
  EXPECT_EQ(quoted_list(std::vector<std::string>{}), "[]");
}

TEST(Text, NumbersHaveTheirShortestDigits) {
  // The display form writes out its digits without an exponent, however long they get. The debug
  // form always shows that the value is no integer: 1000.0 keeps its ".0", while 1e16 and 2.5e-5
  // take an exponent instead.
  const struct {
    double value;
    const char* display;
    const char* debug;
  } cases[] = {
      {0.0, "0", "0.0"},
      {-0.0, "-0", "-0.0"},
      {1.0, "1", "1.0"},
      {0.1, "0.1", "0.1"},
      {-12.75, "-12.75", "-12.75"},
      {1000.0, "1000", "1000.0"},
      {1e-4, "0.0001", "0.0001"},
      {2.5e-5, "0.000025", "2.5e-5"},
      {1e15, "1000000000000000", "1000000000000000.0"},
      {1e16, "10000000000000000", "1e16"},
      {1.5e21, "1500000000000000000000", "1.5e21"},
      {0.1 + 0.2, "0.30000000000000004", "0.30000000000000004"},
      {std::numeric_limits<double>::infinity(), "inf", "inf"},
      {-std::numeric_limits<double>::infinity(), "-inf", "-inf"},
      {std::nan(""), "NaN", "NaN"},
  };
  // Comparing text rather than values matters for two rows: NaN equals nothing, itself included,
  // and -0.0 equals 0.0 as a number.
  for (const auto& [value, display, debug] : cases) {
    EXPECT_EQ(display_number(value), display);
    EXPECT_EQ(debug_number(value), debug);
  }
  // Shortest among floats, not doubles: 0.1F widened to double would need 0.10000000149011612. The
  // next value, 0.099999994F, is its neighbour below and has to stay distinct from it.
  EXPECT_EQ(display_number(0.1F), "0.1");
  EXPECT_EQ(display_number(0.099999994F), "0.099999994");
  EXPECT_EQ(debug_number(16777216.0F), "16777216.0");

  // The smallest and the largest double run to hundreds of characters without an exponent. Parsing
  // has to return the identical value, hence EXPECT_EQ and no tolerance.
  for (const double value : {std::numeric_limits<double>::denorm_min(),
                             std::numeric_limits<double>::max(), 1.0 / 3.0, 123456789.125}) {
    EXPECT_EQ(std::strtod(debug_number(value).c_str(), nullptr), value);
    EXPECT_EQ(display_number(value).find('e'), std::string::npos);
    EXPECT_EQ(std::strtod(display_number(value).c_str(), nullptr), value);
  }
}

TEST(Text, DurationsUseTheLargestUnitThatFits) {
  // With two arguments, the second counts nanoseconds: 1 and 500'000'000 make 1.5s. Trailing zeros
  // of the fraction are dropped.
  EXPECT_EQ(duration_text(5, 0), "5s");
  EXPECT_EQ(duration_text(1, 500'000'000), "1.5s");
  EXPECT_EQ(duration_text(0, 250'000'000), "250ms");
  EXPECT_EQ(duration_text(0, 1'050'000), "1.05ms");
  EXPECT_EQ(duration_text(0, 1500), "1.5µs");
  EXPECT_EQ(duration_text(uint64_t{0}), "0ns");
  // With one argument, the count is of nanoseconds in total: 90 seconds and a single nanosecond,
  // which takes all nine decimals.
  EXPECT_EQ(duration_text(uint64_t{90'000'000'001}), "90.000000001s");
}

TEST(LimitExceeded, NamesTheLimitAndWhatGovernsIt) {
  const struct {
    LimitKind kind;
    const char* message;
  } cases[] = {
      {LimitKind::DocumentSize,
       "document size exceeded: 9 > 8 (raise the setting `limits.max_document_bytes`)"},
      {LimitKind::AstDepth,
       "query AST depth exceeded: 9 > 8 (fixed by the format constant `MAX_AST_DEPTH`; raising it "
       "requires a feature epoch)"},
      {LimitKind::RegexExpansion,
       "regex/wildcard expansion exceeded: 9 > 8 (raise the setting `limits.max_regex_expansion`)"},
      {LimitKind::OperatorCardinality,
       "operator cardinality exceeded: 9 > 8 (raise the setting "
       "`limits.max_operator_cardinality`)"},
      {LimitKind::VectorDimensions,
       "vector dimensions exceeded: 9 > 8 (fixed by the format constant `MAX_VECTOR_DIMENSIONS`; "
       "raising it requires a feature epoch)"},
      {LimitKind::QueryCaptures,
       "query captures exceeded: 9 > 8 (raise the setting `limits.max_query_captures`)"},
      {LimitKind::StructureInstances,
       "structure instances per document exceeded: 9 > 8 (fixed by the format constant "
       "`MAX_STRUCTURE_INSTANCES_PER_DOC`; raising it requires a feature epoch)"},
      {LimitKind::TopK, "top-k exceeded: 9 > 8 (raise the setting `limits.max_top_k`)"},
      {LimitKind::BatchDocuments,
       "write batch documents exceeded: 9 > 8 (raise the setting `limits.max_batch_documents`)"},
      {LimitKind::BatchBytes,
       "write batch bytes exceeded: 9 > 8 (raise the setting `limits.max_batch_bytes`)"},
      {LimitKind::ResponseBytes,
       "response size exceeded: 9 > 8 (raise the setting `limits.max_response_bytes`)"},
      {LimitKind::TenantConcurrency,
       "per-tenant concurrency exceeded: 9 > 8 (raise the setting "
       "`limits.max_tenant_concurrency`)"},
  };
  // The extra parentheses keep the preprocessor from splitting the macro's arguments at the commas
  // within the braces.
  for (const auto& [kind, message] : cases)
    EXPECT_EQ((LimitExceeded{kind, 9, 8}.message()), message);
  // The largest 64-bit count must print as an unsigned number, not as -1.
  EXPECT_EQ((LimitExceeded{LimitKind::TopK, UINT64_MAX, 10'000}.message()),
            "top-k exceeded: 18446744073709551615 > 10000 (raise the setting `limits.max_top_k`)");
}

}  // namespace
}  // namespace korvel::base
