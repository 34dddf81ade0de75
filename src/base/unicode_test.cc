/*
 * Tests the UTF-8 reader, writer and repair, then the character properties, trimming and
 * lower-casing built on them. Damaged input comes from a table; valid input is written and read
 * back over the whole code space. The property tests pin results that come from the linked Unicode
 * library, so a different version of its data can show up here.
 */
#include "base/unicode.h"

#include <vector>

#include <gtest/gtest.h>

#include "base/utf8.h"

namespace korvel::base {
namespace {

// The reader advances `at` itself. The loop ends on equality, so a step past the end would never
// be noticed.
std::vector<char32_t> code_points(std::string_view text) {
  std::vector<char32_t> out;
  const char* at = text.data();
  while (at != text.data() + text.size())
    out.push_back(next_code_point(at, text.data() + text.size()));
  return out;
}

TEST(Utf8, DamagedSequencesEndWhereTheyStopBeingValid) {
  // `valid` counts the bytes before the first damage. Repair writes one U+FFFD for each piece that
  // began validly: E6 97 before z is one piece, whereas in E0 80 80 no second byte fits, so each
  // byte gets its own.
  const struct {
    std::string text;
    size_t valid;
    std::string repaired;
  } cases[] = {
      {"plain ascii, longer than one word", 33, "plain ascii, longer than one word"},
      {"aé日😀z", 11, "aé日😀z"},
      {"a\uFFFDz", 5, "a\uFFFDz"},
      {"\x80", 0, "\uFFFD"},
      {"ab\xC0\xAF", 2, "ab\uFFFD\uFFFD"},                             // overlong
      {"\xE0\x80\x80", 0, "\uFFFD\uFFFD\uFFFD"},                       // overlong
      {"\xED\xA0\x80", 0, "\uFFFD\uFFFD\uFFFD"},                       // a surrogate
      {"\xF4\x90\x80\x80", 0, "\uFFFD\uFFFD\uFFFD\uFFFD"},             // above U+10FFFF
      {"0123456789abcdef\xF0\x9F\x98", 16, "0123456789abcdef\uFFFD"},  // cut off
      {"\xE6\x97z", 0, "\uFFFDz"},
  };
  for (const auto& [text, valid, repaired] : cases) {
    EXPECT_EQ(valid_utf8_length(text), valid);
    EXPECT_EQ(is_valid_utf8(text), valid == text.size());
    EXPECT_EQ(to_valid_utf8(text), repaired);
  }
}

TEST(Utf8, EveryCodePointReadsBack) {
  std::string text;
  std::vector<char32_t> expected;
  // Takes each character below U+3000 and then every 61st, which keeps the text short yet reaches
  // all lengths of encoding. Surrogates are left out because UTF-8 has no form for them.
  for (char32_t c = 0; c <= 0x10FFFF; c += c < 0x3000 ? 1 : 61) {
    if (c >= 0xD800 && c <= 0xDFFF) continue;
    append_utf8(text, c);
    expected.push_back(c);
  }
  EXPECT_TRUE(is_valid_utf8(text));
  EXPECT_EQ(code_points(text), expected);
}

TEST(Unicode, Properties) {
  EXPECT_TRUE(is_alphabetic('a') && is_alphabetic(U'ª') && is_alphabetic(U'日'));
  // 0x110000 is the first value past Unicode: its page would be number 4352, one beyond the table,
  // and it gets no classes.
  EXPECT_FALSE(is_alphabetic('_') || is_alphabetic('1') || is_alphabetic(U'²') ||
               is_alphabetic(U'\u0301') || is_alphabetic(0x110000));
  EXPECT_TRUE(is_number('7') && is_number(U'²') && is_number(U'Ⅷ') && is_number(U'٣'));
  EXPECT_FALSE(is_number('x') || is_number(U'日'));

  // The sweep goes through the class pages of all planes, so a wrong bit anywhere would add to the
  // 25 characters expected.
  std::vector<char32_t> white_space;
  for (char32_t c = 0; c <= 0x10FFFF; ++c)
    if (is_white_space(c)) white_space.push_back(c);
  EXPECT_EQ(white_space, (std::vector<char32_t>{
                             9,      10,     11,     12,     13,     32,     0x85,   0xA0,   0x1680,
                             0x2000, 0x2001, 0x2002, 0x2003, 0x2004, 0x2005, 0x2006, 0x2007, 0x2008,
                             0x2009, 0x200A, 0x2028, 0x2029, 0x202F, 0x205F, 0x3000}));
}

TEST(Unicode, TrimsWhiteSpaceOfAnyLength) {
  EXPECT_EQ(trim_white_space("\u3000 a b\t\u00A0\n"), "a b");
  EXPECT_EQ(trim_white_space("日"), "日");
  EXPECT_EQ(trim_white_space(" \u2003 "), "");
  // A0 ends the encoding of the no-break space, C2 A0, but alone it is a damaged byte and must
  // stay.
  EXPECT_EQ(trim_white_space("a\xA0"), "a\xA0");
}

TEST(Unicode, LowerCaseLooksAtTheWholeToken) {
  std::string scratch;
  const std::string_view plain = "already lower 1";
  // Compares addresses, not text: an unchanged token has to come back as the same view, without a
  // copy.
  EXPECT_EQ(to_lower_case(plain, scratch).data(), plain.data());
  // @ and [ are the neighbours of A and Z in ASCII and must not be shifted along with them.
  EXPECT_EQ(to_lower_case("MiXed@[Z", scratch), "mixed@[z");
  EXPECT_EQ(to_lower_case("ÀÉÎ", scratch), "àéî");
  EXPECT_EQ(to_lower_case("ΟΔΟΣ", scratch), "οδος");
  // One character of two bytes becomes an i and a combining dot, three bytes together.
  EXPECT_EQ(to_lower_case("İ", scratch), "i\u0307");
  EXPECT_EQ(to_lower_case("ȺȾ", scratch), "ⱥⱦ");  // two bytes become three
  // Accented capitals and the stray byte C1 pass through, since this mapping touches nothing
  // outside A to Z.
  EXPECT_EQ(to_ascii_lower_case("AZ@[`az{ÀÉÎ\xC1"), "az@[`az{ÀÉÎ\xC1");
}

}  // namespace
}  // namespace korvel::base
