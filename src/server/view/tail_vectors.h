// The vectors of unsealed documents, for the tail's exact index and for a seal.
#pragma once

#include <cstdint>
#include <optional>

#include "base/assert.h"
#include "server/common/tail_record.h"
#include "vector/space/vector_record.h"

namespace korvel::server {

// `docs` is a range of pointers to documents of one tail. Empty if none of them has a vector.
template <typename Docs>
vector::VectorSet vectors_of(const Docs& docs) {
  vector::VectorSet vectors(0);
  for (const auto& doc : docs) {
    if (doc->vector.empty()) continue;
    if (vectors.size() == 0) vectors = vector::VectorSet(static_cast<uint32_t>(doc->vector.size()));
    const bool fits = vectors.append({doc->identity, std::nullopt}, doc->vector).has_value();
    KORVEL_ASSERT(fits, "the vectors of a tail differ in their dimension");
  }
  return vectors;
}

}  // namespace korvel::server
