/*
 * Two workers held at a latch and a depth of 1 leave room for three names, so a repeated name and
 * a fourth are refused.
 */
#include "server/state/sealer.h"

#include <latch>
#include <thread>

#include <gtest/gtest.h>

#include "server/testing/must.h"

namespace korvel::server {
namespace {

TEST(Sealer, HoldsEachNamespaceOnceAndNoMoreThanItsWorkersAndItsDepth) {
  std::latch released(1);
  const auto sealer = must(Sealer::start(2, 1, [&](const std::string&) { released.wait(); }));
  EXPECT_TRUE(sealer->enqueue_seal("a"));
  EXPECT_FALSE(sealer->enqueue_seal("a"));
  EXPECT_TRUE(sealer->enqueue_seal("b"));
  EXPECT_TRUE(sealer->enqueue_seal("c"));
  EXPECT_FALSE(sealer->enqueue_seal("d"));

  // "a" is accepted again only once its worker has removed it, hence the loop.
  released.count_down();
  while (!sealer->enqueue_seal("a")) std::this_thread::yield();
}

}  // namespace
}  // namespace korvel::server
