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

/// Limits the waits of a connection attempt: they end at the deadline, or earlier if a stop is requested.
/// Copies share the stop state.
struct TimeLimit {
  Deadline deadline;
  mutable std::stop_source stop;

  bool isOver() const { return stop.stop_requested() || std::chrono::steady_clock::now() >= deadline; }
  /// Throws a ConnectionFailure with the status HandshakeTimeout if the limit has been reached.
  void check() const;
};

/// Runs a blocking call that has no timeout of its own on another thread, and rethrows its exceptions. If the
/// limit is reached first, throws a ConnectionFailure with `timeoutText` and leaves the thread running, so
/// `call` must own everything that it uses.
void RunWithin(const TimeLimit& limit, const std::string& timeoutText, std::function<void()> call);

struct RaceResult {
  std::optional<std::size_t> winner;
  std::vector<ConnectionFailure> failures;  ///< empty if there is a winner
};

/// Calls `attempt` for the peers 0 to count - 1 until one call returns without an exception. Each attempt
/// gets a short head start before the next one starts concurrently. A slow peer can thus use all the time
/// until the deadline, and a silent peer doesn't block the others. At most 60 attempts run at once. If there
/// are more peers, an attempt ends early to make room for the later ones. An attempt can end the race by
/// requesting a stop. `count` must be at least 1. All attempts have ended when this function returns. If none
/// succeeded and one threw anything but a ConnectionFailure, this function rethrows that exception.
RaceResult Race(std::size_t count, Deadline deadline,
                const std::function<void(std::size_t peer, const TimeLimit&)>& attempt);

}  // namespace Drill
