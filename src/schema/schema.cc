/*
 * Turns a user's schema, given as proto source or as a stored serialized descriptor, into a
 * Schema. Both ways end in read_schema: compile runs compile_source and serializes the result,
 * while from_stored_descriptor only parses the bytes. read_schema picks the user's file, sorts the
 * fields of its single message by number and has FieldReader check and convert them one after
 * another. The first refusal ends the work and comes back as a SchemaError.
 */
#include "schema/schema.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <fmt/format.h>
#include <google/protobuf/stubs/logging.h>
#include <google/protobuf/unknown_field_set.h>

#include "base/result.h"
#include "schema/schema_source.h"

namespace korvel::schema {
namespace {

using google::protobuf::DescriptorProto;
using google::protobuf::FieldDescriptorProto;
using google::protobuf::FileDescriptorProto;
using google::protobuf::FileDescriptorSet;

std::unexpected<SchemaError> refuse(SchemaError::Cause cause) {
  return std::unexpected(SchemaError{std::move(cause)});
}
std::unexpected<SchemaError> refuse_stored(std::string_view why) {
  return refuse(SchemaError::Compile{fmt::format("stored schema descriptor: {}", why)});
}

// The number of the extension korvel.v1.text; none when the schema doesn't import it.
std::optional<int> find_text_option(const FileDescriptorSet& files) {
  // The option is found by its package and shape, and its number is taken from the descriptor
  // itself, so a stored schema is read with the number it was compiled with.
  for (const FileDescriptorProto& file : files.file()) {
    if (file.package() != "korvel.v1") continue;
    for (const FieldDescriptorProto& extension : file.extension()) {
      if (extension.name() == "text" && extension.type() == FieldDescriptorProto::TYPE_BOOL &&
          extension.extendee() == ".google.protobuf.FieldOptions") {
        return extension.number();
      }
    }
  }
  return std::nullopt;
}

// Where the option occurs more than once the last one counts, as protobuf has it for singular
// fields; hence no early exit.
bool is_marked(const FieldDescriptorProto& field, int text_option) {
  bool marked = false;
  const auto& options = field.options().unknown_fields();
  for (int i = 0; i < options.field_count(); ++i) {
    const auto& option = options.field(i);
    if (option.number() == text_option && option.type() == option.TYPE_VARINT) {
      marked = option.varint() != 0;
    }
  }
  return marked;
}

std::optional<FieldKind> kind_of(const FieldDescriptorProto& field) {
  switch (field.type()) {
    case FieldDescriptorProto::TYPE_STRING:
      return FieldKind::Text;
    case FieldDescriptorProto::TYPE_INT32:
    case FieldDescriptorProto::TYPE_INT64:
    case FieldDescriptorProto::TYPE_UINT32:
    case FieldDescriptorProto::TYPE_UINT64:
    case FieldDescriptorProto::TYPE_SINT32:
    case FieldDescriptorProto::TYPE_SINT64:
    case FieldDescriptorProto::TYPE_FIXED32:
    case FieldDescriptorProto::TYPE_FIXED64:
    case FieldDescriptorProto::TYPE_SFIXED32:
    case FieldDescriptorProto::TYPE_SFIXED64:
      return FieldKind::Integer;
    case FieldDescriptorProto::TYPE_DOUBLE:
    case FieldDescriptorProto::TYPE_FLOAT:
      return FieldKind::Float;
    case FieldDescriptorProto::TYPE_BOOL:
      return FieldKind::Bool;
    case FieldDescriptorProto::TYPE_MESSAGE:
      // Compiled type names are fully qualified and start with a dot, so a user's own message
      // named Timestamp doesn't match: it would be .shop.Timestamp.
      if (field.type_name() == ".google.protobuf.Timestamp") return FieldKind::Timestamp;
      return std::nullopt;
    case FieldDescriptorProto::TYPE_GROUP:
    case FieldDescriptorProto::TYPE_BYTES:
    case FieldDescriptorProto::TYPE_ENUM:
      return std::nullopt;
  }
  return std::nullopt;
}

// Types without a kind, in the words of the refusal.
std::string describe_type(const FieldDescriptorProto& field) {
  if (field.type() == FieldDescriptorProto::TYPE_BYTES) return "bytes";
  std::string_view type = field.type_name();
  if (type.starts_with('.')) type.remove_prefix(1);
  return fmt::format(
      "{} ({})", field.type() == FieldDescriptorProto::TYPE_ENUM ? "an enum" : "a nested message",
      type);
}

// Builds the fields of one message.
class FieldReader {
 public:
  // The reader refers to the message and must not outlive it. The closing dot of the prefix keeps
  // .shop.Article. from matching types inside .shop.ArticleList.
  FieldReader(const DescriptorProto& message, std::string_view full_name,
              std::optional<int> text_option)
      : message_(message),
        nested_prefix_(fmt::format(".{}.", full_name)),
        text_option_(text_option) {}

