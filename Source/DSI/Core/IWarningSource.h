#pragma once

#include "Support/IWarningListener.h"

namespace Kovra::Support {
class IMessageSource;
}

namespace Kovra::DSI {

using Support::IWarningListener;

// What environments, connections and statements of a data source have in common: a listener, which the ODBC
// layer registers right after it created the object and which outlives it.
class IWarningSource {
 public:
  virtual ~IWarningSource() = default;

  // Belongs to the driver and lives as long.
  virtual Support::IMessageSource& GetMessageSource() = 0;

  IWarningListener* GetWarningListener() const { return m_warningListener; }
  void RegisterWarningListener(IWarningListener* listener) { m_warningListener = listener; }
  void PostWarning(const Support::ErrorException& warning) {
    if (m_warningListener) m_warningListener->PostWarning(warning);
  }

 private:
  IWarningListener* m_warningListener = nullptr;
};

}  // namespace Kovra::DSI
