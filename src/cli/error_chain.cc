/*
 * Keeps a chain of messages in order and lays it out as text. context puts each new message at
 * index 0, so report can take the first as the error and the rest as its causes.
 */
#include "cli/error_chain.h"

#include <string_view>

namespace korvel::cli {
namespace {

// Lines after the first begin with `indent`.
void append_indented(std::string& out, std::string_view text, std::string_view indent) {
  for (const char c : text) {
    out += c;
    if (c == '\n') out += indent;
  }
  out += '\n';
}

}  // namespace

ErrorChain ErrorChain::context(std::string message) && {
  messages_.insert(messages_.begin(), std::move(message));
  return std::move(*this);
}

std::string ErrorChain::report() const {
  std::string out = fmt::format("Error: {}\n", messages_[0]);
  if (messages_.size() == 1) return out;
  out += "\nCaused by:\n";
  if (messages_.size() == 2) {
    out += "    ";
    append_indented(out, messages_[1], "    ");
    return out;
  }
  for (size_t cause = 1; cause < messages_.size(); ++cause) {
    // A number padded to five, a colon and a blank take seven columns, the width of the indent
    // below.
    out += fmt::format("{:>5}: ", cause - 1);
    append_indented(out, messages_[cause], "       ");
  }
  return out;
}

}  // namespace korvel::cli
