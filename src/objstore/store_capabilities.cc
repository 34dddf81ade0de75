/*
 * Puts capability findings and refusals into words; a refusal also becomes an
 * ObjectStoreError::Other that carries the text of message().
 */
#include "objstore/store_capabilities.h"

#include <fmt/format.h>

namespace korvel::objstore {

std::string_view writer_mode_name(WriterMode mode) {
  return mode == WriterMode::SingleWriter ? "SingleWriter" : "MultiWriter";
}

std::string StoreCapabilities::debug_text() const {
  // Doubled braces are fmt's escape for literal ones. The names are plain text here, so a renamed
  // or added field needs a change in this string too.
  return fmt::format(
      "StoreCapabilities {{ conditional_put_if_none_match: {}, conditional_put_if_match: {}, "
      "multi_writer_cas: {} }}",
      conditional_put_if_none_match, conditional_put_if_match, multi_writer_cas);
}

std::string CapabilityRefusal::message() const {
  // get_if gives null for NotReopenable, which falls through to the last return, as a further
  // alternative would.
  if (const auto* missing = std::get_if<Missing>(&reason)) {
    return fmt::format(
        "object store lacks `{}`, required for {} deployment (design/02 §11): conditional "
        "PutObject is required for correctness — the WAL write fence and the manifest CAS both "
        "depend on it",
        missing->capability, writer_mode_name(missing->mode));
  }
  return "object store cannot be reopened in another process, so multi-writer CAS cannot be proven "
         "by contention (D-187); it is never assumed";
}

ObjectStoreError CapabilityRefusal::into_error() const {
  return ObjectStoreError::Other{message()};
}

}  // namespace korvel::objstore
