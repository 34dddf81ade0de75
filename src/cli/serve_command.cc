#include "cli/serve_command.h"

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <ctime>
#include <string>
#include <vector>

#include <fmt/core.h>
#include <malloc.h>
#include <sys/resource.h>
#include <unistd.h>

#include "base/env_text.h"
#include "base/log.h"
#include "base/process_limits.h"
#include "base/result.h"
#include "base/text.h"
#include "base/thread.h"
#include "cli/config_command.h"
#include "cli/serve_jobs.h"
#include "cli/serve_plan.h"
#include "proto/client/trace_exporter.h"
#include "proto/server/connection_listener.h"
#include "proto/server/socket_address.h"
#include "server/service/model_host.h"
#include "server/service/node_server.h"
#include "server/state/engine.h"

namespace korvel::cli {
namespace {

constexpr rlim_t OPEN_FILES_ADVISED = 65'536;
constexpr uint64_t MEMORY_PER_ARENA = 1 << 30;
constexpr int TRIM_INTERVAL_SECONDS = 10;

// Up to the hard limit; the soft one is usually 1,024, which a crowd of clients uses up.
void raise_limit_of_open_files() {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  limit.rlim_cur = limit.rlim_max;
  setrlimit(RLIMIT_NOFILE, &limit);
}

void warn_of_few_open_files() {
  rlimit limit{};
  getrlimit(RLIMIT_NOFILE, &limit);
  if (limit.rlim_cur >= OPEN_FILES_ADVISED) return;
  base::log_event(base::LogLevel::Warn, "server",
                  "few files may be open: connections can use them up, and a seal then fails",
                  {{"limit", limit.rlim_cur}, {"advised", OPEN_FILES_ADVISED}});
}

void prepare_process() {
  raise_limit_of_open_files();
  // Large messages are much faster where freed memory is kept: see proto/server/rpc_server.h. Below
  // 4 GiB the largest blocks go back at once: what a few clients' batches leave would fill it.
  mallopt(M_MMAP_THRESHOLD,
          static_cast<int>(std::clamp<uint64_t>(base::usable_memory() / 128, 4 << 20, 32 << 20)));
  mallopt(M_TRIM_THRESHOLD, 64 << 20);
  // An arena reserves 64 MiB of address space, and keeps as much of what was freed. With few of
  // them threads wait for each other, and more than eight a CPU are of no use.
  mallopt(M_ARENA_MAX,
          static_cast<int>(std::clamp<uint64_t>(base::usable_memory() / MEMORY_PER_ARENA, 4,
                                                8 * base::available_cpus())));
  // Neither a client nor a reader of the log may end the node by going away.
  std::signal(SIGPIPE, SIG_IGN);
}

// KORVEL_LOG if all of it can be read.
std::string filter_text(std::string_view fallback) {
  const std::string text = base::env_text("KORVEL_LOG").value_or("");
  std::vector<std::string> unreadable;
  base::LogFilter::parse(text, &unreadable);
  return !text.empty() && unreadable.empty() ? text : std::string(fallback);
}

void start_console_log(const config::Settings& settings) {
  const std::string filter = filter_text(settings.get_str("log.level").value_or("info"));
  base::start_logging(base::LogFilter::parse(filter), base::LogDestination::Stdout);
}

// nullptr without an endpoint.
std::expected<std::unique_ptr<proto::TraceExporter>, ErrorChain> init_otlp_tracing(
    const std::string& endpoint) {
  if (endpoint.empty()) return nullptr;
  constexpr const char* BUILDING = "building the OTLP exporter";
  KORVEL_TRY(options, with_context(proto::TraceOptions::from_environment(), BUILDING));
  KORVEL_TRY(exporter,
             with_context(proto::TraceExporter::start(endpoint, std::move(options)), BUILDING));
  // The gRPC library logs the exporter's own failures, and each would be one more span to export.
  if (!base::start_tracing(base::LogFilter::parse(filter_text("info") + ",grpc=off"),
                           exporter->sink())) {
    return std::unexpected(
        ErrorChain("installing the tracing subscriber: logging has been started before"));
  }
  return exporter;
}

void print_banner(const ServePlan& plan, const std::string& address) {
  fmt::print(stderr, "korvel serving on {} (data: {})\n", address, plan.data_dir);
  if (plan.options.bucket) {
    fmt::print(stderr, "lease backend: {} (from {})\n", plan.lease_backend.name(),
               plan.lease_backend.source);
  }
}

// Gives back what the allocator has kept and nobody uses again. That stalls whoever allocates, so
// it is done once each time that the node comes to rest: uses less than a tenth of a processor.
[[noreturn]] void trim_when_at_rest() {
  for (bool was_busy = true;;) {
    const std::clock_t before = std::clock();
    sleep(TRIM_INTERVAL_SECONDS);
    const bool is_busy = std::clock() - before > TRIM_INTERVAL_SECONDS * CLOCKS_PER_SEC / 10;
    if (was_busy && !is_busy) malloc_trim(0);
    was_busy = is_busy;
  }
}

// Each part uses those before it, and a failure takes them down in reverse.
CommandResult run_node(const ServePlan& plan, const config::Settings& settings) {
  KORVEL_TRY(address,
             with_context(proto::SocketAddress::parse(plan.listen),
                          "--listen {} is not a listen address", base::quoted(plan.listen)));
  // On a bucket, a start under the address of a running node counts as that node's restart: it must
  // not take anything over and then find the port in use.
  KORVEL_TRY_VOID(with_context(proto::ConnectionListener().listen(address.text()),
                               "cannot listen on {}", address.text()));
  KORVEL_TRY(engine, with_context(server::Engine::open(plan.data_dir, plan.options),
                                  "opening engine at {} (lease backend {}, from {})", plan.data_dir,
                                  plan.lease_backend.name(), plan.lease_backend.source));
  print_banner(plan, address.text());
  KORVEL_TRY(traces, init_otlp_tracing(plan.otlp_endpoint));
  warn_of_few_open_files();

  const auto slots = server::ModelHostConfig::from_settings(
      settings, plan.options.roles.has(server::Roles::MODEL));
  KORVEL_TRY(models, with_context(server::ModelHost::open(slots), "loading model slots"));
  KORVEL_TRY(sweeps, start_background_work(*engine, settings));
  KORVEL_TRY(port, server::NodeServer::start(address.text(), *engine, models));
  trim_when_at_rest();
}

}  // namespace

CommandResult serve_command(const Serve& arguments) {
  prepare_process();
  KORVEL_TRY(roles, server::Roles::parse(arguments.roles));
  KORVEL_TRY(settings, load_settings(arguments.config));
  if (arguments.otlp_endpoint.empty()) start_console_log(settings);
  KORVEL_TRY(plan, plan_serve(arguments, std::move(roles), settings));
  return run_node(plan, settings);
}

}  // namespace korvel::cli
