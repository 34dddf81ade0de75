// The loops behind vector/kmeans/initial_centroids.h.

// Lists the points from `begin` to `end` that may lie nearer to `centre` than to the centroids so
// far.
size_t list_nearer(const int8_t* codes, const CodedPoint* points, size_t begin, size_t end,
                   size_t dim, const int16_t* centre_codes, const CodedPoint& centre,
                   uint32_t* nearer) {
  size_t listed = 0;
  for (size_t i = begin; i < end; ++i) {
    const int8_t* const code = codes + i * dim;
    int32_t product = 0;
    for (size_t j = 0; j < dim; ++j) product += static_cast<int16_t>(code[j]) * centre_codes[j];
    const double squares = points[i].squares + centre.squares;
    // The last term bounds the rounding error of this expression: a dozen operations on numbers no
    // larger than `squares`.
    const double squared_distance =
        squares - 2 * points[i].scale * centre.scale * product - squares * 1e-14;
    const double reach = points[i].reach + centre.error;
    // The comparison is negated so that a NaN is listed too.
    nearer[listed] = static_cast<uint32_t>(i);
    listed += !(squared_distance >= reach * reach);
  }
  return listed;
}
