/*
 * Sends HTTP requests through libcurl and returns either the whole response or a failure that says
 * whether it is temporary and whether the request may have arrived. HttpClient::send borrows an
 * idle session or makes one, and puts it back afterwards so that its connections can be used
 * again. The session checks the headers, sets the options and polls until the transfer ends, while
 * callbacks fill a Reception with headers, body and the time of the last progress. The library
 * enforces the limits for connecting and for the whole request, the polling loop the one for
 * waiting.
 */
#include "objstore/http_client.h"

#include <algorithm>
#include <charconv>
#include <exception>
#include <utility>

#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/mman.h>
#include <sys/socket.h>

#include "base/unicode.h"

namespace korvel::objstore {
namespace {

using Clock = std::chrono::steady_clock;

// Bounds what is kept, not how many requests run at once: a session returned beyond this number is
// destroyed with its connections.
constexpr size_t IDLE_SESSIONS_MAX = 16;
// What a length that the service announces may claim before any of it has come.
constexpr curl_off_t RESERVED_BYTES_MAX = curl_off_t{256} << 20;
// These are long because curl_easy_setopt is variadic and reads a long for such options.
constexpr long RECEIVE_BUFFER_BYTES = 128 << 10;
constexpr long SEND_BUFFER_BYTES = 1 << 20;
// How much of an upload may lie unsent in the system, which would else take megabytes at once: what
// goes on over a slow link would look like waiting for the answer.
constexpr int UNSENT_BYTES_MAX = 128 << 10;

// Owns the list, which the library only borrows during a transfer, so it must live until the
// handle is out of use. A copy would free it twice.
struct HeaderList {
  curl_slist* first = nullptr;

  HeaderList() = default;
  HeaderList(const HeaderList&) = delete;
  HeaderList& operator=(const HeaderList&) = delete;
  ~HeaderList() { curl_slist_free_all(first); }

  // A failed append returns null and leaves the old list intact, so `first` is replaced only on
  // success and can still be freed.
  bool add(const std::string& line) {
    curl_slist* longer = curl_slist_append(first, line.c_str());
    if (longer == nullptr) return false;
    first = longer;
    return true;
  }
};

// Anything else would end the header's line, and what follows would be read as headers of its own.
bool is_header_text(std::string_view text) {
  // Without the cast, bytes from 0x80 on would be negative where char is signed, and UTF-8 text
  // would be refused. A tab is refused, an empty text passes.
  return std::ranges::all_of(text,
                             [](char c) { return static_cast<uint8_t>(c) >= ' ' && c != '\x7F'; });
}

// Header lines arrive with their line end: " 42 \r\n" has its first other character at 1 and its
// last at 2, which gives "42".
std::string_view trimmed(std::string_view text) {
  constexpr std::string_view BLANKS = " \t\r\n";
  const size_t first = text.find_first_not_of(BLANKS);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(BLANKS) - first + 1);
}

// Touching the pages of a large buffer for the first time can cost more than receiving its bytes. A
// hint, for the whole pages within the buffer.
void prefer_huge_pages(std::string& buffer) {
  constexpr uintptr_t HUGE_PAGE_BYTES = uintptr_t{1} << 21;
  const auto begin = reinterpret_cast<uintptr_t>(buffer.data());
  // Rounds the start up and the end down to 2 MiB. A buffer from 3 to 9 MiB gets the advice for 4
  // to 8 MiB; one from 3 to 5 MiB holds no whole page and gets none.
  const uintptr_t first = (begin + HUGE_PAGE_BYTES - 1) & ~(HUGE_PAGE_BYTES - 1);
  const uintptr_t last = (begin + buffer.capacity()) & ~(HUGE_PAGE_BYTES - 1);
  if (first < last) ::madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
}

// The answer as it arrives.
struct Reception {
  HttpResponse response;
  CURL* handle;
  // Start of the current wait, from which transfer() measures its limit. Progress of the upload,
  // the end of a head and each piece of the body move it forward.
  Clock::time_point waiting_since;
  size_t body_bytes_max;
  // The library reports a refused piece as a mere write error; this tells transfer() the reason.
  bool is_too_long = false;

