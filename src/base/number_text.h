// Numbers as people write them: in settings, on the command line, in the fields of documents. The
// whole text must be the number: nothing is trimmed, and none comes back for anything else. The
// process's locale plays no part.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace korvel::base {

// An optional "+", then decimal digits.
std::optional<uint64_t> parse_u64(std::string_view text);
// The same with "+" or "-".
std::optional<int64_t> parse_i64(std::string_view text);

// An optional sign, then digits before or after a point with an optional exponent, or one of inf,
// infinity and nan in any letter case. Too large a number is infinite and too small a one zero, as
// IEEE 754 rounds them.
std::optional<double> parse_f64(std::string_view text);
std::optional<float> parse_f32(std::string_view text);

}  // namespace korvel::base
