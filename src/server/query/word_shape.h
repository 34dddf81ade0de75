// Most query texts are one word, alternatives of single words, or one phrase. Their matches can be
// found in the postings alone, which spares every unit the lowering and the streams.
//
// Threads: any.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dsl/query_node.h"

namespace korvel::server::query {

struct WordShape {
  enum class Kind : uint8_t {
    Other,   // also whatever lowering would refuse
    AnyOf,   // the words ascend, each once
    Phrase,  // at least two words, in their order
  };

  Kind kind = Kind::Other;
  std::vector<std::string> words{};  // analyzed

  static WordShape of(const dsl::QueryNode& query, uint32_t analyzer_version);
  // Other where an operator would not take that many words.
  static WordShape of_phrase(std::vector<std::string> words);
};

}  // namespace korvel::server::query
