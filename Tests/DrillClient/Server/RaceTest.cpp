#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "DrillClient/Server/TimeLimit.h"

namespace Drill {
namespace {

// A server that registers thousands of silent peers must neither make the client start thousands of threads
// nor hide the healthy peer at the end of the list.
TEST(Race, ReachesTheEndOfALongListWithFewThreads) {
  using namespace std::chrono_literals;
  constexpr std::size_t kPeers = 300;
  std::atomic<int> running{0}, most{0};
  const auto attempt = [&](std::size_t peer, const TimeLimit& limit) {
    if (const int now = ++running; now > most) most = now;
    while (peer + 1 < kPeers && !limit.isOver()) std::this_thread::sleep_for(1ms);
    --running;
    if (peer + 1 < kPeers) limit.check();
  };
  const RaceResult race = Race(kPeers, std::chrono::steady_clock::now() + 5s, attempt);
  EXPECT_EQ(race.winner, kPeers - 1);
  EXPECT_LE(most, 60);
}

}  // namespace
}  // namespace Drill
