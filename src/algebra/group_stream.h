// The operators that look at positions one by one: a window stands wherever enough arguments have
// one starting. `union` needs one argument, `intersect` may need any number.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "algebra/document_join.h"
#include "algebra/window_stream.h"

namespace korvel::algebra {

class GroupStream final : public WindowStream {
 public:
  GroupStream(uint64_t cost, StreamList arguments, size_t need);

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  struct Entry {
    uint32_t start;
    uint32_t stream;  // among the standing ones
    size_t index;     // among the stream's windows
  };

  WindowList group();
  WindowList group_with_captures(std::span<WindowStream* const> standing);

  StreamList arguments_;
  Quorum documents_;
  size_t need_;

  // Of the current document:
  WindowList found_;  // when need_ is above 1, where a common document does not suffice
  std::vector<uint32_t> starts_;
  std::vector<Entry> entries_;
  WindowBuffer buffer_;
};

}  // namespace korvel::algebra
