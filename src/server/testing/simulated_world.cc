/*
 * Builds the shared world of a run from one seed, and turns what an engine shows of a namespace
 * into a reading that the clients' record checks. Puts to the bucket call back into the world, so
 * the record learns who holds each lease and which documents were logged under another epoch than
 * the lease's. A reading names existence, schema, retention and documents as plain strings, so a
 * call that promises a schema or a retention must be recorded through the same two item functions.
 */
#include "server/testing/simulated_world.h"

#include <functional>

#include <fmt/format.h>

#include "base/assert.h"
#include "base/hash.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/lease/s3_cas_leases.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

// Tells the record of the promise's exceptions.
void watch_put(World& world, std::string_view key, std::string_view bytes) {
  for (const std::string name : World::NAMESPACES) {
    const std::string prefix = fmt::format("c/i/ns/{}/", name);
    if (key == prefix + "lease")
      world.record.note_lease_holder(name, must(decode_lease_object(bytes)).holder);
    if (!key.starts_with(prefix + "wal/")) continue;
    // The lease is read back from the bucket at each log write, so a namespace needs its lease
    // object before its first log object.
    const LeaseRecord lease = must(decode_lease_object(must(world.bucket->get(prefix + "lease"))));
    const WalObject object = must(decode_wal_object(bytes));
    if (object.epoch == lease.epoch) continue;
    for (const std::string_view batch : object.batches)
      for (const TailDoc& doc : must(decode_tail_record(batch)).docs)
        world.record.note_stray(*doc.fields.find(index::DOC_ID_FIELD));
  }
}

}  // namespace

std::string schema_item(const schema::Schema& schema) {
  return "schema " + base::blake3(schema.descriptor).to_hex();
}

std::string retention_item(uint64_t ttl_ms) { return fmt::format("retention {}", ttl_ms); }

// Braces evaluate the draws from left to right, so a seed gives the same rates each time; another
// order would change the seeded runs. The bucket's callback refers to this world, which must
// therefore stay at its address.
World::World(uint64_t seed)
    : dice(seed),
      bucket(std::make_shared<DigestStore>(std::bind_front(watch_put, std::ref(*this)))),
      rates{.failure = dice.one_of({150U, 300U, 1000U}),
            .freeze = dice.one_of({150U, 300U}),
            .death = dice.one_of({800U, 3000U})} {}

Status World::read(Engine& engine, const std::string& name, Moment begun) {
  Reading reading{name, engine.cas()->options().holder, begun};
  const Result<SharedView> found = engine.view(name);
  if (!found) {
    // A missing namespace is an answer too: it is checked as a reading without items, not even the
    // one for existence. Other errors go back to the caller and nothing is checked.
    if (!found.error().is<ServerError::NamespaceNotFound>()) return std::unexpected(found.error());
    record.check(reading);
    return {};
  }
  const NamespaceView& view = **found;
  KORVEL_TRY(page, engine.export_page(name, "", {}));
  // The count below compares this page with the whole view, which holds only if there is no second
  // page.
  KORVEL_ASSERT(page.next_cursor.empty(), "a run writes less than a page to a namespace");
  // An incomplete page is a failed read; checked as a reading, it would make unreadable documents
  // look lost.
  if (page.incomplete) return std::unexpected(*page.incomplete);
  // An export shows a version once, however often the namespace has it.
  if (page.documents.size() != view.doc_count())
    record.complain(fmt::format("{} has a version twice, as {} shows it", name, reading.node));

  reading.items.emplace_back(ClientRecord::EXISTENCE);
  if (view.schema) reading.items.push_back(schema_item(*view.schema));
  if (view.ttl_ms != 0) reading.items.push_back(retention_item(view.ttl_ms));
  for (const FetchedDocument& document : page.documents) {
    reading.items.push_back(document.doc_id);
    record.note_version(document.doc_id, document.version);
    if (document.text != sample_document(document.doc_id).text)
      record.complain(document.doc_id + " has another text");
  }
  scheduler.note(fmt::format("reads {}: {}", name, fmt::join(reading.items, ", ")));
  record.check(reading);
  return {};
}

}  // namespace korvel::server
