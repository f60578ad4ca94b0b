#include "DriverSupport/Core/DSCommonDriver.h"

#include "DriverSupport/Core/DSCommonConnection.h"

namespace Kovra::DriverSupport {
namespace {

class DSODBCSemantics : public DSI::ODBCSemantics {
 public:
  bool IgnoresTransactions(DSI::IConnection& connection) override {
    return static_cast<DSCommonConnection&>(connection).IsIgnoringTransactions();
  }
};

}  // namespace

std::unique_ptr<DSI::ODBCSemantics> DSCommonDriver::CreateODBCSemantics() {
  return std::make_unique<DSODBCSemantics>();
}

}  // namespace Kovra::DriverSupport
