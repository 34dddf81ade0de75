#include "objstore/s3_store.h"

#include <algorithm>
#include <atomic>
#include <limits>
#include <optional>
#include <random>
#include <thread>
#include <utility>

#include <fmt/format.h>

#include "base/result.h"
#include "objstore/s3_bucket.h"

namespace korvel::objstore {
namespace {

constexpr int RETRIES_MAX = 3;
// Added to a pause as a random part of it, so that clients that failed together don't return
// together. Small, as people wait for the final failure.
constexpr double JITTER_MAX = 0.1;

using Refusal = std::unexpected<ObjectStoreError>;

Refusal other(std::string_view operation, const S3Failure& failure) {
  std::string message = fmt::format("{}: {}", operation, failure.message);
  if (!failure.cause.empty()) message += " | caused by: " + failure.cause;
  return other_failure(std::move(message));
}

Refusal read_failure(std::string_view operation, std::string_view key, const S3Failure& failure) {
  if (failure.kind == S3Failure::Kind::NotFound)
    return Refusal(ObjectStoreError::NotFound{std::string(key)});
  return other(operation, failure);
}

Refusal put_failure(std::string_view key, const PutCondition& condition, const S3Failure& failure) {
  const bool replaces_version = condition.version_to_match() != nullptr;
  switch (failure.kind) {
    case S3Failure::Kind::ConditionNotMatched:
      return Refusal(ObjectStoreError::PreconditionFailed{std::string(key)});
    case S3Failure::Kind::NotFound:
      if (replaces_version) return Refusal(ObjectStoreError::NotFound{std::string(key)});
      return Refusal(ObjectStoreError::Conflict{std::string(key)});
    case S3Failure::Kind::Conflict:
      if (!replaces_version && !condition.is_if_not_exists()) break;
      return Refusal(ObjectStoreError::Conflict{std::string(key)});
    default:
      break;
  }
  return other("put_if", failure);
}

// Bucket and key would run together in the URL: an empty key names the bucket itself, so that
// removing it would remove the bucket.
Status check_object_key(std::string_view operation, std::string_view key) {
  if (key.empty()) return other_failure(fmt::format("{}: an object needs a key", operation));
  if (key.ends_with('/'))
    return other_failure(
        fmt::format("{}: the key {} names a directory, not an object", operation, key));
  return {};
}

std::string version_of(const HttpResponse& response) {
  const std::string* etag = response.header("etag");
  if (etag == nullptr) return "";
  const size_t first = etag->find_first_not_of('"');
  if (first == etag->npos) return "";
  return etag->substr(first, etag->find_last_not_of('"') - first + 1);
}

// Whether any object can have this version. An empty If-Match would match whatever is there.
bool is_possible_version(std::string_view version) {
  return !version.empty() &&
         std::ranges::all_of(version, [](char c) { return c > ' ' && c < '\x7F'; });
}

class S3Store final : public ObjectStore {
 public:
  S3Store(S3Config config, S3Bucket bucket, std::unique_ptr<HttpClient> http,
          std::unique_ptr<HttpClient> quick_http, std::unique_ptr<HttpClient> bulk_http,
          S3StoreOptions options)
      : http_(std::move(http)),
        quick_http_(std::move(quick_http)),
        bulk_http_(std::move(bulk_http)),
        bucket_(std::move(bucket)),
        config_(std::move(config)),
        root_(root_prefix(config_.root.value_or(""))),
        options_(options) {}

  Result<std::string> put(std::string_view key, std::string_view bytes,
                          const PutCondition& condition) override;
  Result<std::string> get(std::string_view key) override;
  Result<VersionedObject> get_with_version(std::string_view key) override;
  void set_patient(bool patient) override { patient_ = patient; }
  Result<std::string> get_range(std::string_view key, uint64_t offset, uint64_t len) override;
  Status remove(std::string_view key) override;
  Result<std::vector<ListedObject>> list(std::string_view prefix) override {
    return list_pages(*http_, prefix);
  }
  Result<std::vector<ListedObject>> list_few(std::string_view prefix) override {
    return list_pages(*quick_http_, prefix);
  }
  std::string describe() const override;
  std::optional<std::string> reopen_spec() const override { return config_.to_spec(); }

 private:
  // Calls `attempt` until it succeeds, fails for good or has used up its retries. Afterwards
  // `*doubtful` tells whether an attempt before the last may have been carried out.
  template <typename Attempt>
  auto with_retries(Attempt attempt, bool* doubtful = nullptr) const;

