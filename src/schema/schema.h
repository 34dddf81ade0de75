// A namespace's document type. Users declare it as a proto3 file with one message; the node
// compiles the file when the schema is set, stores the compiled descriptor, and rebuilds the Schema
// from it whenever it opens the namespace or a peer sends a query. Filters compare a field's values
// by the kind that the schema gives it.
//
// Threads: plain values; the functions may be called from any thread.
#pragma once

#include <cstdint>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "schema/field_kind.h"
#include "schema/schema_error.h"

namespace korvel::schema {

struct SchemaField {
  std::string name;
  uint32_t number = 0;
  bool repeated = false;
  bool text = false;  // marked as full text
  FieldKind kind = FieldKind::Text;

  friend bool operator==(const SchemaField&, const SchemaField&) = default;
};

struct Schema {
  std::string message;              // the full name of the document message
  std::vector<SchemaField> fields;  // by ascending number
  // What is stored and shipped: a serialized FileDescriptorSet of the user's file and everything it
  // imports. The rest follows from it.
  std::string descriptor;

  // `file_name` names the source in messages.
  [[nodiscard]] static std::expected<Schema, SchemaError> compile(std::string_view file_name,
                                                                  std::string_view source);
  [[nodiscard]] static std::expected<Schema, SchemaError> from_stored_descriptor(
      std::string_view descriptor);

  // The field of that name, or nullptr.
  const SchemaField* find(std::string_view name) const;

  friend bool operator==(const Schema&, const Schema&) = default;
};

}  // namespace korvel::schema
