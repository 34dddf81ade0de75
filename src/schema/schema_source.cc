#include "schema/schema_source.h"

#include <algorithm>
#include <array>
#include <string>
#include <utility>

#include <fmt/format.h>
#include <google/protobuf/compiler/importer.h>
#include <google/protobuf/io/tokenizer.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/stubs/logging.h>

#include "base/result.h"
#include "base/utf8.h"

namespace korvel::schema {
namespace {

namespace protobuf = google::protobuf;

// No code may be generated from this file anywhere in the project: where a process knows the
// extension, protobuf no longer hands the option out as an unknown field, and that is how schemas
// read it.
constexpr std::string_view OPTION_SOURCE = R"(// Schemas of Korvel namespaces.
//
// A schema is a protobuf message: you write an ordinary .proto file that describes your documents, and
// the system compiles it at run time (R-085). Field types come from protobuf itself. The only thing
// added here is the option that marks the full-text body; everything else is inferred from each
// field's own type.
//
//   syntax = "proto3";
//   package example;
//
//   import "korvel/v1/schema.proto";
//   import "google/protobuf/timestamp.proto";
//
//   message Article {
//     string body = 1 [(korvel.v1.text) = true];    // analysed full text
//     string author = 2;                            // stored and filterable
//     int64 pages = 3;                              // filterable, numeric order
//     repeated string tags = 4;                     // a multi-valued attribute
//     google.protobuf.Timestamp published_at = 5;   // filterable, chronological
//   }

syntax = "proto3";

package korvel.v1;

import "google/protobuf/descriptor.proto";

extend google.protobuf.FieldOptions {
  // A marked field is tokenized, structure-extracted and searchable; an unmarked field is stored
  // verbatim and filterable. More than one field may be marked: marked fields are concatenated in
  // field-number order. Only `string` fields may carry the option: an int64 cannot be tokenized.
  bool text = 50001;
}
)";

// Schemas come from clients, and the compiler was made for files that one trusts: it recurses for
// each level of nesting and each part of a dotted name, keeps the full name of every element, and
// compares all reserved numbers with each other.
constexpr size_t SOURCE_BYTES_MAX = 256 * 1024;
constexpr int NESTING_MAX = 16;
constexpr size_t NAME_BYTES_MAX = 256;
constexpr int RESERVED_MAX = 1000;

// Compiler messages travel in the status of a call, which has little room.
constexpr size_t ERROR_BYTES_MAX = 2000;

class ErrorText : public protobuf::compiler::MultiFileErrorCollector {
 public:
  void AddError(const std::string& file, int line, int column,
                const std::string& message) override {
    if (text_.size() >= ERROR_BYTES_MAX) return;
    if (!text_.empty()) text_ += '\n';
    text_ += line < 0 ? fmt::format("{}: {}", file, message)
                      : fmt::format("{}:{}:{}: {}", file, line + 1, column + 1, message);
    if (text_.size() > ERROR_BYTES_MAX) {
      text_.resize(base::valid_utf8_length(std::string_view(text_).substr(0, ERROR_BYTES_MAX)));
      text_ += "…";
    }
  }

  std::string take() { return std::move(text_); }

 private:
  std::string text_;
};

// The user's file and the one with the option.
class SourceFiles : public protobuf::compiler::SourceTree {
 public:
  SourceFiles(std::string_view file_name, std::string_view source)
      : file_name_(file_name), source_(source) {}

  protobuf::io::ZeroCopyInputStream* Open(const std::string& name) override {
    if (name == OPTION_FILE) return stream(OPTION_SOURCE);
    if (name == file_name_) return stream(source_);
    return nullptr;
  }
  std::string GetLastErrorMessage() override { return "File not found."; }

 private:
  static protobuf::io::ZeroCopyInputStream* stream(std::string_view text) {
    return new protobuf::io::ArrayInputStream(text.data(), static_cast<int>(text.size()));
  }

