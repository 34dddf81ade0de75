/*
 * Flushes stdout and turns a failed flush, or an earlier write error still marked on the stream,
 * into a command error.
 */
#include "cli/standard_output.h"

#include <cerrno>
#include <cstdio>

#include "base/file.h"

namespace korvel::cli {

CommandResult flush_standard_output() {
  const bool flushed = std::fflush(stdout) == 0;
  // Kept at once, before a later call can overwrite it.
  const int error = errno;
  if (flushed && std::ferror(stdout) == 0) return {};
  return std::unexpected(ErrorChain(base::IoError{error}).context("writing to standard output"));
}

}  // namespace korvel::cli
