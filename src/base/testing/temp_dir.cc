/*
 * Makes a directory with a unique name below the system's temporary one and removes it when the
 * object goes.
 */
#include "base/testing/temp_dir.h"

#include <cstdlib>
#include <filesystem>
#include <system_error>

#include "base/assert.h"

namespace korvel::base {

TempDir::TempDir() {
  std::error_code error;
  const std::filesystem::path parent = std::filesystem::temp_directory_path(error);
  // mkdtemp replaces the X's in place, so path_ then holds the real name.
  path_ = (parent / "korvel-XXXXXX").string();
  KORVEL_ASSERT(!error && ::mkdtemp(path_.data()) != nullptr, "a temporary directory can be made");
}

TempDir::~TempDir() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

std::string TempDir::file(std::string_view name) const {
  std::string path = path_ + "/";
  return path.append(name);
}

}  // namespace korvel::base
