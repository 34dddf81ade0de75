// tokenizer.json as the tokenizer's pieces read it: objects with typed options. A file is taken
// only if all of it was understood, since an option that is passed over would give other tokens
// than the model was trained on, without a sign.
//
// Reading never fails at once: the first fault is kept and a harmless value is returned, so a piece
// reads all its options in a row, and DefinitionFile::finish() tells how it went.
// Lifetime: definitions and the texts that they hand out point into their file.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include <nlohmann/json_fwd.hpp>

#include "model/common/model_error.h"

namespace korvel::model {

using TokenId = uint32_t;

struct Token {
  std::string_view text;
  TokenId id;
};

class DefinitionFile;

// One JSON object. An option that is null counts as absent; without a fallback it must be there.
class Definition {
 public:
  bool has(std::string_view key) const { return find(key) != nullptr; }
  bool has_text(std::string_view key) const;

  bool flag(std::string_view key, std::optional<bool> fallback = {}) const;
  uint32_t count(std::string_view key, std::optional<uint32_t> fallback = {}) const;
  double number(std::string_view key, std::optional<double> fallback = {}) const;
  std::string_view text(std::string_view key, std::optional<std::string_view> fallback = {}) const;

  // One of `names`, which stand in the order of the enumerators.
  template <typename Enum>
  Enum choice(std::string_view key, std::initializer_list<std::string_view> names,
              std::optional<Enum> fallback = {}) const {
    if (fallback && !has(key)) return *fallback;
    return static_cast<Enum>(place_among(key, names));
  }

  Definition child(std::string_view key) const;
  std::vector<Definition> children(std::string_view key) const;

  // {"token": id, ...}
  std::vector<Token> tokens(std::string_view key) const;
  // [["token", score], ...]
  std::vector<std::pair<std::string_view, double>> scored_tokens(std::string_view key) const;
  // [["left", "right"], ...] or ["left right", ...]
  std::vector<std::pair<std::string_view, std::string_view>> token_pairs(
      std::string_view key) const;

  // For options that have no bearing on token ids.
  void ignore(std::initializer_list<std::string_view> keys) const;
  void refuse(std::string_view reason) const;
  // For the last branch of whoever goes by the option "type".
  void refuse_type() const;

 private:
  friend DefinitionFile;
  using Json = nlohmann::json;
  using IsKind = bool (Json::*)() const noexcept;

  Definition(DefinitionFile& file, const Json& object, std::string path, int depth);

  const Json* find(std::string_view key) const;
  // nullptr if the option is absent or of another kind.
  const Json* find_kind(std::string_view key, IsKind is_kind, std::string_view kind,
                        bool required) const;
  size_t place_among(std::string_view key, std::initializer_list<std::string_view> names) const;
  Definition nested(const Json* value, std::string_view key) const;

  DefinitionFile* file_;
  const Json* object_;
  std::string path_;
  int depth_;
};

class DefinitionFile {
 public:
  explicit DefinitionFile(std::string_view bytes);
  ~DefinitionFile();

  Definition root();
  // The first fault, or else the first option that nobody has asked for.
  Status finish() const;

 private:
  friend Definition;
  struct Visit {
    std::string path;
    std::vector<std::string_view> keys_asked;
  };

  std::unique_ptr<nlohmann::json> json_;
  std::map<const nlohmann::json*, Visit> visits_;
  std::optional<std::string> fault_;
};

}  // namespace korvel::model
