/*
 * Checks the stages with small definitions in JSON, written out or built by helpers, and compares
 * what comes out as plain text: a normalized string, words joined by bars, or ids joined by
 * blanks. In ids_of a refused definition or a failed encoding shows as its message in place of the
 * ids, so one form of table serves success and failure. The later tests look at whole batches with
 * their masks and type ids, at very long input and at damaged files. The expected ids follow from
 * the small vocabularies in the helpers, so changing one of those changes the tables.
 */
#include "model/tokenizer/tokenizer.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "model/testing/sample_models.h"

namespace korvel::model {
namespace {

using testing::HasSubstr;
using Ids = std::vector<int64_t>;
using TextList = std::vector<std::string_view>;

// Maps A with a combining acute to x, ① to 1, the ligature fi to its letters, and CR to nothing.
constexpr std::string_view CHARACTER_MAP =
    "AAQAAAAwAAANDQAAAAAAgMwYAgCBBQAABgAAgJGEAgCgPQAAAQAAgKwIAgCBBQAAAwAAgA0AAAAMAAAADwAAAA4AAA"
    "ARAAAAEAAAABMAAAASAAAAFQAAABQAAAAXAAAAFgAAABkAAAAYAAAAGwAAABoAAAAdAAAAHAAAAB8AAAAeAAAAIQAA"
    "ACAAAAAjAAAAIgAAACUAAAAkAAAAJwAAACYAAAApAAAAKAAAACsAAAAqAAAALQAAACwAAAAvAAAALgAAADEAAAAwAA"
    "AAMwAAADIAAAA1AAAANAAAADcAAAA2AAAAOQAAADgAAAA7AAAAOgAAAD0AAAA8AAAAPwAAAD4AAABBAAAAQAAAAEMA"
    "AABCAAAARQAAAEQAAABHAAAARgAAAEkAAABIAAAASwAAAEoAAABNAAAAQQgCAE8AAABOAAAAUQAAAFAAAABTAAAAUg"
    "AAAFUAAABUAAAAVwAAAFYAAABZAAAAWAAAAFsAAABaAAAAXQAAAFwAAABfAAAAXgAAAGEAAABgAAAAYwAAAGIAAABl"
    "AAAAZAAAAGcAAABmAAAAaQAAAGgAAABrAAAAagAAAG0AAABsAAAAbwAAAG4AAABxAAAAcAAAAHMAAAByAAAAdQAAAH"
    "QAAAB3AAAAdgAAAHkAAAB4AAAAewAAAHoAAAB9AAAAfAAAAH8AAAB+AAAAgQAAAIAAAACDAAAAggAAAIUAAACEAAAA"
    "hwAAAIYAAACJAAAAiAAAAIsAAACKAAAAjQAAAIwAAACPAAAAjgAAAJEAAACQAAAAkwAAAJIAAACVAAAAlAAAAJcAAA"
    "CWAAAAmQAAAJgAAACbAAAAmgAAAJ0AAACcAAAAnwAAAJ4AAAChAAAAoAAAAKMAAACiAAAApQAAAKQAAACnAAAApgAA"
    "AKkAAACoAAAAqwAAAKoAAACtAAAArAAAAK8AAACuAAAAsQAAALAAAACzAAAAsgAAALUAAAC0AAAAtwAAALYAAAC5AA"
    "AAuAAAALsAAAC6AAAAvQAAALwAAAC/AAAAvgAAAMEAAADAAAAAwwAAAMIAAADFAAAAxAAAAMcAAADGAAAAyQAAAMgA"
    "AADLAAAAygAAAM0AAADMAAAAzwAAAM4AAADRAAAA0AAAANMAAADSAAAA1QAAANQAAADXAAAA1gAAANkAAADYAAAA2w"
    "AAANoAAADdAAAA3AAAAN8AAADeAAAA4QAAAOAAAADjAAAA7xgBAOUAAADkAAAA5wAAAOYAAADpAAAA6AAAAOsAAADq"
    "AAAA7QAAAOwAAADi5AEA7gAAAPEAAADwAAAA8wAAAPIAAAD1AAAA9AAAAPcAAAD2AAAA+QAAAPgAAAD7AAAA+gAAAP"
    "0AAAD8AAAA/wAAAP4AAAAAMQBmaQB4AA==";

// `definition` is a whole file for ids_of; in the tests of single stages it is only the value of
// "type" and the options behind it. `expected` is the full output, or a part of the message in the
// refusal test.
struct Case {
  std::string definition;
  std::string text;
  std::string expected;
};

// Loads the tokenizer anew for each text. Gives the message of an error in place of the ids, so a
// caller can compare either.
std::string ids_of(const std::string& definition, std::string_view text) {
  const auto tokenizer = load_tokenizer(definition);
  if (!tokenizer) return tokenizer.error().message();
  const auto encodings = tokenizer->encode({&text, 1});
  if (!encodings) return encodings.error().message();
  return fmt::to_string(fmt::join(encodings->batch(0, 1).input_ids, " "));
}

std::string repeated(std::string_view part, size_t times) {
  std::string text;
  while (times-- > 0) text += part;
  return text;
}

TEST(Normalizer, EveryKind) {
  // With "strip_accents" null the accents go when lowercase is on, so É becomes e, while false
  // keeps é. NFC leaves the ligature whole and NFKC takes it apart. In the NFD case the dot below
  // moves before the dot above, because canonical order puts lower combining classes first.
  const Case cases[] = {
      {R"("BertNormalizer", "clean_text": true, "handle_chinese_chars": true, "strip_accents": null, "lowercase": true)",
       "É\t\u200b中x", "e  中 x"},
      {R"("BertNormalizer", "clean_text": false, "handle_chinese_chars": false, "strip_accents": false, "lowercase": true)",
       "É\t中", "é\t中"},
      {R"("NFC")", "e\u0301ﬁ", "éﬁ"},
      {R"("NFD")", "\u0227\u0323한", "a\u0323\u0307\u1112\u1161\u11ab"},
      {R"("NFKC")", "e\u0301ﬁ①", "éfi1"},
      {R"("NFKD")", "éﬁ", "e\u0301fi"},
      {R"("Lowercase")", "ΑΣİ", "ασi\u0307"},
      {R"("Strip", "strip_left": true, "strip_right": false)", "\u00a0 a ", "a "},
      {R"("Strip", "strip_left": false, "strip_right": true)", " a\u00a0 ", " a"},
      {R"("Replace", "pattern": {"Regex": " {2,}"}, "content": "_")", "a b   c", "a b_c"},
      {R"("Replace", "pattern": {"String": "."}, "content": "")", "a.b", "ab"},
      {R"("Prepend", "prepend": "▁")", "a", "▁a"},
      {R"("Sequence", "normalizers": [{"type": "NFD"}, {"type": "StripAccents"}])", "Åé", "Ae"},
      {fmt::format(R"("Precompiled", "precompiled_charsmap": "{}")", CHARACTER_MAP), "A\u0301A①\rﬁ",
       "xA1fi"},
  };
  for (const Case& c : cases) {
    DefinitionFile file(R"({"type": )" + c.definition + "}");
    EXPECT_EQ(Normalizer(file.root()).apply(c.text).value(), c.expected) << c.definition;
    // Fails if anything was refused, so it also shows that the options of the case are known.
    EXPECT_TRUE(file.finish()) << c.definition;
  }
}

TEST(PreTokenizer, EveryKind) {
  // Doubled braces are single ones in the result, and fmt writes a bool as true or false, just as
  // JSON does.
  const auto split = [](std::string_view behavior, bool invert = false) {
    return fmt::format(R"("Split", "pattern": {{"String": "-"}}, "behavior": "{}", "invert": {})",
                       behavior, invert);
  };
  // The hyphen cases run one text through each behavior, so they can be read side by side. The
  // pattern a* also matches nothing: such a match parts é from b but makes no word. In the last
  // case just "a" stands at the start of the text, so "b" behind the comma gets no mark.
  const Case cases[] = {
      {R"("BertPreTokenizer")", " a_b,,\u00a0«c$", "a|_|b|,|,|«|c|$"},
      {R"("Whitespace")", "a_b,, c!", "a_b|,,|c|!"},
      {R"("WhitespaceSplit")", "a,b \n c", "a,b|c"},
      {R"("Digits", "individual_digits": true)", "a12b", "a|1|2|b"},
      {R"("Digits", "individual_digits": false)", "a12b", "a|12|b"},
      {R"("Punctuation")", "a b!?", "a b|!|?"},
      {split("Removed"), "a-b--c", "a|b|c"},
      {split("Removed", true), "a-b--c", "-|-|-"},
      {split("Isolated"), "a-b--c", "a|-|b|-|-|c"},
      {split("MergedWithPrevious"), "a-b--c", "a-|b-|-|c"},
      {split("MergedWithNext"), "a-b--c", "a|-b|-|-c"},
      {split("Contiguous"), "a-b--c", "a|-|b|--|c"},
      {R"("Split", "pattern": {"Regex": "a*"}, "behavior": "Isolated", "invert": false)", "ébaac",
       "é|b|aa|c"},
      {R"("ByteLevel", "add_prefix_space": true, "trim_offsets": true)", "it's  é\n",
       "Ġit|'s|Ġ|ĠÃ©|Ċ"},
      {R"("Metaspace", "replacement": "▁", "add_prefix_space": true)", "a  b", "▁a|▁|▁b"},
      {R"("Metaspace", "replacement": "▁", "prepend_scheme": "never", "split": false)", "a b",
       "a▁b"},
      {R"("Sequence", "pretokenizers": [{"type": "Punctuation"}, {"type": "Metaspace", "replacement": "▁", "prepend_scheme": "first"}])",
       "a,b c", "▁a|,|b|▁c"},
  };
  for (const Case& c : cases) {
    DefinitionFile file(R"({"type": )" + c.definition + "}");
    std::vector<std::string> words;
    EXPECT_TRUE(PreTokenizer(file.root()).split({c.text, true}, [&](Piece word) {
      // A copy, since rewriting steps hand out views of strings that are gone afterwards.
      words.emplace_back(word.text);
    }));
    EXPECT_EQ(fmt::to_string(fmt::join(words, "|")), c.expected) << c.definition;
    EXPECT_TRUE(file.finish()) << c.definition;
  }
}

// "<0x78>" spells the byte of x, so x is known only with byte fallback; y has no token of either
// sort.
std::string bpe(std::string_view options) {
  return fmt::format(
      R"({{"model": {{"type": "BPE", {}, "vocab": {{"?": 0, "a": 1, "b": 2, "c": 3, "ab": 4, "bc": 5, "abc": 6, "aa": 7, "<0x78>": 8}}}}}})",
      options);
}

// Ids are places in the list. "abc" is cut into a and bc, with -2 - 2.5 = -4.5, rather than ab and
// c, with -3 - 2 = -5.
std::string unigram(std::string_view options) {
  return fmt::format(
      R"({{"model": {{"type": "Unigram", {}, "vocab": [["?", 0], ["a", -2], ["b", -2], ["c", -2], ["ab", -3], ["bc", -2.5], ["<0x78>", -9]]}}}})",
      options);
}

// `flags` names the flags that are true. The id 9 is ignored: the model has three tokens, so X
// gets 3. The normalizer lowercases, so an added token marked as normalized is searched for as x
// and found in both spellings.
std::string with_added(std::string_view content, std::string_view flags) {
  std::string token = fmt::format(R"("id": 9, "special": false, "content": "{}")", content);
  for (const char* flag : {"single_word", "lstrip", "rstrip", "normalized"})
    token += fmt::format(R"(, "{}": {})", flag, flags.contains(flag));
  return fmt::format(R"({{"added_tokens": [{{{}}}], "normalizer": {{"type": "Lowercase"}},
      "model": {{"merges": [], "vocab": {{" ": 0, "a": 1, "x": 2}}}}}})",
                     token);
}

