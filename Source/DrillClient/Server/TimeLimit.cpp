#include "DrillClient/Server/TimeLimit.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>
#include <system_error>

#include "DrillClient/Thread.h"

namespace Drill {
namespace {

using Clock = std::chrono::steady_clock;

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
  std::mutex mutex;  // guards `result`
  std::condition_variable finished;
  RaceResult result;
  result.failures.reserve(count);
  const auto run = [&](std::size_t peer) {
    std::optional<ConnectionFailure> failure;
    bool isFirst = false;
    try {
      attempt(peer, limit);
      // Only the first success counts, because its stop request may shut down the other attempts' sockets.
      isFirst = limit.stop.request_stop();
    } catch (ConnectionFailure& thrown) {
      failure = std::move(thrown);
    } catch (const std::exception& error) {
      failure = {ConnectionStatus::Failure, error.what()};
    }
    const std::lock_guard lock(mutex);
    if (failure) result.failures.push_back(std::move(*failure));
    if (isFirst) result.winner = peer;
    finished.notify_one();
  };

  const Clock::duration headStart = GetHeadStart(count, deadline);
  // The starts follow a schedule, so that the delays of a busy machine don't add up.
  Clock::time_point nextStart = Clock::now();
  std::vector<std::thread> threads;
  threads.reserve(count);
  // The calling thread tries the last peer itself, so a single peer needs no extra thread.
  std::size_t peer = 0;
  for (; peer + 1 < count && !limit.isOver(); ++peer) {
    std::unique_lock lock(mutex);
    const std::size_t failed = result.failures.size();
    nextStart = std::min(nextStart, Clock::now()) + headStart;
    try {
      threads.push_back(StartThread([&run, peer] { run(peer); }));
    } catch (const std::system_error&) {
      break;
    }
    finished.wait_until(lock, nextStart, [&] { return result.winner || result.failures.size() > failed; });
  }
  if (threads.empty() || !limit.isOver()) run(peer);
  for (std::thread& thread : threads) thread.join();
  return result;
}

}  // namespace Drill
