// The version that the command line and a node's Health report.
#pragma once

namespace korvel::base {

inline constexpr const char* VERSION = "0.1.0";

}  // namespace korvel::base