// In the first BPE case "abcaaab" merges b c first, then a b, then a a: a bc a a a b, a bc a a ab,
// a bc aa ab, which is 1 5 7 4. In the second a b comes first, so abc forms, and y leaves no id
// because no unknown token is named. With "ignore_merges" a word that is itself a token is taken
// whole. Neighbouring unknown characters share one id with "fuse_unk" and have one each without
// it.
const Case TOKEN_CASES[] = {
    {samples::word_tokenizer({"?", "un", "##a", "##able", "a"}), "Unable unaa unx a",
     "1 3 1 2 2 0 4"},
    {samples::word_tokenizer({"?", "a", "##a"}), repeated("a", 101), "0"},
    {bpe(R"("merges": ["b c", "a b", "a a"])"), "abcaaab", "1 5 7 4"},
    {bpe(R"("merges": [["a", "b"], ["b", "c"], ["ab", "c"]])"), "abcybc", "6 5"},
    {bpe(R"("merges": [], "ignore_merges": true)"), "abc", "6"},
    {bpe(R"("merges": [], "unk_token": "?")"), "ayyb", "1 0 0 2"},
    {bpe(R"("merges": [], "unk_token": "?", "fuse_unk": true, "byte_fallback": true)"), "xayyb",
     "8 1 0 2"},
    {R"({"model": {"type": "BPE", "continuing_subword_prefix": "#", "end_of_word_suffix": "$", "merges": ["a #a"], "vocab": {"a": 0, "#a": 1, "#a$": 2, "aa": 3}}})",
     "aaaa", "3 1 2"},
    {unigram(R"("unk_id": 0)"), "abcxyab", "1 5 0 4"},
    {unigram(R"("unk_id": 0, "byte_fallback": true)"), "xxayb", "6 6 1 0 2"},
    {with_added("X", ""), "aX xa", "1 3 0 2 1"},
    {with_added("X", "normalized"), "aX xa", "1 3 0 3 1"},
    {with_added("X", "single_word"), "aX X", "1 2 0 3"},
    {with_added("X", "lstrip"), "a  X a", "1 3 0 1"},
    {with_added("X", "rstrip"), "a X  a", "1 0 3 1"},
};

