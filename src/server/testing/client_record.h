// What the clients of a simulation have asked for and were answered, and so what a namespace must,
// may and must not hold. Calls overlap, and one that failed may have had its effect.
//
// All that a call puts into a namespace is an item, named by a text that no other call uses: a
// document by its id, a schema by its digest, a retention by its length. Only EXISTENCE recurs.
//
// Threads: the scheduler's actors.
#pragma once

#include <cstdint>
#include <deque>
#include <limits>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "index/stored_document.h"

namespace korvel::server {

// Counts the beginnings and ends of calls.
using Moment = uint64_t;

struct Call {
  enum class Kind { Create, Branch, Delete, Write, SetSchema, SetRetention };
  enum class Outcome {
    Open,       // it runs, or has failed in a way that tells nothing
    Refused,    // it has added and removed nothing
    Journaled,  // a write that only its node is sure to have
    Done,
  };

  Kind kind;
  std::string name;
  std::string node;
  std::vector<std::string> items{};
  std::string source{};  // of a branch; no chain of branches leads back to where it began
  // A write's documents are stamped no earlier than this; retention drops none that is as late.
  uint64_t wall_ms = 0;
  // Not 0 for a write that repeats others, or is repeated: one of them at most may be there.
  uint64_t batch = 0;
  // Of a retention that is done: the documents that its node showed at once after it.
  std::optional<std::set<std::string>> kept{};

  Moment begun = 0;
  Moment ended = std::numeric_limits<Moment>::max();
  Outcome outcome = Outcome::Open;
};

// What a node has shown of a namespace, of which it has learnt all that was done before `begun`.
struct Reading {
  std::string name;
  std::string node;
  Moment begun;
  std::vector<std::string> items{};
};

class ClientRecord {
 public:
  static constexpr const char* EXISTENCE = "the namespace";

  Moment now() { return ++moment_; }

  // The result stays valid.
  Call& begin(Call call);
  void end(Call& call, Call::Outcome outcome);
  // From an answer or an export.
  void note_version(const std::string& doc_id, const index::DocVersionId& version);

  // The promise has exceptions that no answer shows. After these two, journaled writes may be lost.
  void note_lease_holder(const std::string& name, const std::string& node);
  void note_wiped(const std::string& node);
  // And a document whose upload has landed after its tenure may outlive a delete.
  void note_stray(const std::string& doc_id) { strays_.insert(doc_id); }

  // Whether a delete or a retention may have taken documents out of it since then.
  bool may_have_removed(const std::string& name, Moment since) const;

  void check(const Reading& reading);
  void complain(std::string complaint) { complaints_.push_back(std::move(complaint)); }
  const std::vector<std::string>& complaints() const { return complaints_; }
  // How often a reading was found to hold a document that it had to.
  uint64_t promises_checked() const { return promises_checked_; }

 private:
  // A namespace as it was at some moment from `begun` to `ended`.
  struct Look {
    const std::string& name;
    Moment begun;
    Moment ended;
    bool exists = true;
    std::string_view node{};
  };

  bool is_written_once(const Call& attempt, const Call& other) const;
  bool must_hold(const Look& look, const std::string& item) const;
  bool may_hold(const Look& look, const std::string& item) const;
  // Of an item that `arrival` has brought.
  bool may_be_gone(const Look& look, const std::string& item, const Call& arrival) const;
  bool is_gone(const Look& look, const std::string& item, const Call& arrival) const;
  bool may_be_dropped(const std::string& item, const Call& retention) const;
  bool is_dropped(const std::string& item, const Call& arrival, const Call& retention) const;
  bool may_be_created_after(const Look& look, Moment moment) const;
  bool is_kept_by_node(const Look& look, const Call& write) const;
  const std::deque<Call>& calls_to(const std::string& name) const;

  Moment moment_ = 0;
  std::map<std::string, std::deque<Call>> calls_;  // by namespace
  std::map<std::string, const Call*> origins_;     // by item
  std::map<std::string, index::DocVersionId> versions_;
  // By the namespace that they were written to, and version.
  std::map<std::pair<std::string, index::DocVersionId>, std::string> doc_ids_;
  std::map<std::string, std::map<std::string, Moment>> leases_taken_;  // by namespace and node
  std::map<std::string, Moment> wiped_;                                // by node
  std::set<std::string> strays_;
  std::vector<std::string> complaints_;
  uint64_t promises_checked_ = 0;
};

}  // namespace korvel::server
