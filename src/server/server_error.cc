/*
 * Makes the text of an error by visiting its variant: an invalid request keeps its message, an
 * internal failure gets a prefix.
 */
#include "server/server_error.h"

namespace korvel::server {
namespace {

// std::visit compiles only if each kind of Failure has an overload here.
struct Message {
  std::string operator()(const ServerError::InvalidRequest& failure) const {
    return failure.message;
  }
  std::string operator()(const ServerError::Internal& failure) const {
    return "internal: " + failure.message;
  }
};

}  // namespace

std::string ServerError::message() const { return std::visit(Message{}, failure_); }

}  // namespace korvel::server