TEST(Tokenizer, EveryModelAndAddedTokens) {
  for (const Case& c : TOKEN_CASES)
    EXPECT_EQ(ids_of(c.definition, c.text), c.expected) << c.definition;
}

TEST(Tokenizer, RefusesByNameWhatItDoesNotKnow) {
  const auto with = [](std::string_view options) {
    return samples::word_tokenizer({"?"}, options);
  };
  // The text matters only where the failure comes while encoding, as for y or the pattern that
  // backtracks; the others fail while loading. `substr(1)` drops an opening brace so that two
  // objects become one. The 5000 nested sequences have to be refused by their depth before
  // recursion uses up the stack.
  const Case cases[] = {
      {"{", "", "parse error"},
      {R"({"model": {"type": "WordLevel"}})", "", R"(model: unknown type "WordLevel")"},
      {with(R"("post_processor": {"type": "Sequence", "processors": [{"type": "New"}]},)"), "",
       R"(post_processor.processors[0]: unknown type "New")"},
      {with(R"("truncation": {"max_length": 1, "strategy": "Any"},)"), "",
       R"(truncation: unknown strategy "Any")"},
      {with(R"("padding": {"strategy": {"Fixed": 4000000000}, "pad_id": 0, "pad_type_id": 0},)"),
       "", "pads to more than"},
      {bpe(R"("merges": [], "shuffle": true)"), "", R"(model: unknown option "shuffle")"},
      {bpe(R"("merges": [], "dropout": 0.1)"), "", R"("dropout")"},
      {bpe(R"("merges": ["c a"])"), "", R"(the merge of "c" and "a")"},
      {bpe(R"("merges": [], "unk_token": "!")"), "y", R"(lacks the unknown token "!")"},
      {unigram(R"("unk_id": 7)"), "", R"("unk_id" lies outside)"},
      {unigram(R"("unk_id": null)"), "y", "a character is unknown"},
      {R"({"normalizer": {"type": "Replace", "pattern": {"Regex": "("}}})", "",
       R"(normalizer.pattern: "(": )"},
      {R"({"normalizer": )" + repeated(R"({"type": "Sequence", "normalizers": [)", 5000) +
           repeated("]}", 5000) + "}",
       "", "nested more than 16 deep"},
      {R"({"normalizer": {"type": "Replace", "pattern": {"Regex": "(a|aa)+\\1$"}, "content": ""},)" +
           bpe(R"("merges": [])").substr(1),
       repeated("a", 80) + "b", "regular expression: retry-limit"},
  };
  for (const Case& c : cases) EXPECT_THAT(ids_of(c.definition, c.text), HasSubstr(c.expected));
}

// The vocabulary numbers ?, a, b and c from 0 to 3, so the ids tell the texts apart: a stands in
// the first, b and c in the seconds. Options end in a comma, as further members of the object
// follow them.
EncodedBatch pair_batch(std::string_view options, std::string_view first, const TextList& seconds) {
  const auto tokenizer = load_tokenizer(samples::word_tokenizer({"?", "a", "b", "c"}, options));
  return tokenizer.value().encode_pairs(first, seconds).value().batch(0, seconds.size());
}

TEST(Tokenizer, PairsTakeTheirOrderAndTypesFromThePostProcessor) {
  EXPECT_EQ(pair_batch("", "a a", {"b"}).token_type_ids, (Ids{0, 0, 1}));
  EXPECT_EQ(pair_batch(R"("post_processor": {"type": "RobertaProcessing"},)", "a a", {"b"})
                .token_type_ids,
            (Ids{0, 0, 0}));
  // The template puts B before A, so b comes first with type 5, then both a with type 2. The
  // special token between them leaves no id.
  const EncodedBatch arranged =
      pair_batch(R"("post_processor": {"type": "TemplateProcessing", "single": [],
      "pair": [{"Sequence": {"id": "B", "type_id": 5}}, {"SpecialToken": {}}, {"Sequence": {"id": "A", "type_id": 2}}]},)",
                 "a a", {"b"});
  EXPECT_EQ(arranged.input_ids, (Ids{2, 1, 1}));
  EXPECT_EQ(arranged.token_type_ids, (Ids{5, 2, 2}));
}

