// A model's graph, ready to run on batches of any size and length.
//
// Threads: it never changes after loading; any number may run it at once, each on its own thread.
// Of all the plans of a process one run a core goes at a time and the others wait, for a run holds
// much memory and gains nothing from sharing a core.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "model/onnx/runtime.h"

namespace korvel::model {

struct NamedInput {
  std::string_view name;
  std::span<const int64_t> values;  // batch x seq, row by row
};

// Must not outlive its plan.
struct PlanOutput {
  std::vector<size_t> shape;
  std::span<const float> values;  // row by row, in the memory of `tensor`
  ort::Owned<ort::Value> tensor;
};

struct OnnxPlan {
  bool has_input(std::string_view name) const;

  ort::Owned<ort::Session> session;
  std::vector<std::string> input_names;
  std::vector<std::string> output_names;
};

Result<OnnxPlan> load_plan(std::string_view bytes);

// Inputs that the graph doesn't declare are ignored. The graph must have one output, of floats.
Result<PlanOutput> run_plan(const OnnxPlan& plan, size_t batch, size_t seq,
                            std::span<const NamedInput> inputs);

}  // namespace korvel::model
