// HTTP requests, as S3 and the Kubernetes API take them: one request, one answer held in memory.
//
// Threads: any number may call one client at once; each call blocks its thread until the answer is
// complete.
#pragma once

#include <chrono>
#include <cstdint>
#include <expected>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace korvel::objstore {

struct HttpHeader {
  std::string name;
  std::string value;
};

struct HttpRequest {
  std::string method;
  std::string url;  // sent as it stands: nothing is encoded, no "/../" folded away
  std::vector<HttpHeader> headers;
  std::string_view body;  // sent only with PUT and POST
};

struct HttpResponse {
  int status = 0;
  std::vector<HttpHeader> headers;  // names in lower case
  std::string body;

  bool is_success() const { return status >= 200 && status < 300; }
  // The value of the first header of this name, which is given in lower case; nullptr without one.
  const std::string* header(std::string_view name) const;
  // As its header says; 0 without a readable one.
  uint64_t content_length() const;
};

// No answer came, or only a part of one.
struct HttpFailure {
  std::string message;
  std::string cause;  // what the system or the TLS library adds to it; may be empty
  // Whether the same request may succeed later.
  bool is_temporary;
  // Whether the service may have acted on the request. False only when it certainly didn't get it.
  bool may_have_arrived;
};

struct HttpLimits {
  std::chrono::milliseconds connect{10'000};
  // For the next sign that the request goes on: a piece of a long upload has left, the head of the
  // answer or a piece of its body has come.
  std::chrono::milliseconds wait{60'000};
  // For the whole request; 0 for none.
  std::chrono::milliseconds whole{0};
  // For a sign of life from the service's machine: it acknowledges what is sent, and answers probes
  // while the service is busy with it.
  std::chrono::milliseconds vanished{120'000};
  size_t body_bytes_max = SIZE_MAX;  // of an answer
};

class HttpClient {
 public:
  enum class Connections : uint8_t {
    OnePerRequest,
    // For many small requests that do no harm when repeated: one that finds its connection closed
    // is sent again without a word.
    Kept,
  };

  // With `trusted_certificates`, in PEM, only they are trusted and not the system's. The error is
  // the library's text.
  static std::expected<std::unique_ptr<HttpClient>, std::string> create(
      HttpLimits limits, Connections connections = Connections::OnePerRequest,
      std::string trusted_certificates = "");
  ~HttpClient();
  HttpClient(const HttpClient&) = delete;
  HttpClient& operator=(const HttpClient&) = delete;

  // Answers of any status are results. Redirects are not followed: a signature holds for one host.
  std::expected<HttpResponse, HttpFailure> send(const HttpRequest& request);

 private:
  // What a request needs of the library. Kept from one request to the next, also where connections
  // are not: setting up TLS anew each time costs more than most requests.
  struct Session;

  HttpClient(HttpLimits limits, Connections connections, std::string trusted_certificates);
  std::unique_ptr<Session> take_session();
  void keep_session(std::unique_ptr<Session> session);

  const HttpLimits limits_;
  const Connections connections_;
  const std::string trusted_certificates_;
  std::mutex sessions_mutex_;
  std::vector<std::unique_ptr<Session>> idle_sessions_;  // guarded by sessions_mutex_
};

}  // namespace korvel::objstore
