/*
 * Turns a model's bytes into an ONNX Runtime session and runs batches through it. load_plan
 * rewrites the graph, sets the session's options and records the names of its inputs and outputs.
 * run_plan finds each recorded input by name among those the caller feeds, wraps its memory in a
 * tensor and returns the single output with its shape. Runs of all plans in the process draw on
 * one shared count of cores. A step that fails returns its error at once, and the Owned handles
 * release what was made before it.
 */
#include "model/onnx/onnx_plan.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>

#include <fmt/core.h>

#include "base/result.h"
#include "base/thread.h"
#include "model/onnx/graph_file.h"

namespace korvel::model {
namespace {

constexpr int SEQUENTIAL_EXECUTION = 0;
// Higher levels give other bits from one version of the runtime to the next.
constexpr int BASIC_OPTIMIZATIONS = 1;

// For std::lock_guard: waits for a core that no other run has.
class Cores {
 public:
  void lock() {
    std::unique_lock guard(mutex_);
    // The condition is tested under the mutex, so a thread that wakes and finds no core free waits
    // again, and free_, which is unsigned, can't be taken below zero.
    freed_.wait(guard, [&] { return free_ > 0; });
    --free_;
  }
  void unlock() {
    std::lock_guard guard(mutex_);
    ++free_;
    freed_.notify_one();
  }