  std::expected<SchemaField, SchemaError> read(const FieldDescriptorProto& field) const {
    const auto unsupported = [&](std::string what) {
      return refuse(SchemaError::UnsupportedField{field.name(), std::move(what)});
    };
    // A partial parse lets a field through without a type, and type() would then return its
    // default, TYPE_DOUBLE.
    if (!field.has_type()) return refuse_stored("a field has no type");
    // A map is a repeated message field underneath, so this check must come before kind_of, after
    // which it would be reported as a nested message.
    if (is_map(field)) return unsupported("a map");
    // An `optional` field counts: protobuf puts it into a oneof of its own.
    if (field.has_oneof_index()) return unsupported("part of a oneof");
    const std::optional<FieldKind> kind = kind_of(field);
    if (!kind) return unsupported(describe_type(field));

    const bool text = text_option_ && is_marked(field, *text_option_);
    const bool repeated = field.label() == FieldDescriptorProto::LABEL_REPEATED;
    // Comes before the check for repeated, so a marked repeated int64 is refused for its kind.
    if (text && *kind != FieldKind::Text) {
      return refuse(SchemaError::TextOnNonString{field.name(), *kind});
    }
    if (text && repeated) {
      return unsupported("marked as full text AND repeated; a body is one value");
    }
    return SchemaField{.name = field.name(),
                       .number = static_cast<uint32_t>(field.number()),
                       .repeated = repeated,
                       .text = text,
                       .kind = *kind};
  }

 private:
  // A map's entries are of a message that protobuf declares inside the field's own.
  bool is_map(const FieldDescriptorProto& field) const {
    // For a map `attrs` in shop.A the type is .shop.A.AttrsEntry; cutting the prefix .shop.A.
    // leaves AttrsEntry, which is looked up among the nested types.
    if (!field.type_name().starts_with(nested_prefix_)) return false;
    const std::string_view name = std::string_view(field.type_name()).substr(nested_prefix_.size());
    return std::ranges::any_of(message_.nested_type(), [&](const DescriptorProto& nested) {
      return nested.options().map_entry() && nested.name() == name;
    });
  }

  const DescriptorProto& message_;
  std::string nested_prefix_;
  std::optional<int> text_option_;
};

// `files` is what `descriptor` holds.
std::expected<Schema, SchemaError> read_schema(const FileDescriptorSet& files,
                                               std::string descriptor) {
  // compile_source can open only the user's file and provided ones, so the first that isn't
  // provided is the user's.
  const auto file = std::ranges::find_if_not(
      files.file(), [](const FileDescriptorProto& f) { return is_provided_file(f.name()); });
  // A set without any file parses as well and ends up here.
  if (file == files.file().end()) {
    return refuse(SchemaError::Compile{"stored descriptor names no schema file"});
  }
  // Only top-level messages count; nested ones don't.
  if (file->message_type_size() != 1) {
    return refuse(SchemaError::MessageCount{static_cast<size_t>(file->message_type_size())});
  }
  const DescriptorProto& message = file->message_type(0);

  std::vector<const FieldDescriptorProto*> by_number;
  for (const FieldDescriptorProto& field : message.field()) by_number.push_back(&field);
  // Number order also decides which of several bad fields is reported.
  std::ranges::sort(by_number, {}, [](const auto* field) { return field->number(); });

  Schema schema;
  schema.message = file->package().empty() ? message.name()
                                           : fmt::format("{}.{}", file->package(), message.name());
  schema.descriptor = std::move(descriptor);
  // `schema.message` must be set by now, since the reader builds its prefix from it.
  const FieldReader reader(message, schema.message, find_text_option(files));
  for (const FieldDescriptorProto* source : by_number) {
    KORVEL_TRY(field, reader.read(*source));
    schema.fields.push_back(std::move(field));
  }
  return schema;
}

}  // namespace

std::expected<Schema, SchemaError> Schema::compile(std::string_view file_name,
                                                   std::string_view source) {
  KORVEL_TRY(files, compile_source(file_name, source));
  return read_schema(files, files.SerializeAsString());
}

// Reads the descriptor as plain data: it has been through the compiler once, and a peer does this
// for every query that it is sent.
std::expected<Schema, SchemaError> Schema::from_stored_descriptor(std::string_view descriptor) {
  // Names that aren't UTF-8 would be reported on the process's standard error.
  const google::protobuf::LogSilencer silence;
  FileDescriptorSet files;
  // The parser takes its length as an int, so larger sizes are refused before the cast could
  // change them.
  if (descriptor.size() > INT32_MAX ||
      !files.ParsePartialFromArray(descriptor.data(), static_cast<int>(descriptor.size()))) {
    return refuse_stored("not a serialized FileDescriptorSet");
  }
  // The bytes are kept as they came instead of being serialized again, so a schema read back
  // compares equal to the one that was stored.
  return read_schema(files, std::string(descriptor));
}

// Scans for an exact, case-sensitive match. The pointer leads into `fields`, so it is good only
// while the Schema lives and `fields` doesn't change.
const SchemaField* Schema::find(std::string_view name) const {
  const auto field = std::ranges::find(fields, name, &SchemaField::name);
  return field == fields.end() ? nullptr : &*field;
}

}  // namespace korvel::schema
