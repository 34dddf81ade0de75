// An argument of an operator that repeats an earlier one, as in [word="a"]{250}. Operators
// read windows only while their arguments stand on one document, and move equal ones alike, so the
// windows of the first serve all.
#pragma once

#include <cstdint>

#include "algebra/window_stream.h"

namespace korvel::algebra {

class RepeatStream final : public WindowStream {
 public:
  // `first` must be an earlier argument of the same operator.
  explicit RepeatStream(WindowStream& first) : WindowStream(first.cost()), first_(first) {}

 protected:
  uint32_t find_doc(uint32_t target) override { return first_.seek_doc(target); }
  WindowList load_windows() override { return first_.windows(); }

 private:
  WindowStream& first_;
};

}  // namespace korvel::algebra
