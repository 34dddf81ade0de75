/*
 * Plays one node: random actions on an Engine over a store that injects faults, with client calls
 * recorded by the outcome that a client could know. Without an engine, step() makes a new store
 * and starts one; otherwise act() picks an operation. Once the store is dead, stop() drops the
 * engine, perhaps with its directory, and a later step starts anew. Before an upload more actions
 * can run on the same stack, so state may change within a call that uploads. recover() ends the
 * faults, then writes, merges and collects garbage.
 */
#include "server/testing/simulated_node.h"

#include <functional>
#include <utility>

#include <fmt/format.h>

#include "base/file.h"
#include "base/result.h"
#include "server/bucket/cas_state.h"
#include "server/bucket/membership.h"
#include "server/jobs/gc_sweep.h"
#include "server/jobs/merge_sweep.h"
#include "server/testing/engine_fixture.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;
using Kind = Call::Kind;
using Outcome = Call::Outcome;

constexpr std::chrono::milliseconds SKEW_MAX{1'500};
constexpr uint64_t FREEZES_OF_A_STEP = 4;
// Longer than any publication takes, with all that the node does between its uploads.
constexpr GcOptions COLLECTION{.grace = (FREEZES_OF_A_STEP + 1) * FaultyStore::HOLD_UP_MAX,
                               .apply = true};
// A retention so long that nothing expires by it.
constexpr uint64_t TTL_MS_MIN = 1ULL << 50;

// Whether the failure says that the call has added and removed nothing.
bool is_refusal(const Call& call, const ServerError& error) {
  // The seal that follows a write can fail in any other way.
  if (call.kind == Kind::Write) return error.is<ServerError::NotWriter>();
  if (error.is<ServerError::InvalidRequest>() || error.is<ServerError::NamespaceNotFound>())
    return true;
  return call.kind != Kind::Branch && error.is<ServerError::NotWriter>();
}

}  // namespace

SimulatedNode::SimulatedNode(World& world, std::string address)
    : world_(world),
      dice_(world.dice),
      record_(world.record),
      address_(std::move(address)),
      clock_(world.scheduler.clock(), dice_.one_of({-SKEW_MAX, 0ms, SKEW_MAX})),
      options_(bucket_node_options(address_)) {
  options_.seal_threshold = dice_.one_of({2, 5, 20});
  options_.seal_wait = 0ms;  // the seal that it would wait for is beneath it on the same stack
  options_.bucket_width_ms = 100'000;
  options_.merge_quiet_window = 0ms;
  options_.merge_max_segments = 2;
  options_.merge_stream_min_docs = dice_.one_of({1, 1000});
  wipe();
}

void SimulatedNode::step() {
  // Also replaces a store that has died, since stop() has dropped its engine.
  if (!engine_) connect();
  store_->limit_freezes(FREEZES_OF_A_STEP);
  if (engine_) {
    act();
  } else {
    report("start", start());
  }
  if (store_->dead()) stop();
}

void SimulatedNode::recover() {
  engine_.reset();
  connect();
  store_->end_faults();
  store_->before_uploads(nullptr);
  must(start());
  for (const std::string name : World::NAMESPACES) {
    if (!engine_->view(name)) must(create(name));
    must(write(name));
    must(engine_->seal(name));
  }
  must(merge_pass(*engine_, ClaimRenewal::None));
  // The second pass finds a full grace gone by since the first, so what was too young for that one
  // can go.
  for (int pass = 0; pass < 2; ++pass) {
    bucket_gc_pass(*engine_, COLLECTION);
    local_gc_pass(*engine_, COLLECTION);
    world_.scheduler.sleep(COLLECTION.grace);
  }
}

void SimulatedNode::connect() {
  store_ = std::make_shared<FaultyStore>(world_.bucket, world_.scheduler, dice_, world_.rates);
  store_->before_uploads([this] {
    // An action within the hook can upload too; the flag lets that upload pass without starting
    // yet more. With one chance in four per round, three in four of the outer uploads get no
    // action before them.
    if (std::exchange(uploading_, true)) return;
    while (!store_->dead() && dice_.one_in(4)) act();
    uploading_ = false;
  });
}

Status SimulatedNode::start() {
  const Moment begun = record_.now();
  KORVEL_TRY_ASSIGN(engine_, Engine::open(directory_->path(), options_, {clock_, store_}));
  for (const std::string name : World::NAMESPACES)
    KORVEL_TRY_VOID(world_.read(*engine_, name, begun));
  return {};
}

// A batch to be repeated keeps its mutation id, while its number in the record may change: m7,
// first written as batch 7, can come back as batch 12 if no answer arrived or the directory was
// wiped.
void SimulatedNode::stop() {
  // Goes first, since wiping deletes the directory that the engine has open.
  engine_.reset();
  const bool wiped = dice_.one_in(3);
  if (wiped) wipe();
  // The node knows of no earlier attempt then, and may write it once more.
  if (repeatable_ && (wiped || !repeatable_->answered)) repeatable_->number = world_.items_made++;
  if (dice_.one_in(3)) world_.scheduler.sleep(dice_.between(0s, 20s));
}

