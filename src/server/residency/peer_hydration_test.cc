/*
 * Checks that BundleFetcher gives up on a silent peer after its short first wait, and asks it
 * again only when the pause is over.
 */
#include "server/residency/peer_hydration.h"

#include <gtest/gtest.h>

#include "server/testing/silent_peer.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

// On a slow machine a connection comes long after its caller has left.
constexpr int PATIENCE_MS = 60'000;

TEST(BundleFetcher, ASilentPeerIsWaitedForBrieflyAndThenLeftAlone) {
  BundleBudget budget(1, 1);
  for (const auto pause : {1h, 0h}) {
    SilentPeer peer;
    BundleFetcher fetcher(budget, {.first_sign = 50ms, .patience = 1h, .pause = pause});
    const auto failure = [&] {
      const auto outcome = fetcher.fetch_bundle("http://" + peer.address(), {});
      return std::get<BundleFetcher::Failed>(outcome).message;
    };
    const std::string silence = failure();
    EXPECT_TRUE(silence.ends_with(": timeout")) << silence;
    ASSERT_TRUE(peer.is_asked(PATIENCE_MS));
    peer.hang_up();
    // Both pauses give the same message; what differs is whether the peer hears of the second
    // call. Under the 1h pause it must not, and the check looks without waiting.
    EXPECT_EQ(failure(), silence);
    const bool is_due = pause == 0h;
    EXPECT_EQ(peer.is_asked(is_due ? PATIENCE_MS : 0), is_due);
  }
}

}  // namespace
}  // namespace korvel::server
