// The entry of the one executable: server, client, operator's tool, and contender in the races with
// which the object-store probe tests a bucket.

#include <cstdlib>

#include "base/env_text.h"
#include "cli/command_line.h"
#include "objstore/contender_race.h"

int main(int argc, char** argv) {
  // The probe starts copies of this executable with arguments that are not ours to read, and
  // expects them in the race at once: this comes before everything else.
  namespace capability = korvel::objstore::capability;
  if (const auto kind = korvel::base::env_text(capability::CONTENDER_VARIABLE))
    return capability::cas_contender_worker(*kind);

  // Newer builds of ONNX Runtime report on their use unless this is set, and the environment may
  // be changed only while there is one thread.
  ::setenv("ORT_DISABLE_TELEMETRY", "1", 1);
  return korvel::cli::run_command_line({argv, static_cast<size_t>(argc)});
}
