// The JSON form of a model's manifest. It is read as a row of events and not as a tree, which would
// hide repeated keys and the places of faults.
#pragma once

#include <expected>
#include <string>
#include <string_view>

#include "model/model_manifest.h"

namespace korvel::model {

// The error ends in "at line L column C". The values are not validated.
std::expected<ModelManifest, std::string> read_manifest(std::string_view json);

}  // namespace korvel::model
