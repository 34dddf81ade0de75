/*
 * Checks, under random operations, that the stored manifest and the installed views always say the
 * same. One helper builds the expected entries from the live views and another loads the stored
 * ones. The test compares the two after every step, whether the operation succeeded or was
 * refused.
 */
#include "server/state/publisher.h"

#include <random>

#include <gtest/gtest.h>

#include "server/testing/engine_fixture.h"
#include "storage/database/metadata_batch.h"

namespace korvel::server {
namespace {

std::vector<storage::ManifestNamespace> listed(Engine& engine) {
  std::vector<storage::ManifestNamespace> namespaces;
  // Builds entries directly from the views, without the publisher's cached ones, so that an
  // outdated cache entry shows up as a difference.
  for (const SharedView& view : must(engine.list_namespaces())) {
    auto& entry = namespaces.emplace_back(view->name, view->next_position);
    for (const SealedSegment& segment : view->sealed()) entry.segments.push_back(segment.record);
  }
  return namespaces;
}

storage::RegionManifest stored(Engine& engine) {
  return must(storage::region_manifest::load(engine.storage(), NODE_REGION)).value();
}

// Somebody else's checkpoint, which is ahead of the node: it refuses the next one.
void overtake(Engine& engine) {
  storage::RegionManifest manifest = stored(engine);
  ++manifest.checkpoint_generation;
  storage::MetaBatch batch{.fill_in_dedup_root = true};
  batch.manifest.emplace(NODE_REGION, std::move(manifest));
  must(storage::commit_meta_batch(engine.storage(), batch));
}

// Namespaces come again under the same names, and checkpoints fail now and then.
TEST(Publisher, TheStoredManifestListsWhatTheViewsHold) {
  const uint32_t seed = std::random_device()();
  // Prints the seed with a failure, so that the run can be repeated.
  SCOPED_TRACE(seed);
  std::mt19937 random(seed);
  TestEngine node({.seal_threshold = 3});
  node.create("ns0");
  for (int step = 0; step < 150; ++step) {
    // Three names for 150 steps, so that deletions and creations often meet the same name.
    const std::string name = "ns" + std::to_string(random() % 3);
    if (random() % 8 == 0) overtake(*node);
    switch (random() % 8) {
      case 0:
        (void)node->delete_namespace(name, true);
        break;
      case 1:
        (void)node->set_retention(name, 0, random() % 2 == 0 ? UINT64_MAX : 0);
        break;
      case 2:
        (void)node->create_namespace(name, std::nullopt, 0);
        break;
      default:
        (void)node->write(sample_write(name, numbered_ids("d", 1 + random() % 4)));
    }
    // Only the namespaces are compared, since overtake() moves the generation on purpose.
    ASSERT_EQ(stored(*node).namespaces, listed(*node)) << step;
    if (random() % 30 == 0) node.restart();
  }
}

}  // namespace
}  // namespace korvel::server