  std::string_view file_name_;
  std::string_view source_;
};

// The standard files, which the protobuf library carries compiled.
class StandardFiles : public protobuf::DescriptorDatabase {
 public:
  bool FindFileByName(const std::string& name, protobuf::FileDescriptorProto* out) override {
    // The pool also holds whatever other code was generated for this process.
    if (!name.starts_with(STANDARD_FOLDER)) return false;
    const auto* file = protobuf::DescriptorPool::generated_pool()->FindFileByName(name);
    if (file == nullptr) return false;
    file->CopyTo(out);
    return true;
  }
  bool FindFileContainingSymbol(const std::string&, protobuf::FileDescriptorProto*) override {
    return false;
  }
  bool FindFileContainingExtension(const std::string&, int,
                                   protobuf::FileDescriptorProto*) override {
    return false;
  }
};

class IgnoreErrors : public protobuf::io::ErrorCollector {
 public:
  void AddError(int, protobuf::io::ColumnNumber, const std::string&) override {}
};

// Follows the tokens of a source and says when one of the limits is passed.
class SourceScan {
 public:
  // What there is too much of, empty while all is well.
  std::string_view add(const protobuf::io::Tokenizer::Token& token) {
    if (token.type == protobuf::io::Tokenizer::TYPE_IDENTIFIER) {
      name_bytes_ = after_dot_ ? name_bytes_ + token.text.size() : token.text.size();
      if (token.text == "reserved" || token.text == "extensions") {
        in_reserved_ = true;
        ++reserved_;
      }
    } else if (token.text == ".") {
      ++name_bytes_;
    } else {
      name_bytes_ = 0;
      if (token.text == ";") in_reserved_ = false;
      if (token.text == "," && in_reserved_) ++reserved_;
      if (token.type == protobuf::io::Tokenizer::TYPE_SYMBOL) follow_nesting(token.text[0]);
    }
    after_dot_ = token.text == ".";
    if (name_bytes_ > NAME_BYTES_MAX) return "the name is too long";
    if (reserved_ > RESERVED_MAX) return "too many reserved numbers";
    if (nesting_ > NESTING_MAX) return "nested too deep";
    return {};
  }

 private:
  // Each kind of bracket by itself, since they need not match in a broken file.
  void follow_nesting(char symbol) {
    constexpr std::string_view OPENING = "{[(<";
    constexpr std::string_view CLOSING = "}])>";
    if (const size_t kind = OPENING.find(symbol); kind != OPENING.npos) {
      ++open_[kind];
      ++nesting_;
    } else if (const size_t kind = CLOSING.find(symbol); kind != CLOSING.npos && open_[kind] > 0) {
      --open_[kind];
      --nesting_;
    }
  }

  std::array<int, 4> open_{};
  int nesting_ = 0;
  size_t name_bytes_ = 0;  // of the dotted name so far
  bool after_dot_ = false;
  bool in_reserved_ = false;
  int reserved_ = 0;
};

std::expected<void, SchemaError> check_limits(std::string_view file_name, std::string_view source) {
  const auto refuse = [](std::string text) {
    return std::unexpected(SchemaError{SchemaError::Compile{std::move(text)}});
  };
  if (source.size() > SOURCE_BYTES_MAX) {
    return refuse(fmt::format("{}: longer than {} bytes", file_name, SOURCE_BYTES_MAX));
  }
  protobuf::io::ArrayInputStream stream(source.data(), static_cast<int>(source.size()));
  IgnoreErrors errors;  // the compiler will report them
  protobuf::io::Tokenizer tokenizer(&stream, &errors);
  SourceScan scan;
  while (tokenizer.Next()) {
    const auto& token = tokenizer.current();
    if (const std::string_view excess = scan.add(token); !excess.empty()) {
      return refuse(
          fmt::format("{}:{}:{}: {}", file_name, token.line + 1, token.column + 1, excess));
    }
  }
  return {};
}

void append_with_imports(const protobuf::FileDescriptor& file, protobuf::FileDescriptorSet& out) {
  const auto is_file = [&](const auto& added) { return added.name() == file.name(); };
  if (std::ranges::any_of(out.file(), is_file)) return;
  for (int i = 0; i < file.dependency_count(); ++i) append_with_imports(*file.dependency(i), out);
  file.CopyTo(out.add_file());
}

}  // namespace

std::expected<protobuf::FileDescriptorSet, SchemaError> compile_source(std::string_view file_name,
                                                                       std::string_view source) {
  KORVEL_TRY_VOID(check_limits(file_name, source));

  // The parser writes to the process's standard error when a file doesn't name its syntax.
  const protobuf::LogSilencer silence;
  ErrorText errors;
  SourceFiles files(file_name, source);
  StandardFiles standard_files;
  protobuf::compiler::SourceTreeDescriptorDatabase database(&files, &standard_files);
  database.RecordErrorsTo(&errors);
  protobuf::DescriptorPool pool(&database, database.GetValidationErrorCollector());
  pool.EnforceWeakDependencies(true);

  const protobuf::FileDescriptor* file = pool.FindFileByName(std::string(file_name));
  if (file == nullptr) return std::unexpected(SchemaError{SchemaError::Compile{errors.take()}});
  protobuf::FileDescriptorSet compiled;
  append_with_imports(*file, compiled);
  return compiled;
}

}  // namespace korvel::schema