TEST(Tokenizer, CutsAndPadsByTheRulesOfTheFile) {
  const auto cut = [](std::string_view rule, size_t first, size_t second) {
    const std::string options =
        fmt::format(R"("truncation": {{"max_length": 5, "stride": 0, "strategy": {}}},)", rule);
    // The last token of the second text is c, so the ids show which end was cut. `second` must be
    // at least 1, or the count of b would wrap.
    return pair_batch(options, repeated("a ", first), {repeated("b ", second - 1) + "c"}).input_ids;
  };
  // The limit leaves 2 for the shorter side and 3 for the longer; on this tie the second text gets
  // the 3.
  EXPECT_EQ(cut(R"("LongestFirst")", 6, 6), (Ids{1, 1, 2, 2, 2}));
  EXPECT_EQ(cut(R"("LongestFirst")", 1, 9), (Ids{1, 2, 2, 2, 2}));
  EXPECT_EQ(cut(R"("LongestFirst")", 9, 2), (Ids{1, 1, 1, 2, 3}));
  EXPECT_EQ(cut(R"("OnlyFirst")", 2, 4), (Ids{1, 2, 2, 2, 3}));
  // Twelve tokens are 7 too many; cut on the left, the second text keeps its last two, b and c.
  EXPECT_EQ(cut(R"("OnlySecond", "direction": "Left")", 3, 9), (Ids{1, 1, 1, 2, 3}));

  // Rows without tokens still come out one wide, as padding.
  EXPECT_EQ(pair_batch("", "", {"", ""}).attention_mask, (Ids{0, 0}));
  const EncodedBatch fixed = pair_batch(
      R"("padding": {"strategy": {"Fixed": 2}, "direction": "Left", "pad_id": 7, "pad_type_id": 4},)",
      "a", {"", "b b"});
  // The first row is padded to 2 on the left with id 7 and type 4. The second has 3 tokens and
  // stays that long, so the batch is 3 wide, and the first is filled up on the right with zeros.
  EXPECT_EQ(fixed.input_ids, (Ids{7, 1, 0, 1, 2, 2}));
  EXPECT_EQ(fixed.attention_mask, (Ids{0, 1, 0, 1, 1, 1}));
  EXPECT_EQ(fixed.token_type_ids, (Ids{4, 0, 0, 0, 1, 1}));
  EXPECT_EQ(
      pair_batch(
          R"("padding": {"strategy": "BatchLongest", "pad_to_multiple_of": 4, "pad_id": 7, "pad_type_id": 0},)",
          "a", {"b"})
          .input_ids,
      (Ids{1, 2, 7, 7}));
}

