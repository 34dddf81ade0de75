// Finds the headings and sentences of a text. One pass over the lines and one over the bytes;
// tokens are assigned with pointers that only move forward, since a document can have as many
// sentences as words.
#include <algorithm>
#include <array>
#include <utility>

#include "base/unicode.h"
#include "index/bisect.h"
#include "index/structure_index.h"

namespace korvel::index {

namespace {

struct Heading {
  std::string_view title;
  size_t start;  // bytes; an underlined heading covers both lines
  size_t end;
  uint8_t level;
};

bool consists_of(std::string_view text, char c) {
  return !text.empty() && text.find_first_not_of(c) == std::string_view::npos;
}

bool is_underline(std::string_view trimmed) {
  return consists_of(trimmed, '=') || consists_of(trimmed, '-');
}

// The title and level of a line like "## Title ##", level 0 for any other line.
std::pair<std::string_view, uint8_t> parse_marked_heading(std::string_view trimmed,
                                                          size_t line_rest) {
  constexpr size_t LEVEL_MAX = 6;
  const size_t level = std::min(trimmed.find_first_not_of('#'), trimmed.size());
  if (level == 0 || level > LEVEL_MAX) return {{}, 0};
  // Trimming may have taken the blank that makes a heading without a title.
  const char after = level < line_rest ? trimmed.data()[level] : '\0';
  if (after != ' ' && after != '\t') return {{}, 0};
  std::string_view title = base::trim_white_space(trimmed.substr(level));
  title = title.substr(0, title.find_last_not_of('#') + 1);
  return {base::trim_white_space(title), static_cast<uint8_t>(level)};
}

// Whether a line can be a heading or an underline at all; most lines are settled by one byte.
bool may_mark_heading(std::string_view line) {
  for (const char c : line) {
    if (c == '#' || c == '=' || c == '-' || static_cast<uint8_t>(c) >= 0x80) return true;
    if (!base::is_white_space(static_cast<char32_t>(c))) return false;
  }
  return false;
}

std::vector<Heading> find_headings(std::string_view text) {
  std::vector<Heading> headings;
  std::string_view previous;  // the line before, as it stands
  bool previous_is_marked = false;
  for (size_t start = 0; start < text.size();) {
    const size_t end = std::min(text.find('\n', start), text.size());
    const std::string_view line = text.substr(start, end - start);
    bool is_marked = false;
    if (may_mark_heading(line)) {
      const std::string_view trimmed = base::trim_white_space(line);
      const auto line_rest = static_cast<size_t>(line.data() + line.size() - trimmed.data());
      if (const auto [title, level] = parse_marked_heading(trimmed, line_rest); level != 0) {
        headings.push_back({title, start, end, level});
        is_marked = true;
      } else if (is_underline(trimmed) && !previous_is_marked) {
        const std::string_view title = base::trim_white_space(previous);
        if (!title.empty() && !is_underline(title)) {
          const auto title_start = static_cast<size_t>(previous.data() - text.data());
          headings.push_back(
              {title, title_start, end, static_cast<uint8_t>(trimmed[0] == '=' ? 1 : 2)});
        }
      }
    }
    previous = line;
    previous_is_marked = is_marked;
    start = end + 1;
  }
  return headings;
}

// The tokens that lie wholly between two byte offsets. Searching starts at `from`, an index that is
// not past the first of them; it is moved there.
std::optional<PositionRange> tokens_within(const TokenList& tokens, size_t& from, size_t begin,
                                           size_t end) {
  while (from < tokens.size() && tokens.start(from) < begin) ++from;
  size_t stop = from;
  while (stop < tokens.size() && tokens.end(stop) <= end) ++stop;
  if (stop == from) return std::nullopt;
  return PositionRange{static_cast<uint32_t>(from + 1), static_cast<uint32_t>(stop)};
}

// The same by bisection, for long ranges that overlap one another.
std::optional<PositionRange> tokens_between(const TokenList& tokens, size_t begin, size_t end) {
  const size_t first =
      first_where(tokens.size(), [&](size_t i) { return tokens.start(i) >= begin; });
  const size_t stop = first_where(tokens.size(), [&](size_t i) { return tokens.end(i) > end; });
  if (stop <= first) return std::nullopt;
  return PositionRange{static_cast<uint32_t>(first + 1), static_cast<uint32_t>(stop)};
}

void append_sections(std::string_view text, const TokenList& tokens,
                     const std::vector<Heading>& headings, std::vector<StructureSpan>& spans) {
  std::vector<size_t> open;  // headings whose section has not ended, levels ascending
  const auto close_down_to = [&](uint8_t level, size_t end) {
    while (!open.empty() && headings[open.back()].level >= level) {
      spans[open.back() + 1].body = tokens_between(tokens, headings[open.back()].end, end);
      open.pop_back();
    }
  };
  for (size_t i = 0; i < headings.size(); ++i) {
    const Heading& heading = headings[i];
    close_down_to(heading.level, heading.start);
    StructureSpan& span = spans.emplace_back();
    span.label = heading.title;
    span.parent = open.empty() ? 0 : static_cast<uint32_t>(open.back() + 1);
    span.heading = tokens_between(tokens, heading.start, heading.end);
    span.kind = static_cast<uint16_t>(StructureKind::Section);
    span.level = heading.level;
    open.push_back(i);
  }
  close_down_to(0, text.size());
}

bool is_blank(char c) { return c == ' ' || (c >= '\t' && c <= '\r' && c != '\v'); }
bool is_closing_mark(char c) { return c == '"' || c == '\'' || c == ')' || c == ']'; }

constexpr std::array<bool, 256> MAY_END_SENTENCE = [] {
  std::array<bool, 256> table{};
  for (const char c : {'\n', '.', '!', '?'}) table[static_cast<uint8_t>(c)] = true;
  return table;
}();

// End of the sentence that begins at `at`, at most `stop`. What follows a line break or a full stop
// is looked up in the whole text.
size_t sentence_end(std::string_view text, size_t at, size_t stop) {
  while (true) {
    while (at < stop && !MAY_END_SENTENCE[static_cast<uint8_t>(text[at])]) ++at;
    if (at >= stop) return stop;
    size_t next = at + 1;
    if (text[at] == '\n') {
      while (next < text.size() && (text[next] == ' ' || text[next] == '\t' || text[next] == '\r'))
        ++next;
      if (next == text.size() || text[next] == '\n') return at;
      ++at;
    } else {
      while (next < text.size() && is_closing_mark(text[next])) ++next;
      if (next == text.size() || is_blank(text[next])) return next;
      at = next;
    }
  }
}

// The sentences between two headings; `parent` is the section they stand in.
void append_sentences(std::string_view text, size_t begin, size_t end, uint32_t parent,
                      const TokenList& tokens, size_t& next_token, StructureList& spans) {
  for (size_t at = begin; at < end;) {
    if (is_blank(text[at])) {
      ++at;
      continue;
    }
    const size_t stop = sentence_end(text, at, end);
    if (const auto body = tokens_within(tokens, next_token, at, stop)) {
      next_token = body->last;
      spans.append_sentence(*body, parent);
    }
    at = stop;
  }
}

}  // namespace

StructureList structure::build(std::string_view text, const TokenList& tokens) {
  const std::vector<Heading> headings = find_headings(text);
  std::vector<StructureSpan> sections;
  sections.reserve(1 + headings.size());

  StructureSpan& document = sections.emplace_back();
  document.kind = static_cast<uint16_t>(StructureKind::Section);
  if (!tokens.empty()) document.body = PositionRange{1, static_cast<uint32_t>(tokens.size())};

  append_sections(text, tokens, headings, sections);
  StructureList spans(std::move(sections));

  // A sentence lies between two headings, so the innermost section around it is that of the heading
  // before it.
  size_t next_token = 0;
  size_t begin = 0;
  for (size_t i = 0; i <= headings.size(); ++i) {
    const size_t end = i < headings.size() ? headings[i].start : text.size();
    append_sentences(text, begin, end, static_cast<uint32_t>(i), tokens, next_token, spans);
    if (i < headings.size()) begin = headings[i].end;
  }
  return spans;
}

}  // namespace korvel::index
