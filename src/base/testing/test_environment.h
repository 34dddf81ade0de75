// Variables of the process environment for the length of a test.
#pragma once

#include <cstdlib>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <utility>

namespace korvel::base {

// What it sets or clears is restored at the end of its scope: later tests may need the variables of
// a real service.
class TestEnvironment {
 public:
  using Variable = std::pair<std::string, std::optional<std::string>>;

  // Variables without a value are cleared.
  explicit TestEnvironment(std::initializer_list<Variable> variables = {}) {
    for (const auto& [name, value] : variables) set(name, value);
  }
  TestEnvironment(const TestEnvironment&) = delete;
  TestEnvironment& operator=(const TestEnvironment&) = delete;
  ~TestEnvironment() {
    for (const auto& [name, value] : before_) assign(name, value);
  }

  void set(const std::string& name, const std::optional<std::string>& value) {
    const char* now = std::getenv(name.c_str());
    before_.emplace(name, now == nullptr ? std::nullopt : std::optional<std::string>(now));
    assign(name, value);
  }

 private:
  static void assign(const std::string& name, const std::optional<std::string>& value) {
    value ? ::setenv(name.c_str(), value->c_str(), 1) : ::unsetenv(name.c_str());
  }

  std::map<std::string, std::optional<std::string>> before_;
};

}  // namespace korvel::base
