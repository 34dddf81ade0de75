// Filters over the documents and windows that a query's streams deliver.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "algebra/start_cursor.h"
#include "algebra/window_stream.h"

namespace korvel::planner {

// The documents of `positive` that `negative` does not hold, with their windows.
class ExcludeDocSet final : public algebra::WindowStream {
 public:
  ExcludeDocSet(std::unique_ptr<algebra::WindowStream> positive,
                std::unique_ptr<algebra::WindowStream> negative);

 protected:
  uint32_t find_doc(uint32_t target) override;
  algebra::WindowList load_windows() override { return positive_->windows(); }

 private:
  std::unique_ptr<algebra::WindowStream> positive_;
  std::unique_ptr<algebra::WindowStream> negative_;
};

// The windows of `inner` in which no window of `boundaries` starts after the first position: a
// match may begin a region of a structure kind, but not run across the start of one.
class WindowDocSet final : public algebra::WindowStream {
 public:
  WindowDocSet(std::unique_ptr<algebra::WindowStream> inner,
               std::unique_ptr<algebra::WindowStream> boundaries);

 protected:
  uint32_t find_doc(uint32_t target) override;
  algebra::WindowList load_windows() override;

 private:
  bool append_next();

  std::unique_ptr<algebra::WindowStream> inner_;
  std::unique_ptr<algebra::WindowStream> boundaries_;

  // Of the current document:
  size_t next_window_ = 0;
  algebra::StartCursor boundary_;
  algebra::WindowBuffer kept_;
};

namespace doc_set {

std::unique_ptr<algebra::WindowStream> exclude(std::unique_ptr<algebra::WindowStream> positive,
                                               std::unique_ptr<algebra::WindowStream> negative);

// Every document that the stream still finds, ascending.
std::vector<uint32_t> collect_docnos(algebra::WindowStream& stream);

}  // namespace doc_set

}  // namespace korvel::planner