// Anything quadratic would take hours.
TEST(Tokenizer, TakesEnormousWords) {
  const std::string nfc = R"({"normalizer": {"type": "NFC"},)";
  // In each pair the dot above comes before the dot below, so normalizing has to reorder a run of
  // 600'000 marks.
  const std::string text = repeated("ab", 300'000) + repeated("\u0307\u0323", 300'000);
  // 512 is the limit that holds when a file has no truncation, and each ab is token 4, so the
  // marks lie beyond the cut. The blank added to the ids matches the one at the end of the
  // repeated string.
  EXPECT_EQ(ids_of(nfc + bpe(R"("merges": ["a b"])").substr(1), text) + " ", repeated("4 ", 512));
  EXPECT_EQ(ids_of(unigram(R"("unk_id": 0)"), text) + " ", repeated("4 ", 512));
  // The model has the blank as token 0, and the added one keeps that id. As it takes the blanks on
  // both sides along, one match covers the whole million.
  EXPECT_EQ(ids_of(with_added(" ", "lstrip rstrip"), repeated(" ", 1'000'000) + "a"), "0 1");
}

TEST(Tokenizer, SurvivesDamage) {
  std::vector<std::string> files = {
      fmt::format(R"({{"normalizer": {{"type": "Precompiled", "precompiled_charsmap": "{}"}},)",
                  CHARACTER_MAP) +
      unigram(R"("unk_id": 0)").substr(1)};
  // Indices into TOKEN_CASES: a WordPiece file, BPE with merges as pairs, BPE with a prefix and a
  // suffix, and one with an added token. A case put in before them shifts these.
  for (const size_t index : {0, 3, 7, 13}) files.push_back(TOKEN_CASES[index].definition);
  for (const std::string& file : files) {
    for (size_t at = 0; at < file.size(); ++at) {
      // A file cut short lacks at least its last brace, so no beginning of it may load.
      EXPECT_FALSE(load_tokenizer(file.substr(0, at)));
      std::string damaged = file;
      // Flips one of the five lowest bits, chosen by the place: bit 2 for the byte at 7.
      damaged[at] ^= 1 << at % 5;
      // Ids and a message are both fine, as a flip may leave a valid file; what counts is an
      // answer instead of a crash.
      EXPECT_NE(ids_of(damaged, "A\u0301 abc X①\rﬁ"), "");
    }
  }
}

}  // namespace
}  // namespace korvel::model
