/*
 * Names, finds and removes the numbered logs of one owner in a directory. list() reads the
 * directory anew at each call and sorts what it finds into logs and stripes left without their
 * log; the removing methods work from such a listing. Names that do not fit the pattern are passed
 * over.
 */
#include "peladb/log/log_files.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "peladb/log/write_ahead_log.h"
#include "peladb/tier/tier.h"

namespace peladb {

namespace {

struct LogFileName {
  uint64_t number;
  bool is_stripe;
};

// The whole name has to fit. With the stem "wal-", "wal-7.log.s2" gives number 7 and a stripe,
// while "wal-7.log.old" gives nothing.
std::optional<LogFileName> parse_log_name(std::string_view name, std::string_view stem) {
  if (!name.starts_with(stem)) return std::nullopt;
  name.remove_prefix(stem.size());
  if (name.starts_with('+')) name.remove_prefix(1);
  LogFileName parsed{};
  const auto [end, error] = std::from_chars(name.data(), name.data() + name.size(), parsed.number);
  if (error != std::errc()) return std::nullopt;
  name.remove_prefix(static_cast<size_t>(end - name.data()));
  parsed.is_stripe =
      name.size() == 7 && name.starts_with(".log.s") && name[6] >= '1' && name[6] <= '3';
  if (!parsed.is_stripe && name != ".log") return std::nullopt;
  return parsed;
}

}  // namespace

// The stem is only a view. The two factories pass literals, which outlive any object; a temporary
// string would leave it dangling.
LogFiles::LogFiles(TierStorage& storage, std::string dir, std::string_view stem)
    : storage_(&storage), dir_(std::move(dir)), stem_(stem) {}

LogFiles LogFiles::of_family(TierStorage& storage, std::string family_dir) {
  return {storage, std::move(family_dir), "wal-"};
}

LogFiles LogFiles::unified(TierStorage& storage, std::string database_dir) {
  return {storage, std::move(database_dir), "unified-wal-"};
}

std::string LogFiles::path(uint64_t number) const {
  return fmt::format("{}/{}{}.log", dir_, stem_, number);
}

Result<LogFiles::Listing> LogFiles::list() const {
  KORVEL_TRY(names, storage_->list(dir_));
  Listing listing;
  std::vector<std::pair<uint64_t, std::string>> stripes;
  for (const std::string& name : names) {
    const auto parsed = parse_log_name(name, stem_);
    if (!parsed) continue;
    // Stripes count as well: Wal::open() keeps the frames it finds, so a new log numbered like a
    // leftover stripe would take over its old records.
    listing.next_number = std::max(listing.next_number, parsed->number + 1);
    if (parsed->is_stripe) {
      stripes.emplace_back(parsed->number, fmt::format("{}/{}", dir_, name));
    } else {
      listing.numbers.insert(parsed->number);
    }
  }
  // Decided only after the loop, as a stripe may be listed before its log.
  for (auto& [number, path] : stripes) {
    if (!listing.numbers.contains(number)) listing.stripes_without_log.push_back(std::move(path));
  }
  return listing;
}

Status LogFiles::remove_stripes_without_log(const Listing& listing) const {
  for (const std::string& path : listing.stripes_without_log) {
    KORVEL_TRY_VOID(storage_->remove(path));
  }
  return {};
}

Status LogFiles::remove_all() const {
  KORVEL_TRY(listing, list());
  // This takes the stripes of each listed log along; those without a log are left for the last
  // step. The first failure ends the removal.
  for (const uint64_t number : listing.numbers) KORVEL_TRY_VOID(remove_wal_files(path(number)));
  return remove_stripes_without_log(listing);
}

}  // namespace peladb
