#include "Halvo/Core/HVStatement.h"

#include "DSI/IDataEngine.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {

std::unique_ptr<DSI::IDataEngine> HVStatement::CreateDataEngine() {
  KOVRA_THROW(Support::ErrorException(Support::DIAG_OPTL_FEAT_NOT_IMPLD, Support::COMPONENT_DSI,
                                      u"FuncNotSupported"));
}

}  // namespace Kovra::Halvo