  // The library passes 1 as the size of an item, so the third argument is the length in bytes. The
  // data has no terminating NUL.
  static size_t on_header(char* data, size_t, size_t length, void* self) {
    return static_cast<Reception*>(self)->guarded(length, [&](Reception& reception) {
      reception.add_header_line({data, length});
    });
  }
  static size_t on_body(char* data, size_t, size_t length, void* self) {
    Reception& reception = *static_cast<Reception*>(self);
    // The difference can't wrap, since no piece is ever added that would exceed the maximum. With
    // a maximum of 10 and 8 bytes held, a piece of 3 is refused.
    reception.is_too_long = length > reception.body_bytes_max - reception.response.body.size();
    if (reception.is_too_long) return 0;
    return reception.guarded(length, [&](Reception&) { reception.add_body({data, length}); });
  }

 private:
  // No exception may cross the library: running out of memory ends the transfer instead.
  template <typename Step>
  size_t guarded(size_t length, Step step) {
    try {
      step(*this);
      return length;
    } catch (const std::exception&) {
      // The library takes any count other than `length` for an error. For an empty piece 0 would
      // mean success, hence 1.
      return length == 0 ? 1 : 0;
    }
  }

  void add_header_line(std::string_view line) {
    if (line.starts_with("HTTP/")) {
      // Another head follows an interim one.
      response.headers.clear();
      return;
    }
    // The empty line ends a head. The service has shown itself, so the wait for the body starts
    // anew.
    if (trimmed(line).empty()) {
      waiting_since = Clock::now();
      return;
    }
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos) return;
    // Names are stored in lower case, which header() relies on for its exact comparison.
    response.headers.push_back({base::to_ascii_lower_case(line.substr(0, colon)),
                                std::string(trimmed(line.substr(colon + 1)))});
  }

  void add_body(std::string_view piece) {
    // True for the first piece only, when the announced length is known and the buffer can still
    // grow without copying.
    if (response.body.empty()) {
      curl_off_t announced = -1;
      curl_easy_getinfo(handle, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
      // An unknown length is -1 and reserves nothing. An announced 1 GiB reserves 256 MiB, and the
      // string grows from there as bytes really come.
      if (announced > 0) response.body.reserve(std::min(announced, RESERVED_BYTES_MAX));
      prefer_huge_pages(response.body);
    }
    response.body.append(piece);
    waiting_since = Clock::now();
  }
};

// Trying again changes nothing about these.
bool is_lasting(CURLcode code) {
  // transfer() reports every other code as temporary, except for a body that is too long.
  return code == CURLE_URL_MALFORMAT || code == CURLE_UNSUPPORTED_PROTOCOL ||
         code == CURLE_PEER_FAILED_VERIFICATION || code == CURLE_SSL_CACERT_BADFILE;
}

// The failure of a request that was never sent.
HttpFailure refusal(std::string message) {
  return {
      .message = std::move(message), .cause = "", .is_temporary = false, .may_have_arrived = false};
}

// Breaks a connection whose other end shows no sign of life for `limit`. While data is on its way,
// its acknowledgements are that; when nothing is, the system sends probes.
void notice_vanished_machine(int socket, std::chrono::milliseconds limit) {
  // These options are read as int, whatever type the durations count in.
  const auto set = [&](int level, int option, int64_t value) {
    const int number = static_cast<int>(value);
    ::setsockopt(socket, level, option, &number, sizeof number);
  };
  // Keep-alive times are whole seconds and must be at least 1, while the user timeout takes
  // milliseconds. A limit of 20 s gives the first probe after 10 s and further ones every 2 s;
  // 1500 ms round up to 2 s, which gives 1 and 1.
  const int64_t seconds = std::chrono::ceil<std::chrono::seconds>(limit).count();
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, limit.count());
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, std::max<int64_t>(seconds / 2, 1));
  set(IPPROTO_TCP, TCP_KEEPINTVL, std::max<int64_t>(seconds / 8, 1));
}

