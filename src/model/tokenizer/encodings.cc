/*
 * Lays rows of token ranges out as padded rectangles. add() tracks the longest row, which sets the
 * width of all batches, so the rows have to be complete before the first batch is taken. write()
 * fills a row from left to right, with padding on one side of the slots' tokens.
 */
#include "model/tokenizer/encodings.h"

#include <algorithm>

namespace korvel::model {

void Encodings::add(Row row) {
  longest_row_ = std::max(longest_row_, length_of(row));
  rows_.push_back(row);
}

size_t Encodings::length_of(const Row& row) const {
  size_t length = 0;
  for (const RowLayout::Slot& slot : slots_) length += row.of(slot).length;
  return length;
}

size_t Encodings::seq() const {
  return std::max({size_t{1}, longest_row_, padding_.length_for(longest_row_)});
}

void Encodings::write(const Row& row, size_t at, EncodedBatch& batch) const {
  // Moves `at` on with the last of the three writes, so each call fills one column.
  const auto put = [&](TokenId id, bool is_token, uint32_t type_id) {
    batch.input_ids[at] = id;
    batch.attention_mask[at] = is_token;
    batch.token_type_ids[at++] = has_type_ids_ ? type_id : 0;
  };
  const auto pad_if_on = [&](Side side) {
    if (side != padding_.side) return;
    // A row of 3 tokens with a padded length of 8 gets 5 pads.
    for (size_t length = length_of(row); length < padding_.length_for(longest_row_); ++length)
      put(padding_.id, false, padding_.type_id);
  };
  pad_if_on(Side::Left);
  for (const RowLayout::Slot& slot : slots_) {
    const Tokens& tokens = row.of(slot);
    for (size_t i = 0; i < tokens.length; ++i) put(ids_[tokens.begin + i], true, slot.type_id);
  }
  pad_if_on(Side::Right);
}

EncodedBatch Encodings::batch(size_t first_row, size_t row_count) const {
  const std::vector<int64_t> zeros(row_count * seq());
  EncodedBatch batch{row_count, seq(), zeros, zeros, zeros};
  for (size_t row = 0; row < row_count; ++row)
    write(rows_[first_row + row], row * batch.seq, batch);
  return batch;
}

}  // namespace korvel::model
