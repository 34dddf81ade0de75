#include "server/residency/peer_hydration.h"

#include <gtest/gtest.h>

#include "server/testing/silent_peer.h"

namespace korvel::server {
namespace {

using namespace std::chrono_literals;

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
    peer.die();
    // Whoever asks now is refused, but on a slow machine that can take longer than the first sign.
    bool is_asked_again = false;
    for (int tries = 0; tries < 200 && !is_asked_again; ++tries)
      is_asked_again = failure() != silence;
    EXPECT_EQ(is_asked_again, pause == 0h);
  }
}

}  // namespace
}  // namespace korvel::server
