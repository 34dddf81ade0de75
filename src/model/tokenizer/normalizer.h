// The first stage of a tokenizer: steps that rewrite a text before it is split into words. Any
// number of threads may use one at once.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "model/tokenizer/definition.h"

namespace korvel::model {

class Normalizer {
 public:
  using Step = std::function<Status(std::string& text)>;

  // Changes nothing.
  Normalizer() = default;
  explicit Normalizer(const Definition& definition) { add(definition); }

  Result<std::string> apply(std::string_view text) const;
  // Whether the first character of `text` is one that leaves no trace.
  bool drops_start_of(std::string_view text) const;

 private:
  void add(const Definition& definition);
  void add_bert(const Definition& definition);
  // For the steps that can't fail.
  void add_rewrite(std::function<void(std::string&)> rewrite);

  std::vector<Step> steps_;
};

}  // namespace korvel::model
