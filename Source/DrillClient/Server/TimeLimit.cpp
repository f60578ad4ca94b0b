#include "DrillClient/Server/TimeLimit.h"

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <mutex>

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
  std::mutex mutex;  // guards `result` and `exceptions`
  std::condition_variable finished;
  RaceResult result;
  std::vector<std::exception_ptr> exceptions;
  exceptions.reserve(count);
  const auto run = [&](std::size_t peer) noexcept {
    std::exception_ptr exception;
    bool isFirst = false;
    try {
      attempt(peer, limit);
      // Only the first success counts, because its stop request may shut down the other attempts' sockets.
      isFirst = limit.stop.request_stop();
    } catch (...) {
      exception = std::current_exception();
    }
    const std::lock_guard lock(mutex);
    if (exception) exceptions.push_back(std::move(exception));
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
    const std::size_t failed = exceptions.size();
    nextStart = std::min(nextStart, Clock::now()) + headStart;
    try {
      threads.push_back(StartThread([&run, peer] { run(peer); }));
    } catch (const std::exception&) {
      break;  // There are too many threads, or there is no memory for another.
    }
    finished.wait_until(lock, nextStart, [&] { return result.winner || exceptions.size() > failed; });
  }
  if (threads.empty() || !limit.isOver()) run(peer);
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
