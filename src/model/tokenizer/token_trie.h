// A vocabulary as a tree of bytes, for the question that all tokenizers ask: which tokens begin at
// this place of a text? It never changes once built, so any number of threads may read it.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "model/tokenizer/definition.h"

namespace korvel::model {

class TokenTrie {
 public:
  using Node = uint32_t;
  static constexpr Node ROOT = 0;
  static constexpr Node NO_NODE = UINT32_MAX;

  // Of tokens with the same text the last one counts.
  explicit TokenTrie(std::vector<Token> tokens = {});

  bool empty() const { return nodes_.size() == 1; }

  // Where `bytes` lead from a node; NO_NODE if no token goes on like that, or `from` is NO_NODE.
  Node walk(std::string_view bytes, Node from = ROOT) const {
    for (size_t i = 0; i < bytes.size() && from != NO_NODE; ++i) from = child(from, bytes[i]);
    return from;
  }

  std::optional<TokenId> find(std::string_view text, Node from = ROOT) const {
    const Node node = walk(text, from);
    if (node == NO_NODE || nodes_[node].id == NO_ID) return std::nullopt;
    return nodes_[node].id;
  }

  // Calls visit(Token) for every token that `text` begins with, the shortest first; never for the
  // empty one.
  template <typename Visit>
  void for_each_prefix(std::string_view text, Node from, Visit visit) const {
    for (size_t length = 1; length <= text.size() && from != NO_NODE; ++length) {
      from = child(from, text[length - 1]);
      if (from != NO_NODE && nodes_[from].id != NO_ID)
        visit(Token{text.substr(0, length), nodes_[from].id});
    }
  }

  std::optional<Token> longest_prefix(std::string_view text, Node from = ROOT) const {
    std::optional<Token> longest;
    for_each_prefix(text, from, [&](const Token& token) { longest = token; });
    return longest;
  }

 private:
  static constexpr TokenId NO_ID = UINT32_MAX;

  // The children of a node lie side by side.
  struct Entry {
    Node first_child = 0;
    uint32_t children = 0;
    TokenId id = NO_ID;
  };

  Node child(Node parent, char byte) const {
    if (parent == ROOT) return root_children_[static_cast<uint8_t>(byte)];
    const Entry& entry = nodes_[parent];
    const void* label = std::memchr(labels_.data() + entry.first_child, byte, entry.children);
    return label == nullptr ? NO_NODE : static_cast<const char*>(label) - labels_.data();
  }

  std::vector<Entry> nodes_;
  std::string labels_;  // for each node the byte that leads to it
  std::array<Node, 256> root_children_;
};

}  // namespace korvel::model
