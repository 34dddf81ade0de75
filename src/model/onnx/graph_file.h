// What is done to the bytes of model.onnx before the runtime sees them. They are read as protobuf
// fields by number, so that what newer exporters add passes through unchanged.
#pragma once

#include <string>
#include <string_view>

#include "model/common/model_error.h"

namespace korvel::model {

// The model with every input declared as 64-bit integers of shape [B, S], whatever type and fixed
// shape it was exported with, and without the shapes that were derived from those.
//
// Refuses a model that keeps a tensor in another file: no digest would cover those weights, and the
// runtime would look for them in the working directory.
Result<std::string> prepare_graph(std::string_view model);

// Appends a protobuf field that holds bytes, a text or a message.
void put_field(std::string& out, uint32_t number, std::string_view bytes);
// The same for an integer.
void put_field(std::string& out, uint32_t number, uint64_t value);

}  // namespace korvel::model
