/*
 * Judges what a simulated node shows of a namespace by the calls that clients made, chiefly by the
 * order in which these began and ended. begin and end stamp each call from one counter, and check
 * turns a reading into a look whose span is compared with those of the calls. An item is wrong if
 * no call can have left it there, and missing if a call surely brought it and nothing can have
 * taken it away. Between these bounds a reading passes, since overlapping and failed calls leave
 * the result open. Findings are gathered as complaints.
 */
#include "server/testing/client_record.h"

#include <algorithm>

#include <fmt/core.h>

namespace korvel::server {
namespace {

using Kind = Call::Kind;
using Outcome = Call::Outcome;

bool brings(const Call& call, const std::string& item) {
  return std::ranges::find(call.items, item) != call.items.end();
}

// A namespace has one schema and one retention.
bool replaces(const Call& call, const Call& origin) {
  return call.kind == origin.kind &&
         (call.kind == Kind::SetSchema || call.kind == Kind::SetRetention);
}

// A running call has the largest moment as its end, so it may act at any time after its beginning.
// A call from 4 to 7 may act between 6 and 9, since 7 > 6 and 4 < 9, but one from 4 to 5 may not.
bool may_act_between(const Call& call, Moment begun, Moment ended) {
  return call.outcome != Outcome::Refused && call.ended > begun && call.begun < ended;
}

}  // namespace

Call& ClientRecord::begin(Call call) {
  call.begun = now();
  std::deque<Call>& calls = calls_[call.name];
  // A deque that grows at its end leaves references to its elements valid, and both origins_ and
  // the callers of begin hold such references. If an item recurs, its first origin stays.
  Call& kept = calls.emplace_back(std::move(call));
  for (const std::string& item : kept.items) origins_.emplace(item, &kept);
  return kept;
}

void ClientRecord::end(Call& call, Outcome outcome) {
  call.ended = now();
  call.outcome = outcome;
}

void ClientRecord::note_version(const std::string& doc_id, const index::DocVersionId& version) {
  if (versions_.emplace(doc_id, version).first->second != version)
    complain(doc_id + " has two versions");
  // The key has the namespace of the original write, so a version met in a branch is still
  // compared with those of its source. An id that no call has brought makes at() throw.
  const std::string& named =
      doc_ids_.emplace(std::pair(origins_.at(doc_id)->name, version), doc_id).first->second;
  if (named != doc_id) complain(fmt::format("{} and {} have one version", named, doc_id));
}

void ClientRecord::note_lease_holder(const std::string& name, const std::string& node) {
  leases_taken_[name][node] = now();
}

void ClientRecord::note_wiped(const std::string& node) { wiped_[node] = now(); }

bool ClientRecord::may_have_removed(const std::string& name, Moment since) const {
  return std::ranges::any_of(calls_to(name), [&](const Call& call) {
    return (call.kind == Kind::Delete || call.kind == Kind::SetRetention) && call.ended > since;
  });
}

void ClientRecord::check(const Reading& reading) {
  const auto complain_of = [&](const std::string& item, std::string_view what) {
    complain(fmt::format("{} {} {}, as {} shows it", item, what, reading.name, reading.node));
  };
  std::set<std::string> shown;
  for (const std::string& item : reading.items)
    if (!shown.insert(item).second) complain_of(item, "is twice in");

  std::map<uint64_t, const Call*> attempts;
  for (const std::string& item : shown) {
    const auto origin = origins_.find(item);
    if (origin == origins_.end() || origin->second->batch == 0 || strays_.contains(item)) continue;
    const Call& attempt = *origin->second;
    // The first attempt found stands for the batch. Further documents of the same call pass, and
    // one of another call is a repeat.
    const Call& other = *attempts.emplace(attempt.batch, &attempt).first->second;
    if (&other != &attempt && is_written_once(attempt, other))
      complain_of(item, "repeats what is in");
  }

  const Look look{reading.name, reading.begun, now(), shown.contains(EXISTENCE), reading.node};
  for (const std::string& item : shown)
    if (!origins_.contains(item) || !may_hold(look, item)) complain_of(item, "must not be in");
  for (const auto& [item, origin] : origins_) {
    if (!must_hold(look, item)) continue;
    if (!shown.contains(item)) complain_of(item, "is missing in");
    promises_checked_ += origin->kind == Kind::Write;
  }
}

// A delete makes nodes forget mutation ids as soon as its tombstone is there, even if it fails
// then.
bool ClientRecord::is_written_once(const Call& attempt, const Call& other) const {
  // Attempts at 2 to 3 and 8 to 9 span 2 to 9, so a delete from 5 to 6 excuses the repeat,
  // whatever its outcome.
  const Moment begun = std::min(attempt.begun, other.begun);
  const Moment ended = std::max(attempt.ended, other.ended);
  return std::ranges::none_of(calls_to(attempt.name), [&](const Call& call) {
    return call.kind == Kind::Delete && call.ended > begun && call.begun < ended;
  });
}

bool ClientRecord::must_hold(const Look& look, const std::string& item) const {
  return std::ranges::any_of(calls_to(look.name), [&](const Call& call) {
    // The comparison relies on the order of Outcome, where Open and Refused come before Journaled.
    if (call.ended > look.begun || call.outcome < Outcome::Journaled) return false;
    const bool arrived =
        brings(call, item) ||
        (call.kind == Kind::Branch && must_hold({call.source, call.begun, call.ended}, item));
    // The look at a branch's source names no node, so a write that is only journaled there is not
    // counted on.
    return arrived && (call.outcome == Outcome::Done || is_kept_by_node(look, call)) &&
           !may_be_gone(look, item, call);
  });
}

bool ClientRecord::may_hold(const Look& look, const std::string& item) const {
  return std::ranges::any_of(calls_to(look.name), [&](const Call& call) {
    if (!may_act_between(call, 0, look.ended)) return false;
    if (brings(call, item)) return strays_.contains(item) || !is_gone(look, item, call);
    return call.kind == Kind::Branch && may_hold({call.source, call.begun, call.ended}, item) &&
           !is_gone(look, item, call);
  });
}

// Errs towards yes, because must_hold may demand only what is certain. A namespace that exists,
// and cannot have been created again since a delete began, shows that this delete took nothing.
bool ClientRecord::may_be_gone(const Look& look, const std::string& item,
                               const Call& arrival) const {
  const Call& origin = *origins_.at(item);
  return std::ranges::any_of(calls_to(look.name), [&](const Call& call) {
    if (call.kind == Kind::SetRetention && origin.kind == Kind::Write)
      return may_act_between(call, origin.begun, look.ended) && may_be_dropped(item, call);
    if (&call == &arrival || !may_act_between(call, arrival.begun, look.ended)) return false;
    // A delete takes all or nothing.
    if (call.kind == Kind::Delete) return !look.exists || may_be_created_after(look, call.begun);
    return replaces(call, origin);
  });
}

bool ClientRecord::is_gone(const Look& look, const std::string& item, const Call& arrival) const {
  return std::ranges::any_of(calls_to(look.name), [&](const Call& call) {
    // Both comparisons are strict, so overlap proves nothing. With an arrival from 1 to 2 and a
    // look from 5, a delete from 3 to 4 has surely removed the item, but one from 3 to 6 has not.
    return call.outcome == Outcome::Done && call.begun > arrival.ended && call.ended < look.begun &&
           (call.kind == Kind::Delete || replaces(call, *origins_.at(item)) ||
            is_dropped(item, arrival, call));
  });
}

bool ClientRecord::may_be_dropped(const std::string& item, const Call& retention) const {
  if (retention.kept && retention.kept->contains(item)) return false;
  // A write stamped 1000 may fall to a retention at 1500, but not to one at 1000 or 900.
  return origins_.at(item)->wall_ms < retention.wall_ms;
}

// Its node has known of all that was sure to have arrived.
bool ClientRecord::is_dropped(const std::string& item, const Call& arrival,
                              const Call& retention) const {
  return origins_.at(item)->kind == Kind::Write && arrival.outcome == Outcome::Done &&
         retention.kept && !retention.kept->contains(item);
}

bool ClientRecord::may_be_created_after(const Look& look, Moment moment) const {
  return std::ranges::any_of(calls_to(look.name), [&](const Call& call) {
    return brings(call, EXISTENCE) && may_act_between(call, moment, look.ended);
  });
}

bool ClientRecord::is_kept_by_node(const Look& look, const Call& write) const {
  const auto wiped = wiped_.find(write.node);
  if (look.node != write.node || (wiped != wiped_.end() && wiped->second > write.begun))
    return false;
  // Only the latest lease of each node is kept, which is enough to tell whether another node took
  // over after the write began. A lease must have been noted for this namespace, or at() throws.
  for (const auto& [node, moment] : leases_taken_.at(look.name))
    if (node != write.node && moment > write.begun) return false;
  // Even a delete that was refused may have got as far as its tombstone.
  return std::ranges::none_of(calls_to(look.name), [&](const Call& call) {
    return call.kind == Kind::Delete && call.ended > write.begun;
  });
}

const std::deque<Call>& ClientRecord::calls_to(const std::string& name) const {
  static const std::deque<Call> none;
  const auto found = calls_.find(name);
  return found == calls_.end() ? none : found->second;
}

}  // namespace korvel::server
