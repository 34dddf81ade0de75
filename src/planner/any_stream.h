// Every token position of every document: what `[]` matches, and what `!=` subtracts from. Only the
// documents' lengths are read.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "algebra/window_stream.h"
#include "index/unit_reader.h"

namespace korvel::planner {

// The numbers from 1 on. The streams of a query share them: a document's positions are the first
// ones.
class PositionRun {
 public:
  // Valid as long as this object.
  std::span<const uint32_t> first(uint32_t count);

 private:
  std::vector<std::vector<uint32_t>> runs_;  // each longer than the one before
};

class AnyStream final : public algebra::WindowStream {
 public:
  // The reader must outlive the stream.
  AnyStream(const index::UnitReader& unit, std::shared_ptr<PositionRun> positions);

 protected:
  uint32_t find_doc(uint32_t target) override;
  algebra::WindowList load_windows() override;

 private:
  const index::UnitReader& unit_;
  std::shared_ptr<PositionRun> positions_;
  uint32_t length_ = 0;
};

}  // namespace korvel::planner
