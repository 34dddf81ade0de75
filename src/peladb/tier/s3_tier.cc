/*
 * Carries out the tier's file operations as requests to one S3 bucket. Storage, readers and
 * writers share ownership of one service, the bucket with its HTTP client, so a reader keeps
 * working after the storage is gone. A path becomes a key before anything is sent, and an empty
 * key is refused except for listing. Each request runs in a retry loop, and a failure that remains
 * becomes an I/O error naming the operation. Writers collect the whole file and send it in one
 * request at sync.
 */
#include "peladb/tier/s3_tier.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>
#include <utility>

#include <fmt/format.h>

#include "base/number_text.h"
#include "base/result.h"
#include "base/text.h"
#include "objstore/s3_bucket.h"

namespace peladb {

namespace {

namespace objstore = korvel::objstore;
using objstore::S3Failure;

constexpr int ATTEMPTS_MAX = 4;
// The pause doubles after each failed attempt: 25, 50 and 100 ms, so four attempts wait 175 ms in
// total.
constexpr std::chrono::milliseconds FIRST_PAUSE{25};

std::unexpected<DbError> s3_error(std::string_view operation, std::string_view text) {
  return std::unexpected(DbError::io(fmt::format("s3 {}: {}", operation, text)));
}

// `subject` is what the request was about.
std::unexpected<DbError> s3_error(std::string_view operation, std::string_view subject,
                                  const S3Failure& failure) {
  // A refusal is told by its status and subject alone. Other failures, such as a copy that failed
  // inside a 200 answer, have only their message and cause to tell.
  if (failure.status >= 300) {
    return s3_error(operation, fmt::format("status {} for {}", failure.status, subject));
  }
  if (failure.cause.empty()) return s3_error(operation, failure.message);
  return s3_error(operation, fmt::format("{}: {}", failure.message, failure.cause));
}

// Drops one slash at most: "/a" and "a" give the same key, while "//a" gives "/a".
std::string key_of(std::string_view path) {
  return std::string(path.substr(path.starts_with('/') ? 1 : 0));
}

// An empty key would name the bucket itself.
Result<std::string> object_key(std::string_view operation, std::string_view path) {
  std::string key = key_of(path);
  if (key.empty()) return s3_error(operation, "an object needs a key");
  return key;
}

template <typename Attempt>
auto with_retries(Attempt attempt) {
  auto pause = FIRST_PAUSE;
  for (int attempts = 1;; ++attempts, pause *= 2) {
    auto result = attempt();
    // Status 0 means that no answer came. Success, any answered failure, a lasting failure and the
    // last attempt all leave the loop; only a temporary failure without an answer is repeated.
    if (result || result.error().status != 0 || !result.error().is_temporary ||
        attempts == ATTEMPTS_MAX) {
      return result;
    }
    std::this_thread::sleep_for(pause);
  }
}

// What the tier shares with its readers and writers.
struct Service {
  objstore::S3Result<objstore::HttpResponse> send(objstore::S3Request request) const {
    // The request is held here by value and captured by reference, so it outlives all attempts.
    return with_retries([&] { return bucket.send(*http, request); });
  }

  objstore::S3Bucket bucket;
  std::unique_ptr<objstore::HttpClient> http;
};

class S3Reader final : public TierReader {
 public:
  S3Reader(std::shared_ptr<const Service> service, std::string key)
      : service_(std::move(service)), key_(std::move(key)) {}

  Status read_exact_at(std::span<char> buffer, uint64_t offset) const override {
    if (buffer.empty()) return {};
    // A range that starts at or past the end of the object is refused by the service with status
    // 416, which becomes an error here.
    const auto response = service_->send(
        {.method = "GET", .key = key_, .headers = {objstore::range_header(offset, buffer.size())}});
    if (!response) return s3_error("get_range", key_, response.error());
    std::string_view bytes = response->body;
    // The service ignores ranges and sent the whole object.
    if (response->status == 200) bytes.remove_prefix(std::min<uint64_t>(offset, bytes.size()));
    // If 10 bytes came back whole for 3 bytes at offset 8, removing the prefix leaves 2, which is
    // a short read. At offset 4 it leaves 6, and the copy below takes the first 3.
    if (bytes.size() < buffer.size()) {
      return s3_error("get_range", fmt::format("short read on {}: wanted {} got {}", key_,
                                               buffer.size(), bytes.size()));
    }
    bytes.copy(buffer.data(), buffer.size());
    return {};
  }

  Result<uint64_t> len() const override {
    // Threads that get here before the length is known may each send a HEAD request and store what
    // they were told. A failure stores nothing, so the next call asks again.
    if (const uint64_t known = length_.load(); known != UNKNOWN) return known;
    const auto response = service_->send({.method = "HEAD", .key = key_});
    if (!response) return s3_error("head", key_, response.error());
    const std::string* const text = response->header("content-length");
    const auto length = text == nullptr ? std::nullopt : korvel::base::parse_u64(*text);
    if (!length) return s3_error("head", fmt::format("no length for {}", key_));
    return length_ = *length;
  }

  std::optional<int> local_file() const override { return std::nullopt; }

 private:
  static constexpr uint64_t UNKNOWN = UINT64_MAX;

