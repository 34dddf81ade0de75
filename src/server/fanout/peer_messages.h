// The messages between the nodes of a query, the meaning of their numbers, and how both sides name
// units and documents in them.
#pragma once

#include <cstdint>
#include <string>

#include "coordinator/unit_digest.h"
#include "index/stored_document.h"
#include "korvel/internal/v1/query_exec_service.pb.h"

namespace korvel::server::wire {

using internal::v1::DocRef;
using internal::v1::ExecuteWorkRequest;
using internal::v1::ExecuteWorkResponse;
using internal::v1::MaterializedDoc;
using internal::v1::MaterializeDocsRequest;
using internal::v1::MaterializeDocsResponse;
using internal::v1::ResolveStatsRequest;
using internal::v1::ResolveStatsResponse;
using internal::v1::SegmentStatsEntry;
using internal::v1::UnitOutcome;
using internal::v1::WireChannelHit;
using internal::v1::WireHit;
using internal::v1::WirePlan;
using internal::v1::WireStats;

// No coordinator takes a larger answer of any kind.
inline constexpr size_t PEER_ANSWER_BYTES_MAX = size_t{32} << 20;

// The refusals of ExecuteWork.
inline constexpr int32_t WORK_NOT_WRITER_TAIL = 2;
inline constexpr int32_t WORK_UNKNOWN_NAMESPACE = 3;
// That of ResolveStats and MaterializeDocs.
inline constexpr int32_t PEER_UNKNOWN_NAMESPACE = 1;

inline std::string unit_bytes(const coordinator::UnitDigest& unit) {
  return unit.is_tail() ? std::string() : std::string(unit.segment->view());
}

template <typename Message>
index::DocVersionId identity_of(const Message& message) {
  return {message.id_region(), message.id_position()};
}

template <typename Message>
void set_identity(Message& message, const index::DocVersionId& identity) {
  message.set_id_region(identity.region_id);
  message.set_id_position(identity.log_position);
}

}  // namespace korvel::server::wire
