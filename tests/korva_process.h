// Runs the built executable as a user would. What keeps a test from going on is thrown.
#pragma once

#include <string>
#include <vector>

#include <sys/resource.h>
#include <sys/types.h>

namespace korvel::tests {

// One run of `korva`, killed at the end of its scope and also when the thread that started it ends:
// a test that crashes leaves no node behind.
class KorvaProcess {
 public:
  // The process gets `variables` ("NAME=value") and nothing else from the environment. Its output
  // is appended to the two files. It may use `address_space` bytes.
  KorvaProcess(std::vector<std::string> arguments, std::vector<std::string> variables,
               const std::string& out_path, const std::string& err_path,
               rlim_t address_space = RLIM_INFINITY);
  ~KorvaProcess();
  KorvaProcess(const KorvaProcess&) = delete;
  KorvaProcess& operator=(const KorvaProcess&) = delete;

  pid_t pid() const { return pid_; }
  bool has_ended();
  // The exit status, or 128 and the signal that ended it.
  int wait();
  void kill();
  // Returns once every thread stands still.
  void pause();
  void resume();

 private:
  void await_change(int options);

  pid_t pid_;
  int status_ = -1;  // until it has ended
};

struct Outcome {
  int status;
  std::string out;
  std::string err;
};

// Runs a command to its end.
Outcome korva(std::vector<std::string> arguments, std::vector<std::string> variables = {},
              const char* out_path = nullptr);

}  // namespace korvel::tests
