// Runs the built executable as a user would.
#pragma once

#include <string>
#include <vector>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>

#include "base/file.h"
#include "base/temp_dir.h"

namespace korvel::tests {

struct Outcome {
  int status;
  std::string out;
  std::string err;
};

// The process gets `variables` and nothing else from the environment.
inline Outcome korva(std::vector<std::string> arguments, std::vector<std::string> variables = {},
                     const char* out_path = nullptr) {
  const base::TempDir directory;
  const std::string out = out_path != nullptr ? out_path : directory.file("out");
  const std::string err = directory.file("err");
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addopen(&actions, 1, out.c_str(), O_WRONLY | O_CREAT, 0600);
  posix_spawn_file_actions_addopen(&actions, 2, err.c_str(), O_WRONLY | O_CREAT, 0600);

  arguments.insert(arguments.begin(), KORVA_BINARY);
  const auto pointers = [](std::vector<std::string>& texts) {
    std::vector<char*> result;
    for (std::string& text : texts) result.push_back(text.data());
    result.push_back(nullptr);
    return result;
  };
  pid_t pid = 0;
  const int spawned = posix_spawn(&pid, KORVA_BINARY, &actions, nullptr, pointers(arguments).data(),
                                  pointers(variables).data());
  posix_spawn_file_actions_destroy(&actions);
  EXPECT_EQ(spawned, 0);
  int status = 0;
  EXPECT_EQ(waitpid(pid, &status, 0), pid);
  EXPECT_TRUE(WIFEXITED(status));
  return {WEXITSTATUS(status),
          out_path != nullptr ? "" : base::read_file(out).value_or("unreadable"),
          base::read_file(err).value_or("unreadable")};
}

}  // namespace korvel::tests
