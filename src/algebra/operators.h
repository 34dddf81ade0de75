// Builds operators of the position algebra: streams that combine the windows of their arguments.
//
// All of them take ownership of the arguments; on an error these are gone.
#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <vector>

#include "algebra/algebra_error.h"
#include "algebra/document_join.h"
#include "algebra/position_matcher.h"
#include "algebra/window_stream.h"
#include "dsl/op_kind.h"

namespace korvel::algebra::ops {

using dsl::OpKind;

// What the kinds deliver (n arguments; a single window is one position wide):
//   intersect        a single window wherever at least k arguments have one starting
//   union            a single window wherever any argument has one starting
//   diff             the first argument's starts that are none of the second's
//   contains         one window at position 1 of documents where at least k arguments have any
//   succ, pred       the position after, or before, each start of the argument
//   between          the first argument's starts after one of the second's and before one of the
//                    last's
//   inrange, within  from the first to the last start of one window of each argument, at most
//                    `range` apart, in any order; within seats them on different positions
//   chain, sequence  the same in the order of the arguments; sequence seats them on different
//                    positions
//   sequence_imm     one window of each argument, each beginning where the one before it ends
//   *_struct         the same over the arguments from the second on, unless a window of the first
//                    begins inside
// A negative range counts from the end of the document backwards.
//
// Fails with IllegalArity only. Takes k as it is: with k 0 every document of any argument counts.
std::expected<std::unique_ptr<WindowStream>, AlgebraError> build_operator(OpKind kind,
                                                                          StreamList arguments,
                                                                          int32_t range,
                                                                          uint64_t k);

// The same, but a k of 0 stands for all arguments. This is what queries mean.
std::expected<std::unique_ptr<WindowStream>, AlgebraError> new_operator(OpKind kind,
                                                                        StreamList arguments,
                                                                        int32_t range, uint64_t k);

std::expected<std::unique_ptr<WindowStream>, AlgebraError> contains(StreamList arguments,
                                                                    uint64_t k);
std::expected<std::unique_ptr<WindowStream>, AlgebraError> union_of(StreamList arguments);
std::unique_ptr<WindowStream> diff(std::unique_ptr<WindowStream> a,
                                   std::unique_ptr<WindowStream> b);

// sequence_imm with gaps of arbitrary positions between its arguments, one between every two; there
// are at least two arguments. Stands for the union of the sequences for all lengths of the gaps:
// its windows are the shortest for their start. Where a gap varies, windows must carry no captures.
std::unique_ptr<WindowStream> gapped_sequence(StreamList arguments, std::vector<Gap> gaps);

}  // namespace korvel::algebra::ops
