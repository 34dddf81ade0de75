// Compression of table blocks and separated values, keyed by the `Compression` id that is stored
// beside every compressed byte string.
//
// Whether a compressed form is worth storing is the caller's decision. Every function may be called
// from any thread; the codecs' working memory is kept once a thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <expected>
#include <string>
#include <string_view>

#include "peladb/common/db_error.h"
#include "peladb/common/options.h"

namespace peladb::codec {

inline constexpr auto ID_MAX = static_cast<uint8_t>(Compression::Last);

std::expected<std::string, DbError> compress(Compression codec, std::string_view bytes);

// `raw_length` is the length that was recorded beside the bytes. Nobody has vouched for it: at most
// what `bytes` can hold is allocated. The result may still be shorter than `raw_length`, and
// callers compare.
std::expected<std::string, DbError> decompress(Compression codec, std::string_view bytes,
                                               uint64_t raw_length);

// The same into `out`, which has room for `room` bytes; returns how many the bytes decompressed to.
// A DEFLATE stream that holds more than `room` returns room + 1, the other codecs report an error.
std::expected<size_t, DbError> decompress_into(Compression codec, std::string_view bytes, char* out,
                                               size_t room);

// No byte string of `stored_length` bytes decompresses to more than this.
uint64_t raw_length_max(Compression codec, uint64_t stored_length);

}  // namespace peladb::codec