  std::string full_key(std::string_view key) const { return root_ + std::string(key); }
  S3Result<HttpResponse> read(HttpClient& http, std::string_view key,
                              std::vector<HttpHeader> headers = {}) const;
  Result<std::vector<ListedObject>> list_pages(HttpClient& http, std::string_view prefix) const;
  S3Result<uint64_t> size_of(std::string_view key) const;
  // The end of a conditional put that failed with `refusal`, when an attempt may have written all
  // the same.
  Result<std::string> settle_doubtful_put(std::string_view key, std::string_view bytes,
                                          Refusal refusal) const;
  Refusal out_of_bounds(std::string_view key, uint64_t offset, uint64_t len) const;

  const std::unique_ptr<HttpClient> http_;
  const std::unique_ptr<HttpClient> quick_http_;
  const std::unique_ptr<HttpClient> bulk_http_;
  const S3Bucket bucket_;
  const S3Config config_;
  const std::string root_;  // empty, or ends in "/"
  const S3StoreOptions options_;
  std::atomic<bool> patient_ = false;
};

template <typename Attempt>
auto S3Store::with_retries(Attempt attempt, bool* doubtful) const {
  thread_local std::minstd_rand random{std::random_device{}()};
  std::chrono::duration<double, std::milli> pause = options_.first_pause;
  for (int retries = 0;; ++retries) {
    auto result = attempt();
    if (result || !result.error().is_temporary || retries == RETRIES_MAX) return result;
    if (doubtful != nullptr) *doubtful |= result.error().may_have_been_done;
    std::this_thread::sleep_for(
        pause * (1 + std::uniform_real_distribution<double>(0, JITTER_MAX)(random)));
    pause *= 2;
  }
}

S3Result<HttpResponse> S3Store::read(HttpClient& http, std::string_view key,
                                     std::vector<HttpHeader> headers) const {
  const std::string object = full_key(key);
  return bucket_.send(http, {.method = "GET", .key = object, .headers = std::move(headers)});
}

Result<std::string> S3Store::put(std::string_view key, std::string_view bytes,
                                 const PutCondition& condition) {
  KORVEL_TRY_VOID(check_object_key("put_if", key));
  const std::string object = full_key(key);
  S3Request request{.method = "PUT",
                    .key = object,
                    .headers = {{"content-type", "application/octet-stream"}},
                    .body = bytes};
  const std::string* version = condition.version_to_match();
  if (version != nullptr) {
    if (!is_possible_version(*version))
      return std::unexpected(ObjectStoreError::PreconditionFailed{std::string(key)});
    // Without quotes, as some services compare it byte by byte.
    request.headers.push_back({"if-match", *version});
  } else if (condition.is_if_not_exists()) {
    request.headers.push_back({"if-none-match", "*"});
  }

  const bool is_conditional = version != nullptr || condition.is_if_not_exists();
  HttpClient& http = bytes.size() >= S3StoreOptions::BULK_BODY_BYTES   ? *bulk_http_
                     : bytes.size() < S3StoreOptions::SMALL_BODY_BYTES ? *quick_http_
                                                                       : *http_;
  bool doubtful = false;
  const auto response = with_retries([&] { return bucket_.send(http, request); }, &doubtful);
  if (response) return version_of(*response);

  const S3Failure& failure = response.error();
  Refusal refusal = put_failure(key, condition, failure);
  doubtful |= failure.is_temporary && failure.may_have_been_done;
  if (!doubtful || !is_conditional) return refusal;
  return settle_doubtful_put(key, bytes, std::move(refusal));
}

Result<std::string> S3Store::settle_doubtful_put(std::string_view key, std::string_view bytes,
                                                 Refusal refusal) const {
  const bool was_answered = refusal.error().is_lost_race();
  const auto attempt = [&] { return read(*quick_http_, key); };
  // A service that answered none of the attempts gets one more chance, not four.
  const auto current = was_answered ? with_retries(attempt) : attempt();
  // Nobody can tell any more whether an earlier attempt wrote: that is no clean refusal.
  if (!current)
    return was_answered ? Refusal(ObjectStoreError::Conflict{std::string(key)}) : refusal;
  std::string version = version_of(*current);
  // What stands there is this put's own: its first answer was lost.
  if (current->body == bytes && !version.empty()) return version;
  return refusal;
}

Result<std::string> S3Store::get(std::string_view key) {
  KORVEL_TRY_VOID(check_object_key("get", key));
  auto response = with_retries([&] { return read(*http_, key); });
  if (!response) return read_failure("get", key, response.error());
  return std::move(response->body);
}

Result<VersionedObject> S3Store::get_with_version(std::string_view key) {
  KORVEL_TRY_VOID(check_object_key("get_with_version reader", key));
  const auto attempt = [&] { return read(*quick_http_, key); };
  auto response = patient_ ? with_retries(attempt) : attempt();
  if (!response) return read_failure("get_with_version read", key, response.error());
  std::string version = version_of(*response);
  if (version.empty())
    return other_failure(
        fmt::format("get_with_version: successful read for {} returned no ETag", key));
  return VersionedObject{std::move(response->body), std::move(version)};
}

S3Result<uint64_t> S3Store::size_of(std::string_view key) const {
  const std::string object = full_key(key);
  KORVEL_TRY(response,
             with_retries([&] { return bucket_.send(*http_, {.method = "HEAD", .key = object}); }));
  return response.content_length();
}

Refusal S3Store::out_of_bounds(std::string_view key, uint64_t offset, uint64_t len) const {
  return Refusal(
      ObjectStoreError::RangeOutOfBounds{std::string(key), offset, len, size_of(key).value_or(0)});
}

Result<std::string> S3Store::get_range(std::string_view key, uint64_t offset, uint64_t len) {
  KORVEL_TRY_VOID(check_object_key("get_range", key));
  if (len > std::numeric_limits<uint64_t>::max() - offset) return out_of_bounds(key, offset, len);
  if (len == 0) {
    // No range of bytes says this.
    const auto size = size_of(key);
    if (!size) return read_failure("get_range", key, size.error());
    if (offset <= *size) return "";
    return std::unexpected(
        ObjectStoreError::RangeOutOfBounds{std::string(key), offset, len, *size});
  }

  const HttpHeader range = range_header(offset, len);
  auto response = with_retries([&] { return read(*http_, key, {range}); });
  if (!response) {
    if (response.error().kind == S3Failure::Kind::RangeNotSatisfiable)
      return out_of_bounds(key, offset, len);
    return read_failure("get_range", key, response.error());
  }
  std::string& bytes = response->body;
  if (response->status == 200) {
    // The service ignores ranges and sent the whole object.
    bytes.erase(0, std::min<uint64_t>(offset, bytes.size()));
    bytes.resize(std::min<uint64_t>(len, bytes.size()));
  }
  // The range began inside the object and ran past its end.
  if (bytes.size() < len) return out_of_bounds(key, offset, len);
  if (bytes.size() > len)
    return other_failure("get_range: the service sent more than was asked for");
  return std::move(bytes);
}

Status S3Store::remove(std::string_view key) {
  if (key.empty()) return other_failure("delete: an object needs a key");
  const std::string object = full_key(key);
  const auto response =
      with_retries([&] { return bucket_.send(*http_, {.method = "DELETE", .key = object}); });
  if (response) return {};
  // Some services report a missing object, which is what was asked for.
  const S3Failure& failure = response.error();
  if (failure.kind == S3Failure::Kind::NotFound && failure.error_code != "NoSuchBucket") return {};
  return other("delete", failure);
}

Result<std::vector<ListedObject>> S3Store::list_pages(HttpClient& http,
                                                      std::string_view prefix) const {
  const std::string full_prefix = full_key(prefix);
  std::vector<ListedObject> objects;
  std::optional<std::string> from;
  do {
    auto page = with_retries([&] { return bucket_.list_page(http, full_prefix, from); });
    if (!page) return other("list", page.error());
    for (ListedObject& object : page->objects) {
      // What is listed may be deleted: a service that ignores the prefix must not decide that.
      if (!object.key.starts_with(full_prefix) || object.key.ends_with('/')) continue;
      object.key.erase(0, root_.size());
      objects.push_back(std::move(object));
    }
    from = std::move(page->next);
  } while (from);
  std::ranges::sort(objects, {}, &ListedObject::key);
  return objects;
}

std::string S3Store::describe() const {
  const bool has_root = config_.root && !config_.root->empty();
  return fmt::format("s3 bucket {}{} at {} (region {}, {}, access key id {})", config_.bucket,
                     has_root ? "/" + *config_.root : "", config_.endpoint, config_.region,
                     config_.path_style ? "path-style" : "virtual-host", config_.access_key);
}

}  // namespace

std::string root_prefix(std::string_view root) {
  std::string prefix;
  while (!root.empty()) {
    const size_t length = std::min(root.find('/'), root.size());
    if (length > 0) {
      prefix += root.substr(0, length);
      prefix += '/';
    }
    root.remove_prefix(std::min(length + 1, root.size()));
  }
  return prefix;
}

Result<std::shared_ptr<ObjectStore>> open_s3_store(S3Config config, S3StoreOptions options) {
  auto http = HttpClient::create(options.limits);
  if (!http) return other_failure("build http client: " + http.error());
  auto quick_http = HttpClient::create(options.quick_limits);
  if (!quick_http) return other_failure("build http client: " + quick_http.error());
  auto bulk_http = HttpClient::create(options.bulk_limits);
  if (!bulk_http) return other_failure("build bulk http client: " + bulk_http.error());
  auto bucket = S3Bucket::create(config);
  if (!bucket) return other_failure("build operator: " + bucket.error());
  return std::make_shared<S3Store>(std::move(config), std::move(*bucket), std::move(*http),
                                   std::move(*quick_http), std::move(*bulk_http), options);
}

}  // namespace korvel::objstore
