#pragma once

#include <string>

#include "DSI/Client/DSIConnection.h"

namespace Kovra::Halvo {

// A connection setting that has to be there unless the product has a default for it.
struct DefaultedSetting {
  const char16_t* key;
  std::string (*getDefault)();

  // The value that counts. Throws 28000 if there is none.
  Support::kovra_wstring Get(const DSI::DSIConnSettingRequestMap& request) const {
    if (getDefault().empty()) DSI::DSIConnection::GetRequiredSetting(key, request);
    return Find(request);
  }
  // Says whether it is missing, and returns the value that counts, if any.
  Support::kovra_wstring Verify(const DSI::DSIConnSettingRequestMap& request,
                                DSI::DSIConnSettingResponseMap& response) const {
    const auto verify = getDefault().empty() ? DSI::DSIConnection::VerifyRequiredSetting
                                             : DSI::DSIConnection::VerifyOptionalSetting;
    verify(key, request, response, true);
    return Find(request);
  }

 private:
  Support::kovra_wstring Find(const DSI::DSIConnSettingRequestMap& request) const {
    const Support::Variant* value = DSI::DSIConnection::GetOptionalSetting(key, request);
    return value ? value->GetWStringValue() : Support::Utf8ToWString(getDefault());
  }
};

}  // namespace Kovra::Halvo
