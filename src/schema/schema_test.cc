/*
 * Checks that schemas compile to the expected fields, that unusable, broken or oversized sources
 * are refused with the right message, and that a stored descriptor gives back the same Schema.
 * source() wraps message bodies in a fixed header before they go to Schema::compile, and refusals
 * are compared as the text that clients see. The descriptor tests start from the compiled ARTICLE
 * and read its bytes back whole, cut short or altered.
 */
#include "schema/schema.h"

#include <random>
#include <string>
#include <utility>
#include <vector>

#include <gmock/gmock.h>

namespace korvel::schema {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// A proto3 file with both imports and `body`.
std::string source(std::string_view body) {
  return "syntax = \"proto3\";\n"
         "package shop;\n"
         "import \"korvel/v1/schema.proto\";\n"
         "import \"google/protobuf/timestamp.proto\";\n" +
         std::string(body);
}

std::string error_of(const std::expected<Schema, SchemaError>& result) {
  return result ? "none" : result.error().message();
}
std::string compile_error(std::string_view text) {
  return error_of(Schema::compile("schema.proto", text));
}

// On failure this records the error and returns an empty Schema, so the test runs on and fails
// instead of reading a value that isn't there.
Schema compile(std::string_view text) {
  auto schema = Schema::compile("schema.proto", text);
  EXPECT_TRUE(schema) << schema.error().message();
  return schema.value_or(Schema{});
}

// published_at stands first but has number 9, so the expected order can only come from sorting.
// title carries a built-in option beside the custom one, author an explicit false, and the nested
// message has a bytes field that must not lead to a refusal.
const std::string ARTICLE = source(R"(
message Article {
  google.protobuf.Timestamp published_at = 9;
  string body = 1 [(korvel.v1.text) = true];
  string title = 2 [deprecated = true, (korvel.v1.text) = true];
  string author = 3 [(korvel.v1.text) = false];
  repeated string tags = 4;
  uint64 pages = 5;
  fixed32 edition = 6;
  float weight = 7;
  repeated bool flags = 8;
  message Unused { bytes blob = 1; }
  reserved 10 to 12;
})");

TEST(Schema, CompilesTheFieldsInNumberOrder) {
  const Schema schema = compile(ARTICLE);
  EXPECT_EQ(schema.message, "shop.Article");
  const std::vector<SchemaField> expected = {
      {"body", 1, false, true, FieldKind::Text},
      {"title", 2, false, true, FieldKind::Text},
      {"author", 3, false, false, FieldKind::Text},
      {"tags", 4, true, false, FieldKind::Text},
      {"pages", 5, false, false, FieldKind::Integer},
      {"edition", 6, false, false, FieldKind::Integer},
      {"weight", 7, false, false, FieldKind::Float},
      {"flags", 8, true, false, FieldKind::Bool},
      {"published_at", 9, false, false, FieldKind::Timestamp},
  };
  EXPECT_EQ(schema.fields, expected);
  EXPECT_EQ(schema.find("pages"), &schema.fields[4]);
  EXPECT_EQ(schema.find("page"), nullptr);
}

TEST(Schema, NeedsNeitherImportsNorPackageNorFields) {
  // Without the import the set holds no korvel.v1 file, so find_text_option gives none; without a
  // package the name must not start with a dot.
  const Schema schema = compile("syntax = \"proto3\"; message Empty {}");
  EXPECT_EQ(schema.message, "Empty");
  EXPECT_TRUE(schema.fields.empty());
}

TEST(Schema, RefusesWhatItCannotRepresent) {
  const auto unsupported = [](std::string_view field, std::string_view what) {
    return "field " + std::string(field) + " is " + std::string(what) +
           ", which a v1 schema cannot represent (accepted: string, int64, double, bool, "
           "google.protobuf.Timestamp, and `repeated` of those)";
  };
  const auto message_count = [](int found) {
    return "the schema must declare exactly one message (found " + std::to_string(found) +
           "); korva maps one namespace to one document type";
  };
  const std::vector<std::pair<std::string_view, std::string>> cases = {
      {"message A {} message B {}", message_count(2)},
      {"enum E { ZERO = 0; }", message_count(0)},
      {"message A { map<string, string> attrs = 3; }", unsupported("attrs", "a map")},
      {"message A { optional string title = 2; }", unsupported("title", "part of a oneof")},
      {"message A { oneof o { string a = 1; } }", unsupported("a", "part of a oneof")},
      {"message A { bytes blob = 4; }", unsupported("blob", "bytes")},
      {"message A { message B {} repeated B b = 1; }",
       unsupported("b", "a nested message (shop.A.B)")},
      {"message A { enum E { ZERO = 0; } E e = 1; }", unsupported("e", "an enum (shop.A.E)")},
      {"message A { int64 price = 1 [(korvel.v1.text) = true]; }",
       "field price is marked as full text but is int64; only a string field can be analyzed"},
      {"message A { repeated string tags = 1 [(korvel.v1.text) = true]; }",
       unsupported("tags", "marked as full text AND repeated; a body is one value")},
      // The first refused field is the one with the lowest number.
      {"message A { bytes b = 2; map<int32, int32> a = 1; }", unsupported("a", "a map")},
  };
  for (const auto& [body, message] : cases) {
    EXPECT_EQ(compile_error(source(body)), message) << body;
  }
}

TEST(Schema, SaysWhereTheSourceIsWrong) {
  EXPECT_EQ(compile_error("syntax = \"proto3\";\nmessage A {\n  Money price = 1;\n}"),
            "the schema did not compile: schema.proto:3:3: \"Money\" is not defined.");
  // Column 26 is the closing brace, the token that stands where the semicolon was expected.
  EXPECT_THAT(compile_error(source("message A { string a = 1 }")),
              HasSubstr("schema.proto:5:26: Expected \";\"."));
}

TEST(Schema, ImportsOnlyProvidedFiles) {
  // "schema.proto" is the importing file itself, and the last name has the right folder but is no
  // file that protobuf carries.
  for (const auto import : {"other.proto", "/etc/passwd", "schema.proto", "korvel/v1/data.proto",
                            "google/protobuf/none.proto"}) {
    // A pool tolerates a missing weak import unless told to enforce them, which compile_source
    // does.
    for (const auto keyword : {"import ", "import public ", "import weak "}) {
      EXPECT_THAT(compile_error(source(std::string(keyword) + '"' + import + "\"; message A {}")),
                  StartsWith("the schema did not compile: "))
          << import;
    }
  }
  // timestamp is left out because source() already imports it, and protobuf refuses an import that
  // is listed twice.
  std::string standard;
  for (const auto name : {"any", "api", "descriptor", "duration", "empty", "field_mask",
                          "source_context", "struct", "type", "wrappers"}) {
    standard += "import \"google/protobuf/" + std::string(name) + ".proto\";\n";
  }
  compile(source(standard + "message A {}"));
}

// The compiler itself would need gigabytes, minutes or more stack than there is for these.
TEST(Schema, BoundsWhatTheCompilerIsGiven) {
  const auto repeated = [](std::string_view text, int times) {
    std::string out;
    for (int i = 0; i < times; ++i) out += text;
    return out;
  };
  // Apart from the blanks, the bodies stay under the byte limit, so the limit under test is the
  // one that refuses them: 20,000 times the 13 characters of "message A { )" is 260,000, plus a
  // short header, against 262,144. The stray ")" there must not count as closing a brace.
  const std::vector<std::pair<std::string, std::string_view>> cases = {
      {repeated("message A {", 20000), "nested too deep"},
      {repeated("message A { )", 20000), "nested too deep"},
      {"message A { string a = 1 [(x) = {" + repeated("r <", 20000), "nested too deep"},
      {"message A { A" + repeated(".A", 100000) + " a = 1; }", "the name is too long"},
      {"message A { reserved 1" + repeated(", 1", 50000) + "; }", "too many reserved numbers"},
      {"message A {" + repeated("reserved 1;", 20000) + "}", "too many reserved numbers"},
      {repeated(" ", 300000), "longer than 262144 bytes"},
  };
  for (const auto& [body, message] : cases) {
    EXPECT_THAT(compile_error(source(body)), HasSubstr(message)) << body.substr(0, 40);
  }
  // The compiler's text is cut at 2,000 bytes plus a 3-byte ellipsis, and the words before it add
  // 28: 2,031 at most.
  EXPECT_LT(compile_error(source(repeated("message A {}", 10000))).size(), 2100);
}

TEST(Schema, ComesBackFromItsDescriptor) {
  const Schema schema = compile(ARTICLE);
  const auto rebuilt = Schema::from_stored_descriptor(schema.descriptor);
  ASSERT_TRUE(rebuilt) << rebuilt.error().message();
  EXPECT_EQ(*rebuilt, schema);
}

TEST(Schema, RefusesDamagedDescriptors) {
  EXPECT_THAT(error_of(Schema::from_stored_descriptor("no descriptor")),
              StartsWith("the schema did not compile: stored schema descriptor: "));
  EXPECT_EQ(error_of(Schema::from_stored_descriptor("")),
            "the schema did not compile: stored descriptor names no schema file");

  const std::string stored = compile(ARTICLE).descriptor;
  // The user's file comes last in the set, so a cut either breaks its record or drops it and
  // leaves only provided files; both must be refused.
  for (size_t size = 0; size < stored.size(); ++size) {
    ASSERT_FALSE(Schema::from_stored_descriptor(stored.substr(0, size))) << size;
  }
  // Flipped bits may spell another schema, but never more than that.
  std::mt19937 random(1);
  // The seed is fixed, so a failure comes back on the next run.
  for (int i = 0; i < 5000; ++i) {
    std::string damaged = stored;
    // The user's own file is the last one.
    const size_t at = damaged.size() - 1 - random() % 600;
    // Flips a single bit: % binds tighter than <<, so the shift is 0 to 7.
    damaged[at] = static_cast<char>(damaged[at] ^ (1 << random() % 8));
    const auto schema = Schema::from_stored_descriptor(damaged);
    // Either outcome passes; what fails is a crash, or an accepted schema that doesn't carry its
    // input unchanged.
    if (schema) {
      EXPECT_EQ(schema->descriptor, damaged);
    }
  }
}

}  // namespace
}  // namespace korvel::schema
