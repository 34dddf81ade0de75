// The tokens that a definition adds to its model's vocabulary, such as "[CLS]". They are found in a
// text as they stand, before it is split into words. Any number of threads may search at once.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "model/tokenizer/pre_tokenizer.h"
#include "model/tokenizer/token_trie.h"

namespace korvel::model {

struct AddedToken {
  std::string text;
  TokenId id;
  bool single_word;  // not found inside a word
  bool takes_space_before;
  bool takes_space_behind;
};

class AddedTokens {
 public:
  explicit AddedTokens(std::vector<AddedToken> tokens = {});

  // Goes through `piece` from left to right, taking the longest token where several begin: their
  // ids are appended to `ids`, and what lies between them is handed to `between`.
  Status extract(Piece piece, std::vector<TokenId>& ids,
                 base::FunctionRef<Status(Piece)> between) const;

 private:
  std::vector<AddedToken> tokens_;
  TokenTrie places_;  // in `tokens_`
};

}  // namespace korvel::model
