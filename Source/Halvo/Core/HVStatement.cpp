#include "Halvo/Core/HVStatement.h"

#include "Halvo/DataEngine/HVDataEngine.h"

namespace Kovra::Halvo {

std::unique_ptr<DSI::IDataEngine> HVStatement::CreateDataEngine() {
  return std::make_unique<HVDataEngine>(*this);
}

}  // namespace Kovra::Halvo
