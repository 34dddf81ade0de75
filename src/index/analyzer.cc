#include "index/analyzer.h"

#include <array>
#include <cstring>

#include "base/assert.h"
#include "base/unicode.h"
#include "base/utf8.h"
#include "index/english_stemmer.h"

namespace korvel::index {

namespace {

// For every byte its lower-case form when it is an ASCII letter or digit, else one of these.
constexpr char SEPARATOR = 0;
constexpr char BEYOND_ASCII = 1;

constexpr std::array<char, 256> TOKEN_BYTES = [] {
  std::array<char, 256> table{};
  for (int c = 0; c < 256; ++c) {
    const auto at = static_cast<size_t>(c);
    if (c >= 0x80) {
      table[at] = BEYOND_ASCII;
    } else if (base::is_ascii_letter(static_cast<char32_t>(c))) {
      table[at] = static_cast<char>(c | 0x20);
    } else if (base::is_ascii_digit(static_cast<char32_t>(c))) {
      table[at] = static_cast<char>(c);
    }
  }
  return table;
}();

char token_byte(char c) { return TOKEN_BYTES[static_cast<uint8_t>(c)]; }

bool equals_folded(const char* text, std::string_view lower) {
  for (const char c : lower) {
    if (base::to_ascii_lower_case(*text++) != c) return false;
  }
  return true;
}

bool ends_url_run(char c) { return c == ' ' || c == '\t' || c == '\n' || c == '\f' || c == '\r'; }

// Runs start at "http://" or "https://", also inside a word, and reach to the next white space.
// Looking for the colon finds them without a test at every byte.
std::vector<analyze::UrlRun> find_url_runs(std::string_view text) {
  std::vector<analyze::UrlRun> runs;
  size_t free_from = 0;  // end of the last run
  size_t colon = text.find("://");
  while (colon != std::string_view::npos) {
    size_t start = colon;
    if (colon >= free_from + 5 && equals_folded(text.data() + colon - 5, "https")) {
      start = colon - 5;
    } else if (colon >= free_from + 4 && equals_folded(text.data() + colon - 4, "http")) {
      start = colon - 4;
    }
    size_t next = colon + 1;
    if (start != colon) {
      while (next < text.size() && !ends_url_run(text[next])) ++next;
      runs.push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(next)});
      free_from = next;
    }
    colon = text.find("://", next);
  }
  return runs;
}

}  // namespace

// Fills a list with the tokens of a text, writing their texts straight into its arena.
class Tokenizer {
 public:
  Tokenizer(std::string_view text, TokenList& out) : text_(text), out_(out) {
    KORVEL_ASSERT(text.size() <= analyze::TEXT_BYTES_MAX, "a text fits in 32-bit offsets");
    out.clear();
    out.arena_.resize(text.size());
  }
  ~Tokenizer() { out_.arena_.resize(used_ + TokenList::ARENA_SLACK); }

  // Tokenizes the bytes from `begin` to `end` as if nothing stood around them.
  void split(size_t begin, size_t end) {
    const char* const stop = text_.data() + end;
    const char* at = text_.data() + begin;
    while (true) {
      while (at != stop && token_byte(*at) == SEPARATOR) ++at;
      if (at == stop) return;

      const char* const start = at;
      char* const text = out_.arena_.data() + used_;
      char* to = text;
      char lower = 0;
      while (at != stop && (lower = token_byte(*at)) > BEYOND_ASCII) {
        *to++ = lower;
        ++at;
      }
      if (at != stop && lower == BEYOND_ASCII) {
        at = split_beyond_ascii(start, at, stop);
      } else {
        add(start, at, static_cast<size_t>(to - text));
      }
    }
  }

  static void stem(TokenList& list) {
    EnglishStemmer& stemmer = EnglishStemmer::of_this_thread();
    std::string stems;
    stems.reserve(list.arena_.size());
    uint32_t begin = 0;
    for (TokenList::Token& token : list.tokens_) {
      stems += stemmer.stem({list.arena_.data() + begin, token.text_end - begin});
      begin = token.text_end;
      token.text_end = static_cast<uint32_t>(stems.size());
    }
    stems.resize(stems.size() + TokenList::ARENA_SLACK);
    list.arena_.swap(stems);
  }

 private:
  // Goes on with the token that began at `start`, or with none when it equals `at`, where the first
  // byte beyond ASCII stands. Returns the end of the token, or the byte after a separator.
  const char* split_beyond_ascii(const char* start, const char* at, const char* stop) {
    const char* token_end = at;
    while (at != stop) {
      const char* next = at;
      if (!base::is_alphanumeric(base::next_code_point(next, stop))) {
        at = next;
        break;
      }
      at = token_end = next;
    }
    if (token_end == start) return at;

    const std::string_view lower =
        base::to_lower_case({start, static_cast<size_t>(token_end - start)}, scratch_);
    // What is left of the text fits into the arena behind this token, however long its lower case
    // got.
    const size_t needed =
        used_ + lower.size() + static_cast<size_t>(text_.data() + text_.size() - token_end);
    if (needed > out_.arena_.size()) out_.arena_.resize(needed);
    std::memcpy(out_.arena_.data() + used_, lower.data(), lower.size());
    add(start, token_end, lower.size());
    return at;
  }

  void add(const char* start, const char* end, size_t text_length) {
    used_ += text_length;
    out_.tokens_.push_back({static_cast<uint32_t>(start - text_.data()),
                            static_cast<uint32_t>(end - text_.data()),
                            static_cast<uint32_t>(used_)});
  }

  std::string_view text_;
  TokenList& out_;
  size_t used_ = 0;
  std::string scratch_;
};

namespace analyze {

void split_tokens(std::string_view text, std::span<const UrlRun> skip, TokenList& out) {
  Tokenizer tokenizer(text, out);
  size_t begin = 0;
  for (const UrlRun& run : skip) {
    tokenizer.split(begin, run.start);
    begin = run.end;
  }
  tokenizer.split(begin, text.size());
}

void analyze(uint32_t version, std::string_view text, TokenList& out) {
  const bool skips_urls = version == 4 || version == 5;
  const bool stems = version == 3 || version == 5;
  split_tokens(text, skips_urls ? find_url_runs(text) : std::vector<UrlRun>(), out);
  if (stems) Tokenizer::stem(out);
}

TokenList analyze(uint32_t version, std::string_view text) {
  TokenList tokens;
  analyze(version, text, tokens);
  return tokens;
}

}  // namespace analyze

}  // namespace korvel::index
