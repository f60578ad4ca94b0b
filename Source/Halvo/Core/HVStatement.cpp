/*
 * Turns SQL_ATTR_QUERY_TIMEOUT into a deadline, which StartTimeout counts afresh from the current
 * time at each call.
 */
#include "Halvo/Core/HVStatement.h"

#include <algorithm>

#include "Halvo/DataEngine/HVDataEngine.h"

namespace Kovra::Halvo {

std::unique_ptr<DSI::IDataEngine> HVStatement::CreateDataEngine() {
  return std::make_unique<HVDataEngine>(*this);
}

void HVStatement::SetProperty(std::int32_t id, Support::AttributeData value) {
  DSIStatement::SetProperty(id, std::move(value));
  // Set after the value is stored, so that StartTimeout doesn't read it too early.
  if (id == DSI::DSI_STMT_QUERY_TIMEOUT) m_hasTimeout = true;
}

void HVStatement::StartTimeout() {
  if (!m_hasTimeout) return;
  constexpr std::uint64_t kMaxSeconds = INT32_MAX;  // keeps the deadline within the clock's range
  const std::uint64_t seconds = Get(DSI::DSI_STMT_QUERY_TIMEOUT);
  // Zero means no timeout, so it clears an earlier deadline.
  m_deadline = seconds == 0
                   ? kNoDeadline
                   : std::chrono::steady_clock::now() + std::chrono::seconds(std::min(seconds, kMaxSeconds));
}

}  // namespace Kovra::Halvo
