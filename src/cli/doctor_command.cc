/*
 * Tries out a node's data directory and bucket by using them, and prints a line for each finding.
 * run_doctor checks the directory first, then the bucket if one is given; the bucket must open
 * before its capabilities and namespaces are looked at. The checks report their own failures and
 * return a bool, and these are joined so that a failed directory or probe does not hide the
 * results after it.
 */
#include "cli/doctor_command.h"

#include <expected>
#include <filesystem>
#include <set>
#include <string_view>

#include <fcntl.h>
#include <fmt/core.h>

#include "base/file.h"
#include "base/result.h"
#include "cli/bucket_store.h"

namespace korvel::cli {
namespace {

using objstore::WriterMode;

std::expected<void, base::IoError> try_writing(const std::string& directory) {
  // A directory that exists already is no error here; a missing one is created and stays.
  std::error_code error;
  std::filesystem::create_directories(directory, error);
  if (error) return std::unexpected(base::IoError{error.value()});
  const std::string path = directory + "/.doctor-probe";
  // In a directory that others write to, the name could be a link to any file.
  KORVEL_TRY(file, base::File::open(path, O_WRONLY | O_CREAT | O_TRUNC | O_NOFOLLOW));
  const auto written = file.write("ok");
  // The probe file is removed whether or not the write succeeded, and a failure to remove it does
  // not change the verdict.
  std::filesystem::remove(path, error);
  return written;
}

bool check_data_dir(const std::string& directory) {
  const auto written = try_writing(directory);
  if (written) {
    fmt::print("ok    data-dir writable: {}\n", directory);
  } else {
    fmt::print("FAIL  data-dir not writable: {}\n", written.error().message());
  }
  return written.has_value();
}

// Only an S3 bucket is shared by several writers.
bool check_capabilities(objstore::ObjectStore& store, const std::string& url) {
  const auto mode = url.starts_with("s3://") ? WriterMode::MultiWriter : WriterMode::SingleWriter;
  const auto capabilities = store.probe(mode);
  if (capabilities) {
    fmt::print("ok    capability probe: {}\n", capabilities->debug_text());
  } else {
    fmt::print("FAIL  capability probe: {}\n", capabilities.error().message());
  }
  return capabilities.has_value();
}

bool check_namespaces(const BucketStore& bucket) {
  const std::string prefix = manifest::object_keys::namespaces_prefix(bucket.root);
  const auto objects = bucket.store->list(prefix);
  if (!objects) {
    fmt::print("FAIL  listing namespaces: {}\n", objects.error().message());
    return false;
  }
  std::set<std::string_view> names;
  for (const objstore::ListedObject& object : *objects) {
    // Also keeps substr in range: it throws when a key is shorter than the prefix.
    if (!object.key.starts_with(prefix)) continue;
    const std::string_view rest = std::string_view(object.key).substr(prefix.size());
    // Keys a/x and a/y behind the prefix count once, as a; without a slash the whole rest is the
    // name. The views point into `objects`, which outlives the set.
    names.insert(rest.substr(0, rest.find('/')));
  }
  fmt::print("ok    namespaces in bucket: {}\n", names.size());
  return true;
}

bool check_bucket(const Doctor& arguments) {
  const std::string& url = *arguments.bucket;
  const auto bucket = open_bucket_store(url, arguments.cluster, arguments.instance);
  if (!bucket) {
    fmt::print("FAIL  bucket {}: {}\n", url, bucket.error().message());
    return false;
  }
  fmt::print("ok    bucket resolves: {}\n", url);
  const bool is_capable = check_capabilities(*bucket->store, url);
  // The listing stands left of && so that it runs even after a failed probe.
  return check_namespaces(*bucket) && is_capable;
}

}  // namespace

CommandResult run_doctor(const Doctor& arguments) {
  bool is_healthy = check_data_dir(arguments.data_dir);
  if (arguments.bucket) {
    is_healthy = check_bucket(arguments) && is_healthy;
  } else {
    fmt::print("note  no --bucket: local-only (M1) mode, nothing to probe\n");
  }
  if (!is_healthy)
    return std::unexpected(ErrorChain("doctor found failures (see FAIL lines above)"));
  fmt::print("doctor: all checks passed\n");
  return {};
}

}  // namespace korvel::cli
