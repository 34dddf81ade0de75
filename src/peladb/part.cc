/*
 * Serialises the tables of a part, in the order given, into one byte string and hashes it into the
 * part's digest.
 */
#include "peladb/part.h"

#include "base/bytes.h"
#include "base/hash.h"

namespace peladb {

PartDigest part_manifest_digest(std::span<const PartTable> tables) {
  std::string bytes = "peladb/part/v1";
  korvel::base::put_be64(bytes, tables.size());
  for (const PartTable& table : tables) {
    bytes.append(table.digest.data(), table.digest.size());
    for (const uint64_t number :
         {table.max_seq, table.entries, table.klog_bytes, table.vlog_bytes}) {
      korvel::base::put_be64(bytes, number);
    }
    for (const std::string* key : {&table.smallest, &table.largest}) {
      // With the length in front, the keys "a" and "bc" cannot give the same bytes as "ab" and
      // "c".
      korvel::base::put_be64(bytes, key->size());
      bytes += *key;
    }
  }
  PartDigest digest;
  korvel::base::sha256(bytes).copy(digest.data(), digest.size());
  return digest;
}

}  // namespace peladb
