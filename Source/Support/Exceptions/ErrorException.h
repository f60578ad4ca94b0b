#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Support/Exceptions/DiagState.h"
#include "Support/Exceptions/SupportError.h"
#include "Support/ILogger.h"
#include "Support/kovra_wstring.h"

namespace Kovra::Support {

class IMessageSource;

// Who owns a message key, and so which message file holds its text.
enum ComponentId : std::int32_t {
  COMPONENT_NONE = 0,  // the text is final
  COMPONENT_ODBC = 1,
  COMPONENT_DSI = 2,
  COMPONENT_SUPPORT = 3,
  COMPONENT_PRODUCT = 101,
  COMPONENT_DRIVER_SUPPORT = 110,
};

using MessageParameters = std::vector<kovra_wstring>;

// The root of all errors of the driver. It holds a state, a message key and parameters; the text is looked
// up when somebody reads the diagnostic, in the language asked for then. Belongs to the thread that handles
// it.
class ErrorException {
 public:
  ErrorException(DiagState state, std::int32_t componentId, kovra_wstring key,
                 MessageParameters parameters = {}, std::int32_t row = kUnknown,
                 std::int32_t column = kUnknown);
  ErrorException(SqlState state, std::int32_t componentId, kovra_wstring key,
                 MessageParameters parameters = {}, std::int32_t row = kUnknown,
                 std::int32_t column = kUnknown);
  virtual ~ErrorException() = default;
  ErrorException(const ErrorException&) = default;
  ErrorException& operator=(const ErrorException&) = default;

  // An error whose text is final, such as one that a server wrote.
  template <class State>  // DiagState or SqlState
  static ErrorException WithText(State state, std::int32_t nativeErrorCode, kovra_wstring text,
                                 std::int32_t row = kUnknown, std::int32_t column = kUnknown) {
    ErrorException exception(state, COMPONENT_NONE, std::move(text), {}, row, column);
    exception.m_nativeErrorCode = nativeErrorCode;
    exception.m_isMessageLoaded = true;
    return exception;
  }

  static constexpr std::int32_t kUnknown = -1;  // no row, no column

  DiagState GetDiagState() const { return m_diagState; }
  const SqlState& GetCustomState() const { return m_customState; }
  bool HasCustomState() const { return m_customState.IsSet(); }
  // The five characters that a diagnostic shows: the custom state, else that of the diagnostic state.
  std::string_view GetSqlState() const {
    return HasCustomState() ? m_customState.GetText() : kSqlStates[m_diagState].text;
  }
  std::int32_t GetComponentId() const { return m_componentId; }

  // The key, or the text once that is loaded.
  const kovra_wstring& GetMessageKey() const { return m_messageKey; }
  const MessageParameters& GetMessageParams() const { return m_parameters; }
  bool HasParameters() const { return !m_parameters.empty(); }

  // Load the message at the first call; it then stays in that language. Without a source they give a fixed
  // text and -1, and keep the key for a later call.
  kovra_wstring GetMessageText(IMessageSource* source, const std::string& locale);
  std::int32_t GetNativeErrorCode(IMessageSource* source, const std::string& locale);

  std::int32_t GetRowNumber() const { return m_row; }
  std::int32_t GetColumnNumber() const { return m_column; }
  void SetRowNumber(std::int32_t row, bool overwrite);
  void SetColumnNumber(std::int32_t column, bool overwrite);

  // For logs: the key and everything that belongs to it.
  kovra_wstring ToString() const;

  // Inside a catch block: writes the exception being handled to the log and to the trace.
  static void LogCurrentException(ILogger* logger, const char* nameSpace, const char* className,
                                  const char* functionName);

 private:
  bool LoadMessage(IMessageSource* source, const std::string& locale);

  DiagState m_diagState;
  SqlState m_customState;
  std::int32_t m_componentId;
  std::int32_t m_nativeErrorCode = 0;
  kovra_wstring m_messageKey;
  MessageParameters m_parameters;
  std::int32_t m_row;
  std::int32_t m_column;
  bool m_isMessageLoaded = false;
};

// Inside a catch block: the exception being handled as text, with its message if there is a source of them,
kovra_wstring DescribeCurrentException(IMessageSource* source = nullptr, const std::string& locale = {});
// or as an ErrorException, whatever it is.
ErrorException GetCurrentErrorException();

}  // namespace Kovra::Support
