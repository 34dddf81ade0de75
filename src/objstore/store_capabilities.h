// What a bucket must be able to do before anyone trusts data to it, as the capability probe
// observed it, and the refusals of a bucket that can't.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "objstore/object_store_error.h"

namespace korvel::objstore {

// How many writer processes the deployment lets share the bucket.
enum class WriterMode : uint8_t { SingleWriter, MultiWriter };

std::string_view writer_mode_name(WriterMode mode);

struct StoreCapabilities {
  bool conditional_put_if_none_match = false;  // create-only puts are honoured
  bool conditional_put_if_match = false;       // version-matched puts are honoured
  bool multi_writer_cas =
      false;  // both stay exclusive across processes; tested for MultiWriter only

  // StoreCapabilities { conditional_put_if_none_match: true, ... }
  std::string debug_text() const;

  bool operator==(const StoreCapabilities&) const = default;
};

struct CapabilityRefusal {
  struct Missing {
    std::string_view capability;  // the name of a StoreCapabilities field
    WriterMode mode;
  };
  struct NotReopenable {};

  std::variant<Missing, NotReopenable> reason;

  std::string message() const;
  // ObjectStoreError::Other with this message.
  ObjectStoreError into_error() const;
};

}  // namespace korvel::objstore
