/*
 * Starts the korva binary in a forked child with its own arguments, environment, output files and
 * memory limit, and follows it until it ends. Waiting and polling both go through await_change,
 * which reaps the child once and stores its status. From then on no signal is sent, because the
 * pid may have a new owner. A helper wraps one whole run and returns its status and output.
 */
#include "korva_process.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <stdexcept>

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/file.h"
#include "base/testing/temp_dir.h"

namespace korvel::tests {
namespace {

// Hundreds of threads would else take gigabytes of a limited address space.
constexpr rlim_t THREAD_STACK_BYTES = 2 << 20;

// The pointers lead into `texts`, which must outlive them unchanged; execve needs the null at the
// end.
std::vector<char*> pointers_to(std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (std::string& text : texts) pointers.push_back(text.data());
  pointers.push_back(nullptr);
  return pointers;
}

base::File open_for_output(const std::string& path) {
  auto file = base::File::open(path, O_WRONLY | O_CREAT | O_APPEND);
  if (!file) throw std::runtime_error(path + ": " + file.error().message());
  return std::move(*file);
}

}  // namespace

KorvaProcess::KorvaProcess(std::vector<std::string> arguments, std::vector<std::string> variables,
                           const std::string& out_path, const std::string& err_path,
                           rlim_t address_space) {
  // The lists are built before the fork: in the child, a lock of the allocator could still be held
  // by a thread that was not copied.
  arguments.insert(arguments.begin(), KORVA_BINARY);
  const std::vector<char*> argv = pointers_to(arguments);
  const std::vector<char*> environment = pointers_to(variables);
  const base::File out = open_for_output(out_path);
  const base::File err = open_for_output(err_path);
  rlimit memory{};
  getrlimit(RLIMIT_AS, &memory);
  memory.rlim_cur = std::min(memory.rlim_cur, address_space);
  const rlimit stack{.rlim_cur = THREAD_STACK_BYTES, .rlim_max = THREAD_STACK_BYTES};

  pid_ = fork();
  if (pid_ < 0) throw std::runtime_error("fork: " + base::IoError{errno}.message());
  if (pid_ > 0) return;
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  setrlimit(RLIMIT_AS, &memory);
  if (address_space != RLIM_INFINITY) setrlimit(RLIMIT_STACK, &stack);
  dup2(out.fd(), STDOUT_FILENO);
  dup2(err.fd(), STDERR_FILENO);
  execve(KORVA_BINARY, argv.data(), environment.data());
  // Reached only if execve fails. _exit skips exit handlers and buffers copied from the parent.
  _exit(127);
}

KorvaProcess::~KorvaProcess() { kill(); }

bool KorvaProcess::has_ended() {
  await_change(WNOHANG);
  return status_ >= 0;
}

int KorvaProcess::wait() {
  await_change(0);
  return status_;
}

void KorvaProcess::kill() {
  if (status_ < 0) ::kill(pid_, SIGKILL);
  wait();
}

void KorvaProcess::pause() {
  if (status_ < 0) ::kill(pid_, SIGSTOP);
  // WUNTRACED also returns for a stop, which leaves status_ at -1.
  await_change(WUNTRACED);
}

void KorvaProcess::resume() {
  if (status_ < 0) ::kill(pid_, SIGCONT);
}

void KorvaProcess::await_change(int options) {
  int change = 0;
  // With WNOHANG a running child gives 0, which also returns here with status_ unchanged.
  if (status_ >= 0 || TEMP_FAILURE_RETRY(waitpid(pid_, &change, options)) != pid_) return;
  if (WIFEXITED(change)) status_ = WEXITSTATUS(change);
  if (WIFSIGNALED(change)) status_ = 128 + WTERMSIG(change);
}

Outcome korva(std::vector<std::string> arguments, std::vector<std::string> variables,
              const char* out_path) {
  const base::TempDir directory;
  const std::string out = directory.file("out");
  const std::string err = directory.file("err");
  const int status = KorvaProcess(std::move(arguments), std::move(variables),
                                  out_path != nullptr ? out_path : out, err)
                         .wait();
  // With an out_path given, the output goes there, and `out` comes back empty.
  return {status, base::read_file(out).value_or(""), base::read_file(err).value_or("unreadable")};
}

}  // namespace korvel::tests
