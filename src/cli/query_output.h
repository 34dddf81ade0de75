// What `korva query` prints of a node's answers. Results and what describes the run are kept apart,
// so that the results can be piped.
#pragma once

#include <cstdint>
#include <string>

#include "korvel/v1/query.pb.h"

namespace korvel::cli {

struct QueryOutput {
  std::string results;      // for the standard output
  std::string diagnostics;  // for the standard error
};

QueryOutput render_response(const v1::QueryResponse& response);

// Takes the frames of one ids-only stream, in their order.
class IdStreamRenderer {
 public:
  QueryOutput render(const v1::QueryStreamResponse& frame);

 private:
  uint64_t pairs_ = 0;
};

}  // namespace korvel::cli
