// What a tokenizer definition splits or replaces by: a literal text, or a regular expression in
// Ruby's syntax. Any number of threads may search with one pattern at once.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/function_ref.h"
#include "model/tokenizer/definition.h"

struct re_pattern_buffer;

namespace korvel::model {

// Gets all of a text in order, stretch by stretch. A match may be empty, what lies between two is
// left out if it is.
using StretchSink = base::FunctionRef<void(std::string_view stretch, bool is_match)>;

class Pattern {
 public:
  // {"String": "..."} or {"Regex": "..."}
  static Pattern load(const Definition& definition);
  static Pattern literal(std::string_view text);
  static std::expected<Pattern, std::string> regex(std::string_view source);

  // Fails when the expression backtracks beyond all reason on this text.
  Status scan(std::string_view text, StretchSink sink) const;

 private:
  struct Match {
    size_t begin;
    size_t end;
  };

  Result<std::optional<Match>> find(std::string_view text, size_t from) const;

  std::string literal_;
  std::shared_ptr<re_pattern_buffer> regex_;
};

}  // namespace korvel::model
