// What the units of a distributed query have answered so far: the best k of each leg, where each
// hit was found, and the documents that came along. An answer is believed only as far as it was
// asked for, so that every unit counts once.
//
// Threads: one query's own.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "coordinator/unit_outcome.h"
#include "server/fanout/members.h"
#include "server/fanout/peer_messages.h"

namespace korvel::server::fanout {

// A document that this node need not read itself.
struct ShippedDocument {
  std::string doc_id{};
  index::FieldMap fields{};
  std::string text{};

  // Takes the message apart: a hit of the tail, or a materialized document.
  template <typename Message>
  static ShippedDocument from(Message& message) {
    ShippedDocument document{.doc_id = std::move(*message.mutable_doc_id()),
                             .text = std::move(*message.mutable_text())};
    // In order, so that each is appended.
    std::map<std::string, std::string> fields;
    for (auto& [name, value] : *message.mutable_fields()) fields.emplace(name, std::move(value));
    for (auto& [name, value] : fields) document.fields.set(name, std::move(value));
    return document;
  }
};

using ShippedDocuments = std::map<index::DocVersionId, ShippedDocument>;

struct HitSource {
  coordinator::UnitDigest unit;
  std::optional<Member> member;  // that answered; none for the holder of the tail
};

class Gathered {
 public:
  explicit Gathered(uint64_t k) : k_(k) {}

  // Returns the units of `asked` that the response has no outcome for, whether it says why or not.
  std::vector<coordinator::UnitDigest> absorb_work_outcome(
      std::span<const coordinator::UnitDigest> asked, std::optional<Member> member,
      wire::ExecuteWorkResponse response);

  // The k-th best score of the text leg, once there is one.
  std::optional<double> floor() const;
  const coordinator::MergedHits& merged() const { return merged_; }
  bool has_tail() const;
  // For the `unit` of a merged hit.
  const HitSource& source(uint32_t unit) const { return sources_[unit]; }
  ShippedDocuments& documents() { return documents_; }

 private:
  void add(HitSource source, wire::UnitOutcome& outcome);
  void keep_best();

  uint64_t k_;
  coordinator::MergedHits merged_;
  std::vector<HitSource> sources_;
  ShippedDocuments documents_;
};

}  // namespace korvel::server::fanout
