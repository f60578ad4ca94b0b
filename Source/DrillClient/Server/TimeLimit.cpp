#include "DrillClient/Server/TimeLimit.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>

#include "DrillClient/Thread.h"

namespace Drill {
namespace {

using Clock = std::chrono::steady_clock;

// The largest number of concurrent attempts in a race.
constexpr std::size_t kMaxAttempts = 60;

// Returns the delay between two attempts. It is chosen so that the last attempt starts with half of the time
// left.
Clock::duration GetHeadStart(std::size_t count, Deadline deadline) {
  static constexpr std::chrono::milliseconds kShortest{5}, kLongest{250};
  const Clock::duration share = (deadline - Clock::now()) / 2 / static_cast<Clock::rep>(count);
  return std::clamp<Clock::duration>(share, kShortest, kLongest);
}

}  // namespace

void TimeLimit::check() const {
  if (isOver()) throw ConnectionFailure{ConnectionStatus::HandshakeTimeout, "No response arrived in time."};
}

void RunWithin(const TimeLimit& limit, const std::string& timeoutText, std::function<void()> call) {
  struct Progress {
    std::mutex mutex;
    std::condition_variable_any changed;
    bool isDone = false;
    std::exception_ptr error;
  };
  const auto progress = std::make_shared<Progress>();
  std::thread thread = StartThread([progress, call = std::move(call)] {
    try {
      call();
    } catch (...) {
      progress->error = std::current_exception();
    }
    const std::lock_guard lock(progress->mutex);
    progress->isDone = true;
    progress->changed.notify_one();
  });
  std::unique_lock lock(progress->mutex);
  if (!progress->changed.wait_until(lock, limit.stop.get_token(), limit.deadline,
                                    [&] { return progress->isDone; })) {
    thread.detach();
    throw ConnectionFailure{ConnectionStatus::HandshakeTimeout, timeoutText};
  }
  lock.unlock();
  thread.join();
  if (progress->error) std::rethrow_exception(progress->error);
}

RaceResult Race(std::size_t count, Deadline deadline,
                const std::function<void(std::size_t, const TimeLimit&)>& attempt) {
  const TimeLimit limit{deadline, {}};
  const Clock::duration headStart = GetHeadStart(count, deadline);
  std::mutex mutex;  // guards the variables below
  std::condition_variable changed;
  std::size_t nextPeer = 0;
  Clock::time_point nextStart = Clock::now();
  RaceResult result;
  std::vector<std::exception_ptr> exceptions;
  exceptions.reserve(count);

  // Returns the next peer to try, if there is one and there is time. The caller must hold the mutex.
  const auto takePeer = [&]() -> std::optional<std::size_t> {
    if (nextPeer == count || (nextPeer > 0 && limit.isOver())) return std::nullopt;
    // The starts follow a schedule, so that the delays of a busy machine don't add up.
    nextStart = std::min(nextStart, Clock::now()) + headStart;
    return nextPeer++;
  };
  // Tries a peer and, as long as the attempts fail, further ones.
  const auto run = [&](std::optional<std::size_t> peer) noexcept {
    while (peer) {
      // In a long list, a silent peer must make room for the later ones.
      const bool isFollowed = *peer + kMaxAttempts < count;
      const Deadline end =
          isFollowed ? std::min<Deadline>(deadline, Clock::now() + kMaxAttempts * headStart) : deadline;
      std::exception_ptr exception;
      bool isFirst = false;
      try {
        attempt(*peer, {end, limit.stop});
        // Only the first success counts, because its stop request may shut down the other attempts' sockets.
        isFirst = limit.stop.request_stop();
      } catch (...) {
        exception = std::current_exception();
      }
      const std::lock_guard lock(mutex);
      if (exception) exceptions.push_back(std::move(exception));
      if (isFirst) result.winner = peer;
      peer = takePeer();
      changed.notify_one();
    }
  };

  std::vector<std::thread> threads;
  threads.reserve(kMaxAttempts);
  std::unique_lock lock(mutex);
  std::optional<std::size_t> peer = takePeer();
  // The calling thread tries the last peer itself, so a single peer needs no extra thread.
  while (peer && nextPeer < count && threads.size() + 1 < kMaxAttempts) {
    try {
      threads.push_back(StartThread([&run, peer] { run(peer); }));
    } catch (const std::exception&) {
      break;  // There are too many threads, or there is no memory for another.
    }
    while (nextPeer < count && !limit.isOver() && Clock::now() < nextStart)
      changed.wait_until(lock, nextStart);
    peer = takePeer();
  }
  lock.unlock();
  run(peer);
  for (std::thread& thread : threads) thread.join();
  if (result.winner) return result;
  for (const std::exception_ptr& exception : exceptions) {
    try {
      std::rethrow_exception(exception);
    } catch (ConnectionFailure& failure) {
      result.failures.push_back(std::move(failure));
    }
  }
  return result;
}

}  // namespace Drill
