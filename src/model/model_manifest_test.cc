/*
 * Tests the manifest from JSON text to digest: the wording and place of errors, the identity, the
 * comparison of pins, and behaviour on damaged input. Most inputs are put together from HEAD and
 * VECTORS, two fragments that leave the outer object open, so that each case adds its own ending.
 * `load` goes through a real file in a temporary directory, while the damage test calls the parser
 * directly.
 */
#include "model/model_manifest.h"

#include <cmath>
#include <fstream>

#include <gmock/gmock.h>

#include "base/hash.h"
#include "base/testing/temp_dir.h"
#include "canonical/canonical_value.h"
#include "model/manifest_reader.h"

namespace korvel::model {
namespace {

const std::string HEAD = R"({"name": "m", "version": "1", "dim": 2, "license": "l",
"model_blake3": "a", "tokenizer_blake3": "B",
)";
// Two numbers, to agree with the `dim` of 2. The `-0` checks that the sign of zero survives.
const std::string VECTORS = R"("golden_vectors": [{"input": "x", "embedding": [1, -0]}])";

Result<ModelManifest> load(const std::string& json) {
  base::TempDir directory;
  // The stream is a temporary, destroyed at the end of this statement, so the file is flushed and
  // closed before it is loaded.
  std::ofstream(directory.file("manifest.json")) << json;
  return ModelManifest::load(directory.path());
}

// `value()` throws on an error, so a manifest that fails to load fails the test.
base::ContentDigest digest_of(const std::string& json) {
  return load(json).value().canonical_digest().value();
}

TEST(ModelManifest, SaysWhatIsWrongAndWhere) {
  // Messages are compared as prefixes, and some cases leave out the place. The zero-byte case
  // passes its length, since the string would otherwise end at the zero. In the last two cases the
  // vector has the wrong dimension too, which pins down that validation reports the other lists
  // first.
  const std::pair<std::string, std::string> cases[] = {
      {R"({"version": "1"})", "manifest.json: missing field `name` at line 1 column 16"},
      {HEAD + R"("golden_reranks": []})",
       "manifest.json: missing field `golden_vectors` at line 3 column 21"},
      {HEAD + R"("name": "n"})", "manifest.json: duplicate field `name` at line 3 column 6"},
      {HEAD + VECTORS + R"(, "golden_reranks": null})", "manifest.json: expected an array"},
      {R"({"dim": 384.0})", "manifest.json: expected a whole number"},
      {R"({"dim": -1})", "manifest.json: expected a whole number"},
      {HEAD + VECTORS + "} x", "manifest.json: malformed JSON at line 3"},
      {HEAD + VECTORS + std::string("}\0x", 3), "manifest.json: trailing characters"},
      {HEAD + R"("golden_vectors": [["x", [1, 2], 3]]})", "manifest.json: too many values"},
      {HEAD + R"("golden_vectors": []})", "no golden vectors or expansions — an unverifiable"},
      {HEAD + R"("golden_vectors": [["x", [1]]]})",
       "golden vector 0 has dimension 1, manifest says 2"},
      {HEAD + R"("golden_vectors": [["x", [1]]], "golden_reranks": [["q", ["d"], []]]})",
       "golden rerank 0: 1 docs but 0 scores"},
      {HEAD + R"("golden_vectors": [["x", [1]]], "golden_expansions": [["x", [], [1]]]})",
       "golden expansion 0: 0 terms but 1 weights"},
  };
  for (const auto& [json, message] : cases) {
    const auto manifest = load(json);
    ASSERT_FALSE(manifest) << json;
    EXPECT_THAT(manifest.error().message(), testing::StartsWith("manifest: " + message));
  }
  EXPECT_EQ(ModelManifest::load("/nowhere").error().message(),
            "reading manifest.json: No such file or directory (os error 2)");
}

TEST(ModelManifest, IdentityGoesByValuesAndNotBySpelling) {
  using Value = canonical::CanonicalValue;
  const auto text = [](const char* text) { return Value{std::string(text)}; };
  // The bits of 1 and of -0 as floats.
  const Value bits{Value::Array{{int64_t{0x3F800000}}, {int64_t{0x80000000}}}};
  const Value golden{Value::Map{{"embedding_bits", bits}, {"input", text("x")}}};
  // Built by hand, with its keys in another order than canonical_digest uses, so the digest must
  // not depend on that order.
  const Value whole{Value::Map{{"dim", {int64_t{2}}},
                               {"golden_vectors", {Value::Array{golden}}},
                               {"license", text("l")},
                               {"model_blake3", text("a")},
                               {"name", text("m")},
                               {"tokenizer_blake3", text("B")},
                               {"version", text("1")}}};
  const base::ContentDigest expected = canonical::digest("korva:model-manifest", 1, whole).value();

  EXPECT_EQ(digest_of(HEAD + VECTORS + "}"), expected);
  // The array form, with the two optional fields left off its end. `1.0` and `-0.0` also reach the
  // recorder as floats, where VECTORS sends integers.
  EXPECT_EQ(digest_of(R"(["m", "1", 2, "l", "a", "B", [["x", [1.0, -0.0]]]])"), expected);
  // The `name` inside the unknown `x` must not count as a duplicate.
  EXPECT_EQ(digest_of(HEAD + VECTORS + R"(, "golden_reranks": [], "x": {"name": [null, {}]}})"),
            expected);
  // A single rerank with empty lists passes validation, yet makes the list non-empty and so
  // changes the identity.
  EXPECT_NE(digest_of(HEAD + VECTORS + R"(, "golden_reranks": [["", [], []]]})"), expected);
}

TEST(ModelManifest, PinsIgnoreCaseAndNothingElse) {
  const std::string digest = base::blake3("bytes").to_hex();
  std::string upper = digest;
  std::ranges::transform(upper, upper.begin(), toupper);
  EXPECT_TRUE(verify_artifact_digest("model.onnx", upper, "bytes"));
  EXPECT_EQ(verify_artifact_digest("model.onnx", upper + " ", "bytes").error().message(),
            "artifact `model.onnx` digest mismatch: manifest pins " + upper + " , file is " +
                digest + " — refusing the slot");
}

// Cuts a good manifest at each length and overwrites each byte in turn. A cut text must be
// refused, as its last brace is missing; an altered one may still read, but if not, its error must
// name a place.
TEST(ModelManifest, SurvivesDamage) {
  const std::string good =
      HEAD + VECTORS + R"(, "x": [[{}]], "golden_expansions": [["", ["t"], [1]]]})";
  ASSERT_TRUE(read_manifest(good));
  for (size_t at = 0; at < good.size(); ++at) {
    EXPECT_FALSE(read_manifest(good.substr(0, at)));
    for (const char other : std::string_view("[]{}\",:1")) {
      const auto manifest = read_manifest(std::string(good).replace(at, 1, 1, other));
      EXPECT_TRUE(manifest || manifest.error().contains(" at line "));
    }
  }
  // Far deeper than a recursive reader could be expected to manage. It is refused in the end
  // because the required fields are missing.
  EXPECT_FALSE(
      read_manifest(R"({"x": )" + std::string(100'000, '[') + std::string(100'000, ']') + "}"));
}

}  // namespace
}  // namespace korvel::model
