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

}  // namespace

CompiledRegex compile_term_regex(std::string_view source, bool case_insensitive) {
  const auto too_large = [] {
    return std::unexpected(
        fmt::format("Compiled regex exceeds size limit of {} bytes.", REGEX_BYTES_MAX));
  };
  if (source.size() > SOURCE_BYTES_MAX) return too_large();

  re2::RE2::Options options;
  options.set_max_mem(REGEX_BYTES_MAX);
  options.set_log_errors(false);
  const std::string anchored = fmt::format("^({}:{})$", case_insensitive ? "?i" : "?", source);
  auto regex = std::make_unique<re2::RE2>(anchored, options);
  if (regex->ok()) return regex;
  if (regex->error_code() == re2::RE2::ErrorPatternTooLarge) return too_large();
  return std::unexpected(one_line(regex->error()));
}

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

CompiledRegex QueryRegexCompiler::compile(std::string_view source, bool case_insensitive) {
  // Looked at before compiling: no query with a single pattern is refused.
  if (instructions_ > INSTRUCTIONS_MAX) {
    return std::unexpected(fmt::format(
        "The patterns of the query together exceed the size limit of {} bytes.", REGEX_BYTES_MAX));
  }
  CompiledRegex regex = compile_term_regex(source, case_insensitive);
  if (regex) instructions_ += (*regex)->ProgramSize();
  return regex;
}

}  // namespace korvel::dsl
