/*
 * Cuts a query's ids and scores into blocks of bounded size, sends them between a header and a
 * terminal, and keeps the count that the terminal reports.
 */
#include "proto/server/id_score_frames.h"

#include <algorithm>
#include <span>
#include <utility>

namespace korvel::proto {

bool IdScoreFrames::send_header(v1::IdOrder order) {
  frame_.mutable_header()->set_order(order);
  return responses_.send(frame_);
}

bool IdScoreFrames::send_pairs(std::vector<IdScore> pairs) {
  for (size_t sent = 0; sent < pairs.size();) {
    // 20,000 pairs make blocks of 8192, 8192 and 3616.
    const auto block =
        std::span(pairs).subspan(sent, std::min(pairs.size() - sent, ID_BLOCK_PAIRS_MAX));
    sent += block.size();

    v1::IdScoreBlock& ids = *frame_.mutable_ids();
    // The frame is used again, so the ids of the block before must go first.
    ids.Clear();
    ids.mutable_doc_ids()->Reserve(static_cast<int>(block.size()));
    ids.mutable_scores()->Reserve(static_cast<int>(block.size()));
    for (IdScore& pair : block) {
      ids.add_doc_ids(std::move(pair.doc_id));
      ids.add_scores(pair.score);
    }
    // Counted before the send, so a refused block is in the sum too.
    streamed_ += block.size();
    if (!responses_.send(frame_)) return false;
  }
  return true;
}

bool IdScoreFrames::send_terminal(v1::Receipt receipt) {
  v1::StreamTerminal& terminal = *frame_.mutable_terminal();
  *terminal.mutable_receipt() = std::move(receipt);
  terminal.set_total_streamed(streamed_);
  return responses_.send(frame_);
}

}  // namespace korvel::proto
