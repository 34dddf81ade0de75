// Why a command failed: the outermost words first, then each cause down to the root.
//
//   KORVEL_TRY(sources, with_context(ConfigSources().with_file(path), "loading {}", path));
#pragma once

#include <concepts>
#include <expected>
#include <string>
#include <utility>
#include <vector>

#include <fmt/format.h>

namespace korvel::cli {

template <typename Error>
concept DescribedError = requires(const Error& error) {
  { error.message() } -> std::convertible_to<std::string>;
};

class ErrorChain {
 public:
  ErrorChain(std::string message) { messages_.push_back(std::move(message)); }
  // Errors of other modules convert, so that KORVEL_TRY hands them on as they are.
  template <DescribedError Error>
  ErrorChain(const Error& error) : ErrorChain(std::string(error.message())) {}

  // Puts more general words in front.
  ErrorChain context(std::string message) &&;

  const std::vector<std::string>& messages() const { return messages_; }

  // The report for standard error, with its final newline.
  std::string report() const;

 private:
  std::vector<std::string> messages_;  // outermost first, never empty
};

using CommandResult = std::expected<void, ErrorChain>;

// The result itself, or its error behind the formatted words.
template <typename Value, typename Error, typename... Arguments>
std::expected<Value, ErrorChain> with_context(std::expected<Value, Error> result,
                                              fmt::format_string<const Arguments&...> format,
                                              const Arguments&... arguments) {
  if (result) return std::expected<Value, ErrorChain>(std::move(result));
  return std::unexpected(
      ErrorChain(std::move(result).error()).context(fmt::format(format, arguments...)));
}

}  // namespace korvel::cli
