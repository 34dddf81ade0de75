// Variables of the process environment that must be readable as text.
#pragma once

#include <cstdlib>
#include <optional>
#include <string>

#include "base/utf8.h"

namespace korvel::base {

// None when the variable isn't set or isn't valid UTF-8; one set to nothing gives the empty text.
inline std::optional<std::string> env_text(const char* name) {
  const char* value = std::getenv(name);
  if (value == nullptr || !base::is_valid_utf8(value)) return std::nullopt;
  return value;
}

}  // namespace korvel::base
