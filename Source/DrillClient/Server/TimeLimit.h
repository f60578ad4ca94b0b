#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <vector>

#include "DrillClient/Backend.h"

namespace Drill {

using Deadline = std::chrono::steady_clock::time_point;

/// Ends the waits of a connection attempt: at the deadline, or earlier when a stop is requested.
struct TimeLimit {
  Deadline deadline;
  mutable std::stop_source stop;

  bool isOver() const { return stop.stop_requested() || std::chrono::steady_clock::now() >= deadline; }
  /// Throws a ConnectionFailure with the status HandshakeTimeout if the time is over.
  void check() const;
};

/// Runs a blocking call that has no time-out of its own on another thread, and passes its exceptions on. If
/// the time is over first, this throws a time-out with the given text and leaves the thread running, so
/// `call` must own everything that it uses.
void RunWithin(const TimeLimit& limit, const std::string& timeoutText, std::function<void()> call);

struct RaceResult {
  std::optional<std::size_t> winner;
  std::vector<ConnectionFailure> failures;
};

/// Calls `attempt` for the peers 0 to count - 1 until a call returns without an exception. Each peer gets a
/// short head start before the next is tried concurrently, so a slow peer has the time until the deadline and
/// a silent one doesn't use it up. An attempt can end the race by requesting a stop. There must be at least
/// one peer. All attempts have ended when this function returns.
RaceResult Race(std::size_t count, Deadline deadline,
                const std::function<void(std::size_t peer, const TimeLimit&)>& attempt);

}  // namespace Drill
