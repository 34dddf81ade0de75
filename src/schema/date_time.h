// Reads the dates and times that stand in timestamp fields.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace korvel::schema {

// Nanoseconds since 1970-01-01T00:00:00 UTC of "2024-03-01" (midnight UTC) or
// "2024-03-01T12:30:00.25+01:00". "T" may be a blank; the fraction and the zone may be missing,
// which means UTC. None for dates that the calendar doesn't have and for those that 64 bits don't
// reach (before 1677, after 2262).
std::optional<int64_t> parse_date_time(std::string_view text);

}  // namespace korvel::schema
