/*
 * Pins down the tokens that each analyzer version yields, with their texts, byte offsets and
 * positions. Tables of fixed examples cover separators, URL runs, lower case and stems. A second,
 * slower tokenizer written from the definition then serves as the yardstick for version 2 on
 * random text. Most checks go through texts(), which analyzes into a fresh list; the random test
 * also reuses one list from round to round.
 */
#include "index/analyzer.h"

#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/unicode.h"
#include "base/utf8.h"

namespace korvel::index {
namespace {

using testing::ElementsAreArray;

// Copies each text, because the views point into the arena of the list, which ends with this
// function.
std::vector<std::string> texts(uint32_t version, std::string_view text) {
  const TokenList tokens = analyze::analyze(version, text);
  std::vector<std::string> out;
  for (size_t i = 0; i < tokens.size(); ++i) out.emplace_back(tokens.text(i));
  return out;
}

TEST(Analyzer, Tokens) {
  struct Case {
    uint32_t version;
    std::string_view text;
    std::vector<std::string> tokens;
  };
  const std::vector<Case> cases = {
      {2, "", {}},
      {2, " .,;\t\n--", {}},
      {2, "don't snake_case abc123 3rd", {"don", "t", "snake", "case", "abc123", "3rd"}},
      {2, "東京タワー 高い", {"東京タワー", "高い"}},
      {2, "see https://x/y,z now", {"see", "https", "x", "y", "z", "now"}},
      {4, "see https://x/y,z now", {"see", "now"}},
      {4, "HTTP://a\vb c", {"c"}},
      {4, "http:/a https:b ://c", {"http", "a", "https", "b", "c"}},
      {4, "foohttp://x bar", {"foo", "bar"}},
      {4, "http://http://a b httphttps://x", {"b", "http"}},
      {4, "a http://é\r\nb", {"a", "b"}},
      {3, "Running caresses at http://running", {"run", "caress", "at", "http", "run"}},
      {5, "Running caresses at http://running", {"run", "caress", "at"}},
      {0, "Running http://a", {"running", "http", "a"}},
      {7, "Running http://a", {"running", "http", "a"}},
      {2,
       "a\xFF"
       "b \xE6\x9D",
       {"a", "b"}},
  };
  for (const auto& [version, text, tokens] : cases) {
    SCOPED_TRACE(testing::Message() << version << ": " << text);
    EXPECT_THAT(texts(version, text), ElementsAreArray(tokens));
  }
}

// Stored tokens must not change with a library: these words show a change first.
TEST(Analyzer, PinsLowerCaseAndStems) {
  // A sigma at the end of a word becomes ς and elsewhere σ, so lower case depends on the whole
  // token and cannot be built character by character.
  EXPECT_THAT(texts(2, "İSTANBUL Straße ὈΔΥΣΣΕΎΣ ΣΑΣ ǅ Ⅷ x²"),
              ElementsAreArray({"i\u0307stanbul", "straße", "ὀδυσσεύς", "σας", "ǆ", "ⅷ", "x²"}));
  EXPECT_THAT(
      texts(3, "skies dying happily generously national hoping succeeding fluently Ökonomien y"),
      ElementsAreArray({"sky", "die", "happili", "generous", "nation", "hope", "succeed",
                        "fluentli", "ökonomien", "y"}));
}

TEST(Analyzer, RemembersStemsWithoutMixingThemUp) {
  std::string text;
  // Numbers start again at 20,000, and as that is even, each keeps its ending: the last 10,000
  // words repeat the first 10,000 exactly, after 20,000 different ones.
  for (int i = 0; i < 30'000; ++i) {
    text += "word";
    text += std::to_string(i % 20'000);
    text += i % 2 == 0 ? "ing " : "ation ";
  }
  const TokenList stems = analyze::analyze(3, text);
  const TokenList words = analyze::analyze(2, text);
  ASSERT_EQ(stems.size(), words.size());
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string_view word = words.text(i);
    // Both endings lose three bytes: word0ing becomes word0, and word1ation becomes word1at.
    ASSERT_EQ(stems.text(i), word.substr(0, word.size() - 3)) << word;
  }
}

TEST(Analyzer, OffsetsNameTheTextNotTheToken) {
  const TokenList tokens = analyze::analyze(3, "Hello, ÉCOLES! İ ab");
  ASSERT_EQ(tokens.size(), 4u);
  const AnalyzedToken hello = tokens[0];
  EXPECT_EQ(hello.text, "hello");
  EXPECT_EQ(hello.start, 0u);
  EXPECT_EQ(hello.end, 5u);
  EXPECT_EQ(hello.position, 1u);
  EXPECT_EQ(tokens[1].text, "école");
  // É takes two bytes, so the source runs from 7 to 14, seven bytes, while the stemmed text has
  // only six.
  EXPECT_EQ(tokens[1].start, 7u);
  EXPECT_EQ(tokens[1].end, 14u);
  EXPECT_EQ(tokens[2].text, "i\u0307") << "longer than its source";
  EXPECT_EQ(tokens[3].text, "ab");
  EXPECT_EQ(tokens[3].position, 4u);
}

// The definition, one character after the other.
std::vector<std::string> tokenize_naively(std::string_view text) {
  std::vector<std::string> tokens;
  std::string token;
  std::string scratch;
  const auto close = [&] {
    // Lower-cases the token as a whole, as the tokenizer does, so that a final sigma comes out the
    // same.
    if (!token.empty()) tokens.emplace_back(base::to_lower_case(token, scratch));
    token.clear();
  };
  for (const char *at = text.data(), *end = at + text.size(); at != end;) {
    const char* begin = at;
    // Decoding moves `at` behind the character, so `begin` to `at` are its bytes, unchanged.
    if (base::is_alphanumeric(base::next_code_point(at, end))) {
      token.append(begin, at);
    } else {
      close();
    }
  }
  // A token that reaches the end of the text has no separator behind it to close it.
  close();
  return tokens;
}

TEST(Analyzer, AgreesWithTheDefinitionOnRandomText) {
  const uint32_t seed = std::random_device()();
  // Shows the seed with a failure, so that the same texts can be generated again.
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  // Some of these change their length in lower case: İ and Ⱥ grow from two bytes to three, ẞ
  // shrinks from three to two. A text of many Ⱥ thus outgrows an arena sized like its source.
  const std::vector<std::string> pieces = {"a", "Z", "7",    " ", "\n",  ".",      "É",
                                           "ß", "Σ", "İ",    "ẞ", "中",  "\u0301", "²",
                                           "'", "Ⱥ", "\xFF", "K", "🙂"};
  // Lives through all rounds, so tokens or arena bytes left over from an earlier text would show
  // up as a difference.
  TokenList reused;
  for (int round = 0; round < 2000; ++round) {
    std::string text;
    for (size_t length = random() % 40; length > 0; --length)
      text += pieces[random() % pieces.size()];
    ASSERT_THAT(texts(2, text), ElementsAreArray(tokenize_naively(text))) << text;
    analyze::analyze(2, text, reused);
    ASSERT_EQ(reused.size(), tokenize_naively(text).size());
    for (size_t i = 0; i < reused.size(); ++i) {
      const std::string_view source =
          std::string_view(text).substr(reused.start(i), reused.end(i) - reused.start(i));
      std::string scratch;
      // Without stemming, the source range in lower case must give the token again, which ties the
      // offsets to the texts.
      ASSERT_EQ(reused.text(i), base::to_lower_case(source, scratch));
    }
  }
}

}  // namespace
}  // namespace korvel::index
