// What a sparse model makes of a text: terms of its vocabulary with their weights.
#pragma once

#include <string>
#include <vector>

namespace korvel::model {

struct ExpandedTerm {
  std::string term;  // as the vocabulary spells it, subword markers included
  float weight;      // above 0

  bool operator==(const ExpandedTerm&) const = default;
};

// The heaviest term first, equal weights in the order of their terms.
using Expansion = std::vector<ExpandedTerm>;

}  // namespace korvel::model