// The library's own sockets would stay open in child processes.
curl_socket_t open_socket(void* limits, curlsocktype, curl_sockaddr* address) {
  // Close-on-exec is set in the same call, so no other thread can start a program in between. A
  // failure is -1, which is also the library's mark for a bad socket.
  const int socket = ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
  if (socket >= 0) {
    notice_vanished_machine(socket, static_cast<const HttpLimits*>(limits)->vanished);
    ::setsockopt(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, &UNSENT_BYTES_MAX,
                 sizeof UNSENT_BYTES_MAX);
  }
  return socket;
}

}  // namespace

// Serves one request at a time. The multi handle holds the open connections, so keeping a session
// is what keeps them. The certificates belong to the HttpClient, which must outlive the session.
struct HttpClient::Session {
  CURL* easy = curl_easy_init();
  CURLM* multi = curl_multi_init();
  char error_text[CURL_ERROR_SIZE] = "";
  const Connections connections;
  const std::string& trusted_certificates;

  Session(Connections use, const std::string& trusted)
      : connections(use), trusted_certificates(trusted) {}
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;
  ~Session() {
    // send() has taken the easy handle out of the multi handle by now, as the library wants before
    // either is freed.
    curl_easy_cleanup(easy);
    curl_multi_cleanup(multi);
  }

  // Either handle may be null when memory is short, so this is asked before the first use.
  bool is_ready() const { return easy != nullptr && multi != nullptr; }

  std::expected<HttpResponse, HttpFailure> send(const HttpRequest& request,
                                                const HttpLimits& limits);

 private:
  // Sets every option afresh. The library keeps pointers to the request, the limits and the
  // reception, so all three must stay in place until the transfer is over.
  void prepare(const HttpRequest& request, const HttpLimits& limits, Reception& reception);
  // Drives the transfer to its end or its time limit.
  std::expected<void, HttpFailure> transfer(curl_off_t upload_bytes, Reception& reception,
                                            std::chrono::milliseconds wait_limit);
  HttpFailure failure(std::string message, bool is_temporary) const;
};

void HttpClient::Session::prepare(const HttpRequest& request, const HttpLimits& limits,
                                  Reception& reception) {
  // The value reaches a variadic function with the type it has here, hence the casts to long and
  // curl_off_t at the calls.
  const auto set = [&](CURLoption option, auto value) { curl_easy_setopt(easy, option, value); };
  // Forgets the last request's options but not its connections. Otherwise the missing body of a
  // HEAD would carry over to the next GET.
  curl_easy_reset(easy);
  // A failure without a text of its own would otherwise report the previous request's as its
  // cause.
  error_text[0] = '\0';
  set(CURLOPT_ERRORBUFFER, error_text);
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PATH_AS_IS, 1L);
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_1_1));
  set(CURLOPT_NOSIGNAL, 1L);
  if (connections == Connections::OnePerRequest) {
    set(CURLOPT_FRESH_CONNECT, 1L);
    set(CURLOPT_FORBID_REUSE, 1L);
  }
  set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(limits.connect.count()));
  set(CURLOPT_TIMEOUT_MS, static_cast<long>(limits.whole.count()));
  if (!trusted_certificates.empty()) {
    // The blob's pointer isn't const, but the library only copies from it.
    curl_blob bundle{const_cast<char*>(trusted_certificates.data()), trusted_certificates.size(),
                     CURL_BLOB_COPY};
    set(CURLOPT_CAINFO_BLOB, &bundle);
    // The library would go on trusting the system's folder of certificates.
    set(CURLOPT_CAPATH, static_cast<const char*>(nullptr));
  }
  set(CURLOPT_OPENSOCKETFUNCTION, open_socket);
  set(CURLOPT_OPENSOCKETDATA, &limits);
  set(CURLOPT_BUFFERSIZE, RECEIVE_BUFFER_BYTES);
  set(CURLOPT_HEADERFUNCTION, Reception::on_header);
  set(CURLOPT_HEADERDATA, &reception);
  set(CURLOPT_WRITEFUNCTION, Reception::on_body);
  set(CURLOPT_WRITEDATA, &reception);

  // The body is borrowed, not copied. Its size is set explicitly because it may contain zero
  // bytes, at which the library would otherwise stop.
  if (request.method == "PUT" || request.method == "POST") {
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    set(CURLOPT_POSTFIELDS, request.body.empty() ? "" : request.body.data());
    // Not over TLS, which counts nothing as sent before the whole buffer is: over a slow link that
    // would look like standing still.
    if (request.body.size() >= static_cast<size_t>(SEND_BUFFER_BYTES) &&
        !request.url.starts_with("https:"))
      set(CURLOPT_UPLOAD_BUFFERSIZE, SEND_BUFFER_BYTES);
  }
  // Naming the method alone would leave the library waiting for the body whose length a HEAD
  // response announces. For PUT, the custom name replaces the POST that the body options imply.
  if (request.method == "HEAD") {
    set(CURLOPT_NOBODY, 1L);
  } else {
    set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
  }
}

