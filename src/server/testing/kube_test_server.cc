/*
 * Answers Lease requests over TLS from one thread, one request to a connection. The constructor
 * puts the certificate, namespace and token into a temporary directory, and options() hands a
 * client that directory with the port. serve() passes what it reads to handle(), which checks it
 * and looks Leases up in a map, or lets store() change them. A mutex covers this state, since a
 * test calls in from other threads meanwhile.
 */
#include "server/testing/kube_test_server.h"

#include <csignal>
#include <fstream>

#include <arpa/inet.h>
#include <fmt/core.h>
#include <nlohmann/json.hpp>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <sys/socket.h>

#include "base/assert.h"

namespace korvel::server {
namespace {

using Json = nlohmann::json;

constexpr std::string_view COLLECTION = "/apis/coordination.k8s.io/v1/namespaces/testing/leases";

// Its certificate is its own authority, and is written to `bundle_path`.
std::shared_ptr<SSL_CTX> make_tls(const std::string& bundle_path) {
  const std::shared_ptr<EVP_PKEY> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
  const std::shared_ptr<X509> owned(X509_new(), X509_free);
  X509* const certificate = owned.get();
  X509_set_version(certificate, X509_VERSION_3);
  X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
  X509_gmtime_adj(X509_getm_notAfter(certificate), 86'400);
  X509_NAME* const name = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const uint8_t*>("test"), -1,
                             -1, 0);
  // The same name as subject and issuer makes it self-signed, so a client that trusts the bundle
  // needs no further certificate.
  X509_set_issuer_name(certificate, name);
  X509_set_pubkey(certificate, key.get());
  // Clients connect to an address, not a name, and their check of the host needs it among the
  // alternative names.
  const std::shared_ptr<X509_EXTENSION> address(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "IP:127.0.0.1"),
      X509_EXTENSION_free);
  X509_add_ext(certificate, address.get(), -1);
  X509_sign(certificate, key.get(), EVP_sha256());
  const std::shared_ptr<BIO> bundle(BIO_new_file(bundle_path.c_str(), "w"), BIO_free);
  PEM_write_bio_X509(bundle.get(), certificate);

