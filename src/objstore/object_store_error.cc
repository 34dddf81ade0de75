/*
 * Turns an error into the line that operators read, by visiting its variant with one overload for
 * each kind.
 */
#include "objstore/object_store_error.h"

#include <fmt/format.h>

namespace korvel::objstore {
namespace {

// std::visit needs an overload for every kind, so a new kind in Failure needs one here too.
struct Message {
  std::string operator()(const ObjectStoreError::PreconditionFailed& failure) const {
    return "object-store precondition failed for key " + failure.key;
  }
  std::string operator()(const ObjectStoreError::Conflict& failure) const {
    return "object-store conflict for key " + failure.key;
  }
  std::string operator()(const ObjectStoreError::NotFound& failure) const {
    return "object not found: " + failure.key;
  }
  std::string operator()(const ObjectStoreError::RangeOutOfBounds& failure) const {
    // Offset 4 and length 7 in a 10-byte object "a" read "range 4+7 out of bounds for object a (10
    // bytes)".
    return fmt::format("range {}+{} out of bounds for object {} ({} bytes)", failure.offset,
                       failure.len, failure.key, failure.size);
  }
  std::string operator()(const ObjectStoreError::Other& failure) const {
    return "object-store error: " + failure.message;
  }
};

}  // namespace

std::string ObjectStoreError::message() const { return std::visit(Message{}, failure()); }

}  // namespace korvel::objstore
