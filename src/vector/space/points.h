// Many vectors of one dimension that lie end to end, or every so many of them. A view: it copies no
// values.
#pragma once

#include <cstddef>
#include <span>

namespace korvel::vector {

class Points {
 public:
  // Every `step`-th vector, starting with the first.
  Points(std::span<const float> values, size_t dim, size_t step = 1)
      : values_(values),
        dim_(dim),
        step_(step),
        size_(values.empty() ? 0 : (values.size() / dim - 1) / step + 1) {}

  size_t size() const { return size_; }
  size_t dim() const { return dim_; }
  bool are_neighbours() const { return step_ == 1; }
  std::span<const float> operator[](size_t i) const {
    return values_.subspan(i * step_ * dim_, dim_);
  }

 private:
  std::span<const float> values_;
  size_t dim_;
  size_t step_;
  size_t size_;
};

}  // namespace korvel::vector
