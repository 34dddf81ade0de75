/*
 * Turns a root pointer into its stored bytes and back. Nothing separates the fields, so encode and
 * decode must go through them in the same order. A root written here takes 150 bytes: 1 for the
 * version, 8, 1 and 8 for the numbers, four digests of 32, and 4 for the analyzer version.
 */
#include "manifest/root_pointer.h"

#include <fmt/format.h>

#include "base/bytes.h"
#include "base/hash.h"

namespace korvel::manifest {
namespace {

constexpr uint8_t VERSION = 3;

bool read_digest(base::ByteReader& reader, base::ContentDigest& out) {
  std::string_view raw;
  if (!reader.read_bytes(base::ContentDigest::SIZE, raw)) return false;
  // The dereference relies on read_bytes having given exactly SIZE bytes.
  out = *base::ContentDigest::from_bytes(raw);
  return true;
}

}  // namespace

std::string RootPointer::encode() const {
  std::string out;
  base::put_u8(out, VERSION);
  base::put_le64(out, incarnation);
  base::put_u8(out, commit_mode);
  base::put_le64(out, retention_ttl_ms);
  for (const base::ContentDigest* digest : {&stats, &schema, &ancestry, &segments_root})
    out += digest->view();
  base::put_le32(out, analyzer_version);
  return out;
}

Result<RootPointer> RootPointer::decode(std::string_view bytes) {
  base::ByteReader reader(bytes);
  uint8_t version = 0;
  if (!reader.read_u8(version)) return corrupt("truncated manifest node");
  // Versions 1 to 3 are read with one layout. The number isn't kept: encode writes 3 again.
  if (version < 1 || version > VERSION)
    return corrupt(fmt::format("unknown manifest-root version {}", version));
  RootPointer root;
  if (!reader.read_le64(root.incarnation) || !reader.read_u8(root.commit_mode) ||
      !reader.read_le64(root.retention_ttl_ms) || !read_digest(reader, root.stats) ||
      !read_digest(reader, root.schema) || !read_digest(reader, root.ancestry) ||
      !read_digest(reader, root.segments_root))
    return corrupt("truncated manifest node");
  if (reader.at_end()) return root;  // written before analyzers had versions
  // One to three bytes left are a number cut short; more than four fail the next test.
  if (!reader.read_le32(root.analyzer_version)) return corrupt("truncated manifest node");
  if (!reader.at_end()) return corrupt("trailing manifest-root bytes");
  return root;
}

base::ContentDigest RootPointer::digest() const { return base::blake3(encode()); }

std::vector<RootPointer::ObjectRef> RootPointer::object_refs() const {
  using Kind = ObjectRef::Kind;
  std::vector<ObjectRef> refs;
  for (const ObjectRef& ref : {ObjectRef{Kind::Stats, stats}, ObjectRef{Kind::Schema, schema},
                               ObjectRef{Kind::Ancestry, ancestry}}) {
    // Without this, a root that has no ancestry would name an object that doesn't exist.
    if (ref.digest != base::ContentDigest{}) refs.push_back(ref);
  }
  return refs;
}

}  // namespace korvel::manifest
