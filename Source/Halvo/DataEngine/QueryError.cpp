#include "Halvo/DataEngine/QueryError.h"

#include <algorithm>
#include <string_view>

#include "Halvo/Core/HVException.h"
#include "Halvo/Core/HVUtils.h"
#include "Support/Tools/Trace.h"

namespace Kovra::Halvo {
namespace {

struct Failure {
  Drill::status_t status;
  Support::DiagState state;
  const char16_t* key;
};

constexpr Failure kFailures[] = {
    {Drill::QRY_CANCELED, Support::DIAG_HY008, u"HVQueryCancel"},
    {Drill::QRY_TIMEOUT, Support::DIAG_HYT00, u"HVQueryTimeout"},
    {Drill::QRY_COMM_ERROR, Support::DIAG_08S01, u"HVCommError"},
    {Drill::QRY_CLIENT_OUTOFMEM, Support::DIAG_HY001, u"HVClientOutOfMem"},
};

constexpr std::string_view kCommunicationErrors[] = {"30001", "30002", "30003", "30004", "30005",
                                                     "30007", "30008", "30009", "30014", "30015",
                                                     "30018", "30019", "30022", "30028"};

Failure FindFailure(Drill::status_t status, const char16_t* failureKey) {
  if (status == Drill::QRY_FAILURE || status == Drill::QRY_FAILED)
    return {status, Support::DIAG_GENERAL_ERROR, failureKey};
  const Failure* found = std::ranges::find(kFailures, status, &Failure::status);
  if (found != std::end(kFailures)) return *found;
  return {status, Support::DIAG_GENERAL_ERROR, u"HVQueryMiscFailure"};
}

// Whether the text begins with a code that tells of a lost connection: "[30001] ...".
bool IsServerCommunicationError(Drill::status_t status, const std::string& errorText) {
  if (status == Drill::QRY_SUCCESS || status == Drill::QRY_CANCELED || errorText.size() < 6) return false;
  return std::ranges::count(kCommunicationErrors, std::string_view(errorText).substr(1, 5)) != 0;
}

}  // namespace

void ThrowQueryError(Drill::status_t status, const std::string& errorText,
                     const Support::kovra_wstring& request, HVStatement& statement,
                     const char16_t* failureKey) {
  const HVConnectionSettings& settings = statement.GetSettings();
  // The reason comes first, so that an application with a small buffer still shows it.
  std::string text = errorText;
  if (!text.empty() && !request.IsEmpty()) text += '\n';
  text += request.GetAsUtf8();
  HVUtils::TruncateErrorMessage(text, settings, statement.GetLog());
  Failure failure = FindFailure(status, failureKey);
  if (IsServerCommunicationError(status, errorText)) failure.state = Support::DIAG_08S01;
  Support::MessageParameters parameters{Support::Utf8ToWString(text)};
  if (status == Drill::QRY_TIMEOUT) parameters.emplace_back(std::to_string(settings.queryTimeout));
  KOVRA_THROW(HVException(failure.state, failure.key, std::move(parameters)));
}

bool IsRefusal(const Support::ErrorException& error) {
  return error.GetMessageKey() == kQueryRefused && error.GetDiagState() != Support::DIAG_08S01;
}

}  // namespace Kovra::Halvo