// The counter makes a wiped node come back under a new id: address "n" with the counter going from
// 1 to 2 gives "n2".
void SimulatedNode::wipe() {
  world_.scheduler.note("wipes the directory of " + address_);
  record_.note_wiped(address_);
  directory_ = std::make_unique<base::TempDir>();
  // Placement depends on the id, which a node would draw at random.
  must(base::replace_file(directory_->file("node-id"), fmt::format("{}{}", address_, ++wipes_)));
}

void SimulatedNode::act() {
  struct Action {
    const char* text;
    uint64_t weight;
    std::function<Status()> run;
  };
  const auto job = [](auto pass) {
    return [pass] {
      pass();
      return Status();
    };
  };
  if (dice_.one_in(30)) world_.busiest = dice_.below(World::NAMESPACES.size());
  const std::string name =
      World::NAMESPACES[dice_.one_in(4) ? dice_.below(World::NAMESPACES.size()) : world_.busiest];
  Engine& engine = *engine_;
  // A weight of 0 rules an action out. With nothing to repeat and no upload under way the weights
  // add up to 94; an unanswered write adds 40 and is then the likeliest draw.
  const Action actions[] = {
      {"write", 36, [&] { return write(name); }},
      {"repeat a write",
       !repeatable_            ? 0U
       : repeatable_->answered ? 4U
                               : 40U,
       [&] { return repeat_write(); }},
      {"seal", 8, [&] { return engine.seal(name); }},
      {"create", 10, [&] { return create(name); }},
      {"branch", 4, [&] { return branch(); }},
      // It would wait for the seal that is uploading.
      {"delete", uploading_ ? 0U : 3U, [&] { return remove(name); }},
      {"set a schema", 4, [&] { return set_schema(name); }},
      {"set a retention", 3, [&] { return set_retention(name); }},
      {"merge", 5, [&] { return merge_pass(engine, ClaimRenewal::None); }},
      {"flush", 6, job([&] { engine.cas()->flush_due(); })},
      {"renew", 4, job([&] { engine.renew_leases(); })},
      {"hydrate", 4, job([&] {
         engine.refresh_roots();
         engine.hydrator_pass();
       })},
      {"beat", 1, job([&] { engine.membership()->beat(); })},
      {"collect the bucket", 3, job([&] { bucket_gc_pass(engine, COLLECTION); })},
      {"collect locally", 3, job([&] { local_gc_pass(engine, COLLECTION); })},
  };
  uint64_t weights = 0;
  for (const Action& action : actions) weights += action.weight;
  uint64_t drawn = dice_.below(weights);
  const Action* action = actions;
  // Drawing 40 with nothing to repeat: 40 - 36 leaves 4 past "write", the weight 0 is stepped
  // over, and 4 is below the 8 of "seal". The draw is less than the sum, so the loop ends within
  // the array.
  for (; drawn >= action->weight; ++action) drawn -= action->weight;

  const std::string what = fmt::format("{} ({})", action->text, name);
  world_.scheduler.note(what);
  report(what, action->run());
}

void SimulatedNode::report(std::string_view what, const Status& outcome) {
  const std::string message = outcome ? "done" : outcome.error().message();
  world_.scheduler.note(fmt::format("{}: {}", what, message));
  // Injected failures are expected. Of the rest, only Internal and Storage are held against the
  // node; NotWriter, for one, is ordinary among competing nodes.
  if (outcome || message.contains(FaultyStore::INJECTED)) return;
  if (outcome.error().is<ServerError::Internal>() || outcome.error().is<ServerError::Storage>())
    record_.complain(fmt::format("{} fails to {}: {}", address_, what, message));
}

template <typename T>
Status SimulatedNode::conclude(Call& call, const Result<T>& answer) {
  // A dead store stands for a node that has crashed, so even a success counts as open: no client
  // would have got the answer.
  Outcome outcome = Outcome::Open;
  if (!store_->dead() && answer) outcome = Outcome::Done;
  if (!store_->dead() && !answer && is_refusal(call, answer.error())) outcome = Outcome::Refused;
  record_.end(call, outcome);
  if (!answer) return std::unexpected(answer.error());
  return {};
}

Status SimulatedNode::write(const std::string& name) {
  // Serves as the batch's number and, as "m10" for 10, its mutation id. The documents take the
  // numbers after it, so two of them get 11 and 12.
  const uint64_t number = world_.items_made++;
  return send({name, 1 + dice_.below(3), fmt::format("m{}", number), number});
}

Status SimulatedNode::repeat_write() { return send(*std::exchange(repeatable_, std::nullopt)); }

