/*
 * Turns the cause held by a SchemaError into one sentence for clients. message() visits the
 * variant with MessageOf, whose overloads each fill a fixed text from the cause's own fields.
 */
#include "schema/schema_error.h"

#include <fmt/format.h>

namespace korvel::schema {
namespace {

// std::visit needs an overload for each alternative of Cause, so a new cause without one here
// doesn't compile.
struct MessageOf {
  std::string operator()(const SchemaError::Compile& e) const {
    return fmt::format("the schema did not compile: {}", e.text);
  }
  std::string operator()(const SchemaError::MessageCount& e) const {
    return fmt::format(
        "the schema must declare exactly one message (found {}); korva maps one namespace to one "
        "document type",
        e.found);
  }
  // `e.what` stands right after "is" and has to read on from there: blob and bytes give "field
  // blob is bytes, which a v1 schema cannot represent".
  std::string operator()(const SchemaError::UnsupportedField& e) const {
    return fmt::format(
        "field {} is {}, which a v1 schema cannot represent (accepted: string, int64, double, "
        "bool, google.protobuf.Timestamp, and `repeated` of those)",
        e.field, e.what);
  }
  std::string operator()(const SchemaError::TextOnNonString& e) const {
    return fmt::format(
        "field {} is marked as full text but is {}; only a string field can be analyzed", e.field,
        display_name(e.kind));
  }
  // The value goes in at full length, so the message grows with it.
  std::string operator()(const SchemaError::ValueMismatch& e) const {
    return fmt::format(
        "document {}: field {} is declared {} but its value {} does not parse as one", e.doc_id,
        e.field, display_name(e.expected), e.value);
  }
  std::string operator()(const SchemaError::UnknownField& e) const {
    return fmt::format("field {} is not declared in this namespace's schema", e.field);
  }
  std::string operator()(const SchemaError::BadBound& e) const {
    return fmt::format("range on field {}: the bound {} does not parse as {}", e.field, e.bound,
                       display_name(e.expected));
  }
};

}  // namespace

std::string SchemaError::message() const { return std::visit(MessageOf{}, cause); }

}  // namespace korvel::schema
