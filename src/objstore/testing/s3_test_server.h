// A small S3 service for tests, on a free port of the loopback interface: one bucket in memory. It
// checks signatures, honours conditions and ranges, copies, pages its listings, keeps connections
// open, and is slow or fails on request.
#pragma once

#include <atomic>
#include <cctype>
#include <charconv>
#include <chrono>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include <arpa/inet.h>
#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/assert.h"
#include "base/hash.h"
#include "base/hex.h"
#include "objstore/s3_config.h"
#include "objstore/s3_signature.h"
#include "objstore/store_spec.h"

namespace korvel::objstore {

class S3TestServer {
 public:
  // What goes wrong with one request.
  enum class Fault {
    None,
    Refusal,      // not carried out, and the connection closes at once
    LostAnswer,   // carried out, but the connection closes without an answer
    Silence,      // not carried out, and the connection stays open without an answer
    NoAnswer,     // carried out, but the connection stays open without an answer
    Unavailable,  // 503, not carried out
    Conflict,     // 409, not carried out
    HalfABody,    // half of the answer's body, then silence
    NoETag,
    WebPage,    // 200 with HTML
    NoRanges,   // 200 with the whole object where a range was asked for
    LateError,  // 200 with an error as its body, not carried out
  };

  S3TestServer() {
    listener_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    KORVEL_ASSERT(::bind(listener_, any, length) == 0 && ::listen(listener_, 128) == 0 &&
                      ::getsockname(listener_, any, &length) == 0,
                  "a port to listen on");
    port_ = ntohs(address.sin_port);
    const std::lock_guard lock(mutex_);
    add_thread();
  }
  S3TestServer(const S3TestServer&) = delete;
  S3TestServer& operator=(const S3TestServer&) = delete;
  ~S3TestServer() {
    {
      const std::lock_guard lock(mutex_);
      is_stopping_ = true;
      ::shutdown(listener_, SHUT_RDWR);
      for (const int connection : connections_) ::shutdown(connection, SHUT_RDWR);
    }
    for (std::thread& thread : threads_) thread.join();
    ::close(listener_);
  }

  S3Config config() const {
    return {.endpoint = fmt::format("http://127.0.0.1:{}", port_),
            .bucket = "bucket",
            .region = "test-region-1",
            .access_key = "test-key",
            .secret_key = "test/secret+key",
            .root = std::nullopt,
            .path_style = true};
  }

  // The next requests go wrong in this way, one after the other.
  void fail_next(std::vector<Fault> faults) {
    const std::lock_guard lock(mutex_);
    faults_.assign(faults.begin(), faults.end());
  }

  // From now on all other requests go wrong in this way, or those for keys and listings with `part`
  // in their name: an outage, and None is its end. Closes the connections of those that wait for an
  // answer in vain.
  void fail_all(Fault fault, std::string part = "") {
    const std::lock_guard lock(mutex_);
    outage_ = fault;
    outage_part_ = std::move(part);
    for (const int connection : hanging_) ::shutdown(connection, SHUT_RDWR);
  }

  // From now on it takes 64 KiB at most of what is sent to it, and then pauses.
  void receive_slowly(std::chrono::milliseconds pause) { pause_ = pause; }

  // Answers reads of keys with `part` in their name only once `count` of them wait at the same
  // time, and from then on at once. It is slow for whoever asks for one after the other.
  void await_reads(std::string part, size_t count) {
    const std::lock_guard lock(mutex_);
    awaited_part_ = std::move(part);
    awaited_reads_ = count;
  }

  // "PUT /bucket/key" for each request since the last call.
  std::vector<std::string> take_requests() {
    const std::lock_guard lock(mutex_);
    return std::exchange(requests_, {});
  }

  uint64_t connections_accepted() {
    const std::lock_guard lock(mutex_);
    return connections_accepted_;
  }

 private:
  static constexpr size_t PAGE_KEYS = 3;
  static constexpr std::string_view TOKEN_END = "+/=";

  struct Request {
    std::string method, path, query;
    std::map<std::string, std::string> headers;  // names in lower case
    std::string body;

    std::string header(const std::string& name) const {
      const auto found = headers.find(name);
      return found == headers.end() ? "" : found->second;
    }
  };
  struct Answer {
    int status = 200;
    std::string body;
    std::string headers;  // whole lines
  };
  struct Object {
    std::string bytes, etag;
  };

