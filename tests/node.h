// A `korva serve` process for a test or a benchmark, with a data directory and a port of its own
// that both last across restarts.
//
//   Node node({.flags = {"--seal-threshold", "8"}, .settings = {{"write.seal_workers", "1"}}});
//   must(node.client().create_namespace("name: 'docs'"));
//   node.restart();
//
// Threads: one starts and stops it, and must outlive the process; any may use its client.
#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/file.h"
#include "base/function_ref.h"
#include "base/testing/temp_dir.h"
#include "korva_process.h"
#include "node_client.h"

namespace korvel::tests {

struct NodeConfig {
  // With one, the node also advertises its address and accepts the known defects. The variables of
  // the test that begin with KORVEL_S3_ are handed on.
  std::optional<std::string> bucket_url{};
  std::vector<std::string> flags{};
  std::map<std::string, std::string> settings{};  // by their dotted keys
  std::vector<std::string> variables{};           // "NAME=value"
  rlim_t address_space = RLIM_INFINITY;           // in bytes
};

class Node {
 public:
  // Starts it.
  explicit Node(NodeConfig config = {});
  // After a failure of the running test, prints the log.
  ~Node();

  // A change holds from the next start.
  NodeConfig& config() { return config_; }
  const std::string& address() const { return address_; }  // "127.0.0.1:port"
  std::string url() const { return "http://" + address_; }
  std::string data_dir() const { return directory_.file("data"); }
  // The standard error and the standard output of all its runs.
  std::string err() const;
  std::string out() const;

  // Returns when it takes calls, ready or not. Throws its log if it ends instead.
  void start();
  // The same without waiting, for a kill in the middle of a start.
  void launch();
  // As `kill -9`, and returns when the process is gone.
  void kill();
  void restart();
  // Kills it and removes its data directory.
  void wipe();
  // For pause(), resume() and the like. There is one from launch() to kill().
  KorvaProcess& process() { return process_.value(); }

  const NodeClient& client() const { return client_; }
  // Runs a client command against this node.
  Outcome run(std::vector<std::string> arguments) const;
  uint64_t counter(const std::string& name) const;
  double gauge(const std::string& name) const;

 private:
  NodeConfig config_;
  base::TempDir directory_;
  // Bound but not listening: nobody else is given the port, not even between two runs.
  base::File reservation_;
  std::string address_;
  NodeClient client_;
  std::optional<KorvaProcess> process_;
};

// Asks until `condition` holds. False once `patience` has run out.
[[nodiscard]] bool eventually(base::FunctionRef<bool()> condition,
                              std::chrono::seconds patience = std::chrono::minutes(3));

}  // namespace korvel::tests
