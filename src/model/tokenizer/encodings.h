// The tokens of one call's texts, and the rectangles of numbers that a model is fed. Rows are kept
// without padding and share the tokens of a query, so that memory goes with the size of the
// request; padding is added for a few rows at a time.
#pragma once

#include <cstdint>
#include <vector>

#include "model/tokenizer/row_rules.h"

namespace korvel::model {

// `batch` rows of `seq` positions each, row by row.
struct EncodedBatch {
  size_t batch = 0;
  size_t seq = 0;
  std::vector<int64_t> input_ids;
  std::vector<int64_t> attention_mask;  // 1 for a token, 0 for padding
  std::vector<int64_t> token_type_ids;  // all 0 unless the rows are pairs
};

class Encodings {
 public:
  size_t rows() const { return rows_.size(); }
  // The length of every row of every batch; at least 1.
  size_t seq() const;

  EncodedBatch batch(size_t first_row, size_t row_count) const;

 private:
  friend class Tokenizer;

  // A range of `ids_`.
  struct Tokens {
    size_t begin = 0;
    size_t length = 0;
  };
  struct Row {
    Tokens first;
    Tokens second;

    const Tokens& of(const RowLayout::Slot& slot) const {
      return slot.is_second_text ? second : first;
    }
  };

  Encodings(std::vector<RowLayout::Slot> slots, Padding padding, bool has_type_ids)
      : slots_(std::move(slots)), padding_(padding), has_type_ids_(has_type_ids) {}

  void add(Row row);
  size_t length_of(const Row& row) const;
  void write(const Row& row, size_t at, EncodedBatch& batch) const;

  std::vector<RowLayout::Slot> slots_;
  Padding padding_;
  bool has_type_ids_;
  std::vector<TokenId> ids_;
  std::vector<Row> rows_;
  size_t longest_row_ = 0;
};

}  // namespace korvel::model
