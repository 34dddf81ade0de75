// What `korva serve` makes of its flags and settings. Every configuration that is refused is
// refused here, before anything is written to the data directory or the bucket.
#pragma once

#include <expected>
#include <string>

#include "cli/command.h"
#include "cli/error_chain.h"
#include "config/settings.h"
#include "server/common/engine_options.h"

namespace korvel::cli {

enum class LeaseBackendKind : uint8_t { S3Cas, K8sLease };

struct LeaseBackendChoice {
  LeaseBackendKind kind;
  std::string source;  // the flag, the variable or the setting that chose it

  std::string_view name() const;
};

struct ServePlan {
  std::string data_dir;
  std::string listen;         // not parsed yet
  std::string otlp_endpoint;  // empty for none
  LeaseBackendChoice lease_backend;
  server::EngineOptions options;
};

// A flag that is given wins over its setting.
std::expected<ServePlan, ErrorChain> plan_serve(const Serve& arguments, server::Roles roles,
                                                const config::Settings& settings);

}  // namespace korvel::cli
