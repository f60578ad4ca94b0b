/*
 * Reports a missing required setting under DIAG_28000, with its key as the message parameter.
 */
#include "DSI/DSIException.h"

#include "Support/Tools/Trace.h"

namespace Kovra::DSI {

void ThrowRequiredSettingNotFound(const Support::kovra_wstring& key) {
  KOVRA_THROW(DSIException(Support::DIAG_28000, u"DSIReqSettingNotFound", {key}));
}

}  // namespace Kovra::DSI
