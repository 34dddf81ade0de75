/*
 * Turns a definition into a flat list of steps, each of which takes a piece of text and hands
 * smaller or rewritten pieces to a sink. Nested sequences are flattened while loading. Splitting
 * runs depth first: a piece that a step hands on goes through the later steps before the step
 * looks for its next one, so words come out in text order. Steps that split pass views into their
 * piece; steps that rewrite pass a view of a string of their own, which lives until the sink
 * returns. One status is shared by the whole run, and a failure in it turns later pieces away.
 */
#include "model/tokenizer/pre_tokenizer.h"

#include <array>
#include <string>

#include "base/result.h"
#include "base/unicode.h"
#include "model/tokenizer/characters.h"
#include "model/tokenizer/pattern.h"

namespace korvel::model {
namespace {

using Step = PreTokenizer::Step;

// Each step calls the next, so this bounds a recursion.
constexpr size_t STEPS_MAX = 256;

// The alternatives are tried in order. A word takes one blank before it along, and \s+(?!\S)
// leaves the last blank of a run to what follows: " it's  é" gives " it", "'s", " " and " é".
constexpr std::string_view BYTE_LEVEL_WORDS =
    R"('s|'t|'re|'ve|'m|'ll|'d| ?\p{L}+| ?\p{N}+| ?[^\s\p{L}\p{N}]+|\s+(?!\S)|\s+)";

// What becomes of the delimiters that a text is split at.
enum class Delimiters { Removed, Isolated, MergedWithPrevious, MergedWithNext, Contiguous };

Delimiters read_behavior(const Definition& definition, std::optional<Delimiters> fallback = {}) {
  return definition.choice(
      "behavior", {"Removed", "Isolated", "MergedWithPrevious", "MergedWithNext", "Contiguous"},
      fallback);
}

// Makes words of the consecutive stretches of a piece, each a delimiter or not.
class Splitter {
 public:
  Splitter(Piece piece, Delimiters delimiters, PieceSink words)
      : piece_(piece), delimiters_(delimiters), words_(words) {}

  // Stretches have to come in order and without gaps, since joining just lengthens the view over
  // the bytes behind it. With MergedWithNext "a-b--c" becomes a, -b, - and -c: a delimiter starts
  // a word there, and text joins the delimiter before it.
  void add(std::string_view stretch, bool is_delimiter) {
    if (word_ && joins_word(is_delimiter)) {
      word_ = std::string_view(word_->data(), word_->size() + stretch.size());
    } else {
      finish();
      if (!is_delimiter || delimiters_ != Delimiters::Removed) word_ = stretch;
    }
    // Set for removed delimiters too: it tells of the last stretch, not of the last word.
    after_delimiter_ = is_delimiter;
  }

  // Has to be called once more behind the last stretch, whose word is still held back; with no
  // word open it does nothing.
  void finish() {
    if (word_) words_(piece_.narrowed_to(*word_));
    word_.reset();
  }

 private:
  // Asked only while a word is open, so the initial after_delimiter_ is never read.
  // MergedWithPrevious joins one delimiter to the text before it, so "b--" gives "b-" and "-".
  bool joins_word(bool is_delimiter) const {
    switch (delimiters_) {
      case Delimiters::MergedWithPrevious:
        return is_delimiter && !after_delimiter_;
      case Delimiters::MergedWithNext:
        return !is_delimiter && after_delimiter_;
      case Delimiters::Contiguous:
        return is_delimiter == after_delimiter_;
      default:
        return false;
    }
  }

