// Turns a YAML document into dotted keys and value texts: a mapping `write: {seal_workers: 3}` and
// the line `write.seal_workers: 3` give the same entry.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace korvel::config {

// The entries in document order, or why `text` is not one YAML document. Plain scalars are typed by
// the core schema of YAML 1.2 and written back in one form each; nulls add nothing; sequences and
// values with a tag of their own give the empty text, which no setting but free text accepts.
std::expected<std::vector<std::pair<std::string, std::string>>, std::string> flatten_yaml(
    std::string_view text);

}  // namespace korvel::config
