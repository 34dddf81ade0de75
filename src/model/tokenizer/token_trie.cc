/*
 * Builds the tree from sorted tokens: those that share a beginning lie side by side, so each node
 * stands for a range of them, and splitting the range by the next byte gives its children.
 */
#include "model/tokenizer/token_trie.h"

#include <algorithm>

namespace korvel::model {

TokenTrie::TokenTrie(std::vector<Token> tokens) : nodes_(1), labels_(1, '\0') {
  std::ranges::stable_sort(tokens, {}, &Token::text);

  // The tokens that pass through a node whose children are still to be made.
  struct Branch {
    Node node;
    size_t begin;
    size_t end;
    size_t depth;
  };
  std::vector<Branch> open = {{ROOT, 0, tokens.size(), 0}};
  while (!open.empty()) {
    auto [node, at, end, depth] = open.back();
    open.pop_back();
    // Tokens of exactly this text lead the range; the stable sort kept their order, so the last id
    // stays.
    for (; at < end && tokens[at].text.size() == depth; ++at) nodes_[node].id = tokens[at].id;
    nodes_[node].first_child = nodes_.size();
    while (at < end) {
      const size_t begin = at;
      const char label = tokens[at].text[depth];
      while (at < end && tokens[at].text[depth] == label) ++at;
      open.push_back({static_cast<Node>(nodes_.size()), begin, at, depth + 1});
      nodes_.emplace_back();
      labels_.push_back(label);
      ++nodes_[node].children;
    }
  }

  root_children_.fill(NO_NODE);
  // The root is opened first, so its children are the nodes from 1 on.
  for (Node node = 1; node <= nodes_[ROOT].children; ++node)
    root_children_[static_cast<uint8_t>(labels_[node])] = node;
}

}  // namespace korvel::model
