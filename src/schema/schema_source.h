// Runs the protobuf compiler on the text of a user's schema.
#pragma once

#include <expected>
#include <string_view>

#include <google/protobuf/descriptor.pb.h>

#include "schema/schema_error.h"

namespace korvel::schema {

// The file that declares the option `text`. Schemas import it by this name.
inline constexpr std::string_view OPTION_FILE = "korvel/v1/schema.proto";
inline constexpr std::string_view STANDARD_FOLDER = "google/protobuf/";

// True for files that the system provides, as opposed to the one the user wrote.
constexpr bool is_provided_file(std::string_view name) {
  return name == OPTION_FILE || name.starts_with(STANDARD_FOLDER);
}

// The compiled file behind everything it imports, in an order in which imports come first. Sources
// that would take the compiler unreasonable time, memory or stack are refused.
[[nodiscard]] std::expected<google::protobuf::FileDescriptorSet, SchemaError> compile_source(
    std::string_view file_name, std::string_view source);

}  // namespace korvel::schema
