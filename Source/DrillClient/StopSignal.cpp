/*
 * Tells a request's thread when to end: isSet tests for cancellation and timeout, and check turns
 * the result into an error, with cancellation first if both apply.
 */
#include "DrillClient/StopSignal.h"

#include <thread>

#include "DrillClient/DrillClient.h"

namespace Drill {

bool StopSignal::isSet() const {
  // One load serves both tests. Otherwise, removeTimeout() could set 0 between them, and 0 would
  // count as elapsed.
  const std::chrono::seconds timeout = m_timeout;
  return m_canceled.stop_requested() ||
         (timeout.count() > 0 && std::chrono::steady_clock::now() - m_start >= timeout);
}

void StopSignal::check() const {
  if (!isSet()) return;
  if (m_canceled.stop_requested()) throw DrillClientError{QRY_CANCELED, "The query was canceled."};
  throw DrillClientError{
      QRY_TIMEOUT, "The server sent no response for " + std::to_string(m_timeout.load().count()) + " s."};
}

void StopSignal::sleep(std::chrono::milliseconds duration) const {
  const auto end = std::chrono::steady_clock::now() + duration;
  // Short steps let a cancellation end the sleep early.
  while (std::chrono::steady_clock::now() < end && !isSet())
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  check();
}

}  // namespace Drill
