// The entry of the one executable: server, client, operator's tool, and contender in the races with
// which the object-store probe tests a bucket.

#include <cstdlib>

#include "base/utf8.h"
#include "cli/command_line.h"
#include "objstore/contender_race.h"

int main(int argc, char** argv) {
  // The probe starts copies of this executable with arguments that are not ours to read, and
  // expects them in the race at once: this comes before everything else.
  namespace capability = korvel::objstore::capability;
  const char* kind = std::getenv(capability::CONTENDER_VARIABLE);
  if (kind != nullptr && korvel::base::is_valid_utf8(kind))
    return capability::cas_contender_worker(kind);

  return korvel::cli::run_command_line({argv, static_cast<size_t>(argc)});
}
