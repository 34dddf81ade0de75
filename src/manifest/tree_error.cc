/*
 * Turns a TreeError into text: message visits the variant, and the overload for its kind puts
 * fixed words around the details.
 */
#include "manifest/tree_error.h"

namespace korvel::manifest {
namespace {

// std::visit needs an overload for every kind in Failure, so a kind added there doesn't compile
// until it has its text here.
struct Message {
  std::string operator()(const TreeError::Missing& failure) const {
    return "manifest node " + failure.node.to_hex() + " is missing";
  }
  std::string operator()(const TreeError::DigestMismatch& failure) const {
    return "manifest node digest mismatch: expected " + failure.expected.to_hex() + ", got " +
           failure.got.to_hex();
  }
  std::string operator()(const TreeError::Corrupt& failure) const {
    return "corrupt manifest node: " + failure.what;
  }
  std::string operator()(const TreeError::Store& failure) const {
    return "manifest-tree store error: " + failure.cause;
  }
  std::string operator()(const TreeError::RootAdvanced& failure) const {
    return "root pointer advanced concurrently: " + failure.cause;
  }
};

}  // namespace

std::string TreeError::message() const { return std::visit(Message{}, failure()); }

}  // namespace korvel::manifest
