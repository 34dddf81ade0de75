/*
 * Runs one server process at a time on an address and a data directory that stay the same across
 * runs. The constructor reserves a port, points the client at it and starts the process; start()
 * is launch() followed by polling the health service. Every launch reads the configuration afresh,
 * and kill() leaves no process, so that another start can follow.
 */
#include "node.h"

#include <cerrno>
#include <filesystem>
#include <iostream>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>
#include <unistd.h>

#include "proto/server/socket_address.h"

namespace korvel::tests {
namespace {

// Returns the address. The node can bind it too, for both ask to share it.
std::string reserve_port(const base::File& socket) {
  auto address = *proto::SocketAddress::parse("127.0.0.1:0");
  socklen_t length = sizeof(address);
  const int on = 1;
  // The port is chosen while the socket does not yet ask to share, so it is not one that another
  // socket holds. Sharing is switched on afterwards to let the node in, and getsockname() tells
  // which port replaced the 0.
  if (bind(socket.fd(), &address.any, length) != 0 ||
      setsockopt(socket.fd(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on)) != 0 ||
      getsockname(socket.fd(), &address.any, &length) != 0)
    throw std::runtime_error("no free port: " + base::IoError{errno}.message());
  return address.text();
}

// write.seal_workers gives KORVEL_WRITE__SEAL_WORKERS.
std::string variable_of(const std::string& key) {
  std::string name = "KORVEL_";
  for (const char c : key) name += c == '.' ? "__" : std::string(1, static_cast<char>(toupper(c)));
  return name;
}

std::vector<std::string> environment_of(const NodeConfig& config) {
  std::vector<std::string> variables = config.variables;
  variables.push_back("NO_COLOR=1");
  auto settings = config.settings;
  if (config.bucket_url) {
    // emplace() keeps a value that the test has set itself.
    settings.emplace("node.accept_known_defects", "true");
    for (char** variable = environ; *variable != nullptr; ++variable)
      if (std::string_view(*variable).starts_with("KORVEL_S3_")) variables.push_back(*variable);
  }
  for (const auto& [key, value] : settings) variables.push_back(variable_of(key) + "=" + value);
  return variables;
}

}  // namespace

// The members are initialized in the order of their declaration: the address needs the
// reservation, and url() needs the address.
Node::Node(NodeConfig config)
    : config_(std::move(config)),
      reservation_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)),
      address_(reserve_port(reservation_)),
      client_(url()) {
  start();
}

Node::~Node() {
  kill();
  // An exception on its way out of the test is not yet a recorded failure, so it is asked for
  // separately. kill() comes first, for it may add a failure itself.
  if (testing::Test::HasFailure() || std::uncaught_exceptions() > 0)
    std::cerr << "The log of the node at " << address_ << ":\n" << err() << out();
}

std::string Node::err() const { return base::read_file(directory_.file("err")).value_or(""); }
std::string Node::out() const { return base::read_file(directory_.file("out")).value_or(""); }

void Node::start() {
  launch();
  // Any answer from the health service will do, even that the node is not serving.
  const bool settled =
      eventually([&] { return process_->has_ended() || client_.is_serving().has_value(); });
  if (settled && !process_->has_ended()) return;
  // Emptied before the throw, so that a later kill() does not report the same end again.
  process_.reset();
  throw std::runtime_error("the node did not start:\n" + err() + out());
}

void Node::launch() {
  std::vector<std::string> arguments{"serve", "--data-dir", data_dir(), "--listen", address_};
  if (config_.bucket_url)
    arguments.insert(arguments.end(), {"--bucket", *config_.bucket_url, "--advertise", address_});
  arguments.insert(arguments.end(), config_.flags.begin(), config_.flags.end());
  process_.emplace(std::move(arguments), environment_of(config_), directory_.file("out"),
                   directory_.file("err"), config_.address_space);
}

void Node::kill() {
  // An end that nobody asked for, such as a crash, fails the test even if its own checks passed.
  // Without a process this does nothing, so a second kill() is harmless.
  if (process_ && process_->has_ended())
    ADD_FAILURE() << "the node has ended by itself, with status " << process_->wait();
  process_.reset();
}

void Node::restart() {
  kill();
  start();
}

void Node::wipe() {
  kill();
  std::filesystem::remove_all(data_dir());
}

Outcome Node::run(std::vector<std::string> arguments) const {
  arguments.insert(arguments.end(), {"--server", url()});
  return korva(std::move(arguments));
}

uint64_t Node::counter(const std::string& name) const {
  // at() does not make up a 0 for an unknown name, so a misspelt counter cannot pass for one that
  // never rose.
  return must(client_.server_stats()).counters().at(name);
}

double Node::gauge(const std::string& name) const {
  return must(client_.server_stats()).gauges().at(name);
}

bool eventually(base::FunctionRef<bool()> condition, std::chrono::seconds patience) {
  const auto deadline = std::chrono::steady_clock::now() + patience;
  // The condition is asked before the clock, so at least once, however short the patience.
  while (!condition()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return true;
}

}  // namespace korvel::tests
