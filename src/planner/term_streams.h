// The streams of an operator whose arguments are terms, as those of a phrase. A short request can
// name one term 250 times, and each stream may hold all positions of a long text.
//
// Threads: one at a time, as the streams.
#pragma once

#include <expected>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <utility>

#include "algebra/document_join.h"
#include "algebra/repeat_stream.h"
#include "base/result.h"

namespace korvel::planner {

// One for each term, in order; what is named again repeats its first stream. `open` makes that from
// the term, and may fail.
template <typename Open>
auto term_streams(std::span<const std::string> terms, const Open& open)
    -> std::expected<algebra::StreamList,
                     typename std::invoke_result_t<const Open&, const std::string&>::error_type> {
  algebra::StreamList streams;
  streams.reserve(terms.size());
  std::unordered_map<std::string_view, algebra::WindowStream*> firsts;
  for (const std::string& term : terms) {
    algebra::WindowStream*& first = firsts[term];
    if (first != nullptr) {
      streams.push_back(std::make_unique<algebra::RepeatStream>(*first));
      continue;
    }
    KORVEL_TRY(stream, open(term));
    first = stream.get();
    streams.push_back(std::move(stream));
  }
  return streams;
}

}  // namespace korvel::planner
