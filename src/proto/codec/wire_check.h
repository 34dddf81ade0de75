// Looks through the raw bytes of a message before protobuf's parser fills it. The parser takes a
// field of the wrong wire type for an unknown one and says of damaged bytes only that they are
// damaged; this check refuses both and says where and why.
//
// Thread-safe: the tables it works from are made once for each message type.
#pragma once

#include <cstdint>
#include <expected>
#include <string>

#include <google/protobuf/descriptor.h>
#include <google/protobuf/io/zero_copy_stream.h>

namespace korvel::proto {

// Whether strings are looked at as well. The parser finds the ones that aren't UTF-8 itself, so
// that their bytes need to be read here only to name the field.
enum class StringCheck : uint8_t { SKIP, UTF8 };

struct WireSummary {
  // The message holds fields that its type doesn't define; the parser keeps them.
  bool has_unknown_fields = false;
  // About what the parser will allocate.
  uint64_t decoded_bytes = 0;
};

// The error begins with the fields on the way to the fault, the innermost first: "WireFilter.field:
// WirePlan.filters: ExecuteWorkRequest.plan: buffer underflow". `input` gives `length` bytes, in
// pieces of any size that stay valid meanwhile.
std::expected<WireSummary, std::string> check_wire(google::protobuf::io::ZeroCopyInputStream& input,
                                                   uint64_t length,
                                                   const google::protobuf::Descriptor& type,
                                                   StringCheck strings);

}  // namespace korvel::proto
