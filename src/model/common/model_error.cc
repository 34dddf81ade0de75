/*
 * Puts each kind of ModelError into words: message visits the variant, and the overload for its
 * kind formats the details. The digest and golden kinds also say that the slot is refused, while
 * the others put a short label before a text made elsewhere.
 */
#include "model/common/model_error.h"

#include <fmt/core.h>

#include "base/text.h"

namespace korvel::model {
namespace {

// Inherits the kinds so that the overloads can name them unqualified. std::visit needs one for
// each, so a new kind won't compile without its text.
struct Message : ModelErrorKinds {
  std::string operator()(const DigestMismatch& failure) const {
    return fmt::format(
        "artifact `{}` digest mismatch: manifest pins {}, file is {} — refusing the slot",
        failure.artifact, failure.pinned, failure.actual);
  }
  // The input is quoted, so that a line break in it shows as \n. The two numbers may differ in
  // their sign alone, as 0 and -0 do, and the text must show that.
  std::string operator()(const GoldenVector& failure) const {
    return fmt::format(
        "golden vector {} ({}) does not reproduce: component {} is {}, pinned {} — this "
        "host/runtime does not match the pinned configuration; refusing the slot",
        failure.index, base::quoted(failure.input), failure.component,
        base::display_number(failure.computed), base::display_number(failure.pinned));
  }
  std::string operator()(const GoldenExpansion& failure) const {
    return fmt::format("golden expansion {} ({}) did not reproduce — refusing the sparse slot",
                       failure.index, base::quoted(failure.input));
  }
  std::string operator()(const GoldenRerank& failure) const {
    return fmt::format("golden rerank {} (query {}) did not reproduce — refusing the rerank slot",
                       failure.index, base::quoted(failure.query));
  }
  std::string operator()(const Manifest& failure) const { return "manifest: " + failure.message; }
  std::string operator()(const Read& failure) const {
    return fmt::format("reading {}: {}", failure.artifact, failure.source.message());
  }
  std::string operator()(const Tokenizer& failure) const { return "tokenizer: " + failure.message; }
  std::string operator()(const Onnx& failure) const { return "onnx runtime: " + failure.message; }
  std::string operator()(const Output& failure) const { return "model output: " + failure.message; }
};

}  // namespace

std::string ModelError::message() const { return std::visit(Message{}, failure()); }

}  // namespace korvel::model
