// The stream of a named sub-query: the windows of the stream inside, each also recorded as a
// capture under the name's id.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "algebra/window_stream.h"

namespace korvel::algebra {

class BufferedStream final : public WindowStream {
 public:
  BufferedStream(std::unique_ptr<WindowStream> inner, uint16_t capture_id);

  // Empty right after a seek: a capture is recorded when advance_window arrives at its window.
  std::span<const Capture> captures() override;

 protected:
  uint32_t find_doc(uint32_t target) override;
  WindowList load_windows() override;

 private:
  std::unique_ptr<WindowStream> inner_;
  WindowBuffer buffer_;
  uint16_t capture_id_;
};

}  // namespace korvel::algebra
