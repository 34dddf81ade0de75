// One write call and its answer.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "index/stored_document.h"
#include "server/common/commit_mode.h"

namespace korvel::server {

struct NewDocument {
  std::string doc_id;
  std::string text{};
  std::vector<std::pair<std::string, std::string>> fields{};  // in any order, each name once
  std::vector<float> vector{};                                // empty: none
};

struct WriteRequest {
  std::string namespace_name;
  std::vector<NewDocument> documents{};
  std::string mutation_id{};  // empty: none
  // With a bucket, answer only once the documents are in it; and seal on this thread if it is due.
  bool flush = false;
};

struct WriteAck {
  std::vector<index::DocVersionId> versions;  // one a document, in their order
  uint32_t count = 0;
  bool deduplicated = false;  // the answer that the mutation id got before
  bool seal_triggered = false;
  CommitMode commit_mode = CommitMode::Memory;
};

}  // namespace korvel::server
