// The operators that need all of their arguments in a document and relate the positions of their
// windows: phrases, ordered and unordered proximity. The matcher says which windows belong
// together.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "algebra/document_join.h"
#include "algebra/position_matcher.h"
#include "algebra/window_stream.h"

namespace korvel::algebra {

template <typename Matcher>
class PositionalStream final : public WindowStream {
 public:
  // No match may contain a window start of `cut` after its own first position; without a cut,
  // nothing is dropped.
  PositionalStream(uint64_t cost, StreamList arguments, std::unique_ptr<WindowStream> cut,
                   Matcher matcher);

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  bool begin_document();
  bool append_next();
  bool crosses_cut(const PositionMatch& match);

  StreamList arguments_;
  std::unique_ptr<WindowStream> cut_;
  Conjunction documents_;
  Matcher matcher_;

  // Of the current document:
  uint32_t current_ = NO_DOCUMENT;
  std::vector<const WindowList*> windows_;
  StartCursor boundaries_;  // read when the first match wants to know
  bool boundaries_read_ = false;
  bool has_captures_ = false;
  WindowBuffer buffer_;
};

}  // namespace korvel::algebra