HttpFailure HttpClient::Session::failure(std::string message, bool is_temporary) const {
  // Stays 0 until the connection, with TLS if used, is ready for the request. Above 0 the request
  // may have arrived, but need not have.
  curl_off_t connected_after_us = 0;
  curl_easy_getinfo(easy, CURLINFO_PRETRANSFER_TIME_T, &connected_after_us);
  return {.message = std::move(message),
          .cause = error_text,
          .is_temporary = is_temporary,
          .may_have_arrived = connected_after_us > 0};
}

std::expected<void, HttpFailure> HttpClient::Session::transfer(
    curl_off_t upload_bytes, Reception& reception, std::chrono::milliseconds wait_limit) {
  curl_off_t uploaded = 0;
  for (;;) {
    int running = 0;
    // Does whatever is possible without blocking, including the calls to the Reception's
    // callbacks.
    if (const CURLMcode code = curl_multi_perform(multi, &running); code != CURLM_OK)
      return std::unexpected(failure(curl_multi_strerror(code), true));
    if (running == 0) break;
    // The last piece doesn't count: a small upload is nothing else, and gets no second wait.
    const curl_off_t before = uploaded;
    curl_easy_getinfo(easy, CURLINFO_SIZE_UPLOAD_T, &uploaded);
    // Of 1,000,000 bytes, going from 200,000 to 400,000 restarts the wait, but reaching 1,000,000
    // does not.
    if (uploaded > before && uploaded < upload_bytes) reception.waiting_since = Clock::now();
    // Rounded up, so that a rest of 0.4 ms polls for 1 ms instead of spinning with 0.
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(reception.waiting_since +
                                                                   wait_limit - Clock::now());
    if (left.count() <= 0)
      return std::unexpected(failure("the service did not answer in time", true));
    // Returns early when a socket is ready or one of the library's own timers is due, so the loop
    // computes the rest again.
    curl_multi_poll(multi, nullptr, 0, static_cast<int>(left.count()), nullptr);
  }
  int queued = 0;
  // Only one easy handle is ever in this multi handle, so one message is the whole result.
  const CURLMsg* message = curl_multi_info_read(multi, &queued);
  if (message == nullptr)
    return std::unexpected(failure("the request ended without a result", true));
  const CURLcode code = message->data.result;
  if (code == CURLE_OK) return {};
  // Not temporary: asking again would most likely bring the same long body.
  if (reception.is_too_long) {
    return std::unexpected(failure("reading the response body: longer than " +
                                       std::to_string(reception.body_bytes_max) + " bytes",
                                   false));
  }
  return std::unexpected(failure(curl_easy_strerror(code), !is_lasting(code)));
}

