/*
 * Builds a list of rewriting steps from a definition and runs a text through them. add() picks the
 * steps by the option "type", calling itself for sequences, so nested ones end up flat in a single
 * list in the order in which they are to run. apply() copies the text and passes that copy from
 * step to step, ending at the first one that fails. Options are read while the list is built, and
 * the steps own what they need of them.
 */
#include "model/tokenizer/normalizer.h"

#include "base/result.h"
#include "base/unicode.h"
#include "model/tokenizer/character_map.h"
#include "model/tokenizer/characters.h"
#include "model/tokenizer/normal_forms.h"
#include "model/tokenizer/pattern.h"

namespace korvel::model {
namespace {

// write(out, code point, its bytes) appends what is to stand for each character.
template <typename Write>
void rewrite_characters(std::string& text, Write write) {
  std::string out;
  out.reserve(text.size());
  for_each_character(text, [&](char32_t c, std::string_view bytes) { write(out, c, bytes); });
  text = std::move(out);
}

void remove_marks(std::string& text, bool (*is_removed)(char32_t)) {
  if (is_ascii(text)) return;
  rewrite_characters(text, [&](std::string& out, char32_t c, std::string_view bytes) {
    if (!is_removed(c)) out += bytes;
  });
}

// Tabs and line ends don't count as invisible, so they reach the second line and become spaces:
// "a\tb\n" gives "a b ". ASCII texts can't be skipped here, since they may hold control
// characters.
void clean(std::string& text) {
  rewrite_characters(text, [](std::string& out, char32_t c, std::string_view bytes) {
    if (c == base::REPLACEMENT_CHARACTER || is_invisible(c)) return;
    out += base::is_white_space(c) ? " " : bytes;
  });
}

// Each ideograph brings its own two spaces, so two in a row have two spaces between them.
void set_ideographs_apart(std::string& text) {
  if (is_ascii(text)) return;
  rewrite_characters(text, [](std::string& out, char32_t c, std::string_view bytes) {
    const std::string_view margin = is_ideograph(c) ? " " : "";
    out.append(margin).append(bytes).append(margin);
  });
}

Normalizer::Step replace_step(const Definition& definition) {
  // Both captures are made once, when the step is built. The content is copied because the
  // definition's text points into its file.
  return [pattern = Pattern::load(definition.child("pattern")),
          content = std::string(definition.text("content"))](std::string& text) -> Status {
    std::string out;
    KORVEL_TRY_VOID(pattern.scan(text, [&](std::string_view stretch, bool is_match) {
      out += is_match ? content : stretch;
    }));
    // Reached only after a full scan, so a failed one leaves the text as it was.
    text = std::move(out);
    return {};
  };
}

}  // namespace

void Normalizer::add_rewrite(std::function<void(std::string&)> rewrite) {
  steps_.push_back([rewrite = std::move(rewrite)](std::string& text) {
    rewrite(text);
    return Status();
  });
}

// The steps run in the order in which they are added here. All four flags are read whatever their
// values, or finish() would report the rest as unknown.
void Normalizer::add_bert(const Definition& definition) {
  const bool lowercase = definition.flag("lowercase");
  if (definition.flag("clean_text")) add_rewrite(clean);
  if (definition.flag("handle_chinese_chars")) add_rewrite(set_ideographs_apart);
  // If the option is absent or null, accents are removed exactly when the text is lowercased.
  if (definition.flag("strip_accents", lowercase)) {
    add_rewrite([](std::string& text) {
      // Splits a letter such as é into e and its accent, so that the accent can be removed by
      // itself.
      decompose(text, Equivalence::Canonical);
      remove_marks(text, is_nonspacing_mark);
    });
  }
  if (lowercase) add_rewrite(lower_each_character);
}

void Normalizer::add(const Definition& definition) {
  const std::string_view type = definition.text("type");
  const auto equivalence =
      type.starts_with("NFK") ? Equivalence::Compatibility : Equivalence::Canonical;
  if (type == "Sequence") {
    for (const Definition& step : definition.children("normalizers")) add(step);
  } else if (type == "BertNormalizer") {
    add_bert(definition);
  } else if (type == "NFC" || type == "NFKC") {
    add_rewrite([=](std::string& text) { compose(text, equivalence); });
  } else if (type == "NFD" || type == "NFKD") {
    add_rewrite([=](std::string& text) { decompose(text, equivalence); });
  } else if (type == "Lowercase") {
    add_rewrite(lower_each_character);
  } else if (type == "StripAccents") {
    // Without a decomposition first: a precomposed é stays, unless an earlier step has split it.
    add_rewrite([](std::string& text) { remove_marks(text, is_mark); });
  } else if (type == "Strip") {
    if (definition.flag("strip_left"))
      add_rewrite([](std::string& text) {
        // The difference in size is the number of leading bytes to drop: for "  ab" it is 4 - 2 =
        // 2.
        text.erase(0, text.size() - without_leading_space(text).size());
      });
    if (definition.flag("strip_right"))
      add_rewrite([](std::string& text) { text.resize(without_trailing_space(text).size()); });
  } else if (type == "Prepend") {
    add_rewrite([prefix = std::string(definition.text("prepend"))](std::string& text) {
      if (!text.empty()) text.insert(0, prefix);
    });
  } else if (type == "Replace") {
    steps_.push_back(replace_step(definition));
  } else if (type == "Precompiled") {
    auto map = CharacterMap::decode(definition.text("precompiled_charsmap"));
    // Adds no step when the map can't be decoded; the refusal makes finish() fail.
    if (!map) return definition.refuse("\"precompiled_charsmap\" is damaged");
    add_rewrite([map = std::move(*map)](std::string& text) { text = map.apply(text); });
  } else {
    definition.refuse_type();
  }
}

Result<std::string> Normalizer::apply(std::string_view text) const {
  std::string normalized(text);
  for (const Step& step : steps_) KORVEL_TRY_VOID(step(normalized));
  return normalized;
}

// Compares the results with and without the character. If cleaning drops a control character, both
// are "x" and the answer is true; a plain "a" gives "ax" against "x". A failure counts as an empty
// result, and an empty `text` gives true.
bool Normalizer::drops_start_of(std::string_view text) const {
  // With a letter behind it, or it would also be the last character.
  return apply(std::string(first_character(text)) + "x").value_or("") == apply("x").value_or("");
}

}  // namespace korvel::model
