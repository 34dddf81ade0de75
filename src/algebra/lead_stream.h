// The operators that walk the documents of their first argument only: `diff`, `succ`, `pred` and
// `between`. Their windows are one position wide and carry the captures of the argument's, in
// order.
#pragma once

#include <cstdint>
#include <vector>

#include "algebra/document_join.h"
#include "algebra/window_stream.h"

namespace korvel::algebra {

// The first argument's windows that do not start where one of the second's does.
class DiffStream final : public WindowStream {
 public:
  DiffStream(std::unique_ptr<WindowStream> from, std::unique_ptr<WindowStream> taken);

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  std::unique_ptr<WindowStream> from_;
  std::unique_ptr<WindowStream> taken_;
  std::vector<uint32_t> starts_;
  WindowBuffer buffer_;
};

// The positions right after (succ) or right before (pred) the starts of the argument's windows.
class ShiftStream final : public WindowStream {
 public:
  ShiftStream(std::unique_ptr<WindowStream> argument, bool forward);

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  std::unique_ptr<WindowStream> argument_;
  bool forward_;
  WindowBuffer buffer_;
};

// The first argument's windows with one of the second's starting before and one of the last's
// after them.
class BetweenStream final : public WindowStream {
 public:
  // Two arguments or three; of two, the second stands on both sides.
  explicit BetweenStream(StreamList arguments);

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  StreamList arguments_;
  WindowBuffer buffer_;
};

}  // namespace korvel::algebra
