/*
 * Gives each kind of failure its text. ServerError::message() visits the failure with Message,
 * whose overloads cover the kinds one by one, so a kind without a text doesn't compile.
 * into_status() sends the result to the caller as the message of the gRPC status, so these words
 * are read outside the node.
 */
#include "server/common/server_error.h"

#include <fmt/core.h>

namespace korvel::server {
namespace {

// The base class brings the names of the kinds into scope, so the overloads can do without a
// qualifier.
struct Message : ServerErrorKinds {
  std::string operator()(const InvalidRequest& failure) const { return failure.message; }
  std::string operator()(const NamespaceNotFound& failure) const {
    return fmt::format("namespace {} not found", failure.namespace_name);
  }
  std::string operator()(const NamespaceUnserveable& failure) const {
    // Adjacent literals are joined without a separator, so each piece has to end in its own space.
    // One example with its detail stands for all the missing segments, whose number comes before
    // it.
    return fmt::format(
        "namespace {} references {} segment(s) this node cannot read (e.g. {}: {}) — refusing to "
        "report counts for data that is not there. Either the bucket lost objects a manifest root "
        "still references, or this node has not hydrated them yet.",
        failure.namespace_name, failure.missing, failure.example, failure.detail);
  }
  std::string operator()(const QueryPlan& failure) const {
    return "query plan: " + failure.message;
  }
  // Storage and Index pass on the text of their cause without a prefix. As both also map to
  // UNAVAILABLE, a caller can't tell them apart by the status.
  std::string operator()(const Storage& failure) const { return failure.cause.message(); }
  std::string operator()(const Index& failure) const { return failure.cause.message(); }
  std::string operator()(const Schema& failure) const {
    return "schema: " + failure.cause.message();
  }
  std::string operator()(const NotWriter& failure) const {
    return fmt::format("not the writer for {} (holder: {})", failure.namespace_name,
                       failure.holder_addr);
  }
  std::string operator()(const BucketMissing&) const {
    return "this node's data belong to a bucket, and without it the node only reads. Start it with "
           "--bucket";
  }
  std::string operator()(const StatsUnpinned& failure) const {
    // The two numbers may be equal, for it is the sets that have to match, not their sizes.
    return fmt::format(
        "namespace {}: this node's sealed set does not match the one the manifest-pinned "
        "statistics describe, so its corpus statistics would differ from the namespace's — and "
        "per-segment df changes which documents are retrieved, not just their order (invariant 4). "
        "Pinned {} segment(s); this node has {}. Hydration resolves it on a node that owns the "
        "missing segments; on a sharded fleet, retry against the cluster once its members can see "
        "each other (QX-132).",
        failure.namespace_name, failure.pinned_segments, failure.local_segments);
  }
  std::string operator()(const StatsUnresolved& failure) const {
    return fmt::format(
        "namespace {}: pinned statistics unresolved for {} of the manifest's sealed segment(s) — "
        "no live node could supply them and local hydration failed; the query cannot be answered "
        "without changing which documents it retrieves (invariant 4). Retry may succeed once "
        "hydration or membership settles.",
        failure.namespace_name, failure.segments);
  }
  std::string operator()(const RootRaced& failure) const {
    // The text states that the cached view has been dropped, so it holds only if whoever returns
    // this error has dropped it.
    return fmt::format(
        "manifest root for {} advanced concurrently (the write lease has moved, or another node "
        "published) — this node's cached view is superseded and has been dropped; the next resolve "
        "rebuilds from the current root",
        failure.namespace_name);
  }
  std::string operator()(const SealPoisoned& failure) const {
    return fmt::format(
        "namespace {}: a background seal failed and writes are refused rather than growing a tail "
        "this node has proven it cannot seal. Cause: {}. Other namespaces are unaffected; restart "
        "to retry.",
        failure.namespace_name, failure.cause);
  }
  std::string operator()(const Overloaded& failure) const {
    // When EngineCallPermit::take() finds no place, this reads "overloaded: engine (retry after
    // 50ms; concurrent engine calls capped at 256)".
    return fmt::format("overloaded: {} (retry after {}ms; {})", failure.resource,
                       failure.retry_after_ms, failure.settings);
  }
  // A job named "test" whose thread can't start gives "internal: spawning test: " and then the
  // thread's error.
  std::string operator()(const Internal& failure) const { return "internal: " + failure.message; }
};

}  // namespace

std::string ServerError::message() const { return std::visit(Message{}, failure()); }

}  // namespace korvel::server