 private:
  std::mutex mutex_;
  std::condition_variable freed_;
  size_t free_ = base::available_cpus();
};

// The library allocates each name with the allocator passed to it, so the name is copied into a
// string and then given back to that same allocator. The runtime is dereferenced without a check
// because load_plan has already made sure that it loaded.
Result<std::vector<std::string>> read_names(const ort::Session* session, ort::GetCount get_count,
                                            ort::GetName get_name) {
  ort::Allocator* const allocator = ort::load_runtime()->allocator;
  KORVEL_TRY(count, ort::get<size_t>(get_count, session));
  std::vector<std::string> names;
  for (size_t index = 0; index < count; ++index) {
    KORVEL_TRY(name, ort::get<char*>(get_name, session, index, allocator));
    names.emplace_back(name);
    KORVEL_TRY_VOID(ort::call(ort::ALLOCATOR_FREE, allocator, name));
  }
  return names;
}

Result<ort::Owned<ort::Value>> tensor_for(const std::string& name, size_t batch, size_t seq,
                                          std::span<const NamedInput> inputs) {
  // If two inputs are fed under one name, the first is used.
  const auto input = std::ranges::find(inputs, name, &NamedInput::name);
  if (input == inputs.end())
    return fail<ModelError::Output>(
        fmt::format("graph declares input {} but nothing was fed for it", name));
  // The tensor claims batch x seq values of memory it doesn't own, so the span must hold exactly
  // that many: a batch of 2 at length 8 needs 16.
  if (input->values.size() != batch * seq) {
    return fail<ModelError::Output>(fmt::format("input {} has {} values, expected {}x{}", name,
                                                input->values.size(), batch, seq));
  }
  const int64_t shape[] = {static_cast<int64_t>(batch), static_cast<int64_t>(seq)};
  // Nothing is copied here: the caller's values must stay in place until the run is over.
  return ort::create<ort::Value>(ort::CREATE_TENSOR_WITH_DATA, ort::load_runtime()->cpu_memory,
                                 input->values.data(), input->values.size_bytes(), shape,
                                 std::size(shape), ort::INT64_ELEMENTS);
}

// Takes the tensor over, because the values returned are a view into it. Moving the handle into
// the result doesn't move the memory, so the pointer taken before stays good.
Result<PlanOutput> read_output(ort::Owned<ort::Value> tensor) {
  KORVEL_TRY(info, ort::create<ort::ShapeInfo>(ort::GET_TENSOR_TYPE_AND_SHAPE, tensor.get()));
  KORVEL_TRY(type, ort::get<int>(ort::GET_ELEMENT_TYPE, info.get()));
  // This has to come before the cast to float below, which would misread elements of another type.
  if (type != ort::FLOAT_ELEMENTS)
    return fail<ModelError::Onnx>(
        fmt::format("the output has element type {}, not 32-bit floats", type));
  KORVEL_TRY(rank, ort::get<size_t>(ort::GET_DIMENSIONS_COUNT, info.get()));
  std::vector<int64_t> sizes(rank);
  KORVEL_TRY_VOID(ort::call(ort::GET_DIMENSIONS, info.get(), sizes.data(), rank));
  KORVEL_TRY(data, ort::get<void*>(ort::GET_TENSOR_DATA, tensor.get()));
  // A shape of [2, 8, 384] gives 6144 values; one without dimensions gives 1, a single number.
  size_t count = 1;
  for (const int64_t size : sizes) count *= size;
  return PlanOutput{
      {sizes.begin(), sizes.end()}, {static_cast<const float*>(data), count}, std::move(tensor)};
}

}  // namespace

bool OnnxPlan::has_input(std::string_view name) const {
  return std::ranges::find(input_names, name) != input_names.end();
}

Result<OnnxPlan> load_plan(std::string_view bytes) {
  KORVEL_TRY(graph, prepare_graph(bytes));
  KORVEL_TRY(runtime, ort::load_runtime());
  KORVEL_TRY(options, ort::create<ort::SessionOptions>(ort::CREATE_SESSION_OPTIONS));
  // A run is counted as one core by Cores, so a session is kept to one thread and works through
  // its nodes in turn.
  KORVEL_TRY_VOID(ort::call(ort::SET_EXECUTION_MODE, options.get(), SEQUENTIAL_EXECUTION));
  KORVEL_TRY_VOID(ort::call(ort::SET_GRAPH_OPTIMIZATION_LEVEL, options.get(), BASIC_OPTIMIZATIONS));
  KORVEL_TRY_VOID(ort::call(ort::SET_INTRA_OP_THREADS, options.get(), 1));
  KORVEL_TRY_VOID(ort::call(ort::SET_INTER_OP_THREADS, options.get(), 1));
  KORVEL_TRY(session, ort::create<ort::Session>(ort::CREATE_SESSION_FROM_ARRAY, runtime.environment,
                                                graph.data(), graph.size(), options.get()));
  KORVEL_TRY(input_names, read_names(session.get(), ort::GET_INPUT_COUNT, ort::GET_INPUT_NAME));
  KORVEL_TRY(output_names, read_names(session.get(), ort::GET_OUTPUT_COUNT, ort::GET_OUTPUT_NAME));
  return OnnxPlan{std::move(session), std::move(input_names), std::move(output_names)};
}

Result<PlanOutput> run_plan(const OnnxPlan& plan, size_t batch, size_t seq,
                            std::span<const NamedInput> inputs) {
  // The runtime gets bare pointers in the order of input_names: the names point into the plan, and
  // the tensors are kept alive by owned_tensors until the function returns.
  std::vector<ort::Owned<ort::Value>> owned_tensors;
  std::vector<const ort::Value*> tensors;
  std::vector<const char*> names;
  for (const std::string& name : plan.input_names) {
    KORVEL_TRY(tensor, tensor_for(name, batch, seq, inputs));
    names.push_back(name.c_str());
    tensors.push_back(tensor.get());
    owned_tensors.push_back(std::move(tensor));
  }
  // The run below offers room for exactly one output, so this is settled first.
  if (plan.output_names.size() != 1) {
    return fail<ModelError::Output>(
        fmt::format("expected a single output, graph produced {}", plan.output_names.size()));
  }
  const char* const output_name = plan.output_names.front().c_str();

  // One for the process, not one for each plan. The core is taken only now, so a batch with
  // missing or misshapen inputs fails without waiting for one.
  static Cores cores;
  const std::lock_guard core(cores);
  KORVEL_TRY(output,
             ort::create<ort::Value>(ort::RUN, plan.session.get(), nullptr, names.data(),
                                     tensors.data(), tensors.size(), &output_name, size_t{1}));
  return read_output(std::move(output));
}

}  // namespace korvel::model
