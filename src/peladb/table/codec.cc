/*
 * Puts Snappy, LZ4, Zstandard and DEFLATE behind one pair of calls that switch on the stored codec
 * id. Compressing returns a string cut to the length the library wrote. Decompressing writes into
 * memory of a given size, and the variant that returns a string sizes that memory by the smaller
 * of the recorded length and what the stored bytes could expand to. Zstandard and DEFLATE work
 * through contexts that each thread keeps for reuse. Library failures come back as DbError values.
 */
#include "peladb/table/codec.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <type_traits>

#include <fmt/format.h>
#include <libdeflate.h>
#include <lz4.h>
#include <snappy.h>
#include <zstd.h>

namespace peladb::codec {

namespace {

constexpr int ZSTD_LEVEL = 3;
constexpr int DEFLATE_LEVEL = 6;

// A deleter with the function in its type, so the unique_ptr stores no function pointer and frees
// with the library's own call.
template <auto FREE>
struct Free {
  template <typename T>
  void operator()(T* pointer) const {
    FREE(pointer);
  }
};

// The calling thread's own context, made when it is first needed. Null if there is no memory for it
// now; the next call tries again.
template <auto CREATE, auto FREE>
auto* thread_context() {
  using Context = std::remove_pointer_t<decltype(CREATE())>;
  // One variable for each thread and each pair of CREATE and FREE, so the four kinds of context
  // stay apart. Each is freed when its thread ends.
  thread_local std::unique_ptr<Context, Free<FREE>> context;
  if (!context) context.reset(CREATE());
  return context.get();
}

ZSTD_CCtx* zstd_compressor() { return thread_context<ZSTD_createCCtx, ZSTD_freeCCtx>(); }
ZSTD_DCtx* zstd_decompressor() { return thread_context<ZSTD_createDCtx, ZSTD_freeDCtx>(); }
libdeflate_compressor* deflate_compressor() {
  // The lambda binds the level, because thread_context() calls CREATE without arguments.
  return thread_context<[] { return libdeflate_alloc_compressor(DEFLATE_LEVEL); },
                        libdeflate_free_compressor>();
}
libdeflate_decompressor* deflate_decompressor() {
  return thread_context<libdeflate_alloc_decompressor, libdeflate_free_decompressor>();
}

std::unexpected<DbError> corruption(std::string text) {
  return std::unexpected(DbError::corruption(std::move(text)));
}

std::expected<std::string, DbError> compress_snappy(std::string_view bytes) {
  // Snappy records the raw length as a 32-bit number, so longer input has no valid form.
  if (bytes.size() > UINT32_MAX) return corruption("snappy compress: input is too long");
  std::string out;
  snappy::Compress(bytes.data(), bytes.size(), &out);
  return out;
}

std::expected<std::string, DbError> compress_lz4(std::string_view bytes) {
  // The block format has no longer form. The bytes themselves are what callers store when
  // compressing gains nothing.
  if (bytes.size() > LZ4_MAX_INPUT_SIZE) return std::string(bytes);
  // The check above also keeps this cast and the bound below within an int.
  const int length = static_cast<int>(bytes.size());
  std::string out(static_cast<size_t>(LZ4_compressBound(length)), '\0');
  const int written =
      LZ4_compress_default(bytes.data(), out.data(), length, static_cast<int>(out.size()));
  // An empty output would be stored in place of the bytes.
  if (written <= 0) return std::unexpected(DbError::io("lz4: output does not fit its bound"));
  out.resize(static_cast<size_t>(written));
  return out;
}

std::expected<std::string, DbError> compress_zstd(std::string_view bytes) {
  ZSTD_CCtx* const compressor = zstd_compressor();
  if (compressor == nullptr) return std::unexpected(DbError::io("zstd: out of memory"));
  // Sized for the worst case: input that does not compress gives output longer than itself, not an
  // error.
  std::string out(ZSTD_compressBound(bytes.size()), '\0');
  const size_t written =
      ZSTD_compressCCtx(compressor, out.data(), out.size(), bytes.data(), bytes.size(), ZSTD_LEVEL);
  if (ZSTD_isError(written) != 0) {
    return corruption(fmt::format("zstd compress: {}", ZSTD_getErrorName(written)));
  }
  out.resize(written);
  return out;
}

std::expected<std::string, DbError> compress_deflate(std::string_view bytes) {
  libdeflate_compressor* const compressor = deflate_compressor();
  if (compressor == nullptr) return std::unexpected(DbError::io("deflate: out of memory"));
  std::string out(libdeflate_deflate_compress_bound(compressor, bytes.size()), '\0');
  const size_t written =
      libdeflate_deflate_compress(compressor, bytes.data(), bytes.size(), out.data(), out.size());
  // libdeflate reports a lack of room as 0. That cannot be confused with a length, since even
  // empty input yields some bytes.
  if (written == 0) return std::unexpected(DbError::io("deflate: output does not fit its bound"));
  out.resize(written);
  return out;
}

std::expected<size_t, DbError> decompress_snappy(std::string_view bytes, char* out, size_t room) {
  size_t length = 0;
  if (!snappy::GetUncompressedLength(bytes.data(), bytes.size(), &length)) {
    return corruption("snappy decompress: malformed length");
  }
  // RawUncompress() is not told the room and writes as many bytes as the stream's own length says,
  // so this comparison has to come first.
  if (length > room) return corruption("snappy decompress: output is longer than recorded");
  if (!snappy::RawUncompress(bytes.data(), bytes.size(), out)) {
    return corruption("snappy decompress: malformed input");
  }
  return length;
}

std::expected<size_t, DbError> decompress_lz4(std::string_view bytes, char* out, size_t room) {
  if (bytes.size() > INT_MAX) return corruption("lz4 decompress: input is too long");
  // A room beyond INT_MAX is clamped, as a plain cast could turn it negative. LZ4 does not write
  // past that limit, and filling less than the room is a success.
  const int written = LZ4_decompress_safe(bytes.data(), out, static_cast<int>(bytes.size()),
                                          static_cast<int>(std::min<size_t>(room, INT_MAX)));
  if (written < 0) {
    return corruption("lz4 decompress: malformed input, or output is longer than recorded");
  }
  return static_cast<size_t>(written);
}

std::expected<size_t, DbError> decompress_zstd(std::string_view bytes, char* out, size_t room) {
  ZSTD_DCtx* const decompressor = zstd_decompressor();
  if (decompressor == nullptr) return std::unexpected(DbError::io("zstd: out of memory"));
  // Output that would pass `room` is an error to Zstandard, while shorter output returns its true
  // length.
  const size_t written = ZSTD_decompressDCtx(decompressor, out, room, bytes.data(), bytes.size());
  if (ZSTD_isError(written) != 0) {
    return corruption(fmt::format("zstd decompress: {}", ZSTD_getErrorName(written)));
  }
  return written;
}

std::expected<size_t, DbError> decompress_deflate(std::string_view bytes, char* out, size_t room) {
  libdeflate_decompressor* const decompressor = deflate_decompressor();
  if (decompressor == nullptr) return std::unexpected(DbError::io("deflate: out of memory"));
  size_t written = 0;
  // Passing `written` makes output shorter than the room a success; with a null pointer libdeflate
  // would demand an exact fill.
  switch (libdeflate_deflate_decompress(decompressor, bytes.data(), bytes.size(), out, room,
                                        &written)) {
    case LIBDEFLATE_SUCCESS:
      return written;
    case LIBDEFLATE_INSUFFICIENT_SPACE:
      // The true length is unknown here. The value only tells the caller that the room was too
      // small.
      return room + 1;
    default:
      return std::unexpected(DbError::io("corrupt deflate stream"));
  }
}

}  // namespace

std::expected<std::string, DbError> compress(Compression codec, std::string_view bytes) {
  // Both LZ4 ids share one block format, so either reads what the other wrote. None leaves the
  // switch for the plain copy.
  switch (codec) {
    case Compression::Snappy:
      return compress_snappy(bytes);
    case Compression::Lz4:
    case Compression::Lz4Fast:
      return compress_lz4(bytes);
    case Compression::Zstd:
      return compress_zstd(bytes);
    case Compression::Deflate:
      return compress_deflate(bytes);
    case Compression::None:
      break;
  }
  return std::string(bytes);
}

std::expected<size_t, DbError> decompress_into(Compression codec, std::string_view bytes, char* out,
                                               size_t room) {
  switch (codec) {
    case Compression::Snappy:
      return decompress_snappy(bytes, out, room);
    case Compression::Lz4:
    case Compression::Lz4Fast:
      return decompress_lz4(bytes, out, room);
    case Compression::Zstd:
      return decompress_zstd(bytes, out, room);
    case Compression::Deflate:
      return decompress_deflate(bytes, out, room);
    case Compression::None:
      break;
  }
  // Bytes too long for the room are cut and counted as room + 1: eight bytes into a room of five
  // copies five and returns 6. The length test spares memcpy() a possibly null pointer when there
  // is nothing to copy.
  const size_t length = std::min(bytes.size(), room);
  if (length != 0) std::memcpy(out, bytes.data(), length);
  return bytes.size() > room ? room + 1 : length;
}

std::expected<std::string, DbError> decompress(Compression codec, std::string_view bytes,
                                               uint64_t raw_length) {
  // `raw_length` plays no part here, so a wrong one shows only when the caller compares.
  if (codec == Compression::None) return std::string(bytes);
  // 100 LZ4 bytes recorded as 4 GiB get 25500 bytes of memory, the most they can expand to.
  std::string out(std::min(raw_length, raw_length_max(codec, bytes.size())), '\0');
  auto written = decompress_into(codec, bytes, out.data(), out.size());
  if (!written) return std::unexpected(std::move(written).error());
  // Usually this shrinks the string. For a DEFLATE stream that overran, it adds one zero byte, so
  // the length shows the overrun.
  out.resize(*written);
  return out;
}

// 64 / 3 rounds up to 22, 131072 / 4 is 32768, and 258 * 4 is 1032. Rounding has to go up, since
// decompress() takes this as its room and a limit below the true size would make it fail on valid
// bytes. The products are exact for stored lengths under 2^49.
uint64_t raw_length_max(Compression codec, uint64_t stored_length) {
  // The densest element of each format: a 64-byte copy in 3 bytes, 255 bytes a length byte, a
  // 128 KiB run in a 4-byte block, 258 bytes in two bits.
  switch (codec) {
    case Compression::Snappy:
      return stored_length * 22;
    case Compression::Lz4:
    case Compression::Lz4Fast:
      return stored_length * 255;
    case Compression::Zstd:
      return stored_length * 32768;
    case Compression::Deflate:
      return stored_length * 1032;
    case Compression::None:
      break;
  }
  return stored_length;
}

}  // namespace peladb::codec
