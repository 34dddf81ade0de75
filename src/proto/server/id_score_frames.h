// The frames of an ids-only stream: a header that names the order, blocks of document ids with
// their scores, and a terminal with the query's receipt.
//
// Used by the one thread that runs the query.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "korvel/v1/query.pb.h"
#include "proto/server/services.h"

namespace korvel::proto {

struct IdScore {
  std::string doc_id;
  float score;
};

inline constexpr size_t ID_BLOCK_PAIRS_MAX = 8192;

// Each call answers false once the client has gone; nothing more needs to be sent then. A query
// that fails behind its header ends with its status in place of the terminal.
class IdScoreFrames {
 public:
  explicit IdScoreFrames(ResponseStream<v1::QueryStreamResponse>& responses)
      : responses_(responses) {}

  [[nodiscard]] bool send_header(v1::IdOrder order);
  // No pairs send nothing.
  [[nodiscard]] bool send_pairs(std::vector<IdScore> pairs);
  bool send_terminal(v1::Receipt receipt);

 private:
  ResponseStream<v1::QueryStreamResponse>& responses_;
  v1::QueryStreamResponse frame_;
  uint64_t streamed_ = 0;
};

}  // namespace korvel::proto
