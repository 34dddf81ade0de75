// Some tests race against other processes, which are copies of this test binary: it first looks
// whether it is one of those.

#include <cstdlib>

#include <gmock/gmock.h>

#include "objstore/contender_race.h"
#include "objstore/testing/store_contract.h"

int main(int argc, char** argv) {
  using namespace korvel::objstore;
  if (const char* kind = std::getenv(capability::CONTENDER_VARIABLE))
    return capability::cas_contender_worker(kind);
  if (const char* spec = std::getenv(STORE_WORKER_VARIABLE)) return run_store_worker(spec);
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