  const std::shared_ptr<const Service> service_;
  const std::string key_;
  mutable std::atomic<uint64_t> length_ = UNKNOWN;
};

class S3Writer final : public TierWriter {
 public:
  S3Writer(std::shared_ptr<const Service> service, std::string key)
      : service_(std::move(service)), key_(std::move(key)) {}

  Status write_all(std::string_view bytes) override {
    // Nothing is sent yet, so this cannot report a problem with the bucket, and a writer dropped
    // before sync() leaves no object.
    buffer_.append(bytes);
    return {};
  }

  Status flush() override { return {}; }

  Status sync() override {
    // The local string keeps the body alive through every attempt. An empty buffer is sent too and
    // makes an empty object.
    const std::string body = std::move(buffer_);
    const auto response = service_->send({.method = "PUT",
                                          .key = key_,
                                          .headers = {{"content-type", "application/octet-stream"}},
                                          .body = body});
    if (!response) return s3_error("put", key_, response.error());
    return {};
  }

 private:
  const std::shared_ptr<const Service> service_;
  const std::string key_;
  std::string buffer_;
};

class S3Storage final : public TierStorage {
 public:
  S3Storage(std::shared_ptr<const Service> service, std::string bucket_name)
      : service_(std::move(service)), bucket_name_(std::move(bucket_name)) {}

  std::string debug_string() const override {
    return fmt::format("S3Storage {{ bucket: {}, .. }}", korvel::base::quoted(bucket_name_));
  }

  Result<std::shared_ptr<TierReader>> open(const std::string& path) override {
    KORVEL_TRY(key, object_key("get_range", path));
    return std::make_shared<S3Reader>(service_, std::move(key));
  }

  Result<std::unique_ptr<TierWriter>> create(const std::string& path) override {
    KORVEL_TRY(key, object_key("put", path));
    return std::make_unique<S3Writer>(service_, std::move(key));
  }

  Status create_dir_all(const std::string&) override { return {}; }

  Status remove(const std::string& path) override {
    KORVEL_TRY(key, object_key("delete", path));
    const auto response = service_->send({.method = "DELETE", .key = key});
    // An object that is already gone counts as removed. This also covers a repeated request whose
    // first attempt did its work but lost its answer.
    if (response || response.error().kind == S3Failure::Kind::NotFound) return {};
    return s3_error("delete", path, response.error());
  }

  // A failure between the copy and the removal leaves both objects.
  Status rename(const std::string& from, const std::string& to) override {
    // Renaming is a copy followed by a removal. Both keys are checked before the first request,
    // and a failed copy returns before the source is touched.
    KORVEL_TRY(source, object_key("copy", from));
    KORVEL_TRY(target, object_key("copy", to));
    const auto copied =
        with_retries([&] { return service_->bucket.copy(*service_->http, source, target); });
    if (!copied) return s3_error("copy", fmt::format("{} -> {}", from, to), copied.error());
    // "/a" and "a" are different paths but the same key. Removing the source then would delete the
    // only object.
    return source == target ? Status() : remove(from);
  }

  Result<std::vector<std::string>> list(const std::string& directory) override {
    std::string prefix = key_of(directory);
    // The slash keeps neighbours out: "d" becomes "d/", which does not match "dd/a". An empty
    // prefix stays empty and lists the top of the bucket.
    if (!prefix.empty() && !prefix.ends_with('/')) prefix += '/';
    std::vector<std::string> names;
    std::optional<std::string> from;
    do {
      // The "/" delimiter keeps deeper keys such as "d/b/1" out of the objects. Each page has its
      // own attempts, so a lost answer does not restart the listing.
      auto page = with_retries(
          [&] { return service_->bucket.list_page(*service_->http, prefix, from, "/"); });
      if (!page) return s3_error("list", prefix, page.error());
      for (const objstore::ListedObject& object : page->objects) {
        // Skips an object whose key is the prefix itself, such as "d/", which would give an empty
        // name.
        if (object.key.size() > prefix.size() && object.key.starts_with(prefix)) {
          names.push_back(object.key.substr(prefix.size()));
        }
      }
      // Where the next page starts; no value ends the loop. If a later page fails, the names
      // gathered so far are discarded.
      from = std::move(page->next);
    } while (from);
    return names;
  }

  // Must stay false while the readers have no local descriptor to map.
  bool supports_mmap() const override { return false; }
  void evict(const std::string&) override {}

 private:
  const std::shared_ptr<const Service> service_;
  const std::string bucket_name_;
};

}  // namespace

Result<std::shared_ptr<TierStorage>> open_s3_storage(const S3TierSettings& settings) {
  auto bucket = objstore::S3Bucket::create({.endpoint = settings.endpoint,
                                            .bucket = settings.bucket,
                                            .region = settings.region,
                                            .access_key = settings.access_key,
                                            .secret_key = settings.secret_key,
                                            .path_style = settings.path_style});
  if (!bucket) return s3_error("bucket", bucket.error());
  // Connections are kept open between requests, and all readers and writers of the tier share this
  // client.
  auto http = objstore::HttpClient::create({}, objstore::HttpClient::Connections::Kept);
  if (!http) return s3_error("runtime", http.error());
  return std::make_shared<S3Storage>(
      std::make_shared<const Service>(Service{std::move(*bucket), std::move(*http)}),
      settings.bucket);
}

}  // namespace peladb