  static Answer error(int status, std::string_view code) {
    return {status,
            fmt::format("<?xml version=\"1.0\"?><Error><Code>{}</Code>"
                        "<Message>told &amp; tested</Message></Error>",
                        code),
            ""};
  }

  // The mutex is held.
  void add_thread() {
    ++idle_threads_;
    threads_.emplace_back([this] { serve(); });
  }

  // A connection keeps its thread, so one more is always waiting for the next.
  void serve() {
    for (int connection;
         (connection = ::accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
      std::unique_lock lock(mutex_);
      if (!is_stopping_) {
        connections_.insert(connection);
        ++connections_accepted_;
        if (--idle_threads_ == 0) add_thread();
        lock.unlock();
        while (const auto request = receive(connection))
          if (!answer(connection, *request)) break;
        lock.lock();
        connections_.erase(connection);
        hanging_.erase(connection);
        ++idle_threads_;
      }
      ::close(connection);
    }
  }

  std::optional<Request> receive(int connection) const {
    std::string text;
    const auto receive_more = [&] {
      char buffer[1 << 16];
      std::this_thread::sleep_for(pause_.load());
      const ssize_t count = ::recv(connection, buffer, sizeof buffer, 0);
      if (count > 0) text.append(buffer, static_cast<size_t>(count));
      return count > 0;
    };
    size_t head_end;
    while ((head_end = text.find("\r\n\r\n")) == text.npos)
      if (!receive_more()) return std::nullopt;

    Request request;
    const std::string head = text.substr(0, head_end + 2);
    size_t at = head.find("\r\n") + 2;
    const std::string target =
        head.substr(head.find(' ') + 1, head.rfind(' ', at) - head.find(' ') - 1);
    request.method = head.substr(0, head.find(' '));
    request.path = target.substr(0, target.find('?'));
    if (request.path.size() < target.size()) request.query = target.substr(request.path.size() + 1);
    for (size_t end; at < head.size(); at = end + 2) {
      end = head.find("\r\n", at);
      const size_t colon = head.find(": ", at);
      std::string name = head.substr(at, colon - at);
      for (char& c : name) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
      request.headers[name] = head.substr(colon + 2, end - colon - 2);
    }
    const size_t length = number(request.header("content-length"));
    text.erase(0, head_end + 4);
    while (text.size() < length)
      if (!receive_more()) return std::nullopt;
    request.body = std::move(text);
    return request;
  }

  static size_t number(std::string_view text) {
    size_t value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
  }

  // False when the connection is to be closed.
  bool answer(int connection, const Request& request) {
    Fault fault;
    {
      std::unique_lock lock(mutex_);
      requests_.push_back(request.method + ' ' + request.path);
      const std::string names = capability::percent_decode(request.path + '?' + request.query);
      fault = names.find(outage_part_) != names.npos ? outage_ : Fault::None;
      if (!faults_.empty()) {
        fault = faults_.front();
        faults_.pop_front();
      }
      if (fault == Fault::NoAnswer || fault == Fault::Silence || fault == Fault::HalfABody)
        hanging_.insert(connection);
      if (awaited_reads_ > 0 && request.method == "GET" &&
          names.find(awaited_part_) != names.npos) {
        if (++waiting_reads_ == awaited_reads_) awaited_reads_ = 0;
        while (awaited_reads_ > 0 && !is_stopping_ && is_open(connection)) {
          lock.unlock();
          std::this_thread::sleep_for(std::chrono::milliseconds(10));
          lock.lock();
        }
        --waiting_reads_;
      }
    }
    if (fault == Fault::Refusal) return false;
    if (fault == Fault::Silence) return wait_for_the_end(connection);
    Answer answer;
    if (!is_signed(request)) {
      answer = error(403, "SignatureDoesNotMatch");
    } else if (fault == Fault::Unavailable) {
      answer = error(503, "SlowDown");
    } else if (fault == Fault::Conflict) {
      answer = error(409, "ConditionalRequestConflict");
    } else if (fault == Fault::WebPage) {
      answer = {200, "<html><body>Welcome</body></html>", ""};
    } else if (fault == Fault::LateError) {
      answer = error(200, "InternalError");
    } else {
      answer = carry_out(request, fault);
    }
    if (fault == Fault::LostAnswer) return false;
    if (fault == Fault::NoAnswer) return wait_for_the_end(connection);

    const bool has_body = request.method != "HEAD";
    if (has_body || answer.status != 200)
      answer.headers += fmt::format("Content-Length: {}\r\n", answer.body.size());
    std::string text = fmt::format("HTTP/1.1 {} Told\r\n{}\r\n", answer.status, answer.headers);
    if (has_body)
      text += answer.body.substr(0, answer.body.size() / (fault == Fault::HalfABody ? 2 : 1));
    for (size_t sent = 0; sent < text.size();) {
      const ssize_t count =
          ::send(connection, text.data() + sent, text.size() - sent, MSG_NOSIGNAL);
      if (count <= 0) return false;
      sent += static_cast<size_t>(count);
    }
    return fault != Fault::HalfABody || wait_for_the_end(connection);
  }

  static bool is_open(int connection) {
    char byte;
    return ::recv(connection, &byte, 1, MSG_PEEK | MSG_DONTWAIT) != 0;
  }

  // Until the client or the test gives up; false, for the connection is to be closed.
  static bool wait_for_the_end(int connection) {
    char byte;
    while (::recv(connection, &byte, 1, 0) > 0) {
    }
    return false;
  }

  // Signs what arrived and compares.
  bool is_signed(const Request& request) const {
    // Real services encode the path afresh before they sign it.
    if (encode_key(capability::percent_decode(request.path)) != request.path) return false;
    const std::string authorization = request.header("authorization");
    const std::string_view mark = "SignedHeaders=";
    size_t first = authorization.find(mark);
    if (first == authorization.npos) return false;
    first += mark.size();
    std::vector<HttpHeader> headers;
    std::string names = authorization.substr(first, authorization.find(',', first) - first) + ';';
    for (size_t at = 0, end; (end = names.find(';', at)) != names.npos; at = end + 1)
      headers.push_back({names.substr(at, end - at), request.header(names.substr(at, end - at))});
    for (const char* needed :
         {"host", "x-amz-date", "if-match", "if-none-match", "range", "x-amz-copy-source"})
      if (request.headers.contains(needed) &&
          (';' + names).find(fmt::format(";{};", needed)) == names.npos)
        return false;
    const S3Config config = this->config();
    const std::string payload_hash = base::hex_string(base::sha256(request.body));
    return authorization == sign_request({.method = request.method,
                                          .path = request.path,
                                          .query = request.query,
                                          .headers = headers,
                                          .payload_hash = payload_hash},
                                         {config.access_key, config.secret_key, config.region}) &&
           request.header("x-amz-content-sha256") == payload_hash;
  }

  Answer carry_out(const Request& request, Fault fault) {
    const std::lock_guard lock(mutex_);
    const std::string bucket = "/" + config().bucket;
    if (request.path == bucket && request.method == "GET") return list(request.query);
    if (!request.path.starts_with(bucket + '/')) return error(404, "NoSuchBucket");
    const std::string key = capability::percent_decode(request.path.substr(bucket.size() + 1));
    const auto found = objects_.find(key);
    const bool exists = found != objects_.end();

    if (const std::string source = request.header("x-amz-copy-source"); !source.empty()) {
      if (!source.starts_with(bucket + '/')) return error(404, "NoSuchBucket");
      return copy(capability::percent_decode(source.substr(bucket.size() + 1)), key);
    }
    if (request.method == "PUT") {
      const std::string version = request.header("if-match");
      if (!version.empty() && !exists) return error(404, "NoSuchKey");
      if ((!version.empty() && found->second.etag != version) ||
          (request.header("if-none-match") == "*" && exists))
        return error(412, "PreconditionFailed");
      // As at most services, equal content has equal tags.
      const std::string etag = base::hex_string(base::sha256(request.body)).substr(0, 32);
      objects_[key] = {request.body, etag};
      return {200, "", etag_line(etag, fault)};
    }
    if (request.method == "DELETE") {
      objects_.erase(key);
      return {204, "", ""};
    }
    if (!exists) return error(404, "NoSuchKey");
    const auto& [bytes, etag] = found->second;
    if (request.method == "HEAD")
      return {200, "", fmt::format("Content-Length: {}\r\n", bytes.size())};
    const std::string range = request.header("range");
    if (range.empty() || fault == Fault::NoRanges) return {200, bytes, etag_line(etag, fault)};
    const size_t first = number(range.substr(range.find('=') + 1));
    const size_t last = number(range.substr(range.find('-') + 1));
    if (first >= bytes.size()) return error(416, "InvalidRange");
    return {206, bytes.substr(first, last - first + 1), etag_line(etag, fault)};
  }

  Answer copy(const std::string& from, const std::string& to) {
    const auto source = objects_.find(from);
    if (source == objects_.end()) return error(404, "NoSuchKey");
    objects_[to] = source->second;
    return {
        200,
        fmt::format("<CopyObjectResult><ETag>{}</ETag></CopyObjectResult>", source->second.etag),
        ""};
  }

  static std::string etag_line(const std::string& etag, Fault fault) {
    return fault == Fault::NoETag ? "" : fmt::format("ETag: \"{}\"\r\n", etag);
  }

  Answer list(const std::string& query) const {
    const auto parameter = [&](const std::string& name) {
      const size_t at = ('&' + query).find('&' + name + '=');
      if (at == query.npos) return std::string();
      const size_t value = at + name.size() + 1;
      return capability::percent_decode(query.substr(value, query.find('&', value) - value));
    };
    const std::string prefix = parameter("prefix");
    const std::string delimiter = parameter("delimiter");
    // A token holds the last key of the page before.
    const std::string token = parameter("continuation-token");
    const std::string behind = base::parse_hex(token.substr(0, token.find(TOKEN_END))).value_or("");
    std::string contents, last;
    bool is_truncated = false;
    size_t count = 0;
    for (auto at = token.empty() ? objects_.lower_bound(prefix) : objects_.upper_bound(behind);
         at != objects_.end() && at->first.starts_with(prefix); ++at) {
      is_truncated = count++ == PAGE_KEYS;
      if (is_truncated) break;
      last = at->first;
      if (const size_t cut = last.find(delimiter, prefix.size());
          !delimiter.empty() && cut != last.npos) {
        const std::string folder = last.substr(0, cut + delimiter.size());
        while (std::next(at) != objects_.end() && std::next(at)->first.starts_with(folder)) ++at;
        last = at->first;
        contents +=
            fmt::format("<CommonPrefixes><Prefix>{}</Prefix></CommonPrefixes>", encode_key(folder));
        continue;
      }
      std::string key = encode_key(at->first);
      for (size_t space; (space = key.find("%20")) != key.npos;) key.replace(space, 3, "+");
      contents +=
          fmt::format("<Contents><Key>{}</Key><Size>{}</Size><Owner><ID>o</ID></Owner></Contents>",
                      key, at->second.bytes.size());
    }
    const std::string next =
        is_truncated ? fmt::format("<NextContinuationToken>{}{}</NextContinuationToken>",
                                   base::hex_string(last), TOKEN_END)
                     : "";
    return {200,
            fmt::format("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                        "<ListBucketResult xmlns=\"http://s3.amazonaws.com/doc/2006-03-01/\">"
                        "<EncodingType>url</EncodingType><IsTruncated>{}</IsTruncated>{}{}"
                        "</ListBucketResult>",
                        is_truncated, contents, next),
            ""};
  }

  std::atomic<std::chrono::milliseconds> pause_{};  // before each 64 KiB that are received
  int listener_ = -1;
  uint16_t port_ = 0;
  std::mutex mutex_;
  std::map<std::string, Object> objects_;  // guarded by mutex_, like what follows
  std::deque<Fault> faults_;
  Fault outage_ = Fault::None;
  std::string outage_part_;
  std::string awaited_part_;
  size_t awaited_reads_ = 0;
  size_t waiting_reads_ = 0;
  std::vector<std::string> requests_;
  std::set<int> connections_;
  std::set<int> hanging_;  // of connections_: the client waits in vain
  uint64_t connections_accepted_ = 0;
  size_t idle_threads_ = 0;
  bool is_stopping_ = false;  // no thread is added from then on
  std::vector<std::thread> threads_;
};

}  // namespace korvel::objstore
