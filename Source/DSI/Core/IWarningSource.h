#pragma once

#include "Support/IWarningListener.h"

namespace Kovra::Support {
class IMessageSource;
}

namespace Kovra::DSI {

using Support::IWarningListener;

// The base of a data source's environments, connections and statements, through which they post warnings. The
// ODBC layer registers the listener right after it creates the object, and the listener outlives the object.
// Registering is not synchronized with posting.
class IWarningSource {
 public:
  virtual ~IWarningSource() = default;

  // Returns the driver's message source, which lives as long as the driver.
  virtual Support::IMessageSource& GetMessageSource() = 0;

  IWarningListener* GetWarningListener() const { return m_warningListener; }
  void RegisterWarningListener(IWarningListener* listener) { m_warningListener = listener; }
  // Passes the warning to the listener, or drops it if no listener is registered.
  void PostWarning(const Support::ErrorException& warning) {
    if (m_warningListener) m_warningListener->PostWarning(warning);
  }

 private:
  IWarningListener* m_warningListener = nullptr;
};

}  // namespace Kovra::DSI
