// Quoted phrases, which both query languages have: words that follow each other immediately.
#pragma once

#include <string>
#include <string_view>

#include "dsl/parsed_node.h"

namespace korvel::dsl {

// Cuts the first word off `text`; words are separated by white space. Empty when none is left.
std::string_view take_word(std::string_view& text);

// Keeps no more words than a phrase may have.
class PhraseBuilder {
 public:
  // The words are looked for in the attribute `attr`.
  explicit PhraseBuilder(std::string_view attr) : attr_(attr) {}

  void add_word(Pattern pattern);
  bool empty() const { return sequence_.args == 0; }

  // A single word is a token by itself. For a query that has `outside` nodes already.
  ParsedNode build(uint64_t outside) &&;

 private:
  std::string_view attr_;
  std::vector<QueryNode> words_;
  ParsedNode sequence_;
};

}  // namespace korvel::dsl