  Piece piece_;
  Delimiters delimiters_;
  PieceSink words_;
  std::optional<std::string_view> word_;
  bool after_delimiter_ = false;
};

// An inverted pattern makes delimiters of the text between the matches: with Removed, "a-b--c"
// then leaves its three hyphens.
Step split_at_pattern(Pattern pattern, Delimiters delimiters, bool invert = false) {
  return [=](Piece piece, PieceSink words) -> Status {
    Splitter splitter(piece, delimiters, words);
    KORVEL_TRY_VOID(pattern.scan(piece.text, [&](std::string_view stretch, bool is_match) {
      splitter.add(stretch, is_match != invert);
    }));
    splitter.finish();
    return {};
  };
}

template <bool (*IS_DELIMITER)(char32_t)>
Step split_at_characters(Delimiters delimiters) {
  return [=](Piece piece, PieceSink words) {
    Splitter splitter(piece, delimiters, words);
    const char* done = piece.text.begin();
    for_each_character(piece.text, [&](char32_t c, std::string_view bytes) {
      if (!IS_DELIMITER(c)) return;
      // An empty stretch between two adjacent delimiters would pass for text and keep Contiguous
      // from joining them.
      if (done != bytes.begin()) splitter.add({done, bytes.begin()}, false);
      splitter.add(bytes, true);
      done = bytes.end();
    });
    if (done != piece.text.end()) splitter.add({done, piece.text.end()}, false);
    splitter.finish();
    return Status();
  };
}

Step split_at_space() { return split_at_characters<base::is_white_space>(Delimiters::Removed); }

// An empty prefix changes nothing, because each text starts with it. The longer string is a
// temporary that lives until the sink has returned.
Status prepend(std::string_view prefix, Piece piece, PieceSink words) {
  if (piece.text.starts_with(prefix)) {
    words(piece);
  } else {
    words({std::string(prefix).append(piece.text), piece.is_first});
  }
  return {};
}

// Every byte as a visible character: those that are one in Latin-1 as that, the others in their
// order from U+0100 on.
Status spell_bytes(Piece piece, PieceSink words) {
  // The spares start above the last byte value, so no two bytes share a character. The 32 control
  // bytes below the blank come first, which makes a blank U+0120 and a line feed U+010A.
  static constexpr std::array<char32_t, 256> SPELLING = [] {
    std::array<char32_t, 256> spelling{};
    char32_t next_spare = 0x100;
    for (char32_t byte = 0; byte < 256; ++byte) {
      const bool is_visible = (byte > ' ' && byte < 0x7F) || (byte > 0xA0 && byte != 0xAD);
      spelling[byte] = is_visible ? byte : next_spare++;
    }
    return spelling;
  }();
  std::string spelled;
  // As a plain char, a byte from 0x80 on could be negative and index before the table.
  for (const uint8_t byte : piece.text) base::append_utf8(spelled, SPELLING[byte]);
  words({spelled, piece.is_first});
  return {};
}

// The order matters: prefix and pattern look for real blanks, which spell_bytes replaces. The
// prefix goes before each piece that reaches the step, not just the first of a text.
void add_byte_level(const Definition& definition, std::vector<Step>& steps) {
  definition.ignore({"trim_offsets"});
  if (definition.flag("add_prefix_space")) steps.push_back(std::bind_front(prepend, " "));
  if (definition.flag("use_regex", true))
    steps.push_back(
        split_at_pattern(Pattern::regex(BYTE_LEVEL_WORDS).value(), Delimiters::Isolated));
  steps.push_back(spell_bytes);
}

// Blanks become a visible mark, which then begins each word.
void add_metaspace(const Definition& definition, std::vector<Step>& steps) {
  enum class Prepend { First, Never, Always };
  const std::string mark(definition.text("replacement"));
  if (mark.empty() || first_character(mark) != mark)
    definition.refuse("\"replacement\" must be one character");
  // Older files say it with a flag.
  definition.ignore({"str_rep"});
  const bool add_prefix_space = definition.flag("add_prefix_space", true);
  auto scheme =
      definition.choice<Prepend>("prepend_scheme", {"first", "never", "always"}, Prepend::Always);
  // A flag that is false wins over whatever the scheme says.
  if (!add_prefix_space) scheme = Prepend::Never;

  steps.push_back([=](Piece piece, PieceSink words) {
    std::string marked;
    for (const char byte : piece.text) byte == ' ' ? marked += mark : marked += byte;
    const bool prepends = scheme == Prepend::Always || (scheme == Prepend::First && piece.is_first);
    // A piece that began with a blank already has its mark and gets no second one.
    return prepend(prepends ? std::string_view(mark) : "", {marked, piece.is_first}, words);
  });
  if (definition.flag("split", true))
    steps.push_back(split_at_pattern(Pattern::literal(mark), Delimiters::MergedWithNext));
}

}  // namespace

// A type other than a sequence becomes one to three steps, listed in the order in which they run.
// The bound is asked again for each child of a sequence.
void PreTokenizer::add(const Definition& definition) {
  const std::string_view type = definition.text("type");
  if (steps_.size() >= STEPS_MAX) {
    definition.refuse("too many steps");
  } else if (type == "Sequence") {
    for (const Definition& step : definition.children("pretokenizers")) add(step);
  } else if (type == "BertPreTokenizer") {
    steps_.push_back(split_at_space());
    steps_.push_back(split_at_characters<is_punctuation>(Delimiters::Isolated));
  } else if (type == "Whitespace") {
    steps_.push_back(split_at_space());
    // Here the word characters are the delimiters: Contiguous parts their runs from the runs of
    // everything else, so "a_b,," gives "a_b" and ",,".
    steps_.push_back(split_at_characters<is_word_character>(Delimiters::Contiguous));
  } else if (type == "WhitespaceSplit") {
    steps_.push_back(split_at_space());
  } else if (type == "Digits") {
    steps_.push_back(split_at_characters<base::is_number>(
        definition.flag("individual_digits") ? Delimiters::Isolated : Delimiters::Contiguous));
  } else if (type == "Punctuation") {
    steps_.push_back(
        split_at_characters<is_punctuation>(read_behavior(definition, Delimiters::Isolated)));
  } else if (type == "Split") {
    steps_.push_back(split_at_pattern(Pattern::load(definition.child("pattern")),
                                      read_behavior(definition), definition.flag("invert")));
  } else if (type == "ByteLevel") {
    add_byte_level(definition, steps_);
  } else if (type == "Metaspace") {
    add_metaspace(definition, steps_);
  } else {
    definition.refuse_type();
  }
}

void PreTokenizer::run_from(size_t step, Piece piece, PieceSink words, Status& status) const {
  // Steps may hand on empty pieces; they end here, so no later step and no caller sees one. A sink
  // cannot stop the step that calls it, so after a failure the pieces still to come are turned
  // away.
  if (piece.text.empty() || !status) return;
  if (step == steps_.size()) return words(piece);
  Status own = steps_[step](piece, [&](Piece part) { run_from(step + 1, part, words, status); });
  // Success is not copied: it would wipe out a failure that a later step left in the shared
  // status.
  if (!own) status = std::move(own);
}

Status PreTokenizer::split(Piece text, PieceSink words) const {
  Status status;
  run_from(0, text, words, status);
  return status;
}

}  // namespace korvel::model
