// The entry of the one executable: server, client, operator's tool, and contender in the races with
// which the object-store probe tests a bucket.

#include <cstdlib>
#include <string_view>

#include "base/utf8.h"
#include "cli/command_line.h"

namespace {

// The race is run by the object store's probe, which this version doesn't have: answer that this
// contender could not take part.
int run_contender(std::string_view /*condition*/) { return 12; }

}  // namespace

int main(int argc, char** argv) {
  // The probe starts copies of this executable with arguments that are not ours to read, and
  // expects them in the race at once: this comes before everything else.
  const char* condition = std::getenv("KORVEL_CAS_CONTENDER");
  if (condition != nullptr && korvel::base::is_valid_utf8(condition))
    return run_contender(condition);

  return korvel::cli::run_command_line({argv, static_cast<size_t>(argc)});
}