Status SimulatedNode::send(Batch batch) {
  Call& call = record_.begin({.kind = Kind::Write,
                              .name = batch.name,
                              .node = address_,
                              .items = numbered_ids("d", batch.size, world_.items_made),
                              .wall_ms = clock_.wall_ms(),
                              .batch = batch.number});
  // Counted before the write, in which nested actions may take numbers as well.
  world_.items_made += batch.size;
  WriteRequest request = sample_write(call.name, call.items, batch.mutation_id);
  const bool flush = dice_.one_in(2);
  request.flush = flush;
  if (dice_.one_in(4)) request.documents.front().vector = {1, 2};
  world_.scheduler.note(fmt::format("sends {} as {}, flush {}", fmt::join(call.items, ", "),
                                    batch.mutation_id, flush));
  const Result<WriteAck> ack = engine_->write(std::move(request));
  const Status concluded = conclude(call, ack);
  const bool answered = ack && !store_->dead();
  // Retries keep the time of the first attempt, since a removal after that can explain missing
  // documents.
  if (batch.begun == 0) batch.begun = call.begun;
  // Keeps the batch after its first answer, to repeat it once more, and after a failure. It is
  // dropped when a repeat is answered and an earlier attempt was too. There is one slot, so a
  // newer batch takes the place of an older one.
  if (!answered || !batch.answered) {
    batch.answered = batch.answered || answered;
    repeatable_ = batch;
  }
  if (!answered) return concluded;

  if (ack->commit_mode == CommitMode::Memory && !flush) {
    // Whether the first attempt was uploaded, no answer tells.
    call.outcome = ack->deduplicated ? Outcome::Open : Outcome::Journaled;
  }
  // The ids drawn for this attempt were not stored then; the versions name the documents of the
  // earlier one.
  if (ack->deduplicated) {
    call.items.clear();  // others look at the record while the node fetches segments
    call.items = written_before(batch, *ack);
  }
  for (size_t i = 0; i < call.items.size(); ++i)
    record_.note_version(call.items[i], ack->versions.at(i));
  return dice_.one_in(2) ? world_.read(*engine_, call.name, call.begun) : Status();
}

// Finds the documents of the earlier attempt by their versions. If the fetch fails or some are
// gone, it returns no ids, so send() notes no versions.
DocIds SimulatedNode::written_before(const Batch& batch, const WriteAck& ack) {
  const auto found = engine_->get_documents(batch.name, {}, ack.versions, {});
  if (!found) return {};
  if (!found->misses.empty()) {
    if (!record_.may_have_removed(batch.name, batch.begun))
      record_.complain(fmt::format("{} vouches for {}, of which {} documents are gone", address_,
                                   batch.mutation_id, found->misses.size()));
    return {};
  }
  DocIds ids;
  for (const FetchedDocument& document : found->documents) ids.push_back(document.doc_id);
  return ids;
}

Status SimulatedNode::create(const std::string& name) {
  Call& call = record_.begin({Kind::Create, name, address_, {ClientRecord::EXISTENCE}});
  const CommitMode mode = dice_.one_of({CommitMode::Memory, CommitMode::S3});
  return conclude(call, engine_->create_namespace(name, mode, 0));
}

Status SimulatedNode::branch() {
  // The source has a lower index than the target, so a namespace is not branched to itself or in a
  // circle: target 2 draws from 0 and 1.
  const size_t target = 1 + dice_.below(World::NAMESPACES.size() - 1);
  Call& call = record_.begin({Kind::Branch,
                              World::NAMESPACES[target],
                              address_,
                              {ClientRecord::EXISTENCE},
                              World::NAMESPACES[dice_.below(target)]});
  world_.scheduler.note(fmt::format("branches {} to {}", call.source, call.name));
  return conclude(call, engine_->branch_namespace(call.source, call.name));
}

Status SimulatedNode::remove(const std::string& name) {
  Call& call = record_.begin({Kind::Delete, name, address_});
  return conclude(call, engine_->delete_namespace(name, true));
}

Status SimulatedNode::set_schema(const std::string& name) {
  const std::string source =
      fmt::format("syntax = \"proto3\"; message Doc {{ int64 f{} = 1; }}", world_.items_made++);
  const std::string item = schema_item(must(schema::Schema::compile("schema.proto", source)));
  Call& call = record_.begin({Kind::SetSchema, name, address_, {item}});
  return conclude(call, engine_->set_schema(name, source));
}

Status SimulatedNode::set_retention(const std::string& name) {
  // Adding the number keeps retentions distinct in the record; 2^50 ms is over 35,000 years.
  const uint64_t ttl_ms = TTL_MS_MIN + world_.items_made++;
  const uint64_t lately = clock_.wall_ms() - dice_.below(60'000);
  Call& call = record_.begin({.kind = Kind::SetRetention,
                              .name = name,
                              .node = address_,
                              .items = {retention_item(ttl_ms)},
                              .wall_ms = dice_.one_of<uint64_t>({0, 0, lately, UINT64_MAX})});
  KORVEL_TRY_VOID(conclude(call, engine_->set_retention(name, ttl_ms, call.wall_ms)));
  KORVEL_TRY(left, engine_->export_page(name, "", {}));
  // A partial page, or one read as the store died, can't tell what was kept, so kept stays unset;
  // an empty set would say that nothing was.
  if (left.incomplete || store_->dead()) return {};
  call.kept.emplace();
  for (const FetchedDocument& document : left.documents) call.kept->insert(document.doc_id);
  return {};
}

}  // namespace korvel::server
