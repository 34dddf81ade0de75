// Why a model could not be loaded or run. The node puts its own words in front of these texts and
// uses nothing else of them.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <utility>
#include <variant>

#include "base/error_of.h"
#include "base/file.h"

namespace korvel::model {

struct ModelErrorKinds {
  // `artifact` is a file's name, a string literal; `pinned` stands as the manifest wrote it.
  struct DigestMismatch {
    const char* artifact;
    std::string pinned;
    std::string actual;
  };
  struct GoldenVector {
    uint64_t index;
    std::string input;
    uint64_t component;
    float computed;
    float pinned;
  };
  struct GoldenExpansion {
    uint64_t index;
    std::string input;
  };
  struct GoldenRerank {
    uint64_t index;
    std::string query;
  };
  struct Manifest {
    std::string message;
  };
  struct Read {
    const char* artifact;
    base::IoError source;
  };
  struct Tokenizer {
    std::string message;
  };
  // What the inference runtime reports, and every failure to reach a remote endpoint.
  struct Onnx {
    std::string message;
  };
  // A graph or an endpoint that works, but doesn't take or give what the slot needs.
  struct Output {
    std::string message;
  };
  using Failure = std::variant<DigestMismatch, GoldenVector, GoldenExpansion, GoldenRerank,
                               Manifest, Read, Tokenizer, Onnx, Output>;
};

class ModelError : public base::ErrorOf<ModelErrorKinds> {
 public:
  using ErrorOf::ErrorOf;

  std::string message() const;
};

template <typename T>
using Result = std::expected<T, ModelError>;
using Status = Result<void>;

// `return fail<ModelError::Output>("...")`, for the kinds that are just a text.
template <typename Kind>
std::unexpected<ModelError> fail(std::string message) {
  return std::unexpected(ModelError(Kind{std::move(message)}));
}

}  // namespace korvel::model
