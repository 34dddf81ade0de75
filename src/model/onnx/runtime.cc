/*
 * Opens the ONNX Runtime library while the program runs and reaches its functions through a table
 * of pointers. load_runtime has start_runtime do the work once: open the library, fetch the table,
 * then create the environment, memory description and allocator that sessions share. Calls and
 * releases both go through that table, so it must be set before either happens.
 */
#include "model/onnx/runtime.h"

#include <filesystem>
#include <string>

#include <dlfcn.h>
#include <fmt/core.h>

#include "base/result.h"

namespace korvel::model::ort {
namespace {

constexpr const char* LIBRARY = "libonnxruntime.so.1";
constexpr uint32_t INTERFACE_VERSION = 16;
// Failures come back as values; the library itself is to print only what is fatal.
constexpr int LOG_LEVEL = 4;
constexpr int ARENA_ALLOCATOR = 1;
constexpr int DEFAULT_MEMORY = 0;

struct ApiBase {
  const AnyFunction* (*table_for)(uint32_t version);
  const char* (*version_text)();
};

// Set once, within load_runtime().
const AnyFunction* table = nullptr;

template <typename Object>
void release(size_t place, Object* object) {
  reinterpret_cast<void (*)(Object*)>(table[place])(object);
}

Result<void*> open_library() {
  // RTLD_NOW resolves every symbol at loading, so an unusable library fails here and not in the
  // middle of a run.
  constexpr int FLAGS = RTLD_NOW | RTLD_LOCAL;
  if (void* installed = dlopen(LIBRARY, FLAGS)) return installed;
  // dlerror() tells only of the latest failure, so its text is kept before the second attempt
  // replaces it.
  std::string looked = fmt::format("among the installed libraries ({})", dlerror());
  std::error_code error;
  const auto executable = std::filesystem::read_symlink("/proc/self/exe", error);
  if (!error) {
    if (void* beside = dlopen((executable.parent_path() / LIBRARY).c_str(), FLAGS)) return beside;
    looked += fmt::format(" and beside the executable ({})", dlerror());
  }
  return fail<ModelError::Onnx>(fmt::format("cannot load {}: looked {}", LIBRARY, looked));
}

Result<Runtime> start_runtime() {
  KORVEL_TRY(library, open_library());
  const auto get_base = reinterpret_cast<const ApiBase* (*)()>(dlsym(library, "OrtGetApiBase"));
  if (get_base == nullptr)
    return fail<ModelError::Onnx>(fmt::format("{} is not ONNX Runtime", LIBRARY));
  table = get_base()->table_for(INTERFACE_VERSION);
  if (table == nullptr) {
    return fail<ModelError::Onnx>(fmt::format("version {} is too old: 1.{} or later is needed",
                                              get_base()->version_text(), INTERFACE_VERSION));
  }
  Runtime runtime;
  KORVEL_TRY_VOID(call(CREATE_ENV, LOG_LEVEL, "korvel", &runtime.environment));
  KORVEL_TRY_VOID(
      call(CREATE_CPU_MEMORY_INFO, ARENA_ALLOCATOR, DEFAULT_MEMORY, &runtime.cpu_memory));
  KORVEL_TRY_VOID(call(GET_DEFAULT_ALLOCATOR, &runtime.allocator));
  return runtime;
}

}  // namespace

void Release::operator()(Failure* failure) const { release(93, failure); }
void Release::operator()(Session* session) const { release(95, session); }
void Release::operator()(Value* value) const { release(96, value); }
void Release::operator()(ShapeInfo* shape) const { release(99, shape); }
void Release::operator()(SessionOptions* options) const { release(100, options); }

const Result<Runtime>& load_runtime() {
  static const Result<Runtime> runtime = start_runtime();
  return runtime;
}

AnyFunction function_at(size_t place) { return table[place]; }

Status status_of(Failure* failure) {
  // The library reports success as a null pointer.
  if (failure == nullptr) return {};
  // The message belongs to the failure, which is released only once the error has been built from
  // it.
  const Owned<Failure> owned(failure);
  const auto message_of = reinterpret_cast<const char* (*)(const Failure*)>(table[2]);
  return fail<ModelError::Onnx>(message_of(failure));
}

}  // namespace korvel::model::ort
