/*
 * Reads a node's id from its data directory, or mints a random one if no file is there. node_id()
 * decides: only a missing file leads to mint_node_id(), while one that is unreadable, not UTF-8 or
 * blank is a failure.
 */
#include "server/bucket/node_id.h"

#include <cerrno>
#include <filesystem>
#include <random>

#include <fmt/core.h>

#include "base/bytes.h"
#include "base/file.h"
#include "base/hex.h"
#include "base/unicode.h"
#include "base/utf8.h"
#include "peladb/tier/local_tier.h"

namespace korvel::server {
namespace {

std::string random_uuid() {
  std::random_device random;
  std::string bytes;
  while (bytes.size() < 16) base::put_le32(bytes, random());
  bytes[6] = static_cast<char>((bytes[6] & 0x0F) | 0x40);  // version 4
  bytes[8] = static_cast<char>((bytes[8] & 0x3F) | 0x80);  // the standard variant
  std::string text = base::hex_string(bytes);
  // From right to left, so that an insertion doesn't shift the places still to come: 32 digits
  // become groups of 8, 4, 4, 4 and 12.
  for (const size_t at : {20, 16, 12, 8}) text.insert(at, 1, '-');
  return text;
}

Result<std::string> mint_node_id(const std::string& data_dir, const std::string& path) {
  const auto failure = [](const peladb::DbError& error) {
    return internal_failure("persisting node id: " + error.message());
  };
  if (const auto made = peladb::create_directories_durably(data_dir); !made)
    return failure(made.error());
  std::string id = random_uuid();
  // Whole or not at all: an empty file would refuse every later start.
  if (const auto written = base::replace_file(path, id + "\n"); !written)
    return failure(written.error());
  return id;
}

}  // namespace

Result<std::string> node_id(const std::string& data_dir) {
  const std::string path = std::filesystem::path(data_dir) / "node-id";
  const auto content = base::read_file(path);
  // Any other error may hide an id that exists, and minting over it would give the node a second
  // one.
  if (!content && content.error().code == ENOENT) return mint_node_id(data_dir, path);
  if (!content)
    return internal_failure(fmt::format("reading {}: {}", path, content.error().message()));
  if (!base::is_valid_utf8(*content))
    return internal_failure(fmt::format("reading {}: stream did not contain valid UTF-8", path));
  // Takes off the newline that mint_node_id() writes.
  const std::string_view id = base::trim_white_space(*content);
  if (id.empty()) {
    return internal_failure(
        fmt::format("{} exists but is empty — refusing to mint a second identity over it", path));
  }
  return std::string(id);
}

}  // namespace korvel::server
