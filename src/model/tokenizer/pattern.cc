/*
 * Finds the matches of a literal or a regular expression and cuts a text into stretches by them. A
 * Pattern without a compiled expression searches for its literal. scan() calls find() again and
 * again, from the end of the last match on, and hands the sink both the matches and what lies
 * between them. Regular expressions run on Oniguruma, which is started once, before the first one
 * is compiled.
 */
#include "model/tokenizer/pattern.h"

#include <mutex>

#include <oniguruma.h>

#include "base/result.h"
#include "base/text.h"
#include "model/tokenizer/characters.h"

namespace korvel::model {
namespace {

// Steps back in one search. Real rules take a few for each character that they pass over, and a
// text has at most some tens of millions of those.
constexpr unsigned long RETRIES_MAX = 200'000'000;

void start_library() {
  OnigEncoding encodings[] = {ONIG_ENCODING_UTF8};
  onig_initialize(encodings, 1);
  onig_set_retry_limit_in_search(RETRIES_MAX);
}

std::string error_text(int code, OnigErrorInfo* details = nullptr) {
  OnigUChar text[ONIG_MAX_ERROR_MESSAGE_LEN];
  const int length = onig_error_code_to_str(text, code, details);
  return std::string(reinterpret_cast<const char*>(text), length);
}

const OnigUChar* bytes_of(std::string_view text) {
  return reinterpret_cast<const OnigUChar*>(text.data());
}

// Where the library writes a match. One a thread, for it allocates.
OnigRegion* match_region() {
  // Freed when its thread ends; the 1 has the library free the region itself along with its
  // arrays.
  thread_local const std::unique_ptr<OnigRegion, void (*)(OnigRegion*)> region(
      onig_region_new(), [](OnigRegion* region) { onig_region_free(region, 1); });
  return region.get();
}

}  // namespace

// "String" goes first if both are there, and "Regex" then stays unasked. After a refused
// expression the caller gets a Pattern with an empty literal.
Pattern Pattern::load(const Definition& definition) {
  if (definition.has("String")) return literal(definition.text("String"));
  const std::string_view source = definition.text("Regex");
  auto pattern = regex(source);
  if (!pattern) definition.refuse(base::quoted(source) + ": " + pattern.error());
  return std::move(pattern).value_or(Pattern());
}

Pattern Pattern::literal(std::string_view text) {
  Pattern pattern;
  pattern.literal_ = text;
  return pattern;
}

std::expected<Pattern, std::string> Pattern::regex(std::string_view source) {
  static std::once_flag started;
  std::call_once(started, start_library);
  OnigRegex compiled = nullptr;
  OnigErrorInfo details;
  const int code = onig_new(&compiled, bytes_of(source), bytes_of(source) + source.size(),
                            ONIG_OPTION_NONE, ONIG_ENCODING_UTF8, ONIG_SYNTAX_RUBY, &details);
  if (code != ONIG_NORMAL) return std::unexpected(error_text(code, &details));
  Pattern pattern;
  // Copies of the Pattern share the compiled expression, and the last one frees it.
  pattern.regex_.reset(compiled, onig_free);
  return pattern;
}

Result<std::optional<Pattern::Match>> Pattern::find(std::string_view text, size_t from) const {
  if (!regex_) {
    const size_t begin = text.find(literal_, from);
    if (begin == text.npos) return std::nullopt;
    return Match{begin, begin + literal_.size()};
  }
  const OnigUChar* const end = bytes_of(text) + text.size();
  OnigRegion* const region = match_region();
  // Gets the whole text and a starting point, not just the rest, so that lookbehinds and anchors
  // see what stands before `from`. The offsets found count from the start of the text.
  const int code = onig_search(regex_.get(), bytes_of(text), end, bytes_of(text) + from, end,
                               region, ONIG_OPTION_NONE);
  if (code == ONIG_MISMATCH) return std::nullopt;
  if (code < 0) return fail<ModelError::Tokenizer>("regular expression: " + error_text(code));
  return Match{static_cast<size_t>(region->beg[0]), static_cast<size_t>(region->end[0])};
}

// Traced for a* on "baac": an empty match at 0, then "b", the match "aa", "c", and an empty match
// at the end. Without any match the whole text goes out as one stretch.
Status Pattern::scan(std::string_view text, StretchSink sink) const {
  if (text.empty()) return {};
  // Unset until the first match, so that an empty match at position 0 still counts.
  std::optional<size_t> last_end;
  for (size_t from = 0;;) {
    KORVEL_TRY(match, find(text, from));
    if (!match) break;
    // An empty match right behind another match doesn't count.
    if (match->end == last_end) {
      if (from == text.size()) break;
      // Goes on by a whole character, or the next search could start inside a UTF-8 sequence.
      // Without this step the same empty match would be found forever.
      from += first_character(text.substr(from)).size();
      continue;
    }
    const size_t done = last_end.value_or(0);
    if (match->begin > done) sink(text.substr(done, match->begin - done), false);
    sink(text.substr(match->begin, match->end - match->begin), true);
    last_end = from = match->end;
  }
  if (last_end != text.size()) sink(text.substr(last_end.value_or(0)), false);
  return {};
}

}  // namespace korvel::model
