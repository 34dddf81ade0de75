// ONNX Runtime, loaded when the first model is and never unloaded: a node without a local model
// neither needs nor loads it. The few functions that are used are declared here, by their places in
// the library's table of functions, which only ever grows.
//
// Threads: any thread may call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

#include "model/common/model_error.h"

namespace korvel::model::ort {

// The library's objects, known only by their addresses.
struct Allocator;
struct Environment;
struct Failure;
struct MemoryInfo;
struct Session;
struct SessionOptions;
struct ShapeInfo;
struct Value;

inline constexpr int FLOAT_ELEMENTS = 1;
inline constexpr int INT64_ELEMENTS = 7;

template <typename Signature>
struct Function {
  size_t place;
};

inline constexpr Function<Failure*(int log_level, const char* id, Environment**)> CREATE_ENV{3};
inline constexpr Function<Failure*(const Environment*, const void* bytes, size_t,
                                   const SessionOptions*, Session**)>
    CREATE_SESSION_FROM_ARRAY{8};
inline constexpr Function<Failure*(Session*, const void* options, const char* const* input_names,
                                   const Value* const* inputs, size_t,
                                   const char* const* output_names, size_t, Value** outputs)>
    RUN{9};
inline constexpr Function<Failure*(SessionOptions**)> CREATE_SESSION_OPTIONS{10};
inline constexpr Function<Failure*(SessionOptions*, int)> SET_EXECUTION_MODE{13};
inline constexpr Function<Failure*(SessionOptions*, int)> SET_GRAPH_OPTIMIZATION_LEVEL{23};
inline constexpr Function<Failure*(SessionOptions*, int)> SET_INTRA_OP_THREADS{24};
inline constexpr Function<Failure*(SessionOptions*, int)> SET_INTER_OP_THREADS{25};
using GetCount = Function<Failure*(const Session*, size_t*)>;
inline constexpr GetCount GET_INPUT_COUNT{30};
inline constexpr GetCount GET_OUTPUT_COUNT{31};
using GetName = Function<Failure*(const Session*, size_t index, Allocator*, char**)>;
inline constexpr GetName GET_INPUT_NAME{36};
inline constexpr GetName GET_OUTPUT_NAME{37};
// The tensor borrows its data.
inline constexpr Function<Failure*(const MemoryInfo*, const void* data, size_t bytes,
                                   const int64_t* shape, size_t rank, int element_type, Value**)>
    CREATE_TENSOR_WITH_DATA{49};
inline constexpr Function<Failure*(Value*, void**)> GET_TENSOR_DATA{51};
inline constexpr Function<Failure*(const ShapeInfo*, int*)> GET_ELEMENT_TYPE{60};
inline constexpr Function<Failure*(const ShapeInfo*, size_t*)> GET_DIMENSIONS_COUNT{61};
inline constexpr Function<Failure*(const ShapeInfo*, int64_t*, size_t)> GET_DIMENSIONS{62};
inline constexpr Function<Failure*(const Value*, ShapeInfo**)> GET_TENSOR_TYPE_AND_SHAPE{65};
inline constexpr Function<Failure*(int allocator_type, int memory_type, MemoryInfo**)>
    CREATE_CPU_MEMORY_INFO{69};
inline constexpr Function<Failure*(Allocator*, void*)> ALLOCATOR_FREE{76};
inline constexpr Function<Failure*(Allocator**)> GET_DEFAULT_ALLOCATOR{78};

struct Release {
  void operator()(Failure* failure) const;
  void operator()(Session* session) const;
  void operator()(SessionOptions* options) const;
  void operator()(ShapeInfo* shape) const;
  void operator()(Value* value) const;
};
template <typename Object>
using Owned = std::unique_ptr<Object, Release>;

// What all sessions of the process share.
struct Runtime {
  Environment* environment = nullptr;
  MemoryInfo* cpu_memory = nullptr;
  Allocator* allocator = nullptr;
};

// Looks for an installed library, then beside the executable. The first call decides for the life
// of the process; nothing else here may be used before it has succeeded.
const Result<Runtime>& load_runtime();

using AnyFunction = void (*)();
AnyFunction function_at(size_t place);
// Takes over what a function of the library has returned.
Status status_of(Failure* failure);

template <typename... Parameters, typename... Arguments>
Status call(Function<Failure*(Parameters...)> function, Arguments... arguments) {
  return status_of(
      reinterpret_cast<Failure* (*)(Parameters...)>(function_at(function.place))(arguments...));
}

// For a function whose last parameter receives its result.
template <typename Out, typename Signature, typename... Arguments>
Result<Out> get(Function<Signature> function, Arguments... arguments) {
  Out out{};
  if (Status status = call(function, arguments..., &out); !status)
    return std::unexpected(std::move(status).error());
  return out;
}

// The same where the result is an object that the caller must release.
template <typename Object, typename Signature, typename... Arguments>
Result<Owned<Object>> create(Function<Signature> function, Arguments... arguments) {
  auto object = get<Object*>(function, arguments...);
  if (!object) return std::unexpected(std::move(object).error());
  return Owned<Object>(*object);
}

}  // namespace korvel::model::ort