std::expected<HttpResponse, HttpFailure> HttpClient::Session::send(const HttpRequest& request,
                                                                   const HttpLimits& limits) {
  HeaderList headers;
  // The library would wait a second for leave to send a larger body, and call it a form.
  bool complete = headers.add("Expect:") && headers.add("Content-Type:");
  for (const HttpHeader& header : request.headers) {
    // Checked before anything is handed to the library, so a refused request has certainly not
    // been sent. The message names the header but leaves out its value.
    if (!is_header_text(header.name) || !is_header_text(header.value))
      return std::unexpected(
          refusal("the value for the HTTP header " + header.name + " holds a control character"));
    // A name with a semicolon is the library's notation for an empty header; with a colon and
    // nothing after it, the header would be left out.
    complete = complete && headers.add(header.value.empty() ? header.name + ";"
                                                            : header.name + ": " + header.value);
  }
  if (!complete) return std::unexpected(refusal("out of memory for the request"));

  Reception reception{.response = {},
                      .handle = easy,
                      .waiting_since = Clock::now(),
                      .body_bytes_max = limits.body_bytes_max};
  // Must precede the header option, because it begins by resetting all of them.
  prepare(request, limits, reception);
  curl_easy_setopt(easy, CURLOPT_HTTPHEADER, headers.first);
  if (const CURLMcode code = curl_multi_add_handle(multi, easy); code != CURLM_OK)
    return std::unexpected(refusal(curl_multi_strerror(code)));
  auto transferred = transfer(static_cast<curl_off_t>(request.body.size()), reception, limits.wait);
  long status = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  // Done after failures too: it stops a transfer that ran out of time, and the handle must be out
  // before the next request can add it again.
  curl_multi_remove_handle(multi, easy);
  if (!transferred) return std::unexpected(std::move(transferred).error());
  // An error status such as 404 is a response like any other here, not a failure.
  reception.response.status = static_cast<int>(status);
  return std::move(reception.response);
}

// The name must be given in lower case. Of several headers with the same name the first is found,
// and the pointer is valid only as long as the response's headers stay unchanged.
const std::string* HttpResponse::header(std::string_view name) const {
  const auto found = std::ranges::find(headers, name, &HttpHeader::name);
  return found == headers.end() ? nullptr : &found->value;
}

// A missing header, one that doesn't begin with a digit and a number beyond 64 bits all give 0,
// since from_chars then leaves the value alone.
uint64_t HttpResponse::content_length() const {
  uint64_t length = 0;
  if (const std::string* text = header("content-length"))
    std::from_chars(text->data(), text->data() + text->size(), length);
  return length;
}

std::expected<std::unique_ptr<HttpClient>, std::string> HttpClient::create(
    HttpLimits limits, Connections connections, std::string trusted_certificates) {
  // Runs once per process, even with several threads creating clients. A failure is remembered and
  // returned to every later caller.
  static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (started != CURLE_OK) return std::unexpected(curl_easy_strerror(started));
  return std::unique_ptr<HttpClient>(
      new HttpClient(limits, connections, std::move(trusted_certificates)));
}

HttpClient::HttpClient(HttpLimits limits, Connections connections, std::string trusted_certificates)
    : limits_(limits),
      connections_(connections),
      trusted_certificates_(std::move(trusted_certificates)) {}
HttpClient::~HttpClient() = default;

std::unique_ptr<HttpClient::Session> HttpClient::take_session() {
  {
    const std::lock_guard lock(sessions_mutex_);
    if (!idle_sessions_.empty()) {
      // The session used last is taken first, as its connections are the most likely to be still
      // open.
      auto session = std::move(idle_sessions_.back());
      idle_sessions_.pop_back();
      return session;
    }
  }
  // Made outside the lock, so that setting up handles holds up no other thread.
  return std::make_unique<Session>(connections_, trusted_certificates_);
}

void HttpClient::keep_session(std::unique_ptr<Session> session) {
  const std::lock_guard lock(sessions_mutex_);
  if (idle_sessions_.size() < IDLE_SESSIONS_MAX) idle_sessions_.push_back(std::move(session));
}

std::expected<HttpResponse, HttpFailure> HttpClient::send(const HttpRequest& request) {
  auto session = take_session();
  // Such a session is destroyed here and never joins the idle ones.
  if (!session->is_ready())
    return std::unexpected(refusal("the HTTP library could not start a request"));
  auto result = session->send(request, limits_);
  // Kept after a failed request as well, because the next one resets the options and the error
  // text.
  keep_session(std::move(session));
  return result;
}

}  // namespace korvel::objstore
