/*
 * Loads a model's manifest, checks it against itself, and derives the digest that identifies it.
 * Loading runs in a fixed order: read the file, parse it, then validate, so a caller of `load`
 * gets a manifest whose golden lists agree in their lengths. For the identity, the `value_of`
 * overloads turn the members into a tree of canonical values, which is then hashed. Two helpers
 * read a file beside the manifest and hold its bytes against a pinned digest.
 */
#include "model/model_manifest.h"

#include <bit>

#include <fmt/core.h>

#include "base/hash.h"
#include "base/result.h"
#include "base/unicode.h"
#include "canonical/canonical_value.h"
#include "model/manifest_reader.h"

namespace korvel::model {
namespace {

using canonical::CanonicalValue;
using Map = CanonicalValue::Map;

// The first mismatch is returned, with expansions checked before reranks and reranks before
// vectors. `dim` is held against the golden vectors alone, so it goes unchecked when that list is
// empty and another one is filled.
Status validate(const ModelManifest& manifest) {
  if (manifest.golden_vectors.empty() && manifest.golden_expansions.empty() &&
      manifest.golden_reranks.empty()) {
    return fail<ModelError::Manifest>(
        "no golden vectors or expansions — an unverifiable artifact cannot serve a document-side "
        "slot (design/14 §4)");
  }
  for (size_t i = 0; i < manifest.golden_expansions.size(); ++i) {
    const GoldenExpansion& golden = manifest.golden_expansions[i];
    if (golden.terms.size() == golden.weights.size()) continue;
    return fail<ModelError::Manifest>(fmt::format("golden expansion {}: {} terms but {} weights", i,
                                                  golden.terms.size(), golden.weights.size()));
  }
  for (size_t i = 0; i < manifest.golden_reranks.size(); ++i) {
    const GoldenRerank& golden = manifest.golden_reranks[i];
    if (golden.docs.size() == golden.scores.size()) continue;
    return fail<ModelError::Manifest>(fmt::format("golden rerank {}: {} docs but {} scores", i,
                                                  golden.docs.size(), golden.scores.size()));
  }
  for (size_t i = 0; i < manifest.golden_vectors.size(); ++i) {
    const size_t dim = manifest.golden_vectors[i].embedding.size();
    if (dim == manifest.dim) continue;
    return fail<ModelError::Manifest>(
        fmt::format("golden vector {} has dimension {}, manifest says {}", i, dim, manifest.dim));
  }
  return {};
}

// Declared ahead because the golden overloads below call it. Its body must stay behind them: for
// strings and floats, argument-dependent lookup does not search this namespace, so the template
// finds only overloads declared before its definition.
template <typename Item>
CanonicalValue value_of(const std::vector<Item>& items);

CanonicalValue value_of(const std::string& text) { return {text}; }

// Takes the bit pattern and not the number, so 1 becomes 0x3F800000 and -0 stays apart from 0.
// Going through uint32_t keeps the result from being negative.
CanonicalValue value_of(float number) { return {int64_t{std::bit_cast<uint32_t>(number)}}; }

CanonicalValue value_of(const GoldenVector& golden) {
  return {Map{{"input", value_of(golden.input)}, {"embedding_bits", value_of(golden.embedding)}}};
}

CanonicalValue value_of(const GoldenExpansion& golden) {
  return {Map{{"input", value_of(golden.input)},
              {"terms", value_of(golden.terms)},
              {"weight_bits", value_of(golden.weights)}}};
}

CanonicalValue value_of(const GoldenRerank& golden) {
  return {Map{{"query", value_of(golden.query)},
              {"docs", value_of(golden.docs)},
              {"score_bits", value_of(golden.scores)}}};
}

template <typename Item>
CanonicalValue value_of(const std::vector<Item>& items) {
  CanonicalValue::Array array;
  for (const Item& item : items) array.push_back(value_of(item));
  return {std::move(array)};
}

}  // namespace

// The error names the file without its directory.
Result<std::string> read_artifact(const std::string& directory, const char* artifact) {
  auto bytes = base::read_file(directory + "/" + artifact);
  if (!bytes) return std::unexpected(ModelError::Read{artifact, bytes.error()});
  return std::move(*bytes);
}

// Only the pin is folded to lower case, as to_hex already gives lower case. Nothing is trimmed, so
// a trailing space is a mismatch, and the error shows the pin as it was written.
Status verify_artifact_digest(const char* artifact, std::string_view pin, std::string_view bytes) {
  std::string actual = base::blake3(bytes).to_hex();
  if (base::to_ascii_lower_case(pin) == actual) return {};
  return std::unexpected(ModelError::DigestMismatch{artifact, std::string(pin), std::move(actual)});
}

Result<ModelManifest> ModelManifest::load(const std::string& directory) {
  KORVEL_TRY(bytes, read_artifact(directory, "manifest.json"));
  auto manifest = read_manifest(bytes);
  if (!manifest) return fail<ModelError::Manifest>("manifest.json: " + manifest.error());
  KORVEL_TRY_VOID(validate(*manifest));
  return std::move(*manifest);
}

// The pins go in as written, without folding their case. The order of the entries does not affect
// the digest.
Result<base::ContentDigest> ModelManifest::canonical_digest() const {
  Map fields = {{"name", value_of(name)},
                {"version", value_of(version)},
                {"dim", {static_cast<int64_t>(dim)}},
                {"license", value_of(license)},
                {"model_blake3", value_of(model_blake3)},
                {"tokenizer_blake3", value_of(tokenizer_blake3)},
                {"golden_vectors", value_of(golden_vectors)}};
  // Added only when filled, so a manifest with an empty list has the same identity as one that
  // leaves the key out.
  if (!golden_expansions.empty())
    fields.push_back({"golden_expansions", value_of(golden_expansions)});
  if (!golden_reranks.empty()) fields.push_back({"golden_reranks", value_of(golden_reranks)});
  const auto digest = canonical::digest("korva:model-manifest", 1, {std::move(fields)});
  if (!digest) return fail<ModelError::Manifest>("canonical digest: " + digest.error().message());
  return *digest;
}

}  // namespace korvel::model
