#include "Halvo/DataEngine/QueryError.h"

#include "Halvo/API/ClientErrorCode.h"
#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

HVError GetError(Drill::status_t status, const HVError& rejection) {
  switch (status) {
    case Drill::QRY_FAILURE:
    case Drill::QRY_FAILED:
      return rejection;
    case Drill::QRY_CANCELED:
      return HVErrors::kQueryCanceled;
    case Drill::QRY_TIMEOUT:
      return HVErrors::kQueryTimeout;
    case Drill::QRY_COMM_ERROR:
      return HVErrors::kConnectionLost;
    case Drill::QRY_CLIENT_OUTOFMEM:
      return HVErrors::kClientOutOfMemory;
    default:
      return HVErrors::kOtherQueryFailure;
  }
}

bool IsServerCommunicationError(Drill::status_t status, const std::string& errorText) {
  return status != Drill::QRY_SUCCESS && status != Drill::QRY_CANCELED &&
         IsConnectionFailure(ParseClientErrorCode(errorText));
}

}  // namespace

void ThrowQueryError(Drill::status_t status, const std::string& errorText, const Support::kovra_wstring& sql,
                     HVStatement& statement, const HVError& rejection) {
  const HVConnectionSettings& settings = statement.GetSettings();
  // The reason comes first, so that an application with a small buffer still shows it.
  std::string text = errorText;
  if (!text.empty() && !sql.IsEmpty()) text += '\n';
  text += sql.GetAsUtf8();
  HVUtils::TruncateErrorMessage(text, settings, statement.GetLog());
  HVError error = GetError(status, rejection);
  if (IsServerCommunicationError(status, errorText)) error.state = HVErrors::kConnectionLost.state;
  Support::MessageParameters parameters{Support::Utf8ToWString(text)};
  if (status == Drill::QRY_TIMEOUT && statement.HasTimedOut()) {
    error = HVErrors::kStatementTimeout;
    parameters.emplace_back(std::to_string(statement.Get(DSI::DSI_STMT_QUERY_TIMEOUT)));
  } else if (status == Drill::QRY_TIMEOUT) {
    parameters.emplace_back(std::to_string(settings.queryTimeout));
  }
  KOVRA_THROW(HVException(error, std::move(parameters)));
}

bool IsQueryRejected(const Support::ErrorException& error) {
  return error.GetMessageKey() == HVErrors::kQueryRejected.key &&
         error.GetDiagState() == HVErrors::kQueryRejected.state;
}

}  // namespace Kovra::Halvo
