// How the tokens of a text, or of a pair of texts, become a row of a batch: how they are cut to
// length, in which order and with which type ids they stand, and how the row is padded.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "model/tokenizer/definition.h"

namespace korvel::model {

enum class Side { Left, Right };

struct Truncation {
  enum class Strategy { LongestFirst, OnlyFirst, OnlySecond };
  struct Lengths {
    size_t first;
    size_t second;
  };

  static Truncation load(const Definition& definition);

  // How many tokens of each text are kept; `second` is absent for a single text.
  Result<Lengths> cut(size_t first, std::optional<size_t> second) const;

  // These hold for a definition that has no rule: no model takes rows of any length.
  size_t max_length = 512;
  Strategy strategy = Strategy::LongestFirst;
  Side side = Side::Right;
};

struct Padding {
  static Padding load(const Definition& definition);

  // To what length the rule pads the rows of a batch; longer ones stay as they are.
  size_t length_for(size_t longest_row) const;

  // The defaults pad as a batch is padded without a rule.
  std::optional<size_t> fixed_length;
  size_t multiple = 0;
  Side side = Side::Right;
  TokenId id = 0;
  uint32_t type_id = 0;
};

// The texts of a row in their order. The special tokens that a post-processor would put between
// them are never added.
struct RowLayout {
  struct Slot {
    bool is_second_text;
    uint32_t type_id;
  };

  // As the post-processor would arrange them.
  void apply(const Definition& post_processor);

  std::vector<Slot> single = {{false, 0}};
  std::vector<Slot> pair = {{false, 0}, {true, 1}};
};

}  // namespace korvel::model
