#include "dsl/term_regex.h"

#include <fmt/format.h>

#include "base/unicode.h"

namespace korvel::dsl {

namespace {

// An instruction takes 16 bytes, and instructions may fill a quarter of the memory.
constexpr int64_t INSTRUCTIONS_MAX = REGEX_BYTES_MAX / 4 / 16;

// A character takes an instruction, so no longer pattern of plain characters compiles. The engine
// would spend seconds and gigabytes on finding that out.
constexpr size_t SOURCE_BYTES_MAX = 256 * 1024;
static_assert(SOURCE_BYTES_MAX > INSTRUCTIONS_MAX);

// The engine's parser takes 30 KB and half a millisecond for a class such as \pL, and may merge
// them all into one instruction: no other limit sees them.
constexpr size_t UNICODE_CLASSES_MAX = 512;

constexpr std::string_view ERROR_MARK = "error: ";

// The engine's report may quote the pattern and so run over several lines.
std::string one_line(std::string_view report) {
  std::string_view first;
  std::string_view marked;
  while (!report.empty()) {
    const size_t end = std::min(report.find('\n'), report.size());
    const std::string_view line = base::trim_white_space(report.substr(0, end));
    if (first.empty()) first = line;
    if (line.starts_with(ERROR_MARK)) marked = line.substr(ERROR_MARK.size());
    report.remove_prefix(std::min(end + 1, report.size()));
  }
  if (!marked.empty()) return std::string(base::trim_white_space(marked));
  return first.empty() ? "invalid pattern" : std::string(first);
}

std::unexpected<std::string> too_large() {
  return std::unexpected(
      fmt::format("Compiled regex exceeds size limit of {} bytes.", REGEX_BYTES_MAX));
}

size_t count_unicode_classes(std::string_view source) {
  size_t count = 0;
  for (size_t at = source.find('\\'); at < source.size(); at = source.find('\\', at + 2)) {
    const std::string_view escaped = source.substr(at + 1, 1);
    count += escaped == "p" || escaped == "P";
  }
  return count;
}

// Whether it compiles in some 50 microseconds. Threads that share a compiled pattern get in each
// other's way, so each is better off with its own then.
bool is_cheap(std::string_view source, const re2::RE2& regex) {
  constexpr size_t CHEAP_BYTES_MAX = 256;
  constexpr int CHEAP_INSTRUCTIONS_MAX = 256;
  return source.size() <= CHEAP_BYTES_MAX && regex.ProgramSize() <= CHEAP_INSTRUCTIONS_MAX &&
         count_unicode_classes(source) == 0;
}

// Whether a compiled pattern matches from the beginning of a term only. One that closes the group
// around it may not: a)|(b also finds the terms that end in b. False when in doubt.
bool is_anchored(const re2::RE2& regex) {
  const std::string& anchored = regex.pattern();
  const size_t begin = anchored.find(':') + 1;
  const std::string source = anchored.substr(begin, anchored.size() - begin - 2);
  const size_t closed = source.find(')');
  if (closed == std::string::npos || source.find('(', closed) == std::string::npos) return true;

  // A pattern that closes the group has unbalanced brackets, so it does not compile by itself. The
  // little memory keeps this cheap.
  re2::RE2::Options options;
  options.set_max_mem(64 * 1024);
  options.set_log_errors(false);
  return re2::RE2(source, options).ok();
}

std::optional<std::pair<std::string, std::string>> range_of(const re2::RE2& regex) {
  // Longer common beginnings of the matching terms narrow nothing any more.
  constexpr int BOUND_BYTES_MAX = 64;
  std::pair<std::string, std::string> range;
  if (!is_anchored(regex) ||
      !regex.PossibleMatchRange(&range.first, &range.second, BOUND_BYTES_MAX)) {
    return std::nullopt;
  }
  return range;
}

}  // namespace

CompiledRegex compile_term_regex(std::string_view source, bool case_insensitive) {
  if (source.size() > SOURCE_BYTES_MAX) return too_large();
  const std::string anchored = fmt::format("^({}:{})$", case_insensitive ? "?i" : "?", source);
  re2::RE2::Options options;
  options.set_max_mem(REGEX_BYTES_MAX);
  options.set_log_errors(false);
  auto regex = std::make_unique<re2::RE2>(anchored, options);
  if (regex->ok()) return regex;
  if (regex->error_code() == re2::RE2::ErrorPatternTooLarge) return too_large();
  return std::unexpected(one_line(regex->error()));
}

std::expected<void, std::string> QueryPatterns::add(std::string_view source,
                                                    bool case_insensitive) {
  const std::lock_guard lock(mutex_);
  if (auto pattern = add_locked(source, case_insensitive); !pattern) {
    return std::unexpected(std::move(pattern).error());
  }
  return {};
}

QueryPatterns::Compiled QueryPatterns::compile(std::string_view source, bool case_insensitive) {
  Compiled pattern = [&] {
    const std::lock_guard lock(mutex_);
    const auto known = compiled_.find({std::string(source), case_insensitive});
    return known != compiled_.end() ? known->second : add_locked(source, case_insensitive);
  }();
  if (pattern && is_cheap(source, *pattern->regex)) {
    pattern->regex = compile_term_regex(source, case_insensitive).value();
  }
  return pattern;
}

QueryPatterns::Compiled QueryPatterns::add_locked(std::string_view source, bool case_insensitive) {
  unicode_classes_ += count_unicode_classes(source);
  if (unicode_classes_ > UNICODE_CLASSES_MAX) return too_large();
  // Looked at before compiling: no query with a single pattern is refused.
  if (instructions_ > INSTRUCTIONS_MAX) {
    return std::unexpected(fmt::format(
        "The patterns of the query together exceed the size limit of {} bytes.", REGEX_BYTES_MAX));
  }
  const auto [known, is_new] = compiled_.try_emplace({std::string(source), case_insensitive});
  Compiled& pattern = known->second;
  if (is_new) pattern = compile_first(source, case_insensitive);
  if (pattern) instructions_ += pattern->regex->ProgramSize();
  return pattern;
}

QueryPatterns::Compiled QueryPatterns::compile_first(std::string_view source,
                                                     bool case_insensitive) {
  CompiledRegex regex = compile_term_regex(source, case_insensitive);
  if (!regex) return std::unexpected(std::move(regex).error());
  // The engine keeps a parsed character in some 50 bytes. What it remembers of the terms it has
  // seen may grow to a third of the memory allowed.
  uint64_t held = 50 * source.size();
  if (!is_cheap(source, **regex)) held += REGEX_BYTES_MAX / 3;
  charged_ += held;
  if (!budget_.charge(held)) return std::unexpected("the request has ended");
  auto range = range_of(**regex);
  return TermPattern{*std::move(regex), std::move(range)};
}

}  // namespace korvel::dsl
