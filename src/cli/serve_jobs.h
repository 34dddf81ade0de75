// The background work of `korva serve`: which jobs a node's settings and roles ask for, and the
// lines on the standard error that announce them.
#pragma once

#include "config/settings.h"
#include "server/common/job_handle.h"
#include "server/common/server_error.h"

namespace korvel::server {
class Engine;
}

namespace korvel::cli {

// They stop in the reverse of this order. The engine's own threads end with the engine.
struct Sweeps {
  server::JobHandle seal;
  server::JobHandle merge;
  server::JobHandle gc;
  server::JobHandle memory;
};

server::Result<Sweeps> start_background_work(server::Engine& engine,
                                             const config::Settings& settings);

}  // namespace korvel::cli
