// The second stage of a tokenizer: steps that split a normalized text into the words that the model
// then cuts into tokens. Words are handed on as they are found, so no list of them is ever made.
// Any number of threads may use one at once.
#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "base/function_ref.h"
#include "model/tokenizer/definition.h"

namespace korvel::model {

struct Piece {
  std::string_view text;
  // Nothing of the caller's text comes before it.
  bool is_first;

  // `part` lies within `text`.
  Piece narrowed_to(std::string_view part) const {
    return {part, is_first && part.data() == text.data()};
  }
};

// A piece is valid only during the call.
using PieceSink = base::FunctionRef<void(Piece)>;

class PreTokenizer {
 public:
  using Step = std::function<Status(Piece, PieceSink)>;

  // Leaves a text in one piece.
  PreTokenizer() = default;
  explicit PreTokenizer(const Definition& definition) { add(definition); }

  // No word is empty.
  Status split(Piece text, PieceSink words) const;

 private:
  void add(const Definition& definition);
  void run_from(size_t step, Piece piece, PieceSink words, Status& status) const;

  std::vector<Step> steps_;
};

}  // namespace korvel::model
