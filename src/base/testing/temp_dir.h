// A fresh directory of a test's own, removed with everything in it at the end of its scope.
#pragma once

#include <string>
#include <string_view>

namespace korvel::base {

class TempDir {
 public:
  // Aborts when no directory can be made: a test cannot go on without it.
  TempDir();
  ~TempDir();
  TempDir(const TempDir&) = delete;
  TempDir& operator=(const TempDir&) = delete;

  const std::string& path() const { return path_; }
  // The path of `name` inside the directory; nothing is created.
  std::string file(std::string_view name) const;

 private:
  std::string path_;
};

}  // namespace korvel::base
