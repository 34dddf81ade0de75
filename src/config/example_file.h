// The text of config/korvel.example.yaml: every setting with its explanation and default, commented
// out. It is generated from the catalog, and a test keeps the file in the repository equal to it.
#pragma once

#include <string>

namespace korvel::config {

std::string example_file();

}  // namespace korvel::config