  std::shared_ptr<SSL_CTX> tls(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
  KORVEL_ASSERT(SSL_CTX_use_certificate(tls.get(), certificate) == 1 &&
                    SSL_CTX_use_PrivateKey(tls.get(), key.get()) == 1,
                "a certificate to serve with");
  return tls;
}

// False if the client goes away first.
bool read_request(SSL* connection, std::string& head, std::string& body) {
  // Reading single bytes stops exactly behind the blank line, so none of the body ends up in the
  // head.
  for (char byte; !head.ends_with("\r\n\r\n"); head += byte) {
    if (SSL_read(connection, &byte, 1) != 1) return false;
  }
  constexpr std::string_view LENGTH = "Content-Length: ";
  if (const size_t at = head.find(LENGTH); at != head.npos)
    body.resize(std::stoul(head.substr(at + LENGTH.size())));
  for (char& byte : body) {
    if (SSL_read(connection, &byte, 1) != 1) return false;
  }
  return true;
}

}  // namespace

// The directory must exist before make_tls() writes into it, so account_ is declared ahead of
// tls_.
KubeTestServer::KubeTestServer()
    : tls_(make_tls(account_.file("ca.crt"))),
      listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  // Otherwise writing to a client that has hung up would kill the whole test process.
  std::signal(SIGPIPE, SIG_IGN);
  std::ofstream(account_.file("namespace")) << "testing\n";
  rotate_token("first-secret");
  sockaddr_in address{
      .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t length = sizeof address;
  auto* const any = reinterpret_cast<sockaddr*>(&address);
  KORVEL_ASSERT(::bind(listener_.fd(), any, length) == 0 && ::listen(listener_.fd(), 64) == 0 &&
                    ::getsockname(listener_.fd(), any, &length) == 0,
                "a port to listen on");
  port_ = ntohs(address.sin_port);
  thread_ = std::jthread([this] { serve(); });
}

// Wakes the thread from accept4(), which then fails and ends serve(). thread_ is declared last, so
// it is joined before the listener is closed.
KubeTestServer::~KubeTestServer() { ::shutdown(listener_.fd(), SHUT_RDWR); }

KubernetesOptions KubeTestServer::options() const {
  return {.api_server = fmt::format("https://127.0.0.1:{}/", port_),
          .request_timeout = std::chrono::minutes(1),
          .service_account_dir = account_.path()};
}

void KubeTestServer::rotate_token(const std::string& token) {
  std::lock_guard guard(mutex_);
  token_ = token;
  std::ofstream(account_.file("token")) << token << '\n';
}

void KubeTestServer::answer_next(Answer answer) {
  std::lock_guard guard(mutex_);
  next_answer_ = std::move(answer);
}

std::string KubeTestServer::lease(const std::string& name) const {
  std::lock_guard guard(mutex_);
  return leases_.at(name);
}

void KubeTestServer::serve() {
  for (int fd; (fd = ::accept4(listener_.fd(), nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    const base::File socket(fd);
    const std::shared_ptr<SSL> connection(SSL_new(tls_.get()), SSL_free);
    SSL_set_fd(connection.get(), fd);
    std::string head, body;
    if (SSL_accept(connection.get()) != 1 || !read_request(connection.get(), head, body)) continue;
    const Answer answer = handle(head, body);
    const std::string bytes =
        fmt::format("HTTP/1.1 {} -\r\nContent-Length: {}\r\nConnection: close\r\n\r\n{}",
                    answer.status, answer.body.size(), answer.body);
    SSL_write(connection.get(), bytes.data(), static_cast<int>(bytes.size()));
    SSL_shutdown(connection.get());
  }
}

KubeTestServer::Answer KubeTestServer::handle(const std::string& head, const std::string& body) {
  std::lock_guard guard(mutex_);
  // Comes before the checks, so a request with a bad token uses the answer up too.
  if (next_answer_) return *std::exchange(next_answer_, std::nullopt);
  // The line ends are part of the match, so a longer token that begins with this one is refused.
  if (!head.contains("\r\nAuthorization: Bearer " + token_ + "\r\n")) return {401, "Unauthorized"};
  if (!body.empty() && !head.contains("\r\nContent-Type: application/json\r\n")) return {415, ""};
  if (head.starts_with(fmt::format("POST {} ", COLLECTION))) return store(body, false);
  if (head.starts_with(fmt::format("PUT {}/", COLLECTION))) return store(body, true);
  for (const auto& [name, lease] : leases_) {
    // The space behind the name keeps a request for "a1" from matching "a".
    if (head.starts_with(fmt::format("GET {}/{} ", COLLECTION, name))) return {200, lease};
  }
  return {404, "{}"};
}

// Replacing needs the version last stored. If a new Lease gets "1", a PUT that carries "1" stores
// "2", and a second PUT with "1" gets 409, as does a POST for a name that exists.
KubeTestServer::Answer KubeTestServer::store(const std::string& body, bool replaces) {
  Json lease = Json::parse(body);
  if (lease["spec"]["renewTime"].get<std::string>().size() !=
      std::size("2000-01-01T00:00:00.000000Z") - 1)
    return {400, "bad time"};
  // A reference into the Lease, so the new version assigned below is part of what dump() writes.
  Json& version = lease["metadata"]["resourceVersion"];
  const auto [stored, is_new] = leases_.try_emplace(lease["metadata"]["name"]);
  if (!is_new &&
      (!replaces || Json::parse(stored->second)["metadata"]["resourceVersion"] != version))
    return {409, "{}"};
  // One counter serves all Leases, so no version is given out twice.
  version = std::to_string(++last_version_);
  stored->second = lease.dump();
  return {is_new ? 201 : 200, stored->second};
}

}  // namespace korvel::server
